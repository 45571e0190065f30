// The code generator context of vertex shaders on generation 6. Later generations take the
// channel-parallel one.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

namespace Dovr3D {

class CVorn6VertexShaderCodeGeneratorContext final : public CVorn4CodeGeneratorContext {
public:
    // Answers a context with one reference.
    static uint32_t Create(const SStageSetup& setup, CVorn6VertexShaderCodeGeneratorContext*& out) {
        return CreateObject(out, setup);
    }
    explicit CVorn6VertexShaderCodeGeneratorContext(const SStageSetup& setup)
        : CVorn4CodeGeneratorContext(
              setup, MakeVorn6VertexBindingTable(setup.firstBinding, setup.bindings)) {}
};

} // namespace Dovr3D
