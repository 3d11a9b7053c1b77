// An application that sets and draws at random. For the same seed it does the same things, whatever the device is like
// and however that fares.
#pragma once

#include "tests/core/adapter_kinds.h"
#include "tests/drawing.h"

#include <random>

namespace CORE {

// Those that bring state to the GPU in different ways.
extern const std::vector<AdapterKind> kAdapterKinds;

// When everything that is bound reaches the GPU.
enum class Sends { AsNeeded, AgainForEachDraw, InNewBatchForEachDraw };

class RandomApplication : public OpenedDevice {
public:
    RandomApplication(const AdapterKind& kind, uint32_t seed, Sends itsSends);

    void Step();
    void SetOrDraw();  // without changes of what is bound

    // From now on no shader is compiled once more for what is bound.
    void KeepOwnPrograms();

    // Puts everything that draws write back to where it began.
    void Wash();

    const std::vector<D3D10DDI_HSHADER>& PixelShaders() const { return shaders_[0]; }

    // All that was ever written.
    std::vector<Pixels> Pictures();

private:
    // Textures by what they can do: those that can be drawn to come first, and no shader reads them meanwhile.
    enum : uint32_t { kFirstTarget, kSecondTarget, kAccessedTexture, kFirstFixed };
    static constexpr uint32_t kWritable = kFirstFixed;
    static constexpr UINT kSlots = 5;

    uint32_t UpTo(size_t end) { return random_() % end; }
    template <class Value>
    const Value& OneOf(const std::vector<Value>& values) {
        return values[UpTo(values.size())];
    }
    float Fraction() { return static_cast<float>(UpTo(17)) / 16; }
    std::vector<float> Fractions(size_t count);
    std::vector<float> Constants();

    void CreateTextures();
    void CreateBuffers();
    void CreateShaders();
    void CreateStates();

    void Set();
    void SetOfStage(Stage stage);
    void SetShader(Stage stage);
    void SetTessellation(bool on);
    void SetTopology();
    void SetInput();
    void SetOutput();
    void SetTargets();
    void SetStreamOutput();
    void SetTexture(Stage stage, UINT slot, uint32_t texture);
    void Change();  // things that are bound, behind the bindings
    void ChangeConstants();
    void Fill(D3D10DDI_HRESOURCE buffer, const void* contents, size_t size);
    void Draw();
    void DrawIndirect();
    void DrawWhatWasStreamed();
    Pixels ReadBuffer(D3D10DDI_HRESOURCE buffer, UINT size);

    // Calls with the device's functions that set a stage's shader, constants, resources and samplers.
    template <class Call>
    void ForStage(Stage stage, Call call);

    std::mt19937 random_;
    const Sends sends_;

    std::vector<D3D10DDI_HRESOURCE> writables_;  // by the numbers above
    std::vector<D3D10DDI_HSHADERRESOURCEVIEW> textures_;
    std::vector<D3D10DDI_HRENDERTARGETVIEW> targets_;
    D3D11DDI_HUNORDEREDACCESSVIEW access_;
    D3D10DDI_HRESOURCE samples_, resolved_, depth_;
    D3D10DDI_HRENDERTARGETVIEW samplesView_;
    D3D10DDI_HDEPTHSTENCILVIEW depthView_;
    uint32_t written_ = 0;  // of the writable textures, one bit each
    std::array<std::array<uint32_t, kSlots>, kGraphicsStages> bound_{};

    std::array<std::vector<D3D10DDI_HSHADER>, kGraphicsStages> shaders_;
    D3D10DDI_HSHADER withInterfaces_, streaming_;
    bool tessellates_ = false;

    std::vector<D3D10DDI_HRESOURCE> constants_, vertices_, indices_;
    D3D10DDI_HRESOURCE arguments_, streamed_, counted_;
    std::vector<D3D10DDI_HSAMPLER> samplers_;
    std::vector<D3D10DDI_HELEMENTLAYOUT> layouts_;
    std::vector<D3D10DDI_HBLENDSTATE> blends_;
    std::vector<D3D10DDI_HDEPTHSTENCILSTATE> depthStates_;
    std::vector<D3D10DDI_HRASTERIZERSTATE> rasterizers_;
};

}  // namespace CORE
