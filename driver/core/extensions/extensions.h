// What applications ask of the driver that the runtime's interface has no function for. They create a resource whose
// contents are a request (request_record.h). The device answers or obeys at once, or keeps the request for the next
// object that the same thread creates.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/extensions/draw_requests.h"
#include "driver/core/extensions/object_registry.h"
#include "driver/core/extensions/request_codes.h"

struct ShaderRequest;

namespace CORE {

// The device's part.
struct Extensions {
    explicit Extensions(Device& device) : draws(device) {}

    // Nobody keeps a request who was never asked what requests there are.
    std::atomic<bool> keepsRequests = false;
    std::atomic<bool> keepsEarlyRequests = false;  // of the first two generations

    PendingRequests pending;
    ObjectRegistry objects;
    DrawRequests draws;
    std::atomic<bool> showsAuxiliary = false;  // of resources that were created for it: memory_records.cpp
};

// For CreateResource: whether the contents are a request, which is carried out then, or kept, or refused. A refusal is
// reported.
bool TakeRequestRecord(Device& device, const D3D10_DDIARG_SUBRESOURCE_UP& contents);

// --- for creations --------------------------------------------------------------------------------------------------

// What the thread has asked for the object that it creates now.
inline std::optional<Request> TakeRequest(Device& device, RequestTarget target) {
    PendingRequests& pending = device.extensions->pending;
    if (!pending.Any()) [[likely]]
        return {};
    return pending.Take(target);
}

// The same for a pixel shader.
std::unique_ptr<const ShaderRequest> TakeShaderRequest(Device& device);

// Gives a new object the name that the application wants for it. After a failure there is no such object.
HRESULT NameObject(Device& device, const Request& request, const void* object, Registration& registration);

// The same where anybody asks for it. A failure is reported; `site` is that of the creation.
bool NameIfAsked(Device& device, const Request& request, const void* object, Registration& registration,
                 ErrorSite site);
inline bool NameIfAsked(Device& device, const void* object, Registration& registration, ErrorSite site) {
    const std::optional<Request> request = TakeRequest(device, RequestTarget::AnyObject);
    return !request || NameIfAsked(device, *request, object, registration, site);
}

}  // namespace CORE
