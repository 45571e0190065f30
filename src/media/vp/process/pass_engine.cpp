#include "media/vp/process/pass_engine.h"

#include <algorithm>

#include "media/hw/common/pipeline_commands.h"
#include "media/vp/process/pipeline_commands.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using V6HDL::CCommandWriter;

constexpr uint32_t kSurfaceAreaSize = 4096;
constexpr uint32_t kRegisterSize = 32;
// Room in a batch that stays free behind its last media object.
constexpr uint32_t kSpareBytes = 128;
constexpr uint32_t kFixedStatesSize = 64;

class CObjectCounter final : public IObjectSink {
public:
    void Add(const VpInlineData&) override { ++count; }

    uint64_t count = 0;
};

class CObjectWriter : public IObjectSink {
public:
    CObjectWriter(CCommandWriter& writer, uint32_t generation, uint32_t objectSize)
        : writer_(writer), objectSize_(objectSize),
          headerSize_(GetMediaObjectHeaderSize(generation)) {
        CCommandWriter header(header_);
        WriteMediaObjectHeader(header, generation, 0, objectSize);
    }
    virtual ~CObjectWriter() = default;

    void Add(const VpInlineData& data) override {
        if (uint8_t* place = writer_.Skip(objectSize_)) {
            std::memcpy(place, header_.data(), headerSize_);
            std::memcpy(place + headerSize_, data.bytes.data(), objectSize_ - headerSize_);
        }
    }

protected:
    CCommandWriter& writer_;
    const uint32_t objectSize_;

private:
    const uint32_t headerSize_;
    std::array<uint8_t, sizeof(V6HDL::RunMediaObject)> header_{};
};

// Small models run fewer threads than others of their generation.
uint32_t GetLastThread(const MediaHwCaps& caps, const VpKernelEntry& kernel) {
    return caps.maxThreadsMinusOne ? std::min(kernel.lastThread, caps.maxThreadsMinusOne)
                                   : kernel.lastThread;
}

void DescribeFrontEnds(VpSlotStateBuffer& contents, uint32_t lastThread) {
    for (uint32_t set = 0; set < contents.kSetCount; ++set) {
        V6HDL::Vorn5::FrontEndState& state = contents.frontEnds[set].state;
        state.Set(state.kUrbEntrySize, 32);
        state.Set(state.kUrbEntryCount, 2);
        state.Set(state.kLastThread, lastThread);
        state.Set(
            state.kDescriptors, kSlotDescriptorsOffset + set * sizeof contents.descriptors[0]);
    }
}

} // namespace

SamplerState MakePassSampler(uint32_t generation, ESamplerFilter filter) {
    SamplerState state = EncodeSampler(generation, {filter, filter});
    if (generation < Dovr3D::kGeneration7)
        state.words[3] = 0x0007E000;
    return state;
}

VpPassState::VpPassState(uint32_t generation) {
    const SamplerState bilinear = MakePassSampler(generation, ESamplerFilter::Linear);
    for (VpSamplerSet& set : samplers) {
        for (uint32_t offset = 0; offset < sizeof set; offset += sizeof bilinear)
            set.Set(SPlace<SamplerState>{offset}, bilinear);
    }
}

// Writes media objects into the command buffer itself. When that is full, it is submitted, and the
// objects go on in the next one.
class CPassEngine::CDirectSink final : public CObjectWriter {
public:
    CDirectSink(CPassEngine& engine, CCommandBuffer& commands, const SPassLaunch& launch,
        const VpRenderSlot& slot, uint32_t objectSize)
        : CObjectWriter(commands, engine.caps_.generation, objectSize), engine_(engine),
          commands_(commands), launch_(launch), slot_(slot) {}

    void Add(const VpInlineData& data) override {
        if (commands_.Fits() && commands_.GetRemaining() < objectSize_ + kSpareBytes) {
            if (commands_.Submit() < 0)
                commands_.Fail();
            engine_.WriteSetup(commands_, launch_, slot_);
        }
        CObjectWriter::Add(data);
    }

private:
    CPassEngine& engine_;
    CCommandBuffer& commands_;
    const SPassLaunch& launch_;
    const VpRenderSlot& slot_;
};

CPassEngine::CPassEngine(CMediaDevice& device)
    : device_(device), caps_(MediaHw_InitCaps(device.GetAdapterInfo())),
      kernels_(MediaOs_GetKernelList(caps_.kernelTable)) {}

bool CPassEngine::Initialize() {
    constexpr uint32_t kCommonSlots[] = {
        kChainSlot, kChainSlot + 1, kDeinterlaceSlot, kOneFieldSlot};
    return caps_.generation &&
           loader_.Open(caps_.kernelTable, kernels_, caps_.registersPerUrbUnit) &&
           linkedCode_.Allocate(VpSlotStateBuffer::kSize - kSlotKernelOffset) &&
           std::ranges::all_of(
               kCommonSlots, [&](uint32_t slot) { return CreateSlotStateBuffer(slots_[slot]); });
}

bool CPassEngine::CreateSlotStateBuffer(VpRenderSlot& slot) {
    const uint32_t size =
        VpSlotStateBuffer::kSize +
        (device_.IsSet(EAdapterFlag::MediaNeedsPipelinedState) ? kFixedStatesSize : 0);
    if (slot.buffer.CreateBuffer(device_, size) < 0 ||
        MediaOs_FillResource(slot.buffer, size, 0) < 0)
        slot.buffer.Destroy();
    return slot.buffer.IsLive();
}

bool CPassEngine::UpdateSlot(VpRenderSlot& slot, int32_t row, const VpPassState& state) {
    if (slot.kernel == row && slot.contents.pass == state)
        return true;
    const VpKernelEntry& kernel = kernels_.rows[row];
    uint32_t codeSize = 0;
    if (std::exchange(slot.kernel, 0) != row) {
        codeSize = loader_.LoadVpKernel(kernel, slot.contents, linkedCode_);
        if (codeSize == 0)
            return false;
        DescribeFrontEnds(slot.contents, GetLastThread(caps_, kernel));
    }
    slot.contents.pass = state;

    const CResourceLock lock(slot.buffer, D3d::kLockWriteOnly);
    CCommandWriter writer(lock.GetBytes());
    if (!writer.Write(slot.contents) || !writer.WriteBytes(linkedCode_.data(), codeSize))
        return false;
    slot.kernel = row;
    return true;
}

bool CPassEngine::UpdateBatch(SKeptBatch& batch, const SPassLaunch& launch, uint32_t objectSize) {
    const std::span key = launch.objects.GetKey();
    if (!device_.IsSet(EAdapterFlag::KeptMediaBatches) || key.empty() ||
        key.size() > batch.key.size())
        return false;
    if (batch.kernel == launch.kernel && batch.objectSize == objectSize &&
        std::ranges::equal(key, std::span(batch.key).first(batch.keySize)))
        return true;

    batch.kernel = 0;
    const uint32_t padding =
        device_.IsSet(EAdapterFlag::IdleAfterMediaBatch) ? sizeof(V6HDL::Idle) : 0;
    CObjectCounter counter;
    launch.objects.Emit(counter);
    const uint64_t size =
        counter.count * objectSize + sizeof(V6HDL::EndBatch) + padding + kSpareBytes;
    if (size > INT32_MAX || batch.buffer.Reserve(device_, size) < 0 || batch.buffer.Lock() < 0)
        return false;
    CObjectWriter writer(batch.buffer, caps_.generation, objectSize);
    launch.objects.Emit(writer);
    batch.buffer.Write(V6HDL::EndBatch());
    batch.buffer.WriteZeros(padding);
    if (batch.buffer.Unlock() < 0)
        return false;

    batch.kernel = launch.kernel;
    batch.objectSize = objectSize;
    batch.keySize = key.size();
    std::ranges::copy(key, batch.key.begin());
    return true;
}

void CPassEngine::BeginCommands(CCommandBuffer& commands) const {
    commands.WriteHeader(kSurfaceAreaSize, {.isLargePicture = isLargeVideo});
}

void CPassEngine::WriteSetup(
    CCommandBuffer& commands, const SPassLaunch& launch, const VpRenderSlot& slot) {
    BeginCommands(commands);
    VpWritePipelineSetup(commands, caps_,
        {slot.buffer, launch.surfaces, palette, launch.constantBlock, launch.descriptorSet,
            GetLastThread(caps_, kernels_.rows[launch.kernel])});
}

HRESULT CPassEngine::Run(const SPassLaunch& launch) {
    const VpKernelEntry* kernel = kernels_.Find(launch.kernel);
    if (!kernel || !launch.surfaces.IsSound())
        return E_FAIL;
    VpRenderSlot* slot = &slots_[launch.renderSlot];
    if (!slot->buffer.IsLive() && !CreateSlotStateBuffer(*slot))
        slot = &slots_[kChainSlot];
    if (!UpdateSlot(*slot, launch.kernel, launch.state))
        return E_FAIL;

    const uint32_t objectSize = caps_.mediaObjectHeaderSize +
                                (kernel->inlineRegisters - launch.unusedRegisters) * kRegisterSize;
    SKeptBatch& batch = batches_[launch.batchSlot];
    const bool usesBatch = UpdateBatch(batch, launch, objectSize);

    CCommandBuffer commands(device_, D3d::kMainSlot);
    device_.workloadTag.Set(V6HDL::EWorkload::VideoProcessing, kernel->id);
    device_.workloadTag.submissionCount = 0;
    WriteSetup(commands, launch, *slot);
    if (usesBatch) {
        VpWriteBatchBufferStart(commands, batch.buffer.GetResource());
    } else {
        CDirectSink sink(*this, commands, launch, *slot, objectSize);
        launch.objects.Emit(sink);
    }
    return commands.Submit() < 0 ? E_OUTOFMEMORY : S_OK;
}

} // namespace Media
