// What the system answers when it is asked about a file's signature.
#pragma once

#include <optional>
#include <string>

namespace platform {

class File;

// Who published what the open file holds: the parts of the publisher's name, from the country down, with ", " between
// them. Nothing when there is no signature that holds.
std::optional<std::string> PublisherOf(const File& file);

}  // namespace platform
