/*
 * Lists one SharedShader per identity, under mutex_. Join creates it or counts another user,
 * Forget takes it off the list, and Leave gives it to its last user as the owner. One that is off
 * the list lives on until its users have left.
 */
#include "driver/layers/profile/shaders/shared_shaders.h"

#include "driver/common/made_objects.h"

#include <utility>

namespace {

// One that is being created can't have failed yet.
bool HasFailed(SharedShader& shader, const SharedShaders::Test& mayShare) {
    // It only tries: waiting here would hold up everyone who needs mutex_, which Join has locked.
    const std::unique_lock lock(shader.creation, std::try_to_lock);
    return lock && IsMade(shader.handle) && !mayShare(shader.handle);
}

}  // namespace

SharedShader& SharedShaders::Join(const ShaderIdentity& identity, const Test& mayShare) {
    const std::scoped_lock lock(mutex_);
    const auto found = shaders_.find(identity);
    if (found != shaders_.end()) {
        SharedShader& known = *found->second;
        if (!HasFailed(known, mayShare)) {
            ++known.users;
            return known;
        }
        Unlist(known);
    }
    auto shader = std::make_unique<SharedShader>();
    // This points to the key inside the map, which stays in place when the map grows.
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
