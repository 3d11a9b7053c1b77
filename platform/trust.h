// What the system answers when it is asked about a file's signature.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>

namespace platform {

// Who published the file with these contents: the parts of the publisher's name, from the country down, with ", "
// between them. Nothing when there is no signature that holds.
std::optional<std::string> PublisherOf(std::span<const std::byte> contents);

}  // namespace platform
