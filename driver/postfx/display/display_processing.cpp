/*
 * Finds one object for all adapters of a process: the one still in use, else a shim, else a
 * plug-in.
 */
#include "driver/postfx/display/display_processing.h"

#include "driver/postfx/display/plug_in.h"
#include "driver/postfx/display/shim.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"

#include <algorithm>
#include <mutex>

namespace postfx {

std::shared_ptr<DisplayProcessing> FindDisplayProcessing(const AdapterInfo& info) {
    if (!products::kHaveDisplayProcessing.Has(info.Get(adapter_info::kProductFamily))) return nullptr;

    static std::mutex mutex;
    // A weak pointer, so that the object ends with its last holder and the next call searches
    // again.
    static std::weak_ptr<DisplayProcessing> ofProcess;
    const std::scoped_lock lock(mutex);
    std::shared_ptr<DisplayProcessing> found = ofProcess.lock();
    if (!found) found = Shim::Find(info);
    if (!found) found = PlugIn::Find(info);
    ofProcess = found;
    return found;
}

}  // namespace postfx
