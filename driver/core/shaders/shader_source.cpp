/*
 * Turns the description of a shader into a key for the cache and into a copy that outlives the
 * caller's memory. For the key, stage, source and options are flattened in a fixed order into one
 * run of 32-bit words. For the copy, the arrays go into vectors of its own, at which its
 * structures are then pointed. Both take a null array as empty, whatever its count says.
 */
#include "driver/core/shaders/shader_source.h"

#include <bit>
#include <concepts>
#include <span>

namespace CORE {
namespace {

template <class Element>
std::vector<Element> CopyOf(const Element* elements, UINT count) {
    return elements ? std::vector(elements, elements + count) : std::vector<Element>();
}

// --- keys ------------------------------------------------------------------------------------------------------------

// Lists have their length before them, and records are taken apart, since what lies between their fields is anything.
class KeyText {
public:
    void Add(std::convertible_to<uint32_t> auto... words) { (words_.push_back(static_cast<uint32_t>(words)), ...); }

    // The length keeps neighbouring lists apart: {1} and {2, 3} become 1 1 2 2 3, but {1, 2} and
    // {3} become 2 1 2 1 3. Without it both would be 1 2 3.
    template <class Record, class AddRecord>
    void AddList(const Record* records, uint32_t count, AddRecord add) {
        if (!records) count = 0;
        Add(count);
        for (uint32_t i = 0; i < count; ++i) add(records[i]);
    }
    void AddWords(std::span<const uint32_t> words) {
        Add(static_cast<uint32_t>(words.size()));
        words_.insert(words_.end(), words.begin(), words.end());
    }

    ShaderCache::Key Key() const { return {words_.data(), words_.size() * sizeof(uint32_t)}; }

private:
    std::vector<uint32_t> words_;
};

void AddSignature(KeyText& text, const D3D11_1DDIARG_SIGNATURE_ENTRY* entries, UINT count) {
    text.AddList(entries, count, [&text](const D3D11_1DDIARG_SIGNATURE_ENTRY& entry) {
        text.Add(entry.SystemValue, entry.Register, entry.Mask, entry.RegisterComponentType, entry.MinPrecision);
    });
}

void AddSource(KeyText& text, const ShaderSource& source) {
    // The second token is the length in tokens, the first two included, so the code is read whole.
    // Without code a lone 0 is added.
    text.AddWords(source.code ? std::span(source.code, source.code[1]) : std::span<const UINT>());
    // Tells a source without signatures, which adds just 0, from one with three empty lists, which
    // adds 1 0 0 0.
    text.Add(source.signatures != nullptr);
    if (const auto* signatures = source.signatures) {
        AddSignature(text, signatures->pInputSignature, signatures->NumInputSignatureEntries);
        AddSignature(text, signatures->pOutputSignature, signatures->NumOutputSignatureEntries);
        AddSignature(text, signatures->pPatchConstantSignature, signatures->NumPatchConstantSignatureEntries);
    }
    text.Add(source.streamOutput != nullptr);
    if (const auto* output = source.streamOutput) {
        text.AddList(output->pOutputStreamDecl, output->NumEntries,
                     [&text](const D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY& entry) {
                         text.Add(entry.Stream, entry.OutputSlot, entry.RegisterIndex, entry.RegisterMask);
                     });
        text.AddList(output->BufferStridesInBytes, output->NumStrides, [&text](UINT stride) { text.Add(stride); });
        text.Add(output->RasterizedStream);
    }
}

template <class Bound>
void AddBound(KeyText& text, std::span<const Bound> bound) {
    text.AddList(bound.data(), static_cast<uint32_t>(bound.size()), [&text](const Bound& one) {
        text.Add(one.slot);
        text.AddWords(one.state);
    });
}

void AddOptions(KeyText& text, const CompileOptions& options) {
    // An option that changes the program belongs in this function, or two different programs would
    // share a key. The scale goes in by its bits: converted to an integer, 1.25 and 1.5 would both
    // be 1.
    text.Add(static_cast<uint32_t>(options.effort), options.widths, options.compilerNote,
             std::bit_cast<uint32_t>(options.tessellationScale), options.vertexOption, options.sampleMode,
             options.variantWidth, options.variantParameter);
    text.AddWords(options.targetClasses);
    text.AddList(options.constants.data(), static_cast<uint32_t>(options.constants.size()),
                 [&text](const KnownConstant& constant) { text.Add(constant.buffer, constant.dword, constant.value); });
    AddBound(text, options.samplers);
    AddBound(text, options.views);
    // The request needs no flag because it comes last: without one the words just end here. Its
    // isOwnProgram is left out, since LookUp makes no key for such a shader.
    if (const ShaderRequest* const request = options.request) {
        text.Add(request->customFlags);
        text.AddWords(request->customWords);
    }
}

}  // namespace

// Another order or another set of words gives other keys, and programs stored under the former
// ones are then no longer found.
ShaderCache::Key CacheKeyOf(Stage stage, const ShaderSource& source, const CompileOptions& options) {
    KeyText text;
    text.Add(static_cast<uint32_t>(stage));
    AddSource(text, source);
    AddOptions(text, options);
    return text.Key();
}

// --- copies ----------------------------------------------------------------------------------------------------------

ShaderSourceCopy::ShaderSourceCopy(const ShaderSource& other) {
    if (other.code) {
        code_ = CopyOf(other.code, other.code[1]);
        source_.code = code_.data();
    }
    if (const auto* signatures = other.signatures) {
        input_ = CopyOf(signatures->pInputSignature, signatures->NumInputSignatureEntries);
        output_ = CopyOf(signatures->pOutputSignature, signatures->NumOutputSignatureEntries);
        patchConstants_ = CopyOf(signatures->pPatchConstantSignature, signatures->NumPatchConstantSignatureEntries);
        // The counts are those of the vectors, so a null list that came with a count ends up with
        // 0 here.
        signatures_ = {.pInputSignature = input_.data(),
                       .NumInputSignatureEntries = static_cast<UINT>(input_.size()),
                       .pOutputSignature = output_.data(),
                       .NumOutputSignatureEntries = static_cast<UINT>(output_.size()),
                       .pPatchConstantSignature = patchConstants_.data(),
                       .NumPatchConstantSignatureEntries = static_cast<UINT>(patchConstants_.size())};
        source_.signatures = &signatures_;
    }
    if (const auto* output = other.streamOutput) {
        declaration_ = CopyOf(output->pOutputStreamDecl, output->NumEntries);
        strides_ = CopyOf(output->BufferStridesInBytes, output->NumStrides);
        // The code has to be copied before this, because pShaderCode is to point at the copy and
        // not at the caller's tokens.
        streamOutput_ = {.pShaderCode = source_.code,
                         .pOutputStreamDecl = declaration_.data(),
                         .NumEntries = static_cast<UINT>(declaration_.size()),
                         .BufferStridesInBytes = strides_.data(),
                         .NumStrides = static_cast<UINT>(strides_.size()),
                         .RasterizedStream = output->RasterizedStream};
        source_.streamOutput = &streamOutput_;
    }
}

}  // namespace CORE
