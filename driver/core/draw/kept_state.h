// State as it was sent last: commands, and the records that they point to. What the GPU loses with its batch, or to an
// internal pass, is copied from here; only what has changed comes through the runtime again.
#pragma once

#include "driver/core/cmdbuf/space.h"
#include "driver/core/shaders/stages/vertex_space.h"

namespace CORE {

class KeptState {
public:
    // Has the runtime send a group that was lost (kMayBeKept), and keeps what its function writes. It is in the batch
    // once kKeptGroup is put back.
    void Send(Device& device, StateGroup group);

    // Brings what was lost and is kept. On failure, already reported, kKeptGroup stays marked.
    void PutBack(Device& device);

    // LeaveOutStage for all inner stages.
    void LeaveOutStages(Device& device);

    // Gives the stages their parts of the vertex space (StateMarks::urbDirty). The caller has made room.
    void DivideVertexSpace(Device& device);

private:
    // For all groups together, and for one of them what EnsureSpace wants to be left besides.
    static constexpr uint32_t kCommandBytes = 1024, kRecordBytes = 2560;
    static constexpr uint32_t kWrittenBytes = 2 * kKeptFreeCommands;

    // Of one group. They lie in the order of the groups.
    struct Piece {
        uint32_t begin = 0, end = 0;           // dwords of commands_
        uint32_t records = 0, recordsEnd = 0;  // bytes of records_
    };
    struct Written {
        uint32_t dwords, recordBytes;
    };

    // Lets a function write here, as if it was to the batch.
    template <class Function>
    Written Capture(CommandBuffer& commands, Function write);
    void Keep(StateGroup group, const Written& written);
    void WriteRecords(CommandBuffer& commands);

    std::array<Piece, 32> pieces_;
    uint32_t groups_ = 0;                // that have commands here
    std::array<uint16_t, 16> pointers_;  // dwords of commands_ that say where a record lies
    uint32_t pointerCount_ = 0;
    uint32_t recordsAt_ = 0;     // in the heap
    uint64_t recordsBatch_ = 0;  // of this batch

    std::array<uint32_t, 128> stagesLeftOut_;
    uint32_t stagesLeftOutDwords_ = 0;  // 0: not known yet

    std::array<uint32_t, kGraphicsStages> vertexSlots_;  // that vertexSpace_ is for
    std::array<uint32_t, kVertexSpaceBytes / sizeof(uint32_t)> vertexSpace_;

    alignas(kStateAlignment) std::array<std::byte, kRecordBytes> records_;
    std::array<uint32_t, kCommandBytes / sizeof(uint32_t)> commands_;
    alignas(kStateAlignment) std::array<std::byte, kRecordBytes> writtenRecords_;
    std::array<uint32_t, kWrittenBytes / sizeof(uint32_t)> written_;
};

}  // namespace CORE
