// Kinds of adapters that the same random sequences run on: nearly every fault hides behind one that isn't the default.
#pragma once

#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/driver/postfx/shown_pictures.h"

#include <optional>
#include <vector>

struct AdapterKind {
    const char* name;
    std::vector<AdapterBit> features;
    const char* setting = nullptr;  // that somebody has switched on
    uint64_t memory = 0;            // 0: as much as others have
    bool copiesWait = false;
    bool isPostProcessed = false;
};

// With what belongs to it. Its GPU is ahead at times, and behind at others.
class AdapterOfKind {
public:
    AdapterOfKind(Family family, const AdapterKind& kind) : adapter(Prepare(family, kind)) {
        adapter.kernel.SetGpuPace(host::Pace::Mixed);
    }

private:
    AdapterInfo Prepare(Family family, const AdapterKind& kind) {
        AdapterInfo info = InfoWith(family, kind.features);
        if (kind.setting) setting_.emplace(kind.setting);
        if (kind.memory) info.Set(adapter_info::kLocalMemorySize, kind.memory);
        if (kind.copiesWait) info.Set(adapter_info::kProductFamily, family == Family::Kin9 ? 18 : 26);
        if (kind.isPostProcessed) effects_.emplace(info);
        return info;
    }

    std::optional<SwitchedOn> setting_;
    std::optional<PostProcessed> effects_;

public:
    host::Adapter adapter;
};
