// All that a shader is made from. Two shaders are equal if it is.
#pragma once

#include "ddi/pipeline_records.h"
#include "driver/common/hash.h"

#include <vector>

class ShaderIdentity {
public:
    ShaderIdentity(const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures);
    ShaderIdentity(const UINT* code, const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES* signatures);
    ShaderIdentity(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation,
                   const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures);
    explicit ShaderIdentity(const UINT* computeCode);

    friend bool operator==(const ShaderIdentity&, const ShaderIdentity&) = default;

    struct Hash {
        size_t operator()(const ShaderIdentity& identity) const {
            return static_cast<size_t>(HashDwords64(identity.dwords_));
        }
    };

private:
    // Member by member: between them lies whatever was there before.
    void Add(UINT dword) { dwords_.push_back(dword); }
    void Add(const D3D11_1DDIARG_SIGNATURE_ENTRY& entry) {
        for (const UINT member :
             {entry.SystemValue, entry.Register, UINT{entry.Mask}, entry.RegisterComponentType, entry.MinPrecision})
            Add(member);
    }
    void Add(const D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY& entry) {
        for (const UINT member : {entry.Stream, entry.OutputSlot, entry.RegisterIndex, UINT{entry.RegisterMask}})
            Add(member);
    }

    void AddCode(const UINT* code);
    template <class Element>
    void AddList(const Element* elements, UINT count);
    void AddStages(const auto* signatures);

    std::vector<uint32_t> dwords_;
};
