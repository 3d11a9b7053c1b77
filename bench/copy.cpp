// The driver's copies against the C library's.
#include "driver/common/copy.h"
#include "bench/ratio.h"

#include <cstddef>
#include <cstring>
#include <vector>

namespace {

template <auto Copy>
void AgainstMemcpy(benchmark::State& state) {
    const auto bytes = static_cast<uint32_t>(state.range(0));
    std::vector<std::byte> from(bytes), to(bytes);
    CompareWithLimit(
        state, [&] { Copy(to.data(), from.data(), bytes); }, [&] { std::memcpy(to.data(), from.data(), bytes); });
    state.SetBytesProcessed(state.iterations() * bytes);
}

BENCHMARK(AgainstMemcpy<FastMemCopy>)->Name("FastMemCopy")->UseManualTime()->RangeMultiplier(8)->Range(8, 8 << 20);
BENCHMARK(AgainstMemcpy<StreamingCopy>)->Name("StreamingCopy")->UseManualTime()->RangeMultiplier(8)->Range(64, 8 << 20);

}  // namespace
