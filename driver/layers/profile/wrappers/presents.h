// Where effects have their turn, and where the driver asks for state meanwhile.
#pragma once

#include "driver/layers/profile/wrappers/effects.h"
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/layers/profile/wrappers/library.h"

// Sets the steps of presents, blits, copies and state callbacks, in the order in which they run.
// Before effects have their turn at a present, released textures are destroyed and a held copy is
// made, so that the effects find finished texels. The library is only told of a present and can't
// take it over. State callbacks during a turn are answered by the effects, unless the library ends
// the call first.
template <>
struct StepsOf<&DxgiSlots::pfnPresent> {
    using All = Steps<TellsLibrary, EndsReleased, MakesHeldCopy, RunsEffects>;
};
template <>
struct StepsOf<&DxgiSlots::pfnPresent1> {
    using All = Steps<TellsLibrary, EndsReleased, MakesHeldCopy, RunsEffects>;
};
// No surfaces are exchanged for this kind of record; the effects only learn that the present is
// over.
template <>
struct StepsOf<&DxgiSlots::pfnPresentMultiplaneOverlay> {
    using All = Steps<TellsLibrary, EndsReleased, MakesHeldCopy, EndsPresent>;
};
template <>
struct StepsOf<&DxgiSlots::pfnPresentMultiplaneOverlay1> {
    using All = Steps<TellsLibrary, EndsReleased, MakesHeldCopy, RunsEffects>;
};

template <>
struct StepsOf<&DxgiSlots::pfnBlt> {
    using All = Steps<TellsLibrary, MakesHeldCopy, CopiesWhatWasDrawn>;
};
template <>
struct StepsOf<&DxgiSlots::pfnBlt1> {
    using All = Steps<TellsLibrary, MakesHeldCopy, CopiesWhatWasDrawn>;
};

template <>
struct StepsOf<&DxgiSlots::pfnSetDisplayMode> {
    using All = Steps<MakesHeldCopy, ChangesDisplayMode>;
};
template <>
struct StepsOf<&Slots::pfnCheckDirectFlipSupport> {
    using All = Steps<AsksLibraryOfDirectFlip, RefusesDirectFlips>;
};
template <>
struct StepsOf<&Slots::pfnQueryScanoutCaps> {
    using All = Steps<AsksLibrary, DescribesScanout>;
};

template <>
struct StepsOf<&Slots::pfnResourceCopy> {
    using All = Steps<AsksLibrary, MakesHeldCopy, SkipsVideos, CopiesWhatWasDrawn>;
};
// The source is not exchanged here, unlike in a plain copy.
template <>
struct StepsOf<&Slots::pfnResourceResolveSubresource> {
    using All = Steps<AsksLibrary, MakesHeldCopy, SkipsVideos>;
};

// In calls for the state of compute shaders, the library comes before the effects.
template <uint32_t index>
using AsksLibraryOfState = std::conditional_t<(index >= 35), LibraryMayEnd, AsksLibrary>;

// Expands to nothing, so that the list's entries of the other two sorts get no steps.
#define OTHER(...)
// The index decides whether the library may end the call, the slot which state the effects send.
#define STATE_CALLBACK(index, name, kind, slot)                                \
    template <>                                                                \
    struct StepsOf<&CallbackSlots::pfn##name##Cb> {                            \
        using All = Steps<AsksLibraryOfState<index>, AnswersForEffects<slot>>; \
    };
CORELAYER_CALLBACKS(OTHER, STATE_CALLBACK, OTHER)
#undef STATE_CALLBACK
#undef OTHER
