// The code generator context of geometry shaders on generation 6. Later generations take the
// channel-parallel one.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

namespace Dovr3D {

class CVorn4GeometryShaderCodeGeneratorContext final : public CVorn4CodeGeneratorContext {
public:
    // Answers a context with one reference.
    static uint32_t Create(const SStageSetup& setup, const SStreamOutputBindings& streamOutput,
        CVorn4GeometryShaderCodeGeneratorContext*& out) {
        return CreateObject(out, setup, streamOutput);
    }
    CVorn4GeometryShaderCodeGeneratorContext(
        const SStageSetup& setup, const SStreamOutputBindings& streamOutput)
        : CVorn4CodeGeneratorContext(setup, MakeVorn6GeometryBindingTable(setup.firstBinding,
                                                setup.bindings, streamOutput, setup.adapter)) {
        SetHalfRegisters(true);
    }

    // The entry of the stream output itself. No caller reaches this.
    uint32_t GetStreamOutputBindingTableBase() const {
        return GetBindingTable().GetEntry(GetBindingTable().streamOutput, 0);
    }
    // No caller reaches this.
    uint32_t GetBindingTableEntryCount() const { return GetBindingTable().GetEntryCount(); }
};

} // namespace Dovr3D
