/*
 * Takes reports of broken rules to one handler for the whole process, or prints them and aborts
 * when there is none. ExpectFaults puts its own handler in force and later restores the one
 * before. Refused and ResultOf serve steps that may throw: the first carries a failed result up,
 * the second turns it back into a plain HRESULT.
 */
#include "host/kernel/faults.h"

#include "host/gpu/commands/print.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

namespace host {
namespace {

// Within a function, since tests set a handler before main.
struct HandlerInForce {
    std::mutex mutex;
    FaultHandler handler;
};
HandlerInForce& InForce() {
    static HandlerInForce inForce;
    return inForce;
}

struct NamedResult {
    HRESULT result;
    const char* name;
};

constexpr std::array kNamedResults = {
#define NAMED(result)   \
    NamedResult {       \
        result, #result \
    }
    NAMED(S_OK),
    NAMED(E_PENDING),
    NAMED(E_NOTIMPL),
    NAMED(E_FAIL),
    NAMED(E_UNEXPECTED),
    NAMED(E_OUTOFMEMORY),
    NAMED(E_INVALIDARG),
    NAMED(DXGI_ERROR_MORE_DATA),
    NAMED(DXGI_DDI_ERR_WASSTILLDRAWING),
    NAMED(DXGI_DDI_ERR_UNSUPPORTED),
    NAMED(D3DDDIERR_WASSTILLDRAWING),
    NAMED(D3DERR_OUTOFVIDEOMEMORY),
    NAMED(D3DDDIERR_DEVICEREMOVED),
#undef NAMED
};

}  // namespace

void ReportFault(const std::string& text) {
    FaultHandler handler;
    {
        // The handler is copied under the lock and called after it, so that it may itself report a
        // fault or set another handler. With the mutex still held, either would deadlock.
        const std::scoped_lock lock(InForce().mutex);
        handler = InForce().handler;
    }
    // With a handler, ReportFault returns, so callers need an answer to go on with, as
    // RefuseArgument has.
    if (handler) return handler(text);
    std::fprintf(stderr, "The driver broke a rule: %s\n", text.c_str());
    std::abort();
}

FaultHandler SetFaultHandler(FaultHandler handler) {
    const std::scoped_lock lock(InForce().mutex);
    return std::exchange(InForce().handler, std::move(handler));
}

HRESULT RefuseArgument(const std::string& text) {
    ReportFault(text);
    return E_INVALIDARG;
}

// Call it only from within a catch block: the bare throw fetches the exception in flight, and
// without one it ends the program.
void ReportException(std::string_view function) {
    std::string what = "one that is no std::exception";
    try {
        throw;
    } catch (const std::exception& exception) {
        what = exception.what();
    } catch (...) {
    }
    ReportFault(std::string(function) + " lets an exception through: " + what);
}

// The handler points to this object. It may do so at once, because texts is declared before
// before_ and so exists already.
ExpectFaults::ExpectFaults() : before_(SetFaultHandler([this](const std::string& text) { texts.push_back(text); })) {}

// Nested objects have to end in reverse order, or an older handler comes back too early.
ExpectFaults::~ExpectFaults() {
    SetFaultHandler(std::move(before_));
}

Refused::Refused(const std::string& call, HRESULT hr, std::vector<HRESULT> reportedBefore)
    : runtime_error(call + " answered " + NameOf(hr)), result(hr), reported(std::move(reportedBefore)) {}

// Only Refused becomes a result; other exceptions pass through to the caller.
HRESULT ResultOf(const std::function<void()>& steps) {
    try {
        steps();
        return S_OK;
    } catch (const Refused& refused) {
        return refused.result;
    }
}

std::string NameOf(HRESULT hr) {
    for (const auto& [result, name] : kNamedResults) {
        if (result == hr) return name;
    }
    return Hex(static_cast<uint32_t>(hr));
}

}  // namespace host
