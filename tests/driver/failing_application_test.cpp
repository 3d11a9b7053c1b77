// An application whose memory runs out again and again, that of the GPU or that of the process. What it heard nothing
// about was done. After a failure that it heard of, everything holds what it may have held since the last submission.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/adapter_kinds.h"
#include "tests/driver/heap_failures.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <optional>
#include <random>
#include <set>

namespace {

// Plays an application that takes random steps while submissions, kernel calls or driver
// allocations fail, and compares its surfaces with a model kept beside them. The model splits each
// slice into a left and a right half and notes for each the value it should have and all those it
// may have. A step calls the device and then tells the model, whether or not the work will
// survive. Once an error is reported, the model is uncertain until every surface has been read
// back and settled on what was found. Failures are cancelled before such a read, because it must
// succeed.
constexpr UINT kWidth = 16, kHeight = 8, kSlices = 2;
constexpr host::Texture kPicture{
    .width = kWidth, .height = kHeight, .bind = kTarget | kSampled | kAccessed, .slices = kSlices};
// A texel is one 32-bit float, so Read can fetch it like a colour, and the model keeps the bits of
// the distance.
constexpr host::Texture kDistances{.width = kWidth, .height = kHeight, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth};

// Has the size and the slices of kPicture, because CopyWhole copies whole resources between the
// two in both directions.
constexpr host::Texture kStaged{
    .width = kWidth, .height = kHeight, .bind = kSampled, .usage = kStaging, .slices = kSlices};

constexpr D3D10DDIARG_INPUT_ELEMENT_DESC kPosition{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 0};

// Depth comes from cb0[1].x, the fifth float of the constants that Draw writes, so the same
// vertices can be drawn at any distance. The four floats before it are the colour.
constexpr std::string_view kPlaced = R"(
    vs_5_0
    dcl_constantbuffer cb0[2], immediateIndexed
    dcl_input v0.xyzw
    dcl_output_siv o0.xyzw, position
    mov o0.xyw, v0.xyxw
    mov o0.z, cb0[1].x
    ret
)";
// Reads and writes layer 0 of what is bound, at the coordinates of the thread. The views bound by
// Dispatch hold one slice each, so layer 0 is the slice that was chosen there.
constexpr std::string_view kCopyTexels = R"(
    cs_5_0
    dcl_resource_texture2darray (float,float,float,float) t0
    dcl_uav_typed_texture2darray (float,float,float,float) u0
    dcl_input vThreadID.xyz
    dcl_thread_group 8, 8, 1
    mov r0.xy, vThreadID.xyxx
    mov r0.zw, l(0)
    ld r1, r0, t0
    store_uav_typed u0.xyzw, r0.xyzz, r1
    ret
)";

// All texels of a half have the same value.
struct Half {
    // What the half holds if no work was lost.
    uint32_t now = 0;
    // Starts with 0, the value to which the constructor clears the pictures and the depth.
    std::set<uint32_t> since = {0};  // the last submission, if any of its work was lost

    // Adds the value and keeps the older ones, since the write may still be lost. After 0, then 5,
    // then 9, the half should hold 9, but following a failure 0 and 5 are possible too.
    void Take(uint32_t value) {
        now = value;
        since.insert(value);
    }
    // A copy may find any value that its source may have held, so all of them become possible
    // here, beside the half's own older ones. The other half must not be this one, since a
    // std::set can't insert a range of itself.
    void Take(const Half& other) {
        now = other.now;
        since.insert(other.since.begin(), other.since.end());
    }
    // For a value that is certain: it was read back, written by the CPU itself or submitted
    // without an error. All older values are ruled out.
    void Settle(uint32_t value) {
        now = value;
        since = {value};
    }
};
using Halves = std::array<Half, 2>;

// A texture with its description, from which Read makes a matching copy, and its model. The depth
// texture uses only the first entry of slices, so loops that compare go up to kind.slices.
struct Surface {
    D3D10DDI_HRESOURCE texture;
    host::Texture kind;
    std::array<Halves, kSlices> slices;
};

// A surface that can be drawn to, sampled and written by compute shaders, with views of each slice
// alone and of all slices together.
struct Picture : Surface {
    std::array<D3D10DDI_HSHADERRESOURCEVIEW, kSlices> sources;
    std::array<D3D10DDI_HRENDERTARGETVIEW, kSlices> targets;
    std::array<D3D11DDI_HUNORDEREDACCESSVIEW, kSlices> accesses;
    D3D10DDI_HRENDERTARGETVIEW wholeTarget;
    D3D11DDI_HUNORDEREDACCESSVIEW wholeAccess;
};

class FailingApplication {
public:
    FailingApplication(host::Adapter& adapter, uint32_t seed)
        : kernel_(adapter.kernel), device_(adapter), random_(seed) {
        for (Picture& picture : pictures_) {
            picture.texture = device_.Create(kPicture);
            picture.kind = kPicture;
            for (UINT i = 0; i < kSlices; ++i) {
                picture.sources[i] =
                    device_.Create(host::ShaderResourceView{.resource = picture.texture, .first = i, .count = 1});
                picture.targets[i] =
                    device_.Create(host::RenderTargetView{.resource = picture.texture, .first = i, .count = 1});
                picture.accesses[i] =
                    device_.Create(host::UnorderedAccessView{.resource = picture.texture, .first = i, .count = 1});
                // Brings the picture to 0 in every slice, the value with which each Half begins.
                device_.ClearRenderTargetView(picture.targets[i], std::array<float, 4>{}.data());
            }
            picture.wholeTarget = device_.Create(host::RenderTargetView{picture.texture});
            picture.wholeAccess = device_.Create(host::UnorderedAccessView{.resource = picture.texture});
        }
        staged_ = {device_.Create(kStaged), kStaged, {}};
        depth_ = {device_.Create(kDistances), kDistances, {}};
        depthView_ = device_.Create(host::DepthStencilView{depth_.texture});
        device_.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH, 0, 0);

        device_.VsSetShader(device_.Create(ShaderFromText(kPlaced)));
        device_.CsSetShader(device_.Create(ShaderFromText(kCopyTexels)));
        // The order matters: Draw uses isCopy as the index, so the constant colour must be 0 and
        // the texture 1.
        for (const std::string_view text : {kConstantColor, kTexelsOfTexture})
            pixelShaders_.push_back(device_.Create(ShaderFromText(text)));
        device_.IaSetInputLayout(device_.Create(std::vector{kPosition}));
        device_.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
        // Two strips of four vertices, the first over the left half of the target and the second
        // over the right. Draw starts at vertex 4 * half, so half 1 covers x from 0 to 1, the
        // columns 8 to 15.
        const auto vertices = CreateBuffer(
            device_, std::vector<Vertex>{{-1, 1}, {0, 1}, {-1, -1}, {0, -1}, {0, 1}, {1, 1}, {0, -1}, {1, -1}},
            kVertices);
        const UINT stride = sizeof(Vertex), offset = 0;
        device_.IaSetVertexBuffers(0, 1, &vertices, &stride, &offset);
        device_.VsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
        device_.PsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
        D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
        // Each distance must replace the one before, whether nearer or farther, as the model
        // simply takes the latest.
        tests.DepthFunc = D3D10_DDI_COMPARISON_ALWAYS;
        device_.SetDepthStencilState(device_.Create(tests), 0);
        const D3D10_DDI_VIEWPORT viewport{0, 0, kWidth, kHeight, 0, 1};
        device_.SetViewports(1, 0, &viewport);
    }

    // Picks each step by weight, so Draw comes 8 times in 35 on average, and stops early once a
    // check has failed. A planned failure stays in force over later steps until it is replaced or
    // cancelled.
    void Run(int steps) {
        struct Row {
            uint32_t weight;
            void (FailingApplication::*step)();
        };
        using Self = FailingApplication;
        static constexpr Row kSteps[] = {
            {8, &Self::Draw},   {4, &Self::Dispatch}, {3, &Self::Clear}, {4, &Self::ClearWhole}, {4, &Self::Copy},
            {4, &Self::Update}, {4, &Self::Stage},    {2, &Self::Look},  {2, &Self::Flush},
        };
        std::vector<uint32_t> weights;
        for (const Row& row : kSteps) weights.push_back(row.weight);
        std::discrete_distribution<size_t> choose(weights.begin(), weights.end());
        for (int i = 0; i < steps && !testing::Test::HasFailure(); ++i) {
            SCOPED_TRACE("step " + std::to_string(i));
            if (Below(4) == 0) PlanFailure();
            (this->*kSteps[choose(random_)].step)();
            isUncertain_ |= !device_.TakeErrors().empty();
            // Waits for a while on purpose: more steps run while the outcome is unclear, and their
            // values join the possible ones before anybody looks.
            if (isUncertain_ && Below(4) == 0) LookAfterFailure();
        }
        // Check compares with the one expected value, so an open failure has to be settled before
        // the last comparison.
        if (isUncertain_) LookAfterFailure();
        CancelFailures();
        ForEachSurface([this](Surface& surface) { Check(surface); });
    }

private:
    // Gives 0 to end - 1, so end must not be 0. Below(4) == 0 is true about once in four times.
    uint32_t Below(uint32_t end) { return random_() % end; }
    void ForEachSurface(auto visit) {
        for (Picture& picture : pictures_) visit(picture);
        visit(staged_);
        visit(depth_);
    }
    // Two calls may return the same picture, so steps that need two compare the addresses.
    Picture& Any() { return pictures_[Below(pictures_.size())]; }

    // Drops the earlier plan first, so at most one stands. A third of the plans each go to a
    // submission, to any kernel call with a count from 1 to 8, and to the driver's allocations
    // with a count from 1 to 30.
    void PlanFailure() {
        CancelFailures();
        switch (Below(3)) {
            case 0:
                return kernel_.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
            case 1:
                return kernel_.FailAnyCall(1 + Below(8), E_OUTOFMEMORY);
            default:
                heap_.emplace(1 + Below(30));
        }
    }
    void CancelFailures() {
        kernel_.CancelFailures();
        heap_.reset();
    }

    // --- what is there -----------------------------------------------------------------------------------------------

    // Of each half.
    std::array<std::array<uint32_t, 2>, kSlices> Read(const Surface& surface) {
        // Reads by way of a staging copy with no bindings, since the surface itself may not be
        // open to the CPU.
        host::Texture kind = surface.kind;
        kind.bind = 0;
        kind.usage = kStaging;
        const auto copy = device_.Create(kind);
        device_.ResourceCopy(copy, surface.texture);
        device_.Finish();
        // Holds only if the caller has cancelled the failures and the errors of earlier steps have
        // been taken. Otherwise an old error would be blamed on this copy.
        EXPECT_THAT(device_.TakeErrors(), testing::IsEmpty());
        std::array<std::array<uint32_t, 2>, kSlices> values{};
        for (UINT slice = 0; slice < kind.slices; ++slice) {
            const Pixels texels = device_.Contents(copy, 0, slice);
            for (UINT i = 0; i < texels.size(); ++i) {
                // Texels are numbered row by row. Texel 23 is in column 7, and 7 * 2 / 16 gives
                // half 0; texel 24 is in column 8 and gives half 1.
                const UINT half = i % kWidth * 2 / kWidth;
                if (i < kWidth) values[slice][half] = texels[i];
                EXPECT_EQ(texels[i], values[slice][half]) << "texel " << i << " of slice " << slice;
            }
        }
        device_.Destroy(copy);
        return values;
    }
    // Demands the expected value and leaves the model alone, so it fits only while nothing is
    // uncertain.
    void Check(Surface& surface) {
        const auto values = Read(surface);
        for (UINT slice = 0; slice < surface.kind.slices; ++slice)
            for (UINT half = 0; half < 2; ++half) EXPECT_EQ(values[slice][half], surface.slices[slice][half].now);
    }
    // While a failure is open, one expected value can't be demanded, so all surfaces are settled
    // instead.
    void Look() {
        if (isUncertain_) return LookAfterFailure();
        CancelFailures();
        const uint32_t chosen = Below(8);
        // One time in eight the depth, two times the staged texture, and five times a picture.
        chosen == 0 ? Check(depth_) : chosen < 3 ? Check(staged_) : Check(Any());
    }
    // What is found must be one of the possible values, and from then on it is the only one. Later
    // checks build on what really survived.
    void Settle(Surface& surface) {
        const auto values = Read(surface);
        for (UINT slice = 0; slice < surface.kind.slices; ++slice)
            for (UINT half = 0; half < 2; ++half) {
                Half& known = surface.slices[slice][half];
                EXPECT_THAT(known.since, testing::Contains(values[slice][half]));
                known.Settle(values[slice][half]);
            }
    }
    // Settles all surfaces at once, since isUncertain_ stands for all of them. If one were left
    // out, a later Check could demand a value that was lost.
    void LookAfterFailure() {
        CancelFailures();
        isUncertain_ = false;
        ForEachSurface([this](Surface& surface) { Settle(surface); });
    }

    // --- what it does ------------------------------------------------------------------------------------------------

    // One that was never there before.
    uint32_t NewValue() { return 0xFF000000 | ++lastValue_ * 0x3779B1 % 0x1000000; }
    // Takes the lowest byte as the first channel: 0xFF804020 gives 0x20, 0x40, 0x80 and 0xFF, each
    // divided by 255. A channel of 8 normalised bits turns such a fraction back into the same
    // byte.
    static Color ColorOf(uint32_t value) {
        Color color;
        for (int i = 0; i < 4; ++i) color[i] = static_cast<float>(value >> 8 * i & 0xFF) / 255;
        return color;
    }
    // The right and bottom edges are exclusive: half 1 gives 8, 0, 16, 8.
    static D3D10_DDI_RECT RectangleOf(UINT half) {
        const INT left = static_cast<INT>(half * kWidth / 2);
        return {left, 0, left + static_cast<INT>(kWidth / 2), kHeight};
    }

    void Draw() {
        Picture &to = Any(), &from = Any();
        const UINT slice = Below(kSlices), half = Below(2), source = Below(kSlices);
        // A picture can't be its own source here; if both are the same one, a constant colour is
        // drawn.
        const bool isCopy = &to != &from && Below(2);
        const uint32_t value = NewValue();
        const Color color = ColorOf(value);
        // NewValue has just raised lastValue_, so the distance is new as well. The third value
        // gives 3 / 65536, which a float holds exactly.
        const float distance = static_cast<float>(lastValue_) / 0x10000;
        const std::array constants = {color[0], color[1], color[2], color[3], distance, 0.0f, 0.0f, 0.0f};
        const auto mapped = device_.Map(constants_, D3D10_DDI_MAP_WRITE_DISCARD);
        // Nothing has been drawn yet, so the model stays as it is. Run takes the error after the
        // step.
        if (!mapped.pData) return;
        std::memcpy(mapped.pData, constants.data(), sizeof constants);
        device_.Unmap(constants_);

        const bool hasDepth = Below(2);
        device_.SetRenderTargets(&to.targets[slice], 1, 7, hasDepth ? depthView_ : D3D10DDI_HDEPTHSTENCILVIEW{},
                                 nullptr, nullptr, 0, 0, 0, 0);
        device_.PsSetShader(pixelShaders_[isCopy]);
        if (isCopy) device_.PsSetShaderResources(0, 1, &from.sources[source]);
        device_.Draw(4, 4 * half);
        const D3D10DDI_HSHADERRESOURCEVIEW nothing{};
        const D3D10DDI_HRENDERTARGETVIEW noTarget{};
        // Unbinds the source and then the target, so that a later step can use either picture in
        // the other role.
        device_.PsSetShaderResources(0, 1, &nothing);
        device_.SetRenderTargets(&noTarget, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        // The quad covers the same half that it samples, so the half of the source has the same
        // index, though the slice may differ.
        isCopy ? to.slices[slice][half].Take(from.slices[source][half]) : to.slices[slice][half].Take(value);
        if (hasDepth) depth_.slices[0][half].Take(std::bit_cast<uint32_t>(distance));
    }

    void Dispatch() {
        Picture &to = Any(), &from = Any();
        if (&to == &from) return;
        const UINT slice = Below(kSlices), source = Below(kSlices);
        device_.CsSetShaderResources(0, 1, &from.sources[source]);
        device_.CsSetUnorderedAccessViews(0, 1, &to.accesses[slice], nullptr);
        // Two groups of 8 by 8 threads side by side cover the 16 by 8 texels.
        device_.Dispatch(kWidth / 8, kHeight / 8, 1);
        const D3D11DDI_HUNORDEREDACCESSVIEW none{};
        const D3D10DDI_HSHADERRESOURCEVIEW nothing{};
        device_.CsSetUnorderedAccessViews(0, 1, &none, nullptr);
        device_.CsSetShaderResources(0, 1, &nothing);
        for (UINT half = 0; half < 2; ++half) to.slices[slice][half].Take(from.slices[source][half]);
    }

    void Clear() {
        if (Below(4) == 0) {
            const float distance = static_cast<float>(++lastValue_) / 0x10000;
            device_.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH, distance, 0);
            for (Half& half : depth_.slices[0]) half.Take(std::bit_cast<uint32_t>(distance));
            return;
        }
        Picture& picture = Any();
        const UINT slice = Below(kSlices), part = Below(4);
        // Parts 0 and 1 clear only that half through a rectangle, 2 clears the slice as a render
        // target and 3 clears it through unordered access.
        const uint32_t value = NewValue();
        const Color color = ColorOf(value);
        if (part < 2) {
            const D3D10_DDI_RECT rectangle = RectangleOf(part);
            device_.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, picture.targets[slice].pDrvPrivate, color.data(),
                              &rectangle, 1);
            return picture.slices[slice][part].Take(value);
        }
        part == 2 ? device_.ClearRenderTargetView(picture.targets[slice], color.data())
                  : device_.ClearUnorderedAccessViewFloat(picture.accesses[slice], color.data());
        for (Half& half : picture.slices[slice]) half.Take(value);
    }

    void ClearWhole() {
        Picture& picture = Any();
        const uint32_t value = NewValue();
        const Color color = ColorOf(value);
        // Two times in three as a render target, otherwise through unordered access. Either view
        // spans all slices, so the model changes in all of them.
        Below(3) ? device_.ClearRenderTargetView(picture.wholeTarget, color.data())
                 : device_.ClearUnorderedAccessViewFloat(picture.wholeAccess, color.data());
        for (Halves& halves : picture.slices)
            for (Half& half : halves) half.Take(value);
    }

    // Works on all kSlices slices, so it is not for the depth, which has one. The two surfaces
    // must differ, as Half::Take requires.
    void CopyWhole(Surface& to, const Surface& from) {
        device_.ResourceCopy(to.texture, from.texture);
        for (UINT slice = 0; slice < kSlices; ++slice)
            for (UINT half = 0; half < 2; ++half) to.slices[slice][half].Take(from.slices[slice][half]);
    }
    void Copy() {
        Picture &to = Any(), &from = Any();
        if (&to == &from) return;
        if (Below(2)) return CopyWhole(to, from);
        const UINT slice = Below(kSlices), source = Below(kSlices), half = Below(2), other = Below(2);
        const D3D10_DDI_RECT rectangle = RectangleOf(other);
        const D3D10_DDI_BOX box{rectangle.left, 0, 0, rectangle.right, kHeight, 1};
        // The halves are chosen separately: with other = 0 and half = 1, columns 0 to 7 of the
        // source land at column 8 of the target.
        device_.ResourceCopyRegion(to.texture, slice, half * kWidth / 2, 0, 0, from.texture, source, &box, 0);
        to.slices[slice][half].Take(from.slices[source][other]);
    }

    // By way of a texture that the CPU reads and writes itself.
    void Stage() {
        const UINT slice = Below(kSlices);
        switch (Below(4)) {
            case 0:
                return CopyWhole(Any(), staged_);
            case 1:
                return CopyWhole(staged_, Any());
            case 2:
                return LookAtStaged(slice);
            default:
                return WriteStaged(slice);
        }
    }
    // Reads without cancelling failures, so the mapping itself may fail, and then there is nothing
    // to compare.
    void LookAtStaged(UINT slice) {
        const auto mapped = device_.Map(staged_.texture, D3D10_DDI_MAP_READ, slice);
        if (!mapped.pData) return;
        // Must come before the comparison: mapping may bring a failure to light, and then any
        // possible value has to be accepted instead of the expected one.
        isUncertain_ |= !device_.TakeErrors().empty();
        for (UINT half = 0; half < 2; ++half) {
            // Looks at columns 0 and 8 of the first row only, so the row pitch isn't needed.
            const uint32_t value = static_cast<const uint32_t*>(mapped.pData)[half * kWidth / 2];
            const Half& known = staged_.slices[slice][half];
            EXPECT_TRUE(isUncertain_ ? known.since.contains(value) : known.now == value) << "found " << value;
        }
        device_.Unmap(staged_.texture, slice);
    }
    void WriteStaged(UINT slice) {
        const auto mapped = device_.Map(staged_.texture, D3D10_DDI_MAP_WRITE, slice);
        if (!mapped.pData) return;
        const uint32_t value = NewValue();
        // Goes row by row, since RowPitch may be larger than the 64 bytes of a row.
        for (UINT row = 0; row < kHeight; ++row)
            std::fill_n(reinterpret_cast<uint32_t*>(static_cast<char*>(mapped.pData) + row * mapped.RowPitch), kWidth,
                        value);
        device_.Unmap(staged_.texture, slice);
        // Settles instead of taking: the CPU has written the value itself after the mapping
        // succeeded, so no lost submission can bring an older one back.
        for (Half& half : staged_.slices[slice]) half.Settle(value);
    }

    void Update() {
        Picture& picture = Any();
        const UINT slice = Below(kSlices), half = Below(2);
        const D3D10_DDI_RECT rectangle = RectangleOf(half);
        const D3D10_DDI_BOX box{rectangle.left, 0, 0, rectangle.right, kHeight, 1};
        const uint32_t value = NewValue();
        // The source is 64 texels packed into rows of 32 bytes. With one mip level, the slice is
        // also the index of the subresource.
        device_.Update(picture.texture, Pixels(kWidth / 2 * kHeight, value).data(), kWidth / 2 * 4, 0, slice, &box);
        picture.slices[slice][half].Take(value);
    }

    void Flush() {
        device_.Flush(0, 0);
        isUncertain_ |= !device_.TakeErrors().empty();
        // After an error, or with an earlier one still unsettled, the older values remain possible
        // and must be kept.
        if (isUncertain_) return;
        ForEachSurface([](Surface& surface) {
            // The work was submitted without an error, so the expected values are certain.
            // Dropping the older ones makes later checks stricter: a failure from now on can't
            // excuse a value from before this flush.
            for (Halves& halves : surface.slices)
                for (Half& half : halves) half.Settle(half.now);
        });
    }

    host::Kernel& kernel_;
    host::Device device_;
    std::mt19937 random_;
    // Allocations are set to fail only while this holds something. It is declared after device_
    // and so destroyed before it.
    std::optional<DriverAllocationFails> heap_;
    bool isUncertain_ = false;  // something has failed, and nobody has looked since
    // Counts colours and distances. The first colour is 0xFF3779B1, and because the multiplier is
    // odd, counts up to 0x1000000 all give different ones.
    uint32_t lastValue_ = 0;
    std::array<Picture, 3> pictures_;
    Surface staged_, depth_;
    D3D10DDI_HDEPTHSTENCILVIEW depthView_;
    std::vector<D3D10DDI_HSHADER> pixelShaders_;
    // Created by its initialiser, through device_, so device_ must be declared earlier. It exists
    // before the constructor's body binds it.
    const D3D10DDI_HRESOURCE constants_ =
        device_.Create(host::Buffer{.size = 32, .bind = kConstants, .usage = kDynamic});
};

TEST(FailingApplications, FindWhatCanStillBeThere) {
    using namespace adapter_info;
    const std::vector<AdapterKind> kinds = {
        {.name = "plain"},
        {.name = "edits tables, gathers constants", .features = {kHardwareBindingTables, kGatherPool}},
        {.name = "table pool", .features = {kBindingTablePoolRequired}},
        {.name = "compresses", .setting = "RenderCompression"},
        {.name = "has hierarchical depth", .setting = "HierarchicalDepth"},
        {.name = "lets copies wait", .copiesWait = true},
        {.name = "little memory", .memory = 2 << 20},
        {.name = "compresses, in a batch for each pass", .setting = "RenderCompression", .memory = 1 << 12},
    };
    // One seed serves all combinations, so each application starts from the same random numbers.
    const uint32_t seed = RandomSeed();
    for (const Family family : host::kFamilies) {
        for (const AdapterKind& kind : kinds) {
            SCOPED_TRACE(testing::Message() << host::NameOf(family) << ", " << kind.name);
            // Every combination gets a new adapter, which outlives the application and its device
            // made in the next line.
            AdapterOfKind played(family, kind);
            FailingApplication(played.adapter, seed).Run(200);
        }
    }
}

}  // namespace
