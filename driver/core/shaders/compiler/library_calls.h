// Calls into the compiler library, and the blobs that it writes for the cache.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/family.h"
#include "driver/shadercache/buffer.h"

#include <new>
#include <type_traits>

namespace CORE {

// The library may throw. E_OUTOFMEMORY: the same call may succeed later. E_FAIL: it never will.
template <class... Parameters>
HRESULT CallLibrary(bool(DDI_CALL* entry)(Parameters...), std::type_identity_t<Parameters>... arguments) {
    try {
        return entry(arguments...) ? S_OK : E_FAIL;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_FAIL;
    }
}

// The library writes blobs into memory that the cache frees.
inline void* DDI_CALL AllocateBlob(uint32_t size) {
    return new (std::nothrow) std::byte[size];
}

// What an entry writes that ends with (allocate, data, size). Empty when it fails.
template <class... Parameters>
ShaderCache::Buffer Serialize(bool(DDI_CALL* entry)(Parameters...), auto... arguments) {
    void* data = nullptr;
    uint32_t size = 0;
    const HRESULT hr = CallLibrary(entry, arguments..., AllocateBlob, &data, &size);
    ShaderCache::Buffer blob;
    if (data) blob.Reset(size, data);
    return Succeeded(hr) ? blob : ShaderCache::Buffer();
}

}  // namespace CORE
