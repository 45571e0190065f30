// Branches, loops and subroutines, the same in both stages. Blocks must nest as they should: the
// compiler relies on it.

#include "d3d9/shaders/translation/shader_translator.h"

namespace D3d {

using Dovr3D::EComparison;
using Dovr3D::EShaderOpcode;
using enum Dovr3D::EShaderOpcode;

// Answers false for an opcode that isn't flow control. Cases that break out of the switch pass the
// check of the predicate at the end; setp returns early, because it may be predicated.
bool CShaderTranslator::ConvertFlowControl() {
    const bool isInLoop = loopDepth_ + repetitionDepth_ > 0;
    switch (instruction_.opcode) {
    case D3DSIO_SETP:
        Emit(WithComparison(SetCompare), Destination(), Source(0), Source(1));
        return true;
    case D3DSIO_IF:
        OpenBlock();
        EmitTest(If, instruction_.sources[0]);
        break;
    case D3DSIO_IFC:
        OpenBlock();
        il_.Emit(WithComparison(IfCompare), ScalarSource(0), ScalarSource(1));
        break;
    case D3DSIO_ELSE:
        // The else ends the branch before it and opens a block under its own opcode. A second else
        // then finds neither if nor ifc on top and is refused, while endif accepts all three.
        if (!CloseBlock(D3DSIO_IF) && !CloseBlock(D3DSIO_IFC))
            Refuse();
        OpenBlock();
        il_.Emit(Else);
        break;
    case D3DSIO_ENDIF:
        if (!CloseBlock(D3DSIO_IF) && !CloseBlock(D3DSIO_IFC) && !CloseBlock(D3DSIO_ELSE))
            Refuse();
        il_.Emit(EndIf);
        break;
    case D3DSIO_LOOP:
        if (!SkipEmptyLoop(D3DSIO_ENDLOOP))
            BeginLoop();
        break;
    case D3DSIO_ENDLOOP:
        EndLoop();
        break;
    case D3DSIO_REP:
        // The depth is checked before it serves as an index. It grows only if the loop isn't
        // skipped, because a skipped endrep never comes here to lower it again.
        if (repetitionDepth_ == kLoopDepthLimit)
            Refuse();
        else if (!SkipEmptyLoop(D3DSIO_ENDREP))
            BeginRepetition(repetitions_[repetitionDepth_++], Source(0)["x"]);
        break;
    case D3DSIO_ENDREP:
        if (CloseBlock(D3DSIO_REP))
            --repetitionDepth_;
        else
            Refuse();
        il_.Emit(EndRepeat);
        break;
    case D3DSIO_BREAK:
    case D3DSIO_BREAKC:
    case D3DSIO_BREAKP:
        // A break may stand in an if inside the loop, so the depths of both loop kinds are asked,
        // not the innermost block.
        if (!isInLoop)
            Refuse();
        else if (instruction_.opcode == D3DSIO_BREAK)
            il_.Emit(Break);
        else if (instruction_.opcode == D3DSIO_BREAKC)
            il_.Emit(WithComparison(BreakCompare), ScalarSource(0), ScalarSource(1));
        else
            EmitTest(BreakIf, instruction_.sources[0]);
        break;
    case D3DSIO_CALL:
        EmitLabelled(Call);
        break;
    case D3DSIO_CALLNZ:
        // The label is the first source of callnz and the condition the second.
        EmitTest(CallIf, instruction_.sources[1], NoteLabel(calledLabels_));
        break;
    case D3DSIO_RET:
        // A ret ends the main program or a subroutine, so no block may still be open.
        if (blockDepth_ > 0)
            Refuse();
        LeaveMainProgram();
        il_.Emit(Return);
        hasReturned_ = true;
        break;
    case D3DSIO_LABEL:
        // A subroutine may be called inside its caller's loops: it counts in registers of its own.
        loops_ = repetitions_ = {};
        EmitLabelled(Label);
        break;
    default:
        return false;
    }
    if (instruction_.isPredicated && instruction_.opcode != D3DSIO_BREAKP)
        Refuse();
    return true;
}

// To be asked after the last instruction. A call may come before its label, so missing subroutines
// show only at the end: with labels 0 and 2 called and only 0 defined, bit 2 remains and the
// answer is false. A label that is never called does no harm.
bool CShaderTranslator::IsFlowComplete() const {
    return blockDepth_ == 0 && (isInMainProgram_ || hasReturned_) &&
           (calledLabels_ & ~definedLabels_).none();
}

Dovr3D::SOpcodeToken CShaderTranslator::WithComparison(EShaderOpcode opcode) {
    const EComparison comparison{instruction_.controls};
    if (comparison > EComparison::LessEqual)
        Refuse();
    return IL::Comparing(opcode, comparison);
}

// Emits a jump or call that depends on one value. A negated condition becomes a test for zero, and
// its negation is cleared so that it isn't applied twice.
void CShaderTranslator::EmitTest(
    EShaderOpcode opcode, const SParameter& condition, uint32_t label) {
    IL::SOperand value = ConvertSourceOperand(condition)["x"];
    const bool wantsZero = std::exchange(value.isNegated, false);
    Dovr3D::CShaderInstruction& record =
        il_.Prepare(IL::Testing(opcode,
                        wantsZero ? Dovr3D::ETestSelector::Zero : Dovr3D::ETestSelector::NonZero),
            {&value, 1});
    record.SetLabelIndex(label);
    il_.Append(record);
}

// The label's number in the hardware layer's language, which keeps 0 for the main program.
uint32_t CShaderTranslator::NoteLabel(std::bitset<kLabelCount>& labels) {
    const SParameter& label = instruction_.sources[0];
    // Looked up before the bit is set below, or each label would seem to be defined already. Calls
    // may repeat a label freely.
    const bool isDefinedTwice = instruction_.opcode == D3DSIO_LABEL && labels[label.number];
    if (label.file != D3DSPR_LABEL || isDefinedTwice)
        Refuse();
    labels[label.number] = true;
    return label.number + 1;
}

void CShaderTranslator::EmitLabelled(EShaderOpcode opcode) {
    Dovr3D::CShaderInstruction& record = il_.Prepare(opcode, {});
    record.SetLabelIndex(NoteLabel(opcode == Label ? definedLabels_ : calledLabels_));
    il_.Append(record);
}

// Records the current opcode as the opener, so it must run while instruction_ is still the opening
// instruction. At the limit nothing is pushed, which keeps the index within the array.
void CShaderTranslator::OpenBlock() {
    if (blockDepth_ == kBlockDepthLimit)
        Refuse();
    else
        blocks_[blockDepth_++] = instruction_.opcode;
}

// Closes the innermost block if this opcode opened it. Otherwise the stack stays as it was, so
// callers can try several openers in turn.
bool CShaderTranslator::CloseBlock(EOpcode opener) {
    if (blockDepth_ == 0 || blocks_[blockDepth_ - 1] != opener)
        return false;
    --blockDepth_;
    return true;
}

// Drops a loop whose end follows at once. The end is read only when it matches, and instruction_
// is then the closer, so the main walk never sees it.
bool CShaderTranslator::SkipEmptyLoop(EOpcode closer) {
    return reader_.Peek().opcode == closer && reader_.Read(instruction_);
}

// Serves both rep and loop. The counter runs from 0 in steps of 1 and is kept apart from the
// register that a loop's body sees, whose start and step are free.
void CShaderTranslator::BeginRepetition(SLoopLevel& level, const IL::SOperand& count) {
    OpenBlock();
    il_.Emit(
        Repeat, GetOrAllocate(level.counter).Write("x"), IL::Integer(0), count, IL::Integer(1));
}

void CShaderTranslator::BeginLoop() {
    if (loopDepth_ == kLoopDepthLimit) {
        Refuse();
        return;
    }
    SLoopLevel& level = loops_[loopDepth_];
    const IL::SOperand loopRegister = GetOrAllocate(loopRegister_);
    // All loops share one loop register, so an outer loop's value must be saved before it is
    // overwritten. A subroutine saves it in its outermost loop too, as its caller may be inside a
    // loop.
    if (loopDepth_ > 0 || !isInMainProgram_)
        il_.Emit(Move, GetOrAllocate(level.savedLoopRegister).Write("x"), loopRegister["x"]);
    ++loopDepth_;

    // Each component of the loop's constant is read by itself, for only single values are inlined.
    const auto control = [&](std::string_view component) {
        SParameter source = instruction_.sources[1];
        source.swizzle = IL::Swizzle(component);
        return ConvertSourceOperand(source);
    };
    // The constant holds the number of passes in x, the start in y and the step in z. With (3, 4,
    // 2) the body runs with 4, 6 and 8.
    il_.Emit(Move, loopRegister.Write("x"), control("y"));
    BeginRepetition(level, control("x"));
    // Kept for EndLoop, when instruction_ no longer holds the loop's sources.
    level.step = control("z");
}

void CShaderTranslator::EndLoop() {
    if (!CloseBlock(D3DSIO_LOOP)) {
        Refuse();
        return;
    }
    const SLoopLevel& level = loops_[--loopDepth_];
    // The step is added inside the repeated block, once for each pass. The saved value is restored
    // behind the block's end, so it also comes back after a break.
    il_.Emit(SignedAdd, loopRegister_.Write("x"), loopRegister_["x"], level.step);
    il_.Emit(EndRepeat);
    // The depth is lowered already, so this condition gives the same answer as the one in
    // BeginLoop, and what was saved is what gets restored.
    if (loopDepth_ > 0 || !isInMainProgram_)
        il_.Emit(Move, loopRegister_.Write("x"), level.savedLoopRegister["x"]);
}

} // namespace D3d
