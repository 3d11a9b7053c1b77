// What the adapter-info block holds, as far as the driver reads it, by name. Flags that only companion libraries may
// want have no names: lists of workarounds and the profile library set them by their places.
#pragma once

#include "kernel_driver/adapter_info.h"

namespace adapter_info {

// --- identity ----------------------------------------------------------------------------------------------------
inline constexpr uint32_t kRequestTagValue = 0xF6FE4;
inline constexpr AdapterField<uint32_t> kRequestTag{4};  // written before the query
inline constexpr AdapterField<std::array<char, 512>> kDriverKeyPath{8};
inline constexpr AdapterField<std::array<std::byte, 48>> kPlatformRecord{520};
inline constexpr AdapterField<uint32_t> kProductFamily{520};
inline constexpr AdapterField<uint32_t> kRenderCoreFamily{532};
inline constexpr AdapterField<uint32_t> kPlatformWord540{540};  // passed to an instrumentation tool
inline constexpr AdapterField<uint32_t> kPlatformVariant{548};
inline constexpr AdapterField<uint32_t> kApplicationWords[] = {{1112}, {1108}, kProductFamily, {1124}, {1116}, {1553}};
inline constexpr AdapterField<std::byte> kFeatureTable{568};
inline constexpr AdapterField<std::byte> kWorkaroundTable{788};
inline constexpr AdapterField<std::byte> kSystemInfo{1497};
inline constexpr AdapterField<std::array<AdapterSlice, 10>> kSlices{1610};
inline constexpr AdapterField<RuntimeHandle> kRuntimeAdapter{4265};  // the driver's own copy of hRTAdapter
inline constexpr AdapterField<uint32_t> kBusDeviceFunction{4480};    // one byte each

// --- features ----------------------------------------------------------------------------------------------------
inline constexpr AdapterBit kNoShaderDoubles{576, 8};
inline constexpr AdapterBit kBindingTablePoolRequired{576, 19};
inline constexpr AdapterBit kSavesContextOfDraws{616, 15};
inline constexpr AdapterBit kInterface20{620, 20};  // either bit offers interface 0xB0020
inline constexpr AdapterBit kInterface20Also{620, 21};
inline constexpr AdapterBit kNoDirectFlip{624, 31};
inline constexpr AdapterBit kPipelineLevel10{640, 10};
inline constexpr AdapterBit kPipelineLevel10_1{640, 11};
inline constexpr AdapterBit kInterfaceB000A{640, 12};
inline constexpr AdapterBit kPipelineLevel11{640, 13};  // also free-threaded creation
inline constexpr AdapterBit kPipelineLevel11_1{640, 14};
inline constexpr AdapterBit kPrivateFormats{640, 17};  // 8-bit blocks
inline constexpr AdapterBit kPrivateFloatFormats{640, 18};
inline constexpr AdapterBit kPrivateVolumeFormats{640, 19};
inline constexpr AdapterBit kThreadingLayer{640, 20};
inline constexpr AdapterBit kHardwareBindingTables{640, 22};
inline constexpr AdapterBit kNoEarlySubmission{640, 24};  // Kin11: batches wait until they are full
inline constexpr AdapterBit kStartRegister7300{640, 26};  // Kin11, with kStartRegister7300Also
inline constexpr AdapterBit kNoStartRegister7308{640, 27};
inline constexpr AdapterBit kNv12Decode{672, 31};
inline constexpr AdapterBit kYuy2Decode{676, 0};
inline constexpr AdapterBit kHdrOverlays{680, 25};  // both are needed
inline constexpr AdapterBit kHdr10Overlays{680, 26};
inline constexpr uint16_t kInterfaceWord = 728;
inline constexpr AdapterBit kInterface23{kInterfaceWord, 5};
inline constexpr AdapterBit kInterface24{kInterfaceWord, 6};
inline constexpr AdapterBit kInterface25{kInterfaceWord, 7};
inline constexpr AdapterBit kInterface26{kInterfaceWord, 8};
inline constexpr AdapterBit kInterface27{kInterfaceWord, 9};
inline constexpr AdapterBit kInterface28{kInterfaceWord, 10};
inline constexpr AdapterBit kInterface29{kInterfaceWord, 11};
inline constexpr AdapterBit kInterface2A{kInterfaceWord, 12};
inline constexpr AdapterBit kInterface2B{kInterfaceWord, 13};
inline constexpr AdapterBit kInterface2C{kInterfaceWord, 14};

// --- workarounds -------------------------------------------------------------------------------------------------
inline constexpr AdapterBit kPreemptsCompute{788, 12};  // how finely, kDriverFlags say
inline constexpr AdapterBit kOwnGpuAddresses{792, 20};
inline constexpr AdapterBit kCpuAddressesForGpu{792, 21};  // unless kOwnGpuAddresses is set
inline constexpr AdapterBit kNeverKeepMapped{796, 31};     // the CPU's mappings of memory
inline constexpr AdapterBit kL3ComputeBit9Off{800, 10};
inline constexpr AdapterBit kDataFlushAroundL3{828, 0};
inline constexpr AdapterBit kPixelUavsNeedNoCoherency{832, 13};  // Kin11
inline constexpr AdapterBit kStartRegister7004Bit6{832, 31};
inline constexpr AdapterBit kDummyMediaState{836, 3};
inline constexpr AdapterBit kTiledResources{852, 21};
inline constexpr AdapterBit kOptimisesStencil{864, 20};       // Kin9: stencil tests, for shaders that drop pixels
inline constexpr AdapterBit kChoosesStencilShaders{864, 21};  // Kin9: only for those that gain by it
inline constexpr AdapterBit kSecondNullSurface{936, 24};
inline constexpr AdapterBit kNoEmptyPixelConstants{948, 30};  // Kin9: pixel stages hang without any
inline constexpr AdapterBit kGatherPool{960, 25};
inline constexpr AdapterBit kStartRegister7300Also{960, 27};
inline constexpr AdapterBit kStartRegister7308{960, 28};
inline constexpr AdapterBit kBaseAddressOn3D{992, 21};
inline constexpr AdapterBit kPeriodicStall{1052, 27};  // every 32 primitives

// For single applications. The driver sets these too, by the names of processes.
inline constexpr AdapterBit kMoveBusyConstants{1088, 0};  // before the CPU adds to them
inline constexpr AdapterBit kNoExtraThreads{1088, 2};
inline constexpr AdapterBit kReadsComparedAsDepth{1088, 4};   // graphics stages: texels that are something else
inline constexpr AdapterBit kNearestIntegerSamples{1088, 8};  // in compute shaders
inline constexpr AdapterBit kForceShaderDoubles{1088, 24};
inline constexpr AdapterBit kShadesHiddenByAlpha{1088, 25};   // Kin9: pixels, although blending won't show them
inline constexpr AdapterBit kTwoCompileClasses{1088, 31};     // shaders wait in order, whatever their priority
inline constexpr AdapterBit kPatchesOfHullShader{1092, 1};    // the topology is that, whatever the application says
inline constexpr AdapterBit kCompilesInKnownOrder{1092, 2};   // of the application's profile
inline constexpr AdapterBit kSeparateDecoderSlices{1092, 6};  // each picture has its own memory
inline constexpr AdapterBit kNoThreadingLayer{1092, 10};
inline constexpr AdapterBit kThreadingLayerAnywhere{1092, 11};  // whatever else the process has loaded
inline constexpr AdapterBit kShaderCacheThread{1092, 17};       // also where a device may have no other

// --- driver flags ------------------------------------------------------------------------------------------------
inline constexpr AdapterField<uint32_t> kDriverFlags{1469};
inline constexpr AdapterBit kMetricsLayer{1469, 9};
inline constexpr AdapterBit kLibrariesBesideDriver{1469, 10};

// --- facts without a place of their own in the kernel driver's layout --------------------------------------------

inline constexpr uint16_t kFreeFlags = 4488;                         // a new flag takes the next bit of the last word
inline constexpr AdapterBit kSmallNormalisedFormats{kFreeFlags, 0};  // Kin11: need surface states of their own
inline constexpr AdapterBit kNoSampledHierarchicalDepth{kFreeFlags, 1};  // samplers read the depth surface alone
inline constexpr AdapterBit kHierarchicalDepth16Only{kFreeFlags, 2};     // samplers know it for D16_UNORM alone
inline constexpr AdapterBit kFormatChangeInvalidates{kFreeFlags, 3};     // the texture cache, of what is read
inline constexpr AdapterBit kTallCaptures{kFreeFlags, 5};                // their height is a multiple of 32
inline constexpr AdapterBit kFarCompressedStencil{kFreeFlags, 6};        // its depth lies at a multiple of 2 MiB
inline constexpr AdapterBit kGuardsVertexBuffers{kFreeFlags, 7};         // by a page behind them
inline constexpr AdapterBit kReplaceThreeDMode{kFreeFlags, 8};           // Kin11: the bits without a name too
inline constexpr AdapterBit kForgetsHullStage{kFreeFlags, 9};            // needs it again for each draw
inline constexpr AdapterBit kCompressesOrClears{kFreeFlags, 10};         // Kin9: no surface has both
inline constexpr AdapterBit kNoDomainCache{kFreeFlags, 11};
inline constexpr AdapterBit kExtraState{kFreeFlags, 12};             // Kin11
inline constexpr AdapterBit kPreemptAfterCompute{kFreeFlags, 15};    // Kin9
inline constexpr AdapterBit kFlushesTileCache{kFreeFlags, 16};       // Kin11: beside targets and depth
inline constexpr AdapterBit kInvalidatesWithWrite{kFreeFlags, 17};   // Kin9: read caches
inline constexpr AdapterBit kInvalidatesAfterEmpty{kFreeFlags, 18};  // Kin9: read caches
inline constexpr AdapterBit kNoShaderCache{kFreeFlags, 19};
inline constexpr AdapterBit kReducesBlending{kFreeFlags, 22};  // pixel shaders leave out what blending won't show
inline constexpr AdapterBit kIndependentAlphaOnDemand{kFreeFlags, 23};  // only where alpha blends differently
inline constexpr AdapterBit kNoClampBeforeFloatBlend{kFreeFlags, 24};   // into R11G11B10_FLOAT
inline constexpr AdapterBit kRoundsUOfMirrorsOnly{kFreeFlags, 25};      // texture addresses
inline constexpr AdapterBit kLinksPipelines{kFreeFlags, 27};            // their stages are compiled once more, together

inline constexpr AdapterBit kResendsSmallVertexEntries{kFreeFlags, 30};  // Kin9: of the geometry stage

inline constexpr uint16_t kMoreFreeFlags = 4492;
inline constexpr AdapterBit kResendsBlendForSampleCounts{kMoreFreeFlags, 0};  // while occlusion queries count
inline constexpr AdapterBit kStoresStatisticsLate{kMoreFreeFlags, 1};         // unless they are read back
inline constexpr AdapterBit kDispatchesEmptyGroups{kMoreFreeFlags, 2};        // unless a predicate keeps them off
inline constexpr AdapterBit kPacesPresents{kMoreFreeFlags, 3};             // where the application's profile wants it
inline constexpr AdapterBit kSamplesNoClearedBlocks{kMoreFreeFlags, 4};    // of any colour
inline constexpr AdapterBit kClearsBlocksToZeroOrOne{kMoreFreeFlags, 5};   // in every channel
inline constexpr AdapterBit kClearsSamplesToZeroOrOne{kMoreFreeFlags, 6};  // the same, of multisampled targets
inline constexpr AdapterBit kBlendsWithoutTargets{kMoreFreeFlags, 7};      // pixels that write to views alone
inline constexpr AdapterBit kResendsDepthRange{kMoreFreeFlags, 8};         // with tests of stencil alone
inline constexpr AdapterBit kEntersPixelsLate{kMoreFreeFlags, 10};         // Kin9: their kernels have a second entry
inline constexpr AdapterBit kStallsToMeasure{kMoreFreeFlags, 11};          // times, and samples that pass
inline constexpr AdapterBit kStallsDepthForTimes{kMoreFreeFlags, 12};
inline constexpr AdapterBit kStallsComputeForValues{kMoreFreeFlags, 13};  // that the GPU stores behind its work

inline constexpr AdapterField<uint32_t> kSliceLayout{4496};
inline constexpr AdapterField<uint32_t> kUnitsPerSlice{4500};
inline constexpr AdapterField<uint32_t> kPixelThreads{4504};  // Kin11
inline constexpr AdapterField<uint64_t> kLocalMemorySize{4512};
inline constexpr AdapterField<uint64_t> kSharedMemorySize{4520};
inline constexpr AdapterField<uint16_t> kPciDeviceId{4528};
inline constexpr AdapterField<uint16_t> kPciRevisionId{4530};
inline constexpr AdapterField<std::array<uint32_t, 5>> kStageThreads{4532};      // Kin11: in the order of shader types
inline constexpr AdapterField<std::array<uint32_t, 2>> kScratchFactors{4552};    // Kin11: places of a pixel thread
inline constexpr AdapterField<uint32_t> kVertexSpacePieces{4560};                // of 8 KiB
inline constexpr AdapterField<uint32_t> kTimestampFrequency{4564};               // Hz
inline constexpr AdapterField<std::array<uint32_t, 5>> kInformationWords{4568};  // for whoever asks a query for them

}  // namespace adapter_info

inline std::string_view AdapterInfo::DriverKeyPath() const {
    const auto* path = At(adapter_info::kDriverKeyPath);
    return {path->data(), strnlen(path->data(), path->size())};  // the kernel driver may fill the field to its end
}

inline void AdapterInfo::SetDriverKeyPath(std::string_view path) {
    std::array<char, 512> field{};
    path.copy(field.data(), field.size());
    Set(adapter_info::kDriverKeyPath, field);
}

inline Family AdapterInfo::RenderCoreFamily() const {
    return static_cast<Family>(Get(adapter_info::kRenderCoreFamily));
}

inline bool AdapterInfo::GpuUsesCpuAddresses() const {
    return Has(adapter_info::kCpuAddressesForGpu) && !Has(adapter_info::kOwnGpuAddresses);
}
