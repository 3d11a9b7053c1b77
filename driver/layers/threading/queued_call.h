// A call that is queued: what the runtime calls, which writes it to the queue with all that it points to, and what
// carries it out later. Both come from the signature of the entry.
#pragma once

#include "driver/layers/threading/threading_device.h"

#include <algorithm>
#include <cstring>
#include <tuple>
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

template <class ALayer, uint32_t slot, auto entry, class = decltype(entry)>
struct Queued;
template <class ALayer, uint32_t slot, auto entry, class Table, class... Arguments>
class Queued<ALayer, slot, entry, void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, Arguments...)> {
public:
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        ThreadingDevice& device = DeviceOf<ALayer>(hDevice);
        const std::tuple<const Arguments&...> all(arguments...);
        if constexpr (BindingOf(slot) == Binding::Range) {
            if (std::get<1>(all) == 1) [[likely]]
                return Queue<Entries::One>(device, all);
        }
        Queue<Entries::AsSaid>(device, all);
    }

private:
    struct Record : QueuedCall {
        std::tuple<Arguments...> arguments;
    };
    static constexpr auto kIndices = std::index_sequence_for<Arguments...>();

    // In the arrays whose length is an argument.
    enum class Entries { One, AsSaid };

    template <Entries entries>
    static void Queue(ThreadingDevice& device, const std::tuple<const Arguments&...>& all) {
        const uint32_t bytes = sizeof(Record) + ArrayBytes<entries>(all, kIndices);
        if (void* const place = device.queue.Place(bytes)) {
            auto* behind = static_cast<std::byte*>(place) + sizeof(Record);
            Write<entries>(place, bytes, behind, all, kIndices);
        } else {
            std::apply([&](const auto&... arguments) { Make(device, arguments...); }, all);
        }
    }

    static void Make(ThreadingDevice& device, Arguments... arguments) {
        device.bound.template Keep<slot>(arguments...);
        (device.next.*entry)(device.hDevice, arguments...);
    }
    static void CarryOut(ThreadingDevice& device, const QueuedCall& call) {
        std::apply([&](const auto&... arguments) { Make(device, arguments...); },
                   static_cast<const Record&>(call).arguments);
    }

    // Of the array that an argument points to. The runtime keeps to the places that there are; whoever doesn't gets no
    // room in the queue.
    template <Entries entries, uint32_t index>
    static uint32_t BytesOf(const auto& all) {
        using Argument = std::tuple_element_t<index, std::tuple<Arguments...>>;
        if constexpr (std::is_pointer_v<Argument>) {
            constexpr ArrayLength kLength = LengthOfArray(slot, index);
            constexpr uint32_t kSize = sizeof(std::remove_pointer_t<Argument>), kMostEntries = 256, kTooMuch = 1 << 24;
            if constexpr (entries == Entries::One) return kSize;  // whether it is there or not: nobody has to add up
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
    template <Entries entries, size_t... index>
    static uint32_t ArrayBytes(const auto& all, std::index_sequence<index...>) {
        return (0 + ... + BytesOf<entries, index>(all));
    }

    // The argument as it stands in the queue: pointers lead behind the record.
    template <Entries entries, uint32_t index>
    static auto Kept(const auto& all, std::byte*& behind) {
        using Argument = std::tuple_element_t<index, std::tuple<Arguments...>>;
        const Argument argument = std::get<index>(all);
        if constexpr (std::is_pointer_v<Argument>) {
            const uint32_t bytes = BytesOf<entries, index>(all);
            auto* const copy = std::exchange(behind, behind + bytes);
            if (!argument) return argument;
            auto* const words = reinterpret_cast<uint32_t*>(copy);
            for (uint32_t i = 0; i < bytes / sizeof *words; ++i)
                words[i] = reinterpret_cast<const uint32_t*>(argument)[i];
            return reinterpret_cast<Argument>(copy);
        } else {
            return argument;
        }
    }
    template <Entries entries, size_t... index>
    static void Write(void* place, uint32_t bytes, [[maybe_unused]] std::byte* behind, const auto& all,
                      std::index_sequence<index...>) {
        new (place) Record{{CarryOut, bytes}, {Kept<entries, index>(all, behind)...}};
    }
};
