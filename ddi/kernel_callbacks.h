// The kernel-thunk callbacks: how the driver reaches memory, residency, submission and its kernel driver.
#pragma once

#include "ddi/types.h"

#include <cstddef>

// Lays out the records that a driver passes to its kernel-thunk callbacks, followed by the table
// of those callbacks. The driver fills in a record, passes its address along with a handle to a
// member of D3DDDI_DEVICECALLBACKS, and afterwards reads the fields marked as out.
// KERNEL_CALLBACKS ties each position in the table to its record. Handles link the calls:
// allocations, contexts, fences and paging queues returned by one record are named in later ones.
// Both sides must agree on each byte; the asserted sizes hold for four-byte pointers, and
// DDI_ALIGN8 puts 64-bit fields on multiples of eight.
struct D3DDDI_ALLOCATIONINFO {
    D3DKMT_HANDLE hAllocation;  // out
    void* pSystemMem;           // the allocation's memory when the driver brings its own
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    // Matters for an allocation that is a primary: the display source it is shown on.
    UINT VidPnSourceId;
    UINT Flags;
};
// Six members of four bytes each; with eight-byte pointers this would fail.
static_assert(sizeof(D3DDDI_ALLOCATIONINFO) == 24);
// Bits for D3DDDI_ALLOCATIONINFO::Flags, which can be joined: 0x3 is a stereo primary.
inline constexpr UINT kAllocationPrimary = 0x1;
inline constexpr UINT kAllocationStereo = 0x2;

// pAllocationInfo points to NumAllocations records, and the callback writes a handle into each of
// them. The private data here belongs to the call as a whole, that in the records to single
// allocations.
struct D3DDDICB_ALLOCATE {
    const void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    RuntimeHandle hResource;  // the runtime's resource, or null
    D3DKMT_HANDLE hKMResource;
    UINT NumAllocations;
    D3DDDI_ALLOCATIONINFO* pAllocationInfo;
};
static_assert(sizeof(D3DDDICB_ALLOCATE) == 24);

// Names its allocations either by hResource, for all that belong to that resource, or by
// NumAllocations entries in HandleList.
struct D3DDDICB_DEALLOCATE {
    RuntimeHandle hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
};

// The first three members lie as in D3DDDICB_DEALLOCATE, but this record goes to a callback of its
// own, entry 46 instead of 1.
struct D3DDDICB_DEALLOCATE2 {
    RuntimeHandle hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
    UINT Flags;
};

// The two arrays run in parallel: pPriorities[i] applies to HandleList[i], so both need
// NumAllocations entries.
struct D3DDDICB_SETPRIORITY {
    RuntimeHandle hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
    const UINT* pPriorities;
};

// The answers go through pResidencyStatus into an array the driver provides, one for each
// allocation. The record itself isn't written, which is why the table can take it as const.
struct D3DDDICB_QUERYRESIDENCY {
    RuntimeHandle hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
    UINT* pResidencyStatus;
};

struct D3DDDICB_SETDISPLAYMODE {
    D3DKMT_HANDLE hPrimaryAllocation;
    UINT PrivateDriverFormatAttribute;
};

// Carries a block of bytes between the driver and its kernel driver. The block isn't const, so an
// answer can come back in it. The device is named in hDevice because the callback's first argument
// is the adapter handle here.
struct D3DDDICB_ESCAPE {
    RuntimeHandle hDevice;
    UINT Flags;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    D3DKMT_HANDLE hContext;
};
static_assert(sizeof(D3DDDICB_ESCAPE) == 20);

struct D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT {
    D3DKMT_HANDLE hSyncObject;
};

// The allocations are given through pResources or through HandleList, and NumAllocations counts
// the entries of the one in use. Entries 22 and 51 of the table share this record. What an offered
// allocation holds may be lost until it is reclaimed.
struct D3DDDICB_OFFERALLOCATIONS {
    const RuntimeHandle* pResources;
    const D3DKMT_HANDLE* HandleList;
    UINT NumAllocations;
    UINT Priority;
    UINT Flags;
};

// Takes back what was offered. pDiscarded receives one BOOL for each entry; where it is true, the
// contents are gone and must be written again before use.
struct D3DDDICB_RECLAIMALLOCATIONS {
    const RuntimeHandle* pResources;
    const D3DKMT_HANDLE* HandleList;
    BOOL* pDiscarded;
    UINT NumAllocations;
};

// A value for the Type field of the record below.
inline constexpr UINT kMonitoredFence = 5;
struct D3DDDICB_CREATESYNCHRONIZATIONOBJECT2 {
    UINT Type;
    UINT Flags;
    DDI_ALIGN8 UINT64 InitialFenceValue;
    // Volatile because the value advances while the CPU reads it, so each look must go to memory;
    // const because the driver only reads through this pointer.
    const volatile UINT64* FenceValueCPUVirtualAddress;  // out
    // The same fence value as seen by the GPU.
    DDI_ALIGN8 UINT64 FenceValueGPUVirtualAddress;       // out
    UINT EngineAffinity;
    // Fills bytes 36 to 71, so that SharedHandle falls on 72.
    std::byte Reserved[36];
    D3DKMT_HANDLE SharedHandle;
    UINT Reserved2;
    DDI_ALIGN8 D3DKMT_HANDLE hSyncObject;  // out
};
// hSyncObject ends at byte 84, and the eight-byte alignment rounds the record up to 88. The two
// offsets below are checked as well, since a wrong length of Reserved could hide in that rounding.
static_assert(sizeof(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2) == 88);
static_assert(offsetof(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2, SharedHandle) == 72);
static_assert(offsetof(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2, hSyncObject) == 80);

inline constexpr UINT kResidencyMustSucceed = 3;  // CantTrimFurther and MustSucceed
// Residency may be reached only after the call returns: the allocations can be used once the fence
// of hPagingQueue has come to PagingFenceValue. AllocationList and PriorityList run in parallel.
struct D3DDDI_MAKERESIDENT {
    D3DKMT_HANDLE hPagingQueue;
    UINT NumAllocations;
    const D3DKMT_HANDLE* AllocationList;
    const UINT* PriorityList;
    UINT Flags;
    // The five members before it end at byte 20, so alignment leaves four unused bytes and this
    // field starts at 24.
    DDI_ALIGN8 UINT64 PagingFenceValue;  // out
    DDI_ALIGN8 UINT64 NumBytesToTrim;    // out
};
static_assert(sizeof(D3DDDI_MAKERESIDENT) == 40);

// Unlike D3DDDI_MAKERESIDENT, this names no paging queue and returns no fence value to wait for.
struct D3DDDICB_EVICT {
    UINT NumAllocations;
    const D3DKMT_HANDLE* AllocationList;
    UINT Flags;
    DDI_ALIGN8 UINT64 NumBytesToTrim;  // out
};
static_assert(sizeof(D3DDDICB_EVICT) == 24);

// FenceValueArray[i] is the value awaited on ObjectHandleArray[i]. With a null hAsyncEvent the
// calling thread itself waits; otherwise the call returns and the event is signaled later.
struct D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU {
    UINT ObjectCount;
    const D3DKMT_HANDLE* ObjectHandleArray;
    const UINT64* FenceValueArray;
    RuntimeHandle hAsyncEvent;
    UINT Flags;
};

// One record serves the GPU's wait and its signal.
struct D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU {
    D3DKMT_HANDLE hContext;
    UINT ObjectCount;
    const D3DKMT_HANDLE* ObjectHandleArray;
    // Aligned although it is a four-byte pointer: it must lie at 16, not at 12 right after
    // ObjectHandleArray.
    DDI_ALIGN8 const UINT64* MonitoredFenceValueArray;
    // Bytes 20 to 79, which bring the record to its asserted 80.
    std::byte Reserved[60];
};
static_assert(sizeof(D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU) == 80);

// The driver sets Priority and PhysicalAdapterIndex and the callback fills the rest. The queue's
// handle then goes into the records that make resident, map or reclaim, and their PagingFenceValue
// is measured against this queue's fence.
struct D3DDDICB_CREATEPAGINGQUEUE {
    UINT Priority;
    D3DKMT_HANDLE hPagingQueue;                          // out
    D3DKMT_HANDLE hSyncObject;                           // out
    // Lets the CPU see without a call whether a PagingFenceValue has been reached. It advances on
    // its own, hence volatile.
    const volatile UINT64* FenceValueCPUVirtualAddress;  // out
    UINT PhysicalAdapterIndex;
};

struct D3DDDI_DESTROYPAGINGQUEUE {
    D3DKMT_HANDLE hPagingQueue;
};

// The memory at pData is for use until Unlock2 is called for the same allocation.
struct D3DDDICB_LOCK2 {
    D3DKMT_HANDLE hAllocation;
    UINT Flags;
    void* pData;  // out
};

struct D3DDDICB_UNLOCK2 {
    D3DKMT_HANDLE hAllocation;
};

inline constexpr UINT64 kProtectionResource = 1;
inline constexpr UINT64 kProtectionInternal = 3;
// Offset and size count pages of 4 KB, while the reserve, free and update records count bytes: 64
// KB are 16 here but 65536 there. The mapping is ready for the GPU once the paging queue's fence
// reaches PagingFenceValue.
struct D3DDDI_MAPGPUVIRTUALADDRESS {
    D3DKMT_HANDLE hPagingQueue;
    DDI_ALIGN8 UINT64 BaseAddress;
    DDI_ALIGN8 UINT64 MinimumAddress;
    DDI_ALIGN8 UINT64 MaximumAddress;
    D3DKMT_HANDLE hAllocation;
    DDI_ALIGN8 UINT64 OffsetInPages;
    DDI_ALIGN8 UINT64 SizeInPages;
    DDI_ALIGN8 UINT64 Protection;
    DDI_ALIGN8 UINT64 DriverProtection;
    UINT Reserved0;
    DDI_ALIGN8 UINT64 Reserved1;
    DDI_ALIGN8 UINT64 VirtualAddress;    // out
    DDI_ALIGN8 UINT64 PagingFenceValue;  // out
};
// Thirteen fields, each starting on a multiple of eight: the three four-byte ones are padded,
// which gives 13 * 8 = 104.
static_assert(sizeof(D3DDDI_MAPGPUVIRTUALADDRESS) == 104);
static_assert(offsetof(D3DDDI_MAPGPUVIRTUALADDRESS, VirtualAddress) == 88);

// Addresses that lead nowhere until they are updated.
struct D3DDDI_RESERVEGPUVIRTUALADDRESS {
    D3DKMT_HANDLE hAdapter;  // 0: the device's
    DDI_ALIGN8 UINT64 BaseAddress;
    DDI_ALIGN8 UINT64 MinimumAddress;
    DDI_ALIGN8 UINT64 MaximumAddress;
    // In bytes, and needed again to free the range.
    DDI_ALIGN8 UINT64 Size;
    DDI_ALIGN8 UINT64 Reserved0[2];
    DDI_ALIGN8 UINT64 VirtualAddress;  // out
    DDI_ALIGN8 UINT64 Reserved1;
};
static_assert(sizeof(D3DDDI_RESERVEGPUVIRTUALADDRESS) == 72);
static_assert(offsetof(D3DDDI_RESERVEGPUVIRTUALADDRESS, VirtualAddress) == 56);

// No handle stands for a range of addresses, so whoever frees it must still know both its start
// and its size.
struct D3DDDICB_FREEGPUVIRTUALADDRESS {
    DDI_ALIGN8 UINT64 BaseAddress;
    DDI_ALIGN8 UINT64 Size;
};

// Points GPU addresses at other memory, in the order of a context's batches: how tiles get theirs.
enum D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION_TYPE : uint32_t {
    D3DDDI_UPDATEGPUVIRTUALADDRESS_MAP = 0,
    D3DDDI_UPDATEGPUVIRTUALADDRESS_UNMAP = 1,
    D3DDDI_UPDATEGPUVIRTUALADDRESS_COPY = 2,
    D3DDDI_UPDATEGPUVIRTUALADDRESS_MAP_PROTECT = 3,
};

struct D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION {
    D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION_TYPE OperationType;
    DDI_ALIGN8 UINT64 BaseAddress;  // or the source of a copy
    DDI_ALIGN8 UINT64 SizeInBytes;
    // Starts at byte 24. Map is its largest member with 40 bytes, so an operation takes 64
    // whatever its type, and an array of mixed operations has even steps.
    union {
        struct {
            D3DKMT_HANDLE hAllocation;
            DDI_ALIGN8 UINT64 AllocationOffsetInBytes;
            DDI_ALIGN8 UINT64 AllocationSizeInBytes;
            DDI_ALIGN8 UINT64 Protection;  // these two with MAP_PROTECT only
            DDI_ALIGN8 UINT64 DriverProtection;
        } Map;
        struct {
            DDI_ALIGN8 UINT64 Protection;
        } Unmap;
        struct {
            // The target of the copy; the source is in BaseAddress and the length in SizeInBytes.
            DDI_ALIGN8 UINT64 DestAddress;
        } Copy;
    };
};
static_assert(sizeof(D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION) == 64);

// Operations points to NumOperations records, which take effect in the order of the work on
// hContext and not at the moment of the call.
struct D3DDDICB_UPDATEGPUVIRTUALADDRESS {
    D3DKMT_HANDLE hContext;
    D3DKMT_HANDLE hFenceObject;
    UINT NumOperations;
    const D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION* Operations;
    DDI_ALIGN8 UINT64 Reserved[2];
    DDI_ALIGN8 UINT64 FenceValue;
    UINT Flags;
};
// Flags ends at byte 44; alignment rounds the record up to 48.
static_assert(sizeof(D3DDDICB_UPDATEGPUVIRTUALADDRESS) == 48);

// For the core layer's callback of this name: the kernel-thunk one isn't for these drivers.
struct D3DDDICB_CREATECONTEXTVIRTUAL {
    UINT NodeOrdinal;
    UINT EngineAffinity;
    UINT Flags;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    // The handle that submissions, GPU waits and signals, address updates and DestroyContext take.
    D3DKMT_HANDLE hContext;  // out
};
static_assert(sizeof(D3DDDICB_CREATECONTEXTVIRTUAL) == 24);

struct D3DDDICB_DESTROYCONTEXT {
    D3DKMT_HANDLE hContext;
};

// The lengths of the two arrays inside D3DDDICB_SUBMITCOMMAND, and so part of its layout: changing
// either one moves the fields behind it.
inline constexpr uint32_t kMaxBroadcastContexts = 64;
inline constexpr uint32_t kMaxWrittenPrimaries = 16;
// Hands a finished piece of GPU commands, given by its GPU address and length, to one or more
// contexts. Only the first BroadcastContextCount and NumPrimaries entries of the built-in arrays
// count, so neither number may exceed its array's length.
struct D3DDDICB_SUBMITCOMMAND {
    DDI_ALIGN8 UINT64 Commands;
    UINT CommandLength;
    UINT Flags;
    UINT BroadcastContextCount;
    // Runs from byte 20 to 275; three more four-byte members then put WrittenPrimaries at 288.
    D3DKMT_HANDLE BroadcastContext[kMaxBroadcastContexts];
    const void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    UINT NumPrimaries;
    D3DKMT_HANDLE WrittenPrimaries[kMaxWrittenPrimaries];
    UINT ForProfilers[11];
    UINT Reserved0;
    UINT NumHistoryBuffers;
    // Points to NumHistoryBuffers handles outside the record, unlike the contexts and primaries,
    // which lie within it.
    const D3DKMT_HANDLE* HistoryBufferArray;
    D3DKMT_HANDLE hSyncToken;
    UINT Reserved1;
};
static_assert(sizeof(D3DDDICB_SUBMITCOMMAND) == 416);
static_assert(offsetof(D3DDDICB_SUBMITCOMMAND, WrittenPrimaries) == 288);
static_assert(offsetof(D3DDDICB_SUBMITCOMMAND, NumHistoryBuffers) == 400);

// Adds a paging queue and its fence to what D3DDDICB_RECLAIMALLOCATIONS holds: reclaimed memory
// may be used once the fence reaches PagingFenceValue. Entries 48 and 52 share this record.
struct D3DDDICB_RECLAIMALLOCATIONS2 {
    D3DKMT_HANDLE hPagingQueue;
    UINT NumAllocations;
    const RuntimeHandle* pResources;
    const D3DKMT_HANDLE* HandleList;
    BOOL* pDiscarded;                    // pResults for pfnReclaimAllocations3Cb
    DDI_ALIGN8 UINT64 PagingFenceValue;  // out
};
static_assert(sizeof(D3DDDICB_RECLAIMALLOCATIONS2) == 32);

// One record for both AcquireResource and ReleaseResource.
struct D3DDDICB_SHAREDRESOURCEUSE {
    UINT Value;
    UINT Reserved[2];
};
static_assert(sizeof(D3DDDICB_SHAREDRESOURCEUSE) == 12);

// KERNEL_CALLBACK(index, name, record). `void`: the driver does not call it.
// clang-format off
#define KERNEL_CALLBACKS(KERNEL_CALLBACK)                                                            \
    KERNEL_CALLBACK(0,  Allocate,                          D3DDDICB_ALLOCATE)                        \
    KERNEL_CALLBACK(1,  Deallocate,                        const D3DDDICB_DEALLOCATE)                \
    KERNEL_CALLBACK(2,  SetPriority,                       const D3DDDICB_SETPRIORITY)               \
    KERNEL_CALLBACK(3,  QueryResidency,                    const D3DDDICB_QUERYRESIDENCY)            \
    KERNEL_CALLBACK(4,  SetDisplayMode,                    const D3DDDICB_SETDISPLAYMODE)            \
    KERNEL_CALLBACK(5,  Present,                           void)                                     \
    KERNEL_CALLBACK(6,  Render,                            void)                                     \
    KERNEL_CALLBACK(7,  Lock,                              void)                                     \
    KERNEL_CALLBACK(8,  Unlock,                            void)                                     \
    KERNEL_CALLBACK(9,  Escape,                            D3DDDICB_ESCAPE)                          \
    KERNEL_CALLBACK(10, CreateOverlay,                     void)                                     \
    KERNEL_CALLBACK(11, UpdateOverlay,                     void)                                     \
    KERNEL_CALLBACK(12, FlipOverlay,                       void)                                     \
    KERNEL_CALLBACK(13, DestroyOverlay,                    void)                                     \
    KERNEL_CALLBACK(14, CreateContext,                     void)                                     \
    KERNEL_CALLBACK(15, DestroyContext,                    const D3DDDICB_DESTROYCONTEXT)            \
    KERNEL_CALLBACK(16, CreateSynchronizationObject,       void)                                     \
    KERNEL_CALLBACK(17, DestroySynchronizationObject,      const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT) \
    KERNEL_CALLBACK(18, WaitForSynchronizationObject,      void)                                     \
    KERNEL_CALLBACK(19, SignalSynchronizationObject,       void)                                     \
    KERNEL_CALLBACK(20, SetAsyncCallbacks,                 void)                                     \
    KERNEL_CALLBACK(21, SetDisplayPrivateDriverFormat,     void)                                     \
    KERNEL_CALLBACK(22, OfferAllocations,                  const D3DDDICB_OFFERALLOCATIONS)          \
    KERNEL_CALLBACK(23, ReclaimAllocations,                D3DDDICB_RECLAIMALLOCATIONS)              \
    KERNEL_CALLBACK(24, CreateSynchronizationObject2,      D3DDDICB_CREATESYNCHRONIZATIONOBJECT2)    \
    KERNEL_CALLBACK(25, WaitForSynchronizationObject2,     void)                                     \
    KERNEL_CALLBACK(26, SignalSynchronizationObject2,      void)                                     \
    KERNEL_CALLBACK(27, PresentMultiPlaneOverlay,          void)                                     \
    KERNEL_CALLBACK(28, LogUMDMarker,                      void)                                     \
    KERNEL_CALLBACK(29, MakeResident,                      D3DDDI_MAKERESIDENT)                      \
    KERNEL_CALLBACK(30, Evict,                             D3DDDICB_EVICT)                           \
    KERNEL_CALLBACK(31, WaitForSynchronizationObjectFromCpu, const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU) \
    KERNEL_CALLBACK(32, SignalSynchronizationObjectFromCpu, void)                                    \
    KERNEL_CALLBACK(33, WaitForSynchronizationObjectFromGpu, const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU) \
    KERNEL_CALLBACK(34, SignalSynchronizationObjectFromGpu, const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU) \
    KERNEL_CALLBACK(35, CreatePagingQueue,                 D3DDDICB_CREATEPAGINGQUEUE)               \
    KERNEL_CALLBACK(36, DestroyPagingQueue,                const D3DDDI_DESTROYPAGINGQUEUE)          \
    KERNEL_CALLBACK(37, Lock2,                             D3DDDICB_LOCK2)                           \
    KERNEL_CALLBACK(38, Unlock2,                           const D3DDDICB_UNLOCK2)                   \
    KERNEL_CALLBACK(39, InvalidateCache,                   void)                                     \
    KERNEL_CALLBACK(40, ReserveGpuVirtualAddress,          D3DDDI_RESERVEGPUVIRTUALADDRESS)          \
    KERNEL_CALLBACK(41, MapGpuVirtualAddress,              D3DDDI_MAPGPUVIRTUALADDRESS)              \
    KERNEL_CALLBACK(42, FreeGpuVirtualAddress,             const D3DDDICB_FREEGPUVIRTUALADDRESS)     \
    KERNEL_CALLBACK(43, UpdateGpuVirtualAddress,           const D3DDDICB_UPDATEGPUVIRTUALADDRESS)   \
    KERNEL_CALLBACK(44, CreateContextVirtual,              void)                                     \
    KERNEL_CALLBACK(45, SubmitCommand,                     const D3DDDICB_SUBMITCOMMAND)             \
    KERNEL_CALLBACK(46, Deallocate2,                       const D3DDDICB_DEALLOCATE2)               \
    KERNEL_CALLBACK(47, SignalSynchronizationObjectFromGpu2, void)                                   \
    KERNEL_CALLBACK(48, ReclaimAllocations2,               D3DDDICB_RECLAIMALLOCATIONS2)             \
    KERNEL_CALLBACK(49, GetResourcePresentPrivateDriverData, void)                                   \
    KERNEL_CALLBACK(50, UpdateAllocationProperty,          void)                                     \
    KERNEL_CALLBACK(51, OfferAllocations2,                 const D3DDDICB_OFFERALLOCATIONS)          \
    KERNEL_CALLBACK(52, ReclaimAllocations3,               D3DDDICB_RECLAIMALLOCATIONS2)             \
    KERNEL_CALLBACK(53, AcquireResource,                   const D3DDDICB_SHAREDRESOURCEUSE)         \
    KERNEL_CALLBACK(54, ReleaseResource,                   const D3DDDICB_SHAREDRESOURCEUSE)         \
    KERNEL_CALLBACK(55, CreateHwContext,                   void)                                     \
    KERNEL_CALLBACK(56, DestroyHwContext,                  void)                                     \
    KERNEL_CALLBACK(57, CreateHwQueue,                     void)                                     \
    KERNEL_CALLBACK(58, DestroyHwQueue,                    void)                                     \
    KERNEL_CALLBACK(59, SubmitCommandToHwQueue,            void)                                     \
    KERNEL_CALLBACK(60, SubmitWaitForSyncObjectsToHwQueue, void)                                     \
    KERNEL_CALLBACK(61, SubmitSignalSyncObjectsToHwQueue,  void)                                     \
    KERNEL_CALLBACK(62, SubmitPresentBltToHwQueue,         void)                                     \
    KERNEL_CALLBACK(63, SubmitPresentToHwQueue,            void)                                     \
    KERNEL_CALLBACK(64, SubmitHistorySequence,             void)
// clang-format on

// The first argument is the runtime's device handle, except for the escape, which takes its adapter handle.
struct D3DDDI_DEVICECALLBACKS {
// The index isn't used here, so a callback's place is decided by its line in the list alone. A
// record of `void` turns into a plain void* parameter, which keeps the place filled and the later
// entries where they belong.
#define KERNEL_CALLBACK(index, name, record) HRESULT(DDI_CALL* pfn##name##Cb)(RuntimeHandle hDevice, record*);
    KERNEL_CALLBACKS(KERNEL_CALLBACK)
#undef KERNEL_CALLBACK
};
// Each member is a function pointer, so there is no padding and the division gives the number of
// entries.
inline constexpr uint32_t kKernelCallbackCount = sizeof(D3DDDI_DEVICECALLBACKS) / sizeof(void*);
static_assert(kKernelCallbackCount == 65);
// The count alone wouldn't notice one entry missing and another added further down; these two
// checks tie names to their numbers.
static_assert(offsetof(D3DDDI_DEVICECALLBACKS, pfnMakeResidentCb) == 29 * sizeof(void*));
static_assert(offsetof(D3DDDI_DEVICECALLBACKS, pfnReclaimAllocations3Cb) == 52 * sizeof(void*));
