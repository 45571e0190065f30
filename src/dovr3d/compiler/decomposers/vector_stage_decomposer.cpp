#include "dovr3d/compiler/decomposers/vector_stage_decomposer.h"

namespace Dovr3D {

uint32_t CVectorStageDecomposer::EmitInputAttributeFetch(
    const CShaderInstruction& instruction, uint32_t source, CVorn4LIRInstructionList& list) {
    return Translate(list, [&](CVectorTranslation& t) {
        const SLirOperand vector =
            t.VectorOf(PullInput(t, SRegisterAddress::OfSource(instruction, source)));
        t.Copy(t.Declared(t.GetSymbols().sources.Get(source, 0)), vector);
    });
}

void CVectorStageDecomposer::EmitPrologue(const CLirBuilder& b) {
    b.Report(Translate(b.GetList(), [&](CVectorTranslation& t) { BeginKernel(t); }));
}

void CVectorStageDecomposer::EmitEpilogue(const CLirBuilder& b) {
    b.Report(Translate(b.GetList(), [&](CVectorTranslation& t) { EndKernel(t); }));
}

} // namespace Dovr3D
