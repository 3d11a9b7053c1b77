#include "driver/layers/profile/shaders/shader_identity.h"

#include <span>

ShaderIdentity::ShaderIdentity(const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures) {
    AddCode(code);
    AddStages(signatures);
}

ShaderIdentity::ShaderIdentity(const UINT* code, const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES* signatures) {
    AddCode(code);
    AddStages(signatures);
    if (signatures) AddList(signatures->pPatchConstantSignature, signatures->NumPatchConstantSignatureEntries);
}

ShaderIdentity::ShaderIdentity(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation,
                               const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures) {
    AddCode(creation->pShaderCode);
    AddStages(signatures);
    AddList(creation->pOutputStreamDecl, creation->NumEntries);
    AddList(creation->BufferStridesInBytes, creation->NumStrides);
    Add(creation->RasterizedStream);
}

ShaderIdentity::ShaderIdentity(const UINT* computeCode) {
    AddCode(computeCode);
}

// The second token is their number.
void ShaderIdentity::AddCode(const UINT* code) {
    AddList(code, code ? code[1] : 0);
}

// With its length, so that one list can't end in the next one.
template <class Element>
void ShaderIdentity::AddList(const Element* elements, UINT count) {
    if (!elements) count = 0;
    Add(count);
    dwords_.reserve(dwords_.size() + count * sizeof(Element) / sizeof(uint32_t));
    for (const Element& element : std::span(elements, count)) Add(element);
}

void ShaderIdentity::AddStages(const auto* signatures) {
    Add(signatures != nullptr);
    if (!signatures) return;
    AddList(signatures->pInputSignature, signatures->NumInputSignatureEntries);
    AddList(signatures->pOutputSignature, signatures->NumOutputSignatureEntries);
}
