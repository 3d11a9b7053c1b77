#include "driver/core/extensions/request_record.h"

#include "platform/memory.h"

#include <algorithm>
#include <cstring>

namespace CORE {
namespace {

struct TagRow {
    RequestTag tag;
    std::string_view text;
    uint8_t leastBytes;  // shorter contents are no request
    uint8_t codeAt;
};
constexpr TagRow kTags[] = {
    {RequestTag::Capabilities, "KLVXEXTNCAPSFUNC", 20, 0}, {RequestTag::State, "KLVXEXTNSTATEOBJ", 20, 5},
    {RequestTag::Resource, "KLVXEXTNRESOURCE", 20, 5},     {RequestTag::SecondCapabilities, "DX11EXTNCAPSFUNC", 20, 0},
    {RequestTag::SecondState, "DX11RESCEXTNFUNC", 20, 5},  {RequestTag::FirstCapabilities, "DX11KLVXCAPSFUNC", 28, 0},
    {RequestTag::FirstState, "DX11KLVXRESCFUNC", 28, 7},
};

// Reads nothing behind the first difference.
bool BeginsWith(const std::byte* bytes, std::string_view text) {
    for (size_t i = 0; i < text.size(); ++i)
        if (bytes[i] != std::byte(text[i])) return false;
    return true;
}

}  // namespace

RequestRecord::RequestRecord(const void* bytes, size_t size)
    : bytes_(static_cast<std::byte*>(const_cast<void*>(bytes))), size_(bytes ? size : 0) {
    for (const TagRow& row : kTags) {
        if (size_ < row.leastBytes || !BeginsWith(bytes_, row.text)) continue;
        tag_ = row.tag;
        codeAt_ = row.codeAt;
    }
}

uint32_t RequestRecord::Word(size_t index) const {
    uint32_t value = 0;
    if (HasWord(index)) std::memcpy(&value, bytes_ + index * sizeof value, sizeof value);
    return value;
}

bool RequestRecord::TakesAnswers() const {
    constexpr size_t kLongestAnswer = 72;
    return platform::IsWritable(bytes_, std::min(size_, kLongestAnswer));
}

void RequestRecord::Answer(size_t word, uint32_t value) {
    if (HasWord(word)) std::memcpy(bytes_ + word * sizeof value, &value, sizeof value);
}

void RequestRecord::AnswerText(size_t word, std::string_view text) {
    const size_t at = word * sizeof(uint32_t);
    if (at >= size_) return;
    const size_t length = std::min(text.size(), size_ - at - 1);
    std::memcpy(bytes_ + at, text.data(), length);
    bytes_[at + length] = std::byte{0};
}

}  // namespace CORE
