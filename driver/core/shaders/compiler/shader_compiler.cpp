/*
 * Opens a device's shader compiler and takes it down again. OpenShaderCompiler gives the device
 * its ShaderCompiler, fills the function table from the companion library or with the built-in
 * one, and creates the context last, through whichever table that is. The constructor settles what
 * depends on the device alone: the constant rules, linked pipelines and the scheduler.
 */
#include "driver/core/shaders/compiler/shader_compiler.h"

#include "driver/adapter/companion_libraries.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/compiler/builtin_compiler.h"
#include "driver/core/shaders/linked_pipelines.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"

namespace CORE {
namespace {

// The kernel driver fills no more of its block than it is asked for. The byte behind that is for whoever wants a device
// that compiles nothing.
bool WantsBuiltinCompiler(const AdapterInfo& info) {
    return info.bytes[AdapterInfo::kQueriedSize] != std::byte{0};
}

bool LoadLibrary(const Device& device, ShaderCompiler& compiler) {
    const AdapterInfo& info = device.info;
    platform::Module library = LoadCompanion(info, kShaderCompilerLibrary);
    const auto open = library.Find<PfnOpenCompiler>(kOpenCompiler);
    const OpenCompilerArguments arguments{.interfaceVersion = device.runtime.interfaceVersion,
                                          .platform = info.Get(adapter_info::kPlatformRecord),
                                          .tag = kCompilerTag,
                                          .functions = &compiler.functions};
    if (!open || !open(&arguments)) return false;
    // The functions lie in the library, so the module has to stay with the compiler that calls
    // them. It is handed over only once opening has succeeded.
    compiler.library = std::move(library);
    return true;
}

// Other stages have few instructions to spare, and the compute shaders of the later family run best as they are.
void SetConstantRules(const Device& device, std::array<ConstantRules, kStages>& rules) {
    constexpr uint32_t kWorthAProgram = 20, kMostPixelLooks = 200;
    ConstantRules& pixel = rules[static_cast<size_t>(Stage::Pixel)];
    pixel.mostLooks = kMostPixelLooks;
    // This also skips the rule for compute shaders below. The limit on looks is set before it and
    // holds for these products, too.
    if (kFamily == Family::Kin9 && products::kKeepPixelPrograms.Has(device.traits.productFamily)) return;
    pixel.leastSaving = kWorthAProgram;
    if (kFamily == Family::Kin9) rules[static_cast<size_t>(Stage::Compute)].leastSaving = kWorthAProgram;
}

}  // namespace

ShaderCompiler::ShaderCompiler(Device& device) {
    SetConstantRules(device, constantRules);
    if (device.info.Has(adapter_info::kLinksPipelines)) {
        pipelines = std::make_unique<LinkedPipelines>();
        keepsSources = true;
    }
    // Without a scheduler, jobs are compiled on the thread that submits them. With one, no thread
    // starts before the first job comes.
    if (device.traits.noExtraThreads) return;
    const bool twoClasses = device.info.Has(adapter_info::kTwoCompileClasses);
    scheduler.emplace(device, device.traits.workerThreadCount,
                      twoClasses ? WorkQueue::Order::TwoClasses : WorkQueue::Order::ByPriority);
}

ShaderCompiler::~ShaderCompiler() {
    // The order matters: the scheduler's end waits for compiles that still run, and these may use
    // the context, so the context goes last. It may be null, as with the built-in compiler, and is
    // then left alone.
    pipelines.reset();
    scheduler.reset();
    if (context) functions.destroyContext(context);
}

HRESULT OpenShaderCompiler(Device& device) {
    // The device has the compiler before it is open, and keeps it when opening fails.
    device.compiler = std::make_unique<ShaderCompiler>(device);
    ShaderCompiler& compiler = *device.compiler;
    if (WantsBuiltinCompiler(device.info))
        compiler.functions = kBuiltinCompiler;
    else if (!LoadLibrary(device, compiler))
        return E_FAIL;
    // The returned bool decides and not the pointer, as the built-in compiler succeeds with a null
    // context. A library that can't be opened gives E_FAIL, a context that can't be created
    // E_OUTOFMEMORY.
    return compiler.functions.createContext(&compiler.context) ? S_OK : E_OUTOFMEMORY;
}

}  // namespace CORE
