// A query that counts what the application does. Effects have their turn while it may be open, and must not count: it
// ends before and goes on afterwards, in another query of the driver's. Its result is what all parts have counted.
#pragma once

#include "ddi/pipeline_records.h"
#include "driver/common/ring_place.h"
#include "driver/postfx/objects.h"

#include <array>
#include <vector>

// Stands in a ring while it is open.
class CountedQuery : public RingPlace {
public:
    CountedQuery* nextReleased = nullptr;

    // 0 for a query that counts nothing.
    static UINT ResultBytes(D3D10DDI_QUERY kind);

    CountedQuery(postfx::Device& device, D3D10DDI_QUERY kind);
    ~CountedQuery() { Leave(); }

    // The one that was made for the application, by its lasting handle.
    void TakeOwn(D3D10DDI_HQUERY own);
    void DestroyOwn() const { device_.DestroyQuery(own_); }

    // Answers which query to begin or end in its place.
    D3D10DDI_HQUERY Begin(RingPlace& open);
    D3D10DDI_HQUERY End();

    // False: without another part it goes on counting.
    bool Pause();
    void Resume();

    // Before that, the query itself knows its result. What they are given is as for the device functions.
    bool HasParts() const { return hasParts_; }
    HRESULT GetData(void* data, UINT dataSize, UINT flags);
    HRESULT Await();
    D3D10DDI_HQUERY Predicate() const;  // once its parts have ended

private:
    bool IsPredicate() const { return ResultBytes(kind_) == sizeof(BOOL); }
    HRESULT TakeFirst(UINT flags);
    HRESULT TakeAll(UINT flags);
    D3D10DDI_HQUERY NewPart();

    postfx::Device& device_;
    const D3D10DDI_QUERY kind_;
    D3D10DDI_HQUERY own_{};
    postfx::Objects objects_;

    bool hasParts_ = false, isPaused_ = false;
    std::vector<D3D10DDI_HQUERY> others_;  // than its own
    std::vector<D3D10DDI_HQUERY> free_;    // of all
    std::vector<D3D10DDI_HQUERY> parts_;   // whose results are still to come
    std::array<uint64_t, 11> counts_{};    // of the parts before
    D3D10DDI_HQUERY holding_{};            // a predicate's first part that is true
};
