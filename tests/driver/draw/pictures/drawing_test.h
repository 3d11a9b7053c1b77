// Pictures that the test works out by itself, from random numbers, on adapters that bring tables and constants to the
// GPU in different ways:
//
//     class Samplers : public DrawingTest {};
//     ON_EVERY_ADAPTER(Samplers);
#pragma once

#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"

#include <random>

// Gives picture tests a common footing: adapters to run on, one random generator and helpers that
// draw from it. A suite that derives from DrawingTest and is named in ON_EVERY_ADAPTER runs its
// tests once for each entry of EveryDrawingAdapter, whose family and features make the adapter and
// device of that run. The helpers share the generator, so another number or order of random calls
// changes all that follows, even for the same seed.
struct DrawingAdapter {
    Family family;
    const char* name;
    std::vector<AdapterBit> features;

    friend void PrintTo(const DrawingAdapter& adapter, std::ostream* out) {
        *out << host::NameOf(adapter.family) << adapter.name;
    }
};

inline std::vector<DrawingAdapter> EveryDrawingAdapter() {
    using namespace adapter_info;
    std::vector<DrawingAdapter> adapters;
    for (const Family family : host::kFamilies) {
        adapters.push_back({family, "", {}});
        adapters.push_back({family, "EditedTables", {kHardwareBindingTables, kGatherPool}});
        adapters.push_back({family, "TablePool", {kBindingTablePoolRequired, kLinksPipelines}});
    }
    return adapters;
}

inline bool Passes(D3D10_DDI_COMPARISON_FUNC comparison, double value, double other) {
    // A comparison less NEVER is a set of these bits: LESS_EQUAL is 4, so 3 remains, which holds
    // less (1) and equal (2). NEVER leaves 0, ALWAYS 7.
    const int outcome = value < other ? 1 : value == other ? 2 : 4;
    return (comparison - D3D10_DDI_COMPARISON_NEVER) & outcome;
}

// Phases of a hull shader that leave triangles as they are.
inline constexpr std::string_view kWholeTriangle = R"(
    hs_fork_phase
    dcl_output_siv o0.x, finalTriUeq0EdgeTessFactor
    mov o0.x, l(1.0)
    ret
    hs_fork_phase
    dcl_output_siv o1.x, finalTriVeq0EdgeTessFactor
    mov o1.x, l(1.0)
    ret
    hs_fork_phase
    dcl_output_siv o2.x, finalTriWeq0EdgeTessFactor
    mov o2.x, l(1.0)
    ret
    hs_fork_phase
    dcl_output_siv o3.x, finalTriInsideTessFactor
    mov o3.x, l(1.0)
    ret
)";

class DrawingTest : public testing::TestWithParam<DrawingAdapter> {
protected:
    // From 0 to end - 1; end must not be 0, since it divides.
    uint32_t UpTo(size_t end) { return random() % end; }

    // From 0 to 1.
    float Fraction(uint32_t steps = 16) { return static_cast<float>(UpTo(steps + 1)) / static_cast<float>(steps); }

    template <class Value, size_t count>
    const Value& OneOf(const Value (&values)[count]) {
        return values[UpTo(count)];
    }

    void SetPixelConstants(const auto& vectors) {
        const D3D10DDI_HRESOURCE buffer = CreateBuffer(device, vectors, kConstants);
        device.PsSetConstantBuffers(0, 1, &buffer, nullptr, nullptr);
    }

    // Members are made in this order: the trace and the generator need the seed, and the device
    // needs the adapter, which therefore outlives it.
    const uint32_t seed = RandomSeed();
    const testing::ScopedTrace trace{__FILE__, __LINE__, testing::Message() << "SEED=" << seed};
    std::mt19937 random{seed};
    host::Adapter adapter{InfoWith(GetParam().family, GetParam().features)};
    host::Device device{adapter};
};

// The family and the name together must differ between adapters, as test names have to be unique.
#define ON_EVERY_ADAPTER(Suite)                                                                       \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::ValuesIn(EveryDrawingAdapter()), [](const auto& one) { \
        return std::string(host::NameOf(one.param.family)) + one.param.name;                          \
    })
