/*
 * Walks a shader function and turns its instructions into a LIR list. A main function gets the
 * stage's prologue and epilogue around its body, any other function the body alone. Each
 * instruction passes through the virtual DecomposeInstruction, which hands it to the translator
 * unless a stage steps in. Errors gather in one result behind the builder, and the first one ends
 * the walk. Only a list that succeeded is completed. The trace code shares two registers of the
 * symbol table between the kernel's start and its end.
 */
#include "dovr3d/compiler/decomposers/stage_decomposer.h"

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/kernel_trace.h"
#include "dovr3d/compiler/translators/channel_translator.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

// The registers in which the trace is made. They are staging registers, which hold nothing before a
// kernel's first instruction and behind its last.
struct STraceScratch {
    SLirOperand atStart;
    SLirOperand atEnd;
    SLirOperand message;
};

// The table is cast by the flag alone, so the flag must match the kind of table the decomposer was
// set up with. Channel-serial blocks also want a row and a half, for which the first of each is
// taken.
STraceScratch FindTraceScratch(const CVorn4ShaderSymbolTable& symbols, bool isChannelParallel) {
    const auto find = [](const auto& table, auto... rowAndHalf) -> STraceScratch {
        const auto result = [&](uint32_t operand, uint32_t component) {
            return table.results.Get(operand, component, rowAndHalf...);
        };
        return {Reg(table.sources.Get(1, 0, rowAndHalf...)), Reg(result(1, 0)),
            Regs({result(2, 0), result(2, 1), result(2, 2)})};
    };
    return isChannelParallel
               ? find(static_cast<const CVorn4ChannelParallelShaderSymbolTable&>(symbols))
               : find(static_cast<const CVorn4ChannelSerialShaderSymbolTable&>(symbols), 0, 0);
}

// Trace messages ignore the channel mask, so they are sent whichever channels are enabled.
void AddTrace(const CLirBuilder& b, ECommonOpcode opcode, bool usesLastRegisters,
    CLirOperands destinations, CLirOperands sources) {
    constexpr uint32_t kWidth = 8;
    b.With({.flags = kNoMask})
        .Add<CVorn7CommonKernelTraceInstruction>(
            destinations, sources, opcode, kWidth, 1u, usesLastRegisters);
}

} // namespace

CStageDecomposer::~CStageDecomposer() {
    SafeRelease(translator_);
}

// ---- Translating

CLirBuilder CStageDecomposer::MakeBuilder(CVorn4LIRInstructionList& list, uint32_t& result) const {
    // The builder reports into the caller's `result`, which must therefore outlive it.
    return {list, GetPlatformDescriptor(),
        {.width = GetSimdWidth(), .isChannelParallel = IsChannelParallel()}, result};
}

uint32_t CStageDecomposer::DecomposeFunction(
    CShaderFunction& function, CVorn4LIRInstructionList& list) {
    // DecomposeBody takes its instructions from this member, so it is set before anything else.
    function_ = &function;
    uint32_t result = kSuccess;
    const CLirBuilder b = MakeBuilder(list, result);
    if (IsMainFunction())
        DecomposeMainFunction(b);
    else
        DecomposeBody(b);
    // This comes last because it goes through the whole list, prologue and epilogue included, and
    // the list has to be whole by then.
    if (Succeeded(result))
        CompleteInstructions(list);
    return result;
}

void CStageDecomposer::DecomposeMainFunction(const CLirBuilder& b) {
    EmitPrologue(b);
    DecomposeBody(b);
    // After a failure in the prologue the body's loop does not start, and the epilogue is left out
    // as well.
    if (b.HasSucceeded())
        EmitEpilogue(b);
}

void CStageDecomposer::DecomposeBody(const CLirBuilder& b) {
    const CShaderInstructionList& instructions = *function_->GetInstructions();
    for (uint32_t i = 0; b.HasSucceeded() && i < instructions.GetInstructionCount(); ++i) {
        CShaderInstruction instruction;
        // The end of the program yields no code here. What closes the kernel is the epilogue's
        // work.
        if (b.Report(instructions.GetInstruction(i, instruction)) &&
            instruction.GetOpcode() != EShaderOpcode::EndProgram)
            b.Report(DecomposeInstruction(instruction, b.GetList()));
    }
}

uint32_t CStageDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    return translator_->DecomposeInstruction(instruction, list);
}

void CStageDecomposer::CompleteInstructions(CVorn4LIRInstructionList& list) const {
    for (CVorn4LIRInstruction* instruction : list) {
        instruction->AddPartialWriteSources();
        instruction->AssignSpareRegisters(GetSymbolTable());
    }
}

void CStageDecomposer::EmitCallStackSetup(const CLirBuilder& b) const {
    const auto [first, count] = GetSymbolTable().callStack;
    if (count)
        b.Function(ECommonOpcode::SETIPSTACK, 0, {first}, {Reg(first)});
}

void CStageDecomposer::KeepThreadHeader(const CLirBuilder& b) const {
    if (!GetAdapterFlags().IsSet(EAdapterFlag::KeepThreadHeader))
        return;
    // The instruction has no destination: it is there to read register 0, which keeps the register
    // in use up to this place.
    if (auto* use = b.RegisterCount(1).Move(ECommonOpcode::USEREG, {}, {Reg(0)}))
        use->SetFixedRegisters(true);
}

uint32_t CStageDecomposer::CreateSpillWrite(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    return translator_->CreateSpillWrite(block, position, access);
}

uint32_t CStageDecomposer::CreateFillRead(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    return translator_->CreateFillRead(block, position, access);
}

// ---- The trace of an instrumented kernel

void CStageDecomposer::EmitKernelTraceStart(const CLirBuilder& b, bool usesLastRegisters) const {
    const CVorn4ShaderSymbolTable& symbols = GetSymbolTable();
    const SLirOperand number = Reg(symbols.trace.Get(0)), record = Reg(symbols.trace.Get(1));
    const SLirOperand scratch = FindTraceScratch(symbols, IsChannelParallel()).atStart;
    // The order matters: the first message writes the record, which the second reads and writes
    // again. Number and record must then keep their registers until EmitKernelTraceEnd reads both.
    AddTrace(b, ECommonOpcode::IPTRACE, usesLastRegisters, {record}, {});
    AddTrace(b, ECommonOpcode::PROLOGTRACE, usesLastRegisters, {number, scratch, record},
        {record, Int(GetSimdWidth())});
}

// Uses other staging registers than the start does, and gets the number and the record from the
// symbol table's trace registers, as the start left them.
void CStageDecomposer::EmitKernelTraceEnd(const CLirBuilder& b) const {
    const CVorn4ShaderSymbolTable& symbols = GetSymbolTable();
    const STraceScratch scratch = FindTraceScratch(symbols, IsChannelParallel());
    AddTrace(b, ECommonOpcode::EPILOGTRACE, false, {scratch.message},
        {Reg(symbols.trace.Get(0)), scratch.atEnd, Reg(symbols.trace.Get(1))});
}

} // namespace Dovr3D
