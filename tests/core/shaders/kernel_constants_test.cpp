// Which constant buffers still have to be in a program's table when some constants come in registers.
#include "driver/core/shaders/kernel_constants.h"
#include "tests/core/core_test.h"
#include "tests/shaders.h"

namespace CORE {
namespace {

TEST(SUITE(KernelConstants), AreThoseThatDontComeInRegisters) {
    constexpr PushedVector kPushed[] = {{1, 0}, {1, 7}, {3, 2}};
    const struct {
        const char* instructions;
        uint32_t slots;
    } rows[] = {
        {"mov r0, cb1[0]\n add r1.xy, -cb1[7].zwzz, l(1.0, 2.0, 3.0, 4.0)\n mul r0.x, l(2.0), |cb3[2].w|", 0},
        {"mov r0, cb1[0]\n mov r1, cb1[1]", 1u << 1},                      // a vector that isn't pushed
        {"mov r0, cb3[2]\n mov r1, cb2[0]", 1u << 2},                      // a buffer that isn't
        {"mov r0, cb3[r0.x + 2]\n mov r1, cb1[0]", 1u << 3},               // whichever it is
        {"mov r0, cb1[7]\n mov x0[r0.x + 1], cb1[0]\n mov r0, x0[0]", 0},  // relative, but not to a constant
    };
    for (const auto& row : rows) {
        const std::string declarations =
            "vs_5_0\n dcl_constantbuffer cb1[8], immediateIndexed\n dcl_constantbuffer cb2[9], immediateIndexed\n"
            " dcl_constantbuffer cb3[9], dynamicIndexed\n dcl_temps 2\n dcl_indexabletemp x0[4], 4\n";
        const host::Shader shader = ShaderFromText(declarations + row.instructions + "\n ret\n");
        CompiledVertexProgram program;
        program.usedConstantBuffers = 0xE;
        EXPECT_EQ(BuffersReadByKernels(program, shader.Code()), 0xEu) << "nothing comes in registers";
        program.pushed = kPushed;
        EXPECT_EQ(BuffersReadByKernels(program, shader.Code()), row.slots) << row.instructions;
    }
}

}  // namespace
}  // namespace CORE
