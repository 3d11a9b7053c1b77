// Which errors a runtime bears from which function of the driver. At any other it ends the device.
#pragma once

#include "ddi/types.h"

#include <string_view>

namespace host {

// Without a function the error came from a thread of the driver's own. Lack of memory is always borne here: where it has
// cost work, to go on in silence would be worse.
bool IsBorne(std::string_view function, HRESULT error);

}  // namespace host
