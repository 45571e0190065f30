// Writes the state that the GPU reads through pointers: viewports, blend and depth-stencil states,
// samplers, push constants, binding tables and surface states.
//
// Each writer runs only when its bit of the current record's derive-item mask is set. It takes
// room in a heap, fills it from the record and hands the offset to the state processor, which sends
// the pointer commands. Where the kernel-mode driver fills in the addresses, tables and surface
// states go into no heap: they are staged here and travel in the batch.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

class CVorn6PrivateStateProcessor;

class CVorn6StateProcessorStream : public Ktl::CObject<CAllocator> {
public:
    // After the processor's cache, and to be released before it.
    static uint32_t Create(CVorn6PrivateStateProcessor& owner, CVorn6StateProcessorStream*& out);

    // ---- The validation pass

    uint32_t WriteUnitStates();
    uint32_t WriteViewportStates();
    uint32_t WriteSamplerStates();
    // Tests no bit.
    uint32_t WritePushConstants(EShaderStage stage);
    uint32_t WriteBindingTables();

    // ---- The emission

    // What CopyStagingToBatch will write; 0 where nothing is staged.
    uint32_t GetStagedSize() const;
    // Advances the cursor and empties the staging.
    void CopyStagingToBatch(uint8_t*& cursor);

    // ---- The batch

    // Forgets what was staged and handed out, and stages the null surface again.
    void OnNewBatch();
    // The bytes behind the batch's commands that its tables and surface states may take.
    void SetBatchStateAreaSize(uint32_t size);
    uint32_t GetBatchStateAreaUsed() const;

    // True when a block went back to its heap.
    bool ReleaseUnusedStateBlocks();
};

} // namespace Dovr3D
