/*
 * Sets up what the kernels and the packing of one encoder share: GPU contexts, status buffer,
 * header memory and macroblock buffers. OpenGpuContexts settles the slots that the getters answer,
 * and AllocateBuffers makes the memory; both go by what the setup's mode needs. BeginBatch then
 * tags a batch before it writes the header.
 */
#include "media/encode/encode_context.h"

#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr uint32_t kKernelSlot = 2;
constexpr uint32_t kSecondVideoSlot = 3;
constexpr uint32_t kPackingSlot = 4;
constexpr uint32_t kRenderEngine = 0;

constexpr uint32_t kHeaderBytesPerRow = 204800;
constexpr uint32_t kAlignedBuffer = 4;

} // namespace

// Nobody gives GPU contexts back, so a context that is borrowed from a decoder outlives that
// decoder, too.
HRESULT CEncodeContext::OpenGpuContexts() {
    if (setup.Packs()) {
        for (const uint32_t slot : {kPackingSlot, kVideoSlot, kSecondVideoSlot}) {
            // The packing slot comes first; the video slots are tried only where a context is
            // there already, to be shared.
            if ((slot == kPackingSlot || device.GetGpuContext(slot)) &&
                device.CreateGpuContext(slot, kVideoEngine) >= 0) {
                packingSlot_ = slot;
                break;
            }
        }
        if (packingSlot_ == D3d::kMainSlot)
            return E_OUTOFMEMORY;
    }
    // A failure here is no error: kernelSlot_ then stays the main slot.
    if (setup.Searches() && device.CreateGpuContext(kKernelSlot, kRenderEngine) >= 0)
        kernelSlot_ = kKernelSlot;
    return setup.Searches() && setup.Packs() ? turns.Initialize(kernelSlot_, packingSlot_) : S_OK;
}

HRESULT CEncodeContext::AllocateBuffers() {
    if (status.Initialize(device) < 0 ||
        (setup.Packs() && !headers_.Allocate(setup.heightInMbs * kHeaderBytesPerRow)))
        return E_OUTOFMEMORY;
    if (setup.mode != EEncodeMode::Full)
        return S_OK;
    for (COwnedSurface& buffer : macroblockBuffers_) {
        if (CreateBuffer(buffer, setup.GetMacroblockDataSize(), true) < 0)
            return E_OUTOFMEMORY;
    }
    return S_OK;
}

void CEncodeContext::SetWorkloadTag(EEncodeStage stage, EPictureType type) {
    // The type takes bits 0 and 1, the stage 2 to 4, the mode starts at 5 and the codec at 8.
    // Packing (4) a B picture (3) gives 4 * 4 + 3 = 19 in the low five bits.
    device.workloadTag.Set(V6HDL::EWorkload::Encode, uint32_t(setup.codec) << 8 |
                                                         uint32_t(setup.mode) << 5 |
                                                         uint32_t(stage) << 2 | uint32_t(type));
}

bool CEncodeContext::BeginBatch(
    CCommandBuffer& commands, EEncodeStage stage, EPictureType type, uint32_t tailSize) {
    SetWorkloadTag(stage, type);
    return commands.WriteHeader(tailSize, {.allowsMediaReset = setup.settings.allowsMediaReset});
}

HRESULT CEncodeContext::CreateBuffer(COwnedSurface& buffer, uint32_t size, bool isAligned) const {
    isAligned = isAligned && device.IsSet(EAdapterFlag::AlignPalettedDecodeTargets);
    const bool isMade =
        buffer.CreateCodecBuffer(device, size, 0, isAligned ? kAlignedBuffer : 0) >= 0 &&
        MediaOs_FillResource(buffer, size, 0) >= 0;
    // A buffer that was made but could not be zeroed is given up, too.
    if (!isMade)
        buffer.Destroy();
    return isMade ? S_OK : E_OUTOFMEMORY;
}

} // namespace Media
