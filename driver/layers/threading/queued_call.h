// A call that is queued: what the runtime calls, which writes it to the queue with all that it points to, and what
// carries it out later. Both come from the signature of the entry. What a handle leads to may be released before that, so
// all handles in the queue, and those that are kept of its calls, are lasting ones.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/layers/threading/threading_device.h"

#include <tuple>
#include <type_traits>
#include <utility>

// --- arrays --------------------------------------------------------------------------------------------------------

// How many entries an array has that a call points to: as many as another argument says, or always the same number.
struct ArrayLength {
    static constexpr int kFixed = -1;
    int argument = kFixed;
    uint32_t number = 0;
};
consteval ArrayLength LengthOfArray(uint32_t slot, uint32_t argument) {
    if (BindingOf(slot) == Binding::Range || OtherSetter(slot) != slot) return {1};
    switch (slot) {
        case DeviceSlot::SetRenderTargets:
            return {argument == 0 ? 1 : 7};
        case DeviceSlot::SoSetTargets:
        case DeviceSlot::SetViewports:
        case DeviceSlot::SetScissorRects:
            return {0};
        case DeviceSlot::ResourceCopyRegion:
        case DeviceSlot::ResourceConvertRegion:
            return {ArrayLength::kFixed, 1};
        case DeviceSlot::SetBlendState:
        case DeviceSlot::ClearRenderTargetView:
        case DeviceSlot::ClearUnorderedAccessViewUint:
        case DeviceSlot::ClearUnorderedAccessViewFloat:
            return {ArrayLength::kFixed, 4};
    }
    throw "A queued call points to something whose length isn't known here";  // which doesn't compile
}

// --- calls ---------------------------------------------------------------------------------------------------------

template <uint32_t slot, auto entry>
void MakeCall(ThreadingDevice& device, auto... arguments) {
    device.bound.template Keep<slot>(arguments...);
    (device.next.*entry)(device.hDevice, arguments...);
}

template <class ALayer, uint32_t slot, auto entry, class = decltype(entry)>
struct Queued;
template <class ALayer, uint32_t slot, auto entry, class Table, class... Arguments>
class Queued<ALayer, slot, entry, void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, Arguments...)> {
public:
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        ThreadingDevice& device = DeviceOf<ALayer>(hDevice);
        const std::tuple<const Arguments&...> all(arguments...);
        const uint32_t bytes = sizeof(Record) + ArrayBytes(all, kIndices);
        if (!device.queue.HasRoom(bytes)) [[unlikely]]
            return CallWithoutRoom(hDevice, arguments...);
        Write(device.queue.Take(bytes), bytes, all, kIndices);
    }

    // It stands apart, since calls that have room would save registers for it.
    [[gnu::noinline]] static void DDI_CALL CallWithoutRoom(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        ThreadingDevice& device = DeviceOf<ALayer>(hDevice);
        device.LimitReleases();
        const std::tuple<const Arguments&...> all(arguments...);
        const uint32_t bytes = sizeof(Record) + ArrayBytes(all, kIndices);
        if (void* const place = device.queue.Place(bytes))
            Write(place, bytes, all, kIndices);
        else
            WithLastingHandles([&](auto... lasting) { MakeCall<slot, entry>(device, lasting...); }, arguments...);
    }

    // For a call that isn't queued.
    static void WithLastingHandles(auto use, Arguments... arguments) {
        constexpr uint32_t kMostBytes = 4096;
        const std::tuple<const Arguments&...> all(arguments...);
        const uint32_t bytes = sizeof(Record) + ArrayBytes(all, kIndices);
        if (bytes > kMostBytes) return;  // no runtime has so many places
        alignas(Record) std::array<std::byte, kMostBytes> place;
        Write(place.data(), bytes, all, kIndices);
        std::apply(use, std::launder(reinterpret_cast<const Record*>(place.data()))->arguments);
    }

private:
    struct Record : QueuedCall {
        std::tuple<Arguments...> arguments;
    };
    static constexpr auto kIndices = std::index_sequence_for<Arguments...>();

    static void CarryOut(ThreadingDevice& device, const QueuedCall& call) {
        std::apply([&](const auto&... arguments) { MakeCall<slot, entry>(device, arguments...); },
                   static_cast<const Record&>(call).arguments);
    }

    // Of the array that an argument points to. The runtime keeps to the places that there are; whoever doesn't gets no
    // room in the queue.
    template <uint32_t index>
    static uint32_t BytesOf(const auto& all) {
        using Argument = std::tuple_element_t<index, std::tuple<Arguments...>>;
        if constexpr (std::is_pointer_v<Argument>) {
            constexpr ArrayLength kLength = LengthOfArray(slot, index);
            constexpr uint32_t kSize = sizeof(std::remove_pointer_t<Argument>), kMostEntries = 256, kTooMuch = 1 << 24;
            if (!std::get<index>(all)) return 0;
            if constexpr (kLength.argument == ArrayLength::kFixed) {
                return kLength.number * kSize;
            } else {
                const uint32_t length = std::get<kLength.argument>(all);
                return length <= kMostEntries ? length * kSize : kTooMuch;
            }
        }
        return 0;
    }
    template <size_t... index>
    static uint32_t ArrayBytes(const auto& all, std::index_sequence<index...>) {
        return (0 + ... + BytesOf<index>(all));
    }

    // The argument as it stands in the queue: pointers lead behind the record.
    template <uint32_t index>
    static auto Kept(const auto& all, std::byte*& behind) {
        using Argument = std::tuple_element_t<index, std::tuple<Arguments...>>;
        const Argument argument = std::get<index>(all);
        if constexpr (std::is_pointer_v<Argument>) {
            const uint32_t bytes = BytesOf<index>(all);
            auto* const copy = std::exchange(behind, behind + bytes);
            if (!argument) return argument;
            if constexpr (IsHandle<std::remove_pointer_t<Argument>>) {
                auto* const handles = reinterpret_cast<std::remove_cv_t<std::remove_pointer_t<Argument>>*>(copy);
                for (uint32_t i = 0; i < bytes / sizeof *handles; ++i) handles[i] = LastingHandle(argument[i]);
            } else {
                auto* const words = reinterpret_cast<uint32_t*>(copy);
                for (uint32_t i = 0; i < bytes / sizeof *words; ++i)
                    words[i] = reinterpret_cast<const uint32_t*>(argument)[i];
            }
            return reinterpret_cast<Argument>(copy);
        } else if constexpr (IsHandle<Argument>) {
            return LastingHandle(argument);
        } else {
            return argument;
        }
    }
    template <size_t... index>
    static void Write(void* place, uint32_t bytes, const auto& all, std::index_sequence<index...>) {
        [[maybe_unused]] auto* behind = static_cast<std::byte*>(place) + sizeof(Record);
        new (place) Record{{CarryOut, bytes}, {Kept<index>(all, behind)...}};
    }
};

// A call that binds to a range of places. Most bind to a single one, and say all of the numbers that go with it or none.
template <class ALayer, uint32_t slot, auto entry, class = decltype(entry)>
struct QueuedRange;
template <class ALayer, uint32_t slot, auto entry, class Table, class Handle, class... Numbers>
struct QueuedRange<ALayer, slot, entry,
                   void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, UINT, UINT, const Handle*, const Numbers*...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, UINT start, UINT count, const Handle* handles,
                              const Numbers*... numbers) {
        CallQueue& queue = DeviceOf<ALayer>(hDevice).queue;
        if (queue.HasRoom(sizeof(One<true>)) && count == 1 && handles) [[likely]] {
            if ((numbers && ...)) return One<true>::Queue(queue, start, *handles, *numbers...);
            if ((!numbers && ...)) return One<false>::Queue(queue, start, *handles);
        }
        Queued<ALayer, slot, entry>::CallWithoutRoom(hDevice, start, count, handles, numbers...);
    }

private:
    template <bool saysNumbers>
    struct One : QueuedCall {
        UINT start;
        Handle handle;
        [[no_unique_address]] std::conditional_t<saysNumbers, std::tuple<Numbers...>, std::tuple<>> numbers;

        static void Queue(CallQueue& queue, UINT start, Handle handle, auto... numbers) {
            new (queue.Take(sizeof(One))) One{{CarryOut, sizeof(One)}, start, LastingHandle(handle), {numbers...}};
        }
        static void CarryOut(ThreadingDevice& device, const QueuedCall& call) {
            const auto& one = static_cast<const One&>(call);
            const auto make = [&](const Numbers*... numbers) {
                MakeCall<slot, entry>(device, one.start, 1u, &one.handle, numbers...);
            };
            if constexpr (saysNumbers)
                std::apply([&](const Numbers&... numbers) { make(&numbers...); }, one.numbers);
            else
                make(static_cast<const Numbers*>(nullptr)...);
        }
    };
};
