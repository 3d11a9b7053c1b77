// The way into the driver, for the runtime that the host plays.
#pragma once

#include "host/kernel/faults.h"

#include <string_view>
#include <type_traits>
#include <utility>

namespace host {

// The function of the driver that this thread is in. Empty on the driver's own threads.
class CurrentCall {
public:
    explicit CurrentCall(std::string_view name) : before_(std::exchange(name_, name)) {}
    ~CurrentCall() { name_ = before_; }
    CurrentCall(const CurrentCall&) = delete;

    static std::string_view Name() { return name_; }

private:
    static inline thread_local std::string_view name_;
    const std::string_view before_;
};

// Exceptions have to stay in the driver: the runtime knows none.
template <class Result, class... Parameters>
Result CallDriver(std::string_view name, Result(DDI_CALL* function)(Parameters...),
                  std::type_identity_t<Parameters>... arguments) {
    const CurrentCall current(name);
    try {
        return function(arguments...);
    } catch (...) {
        ReportException(name);
        if constexpr (std::is_same_v<Result, HRESULT>) return E_UNEXPECTED;
        return Result();
    }
}

}  // namespace host
