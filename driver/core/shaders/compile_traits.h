// What differs between the stages when their shaders are created and compiled.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/stage.h"

#include <array>

namespace CORE {

struct CompileTraits {
    ErrorSite site;
    CacheCode cacheCode;
    PfnCompile CompilerInterface::* compile;
    PfnReleaseProgram CompilerInterface::* release;
    AllocationTag tag;
    bool firstHere;  // the creating thread compiles the first shader itself, so that the library is warm for others
    bool needsCode;  // a program without a kernel is a failure
    uint8_t toolStage;
    const char* name;     // for tools
    const char* acronym;  // in comments
};

// In Stage order.
// clang-format off
inline constexpr std::array<CompileTraits, kStages> kCompileTraits = {{
    {ErrorSite::PixelShader, CacheCode::Pixel, &CompilerInterface::compilePixel, &CompilerInterface::releasePixel,
     AllocationTag::PixelKernel, true, true, 4, "Pixel Shader", "PS"},
    {ErrorSite::VertexShader, CacheCode::Vertex, &CompilerInterface::compileVertex, &CompilerInterface::releaseVertex,
     AllocationTag::VertexKernel, true, false, 3, "Vertex Shader", "VS"},
    {ErrorSite::GeometryShader, CacheCode::Geometry, &CompilerInterface::compileGeometry,
     &CompilerInterface::releaseGeometry, AllocationTag::GeometryKernel, false, false, 6, "Geometry Shader", "GS"},
    {ErrorSite::HullShader, CacheCode::Hull, &CompilerInterface::compileHull, &CompilerInterface::releaseHull,
     AllocationTag::HullKernel, true, false, 1, "Hull Shader", "HS"},
    {ErrorSite::DomainShader, CacheCode::Domain, &CompilerInterface::compileDomain, &CompilerInterface::releaseDomain,
     AllocationTag::DomainKernel, false, false, 2, "Domain Shader", "DS"},
    {ErrorSite::ComputeExtension, CacheCode::Compute, &CompilerInterface::compileCompute,
     &CompilerInterface::releaseCompute, AllocationTag::ComputeKernel, false, true, 5, "Compute Shader", "CS"},
}};
// clang-format on

constexpr const CompileTraits& CompileTraitsOf(Stage stage) {
    return kCompileTraits[static_cast<uint32_t>(stage)];
}

}  // namespace CORE
