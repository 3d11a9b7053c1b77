// Rules of the interface that the driver broke. The host finds them while the driver is on the stack, where nothing can
// be thrown, so it reports them here.
#pragma once

#include "ddi/types.h"

#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace host {

// Ends the program with the text, unless a handler takes it: tests fail with it and go on.
void ReportFault(const std::string& text);
HRESULT RefuseArgument(const std::string& text);  // reports the text as well and answers E_INVALIDARG
void ReportException(std::string_view function);  // the one that is being handled, and came out of the driver

using FaultHandler = std::function<void(const std::string& text)>;
FaultHandler SetFaultHandler(FaultHandler handler);  // returns the one before

// Collects faults instead, while it lives: for tests that expect them.
class ExpectFaults {
public:
    ExpectFaults();
    ~ExpectFaults();
    ExpectFaults(const ExpectFaults&) = delete;

    std::vector<std::string> texts;

private:
    FaultHandler before_;
};

// A call that has to succeed before anything can go on did not.
class Refused : public std::runtime_error {
public:
    Refused(const std::string& call, HRESULT hr, std::vector<HRESULT> reportedBefore = {});
    const HRESULT result;
    const std::vector<HRESULT> reported;  // through the runtime's error callback
};

// The result that a refusal inside the steps ends with; S_OK when there is none.
HRESULT ResultOf(const std::function<void()>& steps);

// "E_FAIL" or "0x80004005", as the reader knows it.
std::string NameOf(HRESULT hr);

}  // namespace host
