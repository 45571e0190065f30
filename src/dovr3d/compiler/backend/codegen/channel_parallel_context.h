// The code generator context of vertex, hull, domain and geometry shaders from generation 7 on.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

namespace Dovr3D {

class CVorn7ChannelParallelCodeGeneratorContext final : public CVorn4CodeGeneratorContext {
public:
    // Answers a context with one reference, for kernels four channels wide.
    static uint32_t Create(
        const SStageSetup& setup, CVorn7ChannelParallelCodeGeneratorContext*& out) {
        return CreateObject(out, setup);
    }
    explicit CVorn7ChannelParallelCodeGeneratorContext(const SStageSetup& setup)
        : CVorn4CodeGeneratorContext(
              setup, MakeChannelParallelBindingTable(setup.firstBinding, setup.bindings)) {
        SetSimd8Mode(false);
    }

    // With eight channels one of the compiler's registers fills a hardware register, else half of
    // one.
    void SetSimd8Mode(bool isWide) { SetHalfRegisters(!isWide); }
};

} // namespace Dovr3D
