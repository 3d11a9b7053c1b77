// One thread draws with objects of every kind, which two others make for it and release as soon as they were drawn with,
// and some before. What is shown stays the same. FRAMES in the environment says how many pictures are drawn
// on each kind of adapter.
#include "host/runtime/swap_chain.h"
#include "tests/drawing.h"
#include "tests/driver/adapter_kinds.h"
#include "tests/driver/draw/pictures/drawing_test.h"
#include "tests/resource_contents.h"

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace {

// Checks that pictures keep their colours while other threads make and release the objects they
// are drawn with. Two helper threads build numbered scenes and exchange them with the test's
// thread through lists under one mutex. That thread takes a scene, draws it, unbinds its objects
// and gives it back, in this order, since a helper may release them at once. A scene has one shade
// of grey, produces it in eight ways and leaves a texel of each in one column of a texture that
// outlives it. Whenever the last column is filled, the whole texture is compared with the scenes'
// expected texels.
constexpr UINT kSide = 8;
constexpr UINT kTile = 0x10000;
constexpr D3D10_DDI_VIEWPORT kAll{0, 0, kSide, kSide, 0, 1};
constexpr D3D10_DDI_BOX kOneTexel{1, 2, 0, 2, 3, 1};

// What is shown: a column for each picture, with a texel for each way there.
constexpr UINT kColumns = 16;
// The values are rows of the shown texture. The first seven follow the order of the sources in
// Scene::Draw, which copies by index, and kComputed is handed to the compute shader as a
// coordinate. kWays counts them and is the texture's height, so a new way has to fit into both
// places.
enum Way : UINT { kDrawn, kWritten, kResolved, kTiled, kOpened, kDynamic, kBuffered, kComputed, kWays };
constexpr host::Texture kShownKind{.width = kColumns, .height = kWays, .bind = kTarget | kAccessed};

struct Shown {
    explicit Shown(host::Device& device)
        : texture(device.Create(kShownKind)), access(device.Create(host::UnorderedAccessView{texture})) {}
    const D3D10DDI_HRESOURCE texture;
    const D3D11DDI_HUNORDEREDACCESSVIEW access;
};

// --- what one picture needs ------------------------------------------------------------------------------------------

// Objects of every kind. They only serve this picture, whose colour comes from a texture, constants and a shader.
class Scene {
public:
    Scene(host::Device& device, D3D10DDI_HRESOURCE backBuffer, uint32_t number)
        : device_(device), backBuffer_(backBuffer), number_(number) {}

    // Opaque grey with the level in red, green and blue: number 5 gives 0xFF050505, and number
    // 300, whose level is 44, gives 0xFF2C2C2C.
    uint32_t Texel() const { return 0xFF000000 | level_ << 16 | level_ << 8 | level_; }

    void Draw(const Shown& shown, UINT column) {
        Paint(column);
        const UINT firstTile = 0;
        // One region without coordinates or size means the whole resource, here backed by tile 0
        // of the pool. Without a mapping the clear below would have no memory to write to.
        device_.UpdateTileMappings(tiled_, 1, nullptr, nullptr, pool_, 1, nullptr, &firstTile, nullptr, 0);
        const std::array color = {Level(), Level(), Level(), 1.0f};
        for (const auto view : {samplesView_, tiledView_, sharedView_, bufferView_})
            device_.ClearRenderTargetView(view, color.data());
        device_.ClearUnorderedAccessViewFloat(access_, color.data());
        device_.ResourceResolveSubresource(means_, 0, samples_, 0, DXGI_FORMAT_R8G8B8A8_UNORM);
        WriteMapped(device_, dynamic_, D3D10_DDI_MAP_WRITE_DISCARD, {kSide * 4, kSide}, Bytes());
        const bool isOpenedRead = number_ % 4 == 0;  // it is there once the batch is submitted
        if (isOpenedRead) device_.Flush(0, 0);
        const D3D10DDI_HRESOURCE sources[] = {target_,  written_,   means_, tiled_, isOpenedRead ? opened_ : shared_,
                                              dynamic_, backBuffer_};
        for (UINT way = 0; way < std::size(sources); ++way)
            device_.ResourceCopyRegion(shown.texture, 0, column, way, 0, sources[way], 0, &kOneTexel, 0);
        Compute(shown.access);
    }

    // For the thread that draws. From then on any thread may end this.
    void Unbind() const {
        for (void* const object : objects_) device_.Unbind(D3D10DDI_HRESOURCE{object});
    }
    // In some order or other.
    void Release(std::mt19937& random) {
        // A view can thus go before its resource or after it, and the opened texture before the
        // shared one.
        std::ranges::shuffle(objects_, random);
        for (void* const object : objects_) device_.Release(D3D10DDI_HRESOURCE{object});
    }

private:
    // Objects that don't pass through here are neither unbound nor released with the scene. The
    // back buffer is such a one, as it comes from outside and stays in use.
    template <class Handle>
    Handle Keep(Handle handle) {
        objects_.push_back(handle.pDrvPrivate);
        return handle;
    }
    template <class Description>
    auto Make(const Description& description) -> decltype(std::declval<host::Device&>().Create(description)) {
        return Keep(device_.Create(description));
    }
    D3D10DDI_HRESOURCE Make(host::Texture kind) {
        kind.width = kind.height = kSide;
        return Keep(device_.Create(kind));
    }
    ByteVector Bytes() const {
        ByteVector bytes(kSide * kSide * 4);
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = Texel() >> i % 4 * 8;
        return bytes;
    }
    float Level() const { return static_cast<float>(level_) / 255; }

    D3D10DDI_HRESOURCE MakeTexture() {
        // Only red and alpha come from the texture. Green comes from the constants and blue from
        // the pixel shader's text, so a wrong object among the three spoils a channel.
        const Pixels texels(kSide * kSide, Texel() & 0xFF0000FF);
        const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), kSide * 4, 0};
        return Keep(device_.Create(host::Texture{.width = kSide, .height = kSide, .bind = kSampled}, {&contents, 1}));
    }
    template <class Element>
    D3D10DDI_HRESOURCE MakeBuffer(const std::vector<Element>& contents, UINT bind) {
        return Keep(CreateBuffer(device_, contents, bind));
    }

    D3D10DDI_HSHADER MakeHullShader() {
        host::Shader hull = ShaderFromText(
            "hs_5_0\n hs_decls\n dcl_input_control_point_count 3\n dcl_output_control_point_count 3\n"
            "dcl_tessellator_domain domain_tri\n dcl_tessellator_partitioning partitioning_integer\n"
            "dcl_tessellator_output_primitive output_triangle_cw\n" +
            std::string(kWholeTriangle));
        hull.outputs = ShaderFromText(kPassPosition).outputs;
        return Keep(device_.Create(hull));
    }
    D3D10DDI_HSHADER MakeStreamShader() {
        host::StreamOutputShader shader{.declaration = {{0, 0, 0, 0xF}}, .strides = {sizeof(Vertex)}};
        // Stream 0 is rasterized as well as written to the buffer, so pictures with this shader
        // still show their triangle.
        shader.rasterizedStream = 0;
        shader.geometry.outputs = ShaderFromText(kPassPosition).outputs;
        return Keep(device_.Create(shader));
    }

    // One picture has patches, the next one sends its vertices to a buffer as well.
    void Paint(UINT column) {
        const bool hasPatches = number_ % 3 == 1, streams = number_ % 3 == 2;
        // The pixel shader adds the first register, in which only green is set. The compute shader
        // takes the second as its target: the column, row 7 and slice 0.
        const Constants constants{.color = {0, Level()}, .place = {column, kComputed}};
        const auto mapped = device_.Map(constants_, D3D10_DDI_MAP_WRITE_DISCARD);
        std::memcpy(mapped.pData, &constants, sizeof constants);
        device_.Unmap(constants_);

        const std::array nothing = {1.0f, 1.0f, 1.0f, 1.0f};
        device_.ClearRenderTargetView(targetView_, nothing.data());
        device_.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, 0);
        device_.SetRenderTargets(&targetView_, 1, 7, depthView_, nullptr, nullptr, 0, 0, 0, 0);
        device_.SetViewports(1, 0, &kAll);
        const UINT stride = sizeof(Vertex), offset = 0;
        device_.IaSetVertexBuffers(0, 1, &vertices_, &stride, &offset);
        device_.IaSetIndexBuffer(indices_, DXGI_FORMAT_R32_UINT, 0);
        device_.IaSetInputLayout(layout_);
        device_.IaSetTopology(hasPatches ? D3D10_DDI_PRIMITIVE_TOPOLOGY(kThreePoints)
                                         : D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        device_.VsSetShader(vertexShader_);
        device_.HsSetShader(hasPatches ? hullShader_ : D3D10DDI_HSHADER{});
        device_.DsSetShader(hasPatches ? domainShader_ : D3D10DDI_HSHADER{});
        device_.GsSetShader(streams ? streamShader_ : D3D10DDI_HSHADER{});
        // Set and cleared slots add up to four either way, so no target of an earlier picture
        // remains.
        device_.SoSetTargets(streams ? 1 : 0, streams ? 3 : 4, &streamed_, &offset);
        device_.PsSetShader(pixelShader_);
        device_.PsSetShaderResources(0, 1, &source_);
        device_.PsSetSamplers(0, 1, &sampler_);
        device_.PsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
        const std::array factor = {1.0f, 1.0f, 1.0f, 1.0f};
        device_.SetBlendState(blending_, factor.data(), ~0u);
        device_.SetDepthStencilState(depthTests_, 0);
        device_.SetRasterizerState(rasterizer_);

        device_.QueryBegin(predicate_);
        device_.QueryBegin(count_);
        device_.DrawIndexed(3, 0, 0);
        device_.QueryEnd(count_);
        device_.QueryEnd(predicate_);
        // FALSE has the second draw left out if the first one drew nothing. It repeats the same
        // triangle, so the picture is the same with it or without.
        device_.SetPredication(predicate_, FALSE);
        device_.DrawIndexed(3, 0, 0);
        // Predication applies to copies, clears and dispatches too, so it has to end before the
        // rest of the scene is carried out.
        device_.SetPredication({}, FALSE);
    }

    // Nothing that follows has the dispatch carried out at once.
    void Compute(D3D11DDI_HUNORDEREDACCESSVIEW to) {
        const D3D10DDI_HRENDERTARGETVIEW nothing{};
        // The compute shader reads target_ as a texture next, so it must no longer be bound as a
        // render target.
        device_.SetRenderTargets(&nothing, 0, 8, {}, nullptr, nullptr, 0, 0, 0, 0);
        device_.CsSetShader(computeShader_);
        device_.CsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
        device_.CsSetShaderResources(0, 1, &targetSource_);
        device_.CsSetUnorderedAccessViews(0, 1, &to, nullptr);
        device_.Dispatch(1, 1, 1);
        const D3D11DDI_HUNORDEREDACCESSVIEW none{};
        device_.CsSetUnorderedAccessViews(0, 1, &none, nullptr);
    }

    // Two shader registers of 16 bytes each: color is cb0[0] in the pixel shader, place is cb0[1]
    // in the compute shader. The fields have to keep this order.
    struct Constants {
        std::array<float, 4> color;
        std::array<uint32_t, 4> place;
    };
    static constexpr UINT kThreePoints = 35;  // to a patch

    // Members are initialized in the order of declaration. The handles further down use the
    // device, the level, its text and objects_, so these have to stay above them, and a view has
    // to stay below its resource.
    host::Device& device_;
    const D3D10DDI_HRESOURCE backBuffer_;  // changes places with others all the time
    const uint32_t number_, level_ = number_ % 256;
    // Six decimals are enough to get the level back: 5 / 255 becomes 0.019608, and times 255 that
    // is 5.00004, which rounds to 5.
    const std::string levelText_ = std::to_string(Level());
    std::vector<void*> objects_;

    const D3D10DDI_HRESOURCE texture_ = MakeTexture();
    const D3D10DDI_HSHADERRESOURCEVIEW source_ = Make(host::ShaderResourceView{texture_});
    const D3D10DDI_HRESOURCE target_ = Make(host::Texture{.bind = kTarget | kSampled});
    const D3D10DDI_HRENDERTARGETVIEW targetView_ = Make(host::RenderTargetView{target_});
    const D3D10DDI_HSHADERRESOURCEVIEW targetSource_ = Make(host::ShaderResourceView{target_});
    const D3D10DDI_HRENDERTARGETVIEW bufferView_ = Make(host::RenderTargetView{backBuffer_});
    const D3D10DDI_HRESOURCE depth_ = Make(host::Texture{.format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth});
    const D3D10DDI_HDEPTHSTENCILVIEW depthView_ = Make(host::DepthStencilView{depth_});
    const D3D10DDI_HRESOURCE written_ = Make(host::Texture{.bind = kAccessed});
    const D3D11DDI_HUNORDEREDACCESSVIEW access_ = Make(host::UnorderedAccessView{written_});
    const D3D10DDI_HRESOURCE samples_ = Make(host::Texture{.bind = kTarget, .samples = 4});
    const D3D10DDI_HRENDERTARGETVIEW samplesView_ = Make(host::RenderTargetView{samples_});
    const D3D10DDI_HRESOURCE means_ = Make(host::Texture{.bind = kTarget});
    const D3D10DDI_HRESOURCE dynamic_ = Make(host::Texture{.bind = kSampled, .usage = kDynamic});
    const D3D10DDI_HRESOURCE pool_ = Make(host::Buffer{.size = kTile, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL});
    const D3D10DDI_HRESOURCE tiled_ = Make(host::Texture{.bind = kTarget, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILED});
    const D3D10DDI_HRENDERTARGETVIEW tiledView_ = Make(host::RenderTargetView{tiled_});
    const D3D10DDI_HRESOURCE shared_ = Make(host::Texture{.bind = kTarget, .misc = kShared});
    const D3D10DDI_HRENDERTARGETVIEW sharedView_ = Make(host::RenderTargetView{shared_});
    const D3D10DDI_HRESOURCE opened_ = Keep(device_.Open(device_, shared_));

    // One triangle that reaches past the edges covers the whole viewport from -1 to 1: its long
    // side runs through the corner (1, -1).
    const D3D10DDI_HRESOURCE vertices_ = MakeBuffer<Vertex>({{-1, 1}, {3, 1}, {-1, -3}}, kVertices);
    const D3D10DDI_HRESOURCE indices_ = MakeBuffer<uint32_t>({0, 1, 2}, kIndices);
    // Room for two triangles, since Paint draws three vertices twice.
    const D3D10DDI_HRESOURCE streamed_ =
        Make(host::Buffer{.size = 6 * sizeof(Vertex), .bind = kVertices | D3D10_DDI_BIND_STREAM_OUTPUT});
    const D3D10DDI_HRESOURCE constants_ =
        Make(host::Buffer{.size = sizeof(Constants), .bind = kConstants, .usage = kDynamic});
    const D3D10DDI_HELEMENTLAYOUT layout_ =
        Make(std::vector{D3D10DDIARG_INPUT_ELEMENT_DESC{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT}});
    const D3D10DDI_HBLENDSTATE blending_ = Make(host::kDefaultBlend);
    const D3D10DDI_HDEPTHSTENCILSTATE depthTests_ = Make(host::kDefaultDepthStencil);
    const D3D10DDI_HRASTERIZERSTATE rasterizer_ = Make(host::kDefaultRasterizer);
    const D3D10DDI_HSAMPLER sampler_ = Make(host::kDefaultSampler);
    const D3D10DDI_HQUERY count_ = Make(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSION});
    const D3D10DDI_HQUERY predicate_ = Make(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSIONPREDICATE});

    const D3D10DDI_HSHADER vertexShader_ = Make(ShaderFromText(kPassPosition));
    const D3D10DDI_HSHADER hullShader_ = MakeHullShader();
    // Weighs the three corners with the domain's coordinates, so the triangle comes out as it went
    // in: at (1, 0, 0) the position is that of the first corner.
    const D3D10DDI_HSHADER domainShader_ = Make(ShaderFromText(R"(
        ds_5_0
        dcl_input_control_point_count 3
        dcl_tessellator_domain domain_tri
        dcl_input vDomain.xyz
        dcl_input vicp[3][0].xyzw
        dcl_output_siv o0.xyzw, position
        dcl_temps 1
        mul r0, vDomain.xxxx, vicp[0][0]
        mad r0, vDomain.yyyy, vicp[1][0], r0
        mad o0, vDomain.zzzz, vicp[2][0], r0
        ret
    )"));
    const D3D10DDI_HSHADER streamShader_ = MakeStreamShader();
    // An eighth turns pixel positions into coordinates of the 8 by 8 texture: the centre 1.5
    // becomes 0.1875. For level 5 the sum is red 5 from the texture, green 5 from cb0[0] and blue
    // 5 from the text, in parts of 255.
    const D3D10DDI_HSHADER pixelShader_ = Make(ShaderFromText(R"(
        ps_5_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_sampler s0, mode_default
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        dcl_temps 1
        mul r0.xy, v0.xyxx, l(0.125, 0.125, 0.0, 0.0)
        mov r0.zw, l(0)
        sample r0, r0.xyzx, t0, s0
        add r0, r0, cb0[0]
        add o0, r0, l(0.0, 0.0, )" + levelText_ + ", 0.0)\n ret\n"));
    // Loads texel (1, 1) of what Paint drew and stores it at the place in cb0[1]. The maximum with
    // the level in the text leaves a right colour as it is, since red already has this value.
    const D3D10DDI_HSHADER computeShader_ = Make(ShaderFromText(R"(
        cs_5_0
        dcl_constantbuffer cb0[2], immediateIndexed
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_uav_typed_texture2darray (float,float,float,float) u0
        dcl_thread_group 1, 1, 1
        dcl_temps 2
        ld r0, l(1, 1, 0, 0), t0
        mov r1, cb0[1]
        max r0, r0, l()" + levelText_ + ", 0.0, 0.0, 0.0)\n store_uav_typed u0.xyzw, r1.xyzz, r0\n ret\n"));
};

// --- who else is at work ---------------------------------------------------------------------------------------------

// Two threads. They make scenes, of which some are never drawn, and release those that were.
class Helpers {
public:
    // The threads start in the body, when the mutex, the lists and the flag they use are all
    // there. The first gets the seed itself and the second the next number, so their choices
    // differ.
    Helpers(host::Device& device, D3D10DDI_HRESOURCE backBuffer, uint32_t seed)
        : device_(device), backBuffer_(backBuffer) {
        for (std::thread& thread : threads_) thread = std::thread([this, seed = seed++] { Work(seed); });
    }
    ~Helpers() {
        {
            // Set under the lock, as a helper could otherwise check the flag, miss the
            // notification and then sleep for good.
            const std::scoped_lock lock(mutex_);
            isDone_ = true;
        }
        changed_.notify_all();
        for (std::thread& thread : threads_) thread.join();
    }
    Helpers(const Helpers&) = delete;

    std::unique_ptr<Scene> Next() {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return !ready_.empty(); });
        // Taking a scene makes room for another. Whoever wakes up needs the mutex first, so the
        // list is already shorter when it looks. All are notified, because the drawing thread and
        // the helpers wait on the same variable for different things.
        changed_.notify_all();
        return Take(ready_);
    }
    void Release(std::unique_ptr<Scene> scene) {
        {
            const std::scoped_lock lock(mutex_);
            drawn_.push_back(std::move(scene));
        }
        changed_.notify_all();
    }

private:
    using Scenes = std::deque<std::unique_ptr<Scene>>;

    static std::unique_ptr<Scene> Take(Scenes& scenes) {
        std::unique_ptr<Scene> first = std::move(scenes.front());
        scenes.pop_front();
        return first;
    }

    // Each turn releases one drawn scene, or makes a new one if none waits. Both happen without
    // the lock, so they can run at the same time as the drawing and the other helper.
    void Work(uint32_t seed) {
        // Not a strict limit: with two ready, both helpers may start on another before either adds
        // its own, which makes four.
        constexpr size_t kMostReady = 3;
        std::mt19937 random(seed);
        std::unique_lock lock(mutex_);
        for (;;) {
            changed_.wait(lock, [&] { return isDone_ || !drawn_.empty() || ready_.size() < kMostReady; });
            // Scenes still waiting to be released are worked off first, and no new one is started
            // once isDone_ is set.
            if (isDone_ && drawn_.empty()) return;
            std::unique_ptr<Scene> scene = drawn_.empty() ? nullptr : Take(drawn_);
            // A number is also used up by a turn that only releases, so scenes skip some. The test
            // therefore asks the scene for its colour and doesn't count.
            const uint32_t number = next_++;
            lock.unlock();
            // A drawn scene is released in any case, a new one in about one of four cases without
            // ever being drawn.
            const bool isReleased = scene || random() % 4 == 0;
            if (!scene) scene = std::make_unique<Scene>(device_, backBuffer_, number);
            if (isReleased) scene->Release(random);
            lock.lock();
            if (!isReleased) ready_.push_back(std::move(scene));
            changed_.notify_all();
        }
    }

    host::Device& device_;
    const D3D10DDI_HRESOURCE backBuffer_;
    std::mutex mutex_;
    std::condition_variable changed_;
    Scenes ready_, drawn_;
    uint32_t next_ = 0;
    bool isDone_ = false;
    std::array<std::thread, 2> threads_;
};

// ---------------------------------------------------------------------------------------------------------------------

UINT FramesOfEachKind() {
    // The default fills each column once. With 40, columns are used again from the 17th frame on,
    // and the texture is compared after 16 and 32 frames.
    const char* const wanted = std::getenv("FRAMES");
    return wanted ? std::atoi(wanted) : kColumns;
}

TEST(ReleasedObjects, LeaveWhatIsDrawnMeanwhileAsItIs) {
    using namespace adapter_info;
    const std::vector<AdapterKind> kinds = {
        {.name = "plain"},
        {.name = "edits tables, gathers constants", .features = {kHardwareBindingTables, kGatherPool}},
        {.name = "table pool", .features = {kBindingTablePoolRequired}},
        {.name = "compresses", .setting = "RenderCompression"},
        {.name = "has hierarchical depth", .setting = "HierarchicalDepth"},
        {.name = "little memory", .memory = 2 << 20},
        {.name = "queues calls", .features = {kThreadingLayer}},
        {.name = "records what is bound", .setting = "BindingRecorder"},
        {.name = "has a metrics library", .features = {kMetricsLayer}},
        {.name = "post-processes", .isPostProcessed = true},
        {.name = "post-processes, queues calls", .features = {kThreadingLayer}, .isPostProcessed = true},
    };
    const uint32_t seed = RandomSeed();
    for (const Family family : host::kFamilies) {
        for (const AdapterKind& kind : kinds) {
            SCOPED_TRACE(testing::Message() << host::NameOf(family) << ", " << kind.name);
            AdapterOfKind played(family, kind);
            host::Device device(played.adapter);
            host::SwapChain swapChain(device, kSide, kSide);
            const Shown shown(device);
            // Declared after the device, the swap chain and what is shown, so that it is destroyed
            // first and its threads have ended before those go.
            Helpers helpers(device, swapChain.BackBuffer(), seed);
            std::mt19937 random(seed);
            Pixels expected(kColumns * kWays);
            for (UINT frame = 0; frame < FramesOfEachKind() && !HasFailure(); ++frame) {
                std::unique_ptr<Scene> scene = helpers.Next();
                const UINT column = frame % kColumns;
                scene->Draw(shown, column);
                for (UINT way = 0; way < kWays; ++way) expected[way * kColumns + column] = scene->Texel();
                if (random() % 4 == 0) {
                    EXPECT_EQ(swapChain.Present(), S_OK);
                }
                scene->Unbind();
                helpers.Release(std::move(scene));
                if (column == kColumns - 1) {
                    EXPECT_EQ(ReadPicture(device, shown.texture, kShownKind), expected);
                }
            }
        }
    }
}

}  // namespace
