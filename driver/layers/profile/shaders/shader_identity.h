// All that a shader is made from, by a hash so long that no two have the same. Two shaders are equal if it is.
#pragma once

#include "ddi/pipeline_records.h"

#include <array>
#include <cstdint>

class ShaderIdentity {
public:
    ShaderIdentity(const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures);
    ShaderIdentity(const UINT* code, const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES* signatures);
    ShaderIdentity(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation,
                   const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures);
    explicit ShaderIdentity(const UINT* computeCode);

    friend bool operator==(const ShaderIdentity&, const ShaderIdentity&) = default;

    struct Hash {
        size_t operator()(const ShaderIdentity& identity) const { return static_cast<size_t>(identity.hash_[0]); }
    };

private:
    std::array<uint64_t, 4> hash_;
};
