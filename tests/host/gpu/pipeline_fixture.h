// Draws with shaders written as text: a plain state that draws, which tests change by commands of their own.
#pragma once

#include "companions/shader_compiler.h"
#include "ddi/shader_assembler.h"
#include "platform/module.h"
#include "platform/process.h"
#include "tests/host/gpu/gpu_fixture.h"

#include <array>
#include <bit>

namespace host {

// Draws and dispatches run here with shaders that are assembled from text and compiled by the real
// compiler library. PipelineTest's constructor opens the compiler and fills state with commands
// that can draw; the setters compile shaders or place data and append commands, and a later
// command replaces an earlier one of its kind. Draw sends the whole of state with a primitive
// behind it, and Dispatch does so with a walk over groups. Code, surfaces and constants take new
// places from counters that grow, so setting something again doesn't overwrite what was placed
// before.
constexpr uint32_t F(float value) {
    return std::bit_cast<uint32_t>(value);
}

// A surface state in the words of its fields.
struct SurfaceWords {
    uint32_t format = 0x0C7, type = 1, tileMode = 0;
    uint32_t width = 16, height = 16, pitch = 64;
    uint32_t slices = 1, sliceRows = 0, level = 0, log2Samples = 0;
    // BindTarget takes 0 to mean kTarget.
    uint64_t address = 0;
    uint64_t counter = 0;

    // Of a buffer with this many elements.
    static SurfaceWords Buffer(uint32_t format, uint32_t elementBytes, uint32_t elements, uint64_t address) {
        // The number of elements goes in as the width, which State spreads over several fields;
        // the height isn't used for buffers.
        return {.format = format, .type = 4, .width = elements, .pitch = elementBytes, .address = address};
    }

    Dwords State() const {
        const uint32_t last = width - 1;
        const bool isBuffer = type == 4;
        // A buffer's last index is cut in pieces: 7 bits for the width, 14 for the height and the
        // rest for the depth. 1000 elements have the last index 999, which is 7 * 128 + 103, so
        // the word is 0x00070067 and the depth 0.
        const uint32_t sizes = isBuffer ? (last & 0x7F) | (last >> 7 & 0x3FFF) << 16 : (height - 1) << 16 | (width - 1);
        const uint32_t depth = isBuffer ? last >> 21 : slices - 1;
        return {type << 29 | (format & 0x1FF) << 18 | 1 << 16 | 1 << 14 | tileMode << 12,
                sliceRows / 4,
                sizes,
                depth << 21 | (pitch - 1),
                (slices - 1) << 7 | log2Samples << 3,
                level,
                0,
                0x09770000,
                static_cast<uint32_t>(address),
                static_cast<uint32_t>(address >> 32),
                static_cast<uint32_t>(counter),
                static_cast<uint32_t>(counter >> 32),
                0,
                0,
                0,
                0};
    }
};

class PipelineTest : public GpuTest {
protected:
    // Each kind of data has an allocation of its own, and the first three are the bases from which
    // commands and tables count their offsets.
    static constexpr uint64_t kSurfaces = 0x4'1000'0000, kDynamic = 0x4'2000'0000, kCode = 0x4'3000'0000;
    static constexpr uint64_t kVertices = 0x4'4000'0000, kTarget = 0x4'5000'0000, kMore = 0x4'6000'0000;
    // The order is that of the command tables in Place and SetDefaults, and it sets where TableOf
    // puts a stage's table. The compiler's own stage numbers index the one in Place, so they have
    // to agree.
    enum StageNumber { kPixel, kVertex, kGeometry, kHull, kDomain, kCompute };

    PipelineTest() {
        for (const uint64_t address : {kSurfaces, kDynamic, kCode, kVertices, kTarget, kMore})
            memory.Add(address, 0x40000);
        // Table entries that no Bind has filled are 0 and lead to this state at offset 0.
        // nextSurface_ starts at 64 to leave it in place.
        memory.Put(kSurfaces, {0xE31D4000, 0, 0, 0, 0, 0, 0, 0x09770000});
        OpenCompilerArguments arguments{};
        arguments.tag = kCompilerTag;
        arguments.functions = &compiler_;
        // Opening fills in the functions of compiler_, so it has to come before createContext and
        // every compile.
        EXPECT_TRUE(module_.Find<PfnOpenCompiler>(kOpenCompiler)(&arguments));
        EXPECT_TRUE(compiler_.createContext(&context_));
        SetDefaults();
    }
    ~PipelineTest() override {
        // Programs go before the context they were compiled in. releasePixel serves for programs
        // of all stages.
        for (const CompiledProgram*& program : programs_) compiler_.releasePixel(&program);
        compiler_.destroyContext(context_);
    }

    // --- shaders ---------------------------------------------------------------------------------------------------

    void SetVertexShader(const char* text) {
        const auto& program = Compile<CompiledVertexProgram>(compiler_.compileVertex, text);
        // Place appends a constants command to state while this list is being made, so that
        // command ends up in front of the shader's.
        state += {0x78100007, Place(program), 0, 0, 0, 0, 0, 0x405, OutputWord(program.output)};
    }
    void SetPixelShader(const char* text) {
        const auto& program = Compile<CompiledPixelProgram>(compiler_.compilePixel, text);
        state +=
            {0x7820000A, Place(program), 0, 0, 0, 0, 1 | kPositionOffset[program.positionOffset] << 3, 0, 0, 0, 0, 0};
        state +=
            {0x784F0000, 1u << 31 | program.discards << 28 | program.computedDepth << 26 | program.writesCoverage << 7 |
                             program.perSample << 6 | program.writesStencil << 5 | program.accessesUavs << 2};
        // A bit for each attribute that is constant over the primitive.
        uint32_t constant = 0;
        Dwords sources(8);
        for (uint32_t i = 0; i < program.attributeCount; ++i) {
            constant |= uint32_t{program.attributes[i].constant} << i;
            // Two attributes share a dword, the odd one in the upper half: attribute 3 goes to
            // bits 16 and up of sources[1]. The eight dwords have room for the first 16.
            if (i < 16) sources[i / 2] |= program.attributes[i].source << i % 2 * 16;
        }
        // Stays 0 unless the shader wants the primitive's number in place of an attribute's
        // components.
        const uint32_t primitiveId =
            program.overridesPrimitiveId ? program.primitiveIdComponents << 16 | program.primitiveIdAttribute : 0;
        state += {0x781F0004, program.attributeCount << 22 | 1 << 21 | 1 << 5 | primitiveId, 0, constant, ~0u, ~0u};
        state += Dwords{0x78510009} + sources + Dwords{0, 0};
        state += {0x78140000, 1u << 31 | program.earlyDepthStencil << 21 | program.barycentricModes << 11};
    }
    void SetGeometryShader(const char* text) {
        const auto& program = Compile<CompiledGeometryProgram>(compiler_.compileGeometry, text);
        // Indexed by the program's topology, which has to be below 6. 1, 3 and 5 stand for
        // themselves and the rest become 0.
        constexpr std::array<uint32_t, 6> kTopologies = {0, 1, 0, 3, 0, 5};
        state += {0x78110008,
                  Place(program),
                  0,
                  program.expectedVertices,
                  0,
                  0,
                  kTopologies[program.topology] << 17 | program.input.readOffset << 4,
                  (program.instances - 1) << 15 | 0x401,
                  0,
                  OutputWord(program.output)};
    }
    void SetTessellation(const char* hullText, const char* domainText) {
        // The reference stays good while the domain shader is compiled, since programs_ holds
        // pointers and its growth doesn't move the programs.
        const auto& hull = Compile<CompiledHullProgram>(compiler_.compileHull, hullText);
        const auto& domain = Compile<CompiledDomainProgram>(compiler_.compileDomain, domainText);
        // Turns the program's partitioning into the command's number: 0 and 1 both give 0, 2 gives
        // 1 and 3 gives 2.
        constexpr std::array<uint32_t, 4> kPartitionings = {0, 0, 1, 2};
        state += {0x781B0007, 0, 1u << 31 | 1 << 29, Place(hull), 0, 0, 0, hull.input.readOffset << 4, 0};
        state += {0x781C0002,
                  kPartitionings[static_cast<size_t>(hull.partitioning)] << 12 |
                      static_cast<uint32_t>(hull.topology) << 8 | static_cast<uint32_t>(hull.domain) << 4 | 1,
                  F(63), F(64)};
        state += {0x781D0009, Place(domain), 0, 0, 0, 0, 0, 0x401, OutputWord(domain.output), 0, 0};
    }

    // All groups along x.
    void Dispatch(const char* text, uint32_t groups) {
        const auto& program = Compile<CompiledComputeProgram>(compiler_.compileCompute, text);
        // Both lie in the dynamic heap behind the places of the graphics state. They are the same
        // for every dispatch, which works because each batch has run before the next is written.
        constexpr uint32_t kConstants = 0x800, kDescriptor = 0x900;
        const auto* data = reinterpret_cast<const uint32_t*>(program.threadData.data());
        // Copied as whole dwords, so the size has to be a multiple of 4.
        memory.Put(kDynamic + kConstants, Dwords(data, data + program.threadData.size() / 4));
        // The size as a power of two of 1024 bytes, plus 1, with 0 for none: 4096 bytes give 4,
        // which has two zeros at its end, so 3. It takes sizes that are powers of two from 1024
        // up.
        const uint32_t shared = program.sharedBytes ? std::countr_zero(program.sharedBytes / 1024) + 1 : 0;
        memory.Put(kDynamic + kDescriptor, {Place(program), 0, 0, kSamplers, TableOf(kCompute), 2 << 16,
                                            shared << 16 | program.threadsInGroup, 2});
        // Lanes left over for the last thread, which get a mask of their own. A group of 20 lanes
        // in threads of 16 leaves 4 and the mask 0xF; when nothing is left, the last thread is
        // full and needs all bits.
        const uint32_t rest = program.lanesInGroup % (8u << program.width);
        // state goes first because it sets the bases that the descriptor's offsets count from. The
        // first dword behind it selects compute and the last one leaves it, so that a draw can
        // follow on the same Gpu.
        ExpectRuns(gpu, state + Dwords{0x69041312,
                                       0x70000007,
                                       0,
                                       0,
                                       0x100,
                                       0,
                                       0x1DF,
                                       0,
                                       0,
                                       0,
                                       0x70020002,
                                       0,
                                       32,
                                       kDescriptor,
                                       0x7105000D,
                                       0,
                                       static_cast<uint32_t>(program.threadData.size()),
                                       kConstants,
                                       program.width << 30 | (program.threadsInGroup - 1) << 8,
                                       0,
                                       0,
                                       groups,
                                       0,
                                       0,
                                       1,
                                       0,
                                       1,
                                       ~0u,
                                       rest ? (1u << rest) - 1 : ~0u,
                                       0x69041310});
    }

    // --- data ------------------------------------------------------------------------------------------------------

    void Bind(StageNumber stage, uint32_t entry, const SurfaceWords& surface) {
        memory.Put(kSurfaces + nextSurface_, surface.State());
        // The entry holds the surface state's offset from the surface base. Binding an entry again
        // replaces just the offset.
        memory.Put(kSurfaces + TableOf(stage) + entry * 4, Dwords{nextSurface_});
        // A state is 16 dwords, 64 bytes. The tables start at 0x8000, so the states have to end
        // before that.
        nextSurface_ += 64;
    }
    void BindTarget(const SurfaceWords& surface, uint32_t index = 0) {
        SurfaceWords placed = surface;
        if (!placed.address) placed.address = kTarget;
        // Targets start at entry 1 of the pixel shader's table.
        Bind(kPixel, 1 + index, placed);
    }
    void BindConstants(StageNumber stage, uint32_t slot, const Dwords& values) {
        memory.Put(kMore + nextData_, values);
        // Constants count in vectors of four dwords. At least one is needed, as the surface state
        // stores the number less 1.
        const auto vectors = static_cast<uint32_t>(values.size() / 4);
        // Slot 0 is entry 208. Tables are 0x400 bytes apart, 256 entries, so slots up to 47 stay
        // within their stage's table.
        Bind(stage, 208 + slot, SurfaceWords::Buffer(0, 16, vectors, kMore + nextData_));
        // Rounded up to 256 bytes: five vectors are 80 bytes, and the next constants start 256
        // further on.
        nextData_ += (values.size() * 4 + 255) & ~255u;
    }

    // Vertices of four-component elements, all floats or integers as the caller means them.
    void SetVertices(const Dwords& values, uint32_t elements) {
        memory.Put(kVertices, values);
        state += {0x78080003, elements * 16 | 0x4000, static_cast<uint32_t>(kVertices),
                  static_cast<uint32_t>(kVertices >> 32), static_cast<uint32_t>(values.size() * 4)};
        // The command has two dwords for each element and its header, and its length is given less
        // 2: two elements make 5 dwords and 0x78090003. There has to be at least one element.
        state += {0x78090000 + 2 * elements - 1};
        for (uint32_t i = 0; i < elements; ++i) state += {0x02000000 | 16 * i, 0x11110000};
    }

    // The zeros are the first vertex, the first instance and the base that is added to indices.
    static Dwords Primitive(uint32_t vertices, uint32_t instances = 1, uint32_t flags = 0) {
        return {0x7B000005, flags, vertices, 0, instances, 0, 0};
    }
    void Draw(uint32_t topology, uint32_t vertices, uint32_t instances = 1) {
        // The whole state is sent for each draw, so commands that a test appended between two
        // draws count for the second.
        ExpectRuns(gpu, state + Dwords{0x784B0000, topology} + Primitive(vertices, instances));
    }

    // For targets of four bytes a texel with untiled rows; 64 is the pitch of the default 16
    // texels.
    uint32_t Pixel(uint32_t x, uint32_t y, uint32_t pitch = 64) { return memory.Get(kTarget + y * pitch + x * 4); }

    // A vector has no +=, and as a member it also takes a list in braces.
    struct State : Dwords {
        State& operator+=(const Dwords& more) {
            insert(end(), more.begin(), more.end());
            return *this;
        }
    };
    State state;
    // Made after the memory, which belongs to the base class, and kept for the whole test, so
    // registers and state last from one draw to the next.
    Gpu gpu{Family::Kin9, memory};

    // Offsets from the dynamic base. All stages share the one sampler table, which has 0x100 bytes
    // before the next place.
    static constexpr uint32_t kBlend = 0x100, kColorCalc = 0x180, kClipViewport = 0x200, kDepthViewport = 0x280,
                              kScissor = 0x2C0, kSamplers = 0x300, kBorder = 0x400;

private:
    template <class Program>
    const Program& Compile(PfnCompile compile, const char* text) {
        const AssembledShader shader = AssembleShader(text);
        const auto signatures = shader.TessellationSignatures();
        // The source points into shader and signatures, so both have to live until the compile is
        // done.
        const ShaderSource source = {shader.Code(), &signatures, nullptr};
        const CompileOptions options;
        const CompiledProgram* program = nullptr;
        EXPECT_TRUE(compile(context_, &source, &options, &program)) << text;
        programs_.push_back(program);
        // The cast isn't checked: the caller has to name the type that belongs to the compile
        // function.
        return *static_cast<const Program*>(program);
    }

    // Its place relative to the instruction base.
    uint32_t Place(const CompiledProgram& program) {
        // A program has places for several kernels, and some can be empty. The first one present
        // is taken, so there must be at least one.
        const ::Kernel* kernel = &program.kernels[0];
        while (!*kernel) ++kernel;
        const auto* bytes = static_cast<const std::byte*>(kernel->code);
        const uint32_t place = nextCode_;
        memory.Put(kCode + place, std::vector<std::byte>(bytes, bytes + kernel->size));
        // Kernels start on multiples of 64 bytes: after one of 100 bytes the next lies 128 further
        // on.
        nextCode_ += (kernel->size + 63) & ~63u;

        constexpr std::array<uint32_t, 5> kConstants = {0x78170009, 0x78150009, 0x78160009, 0x78190009, 0x781A0009};
        // The command below gives the stage no pushed constants, so a graphics shader that expects
        // some couldn't run here. Compute gets its data from Dispatch.
        EXPECT_TRUE(program.pushed.empty() || program.stage > 4);
        if (program.stage < 5) state += {kConstants[program.stage], 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        return place;
    }

    static uint32_t OutputWord(const VertexOutput& output) {
        return output.readOffset << 21 | output.readLength << 16 | output.clipMask << 8 | output.cullMask;
    }
    static constexpr std::array<uint32_t, 4> kPositionOffset = {0, 0, 2, 3};

    // The vertex shader's table is at 0x8400, for instance. Surface states grow from the start of
    // the same heap towards the first table.
    static constexpr uint32_t TableOf(StageNumber stage) { return 0x8000 + stage * 0x400; }

    // Everything a draw needs apart from shaders, vertices, a target and the topology. The
    // viewport scales by 8 and -8 and adds 8, so x from -1 to 1 covers pixels 0 to 16, and y = 1
    // is the top row's edge.
    void SetDefaults() {
        // Bit 0 makes the GPU take the base, as in the hand-made batches of the other tests.
        const auto base = [](uint64_t address) {
            return Dwords{static_cast<uint32_t>(address) | 1, static_cast<uint32_t>(address >> 32)};
        };
        // Nineteen dwords, as the header's 0x11 demands: four, then four pairs, then seven zeros.
        // The pair left at 0 is a base that isn't set.
        state +=
            Dwords{0x61010011, 0, 0, 0} + base(kSurfaces) + base(kDynamic) + Dwords{0, 0} + base(kCode) + Dwords(7);
        memory.Put(kDynamic + kBlend, Dwords{0x40000000} + Dwords(16, 0));
        memory.Put(kDynamic + kColorCalc, Dwords(6));
        // 16 x 16 pixels.
        memory.Put(kDynamic + kClipViewport,
                   {F(8), F(-8), F(1), F(8), F(8), F(0), 0, 0, F(-99), F(99), F(-99), F(99), F(0), F(16), F(0), F(16)});
        memory.Put(kDynamic + kDepthViewport, {F(0), F(1)});
        memory.Put(kDynamic + kScissor, {0, 0x3FFF3FFF});
        state += {0x780E0000,    kColorCalc | 1, 0x780F0000,     kScissor,   0x78210000,
                  kClipViewport, 0x78230000,     kDepthViewport, 0x78240000, kBlend | 1};
        state += {0x78050006, 0xE0040000, 0, 0, 0, 0, 0, 0, 0x784E0002, 0, 0, 0};
        state += {0x78120002, 0x00040400, 0xD4000001, 0x0003FFC0 | 15, 0x78130002, 0x402, 0x00020000, 0x02004808};
        state += {0x78500003, 0x00810301 | 1 << 26, 0, 0, 0, 0x78180000, 0xFFFF, 0x780D0000, 0};
        // Pixel shader state without a kernel. SetPixelShader appends the same commands with its
        // values, and those win because they come later.
        state += {0x784F0000, 0, 0x7820000A, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x78140000, 0, 0x781F0004, 0, 0, 0, 0, 0};
        // Shares of the vertex data space.
        state += {0x78300000, 4u << 25 | 8 << 16 | 64,  0x78310000, 8u << 25 | 99 << 16 | 64,
                  0x78320000, 16u << 25 | 8 << 16 | 64, 0x78330000, 20u << 25 | 99 << 16 | 64};
        state += {0x784D0000, 1 << 30};
        // In the order of StageNumber, as is the list of sampler commands below, since the loop
        // uses one index for both and for TableOf.
        constexpr std::array<uint32_t, 5> kTables = {0x782A0000, 0x78260000, 0x78290000, 0x78270000, 0x78280000};
        constexpr std::array<uint32_t, 5> kSamplerTables = {0x782F0000, 0x782B0000, 0x782E0000, 0x782C0000, 0x782D0000};
        for (uint32_t stage = 0; stage < 5; ++stage)
            state += {kTables[stage], TableOf(static_cast<StageNumber>(stage)), kSamplerTables[stage], kSamplers};
    }

    // The library is looked for beside the test's executable. The destructor's body still calls
    // into it, which works because members are destroyed after that body.
    platform::Module module_ =
        platform::Module::Load(platform::ExecutablePath().parent_path() / kShaderCompilerLibrary);
    CompilerInterface compiler_{};
    CompilerContext* context_ = nullptr;
    // Keeps each compiled program until the destructor, as the setters and Compile hand out
    // references.
    std::vector<const CompiledProgram*> programs_;
    uint32_t nextSurface_ = 64, nextData_ = 0, nextCode_ = 0;
};

}  // namespace host
