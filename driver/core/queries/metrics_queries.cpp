/*
 * Carries out the queries that a performance tool makes through the metrics library. OpenToolQuery
 * looks up a maker by the counter's number, makes the query and hands it over once its Open has
 * succeeded. From then on, a measurement's Begin and End put library commands into the batch that
 * write a report to its memory, which the library turns into results when they are asked for. An
 * override is switched on and off, and a marker stream writes the tool's markers at each End. They
 * reach the library through `device.metrics`, which has to be there first.
 */
#include "driver/core/queries/metrics_queries.h"

#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/queries/metrics_commands.h"

#include <algorithm>
#include <mutex>
#include <span>

namespace CORE {
namespace {

// An object of the library. It goes with its owner.
template <auto MetricsFunctions::* creator, auto MetricsFunctions::* deleter>
class LibraryObject {
public:
    explicit LibraryObject(Device& device) : library_(device.metrics->library) {}
    LibraryObject(const LibraryObject&) = delete;
    ~LibraryObject() {
        const auto remove = library_.functions.*deleter;
        if (handle_ && remove) remove(handle_);
    }

    bool Create(MetricsObject kind) {
        const auto create = library_.functions.*creator;
        const MetricsCreation creation{.context = library_.context, .kind = kind};
        MetricsHandle handle = 0;
        // A handle of 0 stands for none, so a missing function and a failing one both end as
        // failure, and the destructor then has nothing to delete. A second success would overwrite
        // the first handle undeleted, so call this once for each object.
        if (create && create(&creation, &handle) == 0) handle_ = handle;
        return handle_ != 0;
    }

    operator MetricsHandle() const { return handle_; }

private:
    const MetricsLibraryInterface& library_;
    MetricsHandle handle_ = 0;
};
using LibraryQuery = LibraryObject<&MetricsFunctions::createQuery, &MetricsFunctions::deleteQuery>;
using LibraryConfiguration =
    LibraryObject<&MetricsFunctions::createConfiguration, &MetricsFunctions::deleteConfiguration>;
using LibraryOverride = LibraryObject<&MetricsFunctions::createOverride, &MetricsFunctions::deleteOverride>;

bool ReadData(const MetricsLibraryInterface& library, const MetricsDataRequest& request) {
    return library.functions.readData && library.functions.readData(&request) == 0;
}

// --- measurements --------------------------------------------------------------------------------------------------

// The GPU writes a report, and the library makes results of it behind that.
class Measurement : public MetricsQuery {
public:
    using MetricsQuery::MetricsQuery;

    bool End() override {
        // Raised before the command is described: the first Begin carries 1, the first End 2, the
        // next Begin 2 and its End 3.
        ++sequence_;
        return Write(false);
    }

    bool HasResults(bool passedEnd) override {
        if (passedEnd)
            return ReadData(Library(), {.kind = kind_, .object = query_, .query = {0, 1, resultBytes_, Results()}});
        // If the end was not passed, the results are zeros and count as there, so nothing of an
        // earlier measurement is left in them.
        std::memset(Results(), 0, resultBytes_);
        return true;
    }

    const void* Data() const override { return Results(); }

protected:
    const MetricsLibraryInterface& Library() const { return device_.metrics->library; }

    HRESULT OpenAs(MetricsObject kind, MetricsParameter reportBytes, MetricsParameter resultBytes) {
        kind_ = kind;
        reportBytes_ = Ask(reportBytes);
        resultBytes_ = Ask(resultBytes);
        // One allocation holds the report and behind it the results: with 256 and 64 bytes, 320 in
        // all, the results start at 256. The sum is taken in 64 bits, where two 32-bit sizes can't
        // overflow.
        const uint64_t bytes = uint64_t{reportBytes_} + resultBytes_;
        // Both sizes stay 0 if the library has no getParameter, and then there is nothing to
        // measure.
        if (bytes == 0) return D3DERR_NOTAVAILABLE;
        if (const HRESULT hr = CreateHeapMemory(device_, AllocationKind::DataBlob, bytes, memory_); Failed(hr))
            return hr;
        std::memset(memory_.cpuAddress, 0, bytes);
        return query_.Create(kind) ? S_OK : D3DERR_NOTAVAILABLE;
    }

    virtual void Describe(MetricsCommandRequest& request, bool isBegin) const = 0;
    bool Write(bool isBegin) {
        // Both addresses lead to the same memory. Describe adds the part that depends on the kind
        // of query, and EmitMetricsCommands the library's context and the room in the batch.
        MetricsCommandRequest request{.kind = kind_, .gpuMemory = AddressOf(memory_), .cpuMemory = memory_.cpuAddress};
        Describe(request, isBegin);
        return EmitMetricsCommands(device_, request, &memory_);
    }

    LibraryQuery query_{device_};
    uint64_t sequence_ = 1;  // grows with every end

private:
    uint32_t Ask(MetricsParameter parameter) const {
        uint8_t reserved = 0;
        MetricsParameterValue value{};
        if (const auto get = Library().functions.getParameter) get(parameter, &reserved, &value);
        return value.number;
    }
    std::byte* Results() const { return memory_.cpuAddress + reportBytes_; }

    MetricsObject kind_{};
    uint32_t reportBytes_ = 0, resultBytes_ = 0;
    GpuAllocation memory_;
};

class CounterMeasurement final : public Measurement {
public:
    using Measurement::Measurement;

    HRESULT Open() override {
        const HRESULT hr = OpenAs(MetricsObject::CounterQuery, MetricsParameter::CounterReportBytes,
                                  MetricsParameter::CounterResultBytes);
        if (Failed(hr)) return hr;
        // Lets the library flush this device's batch by itself. Each counter measurement of a
        // device sets the same handler, so opening another changes nothing.
        device_.metrics->library.flushHandler = {
            [](void* device) { return FlushDevice(*static_cast<Device*>(device)); }, &device_};
        return configuration_.Create(MetricsObject::Configuration) ? S_OK : D3DERR_NOTAVAILABLE;
    }

    bool Begin() override {
        constexpr uint32_t kReserved = 0;
        const auto activate = Library().functions.activateConfiguration;
        // The configuration has to be active before the begin command is written; if activation
        // fails, none is written.
        return activate && activate(configuration_, &kReserved) == 0 && Write(true);
    }

private:
    void Describe(MetricsCommandRequest& request, bool isBegin) const override {
        request.snapshot = {.query = query_, .sequence = sequence_, .isBegin = isBegin};
    }

    LibraryConfiguration configuration_{device_};  // deleted before the query
};

class TimeMeasurement final : public Measurement {
public:
    using Measurement::Measurement;

    HRESULT Open() override {
        return OpenAs(MetricsObject::TimestampQuery, MetricsParameter::TimestampReportBytes,
                      MetricsParameter::TimestampResultBytes);
    }
    bool Begin() override { return Write(true); }

private:
    void Describe(MetricsCommandRequest& request, bool isBegin) const override {
        request.timestamp = {.query = query_, .sequence = sequence_, .isBegin = isBegin};
    }
};

// --- overrides -----------------------------------------------------------------------------------------------------

class Override final : public MetricsQuery {
public:
    using MetricsQuery::MetricsQuery;

    HRESULT Open() override {
        const MetricsLibraryInterface& library = device_.metrics->library;
        // The library fills the parameters here, and Data shows them to the tool from then on.
        // Both steps have to succeed.
        const bool isOpen = override_.Create(MetricsObject::Override) &&
                            ReadData(library, {.kind = MetricsObject::Override,
                                               .object = override_,
                                               .override = {sizeof parameters_, parameters_.data(), {}}});
        return isOpen ? S_OK : D3DERR_NOTAVAILABLE;
    }

    bool Begin() override { return Switch(true); }
    bool End() override { return Switch(false); }
    const void* Data() const override { return parameters_.data(); }

private:
    // Work before it is none of its business.
    bool Switch(bool isOn) {
        // End comes this way too, so work done under the override is flushed before the command
        // that switches it off is written.
        FlushDevice(device_);
        MetricsCommandRequest request{.kind = MetricsObject::Override};
        request.override = {override_, isOn};
        return EmitMetricsCommands(device_, request);
    }

    LibraryOverride override_{device_};
    alignas(8) std::array<std::byte, ByFamily(264, 520)> parameters_{};
};

// --- markers -------------------------------------------------------------------------------------------------------

// All devices' markers of one end stand together in the library's stream.
constinit std::mutex markerMutex;

class MarkerStream final : public MetricsQuery {
public:
    using MetricsQuery::MetricsQuery;

    HRESULT Open() override {
        markers_.count = 1;
        // Until the tool puts in something else, End writes a single plain marker: 0 first, then
        // one kMarkerStep more each time.
        markers_.markers[0].plain = {.value = 0, .advances = true};
        return S_OK;
    }

    bool End() override {
        const std::scoped_lock lock(markerMutex);
        // Copied so that the number checked is the number used. A count of 0 succeeds without a
        // marker. A failing marker stops the rest, while those before it have been written and
        // advanced.
        const uint32_t count = markers_.count;  // which the tool may change any time
        if (count > markers_.markers.size()) return false;
        return std::ranges::all_of(std::span(markers_.markers).first(count),
                                   [&](ToolMarker& marker) { return Write(marker); });
    }

    const void* Data() const override { return &markers_; }

private:
    bool Write(ToolMarker& marker) {
        MetricsCommandRequest request{};
        switch (marker.kind) {
            case ToolMarker::Kind::Plain:
                request.kind = MetricsObject::PlainMarker;
                request.marker = {marker.plain.value};
                return WriteAndAdvance(request, marker.plain);
            case ToolMarker::Kind::Extended:
                request.kind = MetricsObject::ExtendedMarker;
                // Each field keeps its low 8 bits: 0x123 would go in as 0x23.
                for (size_t i = 0; i < request.extendedMarker.fields.size(); ++i)
                    request.extendedMarker.fields[i] = static_cast<uint8_t>(marker.extended.fields[i]);
                request.extendedMarker.value = marker.extended.value;
                return WriteAndAdvance(request, marker.extended);
        }
        // The kind comes from the tool's data and may be neither of the two.
        return false;
    }

    template <class Form>
    bool WriteAndAdvance(MetricsCommandRequest& request, Form& form) {
        if (!EmitMetricsCommands(device_, request)) return false;
        // Advances after a successful write alone, and in the data that the tool sees, which thus
        // shows the next value and not the one written.
        if (form.advances) form.value += kMarkerStep;
        return true;
    }

    ToolMarkers markers_{};
};

// --- the tool's counters -------------------------------------------------------------------------------------------

template <class Query>
std::unique_ptr<MetricsQuery> Make(Device& device) {
    return std::make_unique<Query>(device);
}

struct ToolQueryRow {
    const QueryKind& kind = query_kinds::kUnknown;
    std::unique_ptr<MetricsQuery> (*make)(Device& device) = nullptr;  // null: the counter has no queries
};
// Found by PlaceOfToolCounter, so the rows have to stand in the order of ToolCounter, with one for
// each. An empty row has the kind kUnknown and no maker.
constexpr std::array<ToolQueryRow, kToolCounters> kToolQueries = {{
    {query_kinds::kLibraryResults, Make<CounterMeasurement>},
    {query_kinds::kLibraryResults, Make<CounterMeasurement>},
    {query_kinds::kLibraryResults, Make<CounterMeasurement>},
    {query_kinds::kLibraryResults, Make<CounterMeasurement>},
    {},  // kernel dump
    {},  // kernel instrumentation
    {query_kinds::kToolData, Make<Override>},
    {},  // device information
    {},  // pixel rate
    {query_kinds::kLibraryResults, Make<TimeMeasurement>},
    {query_kinds::kToolData, Make<MarkerStream>},
    {query_kinds::kUnknown, Make<MetricsQuery>},  // null hardware
    {query_kinds::kUnknown, Make<MetricsQuery>},  // sampling mode
}};

const ToolQueryRow& RowOf(D3D10DDI_QUERY number) {
    // The number has to satisfy IsToolCounter: a smaller one would wrap around to a place far
    // beyond the table.
    return kToolQueries[PlaceOfToolCounter(number)];
}

}  // namespace

const QueryKind& KindOfToolQuery(D3D10DDI_QUERY number) {
    return RowOf(number).kind;
}

HRESULT OpenToolQuery(Device& device, D3D10DDI_QUERY number, std::unique_ptr<MetricsQuery>& query) {
    const auto make = RowOf(number).make;
    if (!make) return D3DERR_NOTAVAILABLE;
    // Kept apart until Open succeeds: after a failure `query` is as it was, and what was opened so
    // far is destroyed with the object.
    std::unique_ptr<MetricsQuery> made = make(device);
    if (const HRESULT hr = made->Open(); Failed(hr)) return hr;
    query = std::move(made);
    return S_OK;
}

}  // namespace CORE
