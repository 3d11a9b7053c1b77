// What the interface fixes about its records, whatever they are for: members that stay 0, and the flags that exist.
#pragma once

#include "ddi/kernel_callbacks.h"
#include "ddi/runtime_callbacks.h"
#include "host/kernel/faults.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <type_traits>

namespace host {

// RECORD_RULES uses these masks for Flags members. An allocation may carry either of these two
// bits, both or none; a bit outside them is refused.
inline constexpr UINT kAnyPrimary = kAllocationPrimary | kAllocationStereo;
// This and the next two share a value but belong to different records: D3DDDICB_DEALLOCATE2,
// D3DDDICB_OFFERALLOCATIONS and D3DDDICB_EVICT. Each rule names its own, so a flag can be added
// for one record without being let through in another.
inline constexpr UINT kAssumeNotInUse = 0x1;
inline constexpr UINT kAllowDecommit = 0x1;
inline constexpr UINT kEvictOnlyIfNecessary = 0x1;

// RULE(record, member, the bits that it may have)
// clang-format off
#define RECORD_RULES(RULE)                                                                                  \
    RULE(D3DDDICB_ALLOCATE,                            hKMResource,                  0)                     \
    RULE(D3DDDI_ALLOCATIONINFO,                        hAllocation,                  0)                     \
    RULE(D3DDDI_ALLOCATIONINFO,                        Flags,                        kAnyPrimary)           \
    RULE(D3DDDICB_DEALLOCATE2,                         Flags,                        kAssumeNotInUse)       \
    RULE(D3DDDICB_SETPRIORITY,                         hResource,                    0)                     \
    RULE(D3DDDICB_QUERYRESIDENCY,                      hResource,                    0)                     \
    RULE(D3DDDICB_SETDISPLAYMODE,                      PrivateDriverFormatAttribute, 0)                     \
    RULE(D3DDDICB_SHAREDRESOURCEUSE,                   Reserved,                     0)                     \
    RULE(D3DDDICB_ESCAPE,                              Flags,                        0)                     \
    RULE(D3DDDICB_OFFERALLOCATIONS,                    pResources,                   0)                     \
    RULE(D3DDDICB_OFFERALLOCATIONS,                    Flags,                        kAllowDecommit)        \
    RULE(D3DDDICB_RECLAIMALLOCATIONS,                  pResources,                   0)                     \
    RULE(D3DDDICB_RECLAIMALLOCATIONS2,                 pResources,                   0)                     \
    RULE(D3DDDI_MAKERESIDENT,                          Flags,                        kResidencyMustSucceed) \
    RULE(D3DDDICB_EVICT,                               Flags,                        kEvictOnlyIfNecessary) \
    RULE(D3DDDICB_LOCK2,                               Flags,                        0)                     \
    RULE(D3DDDI_RESERVEGPUVIRTUALADDRESS,              hAdapter,                     0)                     \
    RULE(D3DDDI_RESERVEGPUVIRTUALADDRESS,              Reserved0,                    0)                     \
    RULE(D3DDDI_RESERVEGPUVIRTUALADDRESS,              Reserved1,                    0)                     \
    RULE(D3DDDI_MAPGPUVIRTUALADDRESS,                  Protection,                   kProtectionInternal)   \
    RULE(D3DDDI_MAPGPUVIRTUALADDRESS,                  Reserved0,                    0)                     \
    RULE(D3DDDI_MAPGPUVIRTUALADDRESS,                  Reserved1,                    0)                     \
    RULE(D3DDDICB_UPDATEGPUVIRTUALADDRESS,             Reserved,                     0)                     \
    RULE(D3DDDICB_UPDATEGPUVIRTUALADDRESS,             Flags,                        0)                     \
    RULE(D3DDDICB_CREATEPAGINGQUEUE,                   Priority,                     0)                     \
    RULE(D3DDDICB_CREATEPAGINGQUEUE,                   PhysicalAdapterIndex,         0)                     \
    RULE(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2,        Flags,                        0)                     \
    RULE(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2,        Reserved,                     0)                     \
    RULE(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2,        SharedHandle,                 0)                     \
    RULE(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2,        Reserved2,                    0)                     \
    RULE(D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU, hAsyncEvent,                  0)                     \
    RULE(D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU, Flags,                        0)                     \
    RULE(D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU,        Reserved,                     0)                     \
    RULE(D3DDDICB_CREATECONTEXTVIRTUAL,                Flags,                        0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       Flags,                        0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       ForProfilers,                 0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       Reserved0,                    0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       NumHistoryBuffers,            0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       HistoryBufferArray,           0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       hSyncToken,                   0)                     \
    RULE(D3DDDICB_SUBMITCOMMAND,                       Reserved1,                    0)                     \
    RULE(DXGIDDICB_PRESENT,                            BroadcastContextCount,        0)                     \
    RULE(DXGIDDICB_PRESENT,                            Reserved,                     0)                     \
    RULE(DXGIDDICB_PRESENT_MULTIPLANE_OVERLAY,         BroadcastContextCount,        0)
// clang-format on

template <class Member>
bool HasOtherBits(const Member& member, uint32_t known) {
    // Working on raw bytes lets one template serve integers, pointers, arrays and flag structs.
    // The member has to be at least four bytes long, since this copy reads that much.
    uint32_t first = 0;
    std::memcpy(&first, &member, sizeof first);
    // The mask covers only the first four bytes. What lies behind them, such as the later bytes of
    // a 64-bit member, has to be zero whatever the mask says. For a four-byte member this span is
    // empty and the search below finds nothing.
    const auto rest = std::as_bytes(std::span(&member, 1)).subspan(sizeof first);
    // With known 0x1, a member of 0x3 leaves 0x3 & ~0x1 = 0x2 and is refused, while 0x1 and 0
    // leave nothing. With known 0, any set bit counts.
    return first & ~known || std::ranges::any_of(rest, [](std::byte byte) { return byte != std::byte{}; });
}

// Picks the rules of one record type at compile time and checks them in the order of the table,
// returning at the first member that breaks one. A type without a row there passes with S_OK, so a
// new record is checked only once it has one.
template <class Record>
HRESULT CheckRecord(const Record& record) {
// In a template, if constexpr discards the branches for other types, so the member has to exist
// only in the type that its row names. The type must match exactly. The stringized names make the
// message, for example "D3DDDICB_LOCK2::Flags has bits that nobody knows".
#define RULE(Type, member, known)                                                    \
    if constexpr (std::is_same_v<Record, Type>) {                                    \
        if (HasOtherBits(record.member, known))                                      \
            return RefuseArgument(#Type "::" #member " has bits that nobody knows"); \
    }
    // The table applies the macro it is given to each row, so RULE has to be defined by now.
    // Undefining it afterwards keeps so short a name out of the files that include this header.
    RECORD_RULES(RULE)
#undef RULE
    return S_OK;
}

}  // namespace host
