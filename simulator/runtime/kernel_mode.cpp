#include "simulator/runtime/kernel_mode.h"

#include <algorithm>
#include <cstring>
#include <iostream>
#include <utility>

#include "simulator/eu/refusal.h"

namespace sim {
namespace {

using eu::Refuse;

struct SRotationEscape {
    static constexpr uint32_t kCode = 4;

    uint32_t sizeOfRest, unused, code, moreUnused;
    uint32_t question[4];
    uint32_t isAnswered;
    uint32_t rotation;
};
static_assert(sizeof(SRotationEscape) == 40);

// Checks an escape's size and code: the kernel-mode driver does so before it believes the rest.
void CheckEscape(std::span<const uint8_t> data, UINT flags) {
    constexpr uint32_t kHeaderBytes = 16;
    constexpr struct {
        uint32_t code, size;
        UINT flags;
    } kKnown[] = {{SRotationEscape::kCode, sizeof(SRotationEscape), 1}, {6, 184, 0}};
    uint32_t header[4] = {};
    std::memcpy(header, data.data(), std::min(data.size(), sizeof header));
    const auto known = std::ranges::find(kKnown, header[2], [](const auto& e) { return e.code; });
    if (known == std::end(kKnown) || data.size() != known->size || flags != known->flags ||
        header[0] != data.size() - kHeaderBytes)
        Refuse("an escape of ", data.size(), " bytes with code ", header[2], ", flags ", flags);
}

// Answers a pixel's place as the GPU sees it, so that what is on the screen owes nothing to the
// aperture.
uint8_t* PixelOf(const CAllocation& surface, uint32_t x, uint32_t y) {
    const SAllocationRecord& record = surface.Record();
    const uint32_t column = x * record.bitsPerPixel / 8;
    return &surface.Bytes()[TiledOffset(record.Tiling(), record.pitch[1], column, y)];
}

// Whether the runtime, or a test in its place, has called the driver on this thread.
thread_local bool isOfRuntime = false;
// Whether a callback inside the current entry has said that the device is gone.
thread_local bool isRemoved = false;

HRESULT Watch(HRESULT result) {
    isRemoved |= result == D3DERR_DEVICEREMOVED;
    return result;
}

} // namespace

void CKernelMode::BeginEntry() {
    isOfRuntime = true;
    isRemoved = false;
}

// Reports an entry that fails without saying that the device is gone: the runtime tells the program
// of a lost device only when it hears of it.
void CKernelMode::EndEntry(HRESULT answer) const {
    if (isRemoved && answer < 0 && answer != D3DERR_DEVICEREMOVED)
        Report("an entry hides that the device is gone");
}

CKernelMode::CKernelMode(uint32_t generation) : adapterBlock(generation) {
    isOfRuntime = true;
    queues.onFault = [this](const std::string& fault) { Report(fault); };
    if (std::getenv("TESK_LISTING"))
        onListing = [](const std::string& text) { std::cout << text << std::flush; };
}

CKernelMode::~CKernelMode() = default;

// Every callback goes through here, because no exception may travel through the driver.
template <ECallback kKind, auto kMember, class Argument>
HRESULT CKernelMode::Enter(HANDLE handle, Argument argument) {
    CKernelMode& self = *static_cast<SHandle*>(handle)->self;
    const std::lock_guard lock(self.mutex_);
    try {
        const bool wantsAdapter =
            kKind == ECallback::Escape || kKind == ECallback::QueryAdapterInfo;
        if (handle != (wantsAdapter ? self.AdapterHandle() : self.DeviceHandle()))
            Refuse("the handles of adapter and device are mixed up");
        if (!isOfRuntime)
            Refuse("a callback on a thread of the driver's own, of which the runtime wasn't told");
        ++self.calls_[static_cast<size_t>(kKind)];
        ++self.calls_[static_cast<size_t>(ECallback::Any)];
        const bool mustFail = self.MustFail(kKind);
        // An unlock that has failed could not be done again, so it takes place all the same: only a
        // lost device refuses it.
        if (kKind == ECallback::Unlock || !mustFail) {
            const HRESULT result = (self.*kMember)(argument);
            if (!mustFail)
                return Watch(result);
        }
        return Watch(self.failure_.result);
    } catch (const std::exception& refusal) {
        self.Report("callback " + std::to_string(static_cast<int>(kKind)) + ": " + refusal.what());
        return E_INVALIDARG;
    }
}

const D3DDDI_ADAPTERCALLBACKS& CKernelMode::AdapterCallbacks() {
    static constexpr D3DDDI_ADAPTERCALLBACKS kTable = {
        Enter<ECallback::QueryAdapterInfo, &CKernelMode::QueryAdapterInfo>,
        [](HANDLE, D3DDDICB_GETMULTISAMPLEMETHODLIST*) { return E_NOTIMPL; },
    };
    return kTable;
}

const D3DDDI_DEVICECALLBACKS& CKernelMode::DeviceCallbacks() {
    using enum ECallback;
    using K = CKernelMode;
    static constexpr D3DDDI_DEVICECALLBACKS kTable = {
        Enter<Allocate, &K::Allocate>,
        Enter<Deallocate, &K::Deallocate>,
        Enter<SetPriority, &K::SetPriority>,
        Enter<QueryResidency, &K::QueryResidency>,
        Enter<SetDisplayMode, &K::SetDisplayMode>,
        Enter<Present, &K::Present>,
        Enter<Render, &K::Render>,
        Enter<Lock, &K::Lock>,
        Enter<Unlock, &K::Unlock>,
        Enter<Escape, &K::Escape>,
        Enter<CreateOverlay, &K::CreateOverlay>,
        Enter<UpdateOverlay, &K::UpdateOverlay>,
        Enter<FlipOverlay, &K::FlipOverlay>,
        Enter<DestroyOverlay, &K::DestroyOverlay>,
        Enter<CreateContext, &K::CreateContext>,
        Enter<DestroyContext, &K::DestroyContext>,
        Enter<CreateSemaphore, &K::CreateSemaphore>,
        Enter<DestroySemaphore, &K::DestroySemaphore>,
        Enter<WaitForSemaphores, &K::UseSemaphores<D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT>>,
        Enter<SignalSemaphores, &K::UseSemaphores<D3DDDICB_SIGNALSYNCHRONIZATIONOBJECT>>,
        Enter<SetAsyncCallbacks, &K::Accept<BOOL>>,
        Enter<SetDisplayFormat, &K::Accept<const D3DDDICB_SETDISPLAYPRIVATEDRIVERFORMAT*>>,
    };
    return kTable;
}

void CKernelMode::FailCallback(uint32_t number, ECallback kind, HRESULT result, uint32_t count) {
    failure_ = {number - 1, kind, result, count, false};
}

bool CKernelMode::StopFailingCallbacks() {
    return std::exchange(failure_, {}).hasHappened;
}

bool CKernelMode::MustFail(ECallback kind) {
    if (!failure_.count || (failure_.kind != ECallback::Any && failure_.kind != kind))
        return false;
    if (failure_.countdown) {
        --failure_.countdown;
        return false;
    }
    --failure_.count;
    return failure_.hasHappened = true;
}

void CKernelMode::Report(const std::string& fault) const {
    if (onFault)
        onFault(fault);
    else
        std::cerr << "simulator: " << fault << '\n';
}

size_t CKernelMode::CountOpenObjects() const {
    return CountAllocations() + resources_.size() + contexts_.size() + semaphores_.size() +
           overlays_.size();
}

HRESULT CKernelMode::QueryAdapterInfo(const D3DDDICB_QUERYADAPTERINFO* query) {
    if (query->PrivateDriverDataSize != CAdapterBlock::kSize)
        Refuse("an adapter block of ", query->PrivateDriverDataSize, " bytes");
    std::memcpy(query->pPrivateDriverData, adapterBlock.Bytes().data(), CAdapterBlock::kSize);
    return S_OK;
}

HRESULT CKernelMode::Escape(const D3DDDICB_ESCAPE* escape) {
    if (escape->hDevice && escape->hDevice != DeviceHandle())
        Refuse("an escape for an unknown device");
    if (escape->hContext && !(escape->hDevice && contexts_.contains(escape->hContext)))
        Refuse("an escape for a context without its device");
    const std::span data(
        static_cast<uint8_t*>(escape->pPrivateDriverData), escape->PrivateDriverDataSize);
    CheckEscape(data, escape->Flags.Value);
    SRotationEscape question = {};
    if (data.size() == sizeof question)
        std::memcpy(&question, data.data(), sizeof question);
    if (question.code != SRotationEscape::kCode)
        return answerEscape ? answerEscape(data) : S_OK;
    question.isAnswered = true;
    question.rotation = rotation;
    std::memcpy(data.data(), &question, sizeof question);
    return S_OK;
}

HRESULT CKernelMode::SetDisplayMode(D3DDDICB_SETDISPLAYMODE* mode) {
    if (!Allocation(mode->hPrimaryAllocation).isPrimary)
        Refuse("a display is to show what is not its primary");
    return S_OK;
}

HRESULT CKernelMode::Present(const D3DDDICB_PRESENT* present) {
    Context(present->hContext);
    if (present->BroadcastContextCount)
        Refuse("a present for further contexts, though all adapters stand alone");
    if (present->hSrcAllocation && present->hSrcAllocation == present->hDstAllocation)
        Refuse("a surface is presented onto itself");
    if (!present->hSrcAllocation || execution == EExecution::Discarding)
        return S_OK;
    queues.Finish(present->hContext);
    const CAllocation& source = Allocation(present->hSrcAllocation);
    WaitFor(source.lastWrites);
    const CAllocation* copy =
        present->hDstAllocation ? &Allocation(present->hDstAllocation) : nullptr;
    const SAllocationRecord& record = source.Record();
    const uint32_t bytes = record.bitsPerPixel / 8;
    if (record.samples > 1 || bytes > 4 || (copy && copy->Record().bitsPerPixel != 8 * bytes))
        Refuse("a surface that can't be presented");

    screen_ = {record.width, record.height, {}};
    screen_.pixels.resize(size_t{record.width} * record.height);
    for (uint32_t y = 0; y < record.height; ++y) {
        for (uint32_t x = 0; x < record.width; ++x) {
            std::memcpy(&screen_.pixels[y * record.width + x], PixelOf(source, x, y), bytes);
            if (copy && x < copy->Record().width && y < copy->Record().height)
                std::memmove(PixelOf(*copy, x, y), PixelOf(source, x, y), bytes);
        }
    }
    return S_OK;
}

void CKernelMode::ShowOverlay(
    ECallback kind, D3DKMT_HANDLE overlay, const D3DDDI_KERNELOVERLAYINFO& info) {
    if (!overlays_.contains(overlay))
        Refuse("an unknown overlay");
    constexpr uint32_t kPrivateBytes = 88;
    if (info.PrivateDriverDataSize != kPrivateBytes)
        Refuse("an overlay with ", info.PrivateDriverDataSize, " bytes of private data");
    const SAllocationRecord& surface = Allocation(info.hAllocation).Record();
    const RECT& source = info.SrcRect;
    if (kind != ECallback::FlipOverlay &&
        (source.left < 0 || source.top < 0 || source.right > LONG(surface.width) ||
            source.bottom > LONG(surface.height) || source.left >= source.right ||
            source.top >= source.bottom || info.DstRect.left >= info.DstRect.right ||
            info.DstRect.top >= info.DstRect.bottom))
        Refuse("an overlay shows what its surface doesn't have, or nowhere");
    WaitFor(Allocation(info.hAllocation).lastWrites);
    const auto* words = static_cast<const uint32_t*>(info.pPrivateDriverData);
    overlayCalls_.push_back({kind, info.hAllocation, info.DstRect, info.SrcRect,
        {words, words + info.PrivateDriverDataSize / 4}});
}

HRESULT CKernelMode::CreateOverlay(D3DDDICB_CREATEOVERLAY* overlay) {
    overlay->hKernelOverlay = nextHandle_++;
    overlays_.insert(overlay->hKernelOverlay);
    ShowOverlay(ECallback::CreateOverlay, overlay->hKernelOverlay, overlay->OverlayInfo);
    return S_OK;
}

HRESULT CKernelMode::UpdateOverlay(const D3DDDICB_UPDATEOVERLAY* update) {
    ShowOverlay(ECallback::UpdateOverlay, update->hKernelOverlay, update->OverlayInfo);
    return S_OK;
}

HRESULT CKernelMode::FlipOverlay(const D3DDDICB_FLIPOVERLAY* flip) {
    ShowOverlay(ECallback::FlipOverlay, flip->hKernelOverlay,
        {flip->hSource, {}, {}, flip->pPrivateDriverData, flip->PrivateDriverDataSize});
    return S_OK;
}

HRESULT CKernelMode::DestroyOverlay(const D3DDDICB_DESTROYOVERLAY* overlay) {
    if (!overlays_.erase(overlay->hKernelOverlay))
        Refuse("an unknown overlay is destroyed");
    return S_OK;
}

HRESULT CKernelMode::CreateSemaphore(D3DDDICB_CREATESYNCHRONIZATIONOBJECT* semaphore) {
    const D3DDDI_SYNCHRONIZATIONOBJECTINFO& info = semaphore->Info;
    if (info.Type != D3DDDI_SEMAPHORE || info.Semaphore.InitialCount > info.Semaphore.MaxCount)
        Refuse("not a semaphore that can be");
    semaphore->hSyncObject = nextHandle_++;
    semaphores_[semaphore->hSyncObject] = std::make_shared<SSemaphore>(
        SSemaphore{info.Semaphore.InitialCount, info.Semaphore.MaxCount});
    return S_OK;
}

HRESULT CKernelMode::DestroySemaphore(const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT* semaphore) {
    if (!semaphores_.erase(semaphore->hSyncObject))
        Refuse("an unknown semaphore is destroyed");
    return S_OK;
}

template <class Request>
HRESULT CKernelMode::UseSemaphores(const Request* request) {
    constexpr bool isWait = std::is_same_v<Request, D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT>;
    Context(request->hContext);
    if (!request->ObjectCount || request->ObjectCount > std::size(request->ObjectHandleArray))
        Refuse(request->ObjectCount, " semaphores at once");
    const std::span handles(request->ObjectHandleArray, request->ObjectCount);
    if (std::ranges::count(handles, 0u) != 0)
        return E_INVALIDARG;
    CGpuQueues::Semaphores used;
    for (const D3DKMT_HANDLE handle : handles) {
        const auto semaphore = semaphores_.find(handle);
        if (semaphore == semaphores_.end())
            Refuse("an unknown semaphore");
        used.push_back(semaphore->second);
    }
    if (isWait)
        queues.Wait(request->hContext, std::move(used));
    else
        queues.Signal(request->hContext, std::move(used));
    GoOn();
    return S_OK;
}

} // namespace sim
