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

    // The entry of the memory that each thread has for itself. No caller reaches this.
    uint32_t GetExtraSurfaceBindingTableIndex() const {
        return GetBindingTable().GetEntry(GetBindingTable().threadMemory, 0);
    }
    // The size of a thread's scratch memory in bytes, which is known before the code is emitted.
    // No caller reaches this but generation 6, on which the driver dispatches nothing.
    uint32_t GetScratchSpacePerThread() const override { return scratchSpacePerThread_; }
    void SetScratchSpacePerThread(uint32_t bytes) { scratchSpacePerThread_ = bytes; }

private:
    uint32_t scratchSpacePerThread_ = 0;
};

} // namespace Dovr3D
