// The code that the compiler makes, as the disassembler shows it.
#include "tests/host/companions/shader_compiler/compiler_test.h"

using testing::HasSubstr;

TEST_F(CompilerTest, AVertexShaderReadsPushedConstantsAndFetchedElements) {
    const auto* program = Compile<CompiledVertexProgram>(functions.compileVertex, R"(
        vs_4_0
        dcl_constantbuffer cb0[8], dynamicIndexed
        dcl_input v0.xyz
        dcl_input v1.xyz
        dcl_input v2.xy
        dcl_input_sgv v3.x, instance_id
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xy
        mad o0, v0.xyzx, cb0[7].x, cb0[2]
        mov r0.x, v3.x
        add o1.xy, v2.xyxx, cb0[r0.x + 4].xyxx
        ret)");
    // v1 is declared but never read, so v2 moves up to in[1] and the instance id follows as in[2].
    // Rows with a constant index are pushed in the order of their index, not of their use: cb0[2]
    // is push[0] and cb0[7] is push[1]. The row that depends on r0.x can't be known ahead and is
    // read through the table. The outputs begin at out[4], and the position is copied to out[1] as
    // well.
    EXPECT_EQ(Print(program->kernels[0]), R"(vertex kernel, 8 lanes, 13 temporaries
   0  multiply_add.float out[4].xyzw, in[0].xyzx, push[1].x, push[0].xyzw
   1  move.float r0.x, in[2].x
   2  add.float out[5].xy, in[1].xyxx, table[208][r0.x + 4].xyxx
   3  move.uint out[1].xyzw, out[4].xyzw
   4  end
)");
}

// Lanes that part meet again behind the branch, the loop or the switch, since nothing jumps back but the loop itself.
TEST_F(CompilerTest, BlocksBecomeJumps) {
    const auto* program = Compile<CompiledPixelProgram>(functions.compilePixel, R"(
        ps_4_0
        dcl_input_ps constant v0.xy
        dcl_output o0.xyzw
        loop
          breakc_z v0.x
          continuec_nz v0.y
          switch v0.x
            case l(7)
              add r0.x, r0.x, l(1.0)
              break
            default
              retc_nz r0.x
          endswitch
        endloop
        if_nz v0.y
          call l3
        else
          mov r0.y, l(2.0)
        endif
        mov o0, r0
        ret
        label l3
        mov r0.z, l(3.0)
        ret)");
    // The switch becomes a comparison and a jump for its case, then a jump to the default: a
    // selector of 7 goes from 3 to 5, any other from 4 to 7. The break goes to 8, where the loop
    // jumps back, and the continue at 1 goes there too. Leaving the loop leads to 9, and retc_nz
    // jumps to the end at 14. The labelled function is placed behind that end, so it is reached
    // only by the call at 10.
    EXPECT_EQ(Print(program->kernels[0]), R"(pixel kernel, 8 lanes, 13 temporaries
   0  jump.if_zero in[0].x, -> 9
   1  jump.if_not_zero in[0].y, -> 8
   2  equal.uint r1.x, in[0].x, (7)
   3  jump.if_not_zero r1.xyzw, -> 5
   4  jump -> 7
   5  add.float r0.x, r0.x, (1)
   6  jump -> 8
   7  jump.if_not_zero r0.x, -> 14
   8  jump -> 0
   9  jump.if_zero in[0].y, -> 12
  10  call -> 15
  11  jump -> 13
  12  move.float r0.y, (2)
  13  move.float out[1].xyzw, r0.xyzw
  14  end
  15  move.float r0.z, (3)
  16  return
)");
}

TEST_F(CompilerTest, MemoryIsNamedByItsTableEntry) {
    const auto* program = Compile<CompiledComputeProgram>(functions.compileCompute, R"(
        cs_5_0
        dcl_sampler s2, mode_default
        dcl_resource_texture2darray (float,float,float,float) t5
        dcl_resource_structured t6, 24
        dcl_uav_typed_texture2d (uint,uint,uint,uint) u0
        dcl_uav_raw u7
        dcl_tgsm_raw g0, 64
        dcl_tgsm_structured g1, 8, 16
        dcl_input vThreadIDInGroupFlattened
        dcl_thread_group 16, 1, 1
        sample_l_aoffimmi(-1,2,0) r0.yz, r1.xyzx, t5.wxyz, s2, l(0)
        gather4 r0, r1.xyzx, t5, s2.y
        ld_structured r0.x, r1.x, l(8), t6.yxxx
        store_structured g1.x, vThreadIDInGroupFlattened, l(4), r0.x
        sync_g_t
        imm_atomic_cmp_exch r2.x, u7, l(12), r0.x, r0.y
        atomic_umax u0, r0.xyxx, r2.x
        ret)");
    // Views and UAVs share one table: t5 and t6 become entries 21 and 22, 16 above their
    // registers, while u0 and u7 become 144 and 151. Shared memory has no entry. g1 begins behind
    // the 64 bytes of g0, so its address is lane * 8 + 4 + 64, which is 92 for lane 3. The
    // compare-exchange prints the new value r0.y before the comparand r0.x, the reverse of the
    // source.
    EXPECT_EQ(Print(program->kernels[0]), R"(compute kernel, 16 lanes, 15 temporaries
   0  sample_level.float r0.yz, r1.xyzx, (0), texture_2d_array[21].wxyz, sampler[2], offset(-1, 2, 0)
   1  gather.float r0.xyzw, r1.xyzx, texture_2d_array[21], sampler[2], #1
   2  load.uint r0.x, r1.x, (8), structured24_buffer[22].yxxx
   3  multiply_add.uint r3.x, lane_in_group.x, (8), (4)
   4  add.uint r3.x, r3.xyzw, (64)
   5  store r3.xyzw, r0.x, shared.x
   6  barrier #3
   7  atomic_compare_exchange.uint r2.x, (12), r0.y, r0.x, raw_buffer[151].x
   8  atomic_maximum r0.xyxx, r2.x, typed_2d[144].x
   9  end
)");
}

// Each phase is a function of its own; the tessellator's factors are gathered at the end.
TEST_F(CompilerTest, HullPhases) {
    constexpr char kShader[] = R"(
        hs_5_0
        hs_decls
        dcl_input_control_point_count 4
        dcl_output_control_point_count 2
        dcl_tessellator_domain domain_isoline
        dcl_tessellator_partitioning partitioning_integer
        dcl_tessellator_output_primitive output_line
        dcl_hs_max_tessfactor l(16.0)
        hs_control_point_phase
        dcl_input v[4][0].xyz
        dcl_output o0.xyz
        mov r0.x, vOutputControlPointID
        mov o0.xyz, v[r0.x + 1][0].xyzx
        ret
        hs_fork_phase
        dcl_hs_fork_phase_instance_count 2
        dcl_output_siv o0.x, finalLineDetailTessFactor
        dcl_output_siv o1.x, finalLineDensityTessFactor
        dcl_indexrange o0.x, 2
        mov r0.x, vForkInstanceID
        mov o[r0.x + 0].x, vocp[1][0].y
        ret)";
    // Half scale makes the scaling visible in the code: it is multiplied into each factor before
    // the clamp to the declared maximum of 16.
    const CompileOptions halved = {.tessellationScale = 0.5f};
    const auto* program = Compile<CompiledHullProgram>(functions.compileHull, kShader, halved);
    // The lane counts come from the declarations: two output control points, two fork instances
    // and one lane for the gathering. The fork phase writes o0 and o1 to patch[2] and patch[3].
    // The last phase reads them, scales and clamps them, and puts density in patch[0].x and detail
    // in patch[0].y. A factor of 40 becomes 20 and is cut to 16; a factor of 20 becomes 10 and
    // stays.
    EXPECT_EQ(Print(program->kernels[0]), R"(hull kernel, 8 lanes, 15 temporaries
control points, 2 lanes
   0  move.float r0.x, control_point_id.x
   1  move.float out[0].xyz, in[0]@r0.x + 1.xyzx
   2  end
phase, 2 lanes
   3  move.float r0.x, instance_id.x
   4  move.float patch[r0.x + 2].x, point[0]@1.y
   5  end
phase, 1 lanes
   6  multiply.float r13.x, patch[3].x, (0.5)
   7  less.float r14.x, (16), r13.xyzw
   8  select.float patch[0].x, r14.xyzw, (16), r13.xyzw
   9  multiply.float r13.y, patch[2].x, (0.5)
  10  less.float r14.y, (16), r13.xyzw
  11  select.float patch[0].y, r14.xyzw, (16), r13.xyzw
  12  end
)");
    EXPECT_EQ(program->domain, CompiledHullProgram::Domain::Isoline);
    EXPECT_EQ(program->topology, CompiledHullProgram::Topology::Lines);
    // o0 and o1 are slots 2 and 3, behind the two at the front that are kept for the tessellator's
    // factors.
    EXPECT_EQ(program->patchConstantSlots, 4u);
}

// A kernel asks which function table was chosen; the library writes that when the shader is bound.
TEST_F(CompilerTest, InterfacesAreCalledThroughTheirData) {
    const auto* program = Compile<CompiledPixelProgram>(functions.compilePixel, R"(
        ps_5_0
        dcl_constantbuffer cb1[4], dynamicIndexed
        dcl_function_body fb0
        dcl_function_body fb1
        dcl_function_table ft2 = {fb0}
        dcl_function_table ft5 = {fb1}
        dcl_interface fp0[2][1] = {ft2, ft5}
        dcl_output o0.xyzw
        fcall fp0[1][0]
        mov o0, r0
        ret
        label fb0
        mov r0, l(1.0)
        ret
        label fb1
        mov r0, cb1[this[1].y + 1]
        ret)");
    // Each interface instance has two rows in table[225]: the number of its function table, then
    // its data. fp0[1] therefore reads its table from row 2 and this[1] from row 3. The number is
    // compared with 2 and 5, the tables that the declaration allows, and a match calls that
    // table's body; any other number calls nothing.
    EXPECT_EQ(Print(program->kernels[0]), R"(pixel kernel, 8 lanes, 15 temporaries
   0  move.uint r13.x, table[225][2].x
   1  equal.uint r14.x, r13.xyzw, (2)
   2  call.if_not_zero r14.xyzw, -> 7
   3  equal.uint r14.x, r13.xyzw, (5)
   4  call.if_not_zero r14.xyzw, -> 9
   5  move.float out[1].xyzw, r0.xyzw
   6  end
   7  move.float r0.xyzw, (1)
   8  return
   9  move.uint r1.x, table[225][3].y
  10  move.float r0.xyzw, table[209][r1.x + 1].xyzw
  11  return
)");
    // Two instances of two rows, 16 bytes a row.
    ASSERT_EQ(program->interfaceDataSize, 64u);
    std::array<uint32_t, 16> data{};
    const std::array<UINT, 2> tables = {2, 5};
    const std::array<D3D11DDIARG_POINTERDATA, 2> instances = {{{}, {1, 2, 3, 4}}};
    functions.fillPixelInterfaces(program, 2, tables.data(), instances.data(), data.data());
    // The second instance gets table 5 at dword 8 and its data at dwords 12 to 15. With this data
    // the kernel above calls fb1, whose this[1].y is 2, so it returns cb1[3], the last row
    // declared.
    EXPECT_THAT(data, testing::ElementsAre(2, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 1, 2, 3, 4));
}

TEST_F(CompilerTest, WhatItDoesNotKnowIsRefusedByName) {
    // Each text breaks one rule, and the refusal has to name what was met. The last one is a valid
    // vertex shader, refused only because the pixel compiler gets it.
    const struct {
        const char* text;
        const char* refusal;
    } kCases[] = {
        {"ps_4_0\nabort", "abort"},
        {"ps_4_0\nmov r0, t0", "operand type 7"},
        {"ps_4_0\nsample r0, r1, t0, s0", "memory 0 isn't declared"},
        {"ps_4_0\nloop\nret", "a block isn't closed"},
        {"ps_4_0\nendif", "endif closes nothing"},
        {"ps_4_0\ncall l1\nret", "function 1 is called and missing"},
        {"ps_4_0\nmov r0, x1[0]", "an undeclared array"},
        {"vs_4_0\nret", "another stage"},
    };
    for (const auto& [text, refusal] : kCases)
        EXPECT_THAT(RefusalOf(functions.compilePixel, AssembleShader(text).tokens), HasSubstr(refusal)) << text;
    // These are given as raw tokens, as they are wrong in ways that go beyond the text of a
    // shader. The second token counts all tokens, itself and the version included.
    EXPECT_THAT(RefusalOf(functions.compilePixel, {0x60, 2}), HasSubstr("shader model 6"));
    // The low eleven bits of an instruction hold its opcode, and 0x7FF is 2047.
    EXPECT_THAT(RefusalOf(functions.compilePixel, {0x50, 3, 0x010007FF}), HasSubstr("unknown instruction 2047"));
    // The top byte claims five tokens for this instruction, but the program ends after its first.
    EXPECT_THAT(RefusalOf(functions.compilePixel, {0x50, 3, 0x05000036}), HasSubstr("ends in the middle"));
}
