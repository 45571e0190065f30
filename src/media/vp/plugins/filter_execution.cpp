#include "media/vp/plugins/filter_execution.h"

#include <algorithm>

#include "dovr3d/base/rounding.h"

namespace Media {

namespace {

using EAccess = VpPluginArgSlot::EAccess;

// The data of a filter's threads. It is the same for each thread but for the thread's origin, so
// surfaces and samplers are bound once.
class CThreadData {
public:
    CThreadData(MediaHwInterface& hw, const VpPluginResources& resources,
        const SMediaSurface& source, uint32_t table, uint32_t descriptor)
        : hw_(hw), resources_(resources), source_(source), table_(table), descriptor_(descriptor) {}

    // False when something can't be bound.
    bool Fill(const VpPluginFilter& filter) {
        for (const VpPluginArgSlot& slot : filter.slots) {
            Fill(slot);
            if (slot.argument->name == kDpiThreadX || slot.argument->name == kDpiThreadY)
                origins_[originCount_++] = &slot;
        }
        return isSound_;
    }

    const uint8_t* GetBytes(uint32_t x, uint32_t y) {
        for (const VpPluginArgSlot* slot : std::span(origins_).first(originCount_))
            Put(*slot, slot->argument->name == kDpiThreadX ? x : y);
        return bytes_.data();
    }

private:
    void Put(const VpPluginArgSlot& slot, uint32_t value, uint32_t offset = 0) {
        std::memcpy(bytes_.data() + slot.offset + offset, &value,
            std::min<uint32_t>(slot.size, sizeof value));
    }

    void Fill(const VpPluginArgSlot& slot) {
        const DpiArg& argument = *slot.argument;
        switch (argument.name) {
        case kDpiConstant:
            if (argument.type != DpiType::Buffer)
                return Put(slot, argument.value);
            std::copy_n(slot.storage.begin(), slot.size, bytes_.begin() + slot.offset);
            return;
        case kDpiPluginSurface:
        case kDpiInputSurface:
        case kDpiOutputSurface:
        case kDpiIntermediateSurface:
            return Put(slot, Bind({argument.name, argument.value}, slot.access, true));
        case kDpiSourceWidth:
            return Put(slot, source_.width);
        case kDpiSourceHeight:
            return Put(slot, source_.height);
        case kDpiSampler:
            isSound_ &= hw_.SetSamplerStateByKind(
                            descriptor_, nextSampler_, resources_.samplers[argument.value]) >= 0;
            return Put(slot, nextSampler_++);
        case kDpiSurfaceList:
            CPackageReader list(slot.storage);
            const uint32_t count = slot.size / sizeof(uint32_t);
            for (uint32_t index = 0; index < count; ++index)
                Put(slot, Bind(list.Read<DpiListedSurface>(), slot.access, index + 1 == count),
                    index * sizeof(uint32_t));
        }
    }

    SMediaSurface Prepare(DpiListedSurface which) {
        if (which.name == kDpiInputSurface)
            return source_;
        if (which.name == kDpiOutputSurface)
            return resources_.output;
        if (which.name == kDpiIntermediateSurface)
            return resources_.intermediates[which.index];
        const auto& [surface, initialData] = resources_.surfaces[which.index];
        if (!initialData.empty())
            isSound_ &= WriteClientSurface(surface, initialData.data(), initialData.size()) >= 0;
        return surface;
    }

    // Answers the surface's first entry of the binding table.
    uint32_t Bind(DpiListedSurface which, EAccess access, bool isLastOfSlot) {
        const uint32_t first = nextEntry_;
        const SMediaSurface surface = Prepare(which);
        BindPlanes(surface, access == EAccess::Blocks || access == EAccess::Both);
        if (access == EAccess::Both && isLastOfSlot)
            BindPlanes(surface, false);
        return first;
    }

    void BindPlanes(const SMediaSurface& surface, bool isByBlocks) {
        const SSurfaceRequest request = {.isWritten = true,
            .isInWords = isByBlocks,
            .ignoresAlpha = true,
            .extent = ESurfaceExtent::Whole,
            .memoryControl = hw_.GetDefaultMemoryControl()};
        SSurfacePlanes planes;
        isSound_ &= hw_.BindSurface(surface, request, table_, nextEntry_, &planes) >= 0;
        nextEntry_ += planes.count;
    }

    MediaHwInterface& hw_;
    const VpPluginResources& resources_;
    const SMediaSurface& source_;
    const uint32_t table_;
    const uint32_t descriptor_;
    uint32_t nextEntry_ = 0;
    uint32_t nextSampler_ = 0;
    bool isSound_ = true;
    std::array<uint8_t, SMediaLimits().payloadBytes> bytes_{};
    std::array<const VpPluginArgSlot*, VpPluginFilter::kMostSlots> origins_;
    uint32_t originCount_ = 0;
};

// Answers 0 when neither the plug-in nor its package says how many threads there are.
uint32_t CountThreads(uint32_t fixed, uint32_t pixels, uint32_t block) {
    return fixed || !block ? fixed : Dovr3D::DivideRoundingUp(pixels, block);
}

} // namespace

HRESULT CFilterExecution::Run(
    const VpPluginFilter& filter, SMediaKernel& kernel, const SMediaSurface& source) {
    const uint32_t columns = CountThreads(filter.fixedColumns, source.width, filter.blockWidth);
    const uint32_t rows = CountThreads(filter.fixedRows, source.height, filter.blockHeight);
    if (!columns || !rows || !hw_.AssignMediaState())
        return E_FAIL;
    const int32_t table = hw_.AllocBindingTable();
    const int32_t descriptor =
        hw_.AddInterfaceDescriptor(hw_.GetStateHeap().LoadKernel({}, kernel), table, 0, 0);
    CThreadData data(hw_, resources_, source, table, descriptor);
    if (table < 0 || descriptor < 0 || !data.Fill(filter))
        return E_FAIL;

    const uint32_t objectBytes = hw_.GetMediaObjectHeaderSize() + filter.threadBytes;
    CBatchBuffer* batch = AcquireBatch(uint64_t{objectBytes} * columns * rows);
    if (!batch)
        return E_FAIL;
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t column = 0; column < columns; ++column) {
            hw_.WriteMediaObject(*batch, descriptor, objectBytes);
            batch->WriteBytes(data.GetBytes(column * filter.blockWidth, row * filter.blockHeight),
                filter.threadBytes);
        }
    }
    batch->Write(V6HDL::EndBatch());
    if (batch->Unlock() < 0)
        return E_FAIL;
    hw_.SetVfeParameters(0, 0, 0, filter.threadBytes);
    return hw_.SubmitMediaCommands(batch);
}

CBatchBuffer* CFilterExecution::AcquireBatch(uint64_t bytes) {
    constexpr uint64_t kRoomForEnd = 128;
    constexpr uint64_t kGranule = 32768;
    const uint64_t size = (bytes + kRoomForEnd + kGranule - 1) / kGranule * kGranule;
    auto batch = std::ranges::find_if(batches_, [&](const CBatchBuffer& each) {
        return each.GetSize() >= size && !each.IsBusy(hw_.GetStateHeap());
    });
    if (batch == batches_.end()) {
        batch = std::ranges::find(batches_, 0u, &CBatchBuffer::GetSize);
        if (batch == batches_.end())
            batch = batches_.begin();
        if (size > INT32_MAX || batch->Allocate(hw_.GetDevice(), size) < 0)
            return nullptr;
    }
    return batch->Lock() >= 0 ? &*batch : nullptr;
}

} // namespace Media
