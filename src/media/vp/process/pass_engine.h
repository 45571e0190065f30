// Runs the kernel passes of a video-process device, each as a submission of its own.
//
// It owns the kernels' files and the render slots. A slot has a buffer with the state and the
// kernel of its last pass, and a second-level batch with the media objects of one; each is written
// again only when a pass needs it to be different. The caller decides what a pass computes, reads
// and covers.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/hw/common/batch_buffer.h"
#include "media/hw/common/hw_caps.h"
#include "media/vp/passes/kernel_loader.h"
#include "media/vp/process/binding_block.h"
#include "media/vp/process/slot_state.h"

namespace Media {

// Passes that alternate have slots of their own, so that each finds its state again.
enum ERenderSlot : uint32_t {
    kChainSlot = 0, // and the next three
    kDeinterlaceSlot = 4,
    kCopySlot,
    kFieldCopySlot,
    kFilmStatisticsSlot,
    kOneFieldSlot = 9,
    kBottomFieldSlot, // only its batch is used: the state is that of kOneFieldSlot
    kBorderSlot,      // and the next three
    kRenderSlotCount = 15,
};

class IObjectSink {
public:
    virtual void Add(const VpInlineData& data) = 0;

protected:
    ~IObjectSink() = default;
};

class IMediaObjects {
public:
    static constexpr uint32_t kLargestKey = 192;

    // Adds all objects of the pass. It may be called more than once for each pass.
    virtual void Emit(IObjectSink& sink) const = 0;
    // Bytes that differ whenever the objects of one kernel do. Without any, the objects go straight
    // into the command buffer.
    virtual std::span<const std::byte> GetKey() const { return {}; }

protected:
    ~IMediaObjects() = default;
};

struct SPassLaunch {
    int32_t kernel; // its row in the kernel list
    uint32_t renderSlot;
    uint32_t batchSlot;
    const VpPassState& state;
    const VpBindingBlock& surfaces;
    const IMediaObjects& objects;
    uint32_t constantBlock = 0;
    uint32_t descriptorSet = 0;
    // How many of the kernel's inline registers, counted from the end, this pass does not send.
    uint32_t unusedRegisters = 0;
};

class CPassEngine {
public:
    explicit CPassEngine(CMediaDevice& device);

    // False when a kernel table is refused or memory ran out.
    bool Initialize();

    CMediaDevice& GetDevice() const { return device_; }
    const MediaHwCaps& GetCaps() const { return caps_; }
    const VpKernelList& GetKernels() const { return kernels_; }

    // E_FAIL for a kernel that can't be loaded and a slot that can't be written, E_OUTOFMEMORY when
    // the submission fails. Either way nothing is left in the command buffer.
    HRESULT Run(const SPassLaunch& launch);
    // Writes the header of a submission that is no pass.
    void BeginCommands(CCommandBuffer& commands) const;

    // The palette that is sent with every pass, until the caller changes it.
    VpPalette palette{};
    bool isLargeVideo = false;

private:
    class CDirectSink;

    struct VpRenderSlot {
        COwnedSurface buffer;
        // The kernel and the state that the slot's buffer holds. With kernel 0 nothing is known of
        // them.
        int32_t kernel = 0;
        VpSlotStateBuffer contents;
    };

    struct SKeptBatch {
        CBatchBuffer buffer;
        // The kernel whose media objects the batch holds; 0 when it holds nothing that can be used.
        int32_t kernel = 0;
        uint32_t objectSize = 0;
        uint32_t keySize = 0;
        std::array<std::byte, IMediaObjects::kLargestKey> key{};
    };

    bool CreateSlotStateBuffer(VpRenderSlot& slot);
    bool UpdateSlot(VpRenderSlot& slot, int32_t row, const VpPassState& state);
    bool UpdateBatch(SKeptBatch& batch, const SPassLaunch& launch, uint32_t objectSize);
    void WriteSetup(CCommandBuffer& commands, const SPassLaunch& launch, const VpRenderSlot& slot);

    CMediaDevice& device_;
    const MediaHwCaps caps_;
    const VpKernelList kernels_;
    CPassKernelLoader loader_;
    // Kernels are linked in this block and copied into a slot: the slots' memory is write-only.
    CHeapBlock linkedCode_;
    std::array<VpRenderSlot, kRenderSlotCount> slots_;
    std::array<SKeptBatch, kRenderSlotCount> batches_;
};

} // namespace Media
