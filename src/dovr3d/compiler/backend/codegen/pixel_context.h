// The code generator context of pixel shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {

class CVorn4PixelShaderCodeGeneratorContext final : public CVorn4CodeGeneratorContext {
public:
    // Answers a context with one reference. The inputs stay the shader's, which outlives it.
    static uint32_t Create(const SStageSetup& setup, const CShaderInputDecl& inputs,
        CVorn4PixelShaderCodeGeneratorContext*& out) {
        return CreateObject(out, setup, inputs);
    }
    CVorn4PixelShaderCodeGeneratorContext(const SStageSetup& setup, const CShaderInputDecl& inputs)
        : CVorn4CodeGeneratorContext(
              setup, MakePixelBindingTable(setup.descriptor.renderCoreGeneration,
                         setup.firstBinding, setup.bindings)),
          inputs_(inputs) {}

    bool IsInputSlotUsed(uint32_t slot) const override {
        return inputs_.GetRecord(slot).isIndexable;
    }
    uint32_t GetLastInputSlot() const override { return inputs_.GetHighestIndex(); }

private:
    const CShaderInputDecl& inputs_;
};

} // namespace Dovr3D
