/*
 * Draws a turning planet with stars, air and a ring of rocks. The constructor creates the objects
 * on the device once: surfaces, maps, states and then the four parts, which hold handles of those
 * states. For each frame, Draw writes the constants, clears, binds what the parts share, draws the
 * parts in order and brings the result into the caller's picture. Vertices and maps never change
 * after creation; what moves does so through the time in the constants.
 */
#include "host/frames/scene.h"

#include "host/frames/planet_maps.h"
#include "host/frames/shaders.h"
#include "host/frames/shapes.h"

#include <cstring>
#include <numbers>

namespace {

// --- what can be seen ----------------------------------------------------------------------------------------------

constexpr std::array kSky = {0.0018f, 0.0032f, 0.008f, 1.0f};
constexpr uint32_t kMapWidth = 512;
constexpr uint32_t kGlobePieces = 32;
constexpr uint32_t kStars = 1600;
constexpr uint32_t kRocks = 1100;

constexpr float kDay = 12;       // seconds
// In one day this comes to 12 * 0.02 = 0.24 of the map, so the clouds aren't back where they began
// when the planet is.
constexpr float kDrift = 0.02f;  // of the clouds, in parts of the map a second
constexpr float kPictureWidth = 1.22f, kNearest = 0.5f, kFarthest = 20;

const Vector kSun = Normalized({-0.75f, 0.32f, 0.42f});
const Camera kCamera = Camera::LookingAt({0.22f, -0.04f, 0}, {0.3f, 1.15f, 4.6f}, -0.32f);

// cb0 of all shaders.
struct SceneConstants {
    std::array<Row, 4> projection;
    std::array<Row, 3> spin;
    Row sunAndSeconds;
    Row camera, right, up;
    Row drift;
};
// 4 + 3 + 1 + 3 + 1 rows without gaps. The shaders read cb0 by position, so a row added or moved
// here has to change there too.
static_assert(sizeof(SceneConstants) == 12 * sizeof(Row));

// --- objects -------------------------------------------------------------------------------------------------------

template <class Element>
D3D10DDI_HRESOURCE CreateBuffer(host::Device& device, UINT bind, const std::vector<Element>& elements) {
    return device.Create(host::Buffer{.size = static_cast<UINT>(elements.size() * sizeof(Element)),
                                      .bind = bind,
                                      .usage = D3D10_DDI_USAGE_IMMUTABLE},
                         elements.data());
}

// With all mips.
D3D10DDI_HSHADERRESOURCEVIEW CreateMap(host::Device& device, Map map, DXGI_FORMAT format) {
    // Halves until one texel is left: 512 x 256 gives ten mips, the last ones 2 x 1 and 1 x 1.
    std::vector<Map> mips = {std::move(map)};
    while (mips.back().texels.size() > 1) mips.push_back(mips.back().Smaller());
    // Holds only pointers into mips, which therefore has to be complete and stay alive until the
    // texture is created. The entries go from the largest mip to the smallest.
    std::vector<D3D10_DDIARG_SUBRESOURCE_UP> contents;
    for (const Map& mip : mips)
        contents.push_back({mip.texels.data(), static_cast<UINT>(mip.width * sizeof(Texel)), 0});
    return device.Create(host::ShaderResourceView{device.Create(host::Texture{.width = mips[0].width,
                                                                              .height = mips[0].height,
                                                                              .format = format,
                                                                              .bind = D3D10_DDI_BIND_SHADER_RESOURCE,
                                                                              .mips = static_cast<UINT>(mips.size())},
                                                                contents)});
}

// Slot 0 carries data for each vertex, and any other slot data for each instance. perInstance also
// serves as the step rate: 1 moves on with each instance, and 0 is what vertex data needs.
D3D10DDIARG_INPUT_ELEMENT_DESC Element(UINT shaderRegister, DXGI_FORMAT format, UINT offset, UINT slot = 0) {
    const bool perInstance = slot != 0;
    return {slot,        offset,
            format,      perInstance ? D3D10_DDI_INPUT_PER_INSTANCE_DATA : D3D10_DDI_INPUT_PER_VERTEX_DATA,
            perInstance, shaderRegister};
}

}  // namespace

Scene::Scene(host::Device& device, FrameSize size, UINT samples) : device_(device), size_(size), samples_(samples) {
    constants_ = device.Create(host::Buffer{
        .size = sizeof(SceneConstants), .bind = D3D10_DDI_BIND_CONSTANT_BUFFER, .usage = D3D10_DDI_USAGE_DYNAMIC});
    // Colour and depth surfaces come from the same function because they are bound together and
    // must agree in size and samples.
    const auto surface = [&](DXGI_FORMAT format, UINT bind) {
        return device.Create(host::Texture{
            .width = size.width, .height = size.height, .format = format, .bind = bind, .samples = samples});
    };
    target_ = surface(DXGI_FORMAT_R8G8B8A8_UNORM, D3D10_DDI_BIND_RENDER_TARGET);
    // The view is sRGB and the texture isn't: shaders write linear colours, the GPU encodes them
    // on the way in, and the bytes can then be copied as they are.
    targetView_ = device.Create(host::RenderTargetView{.resource = target_, .format = DXGI_FORMAT_R8G8B8A8_UNORM_SRGB});
    depthView_ = device.Create(host::DepthStencilView{surface(DXGI_FORMAT_D32_FLOAT, D3D10_DDI_BIND_DEPTH_STENCIL)});
    static const PlanetMaps maps = DrawPlanetMaps(kMapWidth);  // for all devices
    // The order is that of the shader registers, surface in 0 and life in 1. Only the surface
    // holds colours, so only it is decoded from sRGB; the amounts in life are read unchanged.
    // CreateMap takes its map by value, so the shared maps stay whole.
    maps_ = {CreateMap(device, maps.surface, DXGI_FORMAT_R8G8B8A8_UNORM_SRGB),
             CreateMap(device, maps.life, DXGI_FORMAT_R8G8B8A8_UNORM)};

    D3D10_DDI_SAMPLER_DESC sampler = host::kDefaultSampler;
    // Lets texture coordinates run past the left and right edges, as they do once the clouds
    // drift.
    sampler.AddressU = D3D10_DDI_TEXTURE_ADDRESS_WRAP;
    sampler_ = device.Create(sampler);

    D3D11_1_DDI_BLEND_DESC adding = host::kDefaultBlend;
    adding.RenderTarget[0].BlendEnable = TRUE;
    // Keeps what has been drawn already in full, so that light is added to it.
    adding.RenderTarget[0].DestBlend = D3D10_DDI_BLEND_ONE;
    opaque_ = device.Create(host::kDefaultBlend);
    adding_ = device.Create(adding);

    D3D10_DDI_DEPTH_STENCIL_DESC anyDepth = host::kDefaultDepthStencil;
    // This switches off writing depth as well as testing it.
    anyDepth.DepthEnable = FALSE;
    nearest_ = device.Create(host::kDefaultDepthStencil);
    anyDepth_ = device.Create(anyDepth);

    // This is also the order of drawing. Stars and air neither test nor write depth, so they have
    // to come before the planet and the rocks, which cover them and settle by depth which of the
    // two is in front. The states must exist by now, because the parts copy their handles.
    parts_ = {MakeStars(), MakeAir(), MakePlanet(), MakeRocks()};
}

// --- the parts -----------------------------------------------------------------------------------------------------

Scene::Part Scene::MakeStars() {
    Chance chance(5);
    std::vector<Row> stars;
    // Points are drawn in a cube and kept only inside the unit ball; otherwise the stars would
    // crowd towards the cube's corners. Points very near the centre are dropped too, as their
    // direction would be poorly defined.
    while (stars.size() < kStars) {
        const Vector place = {chance.Between(-1, 1), chance.Between(-1, 1), chance.Between(-1, 1)};
        // The sixth power makes bright stars rare: a draw of 0.5 gives just 0.02 + 0.9 / 64 =
        // 0.034.
        const float brightness = 0.02f + 0.9f * std::pow(chance.Between(0, 1), 6.0f);
        if (Dot(place, place) > 0.01f && Dot(place, place) < 1) stars.push_back(RowOf(Normalized(place), brightness));
    }
    return {.vertexShader = device_.Create(AssembleShader(shaders::kStarVertex)),
            .pixelShader = device_.Create(AssembleShader(shaders::kColorPixel)),
            .layout = device_.Create(std::vector{Element(0, DXGI_FORMAT_R32G32B32A32_FLOAT, 0)}),
            .vertices = {CreateBuffer(device_, D3D10_DDI_BIND_VERTEX_BUFFER, stars)},
            .strides = {sizeof(Row)},
            .topology = D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST,
            .count = kStars,
            .blend = adding_,
            .depth = anyDepth_};
}

// There is no vertex buffer and no layout, so the vertex shader has only the vertex number to make
// the four corners of the strip from.
Scene::Part Scene::MakeAir() {
    return {.vertexShader = device_.Create(AssembleShader(shaders::kAirVertex)),
            .pixelShader = device_.Create(AssembleShader(shaders::kAirPixel)),
            .topology = D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP,
            .count = 4,
            .blend = adding_,
            .depth = anyDepth_};
}

// The layout expects a GlobeVertex to be a Vector followed directly by two floats, the second
// element starting at sizeof(Vector).
Scene::Part Scene::MakePlanet() {
    const Mesh<GlobeVertex> globe = MakeGlobe(kGlobePieces);
    return {.vertexShader = device_.Create(AssembleShader(shaders::kPlanetVertex)),
            .pixelShader = device_.Create(AssembleShader(shaders::kPlanetPixel)),
            .layout = device_.Create(std::vector{Element(0, DXGI_FORMAT_R32G32B32_FLOAT, 0),
                                                 Element(1, DXGI_FORMAT_R32G32_FLOAT, sizeof(Vector))}),
            .vertices = {CreateBuffer(device_, D3D10_DDI_BIND_VERTEX_BUFFER, globe.vertices)},
            .strides = {sizeof(GlobeVertex)},
            .indices = CreateBuffer(device_, D3D10_DDI_BIND_INDEX_BUFFER, globe.indices),
            .count = static_cast<UINT>(globe.indices.size()),
            .blend = opaque_,
            .depth = nearest_};
}

Scene::Part Scene::MakeRocks() {
    // The shader reads this as two rows of four floats, the second from sizeof(Row) on. Members
    // can't be reordered or added without changing the layout and the shader.
    struct Rock {
        float distance, angle, height, size;
        float turn, turning, travelling, brightness;
    };
    Chance chance(8);
    std::vector<Rock> rocks(kRocks);
    for (Rock& rock : rocks) {
        // Places the rock between the inner and outer edge of the ring. Up to 0.55 the distance
        // ends at 1.961, and beyond it starts at 2.081, with nothing in between; the outer edge is
        // at 2.36.
        const float part = chance.Between(0, 1);
        rock = {.distance = 1.62f + 0.62f * part + (part > 0.55f ? 0.12f : 0),  // with a gap
                .angle = chance.Between(0, 2 * std::numbers::pi_v<float>),
                .height = chance.Between(-0.02f, 0.02f),
                .size = 0.008f + 0.026f * std::pow(chance.Between(0, 1), 5.0f),
                .turn = chance.Between(0, 6),
                .turning = chance.Between(-3, 3),
                .travelling = 0,
                .brightness = chance.Between(0.4f, 0.95f)};
        // Set afterwards because it needs the distance. Rocks further out travel more slowly:
        // about 0.216 at 1.62 and 0.148 at 2.36.
        rock.travelling = 0.35f / rock.distance;
    }
    // One shape serves for all rocks; slot 1 gives each instance its own place, size and motion.
    const Mesh<Vector> shape = MakeRock(3);
    return {.vertexShader = device_.Create(AssembleShader(shaders::kRockVertex)),
            .pixelShader = device_.Create(AssembleShader(shaders::kColorPixel)),
            .layout = device_.Create(std::vector{Element(0, DXGI_FORMAT_R32G32B32_FLOAT, 0),
                                                 Element(1, DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 1),
                                                 Element(2, DXGI_FORMAT_R32G32B32A32_FLOAT, sizeof(Row), 1)}),
            .vertices = {CreateBuffer(device_, D3D10_DDI_BIND_VERTEX_BUFFER, shape.vertices),
                         CreateBuffer(device_, D3D10_DDI_BIND_VERTEX_BUFFER, rocks)},
            .strides = {sizeof(Vector), sizeof(Rock)},
            .indices = CreateBuffer(device_, D3D10_DDI_BIND_INDEX_BUFFER, shape.indices),
            .count = static_cast<UINT>(shape.indices.size()),
            .instances = kRocks,
            .blend = opaque_,
            .depth = nearest_};
}

// --- a frame -------------------------------------------------------------------------------------------------------

void Scene::UpdateConstants(float seconds) {
    // One full turn in kDay seconds, starting from 3.4 radians, so a day of 1 would look like a
    // day of 0 but for the clouds and rocks.
    const float angle = 3.4f + 2 * std::numbers::pi_v<float> * seconds / kDay, sine = std::sin(angle),
                cosine = std::cos(angle);
    const float aspect = static_cast<float>(size_.width) / static_cast<float>(size_.height);
    const SceneConstants constants{
        .projection = kCamera.Projection(kPictureWidth, aspect, kNearest, kFarthest),
        .spin = {RowOf({cosine, 0, sine}), RowOf({0, 1, 0}), RowOf({-sine, 0, cosine})},
        .sunAndSeconds = RowOf(kSun, seconds),
        .camera = RowOf(kCamera.position),
        .right = RowOf(kCamera.right),
        .up = RowOf(kCamera.up),
        .drift = {kDrift * seconds},
    };
    // Discarding gives up the old contents, so the whole structure is written each time. In
    // return, the GPU can still read the constants of earlier frames while these are written.
    std::memcpy(device_.Map(constants_, D3D10_DDI_MAP_WRITE_DISCARD).pData, &constants, sizeof constants);
    device_.Unmap(constants_);
}

// The day is a part of one turn, 0.5 being half. The picture has to match the size of the scene,
// since it is filled by a copy or a resolve and not by drawing.
void Scene::Draw(D3D10DDI_HRESOURCE picture, float day) {
    UpdateConstants(day * kDay);
    device_.ClearRenderTargetView(targetView_, kSky.data());
    // 1 is the farthest depth, so the first surface drawn at a pixel passes the test.
    device_.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH, 1, 0);

    const D3D10_DDI_VIEWPORT viewport{0, 0, static_cast<float>(size_.width), static_cast<float>(size_.height), 0, 1};
    // From here to the sampler, everything is shared by the parts and bound once a frame; DrawPart
    // sets the rest.
    device_.SetRenderTargets(&targetView_, 1, 0, depthView_, nullptr, nullptr, 0, 0, 0, 0);
    device_.SetViewports(1, 0, &viewport);
    device_.VsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
    device_.PsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
    device_.PsSetShaderResources(0, maps_.size(), maps_.data());
    device_.PsSetSamplers(0, 1, &sampler_);
    for (const Part& part : parts_) DrawPart(part);
    // A plain copy needs the same number of samples on both sides, so a target with several is
    // resolved into one instead.
    if (samples_ == 1) return device_.ResourceCopy(picture, target_);
    device_.ResourceResolveSubresource(picture, 0, target_, 0, DXGI_FORMAT_R8G8B8A8_UNORM);
}

// Sets each state in which parts differ, even where a part has left it empty, so that nothing
// carries over from the part before.
void Scene::DrawPart(const Part& part) {
    // Two offsets, so a part can have at most two vertex buffers.
    constexpr std::array<UINT, 2> kOffsets{};
    constexpr std::array kNoFactor = {1.0f, 1.0f, 1.0f, 1.0f};
    device_.VsSetShader(part.vertexShader);
    device_.PsSetShader(part.pixelShader);
    device_.SetBlendState(part.blend, kNoFactor.data(), ~0u);
    device_.SetDepthStencilState(part.depth, 0);
    device_.IaSetTopology(part.topology);
    device_.IaSetInputLayout(part.layout);
    device_.IaSetVertexBuffers(0, part.vertices.size(), part.vertices.data(), part.strides.data(), kOffsets.data());
    // Without an index buffer, count means vertices and instances isn't used; with one, count
    // means indices.
    if (!part.indices.pDrvPrivate) return device_.Draw(part.count, 0);
    // Indices are 16 bits wide, which limits a mesh to 65536 vertices. A finer globe has to stay
    // below that.
    device_.IaSetIndexBuffer(part.indices, DXGI_FORMAT_R16_UINT, 0);
    device_.DrawIndexedInstanced(part.count, part.instances, 0, 0, 0);
}
