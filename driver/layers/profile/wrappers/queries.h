// Queries: with effects, the layer accompanies those that count, and may have split them into parts.
#pragma once

#include "driver/layers/profile/wrappers/held_copies.h"

// Finds the CountedQuery that goes with a query, by a pointer kept behind the next layer's part of
// the query's memory. Creation stores it, begin and end ask it which handle to use, and
// destruction takes it back. Null means a query without company, whose calls pass on unchanged.
// Later calls read the pointer without knowing how creation went, so it must be written even when
// there is nothing to store.
inline CountedQuery* CountedQueryOf(const ProfileDevice& device, D3D10DDI_HQUERY hQuery) {
    return NoteOf<CountedQuery*>(hQuery.pDrvPrivate, device.nextBytes.query);
}

struct HasRoomForCounted : ForEffects {
    static SIZE_T Call(const auto& next, const D3D10DDIARG_CREATEQUERY* creation) {
        return next(creation) + sizeof(CountedQuery*);
    }
};

struct AccompaniesQuery : ForEffects {
    static void Call(const auto& next, const D3D10DDIARG_CREATEQUERY* creation, D3D10DDI_HQUERY hQuery,
                     RuntimeHandle hRTQuery) {
        const ProfileDevice& device = next.device;
        std::unique_ptr<CountedQuery> counted;
        // Still null here: the note is cleared first, so that it holds no stray bytes if a later
        // step fails.
        PutNote(hQuery.pDrvPrivate, device.nextBytes.query, counted.get());
        try {
            if (creation && hQuery.pDrvPrivate) counted = device.effects->Accompany(creation->Query);
        } catch (const std::bad_alloc&) {  // alone, it would count what effects do
            *static_cast<void**>(hQuery.pDrvPrivate) = nullptr;
            return device.Report(E_OUTOFMEMORY);
        }
        next(creation, hQuery, hRTQuery);
        // If the driver made no query, the CountedQuery is freed here and the note stays null.
        if (!IsMade(hQuery) || !counted) return;
        counted->TakeOwn(LastingHandle(hQuery));
        // From here on the note owns it, until LeavesQuery takes it back.
        PutNote(hQuery.pDrvPrivate, device.nextBytes.query, counted.release());
    }
};

struct LeavesQuery : ForEffects {
    static void Call(const auto& next, D3D10DDI_HQUERY hQuery) {
        std::unique_ptr<CountedQuery> query(CountedQueryOf(next.device, hQuery));
        DeviceEffects& effects = *next.device.effects;
        // A query that the effects know is handed to them, and next is not called for it here. Any
        // other is destroyed at once, and its CountedQuery is freed after the call.
        if (query && effects.IsKnown(*query))
            effects.Release(*query.release());
        else
            next(hQuery);
    }
};

struct BeginsFirstPart : ForEffects {
    static void Call(const auto& next, D3D10DDI_HQUERY hQuery) {
        CountedQuery* const query = CountedQueryOf(next.device, hQuery);
        next(query ? query->Begin(next.device.effects->OpenQueries()) : hQuery);
    }
};

struct EndsLastPart : ForEffects {
    static void Call(const auto& next, D3D10DDI_HQUERY hQuery) {
        CountedQuery* const query = CountedQueryOf(next.device, hQuery);
        next(query ? query->End() : hQuery);
    }
};

struct AnswersForParts : ForEffects {
    static void Call(const auto& next, D3D10DDI_HQUERY hQuery, void* data, UINT dataSize, UINT flags) {
        CountedQuery* const query = CountedQueryOf(next.device, hQuery);
        // Without parts the driver's own query has the whole result. With parts GetData answers
        // instead, and its failure is reported, as the call returns nothing.
        if (!query || !query->HasParts()) return next(hQuery, data, dataSize, flags);
        if (const HRESULT hr = query->GetData(data, dataSize, flags); Failed(hr)) next.device.Report(hr);
    }
};

struct ObeysPart : ForEffects {
    static void Call(const auto& next, D3D10DDI_HQUERY hQuery, BOOL value) {
        CountedQuery* const query = CountedQueryOf(next.device, hQuery);
        if (!query || !query->HasParts()) return next(hQuery, value);
        // A failure is reported, but the predicate is set all the same.
        if (const HRESULT hr = query->Await(); Failed(hr)) next.device.Report(hr);
        next(query->Predicate(), value);
    }
};

// -------------------------------------------------------------------------------------------------------------------

template <>
struct StepsOf<&Slots::pfnCalcPrivateQuerySize> {
    using All = Steps<AddsRoomForLibrary, HasRoomForCounted>;
};
template <>
struct StepsOf<&Slots::pfnCreateQuery> {
    using All = Steps<AsksLibrary, AccompaniesQuery>;
};
template <>
struct StepsOf<&Slots::pfnDestroyQuery> {
    using All = Steps<AsksLibrary, LeavesQuery>;
};
template <>
struct StepsOf<&Slots::pfnQueryBegin> {
    using All = Steps<AsksLibrary, BeginsFirstPart>;
};
template <>
struct StepsOf<&Slots::pfnQueryEnd> {
    using All = Steps<AsksLibrary, EndsLastPart>;
};
template <>
struct StepsOf<&Slots::pfnQueryGetData> {
    using All = Steps<AsksLibrary, AnswersForParts>;
};
// A held copy is made before the predicate takes effect, which might otherwise suppress it.
// NotesPredicate comes after ObeysPart, so it notes the handle that is really set.
template <>
struct StepsOf<&Slots::pfnSetPredication> {
    using All = Steps<AsksLibrary, MakesHeldCopy, ObeysPart, NotesPredicate>;
};
