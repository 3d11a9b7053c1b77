// What the profile library has for this process, as it told an adapter that opened.
#pragma once

#include "companions/profile_library.h"
#include "kernel_driver/adapter_info.h"

#include <memory>
#include <vector>

// Calls one of its functions for this process.
uint32_t AskLibrary(PfnProfileLibrary function, void* payload, uint32_t version = 1);

struct LibraryProfile {
    ProfileFunctions functions;
    uint32_t version;  // of the interface, that both sides know
    ProfileOffer offer;
    uint32_t deviceBytes;  // that the library wants in the memory of each device

    // The driver knows no later version of parameters.
    bool HasParameters() const { return offer.hasParameters && version == 1; }
};

// Null where no library is installed for this process, or where it has nothing.
std::unique_ptr<LibraryProfile> FindLibraryProfile(const AdapterInfo& info);

// The records of one category, in the library's order, and whether it gave them all.
struct ProfileParameters {
    std::vector<ProfileParameter> records;
    bool areComplete = false;
};
ProfileParameters FetchParameters(const LibraryProfile& library, ProfileCategory category);
