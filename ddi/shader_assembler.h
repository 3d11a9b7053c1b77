// Shaders written as text in the usual assembly notation, for tests, frames and the driver's own passes:
//
//     AssembleShader(R"(
//         ps_4_0
//         dcl_resource_texture2d (float,float,float,float) t0
//         dcl_sampler s0, mode_default
//         dcl_input_ps linear v1.xy
//         dcl_output o0.xyzw
//         sample r0, v1.xyxx, t0, s0
//         mul o0, r0, l(0.5, 0.5, 0.5, 1.0)
//         ret
//     )")
//
// All of shader models 4 and 5 can be written. Left out, masks and swizzles are whole, a short swizzle repeats its last
// component, and temporary registers are counted. A literal is a float if it has a point or an exponent.
#pragma once

#include "ddi/pipeline_records.h"

#include <stdexcept>
#include <string_view>
#include <vector>

struct AssembledShader {
    std::vector<UINT> tokens;
    std::vector<D3D11_1DDIARG_SIGNATURE_ENTRY> inputs, outputs, patchConstants;  // from the declarations

    // What the runtime's create calls take; valid as long as the shader lives and stays where it is.
    const UINT* Code() const { return tokens.data(); }
    D3D11_1DDIARG_STAGE_IO_SIGNATURES Signatures() const {
        return {inputs.data(), static_cast<UINT>(inputs.size()), outputs.data(), static_cast<UINT>(outputs.size())};
    }
    D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES TessellationSignatures() const {
        return {inputs.data(),         static_cast<UINT>(inputs.size()),
                outputs.data(),        static_cast<UINT>(outputs.size()),
                patchConstants.data(), static_cast<UINT>(patchConstants.size())};
    }
};

// Says which line is wrong, and what about it.
struct ShaderTextError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

AssembledShader AssembleShader(std::string_view text);
