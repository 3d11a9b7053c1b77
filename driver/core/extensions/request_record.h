// What an application passes where contents belong, to ask for something that the runtime's interface has no function
// for. It begins with a tag, which says where the rest stands: a code, and arguments behind it.
#pragma once

#include "driver/core/family.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace CORE {

// Three generations of the applications' library have their own.
enum class RequestTag : uint8_t {
    None,
    Capabilities,  // a question
    State,         // of the device, or of the next object that isn't a resource
    Resource,      // of the next resource or view
    SecondCapabilities,
    SecondState,
    FirstCapabilities,
    FirstState,
};

class RequestRecord {
public:
    // Some applications give a size beyond the end of contents that are no request.
    RequestRecord(const void* bytes, size_t size);

    RequestTag Tag() const { return tag_; }
    size_t Size() const { return size_; }

    // 0 behind the end.
    uint32_t Word(size_t index) const;
    bool HasWord(size_t index) const { return (index + 1) * sizeof(uint32_t) <= size_; }

    uint32_t Code() const { return Word(codeAt_); }
    uint32_t Argument(size_t index) const { return Word(codeAt_ + 1 + index); }
    bool HasArgument(size_t index) const { return HasWord(codeAt_ + 1 + index); }
    size_t EndOfArgument(size_t index) const { return (codeAt_ + 2 + index) * sizeof(uint32_t); }

    // Answers go into the record, as far as it reaches. Ask first whether it takes any.
    bool TakesAnswers() const;
    void Answer(size_t word, uint32_t value);
    void AnswerArgument(size_t index, uint32_t value) { Answer(codeAt_ + 1 + index, value); }
    void AnswerText(size_t word, std::string_view text);

private:
    std::byte* bytes_;
    size_t size_;
    RequestTag tag_ = RequestTag::None;
    uint8_t codeAt_ = 0;  // counted in words, as all places
};

}  // namespace CORE
