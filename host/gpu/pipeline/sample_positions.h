// Where the samples of a pixel lie.
#pragma once

#include <array>
#include <cstdint>

namespace host {

struct SamplePosition {
    float x = 0, y = 0;  // from the pixel's centre, -0.5 to 0.5
};

inline constexpr uint32_t kMostSamples = 16;

// In sixteenths of a pixel from its corner, x in the high half: the payload of 3DSTATE_SAMPLE_PATTERN with the standard
// pattern, for 1, 2, 4, 8 or 16 samples.
constexpr uint8_t SampleCode(const uint32_t* pattern, uint32_t samples, uint32_t sample) {
    // 16 samples fill the first four dwords; then come 8, last four first, 4, 2 and 1.
    const auto byte = [&](uint32_t dword, uint32_t at) { return static_cast<uint8_t>(pattern[dword] >> 8 * at); };
    switch (samples) {
        case 16:
            return byte(sample / 4, sample % 4);
        case 8:
            return byte(5 - sample / 4, sample % 4);
        case 4:
            return byte(6, sample);
        case 2:
            return byte(7, sample);
        default:
            return byte(7, 2);
    }
}

inline constexpr std::array<uint32_t, 8> kStandardPattern = {0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408,
                                                             0xF1BF173D, 0x53D97B95, 0xAE2AE662, 0x008844CC};

constexpr SamplePosition StandardSamplePosition(uint32_t samples, uint32_t sample) {
    if (sample >= samples) return {};
    const uint8_t code = SampleCode(kStandardPattern.data(), samples, sample);
    return {static_cast<float>(code >> 4) / 16 - 0.5f, static_cast<float>(code & 15) / 16 - 0.5f};
}

}  // namespace host
