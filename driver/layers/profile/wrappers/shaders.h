// Shaders: equal ones are made once. The runtime's memory of each leads to the one that it shares.
#pragma once

#include "driver/applications/replacements.h"
#include "driver/common/made_objects.h"
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/layers/profile/wrappers/library.h"

#include <cstring>
#include <functional>
#include <new>

// The link is the first pointer in the runtime's memory for a shader. It is either null or a use
// of a SharedShader, which that memory holds until LeavesSharedShader gives it back.
struct ForSharedShaders {
    static bool IsWanted(const Profile& profile) { return profile.Has(Feature::SharedShaders); }

    // Null for a shader that the next layer has refused at once: it has written that down in the same place.
    static SharedShader*& LinkOf(D3D10DDI_HSHADER hShader) { return *static_cast<SharedShader**>(hShader.pDrvPrivate); }
    // A handle without memory and one with a null link come back unchanged, so callers needn't
    // tell them apart. LinkOf reads through the handle and must not be asked without memory.
    static D3D10DDI_HSHADER HandleOf(D3D10DDI_HSHADER hShader) {
        const SharedShader* const shared = hShader.pDrvPrivate ? LinkOf(hShader) : nullptr;
        return shared ? shared->handle : hShader;
    }
};

struct UsesSharedShader : ForSharedShaders {
    static auto Call(const auto& next, D3D10DDI_HSHADER hShader, auto... arguments) {
        return next(HandleOf(hShader), arguments...);
    }
};

// --- creation and destruction --------------------------------------------------------------------------------------

// What a shader's own memory takes, wherever it lies.
using RoomOfShader = Steps<AddsRoomForLibrary, MakesRoomFor<uint64_t>>;

// Runs RoomOfShader in place of the slot's own steps. Those begin with MakesRoomForLink, which
// would answer with the room for a link alone, too little for the shader that is created in this
// memory.
inline SIZE_T RoomFor(ProfileDevice& device, const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures) {
    return Rest<&Slots::pfnCalcPrivateShaderSize, RoomOfShader>{device}(code, signatures);
}
// A compute shader brings no signatures, but the size function expects some, so it gets an empty
// record.
inline SIZE_T RoomFor(ProfileDevice& device, const UINT* computeCode) {
    constexpr D3D11_1DDIARG_STAGE_IO_SIGNATURES kNone{};
    return RoomFor(device, computeCode, &kNone);
}
inline SIZE_T RoomFor(ProfileDevice& device, const UINT* code,
                      const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES* signatures) {
    return Rest<&Slots::pfnCalcPrivateTessellationShaderSize, RoomOfShader>{device}(code, signatures);
}
inline SIZE_T RoomFor(ProfileDevice& device, const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation,
                      const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures) {
    return Rest<&Slots::pfnCalcPrivateGeometryShaderWithStreamOutput, RoomOfShader>{device}(creation, signatures);
}

// The next layer sees only the last user go.
inline void Leave(ProfileDevice& device, SharedShader& shader) {
    // What comes back owns the memory behind its handle and has to live until the destruction
    // below is through. A null handle means that this memory was never allocated, so there is
    // nothing to destroy.
    const std::unique_ptr<SharedShader> last = device.sharedShaders.Leave(shader);
    if (last && last->handle.pDrvPrivate) Rest<&Slots::pfnDestroyShader, Steps<AsksLibrary>>{device}(last->handle);
}
struct LeavesShader {
    ProfileDevice* device;
    void operator()(SharedShader* shader) const { Leave(*device, *shader); }
};
using UseOfShader = std::unique_ptr<SharedShader, LeavesShader>;

// With code, the shader itself goes into SharedShader::memory, and the runtime's memory only has
// to hold the link. Without code, SharesShader passes the runtime's memory on as it is, so the
// full size is needed.
struct MakesRoomForLink : ForSharedShaders {
    static SIZE_T Call(const auto& next, const auto* code, const auto* signatures) {
        return code ? next.device.nextBytes.shader : next(code, signatures);
    }
};

// One that failed isn't shared any longer, so that whoever asks next hears of it too.
struct SharesShader : ForSharedShaders {
    static void Call(const auto& next, const auto* code, D3D10DDI_HSHADER hShader, RuntimeHandle hRTShader,
                     const auto*... signatures) {
        if (!hShader.pDrvPrivate) return next(code, hShader, hRTShader, signatures...);
        // Comes before all that can fail: HandleOf and LeavesSharedShader would follow whatever
        // the memory held before.
        LinkOf(hShader) = nullptr;
        if (!code) return next(code, hShader, hRTShader, signatures...);
        const auto create = [&](SharedShader& shader) {
            // If this throws, the handle is still null, which CreateOnce takes to mean that nobody
            // has tried yet.
            shader.memory = std::make_unique<std::byte[]>(RoomFor(next.device, code, signatures...));
            shader.handle = {shader.memory.get()};
            next(code, shader.handle, hRTShader, signatures...);
        };
        try {
            const bool mayShare = next.device.core.mayShareShader(next.device.hDevice, {});
            // The lambda refers to the arguments of this call, so it is passed by reference and
            // must not be kept beyond it.
            Link(next.device, hShader,
                 mayShare ? Share(next.device, ShaderIdentity(code, signatures...), std::ref(create))
                          : MakeAlone(next.device, std::ref(create)));
        } catch (const std::bad_alloc&) {
            // By now UseOfShader has given back any use that was taken, and the link is still
            // null.
            next.device.runtime.coreLayer.pfnSetErrorCb(next.device.hRTCoreLayer, E_OUTOFMEMORY);
        }
    }

private:
    using Creation = std::function<void(SharedShader&)>;

    // What the driver hasn't made may be the profile library's, which has room there.
    static void Link(const ProfileDevice& device, D3D10DDI_HSHADER hShader, UseOfShader shader) {
        // Only the release keeps the use for the runtime's shader. Without it the use ends with
        // this parameter, and the link stays null.
        if (IsMade(shader->handle) || FromLibrary::IsWanted(device.profile)) LinkOf(hShader) = shader.release();
    }

    static UseOfShader MakeAlone(ProfileDevice& device, const Creation& create) {
        UseOfShader shader(new SharedShader, {&device});
        create(*shader);
        return shader;
    }

    static UseOfShader Share(ProfileDevice& device, const ShaderIdentity& identity, const Creation& create) {
        const auto mayShare = [&device](D3D10DDI_HSHADER made) {
            return device.core.mayShareShader(device.hDevice, made);
        };
        for (;;) {
            // Say A and B join the same shader, and A's creation fails. A forgets it and returns,
            // since the failure was reported during A's own call. B waited at the lock and finds a
            // shader that is neither new nor made: it forgets it too, gives up its use at the end
            // of the round and joins again. With the old one forgotten, B can create its own and
            // hear of the failure itself.
            UseOfShader shader(&device.sharedShaders.Join(identity, mayShare), {&device});
            const bool isNew = CreateOnce(*shader, create);
            const bool isMade = IsMade(shader->handle);
            if (!isMade) device.sharedShaders.Forget(*shader);
            if (isNew || isMade) return shader;
        }
    }

    // The lock makes equal requests wait until the first is through. A set handle means that the
    // creation was tried, not that it succeeded, so Share still has to ask IsMade.
    static bool CreateOnce(SharedShader& shader, const Creation& create) {
        const std::scoped_lock lock(shader.creation);
        if (shader.handle.pDrvPrivate) return false;
        create(shader);
        return true;
    }
};

template <App... apps>
struct ReplacesCode : TakesOver {
    static bool IsWanted(const Profile& profile) { return profile.Is(apps...); }
    // Runs behind SharesShader, so shared shaders are told apart by the code that the runtime
    // passed, and the replacement is looked up only when one is really created.
    static void Call(const auto& next, const UINT* code, auto... arguments) {
        next(CodeFor(next.device.profile.app, code), arguments...);
    }
};
using ReplacesPixelCode = ReplacesCode<App::CivilizationVI, App::ReLegion, App::CodeVein>;
using ReplacesVertexCode = ReplacesCode<App::FinalFantasyXV, App::GolfWithYourFriends>;
using ReplacesComputeCode =
    ReplacesCode<App::Battlefield3, App::CivilizationVI, App::BioShockInfinite, App::JediFallenOrder>;

struct LeavesSharedShader : ForSharedShaders {
    static void Call(const auto& next, D3D10DDI_HSHADER hShader) {
        // Clearing the link keeps the use from being given back twice. With a null link the
        // runtime's own handle goes on to the next step.
        SharedShader* const shared = hShader.pDrvPrivate ? std::exchange(LinkOf(hShader), nullptr) : nullptr;
        shared ? Leave(next.device, *shared) : next(hShader);
    }
};

// -------------------------------------------------------------------------------------------------------------------

template <>
struct StepsOf<&Slots::pfnCalcPrivateShaderSize> {
    using All = Steps<MakesRoomForLink, AddsRoomForLibrary, MakesRoomFor<uint64_t>>;
};
template <>
struct StepsOf<&Slots::pfnCreatePixelShader> {
    using All = Steps<SharesShader, AsksLibrary, ReplacesPixelCode, NotesHash>;
};
template <>
struct StepsOf<&Slots::pfnCreateVertexShader> {
    using All = Steps<SharesShader, AsksLibrary, ReplacesVertexCode>;
};
template <>
struct StepsOf<&Slots::pfnCreateComputeShader> {
    using All = Steps<SharesShader, AsksLibrary, ReplacesComputeCode>;
};
// The handle is exchanged first, so that the library and NotesPixelShader get the one that the
// shader was created with.
template <>
struct StepsOf<&Slots::pfnPsSetShader> {
    using All = Steps<UsesSharedShader, AsksLibrary, NotesPixelShader>;
};
template <>
struct StepsOf<&Slots::pfnPsSetShaderWithIfaces> {
    using All = Steps<UsesSharedShader, AsksLibrary, NotesPixelShader>;
};
