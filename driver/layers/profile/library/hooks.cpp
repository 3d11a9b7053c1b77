#include "driver/layers/profile/library/hooks.h"

constinit ProfileLibrary profileLibrary;
