/*
 * Translates depth-stencil descriptions into test commands and works out in advance whether the
 * stencil buffer can change at all. The reference value is only known at binding, so creation
 * stores answers for any reference, for 0 and for 0xFF, and SetDepthStencilState uses the one that
 * fits to drop needless stencil writes. Binding also sends a colour calc record with the current
 * blend factor, because blend state sets the same pointer. Afterwards it updates the facts and may
 * mark viewports or the geometry shader to be sent again.
 */
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/state/pipeline_facts.h"
#include "driver/core/state/state_creation.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// --- creation ------------------------------------------------------------------------------------------------------

StencilFace FaceOf(const D3D10_DDI_DEPTH_STENCIL_DESC& given, const D3D10_DDI_DEPTH_STENCILOP_DESC& face,
                   bool enabled) {
    // The masks are filled in even for a face that is off; its function and operations then keep
    // the defaults of StencilFace.
    StencilFace result{.testMask = given.StencilReadMask, .writeMask = given.StencilWriteMask};
    if (!enabled) return result;
    result.function = CodeFor(kComparison, face.StencilFunc);
    result.onFail = CodeFor(kStencilOperation, face.StencilFailOp);
    result.onDepthFail = CodeFor(kStencilOperation, face.StencilDepthFailOp);
    result.onPass = CodeFor(kStencilOperation, face.StencilPassOp);
    return result;
}

// Leaves stencilWrite alone, which TranslateDepthStencil sets from WritesStencil. Whatever is
// disabled keeps the defaults of DepthStencilTests.
DepthStencilTests TestsOf(const D3D10_DDI_DEPTH_STENCIL_DESC& given) {
    DepthStencilTests tests;
    if (given.DepthEnable) {
        tests.depthFunction = CodeFor(kComparison, given.DepthFunc);
        // ALWAYS lets each pixel pass, so the test can be off while depth is still written: ALWAYS
        // with a write mask of 1 gives depthTest false and depthWrite true.
        tests.depthTest = given.DepthFunc != D3D10_DDI_COMPARISON_ALWAYS;
        // An equal depth needs no writing.
        tests.depthWrite = given.DepthWriteMask == 1 && given.DepthFunc != D3D10_DDI_COMPARISON_EQUAL;
    }
    if (given.StencilEnable) {
        tests.stencilTest = true;
        tests.doubleSided = given.BackEnable != 0;
        tests.front = FaceOf(given, given.FrontFace, given.FrontEnable);
        tests.back = FaceOf(given, given.BackFace, given.BackEnable);
    }
    return tests;
}

// --- whether the stencil buffer can change -------------------------------------------------------------------------

enum class Outcome { Fails, Passes, Depends };
// What is known of the reference. 0 and 0xFF are the ends of its 8 bits, where some comparisons
// are decided whatever the buffer holds: nothing is below 0 or above 0xFF.
enum class Reference { Any, Zero, Full };

// A depth test that is off counts as passed, so the stencil pass operation is the one that
// applies.
Outcome DepthOutcome(const D3D10_DDI_DEPTH_STENCIL_DESC& given) {
    if (!given.DepthEnable || given.DepthFunc == D3D10_DDI_COMPARISON_ALWAYS) return Outcome::Passes;
    return given.DepthFunc == D3D10_DDI_COMPARISON_NEVER ? Outcome::Fails : Outcome::Depends;
}

// The masked reference is compared with the masked stencil value; without a mask both are 0.
Outcome StencilOutcome(D3D10_DDI_COMPARISON_FUNC function, uint8_t readMask, Reference reference) {
    // The reference is the left side of each comparison: LESS passes when the reference is less
    // than the stencil value. The three flags say that the masked reference equals, is no greater
    // than, or is no less than any masked value.
    const bool isEqual = readMask == 0;
    const bool isLeast = isEqual || reference == Reference::Zero;
    const bool isMost = isEqual || (reference == Reference::Full && readMask == 0xFF);
    const auto when = [](bool decides, Outcome outcome) { return decides ? outcome : Outcome::Depends; };
    switch (function) {
        case D3D10_DDI_COMPARISON_NEVER:
            return Outcome::Fails;
        case D3D10_DDI_COMPARISON_LESS:
            // A full reference fails under any mask. With mask 0x0F it becomes 0x0F, and no masked
            // stencil value is greater.
            return when(isMost || reference == Reference::Full, Outcome::Fails);
        case D3D10_DDI_COMPARISON_EQUAL:
            return when(isEqual, Outcome::Passes);
        case D3D10_DDI_COMPARISON_LESS_EQUAL:
            return when(isLeast, Outcome::Passes);
        case D3D10_DDI_COMPARISON_GREATER:
            // A reference of 0 is never greater than an unsigned value, so the test fails.
            return when(isLeast, Outcome::Fails);
        case D3D10_DDI_COMPARISON_NOT_EQUAL:
            return when(isEqual, Outcome::Fails);
        case D3D10_DDI_COMPARISON_GREATER_EQUAL:
            return when(isMost, Outcome::Passes);
        default:
            return Outcome::Passes;
    }
}

// The operation whose code is 0 counts as leaving the stencil value alone.
bool Changes(D3D10_DDI_STENCIL_OP operation) {
    return CodeFor(kStencilOperation, operation) != 0;
}

// If the stencil test surely fails, only StencilFailOp matters. If both tests surely pass, mayFail
// is false and the first two terms drop out, so StencilPassOp alone decides.
bool FaceWrites(const D3D10_DDI_DEPTH_STENCILOP_DESC& face, Outcome stencil, Outcome depth) {
    const bool mayPass = stencil != Outcome::Fails, mayFail = stencil != Outcome::Passes;
    return (mayFail && Changes(face.StencilFailOp)) ||
           (mayPass && (depth != Outcome::Passes || mayFail) && Changes(face.StencilDepthFailOp)) ||
           (mayPass && (depth != Outcome::Fails || mayFail) && Changes(face.StencilPassOp));
}

// A write mask of 0 protects all bits whatever the operations are. Otherwise one enabled face that
// may write is enough.
bool WritesStencil(const D3D10_DDI_DEPTH_STENCIL_DESC& given, Reference reference) {
    if (!given.StencilEnable || given.StencilWriteMask == 0) return false;
    const auto writes = [&](const D3D10_DDI_DEPTH_STENCILOP_DESC& face) {
        return FaceWrites(face, StencilOutcome(face.StencilFunc, given.StencilReadMask, reference),
                          DepthOutcome(given));
    };
    return (given.FrontEnable && writes(given.FrontFace)) || (given.BackEnable && writes(given.BackFace));
}

HRESULT TranslateDepthStencil(Device&, const D3D10_DDI_DEPTH_STENCIL_DESC& given, DepthStencilState& state) {
    DepthStencilTests tests = TestsOf(given);
    // This has to be set before the dwords are packed below. Binding can drop stencil writes from
    // them later, but doesn't add any.
    tests.stencilWrite = WritesStencil(given, Reference::Any);
    state.tests = tests.Dwords();
    // For example, LESS with a fail operation that changes nothing: at 0xFF the test surely fails,
    // so writesStencilAtFull is false, whatever the pass operation does.
    state.writesStencilAtZero = tests.stencilWrite && WritesStencil(given, Reference::Zero);
    state.writesStencilAtFull = tests.stencilWrite && WritesStencil(given, Reference::Full);
    state.testsStencil = tests.stencilTest;
    state.usesDepthStencil = tests.depthTest || tests.depthWrite || tests.stencilTest;
    // Depth may still be written here, as with ALWAYS, which needs no depth test.
    state.testsStencilAlone = tests.stencilTest && !tests.depthTest;
    return S_OK;
}

constexpr SpaceNeed kDepthStencilNeed{
    .commands = SizeOf<ColorCalcPointer, DepthStencilTests>,
    .dynamic = kStateAlignment + SizeOf<ColorCalcRecord>,
};

}  // namespace

void DDI_CALL CreateDepthStencilState(D3D10DDI_HDEVICE hDevice, const D3D10_DDI_DEPTH_STENCIL_DESC* pDepthDesc,
                                      D3D10DDI_HDEPTHSTENCILSTATE hState, RuntimeHandle) {
    CreateStateObject<DepthStencilState>(hDevice, pDepthDesc, hState.pDrvPrivate, ErrorSite::DepthStencilState,
                                         TranslateDepthStencil);
}

void DDI_CALL DestroyDepthStencilState(D3D10DDI_HDEVICE hDevice, D3D10DDI_HDEPTHSTENCILSTATE hState) {
    ReleaseObject<DepthStencilState>(hDevice, hState.pDrvPrivate);
}

void DDI_CALL SetDepthStencilState(D3D10DDI_HDEVICE hDevice, D3D10DDI_HDEPTHSTENCILSTATE hState, UINT stencilRef) {
    Device& device = DeviceFrom(hDevice);
    const DepthStencilState* const state = StateFrom<DepthStencilState>(hState);
    if (!state) return NoteSent(device, StateGroup::DepthStencil);
    if (Failed(BeginGraphicsCall(device, kDepthStencilNeed))) return;

    // The pointer sent below replaces the one from blend state, so the new record has to carry the
    // same blend factor.
    const HeapSpace colorCalc = device.commands.dynamicHeap.Take(SizeOf<ColorCalcRecord>, kStateAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(colorCalc.cpu), ColorCalcRecord{device.facts.blendFactor}.Dwords());

    DepthStencilTests::Ready tests = state->tests;
    // Only the low 8 bits count: a reference of 0x100 becomes 0 and is treated as 0 in the check
    // below.
    const auto reference = static_cast<uint8_t>(stencilRef);
    DepthStencilTests::SetReference(tests, reference);
    // Any other reference, say 7, keeps the answer for any reference that creation packed into the
    // tests. The writes are dropped from the copy alone, so a later binding with another reference
    // still has them.
    if ((reference == 0 && !state->writesStencilAtZero) || (reference == 0xFF && !state->writesStencilAtFull))
        DepthStencilTests::DropStencilWrites(tests);
    device.commands.stream.Write(ColorCalcPointer{colorCalc.offset});
    device.commands.stream.WriteReady(tests);

    device.facts.testsStencil = state->testsStencil;
    device.facts.usesDepthStencil.Set(device.marks.stateDirty, state->usesDepthStencil, device.facts.makesRectangles);
    // These adapters want the depth range again when stencil is tested without depth. Marking the
    // viewports makes the draw send them in a later step.
    if (state->testsStencilAlone && device.info.Has(adapter_info::kResendsDepthRange))
        device.marks.stateDirty |= MaskOf(StateGroup::Viewports);
    NoteSent(device, StateGroup::DepthStencil);
}

}  // namespace CORE
