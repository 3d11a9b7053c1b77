// The application's predicate: draws and dispatches obey it while it is set.
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/queries/query_object.h"

namespace CORE {
namespace {

constexpr uint32_t kCompareBytes = 4 * SizeOf<MiLoadRegisterMem> + SizeOf<MiPredicate>;
constexpr SpaceNeed kPredicationNeed{.commands = kBarrierBytes + 2 * kStreams * kCompareBytes};

// Compares a counter at the query's end with the same at its begin. An end that the GPU never heard of has counted
// nothing.
void Compare(Device& device, const QueryObject& query, uint32_t place, const MiPredicate& predicate) {
    const bool global = IsGlobalAddress(device, MemoryUsage::RegisterLoad);
    const auto load = [&](Register source, uint32_t offset) {
        const GpuAddress address = AddressOf(*query.memory.buffer, query.memory.offset + offset + place);
        device.commands.stream.Write(MiLoadRegisterMem{source, address, global},
                                     MiLoadRegisterMem{UpperHalf(source), address + 4, global});
    };
    load(Register::PredicateSource0, query.end.isLost ? QueryObject::kBegin : query.EndOffset());
    load(Register::PredicateSource1, QueryObject::kBegin);
    device.commands.stream.Write(predicate);
}

// True when both counters of the stream have grown alike: everything found its place.
void CompareStream(Device& device, const QueryObject& query, uint32_t stream, PredicateLoad load,
                   PredicateCombine combine) {
    Compare(device, query, 16 * stream, {PredicateLoad::Keep, PredicateCombine::Set, PredicateCompare::SourcesEqual});
    Compare(device, query, 16 * stream + 8, {load, combine, PredicateCompare::DeltasEqual});
}

// The predicate holds while the query's result differs from the value. False: it could not be written.
bool WritePredicate(Device& device, const QueryObject& query, BOOL value) {
    if (!query.memory || Failed(EnsureSpace(device, kPredicationNeed))) return false;
    ReferenceAllocation(device, *query.memory.buffer, false);
    EmitBarrier(device, Barrier::FullCacheFlush);

    const PredicateLoad load = value == TRUE ? PredicateLoad::Take : PredicateLoad::TakeInverted;
    if (query.kind.measure == Measure::SampleCount) {
        Compare(device, query, 0, {load, PredicateCombine::Set, PredicateCompare::SourcesEqual});
        return true;
    }
    auto combine = PredicateCombine::Set;
    for (uint32_t left = query.kind.streams, stream = 0; left != 0; left >>= 1, ++stream) {
        if (!(left & 1)) continue;
        CompareStream(device, query, stream, left == 1 ? load : PredicateLoad::Take, combine);
        combine = PredicateCombine::And;
    }
    return true;
}

}  // namespace

void DDI_CALL SetPredication(D3D10DDI_HDEVICE hDevice, D3D10DDI_HQUERY hQuery, BOOL predicateValue) {
    Device& device = DeviceFrom(hDevice);
    device.predicationEnabled.Drop();
    const QueryObject* const query = QueryFrom(hQuery);
    if (!query) return;
    if (!query->kind.IsPredicate()) return ReportError(device, kErrNullArgument, ErrorSite::Predication);
    if (WritePredicate(device, *query, predicateValue)) device.predicationEnabled.Set(device.commands.journal);
}

}  // namespace CORE
