// What queries of a performance tool do beside ordinary ones: the metrics library measures, and the tool gets the
// address of what it asked for.
#pragma once

#include "driver/core/queries/metrics_link.h"
#include "driver/core/queries/query_kinds.h"

#include <memory>

namespace CORE {

struct Device;

class MetricsQuery {
public:
    explicit MetricsQuery(Device& device) : device_(device) {}
    virtual ~MetricsQuery() = default;
    MetricsQuery(const MetricsQuery&) = delete;

    // Before anything else. A query that fails here is of no use.
    virtual HRESULT Open() { return S_OK; }

    // What the batch has to say. False: nobody could write it.
    virtual bool Begin() { return true; }
    virtual bool End() { return true; }

    // Asked once the GPU has passed the end; or never will, and then the results are zeros. False while the library has
    // none.
    virtual bool HasResults([[maybe_unused]] bool passedEnd) { return true; }

    // What the tool gets the address of, for as long as the query lives.
    virtual const void* Data() const { return nullptr; }

protected:
    Device& device_;
};

// Queries of a performance tool, which only devices below the metrics layer have (MetricsLink).
const QueryKind& KindOfToolQuery(D3D10DDI_QUERY number);
HRESULT OpenToolQuery(Device& device, D3D10DDI_QUERY number, std::unique_ptr<MetricsQuery>& query);

}  // namespace CORE
