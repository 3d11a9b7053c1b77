// Shader comments: the GPU code that the driver has made of a shader, as text for whoever wants to read it.
#include "companions/disassembler.h"
#include "driver/adapter/companion_libraries.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/shaders/compile_traits.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/shader_object.h"

#include <algorithm>
#include <memory>
#include <ranges>
#include <string>

namespace CORE {
namespace {

// How the disassembler numbers GPUs; 0 for those that it has no number for.
constexpr uint32_t PlatformFor(uint32_t productFamily) {
    if constexpr (kFamily == Family::Kin11) return 0xB0000;
    switch (productFamily) {
        case 18:
            return 0x90000;
        case 22:
            return 0x90001;
        case 19:
        case 20:
        case 23:
            return 0x90005;
        default:
            return 0;
    }
}

// Empty when there is no disassembler, or it can't read the kernel.
std::string Disassemble(Device& device, const Kernel& kernel) {
    platform::Module& library = device.compiler->disassembler;
    if (!library) library = LoadCompanion(device.info, kDisassemblerLibrary);
    const auto create = library.Find<PfnCreateDisassembler>(kCreateDisassembler);
    const auto release = library.Find<PfnReleaseDisassembler>(kReleaseDisassembler);
    const auto disassemble = library.Find<PfnDisassemble>(kDisassemble);
    if (!create || !release || !disassemble) return {};

    const DisassemblerContextOptions platform{.platform = PlatformFor(device.traits.productFamily)};
    DisassemblerContext* created = nullptr;
    const bool failed = create(&platform, &created) != 0;
    const std::unique_ptr<DisassemblerContext, PfnReleaseDisassembler> context(created, release);
    if (failed || !context) return {};
    const DisassembleOptions options;
    const char* text = nullptr;
    disassemble(context.get(), &options, kernel.code, kernel.size, nullptr, nullptr, &text);
    return text ? text : "";
}

// Pixel shaders show the kernel with the most lanes.
const Kernel& KernelToShow(const CompiledProgram& program) {
    const auto widestFirst = std::views::reverse(program.kernels);
    const auto isThere = [](const Kernel& kernel) { return static_cast<bool>(kernel); };
    return static_cast<Stage>(program.stage) == Stage::Pixel ? *std::ranges::find_if(widestFirst, isThere)
                                                             : *std::ranges::find_if(program.kernels, isThere);
}

// Who asks for the length first must find the same program with the next call.
std::string CommentOn(Device& device, ShaderObject& shader) {
    const PlacedProgram* const program = WaitForBestProgram(device, shader);
    if (!program) return {};
    const std::string code = Disassemble(device, KernelToShow(*program->compiled));
    if (code.empty()) return {};
    return std::string("<comments>\n<shader ilsource=\"DXBC\" stage=\"") + CompileTraitsOf(shader.stage).acronym +
           "\">\n<comment>\n<![CDATA[// This is a DX11 driver generated header comment \n" + code +
           "]]>\n</comment>\n</shader>\n</comments>\n";
}

}  // namespace

// The count is that of characters with the final null, on the way in of the room for them.
HRESULT DDI_CALL RetrieveShaderComment(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, char16_t* pText,
                                       UINT* pCharCount) {
    if (!pCharCount) return E_INVALIDARG;
    const UINT room = *pCharCount;
    ShaderObject* const shader = ShaderFrom(hShader);
    const std::string comment = shader ? CommentOn(DeviceFrom(hDevice), *shader) : std::string();
    if (comment.empty()) return room ? E_FAIL : DXGI_ERROR_MORE_DATA;

    *pCharCount = static_cast<UINT>(comment.size() + 1);
    if (!pText || room < *pCharCount) return DXGI_ERROR_MORE_DATA;
    std::ranges::copy(comment, pText);
    pText[comment.size()] = 0;
    return S_OK;
}

}  // namespace CORE
