// What the profile layer does for a process. Found out when an adapter opens.
#pragma once

#include "driver/applications/profile.h"

struct Adapter;

// Of this process.
Profile ProfileFor(const Adapter& adapter);
