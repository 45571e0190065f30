/*
 * Translates a shader instruction by looking up the handler for its opcode and letting it write
 * through a CSerialEmitter, which lives for one call and works on the shared context and the
 * caller's list. The operand functions use emitters too, but walk the rows themselves and pass
 * values through staging registers and flags. Open blocks are tracked in the context, so that
 * leaving the outermost one can trigger a pixel kill that the stage has put off. Spills and fills
 * go another way: they are built directly as scratch instructions and inserted at a position in a
 * basic block.
 */
#include "dovr3d/compiler/translators/serial/serial_translator.h"

#include <numeric>

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/translators/serial/serial_flow_control.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "dovr3d/compiler/translators/serial/serial_operands.h"

namespace Dovr3D {

namespace {

using CTranslator = CVorn4ChannelSerialShaderDecomposer;

// The cast is unchecked, so a stage must have been set up with a channel-serial symbol table
// before it asks for this translator.
CVorn4ChannelSerialShaderSymbolTable& GetSerialSymbols(const CVorn4ShaderDecomposer& stage) {
    return static_cast<CVorn4ChannelSerialShaderSymbolTable&>(stage.GetSymbolTable());
}

// A finder answers null for an opcode that isn't its own, and the first handler found wins.
// Generation 6 ends at its own memory handlers and doesn't ask FindDoubleHandler. A null that is
// left at the end becomes kInvalidRequest in DecomposeInstruction.
CSerialHandler FindHandler(EShaderOpcode opcode, uint32_t generation) {
    for (const auto find : {FindDirectHandler, FindFloatHandler, FindSelectionHandler,
             FindSampleHandler, FindFlowControlHandler, FindIntegerHandler, FindConversionHandler,
             FindInverseTrigonometryHandler, FindResourceQueryHandler}) {
        if (const CSerialHandler handler = find(opcode))
            return handler;
    }
    if (generation == kGeneration6)
        return FindGeneration6MemoryHandler(opcode);
    const CSerialHandler handler = FindDoubleHandler(opcode);
    return handler ? handler : FindGeneration7MemoryHandler(opcode);
}

// Expects one of the three scratch opcodes that CreateSpillWrite and CreateFillRead pass: whatever
// is neither the spill nor the block fill comes out as the scattered fill.
ECommonOpcode GetFormWithBase(ECommonOpcode spillOrFill) {
    using enum ECommonOpcode;
    return spillOrFill == WRITEBLOCKSCRATCHREG_SPILL_I ? WRITEBLOCKSCRATCHREG_SPILL_SSS_I
           : spillOrFill == READBLOCKSCRATCHREG_FILL_I ? READBLOCKSCRATCHREG_FILL_SSS_I
                                                       : READSCATTEREDSCRATCHREG_FILL_SSS_I;
}

} // namespace

// `out` is cleared first, so for a generation outside the supported range the caller gets null
// along with kInvalidRequest.
uint32_t CTranslator::Create(CVorn4ShaderDecomposer& stage, CTranslator*& out) {
    out = nullptr;
    const uint32_t generation = stage.GetGeneration();
    return generation >= kGeneration6 && generation <= kGeneration7_5 ? CreateObject(out, stage)
                                                                      : kInvalidRequest;
}

// The base class is constructed before context_, so blocks_ exists by the time the context is
// given it.
CTranslator::CVorn4ChannelSerialShaderDecomposer(CVorn4ShaderDecomposer& stage)
    : CChannelTranslator(stage), context_{.stage = stage,
                                     .symbols = GetSerialSymbols(stage),
                                     .registers{GetSerialSymbols(stage),
                                         stage.GetPlatformDescriptor(), stage.GetSimdWidth()},
                                     .blocks = blocks_} {}

uint32_t CTranslator::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    const CSerialHandler translate = FindHandler(instruction.GetOpcode(), stage_.GetGeneration());
    if (!translate)
        return kInvalidRequest;

    // Has to be asked before the handler runs, because translating the end of a block changes the
    // answer.
    const bool wasInBlock = !IsOutsideAllBlocks();
    uint32_t result;
    {
        CSerialEmitter e(context_, instruction, list);
        // Shared values must be read outside the walks over rows, so they are loaded before the
        // handler can start one.
        e.LoadSharedValues();
        translate(e);
        result = e.Finish();
    }
    // The flush belongs to the step from inside to outside. With two nested ifs, the inner end
    // leaves one block open and nothing happens; the outer end flushes. An instruction that begins
    // outside all blocks doesn't flush, and neither does one that failed. The emitter is gone by
    // now, so the flush has the list to itself.
    return Succeeded(result) && wasInBlock && IsOutsideAllBlocks()
               ? stage_.FlushPendingPixelKill(list)
               : result;
}

// ---- Operands

template <class Emit>
uint32_t CTranslator::EmitInRows(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list, Emit emit) {
    // Shared values aren't loaded here. A caller whose `emit` reads ordinary sources has to load
    // them before the walk, as LoadSourceOperand does.
    CSerialEmitter e(context_, instruction, list);
    e.ForEachRow([&] { emit(e); });
    return e.GetResult();
}

uint32_t CTranslator::LoadSourceOperand(const CShaderInstruction& instruction, uint32_t source,
    uint32_t component, CVorn4LIRInstructionList& list) {
    CSerialEmitter e(context_, instruction, list);
    e.LoadSharedValues();
    e.ForEachRow(
        [&] { e.Move(e.GetSourceStaging(source, component), e.Source(source, component)); });
    return e.GetResult();
}

uint32_t CTranslator::LoadDestinationOperand(const CShaderInstruction& instruction,
    uint32_t destination, uint32_t component, CVorn4LIRInstructionList& list) {
    return EmitInRows(instruction, list, [&](CSerialEmitter& e) {
        const SLirOperand staging = e.GetResultStaging(destination, component);
        // ReadDestination may answer the component's own registers instead of the staging ones;
        // the move then brings the value to where the caller expects it.
        e.Move(staging, ReadDestination(e, destination, component, staging));
    });
}

uint32_t CTranslator::LoadFlag(const CShaderInstruction& instruction, SSourceToken token,
    uint32_t flag, uint32_t component, CVorn4LIRInstructionList& list) {
    return EmitInRows(instruction, list, [&](CSerialEmitter& e) {
        e.GetBuilder().Move(ECommonOpcode::COPYFLAG,
            {Reg(e.GetSymbols().flags.Get(flag, e.GetRow()))},
            {e.GetPredicateFlag(token, component)});
    });
}

uint32_t CTranslator::LoadPredicateFlag(const CShaderInstruction& instruction, uint32_t flag,
    uint32_t component, CVorn4LIRInstructionList& list) {
    return LoadFlag(instruction, instruction.GetPredicateOperand(), flag, component, list);
}

uint32_t CTranslator::LoadSourceFlag(const CShaderInstruction& instruction, uint32_t source,
    uint32_t component, CVorn4LIRInstructionList& list) {
    // The source's number doubles as the number of the flag, so the flags of sources 0 and 1 can
    // be held side by side.
    return LoadFlag(instruction, instruction.GetSourceOperand(source), source, component, list);
}

uint32_t CTranslator::StoreDestination(const CShaderInstruction& instruction, uint32_t destination,
    uint32_t staged, uint32_t component, CVorn4LIRInstructionList& list) {
    const SDestinationToken token = instruction.GetDestinationOperand(destination);
    return EmitInRows(instruction, list, [&](CSerialEmitter& e) {
        // Registers other than the predicate take the value from staging, and the return ends this
        // row. For the predicate register the value is a flag, so `staged` plays no part there.
        if (token.GetType() != ERegisterType::Predicate)
            return WriteDestination(
                e, destination, component, e.GetResultStaging(destination, staged));
        e.GetBuilder().Move(ECommonOpcode::COPYFLAG,
            {e.GetPredicateFlag({token.GetType(), token.number}, component)},
            {Reg(e.GetSymbols().flags.Get(0, e.GetRow()))});
    });
}

// ---- Blocks

uint32_t CTranslator::EmitIfOnFlag(
    bool isInverted, bool isForAllChannels, CVorn4LIRInstructionList& list) {
    // The emitter needs an instruction, but this block comes from the stage and not from the
    // shader, so an empty one stands in.
    const CShaderInstruction none;
    CSerialEmitter e(context_, none, list);
    COperandList flags;
    // One `if` serves the whole dispatch, so the flags of the rows are gathered first and then
    // joined into a single operand: two rows give two flags but open one block.
    e.ForEachRow([&] { flags.Add(Reg(context_.symbols.flags.Get(0, e.GetRow()))); });
    context_.blocks.If(
        e.GetDispatchBuilder(), JoinFlags(e, flags).NegatedIf(isInverted), isForAllChannels);
    return e.GetResult();
}

uint32_t CTranslator::EmitEndIf(CVorn4LIRInstructionList& list) {
    const CShaderInstruction none;
    const CSerialEmitter e(context_, none, list);
    context_.blocks.EndIf(e.GetDispatchBuilder());
    return e.GetResult();
}

// ---- Values that the register allocator moves to memory

uint32_t CTranslator::InsertScratchAccess(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, ECommonOpcode opcode,
    const SScratchAccess& access) {
    // Fills advance the count as well as spills. Starting from 0, a spill moves it to 1, a fill
    // after it notes 2 and the next fill notes 3, so two fills of one slot don't look alike.
    stage_.AdvanceScratchSerial(EScratchArea::Spills);
    // In compute kernels of generation 6 all threads share a surface, and the header says where
    // this one's part begins.
    constexpr uint32_t kBaseElement = 6;
    const bool hasBase = !context_.IsPixelStage() && stage_.GetGeneration() == kGeneration6;
    CVorn4CommonDataMovementInstruction* made;
    const uint32_t result = CVorn4CommonDataMovementInstruction::Create(block.GetPool(),
        stage_.GetPlatformDescriptor(), hasBase ? GetFormWithBase(opcode) : opcode,
        access.simdWidth, access.registerCount, made);
    if (!Succeeded(result))
        return result;
    // A fill writes the registers as its destination, while a spill reads them as source 1, since
    // source 0 is the header in both.
    const auto registers =
        made->IsFill() ? made->DestinationRegisters(0) : made->SourceRegisters(1);
    // The value lies in consecutive registers: with firstRegister 20 and a registerCount of 2,
    // these become 20 and 21.
    std::iota(registers.begin(), registers.end(), access.firstRegister);
    // Registers are renumbered by now: the allocator has a header of its own, if one is needed.
    CVorn4ShaderSymbolTable& symbols = stage_.GetSymbolTable();
    made->SourceRegisters(0)[0] =
        symbols.scratchPointer ? symbols.scratchPointer : symbols.threadHeader.Get();
    // The forms with a base take it as their last source, which is why the opcode had to be
    // exchanged before the instruction was created.
    if (hasBase)
        made->SetScalarSource(made->GetSourceCount() - 1, symbols.threadHeader.Get(), kBaseElement);
    made->SetImmediate(0, access.slot);
    made->SetFlags(access.flags);
    made->SetQuarter(access.quarter);
    if (made->IsFill())
        made->SetSpillWriteCount(stage_.GetScratchSerial(EScratchArea::Spills));
    made->RenameWrittenRegisters(symbols);
    return block.InsertInstruction(position, made);
}

uint32_t CTranslator::CreateSpillWrite(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    return InsertScratchAccess(
        block, position, ECommonOpcode::WRITEBLOCKSCRATCHREG_SPILL_I, access);
}

uint32_t CTranslator::CreateFillRead(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    // Under a mask, channels that are switched off must keep what their registers hold, so the
    // fill goes channel by channel.
    if (!access.ignoresMask) {
        return InsertScratchAccess(
            block, position, ECommonOpcode::READSCATTEREDSCRATCHREG_FILL_I, access);
    }
    SScratchAccess whole = access;
    // The whole registers are wanted here, whichever channels are running. A quarter selects
    // channels of the mask, which this read disregards, so it is set to 0. The changes go into a
    // copy because `access` belongs to the caller.
    whole.flags |= kNoMask;
    whole.quarter = 0;
    return InsertScratchAccess(block, position, ECommonOpcode::READBLOCKSCRATCHREG_FILL_I, whole);
}

} // namespace Dovr3D
