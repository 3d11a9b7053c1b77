// Names of programs, files and settings are the same in whatever case they are written. Only ASCII letters have cases
// here: the application may have chosen a language in which they have others.
#pragma once

#include <algorithm>
#include <string_view>

namespace platform {

constexpr char LowerCase(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

constexpr bool IsSameName(std::string_view one, std::string_view other) {
    return std::ranges::equal(one, other, {}, LowerCase, LowerCase);
}

struct NameOrder {
    using is_transparent = void;
    constexpr bool operator()(std::string_view one, std::string_view other) const {
        return std::ranges::lexicographical_compare(one, other, {}, LowerCase, LowerCase);
    }
};

}  // namespace platform
