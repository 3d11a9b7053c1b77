// Codes of the state commands that other commands look up.
#pragma once

#include <cstdint>

namespace host::code {

// A code is the upper 16 bits of a command's first dword. GpuContext files remembered commands
// under the low 9 bits, so two remembered codes must differ there: 0x7000 takes slot 0, which a
// code 0x7800 would share.
inline constexpr uint16_t kMediaState = 0x7000;
inline constexpr uint16_t kDescriptorLoad = 0x7002;
inline constexpr uint16_t kClearParams = 0x7804;
inline constexpr uint16_t kDepthBuffer = 0x7805;
inline constexpr uint16_t kStencilBuffer = 0x7806;
inline constexpr uint16_t kHierDepthBuffer = 0x7807;
inline constexpr uint16_t kIndexBuffer = 0x780A;
inline constexpr uint16_t kVertexFetch = 0x780C;
inline constexpr uint16_t kMultisample = 0x780D;
inline constexpr uint16_t kColorCalc = 0x780E;
inline constexpr uint16_t kScissor = 0x780F;
inline constexpr uint16_t kVs = 0x7810;
inline constexpr uint16_t kGs = 0x7811;
inline constexpr uint16_t kClip = 0x7812;
inline constexpr uint16_t kSf = 0x7813;
inline constexpr uint16_t kWm = 0x7814;
inline constexpr uint16_t kConstantsPs = 0x7817;
inline constexpr uint16_t kSampleMask = 0x7818;
inline constexpr uint16_t kHs = 0x781B;
inline constexpr uint16_t kTe = 0x781C;
inline constexpr uint16_t kDs = 0x781D;
inline constexpr uint16_t kStreamOut = 0x781E;
inline constexpr uint16_t kSbe = 0x781F;
inline constexpr uint16_t kPs = 0x7820;
inline constexpr uint16_t kClipViewport = 0x7821;
inline constexpr uint16_t kDepthViewport = 0x7823;
inline constexpr uint16_t kBlend = 0x7824;
// Five codes in a row, 0x7826 to 0x782A. ForgetBindingTables walks from this one to
// kBindingTablePs, and the distance from here is the index into TableEdits::inUse.
inline constexpr uint16_t kBindingTableVs = 0x7826;
inline constexpr uint16_t kBindingTablePs = 0x782A;
// The sampler pointers are listed one by one in kStatePointers, so a new one needs a row there as
// well.
inline constexpr uint16_t kSamplersVs = 0x782B;
inline constexpr uint16_t kSamplersHs = 0x782C;
inline constexpr uint16_t kSamplersDs = 0x782D;
inline constexpr uint16_t kSamplersGs = 0x782E;
inline constexpr uint16_t kSamplersPs = 0x782F;
inline constexpr uint16_t kVertexSpaceVs = 0x7830;
inline constexpr uint16_t kVertexSpaceHs = 0x7831;
inline constexpr uint16_t kVertexSpaceDs = 0x7832;
inline constexpr uint16_t kVertexSpaceGs = 0x7833;
// The base for the index into GpuContext::gatherings, which has room for 0x7834 to 0x7838.
inline constexpr uint16_t kGatherVs = 0x7834;
// The distance from here selects one of the five edited tables: 0 for this code, 4 for
// kTableEditPs.
inline constexpr uint16_t kTableEditVs = 0x7843;
inline constexpr uint16_t kTableEditPs = 0x7847;
inline constexpr uint16_t kSystemValues = 0x784A;
inline constexpr uint16_t kTopology = 0x784B;
inline constexpr uint16_t kPsBlend = 0x784D;
inline constexpr uint16_t kDepthStencil = 0x784E;
inline constexpr uint16_t kPsExtra = 0x784F;
inline constexpr uint16_t kRaster = 0x7850;
inline constexpr uint16_t kSwizzle = 0x7851;
inline constexpr uint16_t kComponentPacking = 0x7855;
// Codes from 0x7900 on fall into the upper half of the slots, this one into 0x100.
inline constexpr uint16_t kDrawingRectangle = 0x7900;
inline constexpr uint16_t kSamplePattern = 0x791C;

}  // namespace host::code
