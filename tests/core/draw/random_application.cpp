/*
 * Plays an application on a device: random settings, draws and changes of bound resources, with
 * results that can be read back and compared. The constructor makes a fixed set of resources,
 * shaders and states, gives what draws write known contents, then binds at random before anything
 * is drawn. Every later choice comes from the same seeded generator, so the order and number of
 * UpTo calls must not depend on the adapter kind or on how state is sent. The setters for targets
 * and textures share written_ and bound_, which keep shaders from reading what is being drawn to.
 */
#include "tests/core/draw/random_application.h"

#include "driver/core/resources/resource.h"
#include "driver/core/shaders/shader_object.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/draw_requests.h"

#include <algorithm>
#include <cstring>

namespace CORE {

const std::vector<AdapterKind> kAdapterKinds = {
    {"plain", {}},
    {"small heaps", {}, 0x4000},
    {"edited tables", {adapter_info::kHardwareBindingTables}},
    {"gathered constants", {adapter_info::kHardwareBindingTables, adapter_info::kGatherPool}, 0x4000},
    {"pool of tables", {adapter_info::kBindingTablePoolRequired}},
    {"linked stages", {adapter_info::kLinksPipelines}},
};

namespace {

// --- shaders ---------------------------------------------------------------------------------------------------------

constexpr std::string_view kMovedByConstants = R"(
    vs_5_0
    dcl_constantbuffer cb0[2], immediateIndexed
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    mad o0.xyz, v0.xyzx, cb0[0].xyzx, cb0[1].xyzx
    mov o0.w, v0.w
    mov o1, v1
    ret
)";
// Ignores v1, so a layout's second element goes unused. Instance 2 has r0.x = 2 * 0.25 = 0.5,
// which moves it by 0.25 in x and 0.125 in y and shows in the red of its colour; the vertex number
// shows in the green.
constexpr std::string_view kColoredByInstance = R"(
    vs_5_0
    dcl_input v0.xyzw
    dcl_input_sgv v2.x, instance_id
    dcl_input_sgv v3.x, vertex_id
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_temps 1
    utof r0.x, v2.x
    utof r0.y, v3.x
    mul r0.xy, r0.xyxx, l(0.25, 0.125, 0.0, 0.0)
    mad o0.xy, r0.xxxx, l(0.5, 0.25, 0.0, 0.0), v0.xyxx
    mov o0.zw, v0.zzzw
    mov o1.xy, r0.xyxx
    mov o1.zw, l(0.0, 0.0, 0.5, 1.0)
    ret
)";
// With more temporary registers than there are real ones.
constexpr std::string_view kMovedByTexture = R"(
    vs_5_0
    dcl_resource_texture2d (float,float,float,float) t2
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_temps 30
    mov r29, l(0)
    ld r28, r29, t2
    mad o0.xyz, r28.xyzx, l(0.25, 0.25, 0.25, 0.0), v0.xyzx
    mov o0.w, v0.w
    mov o1, v1
    ret
)";
// Which inputs it reads depends on a constant.
constexpr std::string_view kMovedOrColored = R"(
    vs_5_0
    dcl_constantbuffer cb1[3], immediateIndexed
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    if_nz cb1[2].w
    add o0.xyz, v0.xyzx, cb1[0].xyzx
    mov o0.w, v0.w
    mov o1, cb1[1]
    else
    mov o0, v0
    mov o1, v1
    endif
    ret
)";
constexpr std::string_view kTextured = R"(
    ps_5_0
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    sample o0, v1.xyxx, t0, s0
    ret
)";
// Its registers leave gaps, t1 and t4, s1 and s3, all below kSlots so that SetOfStage can reach
// them. With one target bound, o1 has nowhere to go; with two, the second shows the first
// texture's share alone.
constexpr std::string_view kTwoTextures = R"(
    ps_5_0
    dcl_constantbuffer cb1[3], immediateIndexed
    dcl_sampler s1, mode_default
    dcl_sampler s3, mode_default
    dcl_resource_texture2d (float,float,float,float) t1
    dcl_resource_texture2d (float,float,float,float) t4
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_output o1.xyzw
    dcl_temps 2
    sample r0, v1.xyxx, t1, s1
    sample r1, v1.zwzz, t4, s3
    mul r0, r0, cb1[2]
    add o0, r0, r1
    mov o1, r0
    ret
)";
// What it knows of its textures decides what it reads of them.
constexpr std::string_view kColoredBySize = R"(
    ps_5_0
    dcl_sampler s0, mode_default
    dcl_sampler s2, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_resource_texture2d (float,float,float,float) t3
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_temps 3
    resinfo r0.xyzw, l(1), t3.xyzw
    sample_b r1, v1.zwzz, t3, s2, l(0.5)
    mad r1, r0, l(0.03125, 0.03125, 0.0, 0.125), r1
    resinfo_uint r0.xyzw, l(0), t0.wxyz
    if_nz r0.x
    utof r2, r0
    sample r0, v1.xyxx, t0, s0
    mad r1, r2, l(0.0625, 0.0, 0.03125, 0.0), r0
    endif
    mov o0, r1
    ret
)";
// The shift is one over the size of the bound view: 1/8 for an 8 texel wide texture, 1/4 for the
// view that starts at its second level. The min keeps it at 0.5 or less, also when nothing is
// bound and the size is zero.
constexpr std::string_view kMovedBySize = R"(
    vs_5_0
    dcl_resource_texture2d (float,float,float,float) t1
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_temps 2
    resinfo_rcpfloat r0.xyzw, l(0), t1.xyzw
    min r0, r0, l(0.5)
    add o0.xy, v0.xyxx, r0.xyxx
    mov o0.zw, v0.zzzw
    mov r1, l(0)
    ld r1, r1, t1
    add o1, v1, r1
    ret
)";
// Passes its constant through r29, the last of its 30 registers, so the picture shows whether that
// one is kept properly. It reads nothing from the stage before it.
constexpr std::string_view kManyRegisters = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_output o0.xyzw
    dcl_temps 30
    mov r29, cb0[0]
    mov o0, r29
    ret
)";
// The branches hang on the w of three constants, which Constants() makes 0 or 1, so new contents
// of a bound buffer can change which inputs, constants and discards matter without any new
// binding.
constexpr std::string_view kOneOfThree = R"(
    ps_5_0
    dcl_constantbuffer cb0[2], immediateIndexed
    dcl_constantbuffer cb1[4], immediateIndexed
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    if_nz cb0[1].w
    mov o0, v1
    else
    if_z cb1[3].w
    mov o0, cb0[0]
    else
    discard_nz cb1[0].w
    add o0, v1, cb1[2]
    endif
    endif
    ret
)";
// Writes the colour to u3 at the pixel's own position, besides the target. The register has to
// agree with kAccessSlot; while SetTargets binds no view there, the store has no effect.
constexpr std::string_view kWritesBeside = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_uav_typed_texture2d (float,float,float,float) u3
    dcl_input_ps_siv linear noperspective v0.xy, position
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_temps 2
    ftou r0.xy, v0.xyxx
    mov r0.zw, l(0)
    add r1, v1, cb0[0]
    store_uav_typed u3.xyzw, r0, r1
    mov o0, r1
    ret
)";
// The table given with the shader picks the body: ft2 leads to fb0 and a constant grey, ft5 to fb1
// and a row of cb1. The row is this[0].y + 1, so offsets from 0 to 2 stay within the four
// declared.
constexpr std::string_view kByInterface = R"(
    ps_5_0
    dcl_constantbuffer cb1[4], dynamicIndexed
    dcl_function_body fb0
    dcl_function_body fb1
    dcl_function_table ft2 = {fb0}
    dcl_function_table ft5 = {fb1}
    dcl_interface fp0[1][1] = {ft2, ft5}
    dcl_output o0.xyzw
    fcall fp0[0][0]
    mov o0, r0
    ret
    label fb0
    mov r0, l(0.5)
    ret
    label fb1
    mov r0, cb1[this[0].y + 1]
    ret
)";
// Negating x turns the triangle's winding round, and emitting the vertices as 0, 2, 1 turns it
// back, so culling judges the mirrored triangle as it would have judged the original.
constexpr std::string_view kMirrored = R"(
    gs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_input_siv v[3][0].xyzw, position
    dcl_input v[3][1].xyzw
    dcl_inputprimitive triangle
    dcl_stream m0
    dcl_outputtopology trianglestrip
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_maxout 3
    mul o0, v[0][0], l(-1.0, 1.0, 1.0, 1.0)
    add o1, v[0][1], cb0[0]
    emit_stream m0
    mul o0, v[2][0], l(-1.0, 1.0, 1.0, 1.0)
    add o1, v[2][1], cb0[0]
    emit_stream m0
    mul o0, v[1][0], l(-1.0, 1.0, 1.0, 1.0)
    add o1, v[1][1], cb0[0]
    emit_stream m0
    cut_stream m0
    ret
)";
// Two edge factors are a constant times 2 plus 1. Constants lie between 0 and 1, so the factors
// lie between 1 and 3, and an unbound buffer, read as zero, gives 1. No factor reaches zero, which
// would drop the patch.
constexpr std::string_view kHull = R"(
    hs_5_0
    hs_decls
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_input_control_point_count 3
    dcl_output_control_point_count 3
    dcl_tessellator_domain domain_tri
    dcl_tessellator_partitioning partitioning_integer
    dcl_tessellator_output_primitive output_triangle_cw
    hs_control_point_phase
    dcl_input v[3][0].xyzw
    dcl_input v[3][1].xyzw
    dcl_input vOutputControlPointID
    dcl_output o0.xyzw
    dcl_output o1.xyzw
    mov r0.x, vOutputControlPointID
    mov o0, v[r0.x + 0][0]
    mov o1, v[r0.x + 0][1]
    ret
    hs_fork_phase
    dcl_output_siv o0.x, finalTriUeq0EdgeTessFactor
    mad o0.x, cb0[0].x, l(2.0), l(1.0)
    ret
    hs_fork_phase
    dcl_output_siv o1.x, finalTriVeq0EdgeTessFactor
    mad o1.x, cb0[0].y, l(2.0), l(1.0)
    ret
    hs_fork_phase
    dcl_output_siv o2.x, finalTriWeq0EdgeTessFactor
    mov o2.x, l(1.0)
    ret
    hs_fork_phase
    dcl_output_siv o3.x, finalTriInsideTessFactor
    mov o3.x, l(2.0)
    ret
)";
// The position is the usual weighted sum of three control points, while the colour mixes a
// constant, a texel and one control point. That makes it depend on cb1 and t3, where the hull
// shader reads cb0.
constexpr std::string_view kDomain = R"(
    ds_5_0
    dcl_constantbuffer cb1[1], immediateIndexed
    dcl_resource_texture2d (float,float,float,float) t3
    dcl_input_control_point_count 3
    dcl_tessellator_domain domain_tri
    dcl_input vDomain.xyz
    dcl_input vcp[3][0].xyzw
    dcl_input vcp[3][1].xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_temps 2
    mul r0, vDomain.x, vcp[0][0]
    mad r0, vDomain.y, vcp[1][0], r0
    mad o0, vDomain.z, vcp[2][0], r0
    mov r1, l(0)
    ld r1, r1, t3
    mad r0, vDomain.y, cb1[0], r1
    mad o1, vDomain.z, vcp[1][1], r0
    ret
)";
// Each of the group's eight threads adds one to the first word, so a Dispatch(1, 1, 1) raises it
// by 8. A dispatch that is lost or done twice shows up in Pictures().
constexpr std::string_view kCount = R"(
    cs_5_0
    dcl_uav_raw u0
    dcl_thread_group 8, 1, 1
    atomic_iadd u0, l(0), l(1)
    ret
)";

// --- what there is ---------------------------------------------------------------------------------------------------

constexpr UINT kSize = 12;
// Sixteen vectors of four floats, more than the four rows that the largest buffer declared above
// needs.
constexpr UINT kConstantBytes = 256;
constexpr size_t kVertexCount = 12;
// Also the stride of streamed vertices: the stream takes two registers of four floats, and
// DrawWhatWasStreamed reads them back with the same layouts as ordinary vertices.
constexpr UINT kStride = sizeof(Vertex);
constexpr UINT kStreamedBytes = 2048, kCountedBytes = 64;
constexpr UINT kSampleCount = 4;
// Matches u3 in kWritesBeside. Targets and such views share their slots in the pixel stage, so it
// must lie beyond the two targets that SetTargets can bind.
constexpr UINT kAccessSlot = 3;
// The writable textures and the resolved one share this description, since they are copied whole
// from one to another and read back alike.
const host::Texture kTargetKind = {.width = kSize, .height = kSize, .bind = kTarget | kSampled | kAccessed};
const host::Texture kDepthKind = {.width = kSize, .height = kSize, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth};

}  // namespace

// The heaps shrink before anything is created in them. Creating textures and buffers already takes
// random numbers, so changing the order of these calls changes everything a seed does. The
// settings at the end come after Wash(), which leaves no stream output bound.
RandomApplication::RandomApplication(const AdapterKind& kind, uint32_t seed, Sends itsSends)
    : OpenedDevice(kind.Info()), random_(seed), sends_(itsSends) {
    kind.ShrinkHeaps(core.commands);
    CreateTextures();
    CreateBuffers();
    CreateShaders();
    CreateStates();
    Wash();
    for (int i = 0; i < 300; ++i) Set();
}

// Values are sixteenths from 0 to 1 inclusive, which floats hold exactly.
std::vector<float> RandomApplication::Fractions(size_t count) {
    std::vector<float> values(count);
    std::ranges::generate(values, [&] { return Fraction(); });
    return values;
}

// The last of each vector decides about branches.
std::vector<float> RandomApplication::Constants() {
    std::vector<float> values = Fractions(kConstantBytes / 4);
    // Index 3 of each group of four is w. It becomes exactly 0 or 1, so if_nz and if_z take both
    // ways about equally often, where a fraction would rarely be zero.
    for (size_t i = 3; i < values.size(); i += 4) values[i] = static_cast<float>(UpTo(2));
    return values;
}

// The order of textures_ has meaning: 0 to 2 are the writable ones, 3 is the resolved one, 4 to 7
// are filled once here, and 8 is empty. SetTexture counts on 3 to 7 being views of textures that
// no draw writes.
void RandomApplication::CreateTextures() {
    for (uint32_t i = 0; i < kWritable; ++i) {
        writables_.push_back(device.Create(kTargetKind));
        targets_.push_back(device.Create(host::RenderTargetView{writables_[i]}));
        textures_.push_back(device.Create(host::ShaderResourceView{writables_[i]}));
    }
    access_ = device.Create(host::UnorderedAccessView{writables_[kAccessedTexture]});
    // Has no sampled binding; what is drawn here becomes visible through a resolve into resolved_.
    samples_ = device.Create(host::Texture{.width = kSize, .height = kSize, .bind = kTarget, .samples = kSampleCount});
    samplesView_ = device.Create(host::RenderTargetView{samples_});
    resolved_ = device.Create(kTargetKind);
    textures_.push_back(device.Create(host::ShaderResourceView{resolved_}));
    depth_ = device.Create(kDepthKind);
    depthView_ = device.Create(host::DepthStencilView{depth_});

    // One is seen whole, of one the smaller levels, of one a slice.
    const host::Texture plain{.width = 8, .height = 8, .bind = kSampled};
    // With four levels of 8, 4, 2 and 1 texels, the third view sees the 4 and 2 wide ones. The
    // fourth sees the middle slice of three.
    const std::array<std::pair<host::Texture, host::ShaderResourceView>, 4> kinds = {{
        {plain, {}},
        {plain, {}},
        {{.width = 8, .height = 8, .bind = kSampled, .mips = 4}, {.mip = 1, .mips = 2}},
        {{.width = 8, .height = 8, .bind = kSampled, .slices = 3}, {.first = 1, .count = 1}},
    }};
    for (const auto& [kind, part] : kinds) {
        Pixels texels(8 * 8);
        std::ranges::generate(texels, [&] { return random_() | 0xFF000000; });
        // Every level and slice starts from the same texels with a row of 32 bytes. A smaller
        // level takes the corner: the 4 by 4 one reads the first four texels of the first four
        // rows.
        const std::vector<D3D10_DDIARG_SUBRESOURCE_UP> contents(kind.mips * kind.slices, {texels.data(), 8 * 4, 0});
        host::ShaderResourceView view = part;
        view.resource = device.Create(kind, contents);
        textures_.push_back(device.Create(view));
    }
    // The empty handle is one more choice for SetTexture, and means that nothing is bound.
    textures_.push_back({});
}

std::vector<Vertex> RandomVertices(auto fraction) {
    std::vector<Vertex> vertices(kVertexCount);
    for (Vertex& vertex : vertices) {
        // x and y cover -1 to 1 and z covers 0 to 1; w keeps what Vertex gives it. Values in
        // braces are evaluated from left to right, so the random numbers land in a fixed order.
        vertex = {fraction() * 2 - 1, fraction() * 2 - 1, fraction()};
        std::ranges::generate(vertex.extra, fraction);
    }
    return vertices;
}

// Every second buffer is dynamic.
void RandomApplication::CreateBuffers() {
    // Fill() looks at the usage to choose between mapping and updating, so having both kinds
    // exercises both ways of changing a bound buffer.
    for (int i = 0; i < 4; ++i) {
        const UINT usage = i % 2 ? kDynamic : kDefault;
        constants_.push_back(device.Create(host::Buffer{.size = kConstantBytes, .bind = kConstants, .usage = usage},
                                           Constants().data()));
        vertices_.push_back(
            device.Create(host::Buffer{.size = kVertexCount * kStride, .bind = kVertices, .usage = usage},
                          RandomVertices([&] { return Fraction(); }).data()));
    }
    std::vector<uint16_t> indices(32);
    for (int i = 0; i < 2; ++i) {
        // About one index in eight is 0xFFFF, which cuts a triangle strip with 16-bit indices. The
        // others name one of the twelve vertices.
        std::ranges::generate(indices, [&] { return UpTo(8) == 0 ? 0xFFFF : UpTo(kVertexCount); });
        indices_.push_back(CreateBuffer(device, indices, kIndices));
    }
    // Three sets of vertex count, instance count, first vertex and first instance, 16 bytes each.
    // DrawIndirect at offset 16 thus draws 6 vertices from vertex 3, in 2 instances from instance
    // 1.
    arguments_ = CreateBuffer(device, std::vector<UINT>{3, 1, 0, 0, 6, 2, 3, 1, 9, 3, 1, 0}, kVertices);
    streamed_ = device.Create(host::Buffer{.size = kStreamedBytes, .bind = kVertices | D3D10_DDI_BIND_STREAM_OUTPUT});

    constexpr UINT kRawView = 1;
    counted_ = device.Create(
        host::Buffer{.size = kCountedBytes, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS});
    const auto counter = device.Create(
        host::UnorderedAccessView{.resource = counted_, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView});
    constexpr std::array<std::byte, kCountedBytes> kNothing{};
    // The counter is added to and never set by the shader, so it needs a known start. The view and
    // the compute shader are bound once and stay, as the random settings leave the compute stage
    // alone.
    device.Update(counted_, kNothing.data());
    device.CsSetUnorderedAccessViews(0, 1, &counter, nullptr);
}

void RandomApplication::CreateShaders() {
    const auto create = [&](Stage stage, std::initializer_list<std::string_view> texts) {
        for (const auto text : texts)
            shaders_[static_cast<size_t>(stage)].push_back(device.Create(ShaderFromText(text)));
    };
    create(Stage::Vertex,
           {kPassExtra, kMovedByConstants, kColoredByInstance, kMovedByTexture, kMovedOrColored, kMovedBySize});
    create(Stage::Pixel,
           {kExtraIsColor, kTextured, kTwoTextures, kManyRegisters, kOneOfThree, kWritesBeside, kColoredBySize});
    create(Stage::Geometry, {kMirrored});
    create(Stage::Hull, {kHull});
    create(Stage::Domain, {kDomain});
    // Kept out of the lists, because it has to be set by the call that also takes interface data.
    withInterfaces_ = device.Create(ShaderFromText(kByInterface));

    // Streams all four components of registers 0 and 1 into buffer 0, and sends stream 0 on to be
    // rasterized as well. There is no geometry code, so the outputs described are those the vertex
    // shaders here have.
    host::StreamOutputShader shader{
        .declaration = {{0, 0, 0, 0xF}, {0, 0, 1, 0xF}}, .strides = {kStride}, .rasterizedStream = 0};
    shader.geometry.outputs = ShaderFromText(kPassExtra).outputs;
    streaming_ = device.Create(shader);
    auto& geometry = shaders_[static_cast<size_t>(Stage::Geometry)];
    // Three empty handles among five entries mean that a random choice leaves the geometry stage
    // off three times in five.
    geometry.insert(geometry.end(), {streaming_, {}, {}, {}});

    device.CsSetShader(device.Create(ShaderFromText(kCount)));
}

void RandomApplication::KeepOwnPrograms() {
    for (const auto& ofStage : shaders_) {
        for (const D3D10DDI_HSHADER handle : ofStage) {
            ShaderObject* const shader = ShaderFrom(handle);
            // The program is made from the source, so the source may go only once the program is
            // there. After that nothing is left to make a variant from. The check for null is for
            // the empty handles among the geometry shaders.
            if (shader && WaitForProgram(core, *shader)) shader->source.reset();
        }
    }
}

void RandomApplication::CreateStates() {
    constexpr D3D10DDIARG_INPUT_ELEMENT_DESC kPosition{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 0};
    D3D10DDIARG_INPUT_ELEMENT_DESC extra{
        .AlignedByteOffset = offsetof(Vertex, extra), .Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 1};
    // The three layouts differ in where register 1 comes from: beside the position in slot 0, from
    // slot 1, or from slot 1 once per instance. The offset stays the same, as buffers in either
    // slot hold whole vertices.
    layouts_.push_back(device.Create({kPosition, extra}));
    extra.InputSlot = 1;
    layouts_.push_back(device.Create({kPosition, extra}));
    extra.InputSlotClass = D3D10_DDI_INPUT_PER_INSTANCE_DATA;
    extra.InstanceDataStepRate = 1;
    layouts_.push_back(device.Create({extra, kPosition}));

    // Each sampler keeps the changes of the one before: first the default, then a red border in U,
    // then the same with point filtering, which is filter 0. The states below are built up in the
    // same way.
    D3D10_DDI_SAMPLER_DESC sampler = host::kDefaultSampler;
    samplers_.push_back(device.Create(sampler));
    sampler.AddressU = D3D10_DDI_TEXTURE_ADDRESS_BORDER;
    sampler.BorderColor[0] = 1;
    samplers_.push_back(device.Create(sampler));
    sampler.Filter = 0;
    samplers_.push_back(device.Create(sampler));

    D3D11_1_DDI_BLEND_DESC blend = host::kDefaultBlend;
    blends_.push_back(device.Create(blend));
    blend.RenderTarget[0].BlendEnable = TRUE;
    // Makes the factor passed to SetBlendState matter, so a factor that doesn't arrive changes the
    // picture.
    blend.RenderTarget[0].DestBlend = D3D10_DDI_BLEND_BLEND_FACTOR;
    blends_.push_back(device.Create(blend));
    // Lets green and alpha through and keeps red and blue.
    blend.RenderTarget[0].RenderTargetWriteMask = 0b1010;
    blends_.push_back(device.Create(blend));

    D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
    depthStates_.push_back(device.Create(tests));
    tests.DepthFunc = D3D10_DDI_COMPARISON_GREATER_EQUAL;
    depthStates_.push_back(device.Create(tests));
    tests.DepthEnable = FALSE;
    depthStates_.push_back(device.Create(tests));

    auto rasterizer = host::kDefaultRasterizer;
    rasterizers_.push_back(device.Create(rasterizer));
    rasterizer.CullMode = D3D10_DDI_CULL_NONE;
    rasterizers_.push_back(device.Create(rasterizer));
    // Scissor rectangles take effect with this state alone, so one set earlier has to be
    // remembered until it is chosen.
    rasterizer.ScissorEnable = TRUE;
    rasterizers_.push_back(device.Create(rasterizer));
}

// --- what it sets ----------------------------------------------------------------------------------------------------

void RandomApplication::Step() {
    // One step in eight changes contents. Of the others a third draw, so that on average about two
    // settings pile up between draws.
    UpTo(8) == 0 ? Change() : SetOrDraw();
}

void RandomApplication::SetOrDraw() {
    UpTo(3) == 0 ? Draw() : Set();
}

// Hands over all four setters of the stage, and callers name just those they use. The macro is
// needed because each stage has its own members on the device, told apart by prefix.
template <class Call>
void RandomApplication::ForStage(Stage stage, Call call) {
    switch (stage) {
#define STAGE(name, prefix)                                                                                         \
    case Stage::name:                                                                                               \
        return call(device.prefix##SetShader, device.prefix##SetConstantBuffers, device.prefix##SetShaderResources, \
                    device.prefix##SetSamplers);
        STAGE(Pixel, Ps)
        STAGE(Vertex, Vs)
        STAGE(Geometry, Gs)
        STAGE(Hull, Hs)
        STAGE(Domain, Ds)
#undef STAGE
        case Stage::Compute:
            break;
    }
}

void RandomApplication::Set() {
    // Of sixteen cases, eight set something of one stage, four the input, three the output, and
    // one turns tessellation on or off.
    const uint32_t what = UpTo(16);
    if (what < 8) return SetOfStage(Stage{static_cast<uint8_t>(UpTo(kGraphicsStages))});
    if (what < 12) return SetInput();
    what < 15 ? SetOutput() : SetTessellation(!tessellates_);
}

void RandomApplication::SetOfStage(Stage stage) {
    const uint32_t what = UpTo(4);
    const UINT slot = UpTo(kSlots);
    if (what == 0) return SetShader(stage);
    if (what == 1) return SetTexture(stage, slot, UpTo(textures_.size()));
    ForStage(stage, [&](auto&, auto& setConstants, auto&, auto& setSamplers) {
        // The buffer slots are 0 and 1, the ones the shaders declare, while samplers and textures
        // use all of kSlots.
        if (what == 2) return setSamplers(slot, 1, &OneOf(samplers_));
        // Some parts begin late in their buffer, or are short.
        const UINT first = UpTo(2) * 16 * UpTo(2), count = 16 - first / 16 * 8;
        const D3D10DDI_HRESOURCE& buffer = OneOf(constants_);
        setConstants(UpTo(2), 1, UpTo(8) ? &buffer : nullptr, &first, &count);
    });
}

void RandomApplication::SetShader(Stage stage) {
    // A hull or domain shader alone can't draw, so choosing either stage decides about both.
    if (stage == Stage::Hull || stage == Stage::Domain) return SetTessellation(UpTo(2));
    if (stage == Stage::Pixel && UpTo(5) == 0) {
        const UINT table = UpTo(2) ? 2 : 5;
        // The second number arrives as this[0].y in kByInterface. It changes the constant that is
        // read while shader, table and buffer stay the same.
        const D3D11DDIARG_POINTERDATA data{0, UpTo(3)};
        return device.PsSetShaderWithIfaces(withInterfaces_, 1, &table, &data);
    }
    const D3D10DDI_HSHADER shader = OneOf(shaders_[static_cast<size_t>(stage)]);
    ForStage(stage, [&](auto& setShader, auto&...) { setShader(shader); });
}

// Both stages and the patches for them come and go together.
void RandomApplication::SetTessellation(bool on) {
    // Has to be set before SetTopology() is called below, which reads it to choose between patches
    // and triangles.
    tessellates_ = on;
    device.HsSetShader(on ? shaders_[static_cast<size_t>(Stage::Hull)][0] : D3D10DDI_HSHADER{});
    device.DsSetShader(on ? shaders_[static_cast<size_t>(Stage::Domain)][0] : D3D10DDI_HSHADER{});
    SetTopology();
}

void RandomApplication::SetTopology() {
    // The patch topologies are numbered in sequence from one control point, so adding 2 gives
    // three, as kHull declares.
    constexpr int kPatchesOfThree = D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST + 2;
    const auto triangles =
        UpTo(2) ? D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST : D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP;
    device.IaSetTopology(tessellates_ ? D3D10_DDI_PRIMITIVE_TOPOLOGY(kPatchesOfThree) : triangles);
}

// As the runtime has it, no shader reads what is drawn to.
void RandomApplication::SetTexture(Stage stage, UINT slot, uint32_t texture) {
    const bool isWritten = texture < kWritable && written_ >> texture & 1;
    uint32_t& bound = bound_[static_cast<size_t>(stage)][slot];
    // Slots 0 to 4 fall back to textures 3 to 7, which all exist and are not drawn to. The
    // replacement is also what is remembered, so the texture first asked for does not return when
    // the targets change.
    bound = isWritten ? kFirstFixed + slot : texture;
    const D3D10DDI_HSHADERRESOURCEVIEW& view = textures_[bound];
    // Nothing can be bound in two ways, by an array with an empty handle or by no array at all; an
    // empty choice takes either.
    const bool hasArray = view.pDrvPrivate || UpTo(2);
    ForStage(stage,
             [&](auto&, auto&, auto& setResources, auto&) { setResources(slot, 1, hasArray ? &view : nullptr); });
}

void RandomApplication::SetInput() {
    const UINT offset = UpTo(3) * kStride;
    switch (UpTo(5)) {
        case 0:
            return device.IaSetInputLayout(OneOf(layouts_));
        case 1:
            return device.IaSetVertexBuffers(UpTo(2), 1, &OneOf(vertices_), &kStride, &offset);
        case 2:
            return device.IaSetIndexBuffer(OneOf(indices_), DXGI_FORMAT_R16_UINT, UpTo(3) * 2);
        case 3:
            return SetStreamOutput();
        default:
            return SetTopology();
    }
}

void RandomApplication::SetStreamOutput() {
    // Either goes on after what was streamed last, or starts again at vertex 0, 1 or 2.
    const UINT offset = UpTo(2) ? kAppendToStream : UpTo(3) * kStride;
    // The second number counts the slots to clear, so both calls cover all four stream slots.
    if (UpTo(3) == 0) return device.SoSetTargets(0, 4, nullptr, nullptr);
    device.SoSetTargets(1, 3, &streamed_, &offset);
}

void RandomApplication::SetOutput() {
    const float edge = Fraction() * 4;
    // The left edge moves in quarters of a pixel while the right one stays at 12: an edge of 2.5
    // gives a width of 9.5.
    const D3D10_DDI_VIEWPORT viewport{edge, 0, kSize - edge, kSize, 0, 1};
    const D3D10_DDI_RECT scissor{static_cast<INT>(UpTo(4)), 0, kSize, static_cast<INT>(kSize - UpTo(4))};
    const std::vector<float> factor = Fractions(4);
    switch (UpTo(6)) {
        case 0:
            return SetTargets();
        case 1:
            return device.SetViewports(1, 0, &viewport);
        case 2:
            return device.SetScissorRects(1, 0, &scissor);
        case 3:
            return device.SetBlendState(OneOf(blends_), factor.data(), 0xFFFFFFFF);
        case 4:
            return device.SetDepthStencilState(OneOf(depthStates_), 0);
        default:
            return device.SetRasterizerState(OneOf(rasterizers_));
    }
}

// One target or two, perhaps with a texture that shaders write beside them; or one with several samples.
void RandomApplication::SetTargets() {
    const uint32_t first = UpTo(2), count = 1 + UpTo(2);
    const bool hasSamples = UpTo(5) == 0, isAccessed = UpTo(2);
    const std::array views = {hasSamples ? samplesView_ : targets_[first], targets_[1 - first]};
    const UINT targets = hasSamples ? 1 : count;
    // One bit for each writable texture. Drawing to the second target alone with the accessed
    // texture beside it gives 0b10 | 1 << 2 = 0b110.
    written_ = (hasSamples ? 0 : count == 2 ? 0b11 : 1 << first) | isAccessed << kAccessedTexture;
    // Sets every texture again through SetTexture, which replaces those that are about to be
    // written. This must follow the new written_ and come before the targets are bound, or a
    // texture would be read and written at once. If texture 1 is in slot 3 and becomes a target,
    // the slot gets texture 6.
    for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
        for (UINT slot = 0; slot < kSlots; ++slot) SetTexture(Stage(stage), slot, bound_[stage][slot]);
    // The depth buffer has one sample per pixel and can't go with the target that has four. Target
    // slots not in use are cleared, so none is left from an earlier call.
    device.SetRenderTargets(views.data(), targets, 8 - targets,
                            UpTo(3) && !hasSamples ? depthView_ : D3D10DDI_HDEPTHSTENCILVIEW{},
                            isAccessed ? &access_ : nullptr, nullptr, kAccessSlot, isAccessed, kAccessSlot, 1);
}

// --- what changes meanwhile ------------------------------------------------------------------------------------------

void RandomApplication::Change() {
    switch (UpTo(16)) {
        case 0:
            return Fill(OneOf(vertices_), RandomVertices([&] { return Fraction(); }).data(), kVertexCount * kStride);
        case 1:
            return device.ClearRenderTargetView(OneOf(targets_), Fractions(4).data());
        case 2:
            return device.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH, Fraction(), 0);
        case 3:
            return device.Dispatch(1, 1, 1);
        case 4:
            // The way for drawing with several samples to reach Pictures(), which doesn't read
            // samples_ itself.
            return device.ResourceResolveSubresource(resolved_, 0, samples_, 0, kTargetKind.format);
        case 5:
            return device.ResourceCopy(resolved_, OneOf(writables_));
        case 6:
            device.Flush(0, 0);
            return;
        case 7:
            return device.MoveFunctions();
        default:
            return ChangeConstants();
    }
}

// One buffer alone is written by the GPU, since from then on nobody else knows what it holds.
void RandomApplication::ChangeConstants() {
    // Bytes 16 to 127, that is vectors 1 to 7. The first vector and the second half keep what they
    // had.
    constexpr D3D10_DDI_BOX kPart{16, 0, 0, kConstantBytes / 2, 1, 1};
    const D3D10DDI_HRESOURCE buffer = OneOf(constants_);
    const std::vector<float> values = Constants();
    switch (UpTo(8)) {
        case 0:
            return device.ResourceCopy(constants_.back(), constants_.front());
        case 1:
            // The source pointer stands for the start of the box, not of the buffer, so it skips
            // the same 16 bytes, or 4 floats.
            return device.Update(buffer, &values[kPart.left / 4], 0, 0, 0, &kPart);
        case 2:
            device.Finish();  // nothing reads it any more
            // The flag promises that the GPU isn't using what is overwritten, which holds only
            // because of the Finish() before it.
            return device.Update(buffer, values.data(), 0, 0, 0, nullptr, D3D11_1DDI_COPY_NO_OVERWRITE);
        default:
            return Fill(buffer, values.data(), kConstantBytes);
    }
}

void RandomApplication::Fill(D3D10DDI_HRESOURCE buffer, const void* contents, size_t size) {
    if (ResourceFrom(buffer)->desc.usage != kDynamic) return device.Update(buffer, contents);
    // Discarding gives up all the old contents, so size has to cover the whole buffer, as it does
    // for both vertices and constants.
    std::memcpy(device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD).pData, contents, size);
    device.Unmap(buffer);
}

void RandomApplication::Wash() {
    for (const auto view : targets_) device.ClearRenderTargetView(view, kGreen.data());
    device.ClearRenderTargetView(samplesView_, kRed.data());
    // Must follow the clear of samples_, so that the resolved texture starts out red too.
    device.ResourceResolveSubresource(resolved_, 0, samples_, 0, kTargetKind.format);
    device.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH, 1, 0);

    constexpr std::array<std::byte, kStreamedBytes> kNothing{};
    constexpr UINT kStart = 0;
    // Binding at offset 0 takes the place for appending back to the start, which writing zeros
    // into the buffer would not do. The buffer is then unbound before it is updated.
    device.SoSetTargets(1, 3, &streamed_, &kStart);
    device.SoSetTargets(0, 4, nullptr, nullptr);
    device.Update(streamed_, kNothing.data());
}

std::vector<Pixels> RandomApplication::Pictures() {
    // The order is fixed, so the lists of two applications can be compared element by element.
    std::vector<Pixels> pictures = {ReadPicture(device, depth_, kDepthKind),
                                    ReadPicture(device, resolved_, kTargetKind)};
    for (const auto texture : writables_) pictures.push_back(ReadPicture(device, texture, kTargetKind));
    pictures.push_back(ReadBuffer(streamed_, kStreamedBytes));
    pictures.push_back(ReadBuffer(counted_, kCountedBytes));
    return pictures;
}

Pixels RandomApplication::ReadBuffer(D3D10DDI_HRESOURCE buffer, UINT size) {
    const D3D10DDI_HRESOURCE copy = device.Create(host::Buffer{.size = size, .usage = kStaging});
    device.ResourceCopy(copy, buffer);
    // The copy is done by the GPU, so its contents count only after waiting for it.
    device.Finish();
    const Pixels contents = device.Contents(copy);
    device.Destroy(copy);
    return contents;
}

// --- what it draws ---------------------------------------------------------------------------------------------------

namespace {

// Everything that is bound, as the application set it last.
void SendAll(host::Device& device) {
    // Two calls set the pixel shader, and the later one counts. Repeating both would put the wrong
    // shader in force whenever the older call came second.
    const bool hasInterfaces = device.PsSetShaderWithIfaces.lastCall > device.PsSetShader.lastCall;
    device.ForEachCall([=]<class Call>(Call& call) {
        constexpr uint32_t kPixelShader = 3, kPixelShaderWithInterfaces = 125;
        // These numbers are places in the device's function table. Of the setters with interfaces
        // the application uses just the one for pixels, so those of other stages are left out;
        // compute setters don't matter to a draw.
        constexpr bool isWithInterfaces = Call::kSlot >= 125 && Call::kSlot <= 130;
        constexpr bool isCompute = Call::kSlot >= 132 && Call::kSlot <= 141;
        if constexpr (Call::kBinding != Binding::None && !isCompute) {
            const bool isInForce = Call::kSlot == kPixelShader                 ? !hasInterfaces
                                   : Call::kSlot == kPixelShaderWithInterfaces ? hasInterfaces
                                                                               : !isWithInterfaces;
            if (isInForce) call.RepeatAll();
        }
    });
}

}  // namespace

void RandomApplication::Draw() {
    // Neither way of sending takes a random number, so applications with the same seed stay in
    // step whatever sends_ says.
    if (sends_ == Sends::AgainForEachDraw) SendAll(device);
    if (sends_ == Sends::InNewBatchForEachDraw) device.Flush(0, 0);
    // Gives 3 to 11 vertices from 0 to 2 on, in 1 to 3 instances. Counts that aren't multiples of
    // three leave an incomplete triangle in a list, which is not drawn.
    const UINT count = 3 + UpTo(9), start = UpTo(3), instances = 1 + UpTo(3);
    switch (UpTo(6)) {
        case 0:
            return device.Draw(count, start);
        case 1:
            return device.DrawIndexed(count, start, UpTo(3));
        case 2:
            return device.DrawInstanced(count, instances, start, UpTo(2));
        case 3:
            return DrawIndirect();
        case 4:
            return DrawWhatWasStreamed();
        default:
            return device.DrawIndexedInstanced(count, instances, start, UpTo(3), UpTo(2));
    }
}

// Sometimes again and again by one call, which the GPU works out from sixteen draws on.
void RandomApplication::DrawIndirect() {
    const UINT offset = UpTo(3) * 16;
    // Counts from 14 to 17 fall on both sides of sixteen, so both ways of working out the draws
    // get used.
    if (UpTo(3) == 0) AskForDraws(device, arguments_, {.count = 14 + UpTo(4), .offset = offset});
    device.DrawInstancedIndirect(arguments_, offset);
}

// The buffer can't take more while it is drawn.
void RandomApplication::DrawWhatWasStreamed() {
    constexpr UINT kStart = 0;
    device.SoSetTargets(0, 4, nullptr, nullptr);
    device.IaSetVertexBuffers(0, 1, &streamed_, &kStride, &kStart);
    // Takes its vertex count from how much was streamed into the buffer in slot 0, so the
    // application itself doesn't know how much it draws.
    device.DrawAuto();
    // Puts an ordinary buffer back in slot 0, so that a later SetStreamOutput() doesn't bind the
    // streamed one for writing while it is still an input.
    device.IaSetVertexBuffers(0, 1, &OneOf(vertices_), &kStride, &kStart);
}

}  // namespace CORE
