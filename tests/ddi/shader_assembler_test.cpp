/*
 * Assembles shader text and checks the token stream, the signatures gathered beside it and the
 * messages for faulty text. AssembleShader does the work in one call: small vertex and pixel
 * shaders are compared token by token, a hull shader by its signatures and by counting one token.
 * A shader with named registers must equal its numbered twin, and its tokens must survive
 * PackShader and be found again by FindTokens. Faulty text ends in a ShaderTextError.
 */
#include "ddi/shader_container.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

// Streams as the runtime's own compiler writes them.
TEST(ShaderAssembler, VertexShader) {
    const AssembledShader shader = AssembleShader(R"(
        vs_4_0
        dcl_constantbuffer cb0[4], immediateIndexed
        dcl_input v0.xyzw
        dcl_input_sgv v1.x, vertex_id
        dcl_output_siv o0.xyzw, position
        dcl_temps 1
        mad_sat r0.xyz, v0.xyzx, cb0[1].xxxx, -|r0.xyzx|  // a comment
        mov o0.xyzw, r0.xyzw
        ret
    )");
    // The second token is the length of the whole stream, and the top byte of an instruction's
    // first token is its own length. The mad counts 11: one for itself, two each for the
    // destination and v0, three each for cb0[1] and the last operand. That operand has its top bit
    // set because another token follows with its negation and absolute value. A change to the text
    // therefore usually changes two lengths.
    EXPECT_THAT(shader.tokens, ElementsAre(                                                     //
                                   0x00010040, 36,                                              //
                                   0x04000059, 0x00208e46, 0, 4,                                //
                                   0x0300005f, 0x001010f2, 0,                                   //
                                   0x04000060, 0x00101012, 1, 6,                                //
                                   0x04000067, 0x001020f2, 0, 1,                                //
                                   0x02000068, 1,                                               //
                                   0x0b002032, 0x00100072, 0, 0x00101246, 0, 0x00208006, 0, 1,  //
                                   0x80100246, 0x000000c1, 0,                                   //
                                   0x05000036, 0x001020f2, 0, 0x00100e46, 0,                    //
                                   0x0100003e));
    ASSERT_EQ(shader.inputs.size(), 2u);
    // The same 6 ends the declaration of v1 in the stream, and position is 1 in both places as
    // well. Mask 1 is x alone.
    EXPECT_EQ(shader.inputs[1].SystemValue, 6u);
    EXPECT_EQ(shader.inputs[1].Mask, 1u);
    ASSERT_EQ(shader.outputs.size(), 1u);
    EXPECT_EQ(shader.outputs[0].SystemValue, 1u);
}

TEST(ShaderAssembler, PixelShader) {
    // The text uses r0 without declaring temporaries, so the assembler has to add 0x02000068 with
    // a count of 1 after the written declarations.
    const AssembledShader shader = AssembleShader(R"(
        ps_4_0
        dcl_sampler s0, mode_default
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_input_ps linear v1.xy
        dcl_output o0.xyzw
        sample_aoffimmi(1,-1,0) r0.xyzw, v1.xyxx, t0.xyzw, s0
        mul o0, r0, l(0.5, 0.5, 0.5, 1.0)
        discard_nz r0.x
        ret)");
    // The offsets follow the sample in a token of their own, four bits each from bit 9: 1 gives
    // 0x200 and -1 gives 0xF at bit 13, 0x1E000, which with the low 1 makes 0x0001e201. In the
    // mul, o0 and r0 without a suffix mean all four components and encode like o0.xyzw and
    // r0.xyzw.
    EXPECT_THAT(shader.tokens,
                ElementsAre(                                                                             //
                    0x00000040, 41,                                                                      //
                    0x0300005a, 0x00106000, 0,                                                           //
                    0x04001858, 0x00107000, 0, 0x00005555,                                               //
                    0x03001062, 0x00101032, 1,                                                           //
                    0x03000065, 0x001020f2, 0,                                                           //
                    0x02000068, 1,                                                                       //
                    0x8a000045, 0x0001e201, 0x001000f2, 0, 0x00101046, 1, 0x00107e46, 0, 0x00106000, 0,  //
                    0x0a000038, 0x001020f2, 0, 0x00100e46, 0, 0x00004002, 0x3f000000, 0x3f000000, 0x3f000000,
                    0x3f800000,                 //
                    0x0304000d, 0x0010000a, 0,  //
                    0x0100003e));
}

// Phases have temporary registers of their own, and what they write goes into different signatures.
TEST(ShaderAssembler, HullShader) {
    const AssembledShader shader = AssembleShader(R"(
        hs_5_0
        hs_decls
        dcl_input_control_point_count 3
        dcl_output_control_point_count 3
        dcl_tessellator_domain domain_tri
        dcl_tessellator_partitioning partitioning_integer
        dcl_tessellator_output_primitive output_triangle_cw
        hs_control_point_phase
        dcl_input v[3][0].xyz
        dcl_output o0.xyz
        mov r1.x, vOutputControlPointID
        mov o0.xyz, v[r1.x + 0][0].xyzx
        ret
        hs_fork_phase
        dcl_hs_fork_phase_instance_count 3
        dcl_input vForkInstanceID
        dcl_output_siv o0.x, finalTriUeq0EdgeTessFactor
        dcl_output_siv o1.x, finalTriVeq0EdgeTessFactor
        mov r0.x, vForkInstanceID
        mov o[r0.x + 0].x, l(4.0)
        ret)");
    // The phase decides where a declaration goes: o0 of the control point phase is the one output,
    // o0 and o1 of the fork phase are the patch constants. vForkInstanceID is declared as an input
    // too but adds no entry.
    EXPECT_EQ(shader.inputs.size(), 1u);
    EXPECT_EQ(shader.outputs.size(), 1u);
    ASSERT_EQ(shader.patchConstants.size(), 2u);
    EXPECT_EQ(shader.patchConstants[1].Register, 1u);
    EXPECT_THAT(shader.tokens, testing::IsSupersetOf({0x02000068u}));
    // Neither phase declares its temporaries, so two of these tokens mean that each phase was
    // given its own declaration.
    EXPECT_EQ(std::ranges::count(shader.tokens, 0x02000068u), 2);
}

// Numbers are given in the order in which names are first written: half becomes r0 and sum becomes
// r1, while o0 keeps its meaning.
TEST(ShaderAssembler, NamesOfRegistersStandForTheNextNumbers) {
    const AssembledShader named = AssembleShader(R"(
        ps_4_0
        dcl_output o0.xyzw
        mov half, l(0.5)
        add sum.xyz, half.xyzx, -half.x
        mad o0, sum, |half|, half
        ret)");
    EXPECT_EQ(named.tokens, AssembleShader(R"(
        ps_4_0
        dcl_output o0.xyzw
        mov r0, l(0.5)
        add r1.xyz, r0.xyzx, -r0.x
        mad o0, r1, |r0|, r0
        ret)")
                                .tokens);
    // FindTokens tells only where the tokens start, so the length is taken from the shader that
    // was packed. The span points into packed, which has to outlive it.
    const std::vector<std::byte> packed = PackShader(named);
    EXPECT_TRUE(std::ranges::equal(std::span(FindTokens(packed), named.tokens.size()), named.tokens));
}

TEST(ShaderAssembler, ErrorsNameTheLine) {
    const struct {
        const char* text;
        const char* error;
    } kCases[] = {
        {"xs_4_0", "line 1"},
        {"ps_6_0", "no such shader model"},
        {"ps_4_0\n\nfoo r0, r1", "line 3: 'foo' is no instruction"},
        {"ps_4_0\nmov r0", "line 2: ',' was expected"},
        {"ps_4_0\nmov r0, q1", "'q1' is no register"},
        {"ps_4_0\nmov sum, total", "'total' is no register"},
        {"ps_4_0\nmov sum, l(0)\nmov r1, l(0)", "either names or numbers"},
        {"ps_4_0\nmov r0, r1.xq", "a component was expected"},
        {"ps_4_0\nmov r0, l(1.0.0)", "'1.0.0' is no number"},
        {"ps_4_0\nret ret", "nothing more was expected at 'ret'"},
        {"ps_4_0\ndcl_resource_texture9d t0", "line 2"},
    };
    for (const auto& [text, error] : kCases) {
        try {
            AssembleShader(text);
            // Reached only if nothing was thrown, in which case the check in the handler would
            // never run.
            ADD_FAILURE() << text;
        } catch (const ShaderTextError& caught) {
            EXPECT_THAT(caught.what(), HasSubstr(error)) << text;
        }
    }
}
