// Copies shader constants into graphics memory and binds them as a constant buffer of a stage.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/resource_stream_manager.h"

namespace Dovr3D {

class CContext;
enum class EShaderStage : uint32_t;

class CPrivateConstantBufferStream final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kSlotCount = CPrivateResourceManager::kConstantBufferCount;
    static constexpr uint32_t kChunkSize = 0x80000;

    static uint32_t Create(CContext& context, CPrivateConstantBufferStream*& out) {
        return CreateObject(out, context);
    }
    explicit CPrivateConstantBufferStream(CContext& context) : context_(context) {}
    ~CPrivateConstantBufferStream() override;
    uint32_t Initialize() { return kSuccess; }

    // `count` is in constants of 16 bytes. Without `data` the caller fills the place that `copy`
    // then points to. A count of 0, or of more than a chunk holds, unbinds the slot. May flush the
    // command buffer.
    uint32_t SetConstants(
        EShaderStage stage, uint32_t slot, const void* data, uint32_t count, void** copy = nullptr);

    // Gives up the chunks of the slots that are not bound. True when there was one.
    bool ReclaimUnboundChunks();
    // Called before the state processor goes. The slots are made anew on their next use.
    void ReleaseSlots();

private:
    // A slot is filled on first use: Direct3D 9 needs two of the 96.
    struct SSlot {
        CResourceStreamManager* stream = nullptr;
        CConstantBufferState* view = nullptr;
        bool isBound = false;
    };

    uint32_t Prepare(SSlot& slot);

    CContext& context_;
    SSlot slots_[CConstantBufferState::kStageCount][kSlotCount];
};

} // namespace Dovr3D
