// The library's objects and functions. Each object's handle is its address.
#include "host/companions/metrics/reports.h"
#include "host/companions/metrics/results.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace host {
namespace {

constexpr MetricsStatus kDone = 0, kFailed = 1, kNotReady = 2;

// Lives from ContextCreate_1_0 to ContextDelete_1_0. Its state is what the commands written so far
// leave in the GPU's register: each Set writes the whole register, so a change to one field needs
// the others from here.
struct Context {
    MetricsGeneration generation;
    MetricsClientDevice device;
    const MetricsClientFunctions* client;
    MetricsHandle configuration = 0;  // in force
    ToolState state;
};

// Queries, overrides and configurations share this type, which lets one Delete serve them all. It
// refers to its context, so the context must outlive it.
struct Object {
    Context& context;
    MetricsObject kind;

    // Of a query's last end.
    const void* report = nullptr;
    uint64_t sequence = 0;
};

template <class Value>
MetricsHandle HandleOf(Value* value) {
    return reinterpret_cast<MetricsHandle>(value);
}
// The cast checks nothing: a handle must be used with the type that it was made from, Context or
// Object, and before that object is deleted.
template <class Value>
Value& From(MetricsHandle handle) {
    return *reinterpret_cast<Value*>(handle);
}

// --- objects -------------------------------------------------------------------------------------------------------

template <MetricsObject... kinds>
MetricsStatus Create(const MetricsCreation* creation, MetricsHandle* object) {
    // The fold refuses a kind that differs from all of the template's kinds. With CounterQuery and
    // TimestampQuery listed, a TimestampQuery differs from the first but not from the second, so
    // it passes. A refusal leaves the handle unwritten.
    if (((creation->kind != kinds) && ...)) return kFailed;
    *object = HandleOf(new Object{From<Context>(creation->context), creation->kind});
    return kDone;
}

void Delete(MetricsHandle object) {
    Context& context = From<Object>(object).context;
    // Otherwise the context would keep a dead handle, counter queries would still be accepted, and
    // a new configuration at the same address would seem active already.
    if (context.configuration == object) context.configuration = 0;
    delete &From<Object>(object);
}

// Work that the driver hasn't submitted yet is still counted as before.
MetricsStatus Activate(MetricsHandle configuration, const uint32_t*) {
    Context& context = From<Object>(configuration).context;
    if (context.configuration == configuration) return kDone;
    // A failed flush leaves the former configuration in force.
    if (context.client->flush(context.device) != 0) return kFailed;
    context.configuration = configuration;
    return kDone;
}

void GetParameter(MetricsParameter parameter, uint8_t*, MetricsParameterValue* value) {
    // The order must follow the values of MetricsParameter, which serve as indices from 0 to 3.
    constexpr uint32_t kSizes[] = {sizeof(CounterResults), sizeof(CounterReport), sizeof(TimestampResults),
                                   sizeof(TimestampReport)};
    value->number = kSizes[static_cast<uint32_t>(parameter)];
}

// --- commands ------------------------------------------------------------------------------------------------------

ToolState Changed(ToolState state, const MetricsCommandRequest& request) {
    // The state is a copy, so asking for a size changes nothing; only WriteCommands stores the
    // outcome.
    switch (request.kind) {
        case MetricsObject::Override:
            state.isOverridden = request.override.isOn;
            break;
        case MetricsObject::PlainMarker:
            state.marker = request.marker.value;
            state.markerFields = 0;
            break;
        case MetricsObject::ExtendedMarker: {
            const auto& [fields, value] = request.extendedMarker;
            state.marker = value;
            // The sum is kept in eight bits and wraps: fields that add up to 300 leave 44.
            state.markerFields = std::accumulate(fields.begin(), fields.end(), uint8_t{});
            break;
        }
        default:
            break;
    }
    return state;
}

std::vector<uint32_t> CommandsFor(const MetricsCommandRequest& request) {
    const Context& context = From<Context>(request.context);
    CommandWriter writer(context.generation);
    if (request.kind == MetricsObject::CounterQuery)
        writer.Snapshot(request.gpuMemory, request.snapshot);
    else if (request.kind == MetricsObject::TimestampQuery)
        writer.Snapshot(request.gpuMemory, request.timestamp);
    else
        writer.Set(Changed(context.state, request));
    return writer.Commands();
}

MetricsStatus CommandSize(MetricsCommandRequest* request, MetricsCommandSize* size) {
    // For a counter query this builds 44 words, or 176 bytes, at its begin and 50 words, or 200
    // bytes, at its end, which also stores the sequence number.
    size->bytes = CommandsFor(*request).size() * sizeof(uint32_t);
    return kDone;
}

template <class Form>
void NoteEnd(const MetricsCommandRequest& request, const Form& form) {
    if (form.isBegin) return;
    Object& query = From<Object>(form.query);
    query.report = request.cpuMemory;
    query.sequence = form.sequence;
}

MetricsStatus WriteCommands(MetricsCommandRequest* request) {
    Context& context = From<Context>(request->context);
    const std::vector<uint32_t> commands = CommandsFor(*request);
    // The buffer must have exactly the size that CommandSize gives. Both refusals stand before
    // anything is noted, so a failed request leaves query and state as they were.
    if (commands.size() * sizeof(uint32_t) != request->commandBytes) return kFailed;
    if (request->kind == MetricsObject::CounterQuery) {
        // Counters need a configuration in force, at the begin as well as at the end; timestamps
        // don't.
        if (!context.configuration) return kFailed;
        NoteEnd(*request, request->snapshot);
    }
    if (request->kind == MetricsObject::TimestampQuery) NoteEnd(*request, request->timestamp);
    context.state = Changed(context.state, *request);
    std::memcpy(request->commands, commands.data(), request->commandBytes);
    return kDone;
}

// --- data ----------------------------------------------------------------------------------------------------------

CounterResults ResultsOf(const CounterReport& report) {
    const auto& [begin, end, sequence] = report;
    const auto state = std::bit_cast<ToolState>(end.toolState);
    // Unsigned differences stay right when a counter wraps once: from 2^64 - 10 to 5 makes 15.
    return {.ticks = end.ticks - begin.ticks,
            .vertices = end.vertices - begin.vertices,
            .vertexShaders = end.vertexShaders - begin.vertexShaders,
            .pixelShaders = end.pixelShaders - begin.pixelShaders,
            .marker = state.marker,
            .isOverridden = state.isOverridden,
            .markerFields = state.markerFields};
}

TimestampResults ResultsOf(const TimestampReport& report) {
    return {report.begin, report.end};
}

template <class Report>
MetricsStatus ReadResults(const Object& query, const MetricsQueryData& request) {
    if (!query.report) return kNotReady;
    Report report;
    std::memcpy(&report, query.report, sizeof report);
    // The commands store this number behind the other values of the end, so a different one, such
    // as a number left from an earlier use, means that the end isn't reported yet.
    if (report.sequence != query.sequence) return kNotReady;
    const auto results = ResultsOf(report);
    if (request.bytes != sizeof results) return kFailed;
    std::memcpy(request.results, &results, sizeof results);
    return kDone;
}

// The parameters begin with their size; all others are off.
MetricsStatus ReadParameters(const MetricsOverrideData& request) {
    std::memset(request.parameters, 0, request.bytes);
    std::memcpy(request.parameters, &request.bytes, sizeof request.bytes);
    return kDone;
}

MetricsStatus ReadData(const MetricsDataRequest* request) {
    // The request's kind decides here, not the object's own, so the two must match.
    switch (request->kind) {
        case MetricsObject::CounterQuery:
            return ReadResults<CounterReport>(From<Object>(request->object), request->query);
        case MetricsObject::TimestampQuery:
            return ReadResults<TimestampReport>(From<Object>(request->object), request->query);
        case MetricsObject::Override:
            return ReadParameters(request->override);
        default:
            return kFailed;
    }
}

constexpr MetricsFunctions kFunctions = {
    .getParameter = GetParameter,
    .writeCommands = WriteCommands,
    .commandSize = CommandSize,
    .createQuery = Create<MetricsObject::CounterQuery, MetricsObject::TimestampQuery>,
    .deleteQuery = Delete,
    .createOverride = Create<MetricsObject::Override>,
    .deleteOverride = Delete,
    .reserved7 = {},
    .createConfiguration = Create<MetricsObject::Configuration>,
    .activateConfiguration = Activate,
    .reserved11 = nullptr,
    .deleteConfiguration = Delete,
    .readData = ReadData,
};

}  // namespace
}  // namespace host

EXPORTED MetricsStatus ContextCreate_1_0(uint32_t client, MetricsGeneration generation,
                                         const MetricsContextCreation* creation, MetricsHandle* context) {
    // The tests run from left to right, so creation is read only for a Direct3D client of a known
    // generation. A refusal writes neither the functions nor the handle.
    if (client != kMetricsClientDirect3D || generation == MetricsGeneration::Unknown || !creation->client->isEnabled)
        return host::kFailed;
    *creation->functions = host::kFunctions;
    *context =
        host::HandleOf(new host::Context{generation, creation->client->device, creation->clientFunctions, 0, {}});
    return host::kDone;
}

// Frees only the context. Its objects aren't tracked and Delete still reads the context through
// them, so they must be deleted first.
EXPORTED void ContextDelete_1_0(MetricsHandle context) {
    delete &host::From<host::Context>(context);
}
