/*
 * Cuts one query of the application into several of the driver's and adds up what they count.
 * Pause ends the part that is counting and puts a fresh one behind it, Resume begins that one, and
 * End names the last for the caller to end. TakeFirst reads the parts from the oldest on into
 * counts_ and hands each back to free_ for another use. GetData and Await both go through TakeAll,
 * so a result that has been read is not asked for again.
 */
#include "driver/layers/profile/counted_query.h"

#include <cstring>
#include <utility>

using postfx::OwnErrors;

UINT CountedQuery::ResultBytes(D3D10DDI_QUERY kind) {
    constexpr UINT kCount = sizeof(uint64_t), kPredicate = sizeof(BOOL), kStreams = 4;
    // The four streams' kinds must follow one another in the enumeration.
    const auto isOfStream = [kind](UINT first) { return kind >= first && kind < first + kStreams; };
    if (isOfStream(D3D11DDI_QUERY_STREAMOUTPUTSTATS_STREAM0)) return 2 * kCount;
    if (isOfStream(D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0)) return kPredicate;
    switch (kind) {
        case D3D10DDI_QUERY_OCCLUSION:
            return kCount;
        case D3D10DDI_QUERY_STREAMOUTPUTSTATS:
            return 2 * kCount;
        case D3D10DDI_QUERY_PIPELINESTATS:
            return 8 * kCount;
        case D3D11DDI_QUERY_PIPELINESTATS:
            return 11 * kCount;
        case D3D10DDI_QUERY_OCCLUSIONPREDICATE:
        case D3D10DDI_QUERY_STREAMOVERFLOWPREDICATE:
            return kPredicate;
        default:
            return 0;
    }
}

// own_ is still empty here, but its place in parts_ must exist for TakeOwn to fill.
CountedQuery::CountedQuery(postfx::Device& device, D3D10DDI_QUERY kind)
    : device_(device), kind_(kind), objects_(device), parts_{own_} {}

void CountedQuery::TakeOwn(D3D10DDI_HQUERY own) {
    own_ = parts_.front() = own;
}

D3D10DDI_HQUERY CountedQuery::Begin(RingPlace& open) {
    EnterBefore(open);
    // Only a query that was paused since its last beginning has anything to reset. Results not yet
    // read are dropped, and all parts but its own become free.
    if (std::exchange(hasParts_, false)) {
        free_ = others_;
        parts_ = {own_};
        counts_ = {};
        holding_ = {};
    }
    return own_;
}

D3D10DDI_HQUERY CountedQuery::End() {
    Leave();
    return parts_.empty() ? own_ : parts_.back();
}

// --- parts ---------------------------------------------------------------------------------------------------------

HRESULT CountedQuery::TakeFirst(UINT flags) {
    // Starts at zero because smaller results fill only the beginning. Two occlusion parts of 100
    // and 40 samples leave 140 in counts_[0].
    std::array<uint64_t, 11> counts{};
    device_.CatchUp();
    OwnErrors errors;
    device_.QueryGetData(parts_.front(), counts.data(), sizeof counts, flags);
    // The part stays in front after a failure, so the next call asks it again and nothing is added
    // twice.
    if (errors.HaveCome()) return errors.Last();
    for (size_t i = 0; i < counts.size(); ++i) counts_[i] += counts[i];
    // The first true part is kept out of free_: used again, it would lose the result that
    // Predicate() offers to the GPU.
    const bool isFirstToHold = IsPredicate() && counts[0] != 0 && !holding_.pDrvPrivate;
    if (isFirstToHold)
        holding_ = parts_.front();
    else
        free_.push_back(parts_.front());
    parts_.erase(parts_.begin());
    return S_OK;
}

// The last part of a query that is open has no result yet.
HRESULT CountedQuery::TakeAll(UINT flags) {
    const size_t open = IsAlone() ? 0 : 1;
    HRESULT hr = S_OK;
    while (parts_.size() > open && Succeeded(hr)) hr = TakeFirst(flags);
    return hr;
}

// So many parts as there are frames on their way serve for any time.
D3D10DDI_HQUERY CountedQuery::NewPart() {
    // A failure here doesn't matter: free_ stays empty then, and a new query is made.
    if (free_.empty() && parts_.size() > 1) TakeFirst(D3D10_DDI_GET_DATA_DO_NOT_FLUSH);
    if (!free_.empty()) {
        const D3D10DDI_HQUERY part = free_.back();
        free_.pop_back();
        return part;
    }
    // Room for the others, its own and the new one: with three others, five. Reserved before the
    // creation, so that noting the new query can't throw.
    for (auto* const list : {&others_, &free_, &parts_}) list->reserve(others_.size() + 2);  // nothing grows elsewhere
    const D3D10DDI_HQUERY part = objects_.Create(D3D10DDIARG_CREATEQUERY{kind_});
    if (part.pDrvPrivate) others_.push_back(part);
    return part;
}

bool CountedQuery::Pause() {
    // Comes before the end of the current part, so that a failure leaves that one counting.
    const D3D10DDI_HQUERY part = NewPart();
    if (!part.pDrvPrivate) return false;
    device_.QueryEnd(parts_.back());
    parts_.push_back(part);
    return hasParts_ = isPaused_ = true;
}

void CountedQuery::Resume() {
    if (std::exchange(isPaused_, false)) device_.QueryBegin(parts_.back());
}

// --- results -------------------------------------------------------------------------------------------------------

HRESULT CountedQuery::GetData(void* data, UINT dataSize, UINT flags) {
    const UINT bytes = ResultBytes(kind_);
    if (const HRESULT hr = TakeAll(flags); Failed(hr)) return hr;
    if (!data) return S_OK;
    if (dataSize < bytes) return E_INVALIDARG;
    // Two true parts add up to 2, but a BOOL should be 1.
    if (IsPredicate()) counts_[0] = counts_[0] != 0;
    std::memcpy(data, counts_.data(), bytes);
    return S_OK;
}

// A refused batch ends the parts in it.
HRESULT CountedQuery::Await() {
    HRESULT refusal = S_OK;
    // Asks until all parts have answered. Work still under way is no refusal, other errors are
    // remembered for the caller, and a removed device ends the loop, which might otherwise go on
    // forever.
    for (HRESULT hr = TakeAll(kAwaitsData); Failed(hr); hr = TakeAll(kAwaitsData)) {
        if (hr != DXGI_DDI_ERR_WASSTILLDRAWING) refusal = hr;
        if (hr == D3DDDIERR_DEVICEREMOVED) break;
    }
    return refusal;
}

// The GPU can only obey one of the parts. Any will do if none is true.
D3D10DDI_HQUERY CountedQuery::Predicate() const {
    return holding_.pDrvPrivate ? holding_ : own_;
}
