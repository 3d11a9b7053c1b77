// The memory that the runtime gives for one driver object: exactly the size that the driver asked for, and never more
// aligned than promised.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace host {

class HandleMemory {
public:
    static constexpr size_t kPromisedAlignment = 4;
    static constexpr size_t kWantedAlignment = 16;  // what drivers like to have

    // `misalignment` counts bytes past a multiple of 16. The memory is filled with a pattern that is no pointer, and with
    // another one before it goes.
    HandleMemory(size_t size, size_t misalignment);

    void* Address() const { return address_; }

private:
    struct Overwrite {
        size_t size;
        void operator()(std::byte* memory) const;
    };
    std::unique_ptr<std::byte[], Overwrite> memory_;
    std::byte* address_;
};

}  // namespace host
