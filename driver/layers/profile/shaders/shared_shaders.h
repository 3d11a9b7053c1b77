// Applications create equal shaders again and again. The next layer gets the first of them, and the others become users
// of that one.
#pragma once

#include "driver/layers/profile/shaders/shader_identity.h"

#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>

struct SharedShader {
    D3D10DDI_HSHADER handle{};  // the next layer's; none until it is created
    std::mutex creation;        // whoever comes second waits for the first
    std::unique_ptr<std::byte[]> memory;

    uint32_t users = 1;                        // under the lock of all
    const ShaderIdentity* identity = nullptr;  // null: it gets no more users
};

class SharedShaders {
public:
    using Test = std::function<bool(D3D10DDI_HSHADER)>;  // of the next layer's

    // The caller becomes a user of the one for this identity, which may have to be created first. One that has failed
    // stays with those who have it.
    SharedShader& Join(const ShaderIdentity& identity, const Test& mayShare);

    // Who comes from now on gets another one.
    void Forget(SharedShader& shader);

    // Null while others use it.
    std::unique_ptr<SharedShader> Leave(SharedShader& shader);

private:
    void Unlist(SharedShader& shader);

    std::mutex mutex_;
    std::unordered_map<ShaderIdentity, SharedShader*, ShaderIdentity::Hash> shaders_;
};
