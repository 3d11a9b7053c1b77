#include "driver/adapter/object_tracker.h"
#include "driver/adapter/tracing.h"

#include "tests/driver/event_providers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr uint64_t kDiagnostic = 0x100000;

std::vector<int> IdsWritten() {
    std::vector<int> ids;
    for (const platform::RecordedEvent& event : platform::TakeRecordedEvents()) ids.push_back(event.event.id);
    return ids;
}

TEST(DriverEvents, ReachSessionsThatWantThem) {
    const auto first = std::make_unique<DriverProviderUse>();
    auto second = std::make_unique<DriverProviderUse>();
    const auto writeBoth = [] {
        Trace(kDeviceErrorEvent, -1, 39);
        Trace(kGeneralErrorEvent, 7, 8);
        return IdsWritten();
    };
    EXPECT_THAT(writeBoth(), testing::IsEmpty());
    platform::EnableProvider(kDriverEvents, 1, kDiagnostic);
    EXPECT_THAT(writeBoth(), testing::ElementsAre(68));
    platform::EnableProvider(kDriverEvents, 0, kDiagnostic);
    second.reset();
    EXPECT_THAT(writeBoth(), testing::ElementsAre(68, 72)) << "the driver is still in use";
    platform::EnableProvider(kDriverEvents, 4, kDiagnostic << 1);
    EXPECT_THAT(writeBoth(), testing::IsEmpty());
    platform::DisableProvider(kDriverEvents);
}

TEST(TrackedObjects, AreThereForSessionsThatComeLate) {
    ObjectTracker tracker;
    tracker.Track(1, {.handle = 1, .kind = 5});
    tracker.Track(2, {.handle = 2});
    tracker.Track(1, {.handle = 1, .kind = 6});  // known: the entry is used again
    EXPECT_THAT(IdsWritten(), testing::IsEmpty());

    platform::EnableProvider(kTrackedObjects, 0, 0);
    tracker.Untrack(2);
    tracker.Untrack(2);
    platform::CaptureProviderState(kTrackedObjects);
    const auto events = platform::TakeRecordedEvents();
    ASSERT_EQ(events.size(), 2);
    EXPECT_EQ(events[0].event.id, 3);
    EXPECT_EQ(events[1].event.id, 2);
    EXPECT_EQ(events[1].fields.back(), (std::vector{std::byte{6}, std::byte{}, std::byte{}, std::byte{}}));
    platform::DisableProvider(kTrackedObjects);
}

}  // namespace
