// A GPU with a little memory of its own, for hand-made batches.
#pragma once

#include "host/gpu/gpu.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <vector>

namespace host {

using Dwords = std::vector<uint32_t>;

// Batches are vectors of dwords that tests join with + and hand to GpuTest, which adds the batch
// end, copies them to a fixed address in TestMemory and runs them. The Gpu and the test share that
// memory, so results are read back from it directly.
inline constexpr uint32_t kEnd = 0x05000000;

inline Dwords operator+(Dwords left, const Dwords& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

class TestMemory final : public GpuMemory {
public:
    static constexpr uint64_t kBatch = 0x4'0000'0000, kSecondBatch = 0x4'0010'0000, kData = 0x4'0020'0000;

    // Finds the last allocation that starts at or before the address and returns its bytes from
    // there to its end. An address before the first allocation or behind the end of one gives an
    // empty span.
    std::span<std::byte> From(uint64_t address) override {
        auto next = allocations_.upper_bound(address);
        if (next == allocations_.begin()) return {};
        auto& [start, bytes] = *--next;
        return address - start < bytes.size() ? std::span(bytes).subspan(address - start) : std::span<std::byte>();
    }

    // For an address that is there already this changes the size, keeps the bytes that still fit
    // and fills new ones with zeros.
    void Add(uint64_t address, size_t size) { allocations_[address].resize(size); }

    // The values have to fit between the address and the end of its allocation.
    template <class Value>
    void Put(uint64_t address, const std::vector<Value>& values) {
        std::memcpy(From(address).data(), values.data(), values.size() * sizeof(Value));
    }
    void Put(uint64_t address, const Dwords& values) { Put<uint32_t>(address, values); }

    template <class Value = uint32_t>
    Value Get(uint64_t address) {
        Value value;
        std::memcpy(&value, From(address).data(), sizeof value);
        return value;
    }

private:
    std::map<uint64_t, std::vector<std::byte>> allocations_;
};

class GpuTest : public testing::Test {
protected:
    GpuTest() {
        memory.Add(TestMemory::kBatch, 0x10000);
        memory.Add(TestMemory::kSecondBatch, 0x1000);
        memory.Add(TestMemory::kData, 0x10000);
    }

    // Runs the commands with a batch end after them.
    std::optional<BatchFault> Run(Gpu& gpu, Dwords commands) {
        commands.push_back(kEnd);
        memory.Put(TestMemory::kBatch, commands);
        return gpu.Run(TestMemory::kBatch, commands.size() * 4);
    }
    void ExpectRuns(Gpu& gpu, const Dwords& commands) {
        const auto fault = Run(gpu, commands);
        // The fault is read just when the check fails. The 1 counts the batch end that Run has
        // added to its own copy.
        EXPECT_FALSE(fault) << fault->Text() << "\n" << gpu.Print(TestMemory::kBatch, (commands.size() + 1) * 4);
    }

    TestMemory memory;
};

}  // namespace host
