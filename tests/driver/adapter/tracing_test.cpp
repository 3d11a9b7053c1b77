/*
 * Writes driver events and tracks objects while sessions come and go, and compares what the
 * platform has recorded. Events are held back or let through by the session's level and keyword;
 * tracked objects are reported on request, also those that are older than the session.
 */
#include "driver/adapter/tracing.h"
#include "driver/adapter/object_tracker.h"

#include "tests/driver/event_providers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr uint64_t kDiagnostic = 0x100000;

// Takes the events away as well, so each call tells only what was written since the one before.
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
    // Level 1 lets only event 68 through, and level 0 below sets no limit.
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
    TrackedObject stays, goes;
    stays.kind = 5;
    tracker.Track(stays);
    tracker.Track(goes);
    stays.kind = 6;
    tracker.Track(stays);  // it is there once
    EXPECT_THAT(IdsWritten(), testing::IsEmpty());

    platform::EnableProvider(kTrackedObjects, 0, 0);
    tracker.Untrack(goes);
    tracker.Untrack(goes);
    platform::CaptureProviderState(kTrackedObjects);
    // The second Untrack writes nothing, so there is one event 3 for the object that goes and one
    // event 2 for the one that stays.
    const auto events = platform::TakeRecordedEvents();
    ASSERT_EQ(events.size(), 2);
    EXPECT_EQ(events[0].event.id, 3);
    EXPECT_EQ(events[1].event.id, 2);
    EXPECT_EQ(events[1].fields.back(), (std::vector{std::byte{6}, std::byte{}, std::byte{}, std::byte{}}));
    platform::DisableProvider(kTrackedObjects);
}

}  // namespace
