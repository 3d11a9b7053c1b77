// The steps of all entries: those that other files of this folder give to single ones, and here those of all others.
// Whoever makes a table of functions needs this file.
#pragma once

#include "driver/layers/profile/wrappers/clears.h"
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/layers/profile/wrappers/library.h"
#include "driver/layers/profile/wrappers/presents.h"
#include "driver/layers/profile/wrappers/queries.h"
#include "driver/layers/profile/wrappers/resources.h"
#include "driver/layers/profile/wrappers/sessions.h"
#include "driver/layers/profile/wrappers/shaders.h"

#include <algorithm>
#include <initializer_list>

// An entry of any table. To compare types that have entries as their arguments would take the compiler a minute.
class Entry {
public:
    // Turns a pointer to a member into the address of that member in kTables, so that entries of
    // different types can be compared as plain addresses.
    template <class Table, class Function>
    constexpr Entry(Function Table::* entry) : place_(&(kTables.*entry)) {}

    constexpr bool IsAmong(std::initializer_list<Entry> others) const {
        return std::ranges::any_of(others, [this](const Entry& other) { return place_ == other.place_; });
    }

private:
    // One object with all three tables as bases: entries at the same place of two tables still
    // have different addresses. It is there for its addresses alone, and its functions are all
    // null.
    static constexpr struct : Slots, DxgiSlots, CallbackSlots {
    } kTables{};

    const void* place_;
};

// Calls that pass the layer even where it adds nothing, beside those that bind state.
template <auto entry>
constexpr bool kAlwaysPasses = Entry(entry).IsAmong(
    {&Slots::pfnCalcPrivateShaderSize, &Slots::pfnCalcPrivateTessellationShaderSize,
     &Slots::pfnCalcPrivateGeometryShaderWithStreamOutput, &Slots::pfnCreateVertexShader, &Slots::pfnCreateHullShader,
     &Slots::pfnCreateDomainShader, &Slots::pfnCreateGeometryShader, &Slots::pfnCreateGeometryShaderWithStreamOutput,
     &Slots::pfnCreatePixelShader, &Slots::pfnCreateComputeShader, &Slots::pfnDestroyShader,
     &Slots::pfnAssignDebugBinary, &Slots::pfnRetrieveShaderComment, &Slots::pfnCalcPrivateShaderCacheSessionSize,
     &Slots::pfnCreateShaderCacheSession, &DxgiSlots::pfnPresent, &DxgiSlots::pfnPresent1});

// Entries for which LibrarySteps chooses TellsLibrary where their result type would lead to
// another step. DXGI's functions needn't be listed, as they get that step by their table.
template <auto entry>
constexpr bool kIsOnlyTold = Entry(entry).IsAmong(
    {&Slots::pfnFlush, &Slots::pfnResourceIsStagingBusy, &Slots::pfnDestroyElementLayout, &Slots::pfnDestroyBlendState,
     &Slots::pfnDestroyDepthStencilState, &Slots::pfnRecycleCreateCommandList, &Slots::pfnRecycleCreateDeferredContext,
     &Slots::pfnSlot164, &Slots::pfnSetHardwareProtectionState, &Slots::pfnAcquireResource, &Slots::pfnReleaseResource,
     &Slots::pfnDestroyShaderCacheSession, &CallbackSlots::pfnCreateContextCb,
     &CallbackSlots::pfnCreateContextVirtualCb});

// What layers are made of has the last two, and tells the layer.
template <auto entry>
constexpr bool kIsNeverAsked =
    Entry(entry).IsAmong({&Slots::pfnDispatch, &Slots::pfnDiscard, &Slots::pfnRetrieveShaderComment,
                          &DxgiSlots::pfnSetDisplayMode, &Slots::pfnRelocateDeviceFuncs, &Slots::pfnDestroyDevice});

// The outermost steps, for entries that deal with shaders. This function and the two below are
// named only inside decltype: they never run, and just the type they return counts.
template <auto entry>
constexpr auto ShaderSteps() {
    // It has to be if constexpr: each branch returns another type, and only the branch that is
    // kept may decide the deduced one.
    if constexpr (Entry(entry).IsAmong({&Slots::pfnCalcPrivateGeometryShaderWithStreamOutput,
                                        &Slots::pfnCalcPrivateTessellationShaderSize}))
        return Steps<MakesRoomForLink>();
    else if constexpr (Entry(entry).IsAmong({&Slots::pfnCreateGeometryShader,
                                             &Slots::pfnCreateGeometryShaderWithStreamOutput,
                                             &Slots::pfnCreateHullShader, &Slots::pfnCreateDomainShader}))
        return Steps<SharesShader>();
    else if constexpr (Entry(entry).IsAmong({&Slots::pfnDestroyShader}))
        return Steps<LeavesSharedShader>();
    else if constexpr (Entry(entry).IsAmong({&Slots::pfnVsSetShader, &Slots::pfnGsSetShader, &Slots::pfnHsSetShader,
                                             &Slots::pfnDsSetShader, &Slots::pfnCsSetShader,
                                             &Slots::pfnVsSetShaderWithIfaces, &Slots::pfnGsSetShaderWithIfaces,
                                             &Slots::pfnHsSetShaderWithIfaces, &Slots::pfnDsSetShaderWithIfaces,
                                             &Slots::pfnCsSetShaderWithIfaces, &Slots::pfnAssignDebugBinary,
                                             &Slots::pfnRetrieveShaderComment}))
        return Steps<UsesSharedShader>();
    else
        return Steps<>();
}

// The library's step of an entry, at most one. It stands inside the shader steps and outside those
// of PassSteps.
template <auto entry>
constexpr auto LibrarySteps() {
    using Result = typename CallOf<entry>::Answer;
    // The order of the tests matters. pfnSetDisplayMode is one of DXGI's functions and would get
    // TellsLibrary from the next test if this one didn't come first.
    if constexpr (kIsNeverAsked<entry>)
        return Steps<>();
    else if constexpr (kIsOnlyTold<entry> || std::is_same_v<typename CallOf<entry>::Table, DxgiSlots>)
        return Steps<TellsLibrary>();
    else if constexpr (std::is_same_v<Result, SIZE_T>)
        return Steps<AddsRoomForLibrary>();
    else
        return Steps<AsksLibrary>();
}

// The innermost steps, next to the neighbour's function. Where all three lists are empty,
// IsAnyWanted is false, and the layer fills the entry only if it always passes.
template <auto entry>
constexpr auto PassSteps() {
    // This list isn't complete by itself: pfnClearRenderTargetView, for one, has its steps in
    // clears.h, and they end with MakesHeldCopy too.
    constexpr bool mayUseTexels =
        Entry(entry).IsAmong({&DxgiSlots::pfnResolveSharedResource, &DxgiSlots::pfnOfferResources1}) ||
        Entry(entry).IsAmong({&Slots::pfnDrawInstanced, &Slots::pfnDrawIndexedInstanced, &Slots::pfnDrawAuto,
                              &Slots::pfnDrawInstancedIndirect, &Slots::pfnDrawIndexedInstancedIndirect,
                              &Slots::pfnDispatch, &Slots::pfnDispatchIndirect, &Slots::pfnResourceUpdateSubresourceUP,
                              &Slots::pfnResourceCopy, &Slots::pfnResourceResolveSubresource, &Slots::pfnGenMips,
                              &Slots::pfnClearUnorderedAccessViewUint, &Slots::pfnClearUnorderedAccessViewFloat,
                              &Slots::pfnClearView});
    // Flush has a branch of its own because EndsReleased goes around its MakesHeldCopy.
    if constexpr (Entry(entry).IsAmong({&Slots::pfnFlush}))
        return Steps<EndsReleased, MakesHeldCopy>();
    else if constexpr (mayUseTexels)
        return Steps<MakesHeldCopy>();
    else
        return Steps<>();
}

// Puts two lists together, the outer steps first. It has no body, since only its return type is
// used.
template <class... Outer, class... Inner>
Steps<Outer..., Inner...> Join(Steps<Outer...>, Steps<Inner...>);

// Serves the entries that have no specialization of their own; for those that have one, a change
// to the lists above does nothing here. pfnFlush gets Steps<TellsLibrary, EndsReleased,
// MakesHeldCopy>, and pfnDispatch, about which the library is never asked, just
// Steps<MakesHeldCopy>. The order is that of the calls, from the outside in. It also decides what
// IsTakenOver sees: a library step finds only the steps behind it there, not the shader steps
// around it.
template <auto entry>
struct StepsOf {
    using All = decltype(Join(ShaderSteps<entry>(), Join(LibrarySteps<entry>(), PassSteps<entry>())));
};
