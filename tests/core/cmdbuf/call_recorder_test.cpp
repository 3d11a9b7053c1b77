/*
 * Records calls on a device and checks when and how often they run once the recorder replays them.
 * Calls are gathered in groups; a flush in the middle of a replay loses the state that was set, so
 * state calls run again while work that is done does not. The test calls write to global notes,
 * whose order is the evidence. A group that keeps flushing, a full recorder and a lost device are
 * covered as well.
 */
#include "driver/core/cmdbuf/call_recorder.h"

#include "tests/core/core_test.h"

#include <vector>

namespace CORE {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Global because Note is passed as a template argument and can't capture anything; the fixture
// empties it for each test.
std::vector<uint32_t> notes;
uint32_t flushesToCome = 0;

void Note(Device&, uint32_t number, std::span<const uint32_t> more) {
    notes.push_back(number);
    notes.insert(notes.end(), more.begin(), more.end());
}

// Flushes on as many runs as flushesToCome says, even with an empty batch, and then does nothing.
void FlushSometimes(Device& device) {
    if (flushesToCome == 0) return;
    --flushesToCome;
    FlushDevice(device, FlushFlags::EvenEmpty);
}

// A device that records from the start.
class SUITE(Recorder) : public CoreTest {
protected:
    SUITE(Recorder)() {
        notes.clear();
        flushesToCome = 0;
        core.recorder = std::make_unique<CallRecorder>();
        EXPECT_TRUE(core.recorder->BeginGroup());
    }
};

TEST_F(SUITE(Recorder), RunsCallsInOrderWithTheArgumentsOfTheirTime) {
    std::vector<uint32_t> array = {2, 3};
    RecordOrRun<Note>(core, 1u, std::span<const uint32_t>(array));
    // The recorder must have copied the span by now, or the replay would note 7, 7 instead of 2,
    // 3.
    array = {7, 7};
    EXPECT_TRUE(core.recorder->BeginGroup());
    RecordOrRun<Note>(core, 4u, std::span<const uint32_t>());
    EXPECT_THAT(notes, IsEmpty());

    device.Flush(0, 0);
    EXPECT_THAT(notes, ElementsAre(1, 2, 3, 4));
    RecordOrRun<Note>(core, 5u, std::span<const uint32_t>());
    EXPECT_THAT(notes, ElementsAre(1, 2, 3, 4, 5));
}

// State goes with its batch: it is set again, but the dispatch at the end of the group runs once.
TEST_F(SUITE(Recorder), BeginsAGroupAgainAfterAFlush) {
    RecordOrRun<Note>(core, 1u, std::span<const uint32_t>());
    RecordOrRun<FlushSometimes>(core);
    RecordOrRun<Note>(core, 2u, std::span<const uint32_t>());
    flushesToCome = 2;
    ReplayRecordedCalls(core);
    // Two passes note 1 and are cut short by a flush; the third finds flushesToCome at zero and
    // gets through to 2.
    EXPECT_THAT(notes, ElementsAre(1, 1, 1, 2));
}

TEST_F(SUITE(Recorder), SetsTheStateOfEarlierGroupsAgainWhenADispatchFlushes) {
    RecordOrRun<Note>(core, 1u, std::span<const uint32_t>());
    RecordOrRun<Note, CallKind::Work>(core, 7u, std::span<const uint32_t>());
    RecordOrRun<FlushSometimes>(core);
    EXPECT_TRUE(core.recorder->BeginGroup());
    RecordOrRun<Note>(core, 2u, std::span<const uint32_t>());
    RecordOrRun<Note>(core, 3u, std::span<const uint32_t>());
    flushesToCome = 1;
    ReplayRecordedCalls(core);
    // The flush comes after 1 and 7. State call 1 is repeated for the new batch, 7 is work and
    // isn't, and then the second group runs.
    EXPECT_THAT(notes, ElementsAre(1, 7, 1, 2, 3));
}

// Whoever destroys something then hears no more of the loss.
TEST_F(SUITE(Recorder), ForgetsTheCallsOfALostDevice) {
    RecordOrRun<Note, CallKind::Work>(core, 1u, std::span<const uint32_t>());
    core.removed = true;
    ReplayRecordedCalls(core);
    EXPECT_THAT(notes, IsEmpty());
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

TEST_F(SUITE(Recorder), GivesUpAGroupThatNeverFits) {
    RecordOrRun<FlushSometimes>(core);
    RecordOrRun<Note>(core, 1u, std::span<const uint32_t>());
    // More flushes than the recorder has patience for; each attempt ends before Note, so nothing
    // is noted.
    flushesToCome = 100;
    ReplayRecordedCalls(core);
    EXPECT_THAT(notes, IsEmpty());
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
}

TEST_F(SUITE(Recorder), RunsAtOnceWhatFindsNoRoom) {
    const std::vector<uint32_t> large(100'000);
    RecordOrRun<Note>(core, 1u, std::span<const uint32_t>(large));
    EXPECT_THAT(notes, IsEmpty());
    // The second call no longer fits beside the first 400,000 bytes, so the recorded one and this
    // one both run now, giving 2 * 100,001 notes, and recording ends.
    RecordOrRun<Note>(core, 2u, std::span<const uint32_t>(large));
    EXPECT_EQ(notes.size(), 2 * (large.size() + 1));
    EXPECT_FALSE(core.recorder->IsRecording());
}

}  // namespace
}  // namespace CORE
