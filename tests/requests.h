// What applications ask of the driver beyond the runtime's interface: records in place of a new buffer's contents.
#pragma once

#include "host/runtime/device.h"

#include <cstring>
#include <string_view>
#include <vector>

inline constexpr std::string_view kCapabilitiesTag = "KLVXEXTNCAPSFUNC", kStateTag = "KLVXEXTNSTATEOBJ",
                                  kResourceTag = "KLVXEXTNRESOURCE", kFirstCapabilitiesTag = "DX11KLVXCAPSFUNC",
                                  kFirstStateTag = "DX11KLVXRESCFUNC", kSecondCapabilitiesTag = "DX11EXTNCAPSFUNC",
                                  kSecondStateTag = "DX11RESCEXTNFUNC";

using Words = std::vector<uint32_t>;

// The words behind the tag, and as many zeros as fill the record.
inline Words RecordOf(std::string_view tag, const Words& words, size_t bytes = 88) {
    Words record(4);
    std::memcpy(record.data(), tag.data(), tag.size());
    record.insert(record.end(), words.begin(), words.end());
    record.resize(bytes / sizeof(uint32_t));
    return record;
}

inline constexpr uint32_t kRequestInterface = 0x40000;

// Passes a record to the driver, which may answer in it.
inline std::vector<HRESULT> Send(host::Device& device, Words& record) {
    device.Create(host::Buffer{.size = static_cast<UINT>(record.size() * sizeof(uint32_t))}, record.data());
    return device.TakeErrors();
}

// Drivers keep no request of an application that never asked what there is.
inline std::vector<HRESULT> Introduce(host::Device& device) {
    Words question = RecordOf(kCapabilitiesTag, {kRequestInterface}, 28);
    return Send(device, question);
}

inline std::vector<HRESULT> Ask(host::Device& device, std::string_view tag, uint32_t code, const Words& arguments = {},
                                size_t bytes = 88) {
    Words words(tag == kFirstStateTag ? 3 : 1, kRequestInterface);
    words.push_back(code);
    words.insert(words.end(), arguments.begin(), arguments.end());
    Words record = RecordOf(tag, words, bytes);
    return Send(device, record);
}
