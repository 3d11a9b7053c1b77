#include "driver/layers/profile/library/flag_parameters.h"

#include "kernel_driver/adapter_fields.h"

#include <array>
#include <atomic>
#include <map>

namespace {

// The words lie behind each other, from the workaround table on.
struct Word {
    uint32_t changeable;
    std::array<uint64_t, 32> keys;  // by bits
};
constexpr Word kWords[] = {
#define KEYS(changeable, ...) {changeable, {__VA_ARGS__}},
#include "driver/layers/profile/library/parameter_keys.def"
#undef KEYS
};
constexpr size_t kOfApplications = 75;  // here their words begin
static_assert(std::size(kWords) == kOfApplications + 2);

}  // namespace

void SetFlags(AdapterInfo& info, ProfileCategory category, std::span<const ProfileParameter> parameters) {
    std::map<uint64_t, bool> flags;
    for (const auto& [key, value] : parameters) flags.try_emplace(key, value & 1);

    const std::span words(kWords);
    const bool areOfApplication = category == ProfileCategory::ApplicationWorkarounds;
    for (const Word& word : areOfApplication ? words.subspan(kOfApplications) : words.first(kOfApplications)) {
        uint32_t on = 0, off = 0;
        for (uint32_t bit = 0; bit < 32; ++bit) {
            const auto flag = flags.find(word.keys[bit]);
            if (flag != flags.end() && (word.changeable >> bit & 1) != 0) (flag->second ? on : off) |= 1u << bit;
        }
        if ((on | off) == 0) continue;
        std::byte* const place = info.bytes.data() + adapter_info::kWorkaroundTable.byte + 4 * (&word - kWords);
        const std::atomic_ref flagsOfWord(*reinterpret_cast<uint32_t*>(place));
        flagsOfWord |= on;
        flagsOfWord &= ~off;
    }
}
