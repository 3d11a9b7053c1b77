#include "driver/layers/profile/shaders/shared_shaders.h"

#include <utility>

SharedShader& SharedShaders::Join(const ShaderIdentity& identity) {
    const std::scoped_lock lock(mutex_);
    const auto found = shaders_.find(identity);
    if (found != shaders_.end()) {
        ++found->second->users;
        return *found->second;
    }
    auto shader = std::make_unique<SharedShader>();
    shader->identity = &shaders_.emplace(identity, shader.get()).first->first;
    return *shader.release();
}

void SharedShaders::Forget(SharedShader& shader) {
    const std::scoped_lock lock(mutex_);
    Unlist(shader);
}

std::unique_ptr<SharedShader> SharedShaders::Leave(SharedShader& shader) {
    const std::scoped_lock lock(mutex_);
    if (--shader.users != 0) return nullptr;
    Unlist(shader);
    return std::unique_ptr<SharedShader>(&shader);
}

void SharedShaders::Unlist(SharedShader& shader) {
    if (const ShaderIdentity* const identity = std::exchange(shader.identity, nullptr)) shaders_.erase(*identity);
}
