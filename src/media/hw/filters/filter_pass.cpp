#include "media/hw/filters/filter_pass.h"

#include <bit>

namespace Media {

namespace {

constexpr V6HDL::Field<> kSlice{2, 18, 17};

// Which slice of the chip takes a block, 1 or 2; 0 leaves the choice to the hardware. When slices
// alternate, a last row without a partner goes to the first.
uint32_t ChooseSlice(const SBlockWalk& walk, uint32_t column, uint32_t row) {
    if (walk.slices != SBlockWalk::ESlices::Alternating)
        return walk.slices == SBlockWalk::ESlices::First;
    return row < walk.down / 2 * 2 ? (row * walk.across + column) % 2 + 1 : 1;
}

std::array<uint32_t, 8> GetObjectData(const SBlockWalk& walk, uint32_t x, uint32_t y) {
    const uint32_t position = y << 16 | (x & 0xFFFF);
    const auto fraction = [](float part, uint32_t whole) {
        return std::bit_cast<uint32_t>(part / whole);
    };
    switch (walk.data) {
    case SBlockWalk::EData::FullMask:
        return {position, ~0u};
    case SBlockWalk::EData::Coordinates:
        return {position, fraction(x, walk.width), fraction(y, walk.height)};
    case SBlockWalk::EData::DoubledCoordinates:
        return {position, fraction(2 * x + 1, walk.width), fraction(2 * y + 1, walk.height)};
    default:
        return {position};
    }
}

void WriteObjects(CBatchBuffer& batch, const MediaHwInterface& hw, const SBlockWalk& walk) {
    const uint32_t size = hw.GetMediaObjectHeaderSize() + walk.inlineBytes;
    for (uint32_t row = 0; row < walk.down; ++row) {
        for (uint32_t column = 0; column < walk.across; ++column) {
            if (const uint32_t slice = ChooseSlice(walk, column, row)) {
                V6HDL::RunMediaObject object(walk.descriptor, size);
                object.Set(kSlice, slice);
                batch.Write(object);
            } else {
                hw.WriteMediaObject(batch, walk.descriptor, size);
            }
            const auto data = GetObjectData(
                walk, walk.margin + column * walk.blockWidth, walk.margin + row * walk.blockHeight);
            batch.WriteBytes(data.data(), walk.inlineBytes);
        }
    }
}

// The motion search tries positions along a square spiral.
constexpr SSearchSampler MakeSearchTables() {
    constexpr uint8_t kBack = 15;
    constexpr uint8_t kSteps[4][2] = {{kBack, 0}, {0, kBack}, {1, 0}, {0, 1}};
    constexpr uint8_t kVectorCosts[] = {0, 8, 0x11, 0x18, 0x55, 0x66, 0x77, 0x88};
    SSearchSampler tables;
    for (uint32_t side = 0, at = 0; at < tables.path.size(); ++side) {
        for (uint32_t step = 0; step <= side / 2 && at < tables.path.size(); ++step, at += 2)
            std::ranges::copy(kSteps[side % 4], &tables.path[at]);
    }
    for (auto& costs : tables.vectorCosts)
        std::ranges::copy(kVectorCosts, costs);
    return tables;
}

} // namespace

const SSearchSampler& GetSearchTables() {
    static constexpr SSearchSampler kTables = MakeSearchTables();
    return kTables;
}

SBlockWalk SBlockWalk::Over(SSurfaceSize size, const SFilterKernel& kernel) {
    const uint32_t width = kernel.parameters.blockWidth;
    const uint32_t height = kernel.parameters.blockHeight;
    return {.across = (size.width + width - 1) / width,
        .down = (size.height + height - 1) / height,
        .blockWidth = width,
        .blockHeight = height,
        .inlineBytes = kernel.inlineBytes};
}

CFilterPass::CFilterPass(MediaHwInterface& hw, CComponentTable& kernels)
    : hw_(hw), kernels_(kernels), table_(hw.AssignMediaState() ? hw.AllocBindingTable() : -1),
      isSound_(table_ >= 0) {
    hw_.EnableCacheConfig(false);
}

void CFilterPass::Bind(
    uint32_t entry, const SMediaSurface& surface, const SSurfaceRequest& request) {
    isSound_ = isSound_ && hw_.BindSurface(surface, request, table_, entry) >= 0;
}

uint32_t CFilterPass::AddKernel(const SFilterKernel& kernel, std::span<const std::byte> constants,
    std::span<const SamplerParameters> samplers) {
    SMediaKernel* code = kernels_.GetKernel(kernel.number);
    Require(code);
    if (!isSound_)
        return 0;
    CStateHeap& heap = hw_.GetStateHeap();
    const int32_t entry = heap.LoadKernel(kernel.parameters, *code);
    // The kernel reads its constants in whole registers; the heap pads the last one.
    const uint32_t usedBefore = heap.GetConstantBytesUsed();
    const int32_t offset = heap.AddCurbeData(constants);
    const int32_t descriptor =
        hw_.AddInterfaceDescriptor(entry, table_, offset, heap.GetConstantBytesUsed() - usedBefore);
    Require(offset >= 0);
    Require(descriptor >= 0 && hw_.SetupSamplerStates(descriptor, samplers) >= 0);

    inlineBytes_ = std::max(inlineBytes_, kernel.inlineBytes);
    hw_.SetVfeParameters(
        0, kernel.parameters.threadLimit, heap.GetConstantBytesUsed(), inlineBytes_);
    hw_.GetDevice().workloadTag.submissionCount = 0;
    hw_.GetOsInterface().SetStatusWord(0, kernel.workloadId);
    return descriptor;
}

CBatchBuffer* CFilterPass::GetBatch(FilterBatches& batches, const SBlockWalk& walk) {
    const uint64_t bytes =
        uint64_t{hw_.GetMediaObjectHeaderSize() + walk.inlineBytes} * walk.across * walk.down;
    return !isSound_ ? nullptr
                     : batches.Get(hw_.GetDevice(), hw_.GetStateHeap(), walk, bytes,
                           [&](CBatchBuffer& batch) { WriteObjects(batch, hw_, walk); });
}

HRESULT CFilterPass::Submit(CBatchBuffer* batch) {
    return isSound_ && batch ? hw_.SubmitMediaCommands(batch) : E_FAIL;
}

bool CSurfaceMaker::Make(
    COwnedSurface& surface, EMediaFormat format, uint32_t width, uint32_t height, uint32_t flags) {
    bool isNew = false;
    isSound_ = isSound_ && surface.Reallocate(device_, format, std::max(width, 1u),
                               std::max(height, 1u), flags, &isNew) >= 0;
    return isSound_ && isNew;
}

void CSurfaceMaker::Settle(COwnedSurface& surface, bool isFilled) {
    isSound_ &= isFilled;
    if (!isFilled)
        surface.Destroy();
}

} // namespace Media
