// The one GPU buffer in which a client of the media pipeline keeps all that commands point to: the
// tag that the GPU writes, a ring of media states, the kernels and scratch memory.
//
// A media state is what one pass needs: constants, samplers, scaler tables, an auxiliary block and
// descriptors. Each submission writes its tag when it *begins*, so tag n in memory says that n - 1
// is done, and the last submission stays busy until another follows.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "media/hw/common/kernel_heap.h"
#include "media/os/os_resource.h"

namespace Media {

struct SStateHeapSettings {
    uint32_t tagAreaBytes = 128;
    uint32_t mediaStateCount = 16;
    uint32_t descriptorCount = 16;
    uint32_t constantBytes = 1280;
    uint32_t samplerCount = 16; // for each descriptor
    uint32_t scalerCount = 2;
    uint32_t auxiliaryBytes = 0;
    uint32_t kernelCount = 16;
    uint32_t kernelBytes = 524288;
    uint32_t kernelBlockBytes = 32768;
    uint32_t scratchBytesPerThread = 0;
    uint32_t threadCount = 1;
    // Before generation 6 the front end's state lies in the heap.
    uint32_t urbEntrySize = 0;
    uint32_t urbEntryCount = 0;
};

struct SDescriptorBinding {
    uint32_t bindingTableOffset = 0;
    uint32_t constantOffset = 0; // this and the length are in bytes, multiples of 32
    uint32_t constantLength = 0;
    uint32_t samplerGroups = 0;
    // The threads and the memory of a thread group; there is no group without threads.
    uint32_t groupThreads = 0;
    uint32_t groupMemory = 0;
};

class CStateHeap : public CKernelHeap {
public:
    static constexpr uint32_t kSamplerBytes = 16;
    static constexpr uint32_t kScalerBytes = 576;

    CStateHeap() = default;
    // Waits until the GPU is done with the buffer.
    ~CStateHeap();

    // Leaves the heap locked. A heap without a ring has one media state, and waits for the GPU when
    // it is locked.
    HRESULT Create(CMediaDevice& device, const SStateHeapSettings& settings, bool isRing = true);
    bool Lock();
    // A heap with a ring stays locked.
    void Unlock(); // No caller reaches this.

    const MediaOsResource& GetResource() const { return buffer_; }
    const SStateHeapSettings& GetSettings() const { return settings_; }
    // Empty while the heap isn't locked.
    std::span<uint8_t> GetBytes() const final { return lock_.GetBytes(); }

    // ---- Progress

    // The tag of the pass that is being prepared.
    uint32_t GetCurrentTag() const { return currentTag_; }
    bool IsComplete(uint32_t tag) const;
    uint32_t CountBusyStates() const; // No caller reaches this.
    // Takes the next media state, and sleeps up to a second for it. After a failure there is
    // no current one.
    bool AssignMediaState();
    bool HasMediaState() const { return current_; }
    // The current state is busy until the GPU has passed the tag that this answers.
    uint32_t MarkSubmitted();

    // ---- The current media state. Offsets count from the start of the heap.

    uint32_t GetStateOffset() const { return current_ ? current_->offset : 0; }
    uint32_t GetConstantsOffset() const { return GetStateOffset() + layout_.constants; }
    uint32_t GetSamplerOffset(uint32_t descriptor, uint32_t sampler = 0) const;
    uint32_t GetScalerOffset(uint32_t scaler) const;
    uint32_t GetAuxiliaryOffset() const { return GetStateOffset() + layout_.auxiliary; }
    uint32_t GetDescriptorsOffset() const { return GetStateOffset() + layout_.descriptors; }
    uint32_t GetDescriptorsSize() const { return layout_.stateBytes - layout_.descriptors; }
    uint32_t GetConstantBytesUsed() const { return constantsUsed_; }
    uint32_t GetScratchOffset() const { return layout_.scratch; }
    uint32_t GetLayoutSize() const { return layout_.total; }

    // Both functions take room among the constants, in whole registers, and answer its offset, or
    // -1.
    int32_t AllocateStateHeapSpace(uint32_t bytes);
    int32_t AddCurbeData(std::span<const std::byte> data);
    // These functions write into the current media state. They are false, and write nothing, for
    // data that doesn't fit, and when there is no current state.
    bool WriteConstants(uint32_t offset, std::span<const std::byte> data);
    bool WriteSamplers(uint32_t descriptor, uint32_t sampler, std::span<const std::byte> data);
    bool WriteScaler(uint32_t scaler, std::span<const std::byte> data);
    bool LoadAuxStateBlock(std::span<const std::byte> data);
    // Sets the descriptor's samplers as they were at first: switched off.
    bool InitSamplerStates(uint32_t descriptor);
    bool PointSamplerToScaler(uint32_t descriptor, uint32_t sampler, uint32_t scaler);

    // The descriptor that the kernel has in this pass, or a free one, or -1.
    int32_t FindDescriptor(uint32_t kernelEntry) const;
    // Gives the kernel a descriptor that FindDescriptor has answered, and touches it.
    void BindKernel(uint32_t descriptor, uint32_t kernelEntry, const SDescriptorBinding& binding);
    // The number of the last thread, as the front end's state tells it before generation 6.
    uint32_t GetLastThread() const;
    void SetLastThread(uint32_t lastThread);

protected:
    uint32_t GetGeneration() const { return generation_; }

private:
    struct SLayout {
        uint32_t constants, samplers, samplerBlock, scalers, auxiliary, descriptors, stateBytes;
        uint32_t kernels, scratch, total;
    };
    struct SMediaState {
        uint32_t offset;
        uint32_t tag;
        bool isBusy;
    };

    bool IsKernelInUse(uint32_t entry) const final;
    bool LayOut();
    void InitMediaState();
    bool Write(uint32_t offset, uint32_t room, std::span<const std::byte> data);
    template <class Record>
    Record Load(uint32_t offset) const;
    template <class Record>
    void Store(uint32_t offset, const Record& record);

    SStateHeapSettings settings_;
    SLayout layout_{};
    uint32_t generation_ = 0;
    bool isRing_ = true;
    COwnedSurface buffer_;
    CResourceLock lock_;
    CHeapArray<SMediaState> states_;
    SMediaState* current_ = nullptr;
    uint32_t nextState_ = 0;
    uint32_t currentTag_ = 0;
    uint32_t constantsUsed_ = 0;
    CHeapArray<int32_t> kernelOfDescriptor_;
};

template <class Record>
std::span<const std::byte> BytesOfRecord(const Record& record) {
    return std::as_bytes(std::span(&record, 1));
}

} // namespace Media
