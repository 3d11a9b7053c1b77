// Makes every rule that the driver broke, and the host noticed, a failure of the test that runs.
#pragma once

#include "host/kernel/faults.h"

#include <gtest/gtest.h>

inline const bool kFaultsFailTests = [] {
    host::SetFaultHandler([](const std::string& text) { ADD_FAILURE() << text; });
    return true;
}();
