/*
 * Plays the part of a display plug-in inside the driver: it hands out shaders, colour tables and
 * constants through function pointers, as a library would. InitializeColorTables picks the
 * functions for the wanted work and, where tables are needed, reads from the registry which file
 * belongs to which display. After that DescribeFrame fills in an output, and TableOfTarget tells
 * which table a display gets. They share one State without a lock, so calls must come one at a
 * time. Outputs point into that state, which ReleaseColorTables clears.
 */
#include "driver/postfx/display/color_tables.h"

#include "ddi/formats.h"
#include "ddi/shader_container.h"
#include "driver/postfx/display/display_settings.h"
#include "driver/postfx/kernels/color_kernels.h"
#include "platform/file.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <new>
#include <string>

namespace postfx {
namespace {

enum Status : int32_t {
    kDone = 0,
    kNoRecord = 1,
    kOtherWork = 3,
    kNoTables = 4,
    kOutOfMemory = 5,
    kNotOffered = 6,
};

// --- the tables that the control panel names -----------------------------------------------------------------------

struct NamedTable {
    uint32_t displayTarget;
    std::u16string file;
};

// As they lie in the registry. There is room for four of them.
struct ListedTable {
    uint32_t displayTarget;
    std::array<uint8_t, 60> file;  // in a western code page
};
struct TableList {
    uint32_t count;
    std::array<ListedTable, 4> tables;
};
// The registry's bytes are read straight into the list, so it must have no padding: 4 + 4 * (4 +
// 60) = 260.
static_assert(sizeof(TableList) == 260);

platform::File Open(const std::u16string& path) {
    platform::File file;
    file.Open(path, platform::Access::Read, platform::Share::Read);
    return file;
}

// Nothing if any is missing.
std::optional<std::vector<NamedTable>> ReadTableList(const platform::RegistryKey& key) {
    TableList list;
    const size_t bytes = key.Read("LutData", std::as_writable_bytes(std::span(&list, 1))).value_or(0);
    // Only entries that were read whole count: 132 bytes hold (132 - 4) / 64 = 2 of them, and a
    // count of 3 is then refused.
    const size_t whole =
        bytes < sizeof list.count ? 0 : (std::min(bytes, sizeof list) - sizeof list.count) / sizeof(ListedTable);
    if (bytes < sizeof list.count || list.count > whole) return std::nullopt;
    std::vector<NamedTable> tables;
    for (const auto& [target, file] : std::span(list.tables).first(list.count)) {
        tables.push_back({target, {file.begin(), std::ranges::find(file, 0)}});
        if (!Open(tables.back().file).IsOpen()) return std::nullopt;
    }
    return tables;
}

// --- what the process has ------------------------------------------------------------------------------------------

constexpr uint32_t kUsualSteps = 17, kMostSteps = 65;

struct State {
    std::optional<platform::RegistryKey> key;
    uint32_t steps = kUsualSteps;
    std::vector<NamedTable> list;
    std::vector<std::u16string> files;                              // one for each table of the output
    std::array<std::vector<uint32_t>, 3> tables;                    // all outputs show the same
    std::map<const PlugInOutput*, std::array<float, 8>> constants;  // each has its own
};
State& state = *new State;  // for ever: a program's global objects may have devices

// A list that can't be read leaves the one before in force. Displays with the same file share a
// table, and there is room for three: files A, B, A, C give tables 0, 1, 0, 2, while a fourth
// different file gets none.
bool RefreshList() {
    auto list = state.key ? ReadTableList(*state.key) : std::nullopt;
    if (!list) return false;
    state.list = *std::move(list);
    state.files.clear();
    for (const NamedTable& table : state.list)
        if (state.files.size() < state.tables.size() && !std::ranges::count(state.files, table.file))
            state.files.push_back(table.file);
    return true;
}

// Falls back to the identity unless the file is plausible and has exactly the expected size, 17 *
// 17 * 17 * 4 = 19652 bytes for 17 steps. The step count holds until the state is reset, so a
// reload keeps the length, and the pointers that outputs already have still lead to the table.
void Load(const std::u16string& path, std::vector<uint32_t>& table) {
    const size_t entries = state.steps * state.steps * state.steps;
    table.resize(entries);
    const platform::File file = Open(path);
    uint64_t bytes = 0;
    size_t read = 0;
    const bool isWhole = file.IsOpen() && file.Size(bytes) == 0 && bytes == entries * sizeof(uint32_t) &&
                         file.Read(0, std::as_writable_bytes(std::span(table)), read) == 0 && read == bytes;
    if (!isWhole || !IsPlausible(table, state.steps)) std::ranges::copy(IdentityTable(state.steps), table.begin());
}

void LoadTables(PlugInOutput& output) {
    output.tableCount = state.files.size();
    for (size_t i = 0; i < state.files.size(); ++i) {
        Load(state.files[i], state.tables[i]);
        output.tables[i] = {
            1, state.steps, state.steps, state.steps, DXGI_FORMAT_R8G8B8A8_UNORM, state.tables[i].data()};
    }
}

// --- constants -----------------------------------------------------------------------------------------------------

// From a channel to the texture coordinate of its entry: from the middle of the first texel to that of the last.
std::array<float, 2> LookUpConstants() {
    const auto steps = static_cast<float>(state.steps);
    // For 17 steps that is 16/17 and 0.5/17: channel 0 lands at 0.5/17, channel 1 at 16.5/17.
    return {(steps - 1) / steps, 0.5f / steps};
}

std::array<float, 6> FilterConstants(const PlugInParameters& parameters) {
    const auto& [width, height, percent, none] = parameters.values;
    // Without a size all six are zero, and nothing is divided by it. A width of 1920 at 50 percent
    // gives 1/1920 and 2/1920 across, then 4 * 0.5 + 1 = 3 and 0.5.
    if (!(width > 0 && height > 0)) return {};
    const float strength = percent / 100;
    return {1 / width, 1 / height, 2 / width, 2 / height, 4 * strength + 1, strength};
}

// True if they have changed.
bool SetConstants(PlugInOutput& output, const std::array<float, 8>& constants, uint32_t bytes) {
    // A map's nodes stay where they are, so the pointer given to one output survives when others
    // are added.
    auto [kept, isNew] = state.constants.try_emplace(&output, constants);
    const bool haveChanged = isNew || kept->second != constants;
    kept->second = constants;
    output.constants = kept->second.data();
    output.constantBytes = bytes;
    return haveChanged;
}

// --- the work ------------------------------------------------------------------------------------------------------

enum class Work : uint8_t { LookUp, Filter, FilterAndLookUp };

const std::vector<std::byte>& ShaderOf(Work work) {
    // In the order of Work, which is the index. They are assembled at the first call; should
    // memory run out then, the next call tries again.
    static const auto& kShaders =
        *new std::array{PackShader(AssembleShader(LookUpColors())), PackShader(AssembleShader(FilterPicture())),
                        PackShader(AssembleShader(FilterAndLookUp()))};
    return kShaders[static_cast<size_t>(work)];
}

template <Work work>
int32_t DDI_CALL DescribeFrame(uint32_t isFirst, PlugInParameters parameters, PlugInOutput* output, uint32_t) try {
    // An output may have the address of an earlier one, so what was kept under it must go;
    // SetConstants then reports a change.
    if (isFirst) {
        output->haveTablesChanged = output->haveConstantsChanged = 1;
        state.constants.erase(output);
    }
    output->shaderBytes = ShaderOf(work).size();
    output->shader = ShaderOf(work).data();
    if (work != Work::Filter && output->haveTablesChanged) LoadTables(*output);

    const auto [scale, offset] = LookUpConstants();
    if constexpr (work == Work::LookUp) {
        if (!output->haveConstantsChanged) return kNoTables;
        // Two floats are in use, but a constant buffer's size is a multiple of 16 bytes.
        SetConstants(*output, {scale, offset}, 4 * sizeof(float));
    } else {
        const auto filter = FilterConstants(parameters);
        std::array<float, 8> constants{};
        std::ranges::copy(filter, constants.begin());
        // The filter has the first six places; the last two stay zero when it works alone.
        if (work == Work::FilterAndLookUp) constants[6] = scale, constants[7] = offset;
        output->haveConstantsChanged = SetConstants(*output, constants, sizeof constants);
    }
    return kDone;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

int32_t DDI_CALL TableOfTarget(uint32_t displayTarget, uint32_t, uint32_t) try {
    // Only the list is read anew here. The tables follow when DescribeFrame next finds
    // haveTablesChanged set, so until then an index can be ahead of what the outputs hold.
    RefreshList();
    // From the back: of several entries for a display the last one counts.
    const auto named = std::find_if(state.list.rbegin(), state.list.rend(),
                                    [&](const NamedTable& table) { return table.displayTarget == displayTarget; });
    if (named == state.list.rend()) return -1;
    const auto file = std::ranges::find(state.files, named->file);
    return file == state.files.end() ? -1 : file - state.files.begin();
} catch (const std::bad_alloc&) {
    return -1;
}

int32_t DDI_CALL FilterOfTarget(uint32_t, uint32_t, uint32_t) {
    // Not negative for any display, so TableOf leaves none alone.
    return 0;
}

int32_t DDI_CALL Check(const PlugInCheck* check) {
    constexpr PlugInGuid kKnown = GuidFrom("9CB53917-F6A3-4ED6-A0F1-876AC2FA59F8");
    constexpr uint32_t kLeastBytes = 21;
    return check && check->bytes >= kLeastBytes && check->work == kKnown ? kDone : kOtherWork;
}

}  // namespace

std::vector<uint32_t> IdentityTable(uint32_t steps) {
    std::vector<uint32_t> levels, table;
    for (uint32_t i = 0; i < steps; ++i) {
        // For 17 steps the levels are 0, 16 and so on to 128, then 144 - 1 = 143 up to 256 - 1 =
        // 255, so that the last fits into a byte. A single step would divide by zero.
        const uint32_t level = 256 * i / (steps - 1);
        levels.push_back(level > 128 ? level - 1 : level);
    }
    for (const uint32_t blue : levels)
        for (const uint32_t green : levels)
            for (const uint32_t red : levels) table.push_back(red | green << 8 | blue << 16);
    return table;
}

bool IsPlausible(const std::vector<uint32_t>& table, uint32_t steps) {
    // The next grey is one step on in red, green and blue at once: 1 + 17 + 289 = 307 entries for
    // 17 steps.
    const uint32_t last = steps - 1, alongGreys = (steps + 1) * steps + 1;
    // Half of an even step: 256 / 16 / 2 = 8 for 17 steps. More than 16 * 0.33 = 5.28 of the 16
    // differences, so at least 6, must reach it, up or down, in two of the three channels.
    const int32_t least = static_cast<int32_t>(256 / last / 2);
    uint32_t channels = 0;
    for (uint32_t shift = 0; shift < 24; shift += 8) {
        uint32_t far = 0;
        for (uint32_t i = 0; i < last; ++i) {
            const auto at = [&](uint32_t grey) {
                return static_cast<int32_t>(table[grey * alongGreys] >> shift & 0xFF);
            };
            far += std::abs(at(i + 1) - at(i)) >= least;
        }
        channels += far > last * 0.33;
    }
    return channels >= 2;
}

int32_t DDI_CALL InitializeColorTables(PlugInInterface* offered) try {
    if (!offered || offered->tag != kPlugInTag) return kNoRecord;
    offered->pfnCheck = nullptr;
    if (offered->work == kFilterWork) {
        offered->pfnFrame = DescribeFrame<Work::Filter>;
        offered->pfnTarget = FilterOfTarget;
        return kDone;
    }
    const bool isLookUp = offered->work == kLookUpWork;
    if (!isLookUp && offered->work != kFilterAndLookUpWork) return kNotOffered;
    state = {};
    state.key = platform::RegistryKey::Open(platform::Hive::LocalMachine, kDisplayKey);
    const uint32_t steps = state.key ? ReadNumber(*state.key, "CustomLUTDepth").value_or(0) : 0;
    // Anything outside 2 to 65 keeps the usual 17. This must be settled before a table is loaded,
    // as it gives the table's size.
    if (steps > 1 && steps <= kMostSteps) state.steps = steps;
    if (!RefreshList()) return kNotOffered;
    offered->pfnFrame = isLookUp ? DescribeFrame<Work::LookUp> : DescribeFrame<Work::FilterAndLookUp>;
    offered->pfnTarget = TableOfTarget;
    if (isLookUp) offered->pfnCheck = Check;
    return kDone;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

void DDI_CALL ReleaseColorTables(PlugInOutput* output) {
    // What outputs point to goes with the state, so none may be read after this.
    if (output) *output = {};
    state = {};
}

}  // namespace postfx
