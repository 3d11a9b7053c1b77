/*
 * Walks through a shader's text with a single position, `at_`, that the functions here test and
 * advance. A caller opens a statement with NextStatement, takes it apart with the Take and Expect
 * functions, and closes it with EndStatement, which leaves the newline for the next NextStatement.
 * Optional parts report their absence by the return value, while required ones go through Fail,
 * which throws with the line number counted up to `at_`.
 */
#include "ddi/shader_text.h"

#include "ddi/shader_assembler.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdlib>

namespace tokens {
namespace {

bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}
bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

// Whatever decimal sign the application's language has; `strtof` would want that. Says where it ends.
template <class Fraction>
const char* ReadFraction(const std::string& text, Fraction& value) {
    // A failed or out-of-range read returns the start, which for the non-empty literals passed
    // here looks like unread text, so the callers' check of the end catches it too.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() ? end : text.data();
}

}  // namespace

void ShaderText::Fail(const std::string& what) const {
    const auto line = std::count(text_.begin(), text_.begin() + static_cast<ptrdiff_t>(at_), '\n') + 1;
    throw ShaderTextError("line " + std::to_string(line) + ": " + what);
}

bool ShaderText::NextStatement() {
    SkipBlanks(true);
    return at_ < text_.size();
}

void ShaderText::EndStatement() {
    SkipBlanks(false);
    if (at_ < text_.size() && text_[at_] != '\n') Fail("nothing more was expected at '" + Rest() + "'");
}

bool ShaderText::Take(std::string_view what) {
    SkipBlanks(false);
    return TakeDirectly(what);
}

bool ShaderText::TakeDirectly(std::string_view what) {
    // Compares a prefix and not a whole word: taking "add" from "add_x" succeeds and leaves "_x".
    // Without a match the position stays.
    if (!text_.substr(at_).starts_with(what)) return false;
    at_ += what.size();
    return true;
}

void ShaderText::Expect(std::string_view what) {
    if (!Take(what)) Fail("'" + std::string(what) + "' was expected at '" + Rest() + "'");
}

std::string_view ShaderText::TakeWord(bool withDigits) {
    SkipBlanks(false);
    const size_t start = at_;
    while (at_ < text_.size() && (IsLetter(text_[at_]) || (withDigits && IsDigit(text_[at_])))) ++at_;
    return text_.substr(start, at_ - start);
}

std::optional<uint32_t> ShaderText::TakeName(std::span<const Name> names) {
    SkipBlanks(false);
    // The first match wins, so a name that begins with another one has to come before it in the
    // list.
    for (const Name& name : names)
        if (TakeDirectly(name.text)) return name.value;
    return std::nullopt;
}

uint32_t ShaderText::ExpectName(std::span<const Name> names) {
    if (const auto value = TakeName(names)) return *value;
    Fail("'" + Rest() + "' is not known here");
}

bool ShaderText::AtDigit() {
    SkipBlanks(false);
    return at_ < text_.size() && IsDigit(text_[at_]);
}

uint32_t ShaderText::TakeNumber() {
    if (!AtDigit()) Fail("a number was expected at '" + Rest() + "'");
    uint32_t value = 0;
    const char* const start = text_.data() + at_;
    // Starts at a digit, so the one possible error is a value above 4294967295. The bound is the
    // end of the view, which needs no terminator.
    const auto [end, error] = std::from_chars(start, text_.data() + text_.size(), value);
    if (error != std::errc()) Fail("the number is too large");
    at_ += static_cast<size_t>(end - start);
    return value;
}

// Everything that can belong to a literal: 1.5e-3, -7, 0xFF, inf.
std::string ShaderText::TakeLiteralText() {
    SkipBlanks(false);
    const size_t start = at_;
    const auto belongs = [](char c) { return IsLetter(c) || IsDigit(c) || c == '.' || c == '-' || c == '+'; };
    while (at_ < text_.size() && belongs(text_[at_])) ++at_;
    if (start == at_) Fail("a literal was expected at '" + Rest() + "'");
    return std::string(text_.substr(start, at_ - start));
}

uint32_t ShaderText::TakeLiteral() {
    const std::string literal = TakeLiteralText();
    // Looked at first because hexadecimal digits include e: 0x1e would otherwise count as a float.
    const bool isHexadecimal = literal.find('x') != std::string::npos;
    const bool isFloat = !isHexadecimal && literal.find_first_of(".en") != std::string::npos;  // 1.0, 1e3, nan, inf
    if (isFloat) {
        float value = 0;
        if (*ReadFraction(literal, value) != '\0') Fail("'" + literal + "' is no number");
        return std::bit_cast<uint32_t>(value);
    }
    char* end = nullptr;
    // Read with 64 bits and cut to 32, so both -1 and 4294967295 become 0xFFFFFFFF.
    const auto bits = static_cast<uint32_t>(std::strtoll(literal.c_str(), &end, 0));
    if (*end != '\0') Fail("'" + literal + "' is no number");
    return bits;
}

double ShaderText::TakeDouble() {
    const std::string literal = TakeLiteralText();
    double value = 0;
    const std::string_view end = ReadFraction(literal, value);
    if (!end.empty() && end != "l") Fail("'" + literal + "' is no number");
    return value;
}

std::string ShaderText::Rest() const {
    return std::string(text_.substr(at_, text_.find('\n', at_) - at_));
}

void ShaderText::SkipBlanks(bool lines) {
    while (at_ < text_.size()) {
        const char c = text_[at_];
        // A comment stops before its newline, so that a skip within the line can't run into the
        // next statement.
        if (text_.substr(at_).starts_with("//"))
            at_ = std::min(text_.find('\n', at_), text_.size());
        else if (c == ' ' || c == '\t' || c == '\r' || (lines && c == '\n'))
            ++at_;
        else
            return;
    }
}

}  // namespace tokens
