#include "media/decode/batch_ring.h"

#include "media/hw/common/batch_buffer.h"
#include "services/adapter_flag.h"
#include "surface_layout/resource_flags.h"

namespace Media {

bool CBatchRing::Allocate(const SDecoderSetup& setup, uint32_t objectSize, uint32_t count) {
    constexpr uint32_t kEndSize = 64;
    constexpr uint32_t kEngineReadable = 1u << 24;
    const uint32_t size =
        objectSize * setup.GetMaxMacroblocks() + kEndSize + GetBatchPadding(setup.device);
    const uint32_t placement = setup.FillsBatchesForEngine() ? kEngineReadable : 0;
    const uint32_t alignment =
        setup.IsSet(EAdapterFlag::AlignPalettedDecodeTargets) ? SarqAlignmentRequest::k512KiB : 0;
    count_ = count;
    return std::ranges::all_of(std::span(batches_).first(count), [&](COwnedSurface& batch) {
        return batch.CreateCodecBuffer(setup.device, size, placement, alignment) >= 0;
    });
}

} // namespace Media
