/*
 * Builds the description of a pretended adapter for the family asked for. DefaultAdapterInfo
 * starts from a fresh AdapterInfo, writes its identity and clock, then sets the bits of kOffered
 * one by one. The two families differ only in their product and family numbers.
 */
#include "host/kernel/default_adapter.h"

#include "kernel_driver/adapter_fields.h"

#include <cstdlib>

namespace host {
namespace {

constexpr std::string_view kDriverKey =
    R"(\Registry\Machine\SYSTEM\CurrentControlSet\Control\Class\{4d36e968-e325-11ce-bfc1-08002be10318}\0000)";
constexpr uint32_t kBusDeviceFunction = 0x000200;  // bus 0, device 2, function 0

constexpr uint16_t kProductKin9 = 18;
constexpr uint16_t kProductKin11 = 29;

constexpr std::array kOffered = {
    adapter_info::kInterface20,       adapter_info::kInterface23,           adapter_info::kInterface24,
    adapter_info::kInterface25,       adapter_info::kInterface26,           adapter_info::kInterface27,
    adapter_info::kInterface28,       adapter_info::kInterface29,           adapter_info::kInterface2A,
    adapter_info::kInterface2B,       adapter_info::kInterface2C,           adapter_info::kPipelineLevel10,
    adapter_info::kPipelineLevel10_1, adapter_info::kPipelineLevel11,       adapter_info::kPipelineLevel11_1,
    adapter_info::kTiledResources,    adapter_info::kLibrariesBesideDriver,
};

}  // namespace

// Whatever is not Kin9 counts as Kin11, here and in DefaultAdapterInfo, so another family needs a
// case in both.
std::string_view NameOf(Family family) {
    return family == Family::Kin9 ? "Kin9" : "Kin11";
}

AdapterInfo DefaultAdapterInfo(Family family) {
    AdapterInfo info;
    info.SetDriverKeyPath(kDriverKey);
    info.Set(adapter_info::kBusDeviceFunction, kBusDeviceFunction);
    const uint16_t product = family == Family::Kin9 ? kProductKin9 : kProductKin11;
    info.Set(adapter_info::kPciDeviceId, product);
    info.Set(adapter_info::kProductFamily, product);
    info.Set(adapter_info::kRenderCoreFamily, static_cast<uint32_t>(family));
    info.Set(adapter_info::kTimestampFrequency, kTimestampFrequency);
    for (const AdapterBit bit : kOffered) info.Set(bit);
    // Only the presence of the variable counts: QUEUE_CALLS=0 switches the layer on as well. It is
    // read anew for each description, so one made earlier keeps what it has.
    if (std::getenv(kQueueCalls)) info.Set(adapter_info::kThreadingLayer);
    return info;
}

}  // namespace host
