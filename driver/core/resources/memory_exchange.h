// Texels that nobody needs where they are any more can move for free: two textures that are alike exchange their
// memory.
#pragma once

#include "driver/core/resources/resource.h"

#include <utility>
#include <vector>

namespace CORE {

// Gives a texture the texels of another one, which has anything then. False: they have to be copied.
bool MoveTexels(Device& device, Resource& to, Resource& from);

// Those of the batch being written, which gives everybody his own memory back if it is refused. A texture that has
// exchanged any can't go before the batch has.
class MemoryExchanges final : BatchEffect {
public:
    explicit MemoryExchanges(Device& device) : device_(device) {}

    void Make(Resource& one, Resource& other);
    bool Has(const Resource& resource) const;

private:
    void Keep() override { made_.clear(); }
    void TakeBack() override;

    Device& device_;
    std::vector<std::pair<Resource*, Resource*>> made_;
};

}  // namespace CORE
