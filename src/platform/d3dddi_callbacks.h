// Display driver interface: what the driver calls in the runtime, and the records it passes.
//
// Some records end in fields that this driver doesn't use: a runtime writes its answers there, so
// they must have their room.
#pragma once

#include "platform/d3dddi_types.h"

// --- Adapter

struct D3DDDICB_QUERYADAPTERINFO {
    // The kernel-mode driver answers in these bytes, which is why the pointer isn't const though
    // the callback takes the record as const.
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};

// Left incomplete: a pointer to it is enough for the callback table, where the entry must hold its
// place.
struct D3DDDICB_GETMULTISAMPLEMETHODLIST;

// The runtime fills this table and the driver calls by position, so the order must not change.
struct D3DDDI_ADAPTERCALLBACKS {
    DdiFunction<const D3DDDICB_QUERYADAPTERINFO*> pfnQueryAdapterInfoCb;
    DdiFunction<D3DDDICB_GETMULTISAMPLEMETHODLIST*> pfnGetMultisampleMethodListCb;
};

// --- Allocations

struct D3DDDI_ALLOCATIONINFOFLAGS {
    // A mask for Value, not an index of a bit.
    enum : UINT { Primary = 0x1 };
    UINT Value;
};

// An element of the array in D3DDDICB_ALLOCATE, so its size is also the stride: 40 bytes in a
// 64-bit build. A wrong size would spoil each element after the first.
struct D3DDDI_ALLOCATIONINFO {
    D3DKMT_HANDLE hAllocation; // answered
    const void* pSystemMem;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    D3DDDI_VIDEO_PRESENT_SOURCE_ID VidPnSourceId;
    D3DDDI_ALLOCATIONINFOFLAGS Flags;
};

// One call makes NumAllocations allocations. The array isn't const, because each element gets its
// handle; the private data here is for the call as a whole, apart from that of each element.
struct D3DDDICB_ALLOCATE {
    const void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    HANDLE hResource;
    D3DKMT_HANDLE hKMResource; // answered
    UINT NumAllocations;
    D3DDDI_ALLOCATIONINFO* pAllocationInfo;
};

// Names what is to be freed either by the resource or by a list of handles.
struct D3DDDICB_DEALLOCATE {
    HANDLE hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
};

struct D3DDDICB_SETPRIORITY {
    HANDLE hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
    // Read in step with HandleList: the priority at an index belongs to the handle at the same
    // index.
    const UINT* pPriorities;
};

// The values begin at 1, so a zeroed array holds no valid status before the runtime has answered.
enum D3DDDI_RESIDENCYSTATUS : UINT {
    D3DDDI_RESIDENCYSTATUS_RESIDENTINGPUMEMORY = 1,
    D3DDDI_RESIDENCYSTATUS_RESIDENTINSHAREDMEMORY = 2,
    D3DDDI_RESIDENCYSTATUS_NOTRESIDENT = 3,
};

struct D3DDDICB_QUERYRESIDENCY {
    HANDLE hResource;
    UINT NumAllocations;
    const D3DKMT_HANDLE* HandleList;
    D3DDDI_RESIDENCYSTATUS* pResidencyStatus; // answered, one for each allocation
};

// Masks to be combined in Value: WriteOnly with Discard is 0x82.
struct D3DDDICB_LOCKFLAGS {
    enum : UINT {
        ReadOnly = 0x1,
        WriteOnly = 0x2,
        // Makes the lock fail when the allocation is busy, where it would otherwise wait.
        DonotWait = 0x4,
        IgnoreSync = 0x8,
        LockEntire = 0x10,
        DonotEvict = 0x20,
        AcquireAperture = 0x40,
        Discard = 0x80,
        NoExistingReference = 0x100,
        UseAlternateVA = 0x200,
    };
    UINT Value;
};

struct D3DDDICB_LOCK {
    // Read it back after the call. Work that still names the old handle would not reach the memory
    // that was just locked.
    D3DKMT_HANDLE hAllocation; // a lock that discards may answer another one
    UINT PrivateDriverData;
    UINT NumPages;
    const UINT* pPages;
    void* pData; // answered
    D3DDDICB_LOCKFLAGS Flags;
    uint64_t GpuVirtualAddress; // room for the runtime
};

// Takes an array, so one call can unlock several allocations, though a lock takes one at a time.
struct D3DDDICB_UNLOCK {
    UINT NumAllocations;
    const D3DKMT_HANDLE* phAllocations;
};

// --- Contexts and submission

inline constexpr UINT D3DDDI_MAX_BROADCAST_CONTEXT = 64;

struct D3DDDI_ALLOCATIONLIST {
    // Tells the kernel that the GPU writes to the allocation, so that other work on it is kept in
    // order.
    enum : UINT { WriteOperation = 0x1 };
    D3DKMT_HANDLE hAllocation;
    UINT Value;
};

// Says where a GPU address must be written into the commands. AllocationIndex picks an element of
// the allocation list, and the address of that allocation plus AllocationOffset goes to
// PatchOffset in the command buffer. With an allocation at 0x500000 and an AllocationOffset of
// 0x100, 0x500100 is written.
struct D3DDDI_PATCHLOCATIONLIST {
    UINT AllocationIndex;
    UINT SlotId; // in bits 0 to 23
    UINT DriverId;
    UINT AllocationOffset;
    UINT PatchOffset;
    UINT SplitOffset;
};

struct D3DDDI_CREATECONTEXTFLAGS {
    UINT Value;
};

// The driver fills in the fields before hContext. The buffer and lists that come back are those
// for the first submission.
struct D3DDDICB_CREATECONTEXT {
    UINT NodeOrdinal;
    UINT EngineAffinity;
    D3DDDI_CREATECONTEXTFLAGS Flags;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
    HANDLE hContext; // the runtime fills in this field and those below
    void* pCommandBuffer;
    UINT CommandBufferSize;
    D3DDDI_ALLOCATIONLIST* pAllocationList;
    UINT AllocationListSize;
    D3DDDI_PATCHLOCATIONLIST* pPatchLocationList;
    UINT PatchLocationListSize;
    uint64_t CommandBuffer; // room for the runtime
};

struct D3DDDICB_DESTROYCONTEXT {
    HANDLE hContext;
};

struct D3DDDICB_RENDERFLAGS {
    // A resize bit makes the runtime look at the matching New size below; without it the size
    // asked for has no effect.
    enum : UINT {
        ResizeCommandBuffer = 0x1,
        ResizeAllocationList = 0x2,
        ResizePatchLocationList = 0x4,
        NullRendering = 0x8,
    };
    UINT Value;
};

// Submits the commands and exchanges buffers. After the call the driver must go on in the new
// buffer and lists with their new sizes, since the old ones have been handed over.
struct D3DDDICB_RENDER {
    UINT CommandLength;
    UINT CommandOffset;
    UINT NumAllocations;
    UINT NumPatchLocations;
    void* pNewCommandBuffer;   // answered
    UINT NewCommandBufferSize; // asked for and answered, like the two other sizes
    D3DDDI_ALLOCATIONLIST* pNewAllocationList;
    UINT NewAllocationListSize;
    D3DDDI_PATCHLOCATIONLIST* pNewPatchLocationList;
    UINT NewPatchLocationListSize;
    D3DDDICB_RENDERFLAGS Flags;
    HANDLE hContext;
    // Counts the contexts in the array that get the commands besides hContext; 0 submits to
    // hContext alone.
    UINT BroadcastContextCount;
    // Fixed in size, whatever the count: 512 bytes in a 64-bit build. The fields behind it depend
    // on that.
    HANDLE BroadcastContext[D3DDDI_MAX_BROADCAST_CONTEXT];
    ULONG QueuedBufferCount; // room for the runtime, as are the fields below
    uint64_t NewCommandBuffer;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};

struct D3DDDICB_PRESENT {
    D3DKMT_HANDLE hSrcAllocation;
    D3DKMT_HANDLE hDstAllocation;
    HANDLE hContext;
    UINT BroadcastContextCount;
    HANDLE BroadcastContext[D3DDDI_MAX_BROADCAST_CONTEXT];
};

struct D3DDDICB_SETDISPLAYMODE {
    D3DKMT_HANDLE hPrimaryAllocation;
    UINT PrivateDriverFormatAttribute; // answered
};

// A private message to the kernel-mode driver. The callback takes the record as const, so an
// answer can come only through the bytes behind it.
struct D3DDDICB_ESCAPE {
    HANDLE hDevice;
    D3DDDI_ESCAPEFLAGS Flags;
    void* pPrivateDriverData; // the kernel-mode driver answers in the same bytes
    UINT PrivateDriverDataSize;
    HANDLE hContext;
};

// --- Overlays

struct D3DDDI_KERNELOVERLAYINFO {
    D3DKMT_HANDLE hAllocation;
    RECT DstRect;
    RECT SrcRect;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};

struct D3DDDICB_CREATEOVERLAY {
    D3DDDI_VIDEO_PRESENT_SOURCE_ID VidPnSourceId;
    D3DDDI_KERNELOVERLAYINFO OverlayInfo;
    // The other overlay records name the overlay by this handle, so it must be kept until the
    // overlay is destroyed.
    D3DKMT_HANDLE hKernelOverlay; // answered
};

struct D3DDDICB_UPDATEOVERLAY {
    D3DKMT_HANDLE hKernelOverlay;
    D3DDDI_KERNELOVERLAYINFO OverlayInfo;
};

// Changes the allocation that is shown. The rectangles stay as they are; pfnUpdateOverlayCb
// changes those.
struct D3DDDICB_FLIPOVERLAY {
    D3DKMT_HANDLE hKernelOverlay;
    D3DKMT_HANDLE hSource;
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};

struct D3DDDICB_DESTROYOVERLAY {
    D3DKMT_HANDLE hKernelOverlay;
};

// --- Synchronisation objects

inline constexpr UINT D3DDDI_MAX_OBJECT_WAITED_ON = 32;
// Sizes the array in a record of the interface, as the constant above does, so it is no limit to
// be tuned.
inline constexpr UINT D3DDDI_MAX_OBJECT_SIGNALED = 32;

enum D3DDDI_SYNCHRONIZATIONOBJECT_TYPE : UINT {
    D3DDDI_SYNCHRONIZATION_MUTEX = 1,
    D3DDDI_SEMAPHORE = 2,
};

struct D3DDDI_SYNCHRONIZATIONOBJECTINFO {
    // Chooses the member of the union that counts; Semaphore is read for D3DDDI_SEMAPHORE.
    D3DDDI_SYNCHRONIZATIONOBJECT_TYPE Type;
    union {
        struct {
            UINT MaxCount;
            UINT InitialCount;
        } Semaphore;
        struct {
            // Gives the union its full 64 bytes, where Semaphore needs 8. The record is thus 68
            // bytes, and hSyncObject in the record below is at offset 68.
            UINT Reserved[16];
        } Reserved;
    };
};

struct D3DDDICB_CREATESYNCHRONIZATIONOBJECT {
    D3DDDI_SYNCHRONIZATIONOBJECTINFO Info;
    D3DKMT_HANDLE hSyncObject; // answered
};

struct D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT {
    D3DKMT_HANDLE hSyncObject;
};

// The GPU context waits, not the calling thread: work submitted to it later is held until the
// objects are signalled.
struct D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT {
    HANDLE hContext;
    UINT ObjectCount;
    D3DKMT_HANDLE ObjectHandleArray[D3DDDI_MAX_OBJECT_WAITED_ON];
};

struct D3DDDICB_SIGNALFLAGS {
    UINT Value;
};

struct D3DDDICB_SIGNALSYNCHRONIZATIONOBJECT {
    HANDLE hContext;
    UINT ObjectCount;
    D3DKMT_HANDLE ObjectHandleArray[D3DDDI_MAX_OBJECT_SIGNALED];
    // Behind the whole array, at offset 140 in a 64-bit build, even if ObjectCount is 1.
    D3DDDICB_SIGNALFLAGS Flags;
};

// --- The device callbacks. Their handle is the runtime's handle of the device; only the escape
// wants that of the adapter.

struct D3DDDICB_SETDISPLAYPRIVATEDRIVERFORMAT;

// Reached by position like the other tables, so each entry must stay in place. A record without
// const is one into which the runtime writes an answer, and must be read again after the call.
struct D3DDDI_DEVICECALLBACKS {
    DdiFunction<D3DDDICB_ALLOCATE*> pfnAllocateCb;
    DdiFunction<const D3DDDICB_DEALLOCATE*> pfnDeallocateCb;
    DdiFunction<const D3DDDICB_SETPRIORITY*> pfnSetPriorityCb;
    // Const, since the statuses go to the array behind pResidencyStatus.
    DdiFunction<const D3DDDICB_QUERYRESIDENCY*> pfnQueryResidencyCb;
    DdiFunction<D3DDDICB_SETDISPLAYMODE*> pfnSetDisplayModeCb;
    DdiFunction<const D3DDDICB_PRESENT*> pfnPresentCb;
    DdiFunction<D3DDDICB_RENDER*> pfnRenderCb;
    DdiFunction<D3DDDICB_LOCK*> pfnLockCb;
    DdiFunction<const D3DDDICB_UNLOCK*> pfnUnlockCb;
    DdiFunction<const D3DDDICB_ESCAPE*> pfnEscapeCb;
    DdiFunction<D3DDDICB_CREATEOVERLAY*> pfnCreateOverlayCb;
    DdiFunction<const D3DDDICB_UPDATEOVERLAY*> pfnUpdateOverlayCb;
    DdiFunction<const D3DDDICB_FLIPOVERLAY*> pfnFlipOverlayCb;
    DdiFunction<const D3DDDICB_DESTROYOVERLAY*> pfnDestroyOverlayCb;
    DdiFunction<D3DDDICB_CREATECONTEXT*> pfnCreateContextCb;
    DdiFunction<const D3DDDICB_DESTROYCONTEXT*> pfnDestroyContextCb;
    DdiFunction<D3DDDICB_CREATESYNCHRONIZATIONOBJECT*> pfnCreateSynchronizationObjectCb;
    DdiFunction<const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT*> pfnDestroySynchronizationObjectCb;
    DdiFunction<const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT*> pfnWaitForSynchronizationObjectCb;
    DdiFunction<const D3DDDICB_SIGNALSYNCHRONIZATIONOBJECT*> pfnSignalSynchronizationObjectCb;
    // Tells the runtime whether callbacks may come from a thread of the driver's own. It takes the
    // BOOL itself and no record.
    DdiFunction<BOOL> pfnSetAsyncCallbacksCb;
    // Its record is declared but not defined in this header; the pointer is enough to keep the
    // entry's place.
    DdiFunction<const D3DDDICB_SETDISPLAYPRIVATEDRIVERFORMAT*> pfnSetDisplayPrivateDriverFormatCb;
};
