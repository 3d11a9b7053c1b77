// What the runtime gives to create a shader, kept for later compiles, and the name that it has in the cache.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/stage.h"
#include "driver/shadercache/keys.h"

#include <array>
#include <vector>

namespace CORE {

// Tokens begin with their version, whose upper half is the stage, and their length.
inline bool IsCodeOf(Stage stage, const UINT* code) {
    return code && code[0] >> 16 == static_cast<uint32_t>(stage) && code[1] >= 2;
}

// A source that owns what it points to.
class ShaderSourceCopy {
public:
    explicit ShaderSourceCopy(const ShaderSource& other);
    ShaderSourceCopy(const ShaderSourceCopy&) = delete;
    ShaderSourceCopy& operator=(const ShaderSourceCopy&) = delete;

    const ShaderSource& Get() const { return source_; }

private:
    using Signature = std::vector<D3D11_1DDIARG_SIGNATURE_ENTRY>;

    std::vector<UINT> code_;
    Signature input_, output_, patchConstants_;
    std::vector<D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY> declaration_;
    std::vector<UINT> strides_;
    D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES signatures_{};
    D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT streamOutput_{};
    ShaderSource source_;
};

// The hash of all that decides what is compiled.
ShaderCache::Key CacheKeyOf(Stage stage, const ShaderSource& source, const CompileOptions& options);

}  // namespace CORE
