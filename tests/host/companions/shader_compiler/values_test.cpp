// What instructions compute, from their text to the registers of the GPU.
#include "tests/host/companions/shader_compiler/execution_test.h"

#include <bit>
#include <cmath>
#include <limits>
#include <map>

namespace {

// A component as a test writes it: a float, or the bits of an integer.
struct Value {
    // Results are compared as bits, so 0.0 and -0.0 differ, and integers and floats share one
    // table.
    uint32_t bits;
    // None of the constructors is explicit, so a row can mix floats, integers and truth values in
    // plain braces.
    Value(float number) : bits(std::bit_cast<uint32_t>(number)) {}
    // Literals such as 1.5 are doubles; without this, they would fit several constructors equally
    // well.
    Value(double number) : Value(static_cast<float>(number)) {}
    // Negative numbers wrap to two's complement: -1 becomes 0xFFFFFFFF.
    Value(int number) : bits(static_cast<uint32_t>(number)) {}
    // Hexadecimal literals beyond the range of int, such as 0x80000000, are unsigned and land
    // here.
    Value(uint32_t number) : bits(number) {}
};

constexpr float kInfinity = std::numeric_limits<float>::infinity();
// A comparison sets all 32 bits for true, not just the lowest.
constexpr int kTrue = -1, kFalse = 0;

// Each text has to leave its result in all four components of o0. Instructions with two results
// join them there: udiv of 17 by 5 gives 3 and 2, added to 5, while division by zero gives all
// ones twice, -1 + -1 = -2. Likewise uaddc of -1 and 1 gives 0 with carry 1, added to 1.
const struct {
    const char* text;
    std::array<Value, 4> result;
} kCases[] = {
    // Floats, with modifiers and special values.
    {"add o0, -|l(-1.5, 2.0, 0.0, 1.0)|, l(1.0)", {-0.5, -1.0, 1.0, 0.0}},
    {"mad_sat o0, l(0.5, 1.0, -1.0, nan), l(0.5), l(0.25, 1.0, 0.0, 0.0)", {0.5, 1.0, 0.0, 0.0}},
    {"dp3 o0, l(1.0, 2.0, 3.0, 99.0), l(4.0, 5.0, 6.0, 99.0)", {32.0, 32.0, 32.0, 32.0}},
    {"div o0, l(1.0, -1.0, 3.0, 0.0), l(0.0, 0.0, 2.0, 5.0)", {kInfinity, -kInfinity, 1.5, 0.0}},
    {"min o0, l(nan, 1.0, -2.0, 5.0), l(3.0, nan, 4.0, inf)", {3.0, 1.0, -2.0, 5.0}},
    {"lt o0, l(1.0, 2.0, nan, -0.0), l(2.0, 2.0, 1.0, 0.0)", {kTrue, kFalse, kFalse, kFalse}},
    {"ne o0, l(1.0, 2.0, nan, -0.0), l(2.0, 2.0, nan, 0.0)", {kTrue, kFalse, kTrue, kFalse}},
    {"round_ne o0, l(0.5, 1.5, -2.5, 2.7)", {0.0, 2.0, -2.0, 3.0}},
    {"frc o0, l(1.25, -1.25, 0.0, 3.0)", {0.25, 0.75, 0.0, 0.0}},
    {"exp r0, l(3.0, -1.0, 0.0, 4.0)\nlog o0, r0", {3.0, -1.0, 0.0, 4.0}},
    {"sincos o0.x, o0.y, l(0.0)\nrsq o0.z, l(4.0)\nsqrt o0.w, l(9.0)", {0.0, 1.0, 0.5, 3.0}},
    // Integers.
    {"imad o0, l(2, -3, 4, 0), l(5), l(1, 1, -20, 7)", {11, -14, 0, 7}},
    {"imul r0, r1, l(-2), l(3)\nmov o0.xy, r0\nmov o0.zw, r1", {-1, -1, -6, -6}},
    {"umul o0, null, l(-1), l(-1, 2, 1, 0)", {-2, 1, 0, 0}},
    {"udiv r0, r1, l(17, 5, 0, 9), l(5, 0, 3, 9)\niadd o0, r0, r1", {5, -2, 0, 1}},
    {"imin o0, l(-1, 5, 0, 3), l(1, -5, 0, 2)", {-1, -5, 0, 2}},
    {"ult o0, l(-1, 5, 0, 3), l(1, -5, 0, 4)", {kFalse, kTrue, kFalse, kTrue}},
    {"ineg o0, l(1, -2, 0, 7)", {-1, 2, 0, -7}},
    {"ishr o0, l(-8, 8, -1, 1), l(1, 1, 31, 32)", {-4, 4, -1, 1}},
    {"ushr o0, l(-8, 8, -1, 1), l(28, 1, 31, 32)", {15, 4, 1, 1}},
    {"uaddc o0, r0, l(-1, 1, -1, 0), l(1, 1, -1, 0)\niadd o0, o0, r0", {1, 2, -1, 0}},
    {"firstbit_hi o0.x, l(1)\nfirstbit_lo o0.y, l(8)\nfirstbit_shi o0.z, l(-2)\nfirstbit_hi o0.w, l(0)",
     {31, 3, 31, -1}},
    {"ubfe o0.xy, l(4), l(4, 30, 0, 0), l(0xABCD1234)\nibfe o0.zw, l(0, 0, 4, 32), l(8), l(0xF00)", {3, 2, -1, 0}},
    {"bfi o0, l(8), l(4), l(0xFF), l(0, 0xFFFFFFFF, 1, 0xF0000000)", {0xFF0, -1, 0xFF1, 0xF0000FF0}},
    {"bfrev o0, l(1, 0xF0, 0, -1)", {0x80000000, 0x0F000000, 0, -1}},
    {"msad o0, l(0x00FF0102), l(0x05F00304), l(0, 1, 2, 3)", {19, 20, 21, 22}},
    // Conversions, and choices.
    {"ftoi o0, l(-1.7, 3e10, nan, 2.9)", {-1, 0x7FFFFFFF, 0, 2}},
    {"ftou o0, l(-1.7, 3e10, nan, 2.9)", {0, -1, 0, 2}},
    {"itof o0.xy, l(-3, 7, 0, 0)\nutof o0.zw, l(0, 0, 8, -1)", {-3.0, 7.0, 8.0, 4294967296.0}},
    {"f32tof16 r0, l(1.0, -2.0, 65504.0, 0.0)\nf16tof32 o0, r0", {1.0, -2.0, 65504.0, 0.0}},
    {"movc o0, l(1, 0, 0x80000000, 0), l(1.0), -l(2.0)", {1.0, -2.0, 1.0, -2.0}},
    {"swapc o0.xy, o0.zw, l(0, 1, 0, 1), l(1, 2, 3, 4), l(5, 6, 7, 8)", {1, 6, 7, 4}},
    // Doubles: two to a register.
    {"dadd r0, d(1.5, 2.0), -d(0.25, 4.0)\ndtof o0.xy, r0\ndlt o0.zw, r0, d(0.0, 0.0)", {1.25, -2.0, kFalse, kTrue}},
    {"ftod r0, l(3.0, 5.0, 0, 0)\ndfma r0, r0, d(2.0, 3.0), d(0.5, 0.5)\ndtoi o0.xy, r0\nmov o0.zw, l(0)",
     {6, 15, 0, 0}},
    {"dmovc r0, l(0, 1, 0, 0), d(1.0, 2.0), d(3.0, 4.0)\ndtof o0.xy, r0\nmov o0.zw, l(0)", {3.0, 2.0, 0, 0}},
};

}  // namespace

TEST_F(ExecutionTest, Instructions) {
    host::StageWork work;
    for (const auto& [text, result] : kCases) {
        // The text may hold several lines; it becomes the body of a vertex shader that declares no
        // inputs, so operands come from literals or from registers written before.
        const std::string shader = "vs_5_0\ndcl_output o0.xyzw\n" + std::string(text) + "\nret";
        const host::Kernel kernel = Load(functions.compileVertex, shader.c_str());
        host::ShaderCore core(kernel, resources, work);
        // Starts lane 0 alone, the one read below.
        core.Start(1, 1);
        core.Run();
        const auto computed = core.Output(4).Of(0);
        // Exact bits, with no tolerance, so even a rounding in the last place fails.
        for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(computed[i], result[i].bits) << text << "\ncomponent " << i;
    }
}

// Wider threads start less often, as long as there are registers for all their lanes.
TEST_F(ExecutionTest, TakesTheLeastTimeInThreadsOfTheRightWidth) {
    host::StageWork work;
    std::string shader = "vs_5_0\ndcl_output o0.xyzw\n";
    // Each add reads what the one before it wrote, so the chain has to run in order.
    for (int i = 0; i < 100; ++i) shader += "add r0, r0, l(1.0)\n";
    host::Kernel kernel = Load(functions.compileVertex, (shader + "mov o0, r0\nret").c_str());
    // Pairs a number of temporaries with the width that should be fastest: the more registers a
    // lane needs, the narrower the best thread.
    for (const auto& [temporaries, best] : {std::pair(8u, 32u), std::pair(50u, 16u), std::pair(90u, 8u)}) {
        // Changes only the number in the header; the instructions stay the same, so differences in
        // time come from the width and this number.
        kernel.header.temporaries = temporaries;
        // The map sorts by time, so its first entry is the fastest width. Widths are tried from
        // narrow to wide, and on equal times the wider one replaces the narrower.
        std::map<uint64_t, uint32_t> widths;  // by the time that they take
        for (const uint32_t lanes : {8, 16, 32}) {
            host::ShaderCore core(kernel, resources, work);
            core.threadLanes = lanes;
            // The clock is shared by the runs, so each is measured as a difference.
            const uint64_t before = gpu.clock;
            core.Start(host::kAllLanes, host::kAllLanes);
            core.Run();
            widths[gpu.clock - before] = lanes;
        }
        EXPECT_EQ(widths.begin()->second, best) << temporaries << " temporaries";
    }
}
