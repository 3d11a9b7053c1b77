// Memory that the CPU and the GPU share: allocations, fences, and the GPU addresses that lead to them.
#pragma once

#include "ddi/types.h"
#include "host/gpu/gpu.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace host {

inline constexpr uint64_t kPageSize = 4096;
inline constexpr uint64_t kEveryBatch = UINT64_MAX;  // batches are numbered from 1

// What lies behind a range of GPU addresses.
class Backing {
public:
    virtual ~Backing() = default;
    virtual std::span<std::byte> Bytes() = 0;
    virtual bool MayBeUsedBy(uint64_t batch) const = 0;

    std::vector<uint64_t> addresses;  // that lead here; kept by the address space
};

// A 64-bit value that only grows. The driver reads it in place, from any thread.
class Fence : public Backing {
public:
    explicit Fence(uint64_t value) : value_(value) {}

    uint64_t Value() const { return __atomic_load_n(&value_, __ATOMIC_ACQUIRE); }
    void Set(uint64_t value) { __atomic_store_n(&value_, value, __ATOMIC_RELEASE); }
    const volatile UINT64* Address() const { return &value_; }

    std::span<std::byte> Bytes() override { return std::as_writable_bytes(std::span(&value_, 1)); }
    bool MayBeUsedBy(uint64_t) const override { return true; }

private:
    alignas(8) uint64_t value_;
};

// When a paging operation is done: as soon as its queue's fence has reached the value.
struct PagingPoint {
    std::shared_ptr<const Fence> fence;
    uint64_t value = 0;

    bool Passed() const { return !fence || fence->Value() >= value; }
};

// The bytes of an allocation and the private data that came with it. Every device that opened it shares them.
class Storage {
public:
    enum class Kind : uint8_t {
        Plain,
        Pages,  // can be seen at other addresses as well, as tiles of a pool are
    };
    Storage(uint64_t size, void* systemMemory, std::span<const std::byte> privateData, Kind kind = Kind::Plain);
    ~Storage();
    Storage(const Storage&) = delete;

    bool HasPages(uint64_t offset, uint64_t size) const;
    // Shows them in place of what was at these addresses.
    void ShowAt(std::byte* address, uint64_t offset, uint64_t size) const;

private:
    const int pages_;  // the file behind them; -1 without
    const bool owned_;

public:
    const std::span<std::byte> bytes;
    const std::vector<std::byte> privateData;
};

// One device's handle to an allocation.
struct Allocation : Backing {
    std::shared_ptr<Storage> storage;
    RuntimeHandle name = nullptr;      // of the kernel resource that it belongs to; null: it goes by its handle
    RuntimeHandle resource = nullptr;  // whose contents it has, as tests see them
    uint32_t flags = 0;
    uint32_t priority = 0;
    uint32_t locks = 0;

    uint32_t residentCount = 0;
    PagingPoint resident;
    uint64_t lastBatch = 0;  // that may use it: the last one before it was evicted or offered
    bool offered = false;
    bool mayDecommit = false;

    std::span<std::byte> Bytes() override { return storage->bytes; }
    bool MayBeUsedBy(uint64_t batch) const override { return batch <= lastBatch && resident.Passed(); }
};

// GPU addresses whose memory changes tile by tile. The GPU's page tables for them are those of this process: a tile
// that is mapped twice is the same pages at two places.
class TileRange final : public Backing {
public:
    static constexpr uint64_t kTile = 0x10000;

    explicit TileRange(uint64_t size);  // throws std::bad_alloc
    ~TileRange();

    uint64_t Size() const { return bytes_.size(); }

    // Whole tiles. Null takes them away.
    void Map(uint64_t offset, uint64_t size, const std::shared_ptr<Allocation>& allocation, uint64_t allocationOffset);

    // What was written where no tile is has gone by then.
    std::span<std::byte> Bytes() override;
    bool MayBeUsedBy(uint64_t batch) const override;

private:
    const std::span<std::byte> bytes_;
    std::vector<std::shared_ptr<Allocation>> tiles_;
    std::map<std::shared_ptr<Allocation>, uint32_t> used_;  // how many tiles lead there
};

// The GPU's 48-bit address space. An address is not given out again until its range is used up, so that the GPU finds
// nothing behind a stale one.
class AddressSpace final : public GpuMemory {
public:
    static constexpr uint64_t kEnd = uint64_t{1} << 48;
    // Mappings lie apart, so that running over the end of one never reaches the next.
    static constexpr uint64_t kGap = 0x10000;

    struct Request {
        uint64_t address = 0;  // 0: any
        uint64_t minimum = 0;
        uint64_t maximum = 0;  // 0: none
        uint64_t size = 0;
        uint64_t offset = 0;  // into the backing
        uint64_t alignment = kGap;
        uint64_t distance = kGap;  // from other mappings
    };

    // Nothing when the range has no room for it.
    std::optional<uint64_t> Map(std::shared_ptr<Backing> backing, const Request& request, PagingPoint usable = {});

    bool Free(uint64_t address);

    // Takes a backing's addresses away from every batch after this one, but leaves them to those before.
    void Retire(Backing& backing, uint64_t lastBatch);
    void StartBatch(uint64_t batch);

    std::span<std::byte> From(uint64_t address) override;

private:
    struct Mapping {
        uint64_t size;
        uint64_t offset;
        std::shared_ptr<Backing> backing;
        PagingPoint usable;
        uint64_t lastBatch = kEveryBatch;
    };

    std::optional<uint64_t> FindRoom(uint64_t from, const Request& request) const;

    std::map<uint64_t, Mapping> mappings_;
    std::map<uint64_t, uint64_t> nextAddress_;  // by the minimum that was asked for
    std::vector<uint64_t> retired_;
    uint64_t batch_ = 0;
};

}  // namespace host
