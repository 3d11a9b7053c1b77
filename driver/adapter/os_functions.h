// Functions of the operating system that not every edition of it has.
#pragma once

#include <cstdint>

enum class OsFunction : uint8_t {
    DispatchMessage,
    EnumChildWindows,
    GetDisplayConfigBufferSizes,
    GetMessage,
    GetWindowRect,
    IsChild,
    QueryDisplayConfig,
    EnumDisplayDevices,
    MessageBox,
    PostThreadMessage,
    TranslateMessage,
    OleRun,
};

// Null when the running system lacks it.
void* FindOsFunction(OsFunction function);

template <class Function>
Function FindOsFunction(OsFunction function) {
    return reinterpret_cast<Function>(FindOsFunction(function));
}
