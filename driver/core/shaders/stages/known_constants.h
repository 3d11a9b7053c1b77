// What the bound constants are that decide which branches of a program run. One that is compiled for them leaves the
// others out.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/shaders/shader_object.h"

#include <bit>

namespace CORE {

// The slots of the constant buffers that a program watches.
uint32_t WatchedSlots(const CompiledProgram& program);

class KnownConstants {
public:
    // Of those that the program watches: all of them, or none. The GPU may have written some, or they are too many.
    KnownConstants(const Device& device, Stage stage, const CompiledProgram& program);

    std::span<const KnownConstant> All() const { return std::span(constants_).first(count_); }
    uint64_t Hash() const { return HashOfList(All()); }

private:
    static constexpr size_t kMost = 32;

    std::array<KnownConstant, kMost> constants_;
    size_t count_ = 0;
};

}  // namespace CORE
