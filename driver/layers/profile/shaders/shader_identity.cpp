/*
 * Lays out what a shader is made from as one row of dwords and keeps a 256-bit hash of that row.
 * Each constructor fills a temporary Parts, the code first and then whatever else its kind of
 * shader has, and stores just the hash. The order, the list lengths and the flag for missing
 * signatures are part of the identity, so a field that is left out here would let different
 * shaders pass as equal.
 */
#include "driver/layers/profile/shaders/shader_identity.h"

#include "driver/common/city_hash.h"

#include <span>
#include <vector>

namespace {

class Parts {
public:
    Parts& Add(UINT dword) {
        dwords_.push_back(dword);
        return *this;
    }

    // With its length, so that one list can't end in the next one.
    template <class Element>
    Parts& AddList(const Element* elements, UINT count) {
        // A null list counts as empty whatever the count says, so it is not read.
        if (!elements) count = 0;
        Add(count);
        for (const Element& element : std::span(elements, count)) Add(element);
        return *this;
    }

    // The first token is never 0, and the second one is their number.
    Parts& AddCode(const UINT* code) {
        if (!code) return Add(0);
        // The number in code[1] includes the first two tokens: if it is 40, the copy takes code[0]
        // to code[39].
        dwords_.insert(dwords_.end(), code, code + code[1]);
        return *this;
    }

    Parts& AddSignatures(const auto* signatures) {
        // Missing signatures add a lone 0, while empty ones of a plain stage add 1, 0, 0.
        Add(signatures != nullptr);
        if (!signatures) return *this;
        AddList(signatures->pInputSignature, signatures->NumInputSignatureEntries);
        AddList(signatures->pOutputSignature, signatures->NumOutputSignatureEntries);
        // Only the tessellation stages' signatures have this member; for the others the branch
        // isn't compiled.
        if constexpr (requires { signatures->pPatchConstantSignature; })
            AddList(signatures->pPatchConstantSignature, signatures->NumPatchConstantSignatureEntries);
        return *this;
    }

    std::array<uint64_t, 4> Hash() const { return CityHashCrc256(dwords_.data(), dwords_.size() * sizeof(UINT)); }

private:
    // Member by member: between them lies whatever was there before.
    void Add(const D3D11_1DDIARG_SIGNATURE_ENTRY& entry) {
        Add(entry.SystemValue).Add(entry.Register).Add(entry.Mask).Add(entry.RegisterComponentType);
        Add(entry.MinPrecision);
    }
    void Add(const D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY& entry) {
        Add(entry.Stream).Add(entry.OutputSlot).Add(entry.RegisterIndex).Add(entry.RegisterMask);
    }

    std::vector<UINT> dwords_;
};

}  // namespace

ShaderIdentity::ShaderIdentity(const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures)
    : hash_(Parts().AddCode(code).AddSignatures(signatures).Hash()) {}

ShaderIdentity::ShaderIdentity(const UINT* code, const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES* signatures)
    : hash_(Parts().AddCode(code).AddSignatures(signatures).Hash()) {}

// Even with both lists empty this adds three dwords (0, 0 and the stream), so the row differs from
// that of the same shader without stream output.
ShaderIdentity::ShaderIdentity(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation,
                               const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures)
    : hash_(Parts()
                .AddCode(creation->pShaderCode)
                .AddSignatures(signatures)
                .AddList(creation->pOutputStreamDecl, creation->NumEntries)
                .AddList(creation->BufferStridesInBytes, creation->NumStrides)
                .Add(creation->RasterizedStream)
                .Hash()) {}

ShaderIdentity::ShaderIdentity(const UINT* computeCode) : hash_(Parts().AddCode(computeCode).Hash()) {}
