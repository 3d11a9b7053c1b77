// Requests that wait for the next object which their thread creates.
#pragma once

#include "driver/core/extensions/request_record.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

namespace CORE {

// What a request applies to.
enum class RequestTarget : uint8_t {
    Nothing,  // it is accepted, but this driver has no use for it
    Device,   // at once
    AnyObject,
    Rasterizer,
    Sampler,
    PixelShader,
    ResourceOrView,
};

struct Request {
    RequestTarget target{};
    uint32_t code = 0;  // of namespace state_request or resource_request
    std::array<uint32_t, 16> arguments{};

    // In the application's memory, or anywhere.
    void* Address(size_t index) const { return reinterpret_cast<void*>(uintptr_t{arguments[index]}); }
};

class PendingRequests {
public:
    // The one test that an object pays which no request concerns.
    bool Any() const { return count_.load(std::memory_order_relaxed) != 0; }

    // A thread has one of each tag. A new one takes the place of the last, even when it doesn't wait itself.
    void Put(RequestTag tag, const Request& request);
    std::optional<Request> Take(RequestTarget target);
    bool HasAnyOfThisThread();

private:
    struct Entry {
        uint32_t thread;
        RequestTag tag;
        Request request;
    };

    std::mutex mutex_;
    std::vector<Entry> entries_;
    std::atomic<size_t> count_ = 0;
};

}  // namespace CORE
