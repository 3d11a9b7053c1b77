// What calls say that bind everything again: the runtime's, and those of a layer that remembers as well.
#pragma once

#include "driver/layers/bindings/bindings_device.h"
#include "driver/layers/threading/queued_call.h"
#include "host/runtime/device.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace recorded_state {

// One list that all recording functions append to. SaidBy empties it before each step, so steps
// can't be nested.
inline std::vector<uint32_t> said;

// Rounds up to whole words. The resize fills new words with zeros, so 5 bytes take two words whose
// last three bytes are zero and compare equal each time.
inline void Say(const void* words, size_t bytes) {
    const size_t before = said.size();
    said.resize(before + (bytes + 3) / 4);
    std::memcpy(said.data() + before, words, bytes);
}

// Functions of a device that only write down what they get.
template <uint32_t slot, auto entry, class = decltype(entry)>
struct Said;
// Takes the type of a table entry apart, so that Call has exactly the signature that the entry
// needs.
template <uint32_t slot, auto entry, class Result, class... Arguments>
struct Said<slot, entry, Result (DDI_CALL* D3D11DDI_DEVICEFUNCS::*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE, Arguments... arguments) {
        SayEach(std::tuple(arguments...), std::index_sequence_for<Arguments...>());
        return Result();
    }

private:
    // The comma fold keeps the order of the arguments, which makes two recordings comparable word
    // by word.
    template <size_t... index>
    static void SayEach(const std::tuple<Arguments...>& all, std::index_sequence<index...>) {
        (SayOne<index>(all, std::get<index>(all)), ...);
    }
    template <uint32_t, class Value>
    static void SayOne(const std::tuple<Arguments...>&, Value value) {
        Say(&value, sizeof value);
    }
    // Preferred over the one above for pointers to const, so that arrays are compared by what they
    // contain and not by where they are.
    template <uint32_t index, class Value>
    static void SayOne(const std::tuple<Arguments...>& all, const Value* values) {
        // The length is either fixed or given by another argument of the same call: a count of 3
        // with elements of 8 bytes records 24 bytes, or 6 words. A null array adds nothing.
        constexpr ArrayLength kLength = LengthOfArray(slot, index);
        if constexpr (kLength.argument == ArrayLength::kFixed)
            Say(values, values ? kLength.number * sizeof *values : 0);
        else
            Say(values, values ? std::get<kLength.argument>(all) * sizeof *values : 0);
    }
};

struct EachSaid {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        // Functions that bind nothing stay null in the table, so only binding calls may go through
        // it.
        if constexpr (BindingOf(slot) != Binding::None)
            return &Said<slot, entry>::Call;
        else
            return nullptr;
    }
};

// Returns a copy, because the next step clears the list.
template <class Step>
std::vector<uint32_t> SaidBy(Step step) {
    said.clear();
    step();
    return said;
}

}  // namespace recorded_state

// For devices with the layer that keeps bindings: it holds what the runtime does.
inline void ExpectRecorded(host::Device& device) {
    using namespace recorded_state;
    static constexpr D3D11DDI_DEVICEFUNCS kSaying = DeviceFunctionsFrom<EachSaid>();
    const BoundState& bound = LayerWordsOf(device.tables.hDevice).bindings->bound;
    D3D11DDI_DEVICEFUNCS saying = kSaying;
    // The runtime repeats its calls through this pointer, so they reach the recording functions
    // and not the driver. It has to be put back at the end, as the local table dies with this
    // function.
    D3D11DDI_DEVICEFUNCS* const before = std::exchange(device.tables.functions, &saying);
#define OTHER(...)
// Compares one kind of binding at a time, so a failure names the one that differs. Both sides must
// make the same calls in the same order with the same contents.
#define EXPECT_SAME(index, name, kind, slot)                                    \
    EXPECT_EQ(SaidBy([&] { device.At(SlotNumber<slot>()).RepeatAll(); }),       \
              SaidBy([&] { bound.Send<slot>(saying, device.tables.hDevice); })) \
        << #name;
    CORELAYER_CALLBACKS(OTHER, EXPECT_SAME, OTHER)
#undef EXPECT_SAME
#undef OTHER
    device.tables.functions = before;
}
