// What the parts of one encoder share: its setup, its two GPU contexts and their turns, the status
// buffer, and the memory that lies between kernels, header writers and packing. The encoder owns
// the context, which outlives its codec.
#pragma once

#include <array>
#include <span>

#include "media/encode/encode_picture.h"
#include "media/encode/encoder_setup.h"
#include "media/encode/engine_turns.h"
#include "media/encode/status_ring.h"
#include "media/os/command_buffer.h"

namespace Media {

// The stages as the workload tag tells them.
enum class EEncodeStage : uint32_t { Macroblocks, Scaling, Hme, RateControl, Packing };

class CEncodeContext {
public:
    static constexpr uint32_t kMacroblockBufferCount = 9;
    static constexpr uint32_t kKernelTailSize = 8192;

    CEncodeContext(CMediaDevice& owner, const SEncoderSetup& settled)
        : device(owner), setup(settled), turns(owner) {}

    // Opens the GPU contexts, which stay with the device, and makes their semaphores.
    HRESULT OpenGpuContexts();
    HRESULT AllocateBuffers();

    uint32_t GetKernelSlot() const { return kernelSlot_; }
    uint32_t GetPackingSlot() const { return packingSlot_; }

    void SetWorkloadTag(EEncodeStage stage, EPictureType type);
    // Sets the workload tag, and writes the header.
    bool BeginBatch(
        CCommandBuffer& commands, EEncodeStage stage, EPictureType type, uint32_t tailSize = 0);
    // Begins a batch with the kernels' tail, and counts submissions anew.
    bool BeginKernelBatch(CCommandBuffer& commands, EEncodeStage stage, EPictureType type) {
        device.workloadTag.submissionCount = 0;
        return BeginBatch(commands, stage, type, kKernelTailSize);
    }

    // Makes a zeroed buffer, or answers E_OUTOFMEMORY. `isAligned` is for buffers that the video
    // engine runs as a batch; it only counts where the adapter asks for it.
    HRESULT CreateBuffer(COwnedSurface& buffer, uint32_t size, bool isAligned = false) const;

    // Only an encoder in the full mode has these buffers.
    const MediaOsResource& GetMacroblockBuffer(uint32_t index) const {
        return macroblockBuffers_[index];
    }
    // Room for one picture's headers; empty in an encoder that doesn't pack.
    std::span<uint8_t> GetHeaderBuffer() const { return {headers_.data(), headers_.size()}; }

    CMediaDevice& device;
    SEncoderSetup setup;
    CEngineTurns turns;
    CEncodeStatusRing status;

private:
    uint32_t kernelSlot_ = D3d::kMainSlot;
    uint32_t packingSlot_ = D3d::kMainSlot;
    std::array<COwnedSurface, kMacroblockBufferCount> macroblockBuffers_;
    CHeapBlock headers_;
};

} // namespace Media
