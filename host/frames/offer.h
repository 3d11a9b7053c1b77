// What the driver offers an application on one adapter, as text for the user.
#pragma once

#include "host/runtime/adapter.h"

#include <string>

std::string DescribeOffer(const host::Adapter& adapter);
