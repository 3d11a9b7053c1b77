// A shader for each stage, and the reins of the compiler library.
#pragma once

#include "companions/shader_compiler.h"
#include "ddi/shader_assembler.h"
#include "host/companions/shader_compiler/compiler_control.h"
#include "host/runtime/objects.h"
#include "platform/process.h"

#include <array>
#include <string>

inline host::Shader ShaderFromText(std::string_view text) {
    return AssembleShader(text);
}

// In the order of the stages: pixel, vertex, geometry, hull, domain, compute.
inline constexpr std::array<const char*, 6> kShaderOfStage = {
    R"(
        ps_4_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        mul o0, v1, cb0[0]
        ret
    )",
    R"(
        vs_4_0
        dcl_input v0.xyzw
        dcl_output_siv o0.xyzw, position
        mov o0, v0
        ret
    )",
    R"(
        gs_4_0
        dcl_input_siv v[1][0].xyzw, position
        dcl_inputprimitive point
        dcl_outputtopology pointlist
        dcl_output_siv o0.xyzw, position
        dcl_maxout 1
        mov o0, v[0][0]
        emit
        ret
    )",
    R"(
        hs_5_0
        hs_decls
        dcl_input_control_point_count 1
        dcl_output_control_point_count 1
        dcl_tessellator_domain domain_isoline
        dcl_tessellator_partitioning partitioning_integer
        dcl_tessellator_output_primitive output_line
        hs_fork_phase
        dcl_output_siv o0.x, finalLineDetailTessFactor
        mov o0.x, l(4.0)
        ret
        hs_fork_phase
        dcl_output_siv o1.x, finalLineDensityTessFactor
        mov o1.x, l(1.0)
        ret
    )",
    R"(
        ds_5_0
        dcl_input_control_point_count 1
        dcl_tessellator_domain domain_isoline
        dcl_input vicp[1][0].xyzw
        dcl_output_siv o0.xyzw, position
        mov o0, vicp[0][0]
        ret
    )",
    R"(
        cs_5_0
        dcl_uav_raw u0
        dcl_input vThreadIDInGroup.x
        dcl_thread_group 8, 1, 1
        store_raw u0.x, l(0), vThreadIDInGroup.x
        ret
    )",
};

// Another shader of the same stage for every number: nothing compiled before serves it.
inline host::Shader PixelShader(uint32_t number) {
    return ShaderFromText("ps_4_0\n dcl_output o0.xyzw\n mov o0, l(" + std::to_string(number) + ", 0, 0, 0)\n ret\n");
}

// The library that the driver has loaded; it holds, fails or counts compiles for the whole process.
inline host::CompilerControl& TheCompiler() {
    static const platform::Module library =
        platform::Module::Load(platform::ExecutablePath().parent_path() / kShaderCompilerLibrary);
    return host::ControlOf(library);
}
