// Everything behind the runtime's callbacks: the kernel-mode driver with its memory, its contexts
// and its queue of batches. It hands out the two tables of callbacks, tells a test what the driver
// did, and reports as a fault whatever a real machine would not forgive.
//
// Several threads may be in callbacks; they take turns. What a test reads or sets here it does
// while the driver is left alone.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "platform/d3dddi_callbacks.h"
#include "platform/results.h"
#include "simulator/gpu/batch.h"
#include "simulator/gpu/statistics.h"
#include "simulator/media/left_data.h"
#include "simulator/media/media_engine.h"
#include "simulator/media/video_reader.h"
#include "simulator/runtime/adapter_block.h"
#include "simulator/runtime/allocation.h"
#include "simulator/runtime/gpu_queues.h"
#include "simulator/runtime/image.h"

namespace sim {

enum class ECallback {
    Allocate,
    Deallocate,
    SetPriority,
    QueryResidency,
    SetDisplayMode,
    Present,
    Render,
    Lock,
    Unlock,
    Escape,
    CreateOverlay,
    UpdateOverlay,
    FlipOverlay,
    DestroyOverlay,
    CreateContext,
    DestroyContext,
    CreateSemaphore,
    DestroySemaphore,
    WaitForSemaphores,
    SignalSemaphores,
    SetAsyncCallbacks,
    SetDisplayFormat,
    QueryAdapterInfo,
    Any,
};

enum class EExecution {
    AtOnce,
    // A batch runs only when somebody waits for it, or when more than `lag` are left. That shows
    // memory which is used again too early, and contexts that don't wait for each other.
    Lagging,
    // Nothing is drawn; only the write that ends a batch is made. For benchmarks.
    Discarding,
};

struct SSubmission {
    uint32_t node = 0;
    std::vector<uint32_t> words;
    std::vector<D3DDDI_ALLOCATIONLIST> allocations;
    std::vector<D3DDDI_PATCHLOCATIONLIST> patches;
};

// What an overlay was told to show. The rectangles of a flip are empty.
struct SOverlayCall {
    ECallback kind;
    D3DKMT_HANDLE allocation;
    RECT destination;
    RECT source;
    std::vector<uint32_t> privateWords;
};

class CKernelMode {
public:
    explicit CKernelMode(uint32_t generation);
    CKernelMode(const CKernelMode&) = delete;
    ~CKernelMode();

    // --- What a test may set
    CAdapterBlock adapterBlock;
    EExecution execution = EExecution::AtOnce;
    uint32_t lag = 8;
    CGpuQueues queues; // their `seed` says which context goes on when several can
    uint32_t firstCommandBufferSize = 0x10000;
    // How large a command buffer can be that the driver asks for.
    uint32_t largestCommandBufferSize = UINT32_MAX;
    bool (*layOut)(SAllocationRecord& record, const CAdapterBlock& adapter) = LayOut;
    bool keepsSubmissions = false;
    // The commands that the video engine has run, kept if submissions are.
    std::vector<SVideoCommand> videoCommands;
    uint32_t videoErrors = 0; // the value of its error register after each picture
    // The batches of the media pipeline and the enhancement engine, kept if submissions are. The
    // listener hears of each batch when it has run, and may write what its kernels would have.
    std::vector<SMediaBatch> mediaBatches;
    std::function<void(const SMediaBatch&)> onMediaBatch;
    std::map<uint32_t, uint32_t> mediaRegisters;
    uint32_t mediaGeneration = 0; // the generation of the media engines, if it is not the adapter's
    D3DDDI_RESIDENCYSTATUS residency = D3DDDI_RESIDENCYSTATUS_RESIDENTINGPUMEMORY;
    D3DDDI_ROTATION rotation = D3DDDI_ROTATION_IDENTITY;
    // Answers escapes other than the question for the rotation. If it is empty, they succeed and
    // say nothing.
    std::function<HRESULT(std::span<uint8_t> data)> answerEscape;
    // Takes faults. If it is empty, they go to the standard error stream.
    std::function<void(const std::string&)> onFault;
    // Gets the commands of each batch that runs, and each kernel when it runs for the first time.
    // TESK_LISTING=1 in the environment sends them to the standard output.
    std::function<void(const std::string&)> onListing;

    // Lets `count` calls of a kind fail, from call number `number` on (1 is the next).
    void FailCallback(uint32_t number, ECallback kind = ECallback::Any,
        HRESULT result = E_OUTOFMEMORY, uint32_t count = 1);
    // Lets callbacks succeed again. Answers whether a call did fail.
    bool StopFailingCallbacks();

    // Called before each entry that the runtime calls on this thread, and after each of a device's.
    static void BeginEntry();
    void EndEntry(HRESULT answer) const;

    // Runs whatever is queued.
    void Finish();

    // For a runtime that queues the program's calls. Queued calls may name memory that a discard
    // replaces meanwhile, so nobody gets that memory until they are made and their batch has run.
    void NoteQueuedCall();
    void NoteMadeCall();

    // --- What the driver is given
    HANDLE AdapterHandle() { return &adapterHandle_; }
    HANDLE DeviceHandle() { return &deviceHandle_; }
    static const D3DDDI_ADAPTERCALLBACKS& AdapterCallbacks();
    static const D3DDDI_DEVICECALLBACKS& DeviceCallbacks();

    // --- What the driver did
    uint32_t Calls(ECallback kind) const { return calls_[static_cast<size_t>(kind)]; }
    const SStatistics& Statistics() const { return statistics_; }
    const std::vector<SSubmission>& Submissions() const { return submissions_; }
    const std::vector<SOverlayCall>& OverlayCalls() const { return overlayCalls_; }
    const SImage& Screen() const { return screen_; } // what was presented last
    CAllocation* FindAllocation(D3DKMT_HANDLE handle) const;
    std::vector<D3DKMT_HANDLE> AllocationsOf(HANDLE resource) const;
    size_t CountAllocations() const;
    size_t CountAllocatedBytes() const;
    // Counts allocations, resources, contexts, semaphores and overlays.
    size_t CountOpenObjects() const;

private:
    struct SContext;
    struct SQueuedBatch;
    struct SHandle {
        CKernelMode* self;
    };
    struct SFailure {
        uint32_t countdown = 0;
        ECallback kind = ECallback::Any;
        HRESULT result = S_OK;
        uint32_t count = 0;
        bool hasHappened = false;
    };

    template <ECallback kKind, auto kMember, class Argument>
    static HRESULT Enter(HANDLE handle, Argument argument);
    bool MustFail(ECallback kind);
    void Report(const std::string& fault) const;

    HRESULT QueryAdapterInfo(const D3DDDICB_QUERYADAPTERINFO* query);
    HRESULT Escape(const D3DDDICB_ESCAPE* escape);
    HRESULT SetDisplayMode(D3DDDICB_SETDISPLAYMODE* mode);
    HRESULT Present(const D3DDDICB_PRESENT* present);
    HRESULT CreateOverlay(D3DDDICB_CREATEOVERLAY* overlay);
    HRESULT UpdateOverlay(const D3DDDICB_UPDATEOVERLAY* update);
    HRESULT FlipOverlay(const D3DDDICB_FLIPOVERLAY* flip);
    HRESULT DestroyOverlay(const D3DDDICB_DESTROYOVERLAY* overlay);
    void ShowOverlay(ECallback kind, D3DKMT_HANDLE overlay, const D3DDDI_KERNELOVERLAYINFO& info);
    HRESULT CreateSemaphore(D3DDDICB_CREATESYNCHRONIZATIONOBJECT* semaphore);
    HRESULT DestroySemaphore(const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT* semaphore);
    template <class Request>
    HRESULT UseSemaphores(const Request* request);
    template <class Argument>
    HRESULT Accept(Argument) {
        return S_OK;
    }

    // These are implemented in kernel_mode_memory.cpp.
    HRESULT Allocate(D3DDDICB_ALLOCATE* request);
    HRESULT Deallocate(const D3DDDICB_DEALLOCATE* request);
    HRESULT SetPriority(const D3DDDICB_SETPRIORITY* request);
    HRESULT QueryResidency(const D3DDDICB_QUERYRESIDENCY* request);
    HRESULT Lock(D3DDDICB_LOCK* request);
    HRESULT Unlock(const D3DDDICB_UNLOCK* request);
    CAllocation& Allocation(D3DKMT_HANDLE handle) const;
    template <class Request>
    std::vector<D3DKMT_HANDLE> HandlesOf(const Request& request) const;
    D3DKMT_HANDLE AddAllocation(const SAllocationRecord& record, void* systemMemory);
    uint32_t FindAddress(uint32_t size);
    D3DKMT_HANDLE Rename(D3DKMT_HANDLE handle, bool isUnreferenced);

    // These are implemented in kernel_mode_batches.cpp.
    HRESULT CreateContext(D3DDDICB_CREATECONTEXT* request);
    HRESULT DestroyContext(const D3DDDICB_DESTROYCONTEXT* request);
    HRESULT Render(D3DDDICB_RENDER* request);
    SContext& Context(HANDLE handle) const;
    void Queue(SContext& context, const D3DDDICB_RENDER& request);
    // Runs batches after a submission, as far as `execution` says.
    void GoOn();
    // The last batch of each context that uses an allocation.
    using LastBatches = std::map<const void*, uint64_t>;
    bool HasRun(const LastBatches& batches) const;
    bool HasRunNext(const void* context, uint64_t number) const;
    void WaitFor(const LastBatches& batches);
    void RunBatch(const SQueuedBatch& queued);
    void Run(const SQueuedBatch& queued);
    void RunOnMediaEngine(const SQueuedBatch& queued);
    void RunOnVideoEngine(const SQueuedBatch& queued);

    std::recursive_mutex mutex_;
    SHandle adapterHandle_{this};
    SHandle deviceHandle_{this};
    std::array<uint32_t, static_cast<size_t>(ECallback::Any) + 1> calls_ = {};
    SFailure failure_;

    D3DKMT_HANDLE nextHandle_ = 0x40000040;
    uint32_t nextAddress_ = kFirstAllocationAddress;
    std::map<D3DKMT_HANDLE, std::shared_ptr<CAllocation>> allocations_;
    std::map<HANDLE, D3DKMT_HANDLE> resources_; // by the runtime's handle of the resource
    uint64_t queuedCalls_ = 0;
    uint64_t madeCalls_ = 0;
    std::map<HANDLE, std::shared_ptr<SContext>> contexts_;
    std::map<D3DKMT_HANDLE, std::shared_ptr<SSemaphore>> semaphores_;
    std::set<D3DKMT_HANDLE> overlays_;
    std::vector<SOverlayCall> overlayCalls_;

    std::vector<SSubmission> submissions_;
    CLeftData leftData_;
    SStatistics statistics_;
    SImage screen_;
};

} // namespace sim
