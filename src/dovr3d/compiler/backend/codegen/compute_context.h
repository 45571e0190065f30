// The code generator context of compute shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

namespace Dovr3D {

class CVorn5_75ComputeShaderCodeGeneratorContext final : public CVorn4CodeGeneratorContext {
public:
    // Answers a context with one reference.
    static uint32_t Create(
        const SStageSetup& setup, CVorn5_75ComputeShaderCodeGeneratorContext*& out) {
        return CreateObject(out, setup);
    }
    explicit CVorn5_75ComputeShaderCodeGeneratorContext(const SStageSetup& setup)
        : CVorn4CodeGeneratorContext(
              setup, MakeComputeBindingTable(setup.descriptor.renderCoreGeneration,
                         setup.firstBinding, setup.bindings)) {}

    // The memory that belongs to each thread. No caller reaches this.
    uint32_t GetExtraSurfaceBindingTableIndex() const {
        return GetBindingTable().GetEntry(GetBindingTable().threadMemory, 0);
    }
    // Scratch memory of a thread in bytes. Its size is known before the code is emitted.
    // No caller reaches this but generation 6, on which the driver dispatches nothing.
    uint32_t GetScratchSpacePerThread() const override { return scratchSpacePerThread_; }
    void SetScratchSpacePerThread(uint32_t bytes) { scratchSpacePerThread_ = bytes; }

private:
    uint32_t scratchSpacePerThread_ = 0;
};

} // namespace Dovr3D
