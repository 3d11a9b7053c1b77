/*
 * Supplies the bytes behind allocations and leads GPU addresses to them. Storage borrows system
 * memory, takes a zeroed heap block, or maps a memory file whose pages a TileRange can show a
 * second time inside its own range. AddressSpace places backings in an ordered map, and From looks
 * an address up there on behalf of the batch that StartBatch last announced. Retired mappings stay
 * until a later batch starts. Nothing here takes a lock, so callers must take turns.
 */
#include "host/kernel/memory.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include <sys/mman.h>
#include <unistd.h>

namespace host {
namespace {

constexpr uint64_t AlignUp(uint64_t value, uint64_t alignment) {
    return (value + alignment - 1) / alignment * alignment;
}

// Negative pages ask for private zero pages without a swap reservation, so a large range costs
// little until it is written. A file is mapped shared, so that a write through one view shows in
// the others.
std::span<std::byte> ShowPages(uint64_t size, int pages) {
    const int flags = pages < 0 ? MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE : MAP_SHARED;
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, flags, pages, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    return {static_cast<std::byte*>(memory), static_cast<size_t>(size)};
}

int MakePages(uint64_t size) {
    const int pages = memfd_create("tiles", MFD_CLOEXEC);
    if (pages < 0) throw std::bad_alloc();
    // The file needs its full size before it is mapped, as touching a mapping past the end of its
    // file raises SIGBUS.
    if (ftruncate(pages, static_cast<off_t>(size)) == 0) return pages;
    close(pages);
    throw std::bad_alloc();
}

std::span<std::byte> Provide(uint64_t size, void* systemMemory, int pages) {
    if (systemMemory) return {static_cast<std::byte*>(systemMemory), static_cast<size_t>(size)};
    if (pages >= 0) return ShowPages(size, pages);
    auto* memory = static_cast<std::byte*>(::operator new(size, std::align_val_t(kPageSize)));
    std::memset(memory, 0, size);
    return {memory, static_cast<size_t>(size)};
}

}  // namespace

// pages_ is declared before bytes, so it is ready when Provide reads it. System memory overrides
// Kind::Pages: no file is made, and HasPages then answers false.
Storage::Storage(uint64_t size, void* systemMemory, std::span<const std::byte> data, Kind kind)
    : pages_(kind == Kind::Pages && !systemMemory ? MakePages(size) : -1),
      owned_(!systemMemory),
      bytes(Provide(size, systemMemory, pages_)),
      privateData(data.begin(), data.end()) {}

Storage::~Storage() {
    if (pages_ >= 0) {
        munmap(bytes.data(), bytes.size());
        close(pages_);
    } else if (owned_) {
        ::operator delete(bytes.data(), std::align_val_t(kPageSize));
    }
}

bool Storage::HasPages(uint64_t offset, uint64_t size) const {
    return pages_ >= 0 && offset <= bytes.size() && size <= bytes.size() - offset;
}

void Storage::ShowAt(std::byte* address, uint64_t offset, uint64_t size) const {
    mmap(address, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, pages_, static_cast<off_t>(offset));
}

// --- tiles -----------------------------------------------------------------------------------------------------------

TileRange::TileRange(uint64_t size) : bytes_(ShowPages(size, -1)), tiles_(size / kTile) {}

TileRange::~TileRange() {
    munmap(bytes_.data(), bytes_.size());
}

void TileRange::Map(uint64_t offset, uint64_t size, const std::shared_ptr<Allocation>& allocation,
                    uint64_t allocationOffset) {
    std::byte* const address = &bytes_[offset];
    if (allocation)
        allocation->storage->ShowAt(address, allocationOffset, size);
    else
        mmap(address, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
    for (uint64_t tile = offset / kTile; tile < (offset + size) / kTile; ++tile) {
        // Each tile holds a reference, so memory outlives its handle while a tile leads there. If
        // A has two tiles and one is mapped to B, used_ goes from A:2 to A:1, B:1.
        const auto before = std::exchange(tiles_[tile], allocation);
        if (before && --used_[before] == 0) used_.erase(before);
        if (allocation) ++used_[allocation];
    }
}

// Drops the pages of each run without tiles, which then read as zero again. Tiles A, null, null, B
// give one call at offset 0x10000 for 0x20000 bytes.
std::span<std::byte> TileRange::Bytes() {
    for (auto tile = tiles_.begin(); tile != tiles_.end();) {
        const auto first = std::find(tile, tiles_.end(), nullptr);
        tile = std::find_if(first, tiles_.end(), [](const auto& allocation) { return allocation != nullptr; });
        if (first != tile) madvise(&bytes_[(first - tiles_.begin()) * kTile], (tile - first) * kTile, MADV_DONTNEED);
    }
    return bytes_;
}

bool TileRange::MayBeUsedBy(uint64_t batch) const {
    return std::ranges::all_of(used_, [&](const auto& used) { return used.first->MayBeUsedBy(batch); });
}

// --- addresses -------------------------------------------------------------------------------------------------------

std::optional<uint64_t> AddressSpace::FindRoom(uint64_t from, const Request& request) const {
    // Finds the lowest aligned address from here on that keeps the distance to both neighbours.
    // With the default alignment and distance, a mapping at 0x10000 of size 0x1000 pushes the next
    // one to AlignUp(0x21000), which is 0x30000.
    const uint64_t end = request.maximum ? std::min(request.maximum, kEnd) : kEnd;
    const auto behind = [&](const auto& mapping) {
        return AlignUp(mapping.first + mapping.second.size + request.distance, request.alignment);
    };
    uint64_t address = AlignUp(from, request.alignment);
    auto next = mappings_.upper_bound(address);
    if (next != mappings_.begin()) address = std::max(address, behind(*std::prev(next)));
    for (; next != mappings_.end() && next->first < address + request.size + request.distance; ++next)
        address = behind(*next);
    return address <= end && end - address >= request.size ? std::optional(address) : std::nullopt;
}

std::optional<uint64_t> AddressSpace::Map(std::shared_ptr<Backing> backing, const Request& request,
                                          PagingPoint usable) {
    std::optional<uint64_t> address;
    if (request.address) {
        if (FindRoom(request.address, request) == request.address) address = request.address;
    } else {
        const uint64_t start = std::max(request.minimum, kGap);
        // Each minimum has its own cursor behind the last mapping made for it. Only when nothing
        // fits there does the search return to the start, which delays the reuse of freed
        // addresses.
        const auto [next, first] = nextAddress_.try_emplace(start, start);
        address = FindRoom(next->second, request);
        if (!address && !first) address = FindRoom(start, request);
        if (address) next->second = *address + request.size;
    }
    if (address) {
        backing->addresses.push_back(*address);
        mappings_.emplace(*address, Mapping{request.size, request.offset, std::move(backing), std::move(usable)});
    }
    return address;
}

bool AddressSpace::Free(uint64_t address) {
    const auto found = mappings_.find(address);
    // A retired mapping must not be erased here, because StartBatch still expects to find its
    // address in mappings_.
    if (found == mappings_.end() || found->second.lastBatch != kEveryBatch) return false;
    std::erase(found->second.backing->addresses, address);
    mappings_.erase(found);
    return true;
}

void AddressSpace::Retire(Backing& backing, uint64_t lastBatch) {
    for (const uint64_t address : std::exchange(backing.addresses, {})) {
        mappings_.at(address).lastBatch = lastBatch;
        retired_.push_back(address);
    }
}

// A mapping retired with last batch 5 survives the start of batch 5 and goes when batch 6 starts.
void AddressSpace::StartBatch(uint64_t batch) {
    batch_ = batch;
    std::erase_if(retired_, [&](uint64_t address) {
        const auto found = mappings_.find(address);
        const bool isOver = found->second.lastBatch < batch;
        if (isOver) mappings_.erase(found);
        return isOver;
    });
}

std::span<std::byte> AddressSpace::From(uint64_t address) {
    auto found = mappings_.upper_bound(address);
    if (found == mappings_.begin()) return {};
    const auto& [start, mapping] = *--found;
    if (address - start >= mapping.size || batch_ > mapping.lastBatch) return {};
    if (!mapping.usable.Passed() || !mapping.backing->MayBeUsedBy(batch_)) return {};
    const auto bytes = mapping.backing->Bytes();
    const uint64_t first = mapping.offset + (address - start);
    if (first >= bytes.size()) return {};
    // The span ends with the backing or the mapping, whichever comes first. One page into a
    // four-page mapping of three pages leaves two pages, not three; an address in the fourth page
    // got an empty span above.
    return bytes.subspan(first, std::min<uint64_t>(bytes.size() - first, mapping.size - (address - start)));
}

}  // namespace host
