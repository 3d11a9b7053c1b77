// Exceptions end at the runtime's interface, which knows results only.
#pragma once

#include "ddi/types.h"

#include <new>

// For handlers that catch everything.
inline HRESULT ResultOfException() {
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_UNEXPECTED;
    }
}

// For what others can do without: the makers' libraries may throw anything.
void Try(const auto& work) {
    try {
        work();
    } catch (...) {
    }
}
