// Reads the text of a shader, statement by statement, and knows the line where something is wrong.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tokens {

// A word of the text and what it stands for.
struct Name {
    std::string_view text;
    uint32_t value;

    template <class Value>
    constexpr Name(std::string_view name, Value number) : text(name), value(static_cast<uint32_t>(number)) {}
};

// All "take" functions skip blanks and comments within the line first, but for those that say otherwise.
class ShaderText {
public:
    explicit ShaderText(std::string_view text) : text_(text) {}

    [[noreturn]] void Fail(const std::string& what) const;

    // Goes to the next statement, over empty lines. False at the end.
    bool NextStatement();
    void EndStatement();

    bool Take(std::string_view what);
    bool TakeDirectly(std::string_view what);  // without a blank before it
    void Expect(std::string_view what);

    std::string_view TakeWord(bool withDigits);
    void GiveBack(size_t characters) { at_ -= characters; }

    // The first of the names that the text goes on with.
    std::optional<uint32_t> TakeName(std::span<const Name> names);
    uint32_t ExpectName(std::span<const Name> names);

    bool AtDigit();
    uint32_t TakeNumber();
    uint32_t TakeLiteral();  // the bits of a float, if it has a point or an exponent, else of an integer
    double TakeDouble();

    std::string Rest() const;  // of the line

private:
    void SkipBlanks(bool lines);
    std::string TakeLiteralText();

    std::string_view text_;
    size_t at_ = 0;
};

}  // namespace tokens
