// The translator of the vertex side from generation 7 on. An index can pick among registers there,
// so inputs, outputs and small arrays stay out of scratch memory; it can pick resources, samplers
// and constant buffers; and there are hull and domain shaders with their register files.
#pragma once

#include "dovr3d/compiler/translators/parallel/parallel_translator.h"

namespace Dovr3D {

class CVorn7_0ChannelParallelShaderDecomposer final : public CVorn4ChannelParallelShaderDecomposer {
public:
    using CVorn4ChannelParallelShaderDecomposer::CVorn4ChannelParallelShaderDecomposer;

    // Finds a channel whose index serves for all, where UsesIndexedBindings.
    // No caller reaches this.
    uint32_t EmitActiveChannelSetup(CVorn4LIRInstructionList& list);

    SLirOperand FindRegister(CVectorTranslation& t, const SRegisterAddress& address) override;
    SLirOperand Fetch(CVectorTranslation& t, const SRegisterAddress& address) override;
    void Store(CVectorTranslation& t, const SRegisterAddress& address, SLirOperand value) override;

private:
    using Base = CVorn4ChannelParallelShaderDecomposer;

    // An element of registers among which an index picks.
    struct SIndexedElement;
    SIndexedElement FindElement(CVectorTranslation& t, const SRegisterAddress& address);
    bool IsAmongRegisters(CVectorTranslation& t, const SRegisterAddress& address) const;

    bool HasPackedInputs() const {
        return stage_.GetInputAccessKind() == EInputAccessKind::DualInstance;
    }
    SLirOperand FetchInput(CVectorTranslation& t, const SRegisterAddress& address);
    SLirOperand FetchIndexedInput(CVectorTranslation& t, const SRegisterAddress& address);
    SLirOperand FetchThroughStage(CVectorTranslation& t, const SRegisterAddress& address);
    SLirOperand FetchFromPatch(CVectorTranslation& t, const SRegisterAddress& address);
    // Reads an index that is the same for all vertices, into a single element.
    SLirOperand FetchUniformIndex(CVectorTranslation& t, const SRegisterIndex& index);
};

} // namespace Dovr3D
