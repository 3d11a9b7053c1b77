#include "driver/applications/replacements.h"

#include "driver/common/hash.h"

#include <algorithm>

namespace {

constexpr ShaderReplacement kReplacements[] = {
    {App::Battlefield3, 1672, 0x649D168E176E875B, {}},        // loads from shared memory in place of a resource
    {App::CivilizationVI, 5153, 0x025E11A7EDBB566D, {}},      // fewer samples
    {App::CivilizationVI, 172, 0x28F16B099A9FCCC3, {}},       // the same
    {App::CivilizationVI, 172, 0x5E36485F6FF1F77A, {}},       // the same
    {App::FinalFantasyXV, 102, 0x16B7939D8065C137, {}},       // is invalid
    {App::GolfWithYourFriends, 275, 0x7EE7199F7D169C55, {}},  // is invalid
    {App::ReLegion, 264, 0xC5A751994699EFA5, {}},             // returns what is no number
    {App::BioShockInfinite, 0, 0x201C576412B2D2F1, {}},       // ambient occlusion
    {App::BioShockInfinite, 0, 0xB32D7EDBA430AEC9, {}},       // the same
    {App::JediFallenOrder, 527, 0x2BB9C82D8BC2759E, {}},      // is slow
    {App::CodeVein, 3703, 0x76E57FA90938765E, {}},            // rounds wrongly
};

}  // namespace

const UINT* CodeFor(std::span<const ShaderReplacement> replacements, App app, const UINT* code) {
    if (!code) return nullptr;
    const uint32_t length = code[1];
    const uint64_t hash = HashDwords64({code, length});
    const auto found = std::ranges::find_if(replacements, [&](const ShaderReplacement& row) {
        return row.app == app && (row.length == 0 || row.length == length) && row.shader == hash;
    });
    return found == replacements.end() || found->code.empty() ? code : found->code.data();
}

const UINT* CodeFor(App app, const UINT* code) {
    return CodeFor(kReplacements, app, code);
}
