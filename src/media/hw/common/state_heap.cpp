/*
 * Divides one GPU buffer into a tag area, media states, kernels and scratch memory, and tracks
 * what the GPU may still be reading. Create computes the layout, locks the buffer and fills each
 * state once. For each pass, AssignMediaState picks a state, the write functions fill it,
 * FindDescriptor and BindKernel give kernels their descriptors, and MarkSubmitted stamps the state
 * with the pass's tag. IsComplete compares such tags with the one in the buffer, which decides
 * when a state or a kernel can be replaced.
 */
#include "media/hw/common/state_heap.h"

#include <algorithm>
#include <atomic>

#include "commands/vorn5_media.h"
#include "commands/vorn7_compute.h"
#include "media/hw/common/sampler_state.h"
#include "media/os/media_device.h"
#include "platform/results.h"
#include "platform/timers.h"
#include "services/time_limit.h"

namespace Media {

namespace {

using V6HDL::Vorn5::FrontEndState;
using NarrowDescriptor = V6HDL::Vorn5::MediaDescriptor;

struct WideDescriptor : V6HDL::Vorn7::ComputeDescriptor {
    constexpr WideDescriptor() { Set(kBarrierByte, 0); }
};

constexpr uint32_t kRegisterBytes = 32;
constexpr uint32_t kLineBytes = 64;
constexpr uint32_t kStateAlignment = 128;
constexpr uint32_t kScratchAlignment = 1024;

constexpr uint64_t AlignUp(uint64_t value, uint32_t alignment) {
    return (value + alignment - 1) / alignment * alignment;
}

} // namespace

CStateHeap::~CStateHeap() {
    // The lock goes first, so that the buffer isn't mapped any more when the wait for the GPU
    // begins.
    lock_ = {};
    if (buffer_.IsLive())
        MediaOs_TouchResource(buffer_);
}

HRESULT CStateHeap::Create(CMediaDevice& device, const SStateHeapSettings& settings, bool isRing) {
    settings_ = settings;
    generation_ = device.GetGeneration();
    isRing_ = isRing;
    // The order matters: LayOut writes an offset into each element of states_, and CreateEntries
    // needs the kernels' offset from LayOut. A count of no states is refused, because
    // AssignMediaState indexes the array and divides by its size.
    if (buffer_.IsLive() || !states_.Allocate(settings.mediaStateCount) || states_.empty() ||
        !kernelOfDescriptor_.Allocate(settings.descriptorCount) || !LayOut() ||
        !CreateEntries(
            settings.kernelCount, layout_.kernels, settings.kernelBytes, settings.kernelBlockBytes))
        return E_FAIL;
    if (const HRESULT result = buffer_.CreateBuffer(device, layout_.total + kLineBytes); result < 0)
        return result;
    if (!Lock())
        return E_FAIL;
    // The tag in memory thus starts at 0, like currentTag_, so the first pass counts as unfinished
    // until a later one writes 1.
    std::ranges::fill(GetBytes(), 0);
    std::ranges::fill(kernelOfDescriptor_, -1);
    // The write functions address whatever current_ points to, so each state is made current while
    // it is filled.
    for (SMediaState& state : states_) {
        current_ = &state;
        InitMediaState();
    }
    current_ = nullptr;
    return S_OK;
}

// Moves one cursor, end, first through a media state and then through the whole heap. With the
// default settings, from generation 6 on, constants take bytes 0 to 1280, samplers reach to 5376
// and scalers to 6528, where the empty auxiliary block and the descriptors begin.
bool CStateHeap::LayOut() {
    const bool isVorn5 = generation_ < Dovr3D::kGeneration6;
    const uint64_t descriptors = settings_.descriptorCount;
    uint64_t end = 0;
    const auto take = [&end](uint64_t bytes, uint32_t alignment) {
        const uint64_t start = AlignUp(end, alignment);
        end = start + bytes;
        return uint32_t(start);
    };

    take(isVorn5 ? sizeof(FrontEndState) : 0, 1);
    layout_.samplerBlock = AlignUp(kSamplerBytes * settings_.samplerCount, kLineBytes);
    layout_.constants = take(settings_.constantBytes, kLineBytes);
    layout_.samplers = take(descriptors * layout_.samplerBlock, kRegisterBytes);
    layout_.scalers = take(uint64_t{settings_.scalerCount} * kScalerBytes, 1);
    layout_.auxiliary = take(AlignUp(settings_.auxiliaryBytes, kLineBytes), 1);
    layout_.descriptors =
        take(descriptors * (isVorn5 ? sizeof(NarrowDescriptor) : sizeof(WideDescriptor)), 1);
    // The cursor now holds the size of one state. It is kept, and the cursor restarts behind the
    // tag area, which gets at least 64 bytes.
    const uint64_t stateBytes = std::exchange(end, std::max(settings_.tagAreaBytes, kLineBytes));
    layout_.stateBytes = stateBytes;

    for (SMediaState& state : states_)
        state.offset = take(stateBytes, kStateAlignment);
    layout_.kernels = take(AlignUp(settings_.kernelBytes, kLineBytes), kStateAlignment);
    if (settings_.scratchBytesPerThread) {
        layout_.scratch = take(
            uint64_t{settings_.threadCount} * settings_.scratchBytesPerThread, kScratchAlignment);
    }
    layout_.total = end;
    // Starts are narrowed to 32 bits when they are taken. None lies beyond the end, so this limit
    // shows that none was cut.
    return end < INT32_MAX;
}

void CStateHeap::InitMediaState() {
    if (generation_ < Dovr3D::kGeneration6) {
        FrontEndState frontEnd;
        frontEnd.Set(frontEnd.kUrbEntrySize, settings_.urbEntrySize);
        frontEnd.Set(frontEnd.kUrbEntryCount, settings_.urbEntryCount);
        frontEnd.Set(frontEnd.kLastThread, settings_.threadCount - 1);
        frontEnd.Set(frontEnd.kDescriptors, GetDescriptorsOffset());
        Store(GetStateOffset(), frontEnd);
    }
    for (uint32_t index = 0; index < settings_.descriptorCount; ++index) {
        const auto pointToSamplers = [&](auto descriptor) {
            descriptor.Set(descriptor.kSamplers, GetSamplerOffset(index));
            Store(GetDescriptorsOffset() + index * sizeof descriptor, descriptor);
        };
        if (generation_ < Dovr3D::kGeneration6)
            pointToSamplers(NarrowDescriptor());
        else
            pointToSamplers(WideDescriptor());
        InitSamplerStates(index);
    }
}

// A lock that is already held is kept. A ring is mapped without waiting, since its tags tell which
// states are free; without a ring, AssignMediaState looks at no tags and relies on this lock.
bool CStateHeap::Lock() {
    if (!lock_)
        lock_ = CResourceLock(buffer_, isRing_ ? D3d::kLockDoNotWait : D3d::kLockWriteOnly);
    return bool(lock_);
}

void CStateHeap::Unlock() {
    if (!isRing_)
        lock_ = {};
}

bool CStateHeap::IsComplete(uint32_t tag) const {
    if (!lock_)
        return false;
    uint32_t& written = *reinterpret_cast<uint32_t*>(GetBytes().data());
    // The signed difference survives the wrap of the tags: with 2 in memory and tag 0xFFFFFFFF it
    // is 3, so that pass is done. Equal tags give 0, which still counts as busy.
    return int32_t(std::atomic_ref(written).load(std::memory_order_acquire) - tag) > 0;
}

uint32_t CStateHeap::CountBusyStates() const {
    return std::ranges::count_if(
        states_, [&](const SMediaState& state) { return state.isBusy && !IsComplete(state.tag); });
}

bool CStateHeap::AssignMediaState() {
    // A player would rather lose a picture than stand still until the GPU counts as lost.
    constexpr uint32_t kLongestWaitMilliseconds = 1000;
    current_ = nullptr;
    EndPass(std::nullopt);
    if (!lock_)
        return false;
    // Passes that failed can lead round the ring to the state of the last submission. Only another
    // submission frees that one, so it is skipped.
    if (const SMediaState& next = states_[nextState_];
        isRing_ && next.isBusy && next.tag + 1 == currentTag_)
        nextState_ = (nextState_ + 1) % states_.size();
    SMediaState& state = states_[nextState_];
    if (isRing_) {
        // A state that isn't busy is taken without a look at its tag. After a timeout nextState_
        // is unchanged, so the next call waits for the same state.
        for (const CTimeLimit limit(kLongestWaitMilliseconds);
             state.isBusy && !IsComplete(state.tag); Sleep(1)) {
            if (limit.IsOver())
                return false;
        }
        nextState_ = (nextState_ + 1) % states_.size();
    }
    state.isBusy = false;
    state.tag = currentTag_;
    current_ = &state;
    constantsUsed_ = 0;
    std::ranges::fill(kernelOfDescriptor_, -1);
    return true;
}

// The state stays current, so a second submission gives it the later tag and keeps it busy until
// that pass is done too. The tag advances even without a state.
uint32_t CStateHeap::MarkSubmitted() {
    if (current_) {
        current_->isBusy = true;
        current_->tag = currentTag_;
    }
    EndPass(currentTag_);
    return currentTag_++;
}

// Without a ring, a kernel is in use while a descriptor of this pass holds it. In a ring, earlier
// passes may still run it, so its last tag must be complete as well.
bool CStateHeap::IsKernelInUse(uint32_t entry) const {
    if (!isRing_)
        return std::ranges::count(kernelOfDescriptor_, int32_t(entry)) > 0;
    const MediaKernelSlot& kernel = *FindKernel(entry);
    return kernel.isInPass || (kernel.lastUseTag && !IsComplete(*kernel.lastUseTag));
}

uint32_t CStateHeap::GetSamplerOffset(uint32_t descriptor, uint32_t sampler) const {
    return GetStateOffset() + layout_.samplers + descriptor * layout_.samplerBlock +
           sampler * kSamplerBytes;
}

uint32_t CStateHeap::GetScalerOffset(uint32_t scaler) const {
    return GetStateOffset() + layout_.scalers + scaler * kScalerBytes;
}

// With 64 bytes used, a request for 100 is rounded up to 128, answers 64 and leaves 192 used. A
// request that doesn't fit changes nothing.
int32_t CStateHeap::AllocateStateHeapSpace(uint32_t bytes) {
    const uint64_t end = constantsUsed_ + AlignUp(bytes, kRegisterBytes);
    if (!current_ || end > settings_.constantBytes)
        return -1;
    return std::exchange(constantsUsed_, end);
}

int32_t CStateHeap::AddCurbeData(std::span<const std::byte> data) {
    const int32_t offset = lock_ ? AllocateStateHeapSpace(data.size()) : -1;
    if (offset >= 0) {
        // Clears the rounded room, so that the end of the last register doesn't keep data of an
        // earlier pass.
        std::memset(&GetBytes()[GetConstantsOffset() + offset], 0, constantsUsed_ - offset);
        WriteConstants(offset, data);
    }
    return offset;
}

bool CStateHeap::WriteConstants(uint32_t offset, std::span<const std::byte> data) {
    // The offset is checked first, because the subtraction would wrap to a huge room for one
    // beyond the end.
    return offset <= settings_.constantBytes &&
           Write(GetConstantsOffset() + offset, settings_.constantBytes - offset, data);
}

bool CStateHeap::WriteSamplers(
    uint32_t descriptor, uint32_t sampler, std::span<const std::byte> data) {
    // Data may run on into the following samplers, but not into the next descriptor's: from
    // sampler 14 of 16 there is room for 32 bytes.
    return descriptor < settings_.descriptorCount && sampler < settings_.samplerCount &&
           Write(GetSamplerOffset(descriptor, sampler),
               (settings_.samplerCount - sampler) * kSamplerBytes, data);
}

bool CStateHeap::WriteScaler(uint32_t scaler, std::span<const std::byte> data) {
    return scaler < settings_.scalerCount && Write(GetScalerOffset(scaler), kScalerBytes, data);
}

bool CStateHeap::LoadAuxStateBlock(std::span<const std::byte> data) {
    if (!Write(GetAuxiliaryOffset(), layout_.descriptors - layout_.auxiliary, data))
        return false;
    // Negating the unsigned size gives the distance to the next line: 100 bytes leave 28, and 64
    // leave 0. LayOut rounded the block up to whole lines, so the padding stays inside it.
    std::memset(&GetBytes()[GetAuxiliaryOffset() + data.size()], 0, -data.size() % kLineBytes);
    return true;
}

bool CStateHeap::InitSamplerStates(uint32_t descriptor) {
    const SamplerState state = GetDefaultSamplerState(generation_);
    for (uint32_t sampler = 0; sampler < settings_.samplerCount; ++sampler) {
        if (!WriteSamplers(descriptor, sampler, BytesOfRecord(state)))
            return false;
    }
    return true;
}

bool CStateHeap::PointSamplerToScaler(uint32_t descriptor, uint32_t sampler, uint32_t scaler) {
    // Writing no data tests the indices, the lock and the current state, none of which Load and
    // Store check.
    if (scaler >= settings_.scalerCount || !WriteSamplers(descriptor, sampler, {}))
        return false;
    auto state = Load<SamplerState>(GetSamplerOffset(descriptor, sampler));
    state.Set(ScalerSamplerState::kTable, GetScalerOffset(scaler));
    Store(GetSamplerOffset(descriptor, sampler), state);
    return true;
}

int32_t CStateHeap::FindDescriptor(uint32_t kernelEntry) const {
    const MediaKernelSlot* kernel = FindKernel(kernelEntry);
    if (!kernel || !current_ || !lock_)
        return -1;
    // A kernel gets the index of its last binding again, even from an earlier pass, unless another
    // kernel holds it now. Otherwise it gets the first free one.
    if (kernel->descriptor >= 0) {
        const int32_t holder = kernelOfDescriptor_[kernel->descriptor];
        if (holder < 0 || holder == int32_t(kernelEntry))
            return kernel->descriptor;
    }
    const int32_t* free = std::ranges::find(kernelOfDescriptor_, -1);
    return free == kernelOfDescriptor_.end() ? -1 : free - kernelOfDescriptor_.begin();
}

void CStateHeap::BindKernel(
    uint32_t index, uint32_t kernelEntry, const SDescriptorBinding& binding) {
    MediaKernelSlot& kernel = *FindKernel(kernelEntry);
    // Store replaces the whole record, so the sampler pointer that InitMediaState set must be
    // given again. A constant offset of 64 bytes and a length of 96 become 2 and 3 registers.
    const auto complete = [&](auto descriptor) {
        descriptor.Set(descriptor.kKernel, kernel.offset);
        descriptor.Set(descriptor.kSamplers, GetSamplerOffset(index));
        descriptor.Set(descriptor.kSamplerGroups, binding.samplerGroups);
        descriptor.Set(descriptor.kBindingTable, binding.bindingTableOffset);
        descriptor.Set(descriptor.kConstantOffset, binding.constantOffset / kRegisterBytes);
        descriptor.Set(descriptor.kConstantLength, binding.constantLength / kRegisterBytes);
        Store(GetDescriptorsOffset() + index * sizeof descriptor, descriptor);
    };
    if (generation_ < Dovr3D::kGeneration6) {
        NarrowDescriptor descriptor;
        descriptor.Set(descriptor.kRegisterBlocks, kernel.parameters.registerBlocks);
        complete(descriptor);
    } else {
        WideDescriptor descriptor;
        descriptor.Set(descriptor.kBarrier, binding.groupThreads != 0);
        descriptor.Set(descriptor.kThreadsAtBarrier, binding.groupThreads);
        descriptor.Set(descriptor.kGroupMemory, binding.groupMemory);
        complete(descriptor);
    }
    kernelOfDescriptor_[index] = kernelEntry;
    kernel.descriptor = index;
    TouchKernel(kernelEntry);
}

// Needs the lock and a current state: without a state the offset is 0, where the GPU's tag lies.
uint32_t CStateHeap::GetLastThread() const {
    return Load<FrontEndState>(GetStateOffset()).Get(FrontEndState::kLastThread);
}

// Changes the current media state alone. The value is still there when the ring comes round again,
// since AssignMediaState doesn't reset it.
void CStateHeap::SetLastThread(uint32_t lastThread) {
    auto frontEnd = Load<FrontEndState>(GetStateOffset());
    frontEnd.Set(frontEnd.kLastThread, lastThread);
    Store(GetStateOffset(), frontEnd);
}

bool CStateHeap::Write(uint32_t offset, uint32_t room, std::span<const std::byte> data) {
    if (!current_ || !lock_ || data.size() > room)
        return false;
    std::ranges::copy(data, std::as_writable_bytes(GetBytes()).begin() + offset);
    return true;
}

template <class Record>
Record CStateHeap::Load(uint32_t offset) const {
    Record record;
    std::memcpy(&record, &GetBytes()[offset], sizeof record);
    return record;
}

template <class Record>
void CStateHeap::Store(uint32_t offset, const Record& record) {
    V6HDL::Emit(&GetBytes()[offset], record);
}

} // namespace Media
