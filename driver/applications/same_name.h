// Names of applications are the same in whatever case they are written.
#pragma once

#include <strings.h>

#include <string_view>

inline bool IsSameName(std::string_view one, std::string_view other) {
    return one.size() == other.size() && strncasecmp(one.data(), other.data(), one.size()) == 0;
}
