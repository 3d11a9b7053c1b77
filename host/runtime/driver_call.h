// The way into the driver, for the runtime that the host plays.
#pragma once

#include "host/kernel/faults.h"

#include <string_view>
#include <type_traits>

namespace host {

// Exceptions have to stay in the driver: the runtime knows none.
template <class Result, class... Parameters>
Result CallDriver(std::string_view name, Result(DDI_CALL* function)(Parameters...),
                  std::type_identity_t<Parameters>... arguments) {
    try {
        return function(arguments...);
    } catch (...) {
        ReportException(name);
        if constexpr (std::is_same_v<Result, HRESULT>) return E_UNEXPECTED;
        return Result();
    }
}

}  // namespace host
