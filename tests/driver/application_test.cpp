// An application that does everything at random finds the same in its resources, whatever its adapter can do, however
// often its work is submitted, and whoever creates what it loads and releases that.
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/adapter_kinds.h"
#include "tests/driver/heap_failures.h"
#include "tests/driver/layers/recorded_state.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <condition_variable>
#include <memory>
#include <optional>
#include <random>
#include <string_view>
#include <thread>

namespace {

// Levels measure 40x24, 20x12 and 10x6. With two slices that makes six subresources, numbered
// slice * 3 + mip, so number 4 is level 1 of the second slice.
constexpr UINT kWidth = 40, kHeight = 24, kMips = 3, kSlices = 2;
constexpr host::Texture kPicture{
    .width = kWidth, .height = kHeight, .bind = kTarget | kSampled, .mips = kMips, .slices = kSlices};
constexpr host::Texture kManySamples{.width = kWidth, .height = kHeight, .bind = kTarget, .samples = 4};
constexpr host::Texture kDistances{
    .width = kWidth, .height = kHeight, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth};
constexpr UINT kSubresources = kMips * kSlices;
constexpr UINT kTile = 0x10000;

// They use the registers t0 and t2 and leave t1 out, which SetSource relies on. The last one moves
// its first lookup by four texels, 4 times the reciprocal size, and reads t2 only if its level 1
// has a width: an unbound t2 or a view of a single level gives 0 there.
constexpr std::array<std::string_view, 4> kPixelShaders = {
    R"(
        ps_5_0
        dcl_constantbuffer cb0[2], immediateIndexed
        dcl_sampler s0, mode_default
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        sample r0, v1.xyzx, t0, s0
        mul o0, r0, cb0[1]
        ret
    )",
    R"(
        ps_5_0
        dcl_sampler s1, mode_default
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_resource_texture2darray (float,float,float,float) t2
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        sample r0, v1.xyzx, t0, s1
        sample r1, v1.yxzx, t2, s1
        add o0, r0, r1
        ret
    )",
    R"(
        ps_5_0
        dcl_constantbuffer cb0[2], immediateIndexed
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        mul o0, v1, cb0[0]
        ret
    )",
    R"(
        ps_5_0
        dcl_sampler s0, mode_default
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_resource_texture2darray (float,float,float,float) t2
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        resinfo_rcpfloat r0.xyzw, l(0), t0
        mad r0, r0, l(4.0, 4.0, 0.0, 0.0), v1
        sample r0, r0.xyzx, t0, s0
        resinfo_uint r1.x, l(1), t2
        if_nz r1.x
        sample r1, v1.yxzx, t2, s0
        mul r0, r0, r1
        endif
        mov o0, r0
        ret
    )",
};

// The first darkens a picture on its way into another one, the second mirrors it.
constexpr std::array<std::string_view, 2> kComputeShaders = {
    R"(
        cs_5_0
        dcl_constantbuffer cb0[2], immediateIndexed
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_uav_typed_texture2darray (float,float,float,float) u0
        dcl_input vThreadID.xyz
        dcl_thread_group 8, 8, 1
        mov r0.xyz, vThreadID.xyzx
        mov r0.w, l(0)
        ld r1, r0.xyzw, t0
        mul r1, r1, cb0[0]
        store_uav_typed u0.xyzw, vThreadID.xyzz, r1
        ret
    )",
    R"(
        cs_5_0
        dcl_resource_texture2darray (float,float,float,float) t0
        dcl_uav_typed_texture2darray (float,float,float,float) u0
        dcl_input vThreadID.xyz
        dcl_thread_group 8, 8, 1
        resinfo_uint r0.xyzw, l(0), t0
        iadd r0.xy, r0.xyxx, -vThreadID.xyxx
        mov r0.z, vThreadID.z
        mov r0.w, l(0)
        ld r1, r0, t0
        store_uav_typed u0.xyzw, vThreadID.xyzz, r1
        ret
    )",
};

// --- what it loads ---------------------------------------------------------------------------------------------------

struct Loaded {
    D3D10DDI_HRESOURCE texture;
    D3D10DDI_HSHADERRESOURCEVIEW source;
    D3D10DDI_HSHADER shader;

    // Both places must be empty before Release, which may run on another thread while the
    // application goes on drawing.
    void Unbind(host::Device& device) const {
        device.Unbind(shader);
        device.Unbind(source);
    }
    // On any thread.
    void Release(host::Device& device) const {
        device.Release(shader);
        device.Release(source);
        device.Release(texture);
    }
};

// What is refused stays null.
Loaded LoadNth(host::Device& device, uint32_t number) {
    // The number alone decides the contents, so it does not matter which thread loads it, or
    // whether an attempt before it has failed.
    std::mt19937 random(number);
    std::array<Pixels, kSubresources> texels;
    std::array<D3D10_DDIARG_SUBRESOURCE_UP, kSubresources> contents;
    for (UINT i = 0; i < kSubresources; ++i) {
        // Each subresource gets one colour. All have room for a full level with rows of 160 bytes,
        // of which the smaller ones use a part.
        texels[i].assign(kWidth * kHeight, random());
        contents[i] = {texels[i].data(), kWidth * 4, 0};
    }
    // Makes 64 different shaders: number 65 has the text of number 1 again.
    const std::string color = std::to_string(number % 64) + ".0";
    Loaded loaded{.texture = device.Create(kPicture, contents), .shader = device.Create(ShaderFromText(R"(
                      ps_5_0
                      dcl_input_ps linear v1.xyzw
                      dcl_output o0.xyzw
                      div o0, v1, l()" + color + ", 2.0, 3.0, 4.0)\n ret\n"))};
    if (loaded.texture.pDrvPrivate) loaded.source = device.Create(host::ShaderResourceView{loaded.texture});
    return loaded;
}

// Loads one thing after the other, on two threads of its own or when it is asked. The threads often fail before. They
// release what is no longer wanted, too.
class Loader {
public:
    // Lane 0 makes the even numbers and lane 1 the odd ones. Without threads the lanes stay empty,
    // and the other methods tell this by joinable().
    Loader(host::Device& device, bool hasThreads) : device_(device) {
        if (!hasThreads) return;
        for (uint32_t i = 0; i < lanes_.size(); ++i) lanes_[i].thread = std::thread([this, i] { Work(i); });
    }
    ~Loader() {
        {
            // Set under the mutex, since a thread that has just checked it but does not wait yet
            // would otherwise miss the wake-up.
            const std::scoped_lock lock(mutex_);
            isDone_ = true;
        }
        changed_.notify_all();
        for (Lane& lane : lanes_)
            if (lane.thread.joinable()) lane.thread.join();
    }
    Loader(const Loader&) = delete;

    // Hands out the numbers in order, 0, 1, 2, each from its own lane, so the application gets the
    // same things as without threads, however fast the threads are. Emptying ready lets the lane
    // publish its next one.
    Loaded Next() {
        const uint32_t number = next_++;
        Lane& lane = lanes_[number % lanes_.size()];
        if (!lane.thread.joinable()) return LoadNth(device_, number);
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return lane.ready.has_value(); });
        const auto [loaded, failed] = *std::exchange(lane.ready, {});
        // Release locks the same mutex, which must not be locked twice by one thread.
        lock.unlock();
        changed_.notify_all();
        Release(failed);
        return loaded;
    }

    // With threads it only queues the objects, and whichever lane gets to them first releases
    // them; without, it releases them at once.
    void Release(const Loaded& loaded) {
        if (!lanes_[0].thread.joinable()) return loaded.Release(device_);
        {
            const std::scoped_lock lock(mutex_);
            unwanted_.push_back(loaded);
        }
        changed_.notify_all();
    }

private:
    struct Lane {
        std::thread thread;
        std::optional<std::pair<Loaded, Loaded>> ready;  // with what was made until something failed
    };

    // Steps by the number of lanes, so number % 2 stays equal to first. What it makes waits until
    // Next has taken the one before, so a lane runs one thing ahead of ready and no further.
    void Work(uint32_t first) {
        constexpr uint32_t kMostAllocations = 60;
        for (uint32_t number = first;; number += lanes_.size()) {
            Loaded failed;
            {
                // Runs from 1 to 60: number 10 gives 1 + 70 % 60 = 11. As 7 and 60 share no
                // factor, 60 numbers in a row reach each value once.
                const ThreadsAllocationFails failure(1 + number * 7 % kMostAllocations);
                failed = LoadNth(device_, number);
            }
            // The same number again, now without failures. The object above may be incomplete and
            // is only good for releasing.
            const Loaded loaded = LoadNth(device_, number);
            std::unique_lock lock(mutex_);
            // Checked again after each round, because ReleaseUnwanted gives up the lock for a
            // while. Only this thread fills the lane's slot, so once empty it stays so until the
            // thread stores into it below.
            while (!isDone_ && lanes_[first].ready) {
                ReleaseUnwanted(lock);
                changed_.wait(lock, [&] { return isDone_ || !lanes_[first].ready || !unwanted_.empty(); });
            }
            // Comes before the check for the end, so what was queued last is released before the
            // thread leaves.
            ReleaseUnwanted(lock);
            if (isDone_) return;
            lanes_[first].ready = {loaded, failed};
            changed_.notify_all();
        }
    }

    // Expects the lock held and returns with it held, but drops it while the driver works, so that
    // Next and Release need not wait. The swap gives each queued object to one thread alone.
    void ReleaseUnwanted(std::unique_lock<std::mutex>& lock) {
        const std::vector<Loaded> unwanted = std::exchange(unwanted_, {});
        lock.unlock();
        for (const Loaded& loaded : unwanted) loaded.Release(device_);
        lock.lock();
    }

    host::Device& device_;
    uint32_t next_ = 0;
    std::mutex mutex_;
    std::condition_variable changed_;
    bool isDone_ = false;
    std::vector<Loaded> unwanted_;
    std::array<Lane, 2> lanes_;
};

// --- what it does ----------------------------------------------------------------------------------------------------

struct Finding {
    int step;
    std::string_view what;
    size_t contents;

    friend bool operator==(const Finding&, const Finding&) = default;
    friend void PrintTo(const Finding& finding, std::ostream* out) {
        *out << "step " << finding.step << ", " << finding.what << ": " << std::hex << finding.contents << std::dec;
    }
};

class Application {
public:
    // Choices are drawn from random_, so equal seeds make equal calls on each adapter. Pictures 1,
    // 3 and 5 can be written by compute shaders, and number 4 is tiled.
    Application(host::Device& owner, uint32_t seed, bool loadsOnThreads)
        : device_(owner), random_(seed), loader_(owner, loadsOnThreads) {
        for (uint32_t i = 0; i < pictures_.size(); ++i) pictures_[i] = NewPicture(i % 2 != 0, i == kTiled);
        const std::array black = {0.0f, 0.0f, 0.0f, 0.0f};
        // What is read later needs defined contents from the start, or the findings would differ
        // by chance.
        device_.ClearRenderTargetView(samplesView_, black.data());
        device_.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, 0);
        for (const std::string_view text : kPixelShaders) pixelShaders_.push_back(device_.Create(ShaderFromText(text)));
        device_.VsSetShader(device_.Create(ShaderFromText(kPassExtra)));
        device_.PsSetShader(pixelShaders_[0]);
        for (const std::string_view text : kComputeShaders)
            computeShaders_.push_back(device_.Create(ShaderFromText(text)));
        device_.IaSetInputLayout(device_.Create({{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 0},
                                                 {.AlignedByteOffset = offsetof(Vertex, extra),
                                                  .Format = DXGI_FORMAT_R32G32B32A32_FLOAT,
                                                  .InputRegister = 1}}));
        device_.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        const UINT stride = sizeof(Vertex), offset = 0;
        device_.IaSetVertexBuffers(0, 1, &vertices_, &stride, &offset);
        for (const auto& constants : {dynamicConstants_, updatedConstants_}) WriteConstants(constants);
        device_.PsSetConstantBuffers(0, 1, &dynamicConstants_, nullptr, nullptr);
        device_.CsSetConstantBuffers(0, 1, &updatedConstants_, nullptr, nullptr);
        const D3D10DDI_HSAMPLER samplers[] = {device_.Create(host::kDefaultSampler),
                                              device_.Create(host::kDefaultSampler)};
        device_.PsSetSamplers(0, 2, samplers);
        SetTarget();
    }

    // Picks each step by its weight: they add up to 138, so Draw with 30 comes in about 22 of 100
    // steps. At the end it notes all pictures and the depth. The findings are moved out, so it is
    // good for one run.
    std::vector<Finding> Run(int steps, bool submitsAlways) {
        struct Row {
            uint32_t weight;
            void (Application::*step)();
        };
        static constexpr Row kSteps[] = {
            {30, &Application::Draw},       {10, &Application::Dispatch},   {6, &Application::SetTarget},
            {10, &Application::SetSource},  {6, &Application::SetShader},   {8, &Application::SetConstants},
            {4, &Application::SetBlending}, {3, &Application::SetScissors}, {4, &Application::SetDepthTests},
            {8, &Application::Clear},       {4, &Application::ClearDepth},  {4, &Application::Resolve},
            {8, &Application::CopyRegion},  {4, &Application::Copy},        {5, &Application::Update},
            {3, &Application::MakeMips},    {2, &Application::Replace},     {3, &Application::Read},
            {3, &Application::Count},       {2, &Application::Predicate},   {2, &Application::Flush},
            {3, &Application::Show},        {2, &Application::Lend},        {4, &Application::Load},
        };
        std::vector<uint32_t> weights;
        for (const Row& row : kSteps) weights.push_back(row.weight);
        std::discrete_distribution<size_t> choose(weights.begin(), weights.end());
        for (step_ = 0; step_ < steps; ++step_) {
            (this->*kSteps[choose(random_)].step)();
            if (submitsAlways) device_.Flush(0, 0);
        }
        // A predicate that is still set could skip the copies that Note reads from.
        device_.SetPredication({}, FALSE);
        for (const Picture& picture : pictures_) Note("picture", picture.texture, kPicture);
        Note("depth", depth_, kDistances);
        return std::move(findings_);
    }

private:
    struct Picture {
        D3D10DDI_HRESOURCE texture;
        D3D10DDI_HSHADERRESOURCEVIEW source, level;  // all of it, and a single level
        std::array<D3D10DDI_HRENDERTARGETVIEW, kSubresources> targets;
        D3D11DDI_HUNORDEREDACCESSVIEW access;  // of every second one
    };

    uint32_t Below(uint32_t end) { return random_() % end; }
    bool Chance(uint32_t oneIn) { return Below(oneIn) == 0; }
    // Sixteenths from 0 to 1, both included, which a float holds exactly.
    float Fraction() { return static_cast<float>(Below(17)) / 16; }

    // Clears each subresource through its own target, so nothing starts out undefined. Replace
    // calls it again in the middle of a run, so it must draw on random_ in the same way on each
    // adapter.
    Picture NewPicture(bool isAccessible, bool isTiled) {
        host::Texture kind = kPicture;
        if (isAccessible) kind.bind |= kAccessed;
        if (isTiled) kind.misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILED;
        Picture picture{.texture = device_.Create(kind)};
        const UINT firstTile = 0;
        // One region without coordinates or size means the whole resource, and it is mapped to the
        // pool from tile 0 on. That must happen before the clears below, which would otherwise
        // have no memory to write to.
        if (isTiled)
            device_.UpdateTileMappings(picture.texture, 1, nullptr, nullptr, pool_, 1, nullptr, &firstTile, nullptr, 0);
        picture.source = device_.Create(host::ShaderResourceView{picture.texture});
        picture.level = device_.Create(host::ShaderResourceView{.resource = picture.texture, .mip = 1, .mips = 1});
        for (UINT i = 0; i < kSubresources; ++i) {
            picture.targets[i] = device_.Create(
                host::RenderTargetView{.resource = picture.texture, .mip = i % kMips, .first = i / kMips, .count = 1});
            const std::array color = {Fraction(), Fraction(), Fraction(), Fraction()};
            device_.ClearRenderTargetView(picture.targets[i], color.data());
        }
        if (isAccessible) picture.access = device_.Create(host::UnorderedAccessView{.resource = picture.texture});
        return picture;
    }

    // One that nothing reads or writes; others may come in the place of what is bound.
    Picture& Free() {
        // At most three of the six pictures are bound, so this ends.
        for (;;) {
            const uint32_t chosen = Below(pictures_.size());
            if (chosen != target_ && chosen != sources_[0] && chosen != sources_[1]) return pictures_[chosen];
        }
    }
    uint32_t IndexOf(const Picture& picture) const { return static_cast<uint32_t>(&picture - pictures_.data()); }

    void SetTarget() {
        UINT mip = 0;
        // In one of four cases it draws into the four-sample target, which has no depth beside it
        // because the sample counts differ.
        if (Chance(4)) {
            target_ = kNone;
            device_.SetRenderTargets(&samplesView_, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        } else {
            const Picture& picture = Free();
            target_ = IndexOf(picture);
            // Gives level 0 in two of three cases, 1/2 + 1/2 * 1/3. The depth view fits that level
            // only, so the smaller ones go without.
            mip = Below(2) * Below(kMips);
            device_.SetRenderTargets(&picture.targets[mip + Below(kSlices) * kMips], 1, 7,
                                     mip ? D3D10DDI_HDEPTHSTENCILVIEW{} : depthView_, nullptr, nullptr, 0, 0, 0, 0);
        }
        const D3D10_DDI_VIEWPORT viewport{0, 0, static_cast<float>(kWidth >> mip), static_cast<float>(kHeight >> mip),
                                          0, 1};
        device_.SetViewports(1, 0, &viewport);
    }
    void SetSource() {
        const Picture& picture = Free();
        const uint32_t place = Below(2);
        // Lets Free pass over this picture until something else takes the place. Places 0 and 1
        // stand for t0 and t2.
        sources_[place] = IndexOf(picture);
        device_.PsSetShaderResources(2 * place, 1, Chance(4) ? &picture.level : &picture.source);
    }
    void SetShader() { device_.PsSetShader(pixelShaders_[Below(pixelShaders_.size())]); }

    void WriteConstants(D3D10DDI_HRESOURCE constants) {
        // Eight floats fill the 32 bytes, cb0[0] and cb0[1]. The dynamic buffer is mapped with
        // discard and the other updated, so both ways are used while either may be bound.
        std::array<float, 8> values;
        for (float& value : values) value = Fraction();
        if (constants.pDrvPrivate == updatedConstants_.pDrvPrivate) {
            device_.Update(constants, values.data());
        } else {
            const auto mapped = device_.Map(constants, D3D10_DDI_MAP_WRITE_DISCARD);
            std::memcpy(mapped.pData, values.data(), sizeof values);
            device_.Unmap(constants);
        }
    }
    void SetConstants() {
        const auto constants = Chance(2) ? dynamicConstants_ : updatedConstants_;
        WriteConstants(constants);
        if (Chance(2)) device_.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
        if (Chance(4)) device_.CsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
    }
    void SetBlending() {
        D3D11_1_DDI_BLEND_DESC blend = host::kDefaultBlend;
        blend.RenderTarget[0].BlendEnable = Chance(2);
        blend.RenderTarget[0].DestBlend = D3D10_DDI_BLEND_ONE;
        blend.RenderTarget[0].RenderTargetWriteMask = static_cast<UINT8>(1 + Below(15));
        const std::array<float, 4> factor{};
        device_.SetBlendState(device_.Create(blend), factor.data(), 0xFFFFFFFF);
    }
    void SetDepthTests() {
        D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
        tests.DepthEnable = !Chance(4);
        // Front faces that pass raise the stencil; back faces pass only where it equals the
        // reference, 0 to 2, so drawings depend on earlier ones.
        tests.StencilEnable = tests.FrontEnable = tests.BackEnable = Chance(2);
        tests.FrontFace.StencilPassOp = D3D10_DDI_STENCIL_OP_INCR;
        tests.BackFace.StencilFunc = D3D10_DDI_COMPARISON_EQUAL;
        device_.SetDepthStencilState(device_.Create(tests), Below(3));
    }
    void SetScissors() {
        D3DWDDM2_0DDI_RASTERIZER_DESC rasterizer = host::kDefaultRasterizer;
        rasterizer.ScissorEnable = Chance(2);
        device_.SetRasterizerState(device_.Create(rasterizer));
        const D3D10_DDI_RECT rectangle = SomeRectangle(0);
        device_.SetScissorRects(1, 0, &rectangle);
    }

    void Draw() {
        constexpr UINT kDraws = 8;
        // The buffer has room for 24 vertices. Each draw writes its three behind those of the last
        // one without overwriting, and after eight draws it starts over with a discard, so the GPU
        // may still read the earlier ones.
        if (firstVertex_ == kDraws * 3) firstVertex_ = 0;
        const auto mapped =
            device_.Map(vertices_, firstVertex_ ? D3D10_DDI_MAP_WRITE_NOOVERWRITE : D3D10_DDI_MAP_WRITE_DISCARD);
        auto* const vertices = static_cast<Vertex*>(mapped.pData) + firstVertex_;
        for (int i = 0; i < 3; ++i) {
            // From -2 to 2 in sixteenths, so triangles also reach beyond the picture's edges. The
            // third extra value is 0 or 1 and picks the slice.
            const float x = (static_cast<float>(Below(65)) - 32) / 16, y = (static_cast<float>(Below(65)) - 32) / 16;
            vertices[i] = {x, y, Fraction(), 1, {Fraction(), Fraction(), static_cast<float>(Chance(2)), Fraction()}};
        }
        device_.Unmap(vertices_);
        device_.Draw(3, firstVertex_);
        firstVertex_ += 3;
    }

    void Dispatch() {
        const Picture& to = Free();
        if (!to.access.pDrvPrivate) return;
        // Starts as the destination itself so that the loop runs. The source must not be what the
        // shader writes, nor the bound target.
        const Picture* from = &to;
        while (from == &to || IndexOf(*from) == target_) from = &pictures_[Below(pictures_.size())];
        if (Chance(2)) device_.CsSetShader(computeShaders_[Below(computeShaders_.size())]);
        device_.CsSetShaderResources(0, 1, Chance(4) ? &from->level : &from->source);
        device_.CsSetUnorderedAccessViews(0, 1, &to.access, nullptr);
        // At most 5 x 3 x 2 groups of 8 x 8 x 1 threads, which is 40 x 24 x 2, the whole picture.
        device_.Dispatch(1 + Below(5), 1 + Below(3), 1 + Below(2));
        // Free knows nothing of compute bindings, so they are taken back at once; otherwise a
        // later step could draw into or replace what is still bound.
        const D3D11DDI_HUNORDEREDACCESSVIEW none{};
        const D3D10DDI_HSHADERRESOURCEVIEW nothing{};
        device_.CsSetUnorderedAccessViews(0, 1, &none, nullptr);
        device_.CsSetShaderResources(0, 1, &nothing);
    }

    // Is never empty and stays inside the level: with a width of 40 and left at 39, right can only
    // be 40.
    D3D10_DDI_RECT SomeRectangle(UINT mip) {
        const INT width = kWidth >> mip, height = kHeight >> mip;
        const INT left = static_cast<INT>(Below(width)), top = static_cast<INT>(Below(height));
        return {left, top, left + 1 + static_cast<INT>(Below(width - left)),
                top + 1 + static_cast<INT>(Below(height - top))};
    }
    void Clear() {
        const std::array color = {Fraction(), Fraction(), Fraction(), Fraction()};
        const Picture& picture = pictures_[Below(pictures_.size())];
        const UINT subresource = Below(kSubresources);
        const D3D10DDI_HRENDERTARGETVIEW view = picture.targets[subresource];
        const D3D10_DDI_RECT rectangle = SomeRectangle(subresource % kMips);
        if (Chance(3))
            device_.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, color.data(), &rectangle, 1);
        else if (picture.access.pDrvPrivate && Chance(2))
            device_.ClearUnorderedAccessViewFloat(picture.access, color.data());
        else
            device_.ClearRenderTargetView(view, color.data());
    }
    void ClearDepth() {
        device_.ClearDepthStencilView(depthView_, 1 + Below(3), Fraction(), static_cast<UINT8>(Below(4)));
    }
    void Resolve() {
        // The four-sample texture has the size of level 0, so only the first level of either slice
        // can take it.
        device_.ResourceResolveSubresource(pictures_[Below(pictures_.size())].texture, Below(kSlices) * kMips, samples_,
                                           0, DXGI_FORMAT_R8G8B8A8_UNORM);
    }
    void CopyRegion() {
        const Picture &from = pictures_[Below(pictures_.size())], &to = pictures_[Below(pictures_.size())];
        if (&from == &to) return;
        const UINT source = Below(kSubresources), mip = source % kMips;
        const auto [left, top, right, bottom] = SomeRectangle(mip);
        const D3D10_DDI_BOX box{left, top, 0, right, bottom, 1};
        // Leaves room for the box: one as wide as the level can only go to x = 0, since Below(1)
        // is 0.
        const UINT x = Below((kWidth >> mip) - (right - left) + 1), y = Below((kHeight >> mip) - (bottom - top) + 1);
        device_.ResourceCopyRegion(to.texture, mip + Below(kSlices) * kMips, x, y, 0, from.texture, source, &box, 0);
    }
    void Copy() {
        const Picture &from = pictures_[Below(pictures_.size())], &to = pictures_[Below(pictures_.size())];
        if (&from != &to) device_.ResourceCopy(to.texture, from.texture);
    }
    void Update() {
        const UINT subresource = Below(kSubresources);
        const auto [left, top, right, bottom] = SomeRectangle(subresource % kMips);
        const D3D10_DDI_BOX box{left, top, 0, right, bottom, 1};
        // Large enough for each box at a pitch of 160 bytes. Filling all of it takes the same 960
        // numbers from random_ whatever the box is.
        Pixels texels(kWidth * kHeight);
        for (uint32_t& texel : texels) texel = random_();
        device_.Update(pictures_[Below(pictures_.size())].texture, texels.data(), kWidth * 4, 0, subresource, &box);
    }
    void MakeMips() { device_.GenMips(pictures_[Below(pictures_.size())].source); }

    void Replace() {
        Picture& picture = Free();
        // The views go before their texture. Free has chosen a picture that is not bound, and the
        // new one keeps its kind, so that odd ones stay accessible and the tiled one tiled.
        device_.Destroy(picture.source);
        device_.Destroy(picture.level);
        for (const auto view : picture.targets) device_.Destroy(view);
        const bool isAccessible = picture.access.pDrvPrivate != nullptr;
        if (isAccessible) device_.Destroy(picture.access);
        device_.Destroy(picture.texture);
        picture = NewPicture(isAccessible, IndexOf(picture) == kTiled);
    }

    void Load() {
        const Loaded loaded = loader_.Next();
        device_.ResourceCopy(pictures_[Below(pictures_.size())].texture, loaded.texture);
        device_.PsSetShaderResources(0, 1, &loaded.source);
        // The place t0 now holds the loaded texture and not a picture, so Free may choose the old
        // one again.
        sources_[0] = kNone;
        Draw();
        device_.PsSetShader(loaded.shader);
        Draw();
        SetShader();
        loaded.Unbind(device_);
        // The choice is made without threads as well, so that random_ stays in step between the
        // runs.
        Chance(2) ? loader_.Release(loaded) : loaded.Release(device_);
    }

    void Note(std::string_view what, D3D10DDI_HRESOURCE texture, host::Texture kind) {
        // The contents are read through a staging copy of the same shape, since the texture itself
        // is not made for mapping.
        kind.bind = 0;
        kind.usage = kStaging;
        const D3D10DDI_HRESOURCE copy = device_.Create(kind);
        device_.ResourceCopy(copy, texture);
        for (UINT i = 0; i < kind.mips * kind.slices; ++i) {
            // The shift comes after the remainder: for number 4 the level is 1, with 12 rows of 80
            // bytes, at 4 bytes a texel.
            const Rows rows{(kWidth >> i % kMips) * 4, kHeight >> i % kMips};
            const ByteVector bytes = ReadMapped(device_, copy, rows, i);
            Note(what, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
        }
        device_.Destroy(copy);
    }
    void Note(std::string_view what, std::string_view contents) {
        // Hashes are equal for equal bytes within one process, which is enough as all runs are
        // compared here.
        findings_.push_back({step_, what, std::hash<std::string_view>()(contents)});
    }
    void Read() {
        // A predicate could skip the copy that Note makes. It stays off afterwards, until
        // Predicate sets one again.
        device_.SetPredication({}, FALSE);
        if (Chance(4)) return Note("depth", depth_, kDistances);
        Note("picture", pictures_[Below(pictures_.size())].texture, kPicture);
    }

    // Samples, or the statistics that are the same everywhere: vertices, primitives, and threads.
    void Count() {
        const bool countsAll = Chance(2);
        const D3D10DDI_HQUERY query = device_.Create(
            D3D10DDIARG_CREATEQUERY{countsAll ? D3D11DDI_QUERY_PIPELINESTATS : D3D10DDI_QUERY_OCCLUSION});
        device_.QueryBegin(query);
        WorkForQuery(1 + Below(5));
        device_.QueryEnd(query);
        // The numbers are read once, without a loop that waits, so the work must be submitted and
        // finished first.
        device_.Flush(0, 0);
        device_.Finish();
        // An occlusion query fills only the first value, so the others must start as 0 to be the
        // same each time.
        std::array<uint64_t, 11> counts{};
        device_.QueryGetData(query, counts.data(), sizeof counts, 0);
        for (const size_t i : {0, 1, 2, 10}) findings_.push_back({step_, "count", static_cast<size_t>(counts[i])});
        device_.Destroy(query);
    }
    // The query is kept, since the calls after this one still depend on its result. With Below(3)
    // it may have seen no work at all, and then its result is false.
    void Predicate() {
        if (Chance(2)) return device_.SetPredication({}, FALSE);
        const D3D10DDI_HQUERY query = device_.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSIONPREDICATE});
        device_.QueryBegin(query);
        WorkForQuery(Below(3));
        device_.QueryEnd(query);
        device_.SetPredication(query, Chance(2));
    }
    // Shows in a third of the cases, dispatches in a sixth and draws in half. Show presents in the
    // middle of the query, so a query may span several submissions.
    void WorkForQuery(uint32_t calls) {
        for (uint32_t i = 0; i < calls; ++i) Chance(3) ? Show() : Chance(4) ? Dispatch() : Draw();
    }
    void Flush() { device_.Flush(0, 0); }

    // A picture comes to the display by way of the back buffer.
    void Show() {
        device_.dxgi.Blt({.hDstResource = buffers_[0],
                          .DstRight = kWidth,
                          .DstBottom = kHeight,
                          .hSrcResource = pictures_[Below(pictures_.size())].texture,
                          .Rotate = DXGI_DDI_MODE_ROTATION_IDENTITY});
        const UINT flags = Chance(3) ? 0 : kPresentFlip;
        device_.dxgi.Present({.hSurfaceToPresent = buffers_[0], .Flags = flags});
        device_.kernel.RunGpu();
        for (const host::Present& present : device_.kernel.TakePresents()) {
            const std::vector<char> texels = device_.Contents<char>(present);
            Note("shown", std::string_view(texels.data(), texels.size()));
        }
        // After a flip the buffers change places, so the next Blt goes into the other one.
        if (flags & kPresentFlip) device_.Rotate(buffers_);
        if (Chance(2)) return;
        device_.SetPredication({}, FALSE);
        // These findings count for post-processed adapters too, so the effects must leave the
        // application's own buffers alone.
        Note("buffer", buffers_[Below(buffers_.size())], kBuffer);
    }
    void Lend() {
        const uint32_t chosen = Below(pictures_.size());
        if (chosen == kTiled) return;
        // Nothing else is done with the picture before it is reclaimed, at most a flush, and its
        // contents must survive for the findings to agree.
        device_.dxgi.OfferResources1({.phResources = &pictures_[chosen].texture, .Resources = 1, .Priority = 1});
        if (Chance(2)) device_.Flush(0, 0);
        device_.dxgi.ReclaimResources({.phResources = &pictures_[chosen].texture, .Resources = 1});
    }

    // Comes first because the initialisers below create their resources with it. The device
    // belongs to the caller and must outlive this object and the loader's threads.
    host::Device& device_;
    std::mt19937 random_;
    Loader loader_;
    int step_ = 0;
    std::vector<Finding> findings_;

    const D3D10DDI_HRESOURCE pool_ =
        device_.Create(host::Buffer{.size = 200 * kTile, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL});
    std::array<Picture, 6> pictures_;
    // kNone is larger than each index, so it equals none when Free compares.
    static constexpr uint32_t kTiled = 4, kNone = 99;  // of the pictures
    uint32_t target_ = kNone;
    std::array<uint32_t, 2> sources_ = {kNone, kNone};
    const D3D10DDI_HRESOURCE samples_ = device_.Create(kManySamples);
    const D3D10DDI_HRENDERTARGETVIEW samplesView_ = device_.Create(host::RenderTargetView{samples_});
    const D3D10DDI_HRESOURCE depth_ = device_.Create(kDistances);
    const D3D10DDI_HDEPTHSTENCILVIEW depthView_ = device_.Create(host::DepthStencilView{depth_});
    static constexpr host::Texture kBuffer{
        .width = kWidth, .height = kHeight, .bind = kTarget | kShown, .primary = DXGI_DDI_PRIMARY_DESC{}};
    const std::array<D3D10DDI_HRESOURCE, 2> buffers_ = {device_.Create(kBuffer), device_.Create(kBuffer)};
    std::vector<D3D10DDI_HSHADER> pixelShaders_, computeShaders_;
    UINT firstVertex_ = 0;
    const D3D10DDI_HRESOURCE vertices_ =
        device_.Create(host::Buffer{.size = 24 * sizeof(Vertex), .bind = kVertices, .usage = kDynamic});
    const D3D10DDI_HRESOURCE dynamicConstants_ =
        device_.Create(host::Buffer{.size = 32, .bind = kConstants, .usage = kDynamic});
    const D3D10DDI_HRESOURCE updatedConstants_ = device_.Create(host::Buffer{.size = 32, .bind = kConstants});
};

struct Kind {
    AdapterKind of;
    bool submitsAlways = false;
    bool isRecorded = false;
    bool loadsOnThreads = false;
};

// What is shown differs then.
std::vector<Finding> InTextures(std::vector<Finding> findings) {
    std::erase_if(findings, [](const Finding& finding) { return finding.what == "shown"; });
    return findings;
}

TEST(Applications, FindTheSameOnEveryAdapter) {
    using namespace adapter_info;
    // The plain adapter must come first, because the first run sets what the others are compared
    // with.
    const std::vector<Kind> kinds = {
        {.of = {.name = "plain"}},
        {.of = {.name = "submits after each call"}, .submitsAlways = true},
        {.of = {.name = "edits tables", .features = {kHardwareBindingTables}}},
        {.of = {.name = "edits tables, gathers constants", .features = {kHardwareBindingTables, kGatherPool}}},
        {.of = {.name = "table pool", .features = {kBindingTablePoolRequired}}},
        {.of = {.name = "compresses", .setting = "RenderCompression"}},
        {.of = {.name = "has hierarchical depth", .setting = "HierarchicalDepth"}},
        {.of = {.name = "little memory", .memory = 2 << 20}},
        {.of = {.name = "queues calls", .features = {kThreadingLayer}}},
        {.of = {.name = "records what is bound", .setting = "BindingRecorder"}, .isRecorded = true},
        {.of = {.name = "loads on other threads"}, .loadsOnThreads = true},
        {.of = {.name = "loads on other threads, queues calls", .features = {kThreadingLayer}}, .loadsOnThreads = true},
        {.of = {.name = "post-processes", .isPostProcessed = true}},
        {.of = {.name = "post-processes, queues calls", .features = {kThreadingLayer}, .isPostProcessed = true}},
        {.of = {.name = "post-processes and compresses in little memory",
                .setting = "RenderCompression",
                .memory = 2 << 20,
                .isPostProcessed = true}},
    };
    const uint32_t seed = RandomSeed();
    std::vector<Finding> expected;
    for (const Family family : host::kFamilies) {
        for (const Kind& kind : kinds) {
            SCOPED_TRACE(testing::Message() << host::NameOf(family) << ", " << kind.of.name);
            AdapterOfKind played(family, kind.of);
            host::Device device(played.adapter);
            // The application is a temporary, so its loader's threads have joined before the
            // errors are taken below.
            const std::vector<Finding> findings =
                Application(device, seed, kind.loadsOnThreads).Run(300, kind.submitsAlways);
            if (kind.loadsOnThreads) {
                // The failures forced in Work may be reported as this one; a different error fails
                // the test.
                EXPECT_THAT(device.TakeErrors(), testing::Each(E_OUTOFMEMORY));
            }
            if (kind.isRecorded) ExpectRecorded(device);
            if (expected.empty()) expected = findings;
            // Leaves out what is shown on both sides, so that the remaining findings line up.
            const std::vector<Finding> ours = kind.of.isPostProcessed ? InTextures(findings) : findings;
            const std::vector<Finding> theirs = kind.of.isPostProcessed ? InTextures(expected) : expected;
            const auto [one, other] = std::ranges::mismatch(theirs, ours);
            // Tells only the first difference, as later ones may just follow from it.
            if (one != theirs.end()) {
                ADD_FAILURE() << testing::PrintToString(*one) << " is " << testing::PrintToString(*other);
            }
        }
    }
}

}  // namespace
