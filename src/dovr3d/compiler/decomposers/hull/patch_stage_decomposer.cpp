/*
 * Connects a patch stage to its translator and emits the two ends of a kernel and the fetches of
 * its inputs. The derived decomposers supply BeginKernel, EndKernel and PullInput, which run
 * inside Translate so that their instructions land in the given list.
 */
#include "dovr3d/compiler/decomposers/hull/patch_stage_decomposer.h"

#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

// The translator is passed on before the result is looked at, so the caller must check the result
// before going on.
uint32_t CPatchStageDecomposer::Initialize() {
    const uint32_t result = CVorn4ChannelParallelShaderDecomposer::Create(*this, translator_);
    SetTranslator(translator_);
    return result;
}

uint32_t CPatchStageDecomposer::GetInputCount() const {
    return GetStageShader()->GetSharedData().controlPointInputs.GetCount();
}

uint32_t CPatchStageDecomposer::GetHighestInputIndex() const {
    return GetStageShader()->GetSharedData().controlPointInputs.GetHighestIndex();
}

void CPatchStageDecomposer::EmitPrologue(const CLirBuilder& b) {
    EmitCallStackSetup(b);
    EmitLookupTables(b, GetShaderData(), translator_->GetSymbols());
    b.Report(Translate(b.GetList(), [&](CVectorTranslation& t) { BeginKernel(t); }));
}

// Returns nothing itself, so a failure reaches the caller through the builder's report.
void CPatchStageDecomposer::EmitEpilogue(const CLirBuilder& b) {
    b.Report(Translate(b.GetList(), [&](CVectorTranslation& t) { EndKernel(t); }));
}

uint32_t CPatchStageDecomposer::EmitInputAttributeFetch(
    const CShaderInstruction& instruction, uint32_t source, CVorn4LIRInstructionList& list) {
    return Translate(list, [&](CVectorTranslation& t) {
        // Pulls just the operand at hand, into the register declared for that source.
        const SLirOperand vector =
            t.VectorOf(PullInput(t, SRegisterAddress::OfSource(instruction, source)));
        t.Copy(t.Declared(t.GetSymbols().sources.Get(source, 0)), vector);
    });
}

} // namespace Dovr3D
