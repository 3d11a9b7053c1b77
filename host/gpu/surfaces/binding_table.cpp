#include "host/gpu/surfaces/binding_table.h"

#include "host/gpu/commands/state_codes.h"

namespace host {
namespace {

constexpr std::array<StageCommands, 5> kStageCommands = {{
    // clang-format off
    {0x782A, 0x782F, 0x7817, 0x7847},  // pixel
    {0x7826, 0x782B, 0x7815, 0x7843},  // vertex
    {0x7829, 0x782E, 0x7816, 0x7844},  // geometry
    {0x7827, 0x782C, 0x7819, 0x7845},  // hull
    {0x7828, 0x782D, 0x781A, 0x7846},  // domain
    // clang-format on
}};

}  // namespace

const StageCommands& CommandsOf(isa::Stage stage) {
    return kStageCommands[static_cast<size_t>(stage)];
}

// Tables that the GPU doesn't keep itself lie in the pool, on Kin11, or beside the surface states.
uint32_t BindingTableEntry(const GpuContext& gpu, isa::Stage stage, uint32_t entry) {
    const StageCommands& commands = CommandsOf(stage);
    const uint32_t pointer = gpu.Remembered(commands.bindingTable)[1];
    if (gpu.tableEdits.inUse[commands.bindingTable - code::kBindingTableVs])
        return gpu.tableEdits.tables[commands.tableEdit - code::kTableEditVs][entry] * 64;
    const bool isKin11 = gpu.family == Family::Kin11;
    const uint64_t heap = isKin11 && gpu.poolEnabled ? gpu.bindingTablePool : gpu.surfaceState;
    return gpu.Load<uint32_t>(heap + uint64_t{pointer} * (isKin11 ? 8 : 1) + entry * 4) & ~63u;
}

}  // namespace host
