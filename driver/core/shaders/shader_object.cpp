/*
 * Looks after the programs of a shader from its creation to its end and decides which one a bind
 * gets. There is a first program, perhaps a better one that is asked for on first use and swapped
 * in when done, and variants for keys that depend on other state. WaitForProgram takes the first
 * two through these steps, SelectVariant switches between variants, and SelectedProgram prefers a
 * current variant to the main program. The source is kept only while another compile may need it;
 * once it is dropped, no new program can be asked for.
 */
#include "driver/core/shaders/shader_object.h"

#include "driver/adapter/adapter.h"
#include "driver/applications/shader_values.h"
#include "driver/common/hash.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/compile_traits.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/debug_info.h"
#include "driver/core/shaders/stages/compute.h"
#include "driver/core/shaders/stages/known_bindings.h"
#include "driver/core/shaders/stream_output_state.h"
#include "driver/core/shaders/widths.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>

namespace CORE {
namespace {

constexpr uint32_t kPassThroughVersion = 0x00020040;  // a geometry shader of model 4.0

uint32_t WidthsInProfile(const Device& device, uint64_t codeHash) {
    // Dividing a number of lanes by 8 gives its bit in the mask: 8 becomes 1, 16 becomes 2 and 32
    // becomes 4. A result of 0 leaves the choice open.
    static_assert(kLanes8 == 8 / 8 && kLanes16 == 16 / 8 && kLanes32 == 32 / 8);
    return device.shaderValues ? device.shaderValues->WidthOf(codeHash) / 8 : 0;
}

// Whether something that is bound later could lead to another program.
bool CanVary(const ShaderObject& shader, const CompiledProgram& program) {
    // An answer of true keeps the source in memory, and a wrong false would rule out later
    // variants. The casts rely on the program being of the shader's own stage.
    const Stage stage = shader.stage;
    if (shader.constantWatch || shader.knownBindings) return true;
    if (stage == Stage::Hull) return shader.device.adapter.switches.tessellationPercent != 0;
    if (stage == Stage::Vertex) return static_cast<const CompiledVertexProgram&>(program).hasVertexOption;
    if (stage == Stage::Compute) return static_cast<const CompiledComputeProgram&>(program).wantsVariant;
    if (stage != Stage::Pixel) return false;
    const auto& pixel = static_cast<const CompiledPixelProgram&>(program);
    const bool fitsBlending = kFamily == Family::Kin9 && shader.device.info.Has(adapter_info::kReducesBlending);
    return pixel.dependsOnRasterizer || (fitsBlending && pixel.writtenTargets && !pixel.discards);
}

}  // namespace

// The second dword of the code is its length in dwords, so the hash covers all of it. `widths` is
// worked out from codeHash, which therefore has to be declared before it.
ShaderObject::ShaderObject(Device& owner, Stage itsStage, const ShaderSource& itsSource)
    : device(owner),
      stage(itsStage),
      versionToken(itsSource.code ? itsSource.code[0] : kPassThroughVersion),
      codeHash(itsSource.code ? HashDwords64({itsSource.code, itsSource.code[1]}) : 0),
      widths(WidthsInProfile(owner, codeHash)),
      source(std::make_shared<ShaderSourceCopy>(itsSource)),
      debugInfo(owner.tool && itsSource.code ? FindDebugInfo(itsSource.code) : std::vector<std::byte>()) {}

// Withdraws every job, even after one turned out to be running, so that no others start meanwhile.
// With three variants of which one is being compiled, all three are withdrawn and the result is
// false.
bool ShaderObject::EndCompiles() {
    bool areEnded = true;
    const auto withdraw = [&](ShaderVariant& variant) {
        WithdrawCompileJob(device, variant);
        areEnded &= !variant.IsPending();
    };
    for (const VariantSet::Entry& entry : variants.entries) withdraw(*entry.variant);
    if (better) withdraw(*better);
    withdraw(*program);
    return areEnded;
}

ShaderObject::~ShaderObject() {
    // The body runs before any member is destroyed, so the job ends while the shader is still
    // complete.
    if (program) CancelCompileJob(device, *program);  // it may still have something to say to the shader
}

// A null program is allowed: it gets its stream output encoded but no bindings or watch. The order
// matters, as the encoding reads the source, and DropSource at the end judges by the bindings, the
// watch and the natural width set up before it.
void ShaderObject::OnFirstProgram(const CompiledProgram* compiled) {
    streamOutput = EncodeStreamOutput(source->Get(), static_cast<const CompiledGeometryProgram*>(compiled));
    if (compiled && KnownBindings::AreNamed(*compiled))
        knownBindings = std::make_unique<KnownBindings>(*this, *compiled);
    if (compiled && !compiled->watches.empty()) {
        // A copy, so that a value from the profile changes the rules of this shader only.
        ConstantRules rules = device.compiler->constantRules[static_cast<size_t>(stage)];
        if (device.shaderValues)
            rules.leastSaving =
                device.shaderValues->LeastSavingOf(static_cast<uint32_t>(stage), codeHash, rules.leastSaving);
        constantWatch = std::make_unique<ConstantWatch>(rules, compiled->watches);
        // A watch without slots would make CanVary true and hold the source for nothing.
        if (constantWatch->Slots() == 0) constantWatch.reset();
    }
    NoteNaturalWidth(*this);
    DropSource(compiled);
}

void ShaderObject::EndConstantWatch() {
    constantWatch.reset();
    DropSource(program->program.compiled);
}

void ShaderObject::DropSource(const CompiledProgram* compiled) {
    // Needed are the sources of hasty programs, which a thorough one will follow, and of those
    // that may get a variant or another width. Without a program there is nothing to improve.
    const bool isNeeded = compiled && (!program->IsThorough() || CanVary(*this, *compiled) || MayChangeWidth(*this));
    if (!isNeeded && !device.compiler->keepsSources) source.reset();
}

// --- programs --------------------------------------------------------------------------------------------------------

namespace {

// A pixel shader's first program was compiled in haste, so that its first draw need not wait long. For large thread
// groups the compiler itself knows what could be faster.
std::optional<CompileOptions> BetterOptions(const ShaderObject& shader) {
    if (!shader.program->IsThorough()) return CompileOptions{};
    if (shader.stage != Stage::Compute || !shader.program->program) return {};
    const auto& compute = shader.program->program.As<CompiledComputeProgram>();
    const bool hasInterfaces = compute.interfaceDataSize != 0;  // whose data is laid out for one program
    // A program with a variantWidth is itself the result of such a request; asking again would
    // never end.
    if (!compute.wantsVariant || hasInterfaces || shader.program->Options().variantWidth) return {};
    return CompileOptions{.variantWidth = compute.variantWidth, .variantParameter = compute.variantParameter};
}

// Only what is used is worth the time. Without heap for it the program stays as it is.
void AskForBetter(Device& device, ShaderObject& shader) try {
    // A better program that the compiler refused stays here too, as TakeBetter takes only finished
    // ones. So it isn't compiled again with each bind.
    if (shader.better) return;
    const std::optional<CompileOptions> options = BetterOptions(shader);
    if (!options || !shader.source) return;
    shader.better = std::make_unique<ShaderVariant>(shader, *options);
    StartCompileJob(device, *shader.better, WorkQueue::kFront);
} catch (const std::bad_alloc&) {
    shader.better.reset();
}

// For whoever binds the shader now: the program that it had may go.
void TakeBetter(ShaderObject& shader) try {
    if (!shader.better || !shader.better->IsDone()) return;
    // Must come before the swap, while shader.program is still the hasty one.
    if (!shader.program->IsThorough()) shader.program->EvictFromCache();
    std::swap(shader.program, shader.better);
    // After the swap `better` holds the old program. It is kept as `unscaled` if the new one
    // scales its groups, and freed otherwise.
    if (ScalesGroups(shader.program->program)) shader.unscaled = std::move(shader.better);
    shader.better.reset();
    NoteNaturalWidth(shader);
    shader.DropSource(shader.program->program.compiled);
} catch (const std::bad_alloc&) {
    shader.better.reset();
}

bool HasProgram(Device& device, ShaderObject& shader) {
    WaitForCompileJob(device, *shader.program);
    // Lack of memory may have passed by now, so this thread tries once more with each call.
    if (shader.program->LacksMemory()) RunCompileJob(device, *shader.program);
    if (shader.program->IsDone()) return true;
    // What the compiler refuses leaves its stage off.
    const HRESULT hr = shader.program->Result();
    const ErrorSite site = CompileTraitsOf(shader.stage).site;
    // Lack of memory is reported each time, since each call tries anew. A refusal is final and
    // gets logged once.
    if (shader.program->LacksMemory())
        ReportError(device, hr, site);
    else if (!shader.refusalLogged.exchange(true))
        LogError(device, hr, site);
    return false;
}

}  // namespace

PlacedProgram* WaitForProgram(Device& device, ShaderObject& shader) {
    if (!HasProgram(device, shader)) return nullptr;
    if (shader.stage == Stage::Compute) PrepareSystemRoutine(device);
    // A compile that ends between two binds is taken at the second: AskForBetter then finds
    // `better` set and does nothing, and TakeBetter swaps it in. The cache is told afterwards, so
    // it hears of the program that stayed.
    AskForBetter(device, shader);
    TakeBetter(shader);
    shader.program->TellCacheOfUse();
    return SelectedProgram(shader);
}

const PlacedProgram* WaitForBestProgram(Device& device, ShaderObject& shader) {
    if (!HasProgram(device, shader)) return nullptr;
    AskForBetter(device, shader);
    // Unlike WaitForProgram this waits for the better program, but leaves it in `better`, so that
    // what is bound doesn't change under a caller that only wants to look.
    if (shader.better) WaitForCompileJob(device, *shader.better);
    const bool isBetter = shader.better && shader.better->IsDone() && shader.better->program;
    return isBetter ? &shader.better->program : SelectedProgram(shader);
}

// Tells whether asking again later can help: a variant is under way, or memory was short. A
// refused program doesn't count.
bool MayGetProgram(const ShaderObject& shader) {
    return shader.variants.isPending || shader.program->LacksMemory();
}

PlacedProgram* SelectedProgram(ShaderObject& shader) {
    ShaderVariant& selected = shader.variants.current ? *shader.variants.current : *shader.program;
    return selected.IsDone() && selected.program ? &selected.program : nullptr;
}

// --- variants --------------------------------------------------------------------------------------------------------

namespace {

// The variant for a key, asked for if it is new. Null when the shader can't have it, or not before there is heap again.
ShaderVariant* VariantFor(Device& device, ShaderObject& shader, const VariantKey& key,
                          const CompileOptions& options) try {
    auto& entries = shader.variants.entries;
    const auto found = std::ranges::find(entries, key, &VariantSet::Entry::key);
    // Returned in whatever state it is, so a key is compiled only once, even if it was refused. No
    // entry makes room for another: at kMost, new keys get null and the shader runs its main
    // program.
    if (found != entries.end()) return found->variant.get();
    if (!shader.source || entries.size() == VariantSet::kMost) return nullptr;
    auto variant = std::make_unique<ShaderVariant>(shader, options);
    StartCompileJob(device, *variant);
    entries.push_back({key, std::move(variant)});
    return entries.back().variant.get();
} catch (const std::bad_alloc&) {
    // Makes the caller try again later, since the key has no entry yet.
    shader.variants.isPending = true;
    return nullptr;
}

}  // namespace

// True if another program is to be used from now on. Say A is current and B is wanted but still
// compiling: A is dropped, the main program steps in and the result is true. Once B is done, the
// next call makes it current and returns true again.
bool SelectVariant(Device& device, ShaderObject& shader, const VariantKey& key, const CompileOptions& options) {
    VariantSet& variants = shader.variants;
    variants.isPending = false;
    variants.wantedKey = key;
    if (key == variants.currentKey) return false;
    ShaderVariant* const before = std::exchange(variants.current, nullptr);
    // Stays empty until the wanted variant is done. If it held the wanted key already, the
    // comparison above would end the next call too early.
    variants.currentKey = {};
    if (key != VariantKey()) {
        ShaderVariant* const variant = VariantFor(device, shader, key, options);
        // Not a plain assignment, because VariantFor may have set the flag itself when it ran out
        // of heap.
        variants.isPending |= variant && variant->IsPending();
        if (variant && variant->IsDone()) {
            variant->TellCacheOfUse();
            variants.current = variant;
            variants.currentKey = key;
        }
    }
    // While something is pending the source stays, as a failed request needs it for the next
    // attempt.
    if (!variants.isPending) shader.DropSource(shader.program->program.compiled);
    return variants.current != before;
}

}  // namespace CORE
