#include "companions/shader_compiler.h"
#include "driver/core/extensions/extensions.h"

namespace CORE {
namespace {

ShaderRequest CustomShader(const std::array<uint32_t, 16>& arguments) {
    const bool isOwn = arguments[1] & 1;
    return {.isOwnProgram = isOwn,
            .customFlags = (arguments[0] & 1) | uint32_t{isOwn} << 1,
            .customWords = {arguments[2], arguments[3], arguments[4], arguments[5]}};
}

// Each shader counts the request down, and the last one takes it away.
ShaderRequest CountedShader(Device& device, Request& request) {
    uint32_t& shaders = request.arguments[0];
    if (shaders == 0) return {};
    if (--shaders != 0) device.extensions->pending.Put(RequestTag::State, request);
    return {.isOwnProgram = true, .shadersToFollow = shaders};
}

}  // namespace

std::unique_ptr<const ShaderRequest> TakeShaderRequest(Device& device) {
    std::optional<Request> request = TakeRequest(device, RequestTarget::PixelShader);
    if (!request) return nullptr;
    if (request->code == state_request::kCustomShader)
        return std::make_unique<const ShaderRequest>(CustomShader(request->arguments));
    if (request->code == state_request::kCountedShaders)
        return std::make_unique<const ShaderRequest>(CountedShader(device, *request));
    return std::make_unique<const ShaderRequest>(ShaderRequest{.isOwnProgram = true});
}

}  // namespace CORE
