// What the compiler says of its programs, and what becomes of them.
#include "tests/host/companions/shader_compiler/compiler_test.h"

#include <thread>

using testing::ElementsAre;

TEST_F(CompilerTest, VertexFields) {
    const auto* program = Compile<CompiledVertexProgram>(functions.compileVertex, R"(
        vs_4_0
        dcl_constantbuffer cb3[2], immediateIndexed
        dcl_input v0.xyzw
        dcl_input v1.xyzw
        dcl_input_sgv v4.x, instance_id
        dcl_output o0.xyz
        dcl_output_siv o1.xyzw, position
        dcl_output_siv o2.xy, clip_distance
        dcl_output_siv o2.z, cull_distance
        dcl_output_siv o3.x, viewport_array_index
        mov o0.xyz, v1.zzyz
        mov o1, cb3[1]
        mov o2.xyz, l(0)
        mov o3.x, v4.x
        ret)");
    // v0 is declared but never read, so nothing of it is fetched. v1 is read as zzyz, which needs
    // only y and z, bits 1 and 2.
    EXPECT_EQ(program->elements[0], 0);
    EXPECT_EQ(program->elements[1], 0b0110);
    EXPECT_TRUE(program->instanceId.used && !program->vertexId.used);
    EXPECT_EQ(program->instanceId.element, 1u);  // the second that is fetched
    // The read offset and length count pairs of slots. Four slots lie ahead of the registers, an
    // offset of 2, and o0 to o3 fill four more, a length of 2, which makes eight in all.
    EXPECT_EQ(program->output.slots, 8u);
    EXPECT_EQ(program->output.readOffset, 2u);
    EXPECT_EQ(program->output.readLength, 2u);
    // Clip and cull distances share one numbering: o2.xy are bits 0 and 1, and o2.z is bit 2.
    EXPECT_EQ(program->output.clipMask, 0b011u);
    EXPECT_EQ(program->output.cullMask, 0b100u);
    EXPECT_TRUE(program->output.writesViewport && !program->output.writesTargetSlice);
    // Only cb3[1] is read, so one row is pushed. The buffer mask has bit 3 set for the slot, which
    // is 8.
    ASSERT_EQ(program->pushed.size(), 1u);
    EXPECT_EQ(program->pushed[0].slot, 3);
    EXPECT_EQ(program->pushed[0].vector, 1);
    EXPECT_EQ(program->usedConstantBuffers, 8u);
}

TEST_F(CompilerTest, PixelFields) {
    const auto* program = Compile<CompiledPixelProgram>(functions.compilePixel, R"(
        ps_5_0
        dcl_globalFlags forceEarlyDepthStencil
        dcl_immediateConstantBuffer {{1.0, 2.0, 3.0, 4.0}, {5.0, 6.0, 7.0, 8.0}}
        dcl_sampler s3, mode_default
        dcl_resource_texture2d (float,float,float,float) t40
        dcl_uav_raw u1
        dcl_input_ps_siv linear noperspective v0.xyzw, position
        dcl_input_ps linear centroid v1.xy
        dcl_input_ps_sgv constant v2.y, primitive_id
        dcl_input_ps linear noperspective v3.x
        dcl_output o0.xyzw
        dcl_output o2.xyzw
        dcl_output oDepthLE
        sample r0, v1.xyxx, t40, s3
        discard_nz r0.x
        mov r1.x, v2.y
        mov o0, icb[r1.x + 0]
        mul o2, v3.x, v0.wwww
        store_raw u1.x, l(0), r0.x
        mov oDepthLE, l(0.5)
        ret)");
    // All four inputs count, the position and the primitive id among them, in the order of their
    // registers.
    EXPECT_EQ(program->attributeCount, 4u);
    EXPECT_EQ(program->attributes[3].source, 3);
    EXPECT_TRUE(program->attributes[2].constant && !program->attributes[1].constant);
    // v1 and v3 are interpolated in different ways, centroid and without perspective, and each way
    // has its bit. The constant v2 adds none.
    EXPECT_EQ(program->barycentricModes, 0b001010u);
    EXPECT_TRUE(program->overridesPrimitiveId);
    // The id is declared in v2.y: attribute 2, and component y as bit 1, which is 2.
    EXPECT_EQ(program->primitiveIdAttribute, 2u);
    EXPECT_EQ(program->primitiveIdComponents, 2u);
    // Only w of the position is read, in the multiplication, so w is asked for and depth is not.
    EXPECT_TRUE(program->readsW && !program->readsDepth && program->discards && !program->perSample);
    EXPECT_EQ(program->earlyDepthStencil, 2u);
    // o0 and o2 are written and o1 is skipped, so the mask has a gap.
    EXPECT_EQ(program->writtenTargets, 0b101u);
    EXPECT_EQ(program->computedDepth, 3u);
    // Two vectors of 16 bytes.
    EXPECT_EQ(program->immediateConstants.size(), 32u);
    // Views are a bit mask in words of 32: t40 is bit 8 of the second word.
    EXPECT_THAT(program->usedViews, ElementsAre(0, 1u << 8, 0, 0));
    EXPECT_EQ(program->usedSamplers, 8u);
    EXPECT_EQ(program->usedUavs, 2u);
    EXPECT_TRUE(program->kernels[0] && program->kernels[1] && program->kernels[2]);
}

TEST_F(CompilerTest, GeometryFields) {
    const auto* program = Compile<CompiledGeometryProgram>(functions.compileGeometry, R"(
        gs_5_0
        dcl_input_siv v[6][0].xyzw, position
        dcl_inputprimitive triangle_adj
        dcl_gsinstances 4
        dcl_stream m0
        dcl_outputtopology trianglestrip
        dcl_output_siv o0.xyzw, position
        dcl_stream m2
        dcl_outputtopology pointlist
        dcl_output o1.xy
        dcl_maxout 200
        mov o0, v[2][0]
        emitthencut_stream m0
        mov o1.xy, vGSInstanceID
        emit_stream m2
        ret)");
    // A triangle with adjacency brings six vertices.
    EXPECT_EQ(program->expectedVertices, 6u);
    EXPECT_EQ(program->instances, 4u);
    EXPECT_EQ(program->vertexSlots, 4u);  // no distances: the registers begin behind the position
    EXPECT_EQ(program->output.readOffset, 1u);
    EXPECT_EQ(program->controlDataFormat, 1u);
    // Two bits for each of 200 vertices make 400 bits, which take two blocks of 256.
    EXPECT_EQ(program->controlDataSize, 2u);  // 400 bits
    EXPECT_EQ(program->maximumVertices, 200u);
}

TEST_F(CompilerTest, ComputeFieldsFollowTheWidth) {
    constexpr char kShader[] = R"(
        cs_5_0
        dcl_uav_raw u0
        dcl_tgsm_raw g0, 1500
        dcl_indexabletemp x0[20], 4
        dcl_input vThreadID.x
        dcl_thread_group 10, 5, 2
        mov x0[vThreadID.x].x, l(1)
        sync_g_t
        store_raw u0.x, vThreadID.x, x0[3].x
        ret)";
    // The default options choose 16 lanes for this shader; this asks for 32, so that everything
    // that depends on the width is checked twice.
    const CompileOptions wide = {.widths = kLanes32};
    for (const CompileOptions& options : {CompileOptions{}, wide}) {
        const auto* program = Compile<CompiledComputeProgram>(functions.compileCompute, kShader, options);
        const uint32_t lanes = 8u << program->width;
        EXPECT_EQ(lanes, options.widths ? 32u : 16u);
        EXPECT_EQ(program->lanesInGroup, 100u);
        // Rounded up, since the last thread may be partly empty: 100 lanes need 7 threads of 16 or
        // 4 of 32.
        EXPECT_EQ(program->threadsInGroup, (100 + lanes - 1) / lanes);
        // x0 takes 20 * 16 = 320 bytes a lane. 16 lanes need 5120 bytes and 32 need 10240, and
        // both are rounded up to a power of two.
        EXPECT_EQ(program->scratchPerThread, options.widths ? 16384u : 8192u);
        // The 1500 bytes declared are rounded up too.
        EXPECT_EQ(program->sharedBytes, 2048u);
        EXPECT_TRUE(program->usesBarrier);
        ASSERT_EQ(program->threadData.size(), 64u);
        EXPECT_EQ(reinterpret_cast<const uint32_t*>(program->threadData.data())[9], 5u);
    }
}

TEST_F(CompilerTest, KnownConstantsDecideBranches) {
    constexpr char kShader[] = R"(
        ps_4_0
        dcl_constantbuffer cb2[4], immediateIndexed
        dcl_output o0.xyzw
        if_nz cb2[3].y
          mov r0, l(1.0)
        else
          mov r0, l(2.0)
        endif
        mov o0, r0
        ret)";
    const auto* program = Compile<CompiledPixelProgram>(functions.compilePixel, kShader);
    // Compiled without known constants, the program reports which constant its branch hangs on, so
    // that a variant can be made once the value is known.
    ASSERT_EQ(program->watches.size(), 1u);
    EXPECT_EQ(program->watches[0].saves, 2u);
    KnownConstant known{program->watches[0].buffer, program->watches[0].dword, 0};
    EXPECT_EQ(known.buffer, 2u);
    // The place is counted in dwords from the start of the buffer: cb2[3].y is 3 * 4 + 1 = 13.
    EXPECT_EQ(known.dword, 13u);

    // A value of 1 takes the first branch, which moves 1, and 0 takes the other, which moves 2. In
    // both variants the comparison and the jumps are gone, and with no branch left there is
    // nothing to watch.
    for (const uint32_t value : {0, 1}) {
        known.value = value;
        const CompileOptions options = {.constants = {&known, 1}};
        const auto* variant = Compile<CompiledPixelProgram>(functions.compilePixel, kShader, options);
        EXPECT_EQ(Print(variant->kernels[0]), "pixel kernel, 8 lanes, 13 temporaries\n   0  move.float r0.xyzw, (" +
                                                  std::string(value ? "1" : "2") +
                                                  ")\n   1  move.float out[1].xyzw, r0.xyzw\n   2  end\n");
        EXPECT_TRUE(variant->watches.empty());
    }
}

// Stands in for the cache's memory, which begins anywhere.
static std::vector<std::byte> blob;
// One byte more is taken and skipped, so the blob starts at an odd place and readers can't count
// on alignment. The next call reuses the vector, so only the latest blob is valid.
static void* DDI_CALL AllocateBlob(uint32_t size) {
    blob.assign(size + 1, {});
    return blob.data() + 1;
}

// Whoever runs several dispatches as one relies on it that their threads have nothing to do with other rows, or
// columns.
TEST_F(CompilerTest, FindsWhatDispatchesKeepTo) {
    using enum CompiledComputeProgram::Fusing;
    // Before each body r1.xy is the thread id. Loading and storing at the same place, even one
    // moved along x, keeps a thread to its row; moving both by one in y leaves the row but keeps
    // the column. Loading at one place and storing at another is refused, and so are places set
    // under a condition, a mip level from a constant, t2, reading a UAV, the group id and a
    // barrier. Of the groups, 16 by 16 and 8 by 8 are accepted, 16 by 8 is not.
    const struct {
        const char* body;
        CompiledComputeProgram::Fusing fusing;
        const char* group = "16, 16, 1";
    } kCases[] = {
        {"ld r0, r1, t0\n store_uav_typed u0, vThreadID.xyyy, r0", Rows},
        {"iadd r1.x, r1.x, l(1)\n ld r0, r1, t1\n store_uav_typed u1, r1.xyyy, r0", Rows},
        {"iadd r1.y, r1.y, l(1)\n ld r0, r1, t0\n store_uav_typed u0, r1.xyyy, r0", Columns},
        {"iadd r1.xy, r1.xyxx, l(1, 1, 0, 0)\n ld r0, r1, t0\n store_uav_typed u0, vThreadID.xyyy, r0", No},
        {"ld_aoffimmi(1,1,0) r0, r1, t0\n store_uav_typed u0, r1.xyyy, r0", No},
        {"if_nz cb0[0].x\n mov r2.xy, r1.xyxx\n endif\n ld r0, r2, t0\n store_uav_typed u0, r2.xyyy, r0", No},
        {"if_nz cb0[0].x\n mov r2.xy, vThreadID.xyxx\n endif\n store_uav_typed u0, r2.xyyy, r1", No},
        {"mov r1.w, cb0[0].x\n ld r0, r1, t0\n store_uav_typed u0, r1.xyyy, r0", No},
        {"ld r0, r1, t2\n store_uav_typed u0, r1.xyyy, r0", No},
        {"ld_uav_typed r0, r1.xyyy, u0\n store_uav_typed u0, r1.xyyy, r0", No},
        {"mov r0, vThreadGroupID.xyzz\n store_uav_typed u0, r1.xyyy, r0", No},
        {"ld r0, r1, t0\n sync_g_t\n store_uav_typed u0, r1.xyyy, r0", No},
        {"ld r0, r1, t0\n store_uav_typed u0, r1.xyyy, r0", Rows, "8, 8, 1"},
        {"ld r0, r1, t0\n store_uav_typed u0, r1.xyyy, r0", No, "16, 8, 1"},
    };
    for (const auto& [body, fusing, group] : kCases) {
        SCOPED_TRACE(body);
        std::string text = "cs_5_0\n dcl_constantbuffer cb0[1], immediateIndexed\n";
        // Every body finds the same three textures and UAVs declared, so the declarations can't
        // make the difference between two cases.
        for (const char* slot : {"0", "1", "2"}) {
            text += std::string("dcl_resource_texture2d (float,float,float,float) t") + slot + "\n";
            text += std::string("dcl_uav_typed_texture2d (float,float,float,float) u") + slot + "\n";
        }
        // r1.zw start as zero because ld takes the mip level from w; the body then changes r1 if
        // its case needs that.
        text += std::string("dcl_input vThreadID.xy\n dcl_input vThreadGroupID.xyz\n dcl_thread_group ") + group +
                "\n mov r1.xy, vThreadID.xyxx\n mov r1.zw, l(0, 0, 0, 0)\n";
        const auto* program =
            Compile<CompiledComputeProgram>(functions.compileCompute, (text + body + "\n ret").c_str());
        EXPECT_EQ(program->fusing, fusing);
        // The second kernel exists exactly when the dispatches can be fused.
        EXPECT_EQ(bool{program->kernels[1]}, fusing != No);
    }
}

TEST_F(CompilerTest, ProgramsComeBackFromTheCache) {
    const auto* program = Compile<CompiledVertexProgram>(functions.compileVertex, R"(
        vs_4_0
        dcl_immediateConstantBuffer {{1.0, 2.0, 3.0, 4.0}}
        dcl_constantbuffer cb0[4], immediateIndexed
        dcl_output_siv o0.xyzw, position
        mov o0, cb0[3]
        ret)");
    void* data = nullptr;
    uint32_t size = 0;
    // The blob stays in the static vector for all that follows, so AllocateBlob must not be called
    // again before the last deserialize.
    ASSERT_TRUE(functions.serialize(program, CacheCode::Vertex, AllocateBlob, &data, &size));

    const CompiledProgram* restored = nullptr;
    ASSERT_TRUE(functions.deserialize(data, size, CacheCode::Vertex, &restored));
    EXPECT_EQ(Print(restored->kernels[0]), Print(program->kernels[0]));
    // Not only the code has to survive but also the fields beside it, such as the pushed row
    // cb0[3].
    EXPECT_EQ(restored->pushed[0].vector, 3);
    EXPECT_TRUE(std::ranges::equal(restored->immediateConstants, program->immediateConstants));
    EXPECT_EQ(static_cast<const CompiledVertexProgram*>(restored)->output.slots, program->output.slots);
    // A restored program isn't in the fixture's list, so the test releases it itself; that also
    // clears the pointer.
    functions.releaseVertex(&restored);
    EXPECT_FALSE(restored);

    // A blob is bound to its kind: one written as a vertex program is refused as a pixel program.
    EXPECT_FALSE(functions.deserialize(data, size, CacheCode::Pixel, &restored));
    // Blobs cut short have to be refused and not read past their end. The lengths run from empty
    // upward in steps of 37, so the cuts fall in many different places.
    for (uint32_t shorter = 0; shorter < size; shorter += 37)
        EXPECT_FALSE(functions.deserialize(data, shorter, CacheCode::Vertex, &restored)) << shorter;
}

TEST_F(CompilerTest, LinkedStagesWriteOnlyWhatIsRead) {
    const AssembledShader vertex = AssembleShader(R"(
        vs_4_0
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xy
        dcl_output o2.xyzw
        mov o0, l(1.0)
        mov o1.xy, l(2.0)
        mov o2, l(3.0)
        ret)");
    const AssembledShader pixel = AssembleShader(R"(
        ps_4_0
        dcl_input_ps linear v1.y
        dcl_output o0.xyzw
        mov o0, v1.y
        ret)");
    const ShaderSource vertexSource = {vertex.Code()}, pixelSource = {pixel.Code()};
    // The place in the list is the stage: vertex first, pixel fifth, and null for the three
    // between that aren't there.
    const LinkSources sources = {&vertexSource, nullptr, nullptr, nullptr, &pixelSource};
    const CompileOptions options;
    LinkedPrograms linked{}, restored{};
    ASSERT_TRUE(functions.link(context_, &sources, &options, &linked));
    // The pixel shader reads only v1.y, so o1 is written in y alone and o2 not at all. The
    // position stays though no shader reads it.
    EXPECT_EQ(Print(linked[0]->kernels[0]), R"(vertex kernel, 8 lanes, 12 temporaries
   0  move.float out[4].xyzw, (1)
   1  move.float out[5].y, (2)
   2  move.uint out[1].xyzw, out[4].xyzw
   3  end
)");
    // Four slots ahead of the registers, then o0 and o1; the dropped o2 takes no room.
    EXPECT_EQ(static_cast<const CompiledVertexProgram*>(linked[0])->output.slots, 6u);

    void* data = nullptr;
    uint32_t size = 0;
    ASSERT_TRUE(functions.serializeLinked(&linked, AllocateBlob, &data, &size));
    ASSERT_TRUE(functions.deserializeLinked(data, size, &restored));
    EXPECT_TRUE(restored[0] && !restored[1] && !restored[2] && !restored[3]);
    EXPECT_EQ(Print(restored[4]->kernels[0]), Print(linked[4]->kernels[0]));
    // The linked and the restored set are separate programs, so each is released.
    functions.releaseLinked(&linked);
    functions.releaseLinked(&restored);
}

TEST_F(CompilerTest, TestsHoldCompilesAndMakeThemFail) {
    const AssembledShader shader = AssembleShader("ps_4_0\nret");
    const ShaderSource source = {shader.Code()};
    const CompileOptions options;
    const CompiledProgram* program = nullptr;
    // The same call is made on this thread and on the other one, and both write to program.
    const auto compile = [&] { return functions.compilePixel(context_, &source, &options, &program); };

    control.FailNext(1);
    EXPECT_FALSE(compile());
    // An exception has to come through the call to the caller, unlike a refusal, which is a plain
    // false.
    control.ThrowNext(1);
    EXPECT_THROW(compile(), std::bad_alloc);

    // The hold is set before the thread starts, or the compile could be over before it takes
    // effect.
    control.Hold();
    std::thread other([&] { EXPECT_TRUE(compile()); });
    while (!control.Held()) std::this_thread::yield();
    // Once the compile is known to be held, an empty program shows that it waits and isn't merely
    // late to start.
    EXPECT_FALSE(program);
    control.Continue();
    // The other thread writes program, so it may be read only after the join.
    other.join();
    EXPECT_TRUE(program);
    functions.releasePixel(&program);
}
