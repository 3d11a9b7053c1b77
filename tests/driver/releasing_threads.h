// Who releases what an application no longer wants. The driver still ends objects where they are released, so that it is
// the thread that draws; RELEASE_ANYWHERE in the environment has others do it as well, as a runtime may.
#pragma once

#include <cstdlib>

inline bool AnyThreadReleases() {
    return std::getenv("RELEASE_ANYWHERE") != nullptr;
}
