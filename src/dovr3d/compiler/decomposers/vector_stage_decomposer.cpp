/*
 * Joins the hooks of the stage decomposer to the translator's vocabulary: each hook opens a
 * translation on the caller's list, lets the stage write its code there, and passes the result on.
 * It also handles indexed outputs on generation 6, which get their defaults in scratch memory at
 * the start and are read back from there later.
 */
#include "dovr3d/compiler/decomposers/vector_stage_decomposer.h"

#include "dovr3d/compiler/lir/common/data_movement.h"

namespace Dovr3D {

// The pulled input ends up in the register that the symbol table sets aside for this source. A
// stage that doesn't override PullInput refuses the translation.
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

// ---- Outputs

// Generation 6 keeps outputs that an index may pick in scratch memory.
SLirOperand CVectorStageDecomposer::ReadOutput(CVectorTranslation& t, uint32_t reg) const {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = t.GetSymbols();
    if (!t.IsGeneration6() || !IsOutputIndexed(reg)) {
        // A copy keeps the answer independent of later writes to the output's own register.
        const SLirOperand copy = t.Temporary();
        t.Copy(copy, Reg(symbols.outputs.Get(reg)));
        return copy;
    }
    const SLirOperand whole = t.WholeRegister();
    // The read carries the area's present serial, which StoreDefaultOutputs advances after each
    // store, so reads on either side of a store can be told apart.
    if (auto* read = t.RegisterCount(t.GetWholeCount())
                         .Move(ECommonOpcode::READDUALSCRATCHREG_I, {whole},
                             {t.Header(), Int(symbols.scratch.indexedInputs + reg)}))
        read->SetOutputWriteCount(GetScratchSerial(EScratchArea::IndexedOutputs));
    return t.VectorOf(whole);
}

void CVectorStageDecomposer::StoreDefaultOutputs(CVectorTranslation& t) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = t.GetSymbols();
    const ECommonOpcode write = t.GetWholeCount() == 1 ? ECommonOpcode::WRITEBLOCKSCRATCHREG_I
                                                       : ECommonOpcode::WRITEDUALSCRATCHREG_I;
    for (const uint32_t reg : GetShaderData().outputs.GetDeclaredIndices()) {
        if (!IsOutputIndexed(reg))
            continue;
        // The output registers must hold their defaults by now, as this stores what is in them.
        // Slots are offset by `indexedInputs`: if that is 16, output 3 goes to slot 19.
        t.Move(write, {},
            {t.Header(), Reg(symbols.outputs.Get(reg)), Int(symbols.scratch.indexedInputs + reg)});
        AdvanceScratchSerial(EScratchArea::IndexedOutputs);
    }
}

} // namespace Dovr3D
