/*
 * Looks up one system function and checks that the lookup fails without its API set on major
 * version 10 but succeeds on version 6.
 */
#include "driver/adapter/os_functions.h"

#include "platform/played/api_sets.h"
#include "platform/played/process.h"

#include <gtest/gtest.h>

namespace {

TEST(OsFunctions, AreThereWhenTheSystemImplementsThem) {
    constexpr char kContract[] = "ext-ms-win-ntuser-sysparams-ext-l1-1-1";
    const auto find = [] {
        return FindOsFunction<decltype(&platform::GetDisplayConfigBufferSizes)>(
            OsFunction::GetDisplayConfigBufferSizes);
    };
    uint32_t paths = 0, modes = 0;
    ASSERT_TRUE(find());
    EXPECT_EQ(find()(platform::kOnlyActivePaths, &paths, &modes), 0);

    platform::SetApiSetPresent(kContract, false);
    EXPECT_FALSE(find());
    platform::SetOsMajorVersion(6);
    EXPECT_TRUE(find()) << "older systems have every function";
    // This state belongs to the whole process, so later tests need it put back.
    platform::SetOsMajorVersion(10);
    platform::SetApiSetPresent(kContract, true);
}

}  // namespace
