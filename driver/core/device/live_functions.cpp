#include "driver/core/device/live_functions.h"

#include "driver/core/core_interface.h"
#include "driver/core/device/device.h"
#include "driver/core/draw/kept_state.h"
#include "driver/core/stage_traits.h"

#include <algorithm>
#include <optional>
#include <tuple>

namespace CORE {
namespace {

// The functions that only mark a group until a draw wants it. Both that set a stage's shader stand together.
// clang-format off
#define MARKING_FUNCTIONS(ROW)                                           \
    ROW(IaSetInputLayout, InputLayout)                                   \
    ROW(PsSetSamplers,    PsSamplers)                                    \
    ROW(VsSetSamplers,    VsSamplers)                                    \
    ROW(GsSetSamplers,    GsSamplers)                                    \
    ROW(HsSetSamplers,    HsSamplers)                                    \
    ROW(DsSetSamplers,    DsSamplers)                                    \
    ROW(PsSetShader, PsShader)   ROW(PsSetShaderWithIfaces, PsShader)    \
    ROW(VsSetShader, VsShader)   ROW(VsSetShaderWithIfaces, VsShader)    \
    ROW(GsSetShader, GsShader)   ROW(GsSetShaderWithIfaces, GsShader)    \
    ROW(HsSetShader, HsShader)   ROW(HsSetShaderWithIfaces, HsShader)    \
    ROW(DsSetShader, DsShader)   ROW(DsSetShaderWithIfaces, DsShader)
// clang-format on

struct Row {
    uint8_t slot;  // of the table
    StateGroup group;
};
constexpr Row kRows[] = {
#define ROW(name, group) {offsetof(D3D11DDI_DEVICEFUNCS, pfn##name) / sizeof(void*), StateGroup::group},
    MARKING_FUNCTIONS(ROW)
#undef ROW
};
static_assert(std::ranges::all_of(kRows, IsExchanged, &Row::slot));

constexpr std::optional<Stage> StageWithShader(StateGroup group) {
    const auto traits = std::ranges::find(kStageTraits, group, &StageTraits::shader);
    if (traits == kStageTraits.end()) return {};
    return Stage{static_cast<uint8_t>(traits - kStageTraits.begin())};
}

template <StateGroup group, class Function>
struct Marking;
template <StateGroup group, class... Arguments>
struct Marking<group, void(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        Device& device = DeviceFrom(hDevice);
        if constexpr (constexpr auto stage = StageWithShader(group); stage.has_value()) {
            NoteShader(device, *stage, std::get<0>(std::tuple(arguments...)), sizeof...(arguments) > 1);
        }
        if constexpr (group == StateGroup::InputLayout) device.live.NoteLayout(arguments...);
        device.marks.stateDirty |= MaskOf(group);
    }
};

// The entries whose functions set a group; none for those whose functions always stand in the table.
struct Rows {
    uint8_t first, count;
};
constexpr auto kRowsOfGroup = [] {
    std::array<Rows, 64> rows{};
    for (size_t i = 0; i < std::size(kRows); ++i) {
        Rows& of = rows[static_cast<size_t>(kRows[i].group)];
        if (of.count++ == 0) of.first = static_cast<uint8_t>(i);
    }
    return rows;
}();

using Function = void (*)();

// Other functions in the place of those that set a group, for as long as this lives.
class Replacement {
public:
    Replacement(const RuntimeLink& runtime, Rows rows, const Function* functions)
        : count_(rows.count), functions_(functions) {
        auto* const table = reinterpret_cast<Function*>(runtime.deviceFuncs);
        for (uint32_t i = 0; i < count_; ++i) {
            entries_[i] = &table[kRows[rows.first + i].slot];
            before_[i] = std::exchange(*entries_[i], functions[i]);
        }
    }
    ~Replacement() {
        for (uint32_t i = 0; i < count_; ++i)
            if (*entries_[i] == functions_[i]) *entries_[i] = before_[i];
    }
    Replacement(const Replacement&) = delete;
    Replacement& operator=(const Replacement&) = delete;

private:
    const uint32_t count_;
    const Function* const functions_;
    std::array<Function*, 2> entries_;
    std::array<Function, 2> before_;
};

}  // namespace

LiveFunctions::LiveFunctions() : kept(std::make_unique<KeptState>()) {}
LiveFunctions::~LiveFunctions() = default;

void LiveFunctions::Install(const RuntimeLink& runtime) {
    static_assert(std::size(kRows) == kReplaced);
    size_t row = 0;
#define ROW(name, group)                                                                                \
    {                                                                                                   \
        auto& entry = runtime.deviceFuncs->pfn##name;                                                   \
        full_[row++] = reinterpret_cast<Function>(entry);                                               \
        if (entry) entry = &Marking<StateGroup::group, std::remove_reference_t<decltype(entry)>>::Call; \
    }
    MARKING_FUNCTIONS(ROW)
#undef ROW
}

void LiveFunctions::Send(Device& device, StateGroup group) {
    const Rows rows = kRowsOfGroup[static_cast<size_t>(group)];
    if (group == StateGroup::InputLayout) {
        const auto set = reinterpret_cast<decltype(D3D11DDI_DEVICEFUNCS::pfnIaSetInputLayout)>(full_[rows.first]);
        return set({&device}, layout_);
    }
    if (rows.count == 0) return ResendState(device, group);
    const Replacement full(device.runtime, rows, &full_[rows.first]);
    ResendState(device, group);
}

void LiveFunctions::Select(Device& device, Stage stage, const ShaderSetters& setters) {
    const StateGroup group = TraitsOf(stage).shader;
    const std::array functions = {reinterpret_cast<Function>(setters.plain),
                                  reinterpret_cast<Function>(setters.withInterfaces)};
    const Replacement choosers(device.runtime, kRowsOfGroup[static_cast<size_t>(group)], functions.data());
    ResendState(device, group);
}

}  // namespace CORE
