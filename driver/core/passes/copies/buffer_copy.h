// Copies of bytes in linear memory.
#pragma once

#include "driver/core/passes/slice_surface.h"

namespace CORE {

// The ranges don't overlap. Obeys the application's predicate, as a draw does. A failure is reported already.
HRESULT CopyBytes(Device& device, const BytePlace& to, const BytePlace& from, uint32_t size);

}  // namespace CORE
