// Where indirect state is written: the stream hands out room, and leaves the contents to the
// classes that derive it.
//
// Each kind of state fills a block of a heap of its own and takes the next when that is full. Where
// the kernel-mode driver fills in the addresses, binding tables and surface states go into no heap:
// they are staged here, each behind a record, and travel in the batch.
#pragma once

#include <array>
#include <cstdint>

#include "commands/indirect_state.h"
#include "containers/allocator.h"
#include "containers/buffer.h"
#include "containers/object.h"
#include "dovr3d/runtime/resources/indirect_state_memory_manager.h"
#include "dovr3d/runtime/resources/surface_views.h"
#include "dovr3d/runtime/state/pipeline_types.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

class CVorn6PrivateStateProcessor;

struct SStateSpace {
    uint8_t* data = nullptr;
    // Where the state lies, counted from the base of the heap or of the batch's state area; 0 when
    // nothing was written.
    uint32_t offset = 0;
};

// A binding table that is being filled. Entries that are not set name no surface.
struct SBindingTableSpace : SStateSpace {
    EShaderStage stage = EShaderStage::Vertex;
    uint32_t entryCount = 0;
};

class CStateProcessorStream : public Ktl::CObject<CAllocator> {
public:
    ~CStateProcessorStream() override;
    uint32_t Initialize();

    // ---- The emission

    // The bytes that CopyStagingToBatch will write; 0 where nothing is staged.
    uint32_t GetStagedSize() const { return staging_.GetUsedSize(); }
    // Advances the cursor and empties the staging.
    void CopyStagingToBatch(uint8_t*& cursor);

    // ---- The batch

    // Forgets what was staged and handed out, and stages the null surface again.
    void OnNewBatch();
    // The bytes behind the batch's commands that its tables and surface states may take.
    void SetBatchStateAreaSize(uint32_t size) { batchArea_.SetSize(size); }
    // No caller reaches this.
    uint32_t GetBatchStateAreaUsed() const {
        return batchArea_.GetUsedSize() + CIndirectStateLinearAllocator::kUnusedStart;
    }

    // Gives back the heap block of each kind of state whose last writer had nothing to write. True
    // when there was such a block.
    bool ReleaseUnusedStateBlocks();

protected:
    enum class EKind : uint32_t {
        Blend,
        DepthStencil,
        ColorCalculator,
        ClipViewports,
        SetupViewports,
        DepthRanges,
        Scissors,
        ComputeDescriptor,
        // Samplers and Constants are a kind for each stage.
        Samplers,
        Constants = Samplers + kShaderStageCount,
        Surfaces = Constants + kShaderStageCount,
        Count = Surfaces + kShaderStageCount,
    };

    explicit CStateProcessorStream(CVorn6PrivateStateProcessor& owner);

    // Called when a writer begins: what it wrote before is no longer needed.
    void BeginKind(EKind kind) { GetSupply(kind).isUsed = false; }
    // Takes room for a state, aligned for any kind and not cleared. After the answer kHeapFull a
    // new heap has taken the old one's place, and all state must be written again.
    uint32_t AllocateIndirectState(EKind kind, uint32_t size, SStateSpace& space);

    // AllocateBindingTable and BindSurface answer kOutOfBatchSpace when the batch can take no more.
    uint32_t AllocateBindingTable(
        EShaderStage stage, uint32_t entryCount, SBindingTableSpace& table);
    // Writes the surface unless `written` says that it is there already, and enters it in the
    // table.
    uint32_t BindSurface(const SBindingTableSpace& table, uint32_t entry,
        const V6HDL::EncodedSurface& surface, CSurfaceState::SWrittenSurface& written);
    uint32_t BindNullSurface(const SBindingTableSpace& table, uint32_t entry) {
        return BindSurface(table, entry, nullSurface_, writtenNullSurface_);
    }

    CVorn6PrivateStateProcessor& owner_;
    CIndirectStateMemoryManager& memory_;
    const bool usesRelocations_;
    V6HDL::EncodedSurface nullSurface_;

private:
    // The block that a kind of state is filling.
    struct SSupply {
        CIndirectState* block = nullptr;
        // Grows to the largest request that there has been for this kind of state.
        uint32_t blockSize = 0;
        bool isUsed = false;
    };

    SSupply& GetSupply(EKind kind) { return supplies_[static_cast<uint32_t>(kind)]; }
    uint32_t AllocateSurfaceState(
        EShaderStage stage, uint32_t recordSize, uint32_t size, SStateSpace& space);
    uint32_t WriteSurfaceState(EShaderStage stage, const V6HDL::EncodedSurface& surface,
        CSurfaceState::SWrittenSurface& written);

    std::array<SSupply, static_cast<uint32_t>(EKind::Count)> supplies_;
    CIndirectStateLinearAllocator batchArea_;
    Ktl::CBuffer<CAllocator> staging_;
    CSurfaceState::SWrittenSurface writtenNullSurface_;
};

} // namespace Dovr3D
