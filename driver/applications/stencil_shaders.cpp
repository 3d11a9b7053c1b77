/*
 * Finds the row of a game and tells by it which shaders gain. The pointers it hands out lead into
 * a constant table, so nobody has to free them.
 */
#include "driver/applications/stencil_shaders.h"

#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"

#include <algorithm>

namespace {

constexpr StencilShaders kGames[] = {
    {"bf4", {0x44FC1BEB, 0x87F80B59}},
    {"wow", {0xA9007E9D}},
    {"wowb", {0xA9007E9D}},
    {"wowp", {0xA9007E9D}},
    {"wowi", {0xA9007E9D}},
    {"wowgm", {0xA9007E9D}},
    {"wowd", {0xA9007E9D}},
    {"wowt", {0xA9007E9D}},
    {"three_kingdoms", {0x2EF16624}, true},
};

bool TestsEarly(const AdapterInfo& info) {
    constexpr uint32_t kVariant = 10;
    const uint32_t product = info.Get(adapter_info::kProductFamily);
    return products::kTestStencilEarly.Has(product) || (products::kTestStencilEarlyInOneVariant.Has(product) &&
                                                        info.Get(adapter_info::kPlatformVariant) == kVariant);
}

}  // namespace

// With three_kingdoms a hash that ends in 2EF16624 gives false and all others true; with bf4 only
// its two give true.
bool StencilShaders::Gains(uint64_t shader) const {
    const auto code = static_cast<uint32_t>(shader);
    // Rows with one shader have 0 in the second place, which must not count as a match.
    return (code != 0 && std::ranges::count(shaders, code) != 0) != areExceptions;
}

const StencilShaders* FindStencilShaders(const AdapterInfo& info, std::string_view application) {
    const auto* const game = std::ranges::find(kGames, application, &StencilShaders::application);
    return game != std::end(kGames) && TestsEarly(info) ? game : nullptr;
}
