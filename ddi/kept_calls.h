// What whoever stands above a driver keeps of a call that binds something: enough to make it again when the driver
// asks. Everything lies in fixed places, since the driver may ask while it answers such a call.
#pragma once

#include "ddi/device_functions.h"
#include "ddi/runtime_callbacks.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>

// Stores the arguments of binding calls made to a driver, so that each call can be made again from
// the copy. KeptOf picks the storage for a device function at compile time: KeptRange for calls
// that fill a run of slots, KeptCall for those that set everything of their kind, NothingKept for
// the rest. Keep records a call as it passes, RepeatAll hands the recorded arguments to a
// callable, and Forget empties handles to an object before it is destroyed, so that no repeat
// names it. The arrays have fixed sizes and nothing is allocated.
template <class Value>
concept IsHandle = requires(Value value) { value.pDrvPrivate; };

// Forgets an object that is about to be destroyed; true when it was there.
template <class Value>
bool Forget(Value& value, const void* object) {
    // Values without pDrvPrivate compile down to the plain false below, so callers may pass any
    // argument without sorting out the handles first.
    if constexpr (IsHandle<Value>) {
        if (value.pDrvPrivate != object) return false;
        value = {};
        return true;
    }
    return false;
}

// Copies of an array argument. Without an array, handles are null and all else stays.
template <class Record, size_t most>
struct KeptArray {
    std::array<Record, most> records{};

    // Both lines clip to the array: with most = 16, start = 14 and count = 5, only two records are
    // copied. Testing start first keeps most - start from wrapping around.
    void Keep(const Record* from, UINT count, UINT start = 0) {
        if (from && start < most) std::copy_n(from, std::min<size_t>(count, most - start), records.begin() + start);
        if (!from && IsHandle<Record>) Fill({}, count, start);
    }
    void Fill(Record value, UINT count, UINT start = 0) {
        if (start < most) std::fill_n(records.begin() + start, std::min<size_t>(count, most - start), value);
    }
    // One object may be bound in several places, so the loop goes on after a match and clears each
    // of them.
    bool Forget(const void* object) {
        bool found = false;
        for (Record& record : records) found |= ::Forget(record, object);
        return found;
    }
};

// Which calls bind something: all that a state callback asks for, and those that set a shader with class instances.
enum class Binding : uint8_t { None, All, Range };
// The test for shaders with class instances takes in each slot between its two ends, so those
// setters must stay next to each other in DeviceSlot. Other slots count as binding only if
// kStateCallbacks lists them.
constexpr Binding BindingOf(uint32_t slot) {
    if (slot >= DeviceSlot::PsSetShaderWithIfaces && slot <= DeviceSlot::CsSetShaderWithIfaces) return Binding::All;
    const auto* callback = std::ranges::find(kStateCallbacks, slot, &StateCallbackInfo::slot);
    if (callback == std::end(kStateCallbacks)) return Binding::None;
    return callback->range ? Binding::Range : Binding::All;
}

// A shader is set by one function, or by another when it has class instances: each one's other, or the slot itself.
constexpr uint32_t OtherSetter(uint32_t slot) {
    // The pairs are read both ways: PsSetShader gives PsSetShaderWithIfaces and the reverse, while
    // a slot in neither column, such as IaSetVertexBuffers, comes back unchanged.
    constexpr std::pair<uint32_t, uint32_t> kSetters[] = {
        {DeviceSlot::PsSetShader, DeviceSlot::PsSetShaderWithIfaces},
        {DeviceSlot::VsSetShader, DeviceSlot::VsSetShaderWithIfaces},
        {DeviceSlot::GsSetShader, DeviceSlot::GsSetShaderWithIfaces},
        {DeviceSlot::HsSetShader, DeviceSlot::HsSetShaderWithIfaces},
        {DeviceSlot::DsSetShader, DeviceSlot::DsSetShaderWithIfaces},
        {DeviceSlot::CsSetShader, DeviceSlot::CsSetShaderWithIfaces},
    };
    for (const auto& [plain, withInstances] : kSetters) {
        if (slot == plain) return withInstances;
        if (slot == withInstances) return plain;
    }
    return slot;
}

// --- calls that set a range of slots -------------------------------------------------------------------------------

// How many places such a call can fill.
consteval UINT PlacesOf(uint32_t slot) {
    // Matching the end of the name covers the same function for each shader stage. A name that
    // fits none of the tests gets 128.
    const std::string_view name = kDeviceFunctions[slot].name;
    if (name.ends_with("SetVertexBuffers")) return 32;
    if (name.ends_with("SetUnorderedAccessViews")) return 64;
    if (name.ends_with("SetSamplers")) return 16;
    if (name.ends_with("SetConstantBuffers")) return 15;
    return 128;  // shader resources
}

// What each number beside a handle is when the call leaves it out, or when it must not be set a second time.
struct RangeNumbers {
    // Indexed by the position of the number array in the call: the first array uses unsaid[0], the
    // second unsaid[1].
    std::array<UINT, 2> unsaid{};
    // When false, the caller's numbers are dropped and unsaid is stored in their place.
    bool areKept = true;
};
// A counter value given with unordered access views would reset the hidden counter again on a
// repeat, so kKeepHiddenCounter is stored instead.
constexpr RangeNumbers RangeNumbersOf(uint32_t slot) {
    if (slot == DeviceSlot::IaSetVertexBuffers) return {};
    if (slot == DeviceSlot::CsSetUnorderedAccessViews) return {{kKeepHiddenCounter}, false};
    return {{0, kWholeConstantBuffer}};
}

// Left undefined, so a range call whose signature doesn't fit the specialization below fails to
// compile.
template <uint32_t slot, class Function>
class KeptRange;
template <uint32_t slot, class Handle, class... Numbers>
class KeptRange<slot, void(UINT, UINT, const Handle*, const Numbers*...)> {
public:
    void Keep(UINT start, UINT count, const Handle* handles, const Numbers*... numbers) {
        // A shortcut for a single place, with the same result as the general path. Null handles
        // and places out of range must take the path below, which deals with both.
        if (count == 1 && start < kPlaces && handles) [[likely]]
            return KeepOne(start, *handles, numbers...);
        handles_.Keep(handles, count, start);
        size_t i = 0;
        (KeepNumbers(i++, start, count, numbers), ...);
        // Only ever grows, even when places are emptied, so a repeat also sends the empty handles
        // and thereby unbinds what was there.
        highest_ = std::min(std::max(highest_, start + count), kPlaces);
    }

    // All slots are those up to the highest that was ever set.
    template <class Call>
    void Repeat(Call call, UINT start, UINT count) const {
        // After places 1 and 3 were set, highest_ is 4 and RepeatAll sends places 0 to 3. If
        // nothing was kept, the call is still made, with a count of 0.
        if (count == kAllSlots) count = highest_;
        // A range that doesn't fit is dropped whole, not clipped. With 16 places, start 10 and
        // count 7 fail because 7 > 6; subtracting avoids the overflow that start + count could
        // have.
        if (start > kPlaces || count > kPlaces - start) return;
        RepeatWith(call, start, count, std::index_sequence_for<Numbers...>());
    }
    template <class Call>
    void RepeatAll(Call call) const {
        Repeat(call, 0, kAllSlots);
    }
    bool Forget(const void* object) { return handles_.Forget(object); }

private:
    static constexpr RangeNumbers kNumbers = RangeNumbersOf(slot);
    static constexpr UINT kPlaces = PlacesOf(slot);

    void KeepOne(UINT place, Handle handle, const Numbers*... numbers) {
        handles_.records[place] = handle;
        // The comma fold runs from left to right, so i matches the position of each number array.
        // Each array may be null on its own and then yields its unsaid value.
        size_t i = 0;
        ((numbers_[i].records[place] = kNumbers.areKept && numbers ? *numbers : kNumbers.unsaid[i], ++i), ...);
        highest_ = std::max(highest_, place + 1);
    }
    void KeepNumbers(size_t i, UINT start, UINT count, const UINT* numbers) {
        // Filling comes first because KeptArray::Keep leaves numbers alone when the array is null;
        // without it, values of an earlier binding would remain.
        numbers_[i].Fill(kNumbers.unsaid[i], count, start);
        if (kNumbers.areKept) numbers_[i].Keep(numbers, count, start);
    }
    template <class Call, size_t... i>
    void RepeatWith(Call call, UINT start, UINT count, std::index_sequence<i...>) const {
        // The pointers lead into this object and are moved on by start, so element 0 belongs to
        // slot start, as in the original call.
        call(start, count, handles_.records.data() + start, numbers_[i].records.data() + start...);
    }

    KeptArray<Handle, kPlaces> handles_;
    std::array<KeptArray<UINT, kPlaces>, sizeof...(Numbers)> numbers_;
    // One past the highest place ever set, at most kPlaces.
    UINT highest_ = 0;
};

// --- calls that set everything of their kind -----------------------------------------------------------------------

// Any call whose arguments hold no pointers.
template <class Function>
class KeptCall;
template <class... Values>
class KeptCall<void(Values...)> {
public:
    void Keep(Values... values) { values_ = {values...}; }
    template <class Call>
    void RepeatAll(Call call) const {
        std::apply(call, values_);
    }
    // The fold uses | and not ||, so each argument is visited even after a match.
    bool Forget(const void* object) {
        return std::apply([&](auto&... value) { return (::Forget(value, object) | ...); }, values_);
    }

private:
    // A stored pointer would outlive the caller's array, so signatures with pointers need a
    // specialization that copies what they point to.
    static_assert(!(std::is_pointer_v<Values> || ...));
    std::tuple<Values...> values_{};
};

// SetBlendState
template <>
class KeptCall<void(D3D10DDI_HBLENDSTATE, const FLOAT*, UINT)> {
public:
    void Keep(D3D10DDI_HBLENDSTATE state, const FLOAT* factor, UINT sampleMask) {
        state_ = state;
        // A null factor leaves the previously kept four numbers in place.
        factor_.Keep(factor, 4);
        sampleMask_ = sampleMask;
    }
    template <class Call>
    void RepeatAll(Call call) const {
        call(state_, factor_.records.data(), sampleMask_);
    }
    bool Forget(const void* object) { return ::Forget(state_, object); }

private:
    D3D10DDI_HBLENDSTATE state_;
    KeptArray<FLOAT, 4> factor_;
    UINT sampleMask_ = 0xFFFFFFFF;
};

// SetViewports, SetScissorRects
template <class Record>
class KeptCall<void(UINT, UINT, const Record*)> {
public:
    void Keep(UINT count, UINT toClear, const Record* records) {
        count_ = count;
        // Only a call with both numbers 0 is changed: for scissors (0, 0) is repeated as (0, 16),
        // for viewports it stays (0, 0).
        toClear_ = count || toClear ? toClear : kClearedByNothing;
        records_.Keep(records, count);
    }
    template <class Call>
    void RepeatAll(Call call) const {
        call(count_, toClear_, records_.records.data());
    }
    // Viewports and rectangles refer to no driver object.
    bool Forget(const void*) { return false; }

private:
    // A call that sets no scissors leaves none of the sixteen.
    static constexpr UINT kClearedByNothing = std::is_same_v<Record, D3D10_DDI_RECT> ? 16 : 0;

    UINT count_ = 0, toClear_ = kClearedByNothing;
    KeptArray<Record, 16> records_;
};

// SoSetTargets: sent again, the buffers go on where they stopped.
template <>
class KeptCall<void(UINT, UINT, const D3D10DDI_HRESOURCE*, const UINT*)> {
public:
    // The offsets are left unnamed because they are not kept: repeating them would move the
    // buffers back to where the first call began.
    void Keep(UINT count, UINT toClear, const D3D10DDI_HRESOURCE* buffers, const UINT*) {
        count_ = count;
        toClear_ = toClear;
        buffers_.Keep(buffers, count);
    }
    template <class Call>
    void RepeatAll(Call call) const {
        static constexpr std::array kOffsets = {kAppendToStream, kAppendToStream, kAppendToStream, kAppendToStream};
        call(count_, toClear_, buffers_.records.data(), kOffsets.data());
    }
    bool Forget(const void* object) { return buffers_.Forget(object); }

private:
    UINT count_ = 0, toClear_ = 0;
    KeptArray<D3D10DDI_HRESOURCE, 4> buffers_;
};

// ...SetShaderWithIfaces
template <>
class KeptCall<void(D3D10DDI_HSHADER, UINT, const UINT*, const D3D11DDIARG_POINTERDATA*)> {
public:
    void Keep(D3D10DDI_HSHADER shader, UINT count, const UINT* interfaces, const D3D11DDIARG_POINTERDATA* data) {
        shader_ = shader;
        count_ = count;
        interfaces_.Keep(interfaces, count);
        data_.Keep(data, count);
    }
    template <class Call>
    void RepeatAll(Call call) const {
        call(shader_, count_, interfaces_.records.data(), data_.records.data());
    }
    // The shader is the only handle stored here.
    bool Forget(const void* object) { return ::Forget(shader_, object); }

private:
    D3D10DDI_HSHADER shader_;
    UINT count_ = 0;
    KeptArray<UINT, 253> interfaces_;
    KeptArray<D3D11DDIARG_POINTERDATA, 253> data_;
};

// SetRenderTargets: sent again, hidden counters stay as they are.
template <>
class KeptCall<void(const D3D10DDI_HRENDERTARGETVIEW*, UINT, UINT, D3D10DDI_HDEPTHSTENCILVIEW,
                    const D3D11DDI_HUNORDEREDACCESSVIEW*, const UINT*, UINT, UINT, UINT, UINT)> {
public:
    // The counter values and the last two numbers are ignored; RepeatAll supplies its own.
    void Keep(const D3D10DDI_HRENDERTARGETVIEW* targets, UINT count, UINT toUnbind, D3D10DDI_HDEPTHSTENCILVIEW depth,
              const D3D11DDI_HUNORDEREDACCESSVIEW* uavs, const UINT*, UINT uavIndex, UINT uavCount, UINT, UINT) {
        targets_.Keep(targets, count);
        count_ = count;
        toUnbind_ = toUnbind;
        depth_ = depth;
        uavs_.Keep(uavs, uavCount);
        uavIndex_ = uavIndex;
        uavCount_ = uavCount;
    }
    template <class Call>
    void RepeatAll(Call call) const {
        static constexpr auto kCounts = [] {
            std::array<UINT, kMostUavs> counts;
            counts.fill(kKeepHiddenCounter);
            return counts;
        }();
        // The kept index and count go in twice: once for the views themselves and once for the
        // closing pair that Keep ignored, so the repeat covers all kept views.
        call(targets_.records.data(), count_, toUnbind_, depth_, uavs_.records.data(), kCounts.data(), uavIndex_,
             uavCount_, uavIndex_, uavCount_);
    }
    bool Forget(const void* object) {
        // With | all three are searched; || would stop at the first match and could leave the
        // object bound elsewhere.
        return targets_.Forget(object) | ::Forget(depth_, object) | uavs_.Forget(object);
    }

private:
    static constexpr size_t kMostUavs = 64;
    KeptArray<D3D10DDI_HRENDERTARGETVIEW, 8> targets_;
    UINT count_ = 0, toUnbind_ = 0;
    D3D10DDI_HDEPTHSTENCILVIEW depth_;
    KeptArray<D3D11DDI_HUNORDEREDACCESSVIEW, kMostUavs> uavs_;
    UINT uavIndex_ = 0, uavCount_ = 0;
};

// --- any call ------------------------------------------------------------------------------------------------------

struct NothingKept {
    // Has the same Forget as the other kinds, so code that goes through all slots needs no special
    // case.
    bool Forget(const void*) { return false; }
};

// The third argument is worked out from the slot and selects a specialization; this one catches
// Binding::None.
template <uint32_t slot, class Function, Binding binding = BindingOf(slot)>
struct KeptOf {
    using Type = NothingKept;
};
// The device handle is split off, so it is not stored and the callable given to RepeatAll must add
// it.
template <uint32_t slot, class... Arguments>
struct KeptOf<slot, void(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...), Binding::All> {
    using Type = KeptCall<void(Arguments...)>;
};
// KeptRange also receives the slot, from which it derives its number of places and its unsaid
// numbers.
template <uint32_t slot, class... Arguments>
struct KeptOf<slot, void(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...), Binding::Range> {
    using Type = KeptRange<slot, void(Arguments...)>;
};

// Carries a slot as a type, so that a generic function can take it as an argument and still use it
// at compile time.
template <uint32_t slot>
using SlotNumber = std::integral_constant<uint32_t, slot>;
