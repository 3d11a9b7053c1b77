// Shaders are compiled once more for the constants that decide their branches, and for the textures whose size they ask
// for. However those change, no draw runs a program that was made for others.
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/shader_object.h"
#include "tests/core/draw/random_application.h"
#include "tests/random_seed.h"

#include <algorithm>

namespace CORE {
namespace {

// The branch depends on a constant alone, so a variant can be compiled with only one side of it.
// The colour that leaves here is green or black, with alpha 1.
constexpr std::string_view kGreenIfSet = R"(
    vs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_input v0.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    mov o0, v0
    if_nz cb0[0].x
    mov o1, l(0.0, 1.0, 0.0, 1.0)
    else
    mov o1, l(0.0, 0.0, 0.0, 1.0)
    endif
    ret
)";
// Keeps the green of the vertex shader and adds red for cb0 and blue for cb1. Each of the three
// channels so tells of one constant, and a program made for the wrong value shows in the picture.
constexpr std::string_view kRedAndBlueIfSet = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_constantbuffer cb1[1], immediateIndexed
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    mov o0, v1
    if_nz cb0[0].x
    mov o0.x, l(1.0)
    endif
    if_nz cb1[0].x
    mov o0.z, l(1.0)
    endif
    ret
)";
// Alpha is the width, 8 for each level, and 64 if the texture is red.
constexpr std::string_view kAlphaOfTexture = R"(
    ps_5_0
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_temps 2
    resinfo r0, l(0), t0.xyzw
    sample r1, l(0.5, 0.5, 0.0, 0.0), t0, s0
    mul r0.xw, r0, l(0.00392157, 0.0, 0.0, 0.03137255)
    add r0.x, r0.x, r0.w
    mad o0.w, r1.x, l(0.25098039), r0.x
    mov o0.xyz, v1.xyzx
    ret
)";

// Of a texture that isn't red, and of one that is.
constexpr auto kTexels = [] {
    std::array<std::array<uint32_t, 16>, 2> texels{};
    // The index is the bool isRed. Red is the lowest byte, as in the colours that Draw puts
    // together; the other texels stay 0.
    texels[true].fill(0xFF0000FF);
    return texels;
}();

// Draws one pixel after another, and knows which colours they should have.
class SUITE(FittedPrograms) : public testing::Test {
protected:
    // A picture takes 64 draws, so it stays below this limit, and only EndWithTooManyDrawsOfAFrame
    // reaches it.
    static constexpr uint32_t kMostDraws = 200;  // of a frame
    // A part has 16 vectors of 16 bytes, so 256 bytes, and a buffer has 512. Offsets of bound
    // constants are given in vectors and must be multiples of 16, which is why a part can't be
    // smaller.
    static constexpr UINT kPixels = 64, kParts = 2, kVectorsOfPart = 16, kPartBytes = kVectorsOfPart * 16;
    using Flags = std::array<uint32_t, kParts>;  // at the beginning of each part of a buffer

    // The flags are the test's own record of what the memory holds at this point in the order of
    // commands. Whatever writes the buffer has to update them too, or the expected colours are
    // wrong.
    struct Buffer {
        D3D10DDI_HRESOURCE handle;
        bool isDynamic;
        Flags flags;
    };
    struct Texture {
        D3D10DDI_HRESOURCE handle;
        D3D10DDI_HSHADERRESOURCEVIEW view;
        host::Texture kind;
        std::array<bool, 2> isRed;  // by level
        uint32_t firstLevel = 0;    // that may be sampled

        // The same sum as in kAlphaOfTexture, whose factors are 1, 8 and 64 divided by 255. A red
        // texture 4 wide with 2 levels gives 4 + 16 + 64 = 84. Width and level count stay those of
        // the whole texture when firstLevel changes; only the sampled colour follows it.
        uint32_t Alpha() const { return kind.width + 8 * kind.mips + 64 * isRed[firstLevel]; }
    };
    // It compiles for all constants that were there in the first frame.
    struct EagerDevice : OpenedDevice {
        explicit EagerDevice(const AdapterKind& kind) : OpenedDevice(kind.Info()) {
            kind.ShrinkHeaps(core.commands);
            // A single frame with a value is enough here, and no saving is too small, so variants
            // come up within the few pictures of a test.
            core.compiler->constantRules.fill(
                {.frames = 1, .framesWithValue = 1, .calmFrames = 0, .mostLooks = kMostDraws, .leastSaving = 0});
        }
    };
    struct Application : EagerDevice {
        using EagerDevice::EagerDevice;

        Drawing drawing{device, kPixels, 1};
        const D3D10DDI_HSHADER vertexShader = device.Create(ShaderFromText(kGreenIfSet));
        const std::array<D3D10DDI_HSHADER, 3> pixelShaders = {device.Create(ShaderFromText(kRedAndBlueIfSet)),
                                                              device.Create(ShaderFromText(kExtraIsColor)),
                                                              device.Create(ShaderFromText(kAlphaOfTexture))};
        // The pointers in bound lead into this vector, and texture leads into textures. Both
        // vectors are filled in Prepare and must not grow afterwards.
        std::vector<Buffer> buffers;
        std::array<std::pair<const Buffer*, uint32_t>, 3> bound{};  // with the part: for red, green and blue
        // An index into pixelShaders. It starts at 0 because that is the shader Prepare sets.
        uint32_t pixelShader = 0;

        std::vector<Texture> textures;
        std::vector<D3D10DDI_HSAMPLER> samplers;
        const Texture* texture = nullptr;
    };

    // The end itself is never returned, and it must not be 0.
    uint32_t UpTo(uint32_t end) { return random() % end; }
    // Both 1 and 2 take the branch, so values also change without the picture changing.
    Flags RandomFlags() { return {UpTo(3), UpTo(3)}; }
    // The flags land in dwords 0 and 64, the first of each part; all else is 0.
    static auto ContentsOf(const Flags& flags) {
        std::array<uint32_t, kParts * kPartBytes / 4> contents{};
        for (uint32_t part = 0; part < kParts; ++part) contents[part * kPartBytes / 4] = flags[part];
        return contents;
    }

    void Prepare(Application& application);
    void CreateTextures(Application& application);
    void BindTexture(Application& application);
    void ChangeTexture(Application& application);
    void Bind(Application& application, uint32_t color);
    void Write(Application& application);
    void Change(Application& application);
    uint32_t Draw(Application& application, uint32_t pixel);

    // Must be declared before random, which is initialised from it. It is kept so that a failure
    // can name it.
    const uint32_t seed = RandomSeed();
    std::mt19937 random{seed};
};

void SUITE(FittedPrograms)::Prepare(Application& application) {
    host::Device& device = application.device;
    for (uint32_t i = 0; i < 4; ++i) {
        // Buffers 0 and 2 are default ones, 1 and 3 dynamic. The copy in Write therefore goes from
        // a default buffer to a dynamic one.
        const bool isDynamic = i % 2;
        const Flags flags = RandomFlags();
        const host::Buffer kind{
            .size = kParts * kPartBytes, .bind = kConstants, .usage = isDynamic ? kDynamic : kDefault};
        application.buffers.push_back({device.Create(kind, ContentsOf(flags).data()), isDynamic, flags});
    }
    CreateTextures(application);
    // Covers the whole viewport, so moving the viewport is enough to choose the pixel.
    application.drawing.SetRectangle(-1, 1, 1, -1);
    device.VsSetShader(application.vertexShader);
    device.PsSetShader(application.pixelShaders[0]);

    // Without threads of its own a device has a program as soon as it wants it.
    const auto takeBest = [&](D3D10DDI_HSHADER shader) {
        WaitForBestProgram(application.core, *ShaderFrom(shader));
        WaitForProgram(application.core, *ShaderFrom(shader));
    };
    takeBest(application.vertexShader);
    std::ranges::for_each(application.pixelShaders, takeBest);
    // Only after the waits above, so that the programs which were already under way are finished.
    application.core.compiler->scheduler.reset();
}

// --- textures --------------------------------------------------------------------------------------------------------

void SUITE(FittedPrograms)::CreateTextures(Application& application) {
    // The two in the middle have the same shape, so changing between them changes colour or first
    // level but not the size. The last has a single row, which lets ChangeTexture fill it with one
    // copy.
    const std::array<host::Texture, 4> kinds = {{{.width = 2, .height = 2, .bind = kSampled},
                                                 {.width = 4, .height = 4, .bind = kSampled, .mips = 2},
                                                 {.width = 4, .height = 4, .bind = kSampled, .mips = 2},
                                                 {.width = 3, .height = 1, .bind = kSampled, .usage = kDynamic}}};
    for (const host::Texture& kind : kinds) {
        const std::array isRed = {UpTo(2) == 0, UpTo(2) == 0};
        std::vector<D3D10_DDIARG_SUBRESOURCE_UP> contents;
        // The pitch of 16 bytes is 4 texels, enough for the widest texture. Narrower ones skip the
        // rest of a row.
        for (UINT level = 0; level < kind.mips; ++level) contents.push_back({kTexels[isRed[level]].data(), 16, 0});
        const D3D10DDI_HRESOURCE handle = application.device.Create(kind, contents);
        application.textures.push_back(
            {handle, application.device.Create(host::ShaderResourceView{handle}), kind, isRed});
    }
    constexpr UINT kAnisotropic = 0x55;
    D3D10_DDI_SAMPLER_DESC sampler = host::kDefaultSampler;
    application.samplers.push_back(application.device.Create(sampler));
    sampler.Filter = kAnisotropic;
    application.samplers.push_back(application.device.Create(sampler));
}

void SUITE(FittedPrograms)::BindTexture(Application& application) {
    // One result more than there are textures: the last stands for none. Of 5 results, 4 choose a
    // texture.
    const uint32_t which = UpTo(static_cast<uint32_t>(application.textures.size()) + 1);
    application.texture = which < application.textures.size() ? &application.textures[which] : nullptr;
    const auto view = application.texture ? application.texture->view : D3D10DDI_HSHADERRESOURCEVIEW{};
    application.device.PsSetShaderResources(0, 1, &view);
    // The sampler is chosen apart from the texture, so either may change while the other stays.
    application.device.PsSetSamplers(0, 1, &application.samplers[UpTo(2)]);
}

void SUITE(FittedPrograms)::ChangeTexture(Application& application) {
    Texture& texture = application.textures[UpTo(static_cast<uint32_t>(application.textures.size()))];
    if (texture.kind.usage == kDynamic) {  // other memory from now on
        // Only the record and the memory change, and the view isn't bound again. If this texture
        // is bound, the next draw has to notice by itself.
        texture.isRed[0] = UpTo(2);
        std::memcpy(application.device.Map(texture.handle, D3D10_DDI_MAP_WRITE_DISCARD).pData,
                    kTexels[texture.isRed[0]].data(), texture.kind.width * sizeof(uint32_t));
        application.device.Unmap(texture.handle);
    } else {
        texture.firstLevel = UpTo(texture.kind.mips);
        // Here too the binding stays. With 2 levels the first one becomes 0 or 1; a texture with
        // one level always gets 0.
        application.device.SetResourceMinLOD(texture.handle, static_cast<float>(texture.firstLevel));
    }
}

// --- constants -------------------------------------------------------------------------------------------------------

void SUITE(FittedPrograms)::Bind(Application& application, uint32_t color) {
    constexpr uint32_t kGreenChannel = 1;
    // As with textures, the value after the last buffer means that nothing is bound, and Draw then
    // expects the channel to be dark.
    const uint32_t which = UpTo(static_cast<uint32_t>(application.buffers.size()) + 1), part = UpTo(kParts);
    const bool isBound = which < application.buffers.size();
    application.bound[color] = {isBound ? &application.buffers[which] : nullptr, part};
    const D3D10DDI_HRESOURCE handle = isBound ? application.buffers[which].handle : D3D10DDI_HRESOURCE{};
    // Part 1 starts at vector 16, which is byte 256, where ContentsOf put its flag.
    const UINT first = part * kVectorsOfPart, count = kVectorsOfPart;
    if (color == kGreenChannel) return application.device.VsSetConstantBuffers(0, 1, &handle, &first, &count);
    // Red is 0 and goes to cb0, blue is 2 and goes to cb1. Green has already gone to the vertex
    // shader.
    application.device.PsSetConstantBuffers(color / 2, 1, &handle, &first, &count);
}

// The GPU writes one buffer alone, since from then on nobody else knows what it holds.
void SUITE(FittedPrograms)::Write(Application& application) {
    host::Device& device = application.device;
    Buffer& buffer = application.buffers[UpTo(4)];
    const Flags flags = RandomFlags();
    const auto contents = ContentsOf(flags);
    // One in 8 each for a copy, for the second part alone and for a write without overwriting. The
    // other 5 replace everything while earlier draws may still need the old contents.
    const uint32_t way = UpTo(8);
    if (way == 0) {
        device.ResourceCopy(application.buffers.back().handle, application.buffers.front().handle);
        // Both parts now equal those of the first buffer, whatever they were before.
        application.buffers.back().flags = application.buffers.front().flags;
    } else if (way == 1) {
        const D3D10_DDI_BOX secondPart{kPartBytes, 0, 0, 2 * kPartBytes, 1, 1};
        // The source pointer is that of the box's first byte, not of the buffer's, so it starts at
        // dword 64. The flag of the first part stays as it was.
        device.Update(buffer.handle, &contents[kPartBytes / 4], 0, 0, 0, &secondPart);
        buffer.flags[1] = flags[1];
    } else {
        const bool addsOnly = way == 2;
        // NO_OVERWRITE promises that no pending draw reads these bytes. Without the wait, pixels
        // drawn earlier could get the new flags.
        if (addsOnly) device.Finish();  // so that nothing reads it any more
        if (buffer.isDynamic) {
            const auto type = addsOnly ? D3D10_DDI_MAP_WRITE_NOOVERWRITE : D3D10_DDI_MAP_WRITE_DISCARD;
            std::memcpy(device.Map(buffer.handle, type).pData, contents.data(), sizeof contents);
            device.Unmap(buffer.handle);
        } else {
            device.Update(buffer.handle, contents.data(), 0, 0, 0, nullptr,
                          addsOnly ? D3D11_1DDI_COPY_NO_OVERWRITE : 0);
        }
        buffer.flags = flags;
    }
}

void SUITE(FittedPrograms)::Change(Application& application) {
    // Of 16 results, writes have 4, shaders and constants 3 each, binding and changing textures 2
    // each, a flush and a dispatch 1 each.
    switch (UpTo(16)) {
        case 0:
            application.device.Flush(0, 0);
            return;
        case 1:
            return application.device.Dispatch(1, 1, 1);  // what follows waits with it
        case 2:
        case 3:
        case 4:
            application.pixelShader = UpTo(3);
            return application.device.PsSetShader(application.pixelShaders[application.pixelShader]);
        case 5:
        case 6:
        case 7:
            return Bind(application, UpTo(3));
        case 8:
        case 9:
            return BindTexture(application);
        case 10:
        case 11:
            return ChangeTexture(application);
        default:
            return Write(application);
    }
}

// Draws into one pixel and returns the colour it must have, worked out from the test's own records
// at this moment. Later changes must not alter it, even if the GPU hasn't drawn it yet.
uint32_t SUITE(FittedPrograms)::Draw(Application& application, uint32_t pixel) {
    const D3D10_DDI_VIEWPORT viewport{static_cast<float>(pixel), 0, 1, 1, 0, 1};
    application.device.SetViewports(1, 0, &viewport);
    application.device.Draw(6, 0);
    const bool showsTexture = application.pixelShader == 2;
    // The other shaders leave alpha at 1. With no texture bound, size and sample both read as 0,
    // and so does alpha.
    const uint32_t alpha = !showsTexture ? 0xFF : application.texture ? application.texture->Alpha() : 0;
    // Looked at after the draw, which is what brings the key up to date. A draw that shows the
    // texture needs a key that names views, even if none is bound.
    const uint64_t fitsTexture = ShaderFrom(application.pixelShaders[2])->variants.currentKey.views;
    EXPECT_TRUE(fitsTexture || !showsTexture);
    uint32_t color = alpha << 24;
    for (uint32_t i = 0; i < 3; ++i) {
        const auto& [buffer, part] = application.bound[i];
        // The vertex shader never changes, so green always counts. Red and blue are read only by
        // the first pixel shader.
        const bool isRead = i == 1 || application.pixelShader == 0;
        // With red and blue set, green unset and alpha 0xFF this gives 0xFFFF00FF.
        if (isRead && buffer && buffer->flags[part] != 0) color |= 0xFFu << 8 * i;
    }
    return color;
}

TEST_F(SUITE(FittedPrograms), SuitEveryDraw) {
    constexpr int kPictures = 3;
    size_t vertexVariants = 0, pixelVariants = 0;
    for (const AdapterKind& kind : kAdapterKinds) {
        SCOPED_TRACE(testing::Message() << kind.name << ", seed " << seed);
        Application application(kind);
        Prepare(application);
        // Bindings, contents and variants carry over from one picture to the next, so later
        // pictures meet programs that were made for earlier values.
        for (int picture = 0; picture < kPictures && !HasFailure(); ++picture) {
            Pixels expected;
            for (uint32_t pixel = 0; pixel < kPixels; ++pixel) {
                // Between 0 and 3 changes, so some draws follow the one before with nothing
                // changed.
                for (uint32_t changes = UpTo(4); changes > 0; --changes) Change(application);
                expected.push_back(Draw(application, pixel));
            }
            // Read once all 64 draws are recorded, so that they can share batches with the writes
            // between them.
            EXPECT_EQ(application.drawing.Picture(), expected);
        }
        // Counted while the application still lives, since its device owns the shaders.
        vertexVariants += ShaderFrom(application.vertexShader)->variants.entries.size();
        pixelVariants += ShaderFrom(application.pixelShaders[0])->variants.entries.size();
    }
    EXPECT_GT(vertexVariants, 1u);
    EXPECT_GT(pixelVariants, 1u);
}

TEST_F(SUITE(FittedPrograms), EndWithTooManyDrawsOfAFrame) {
    Application application(kAdapterKinds[0]);
    Prepare(application);
    host::Device& device = application.device;
    const auto buffer =
        device.Create(host::Buffer{.size = kParts * kPartBytes, .bind = kConstants}, ContentsOf({0, 1}).data());
    const auto draw = [&](uint32_t draws) {
        for (uint32_t i = 0; i < draws; ++i) {
            // Takes the two parts in turn, so the flag is 0, 1, 0, 1 and each draw sees another
            // value than the one before.
            const UINT first = i % kParts * kVectorsOfPart, count = kVectorsOfPart;
            device.PsSetConstantBuffers(0, 1, &buffer, &first, &count);
            device.Draw(6, 0);
        }
    };
    const ShaderObject& shader = *ShaderFrom(application.pixelShaders[0]);
    draw(2);
    // Ends the first frame, and the count has to begin again. Without that, 2 + 199 draws would
    // already be past the limit of 200 and the next check would fail.
    device.Flush(0, 0);
    draw(kMostDraws - 1);
    EXPECT_TRUE(shader.constantWatch);
    // The 200th draw of this frame is the one that ends the watch.
    draw(1);
    EXPECT_FALSE(shader.constantWatch);
}

}  // namespace
}  // namespace CORE
