#include "dovr3d/compiler/translators/block_writer.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

bool Require(const CLirBuilder& b, bool holds) {
    return b.Report(holds ? kSuccess : kInvalidRequest);
}

bool EndsWithBreak(const CVorn4LIRInstructionList& list) {
    const CVorn4LIRInstruction* last = list.GetLastInstruction();
    return last && last->GetKind() == EInstructionKind::FlowControl && last->Is(BREAK);
}

} // namespace

// ---- The open blocks. Each has a label on the stage's stack, where its channels meet again.

bool CBlockWriter::Open(Builder b, const SBlock& block) {
    if (!b.HasSucceeded() || !b.Report(blocks_.Push(block) ? kSuccess : kOutOfMemory))
        return false;
    if (block.kind == EBlock::If)
        stage_.UpdateMaxIfDepth(++ifDepth_);
    if (IsLoop(block.kind))
        stage_.UpdateMaxLoopDepth(++loopDepth_);
    return true;
}

CBlockWriter::SBlock* CBlockWriter::FindInnermost(Builder b, EBlock kind) {
    const bool isOpen = !blocks_.IsEmpty() && (*blocks_.Begin()).kind == kind;
    return Require(b, isOpen) ? &*blocks_.Begin() : nullptr;
}

void CBlockWriter::Close() {
    const EBlock kind = blocks_.Pop().kind;
    ifDepth_ -= kind == EBlock::If;
    loopDepth_ -= IsLoop(kind);
}

uint32_t CBlockWriter::PushLabel(Builder b) {
    b.Report(labels_.PushLabel());
    return labels_.GetLabel();
}

void CBlockWriter::PlaceAndPopLabel(Builder b) {
    b.Label(labels_.GetLabel());
    b.Report(labels_.PopLabel());
}

// ---- Ifs

// From generation 7 on the branch of an if names the if's end beside its else part.
bool CBlockWriter::HasTwoLabelsForIf() const {
    return stage_.GetGeneration() != kGeneration6;
}

void CBlockWriter::If(Builder b, Operand flag, bool isForAllChannels) {
    if (!Open(b, {EBlock::If}))
        return;
    const uint32_t end = PushLabel(b);
    auto* branch = HasTwoLabelsForIf() ? b.Branch(IF_F, {PushLabel(b), end}, flag)
                                       : b.Branch(IF_F, {end}, flag);
    if (branch)
        branch->SetAllChannels(isForAllChannels);
}

void CBlockWriter::If(
    Builder b, ESourceDataType type, EComparison comparison, Operand first, Operand second) {
    if (!Open(b, {EBlock::If}))
        return;
    const uint32_t end = PushLabel(b);
    const bool isFloat = type == ESourceDataType::Float;
    const bool isSigned = type == ESourceDataType::Signed;
    if (second.IsImmediate()) {
        const ECommonOpcode opcode = isFloat ? IF_FCMP_I : isSigned ? IF_ICMP_I : IF_UCMP_I;
        b.Branch(opcode, {second.GetImmediate(isFloat), end}, comparison, {first});
    } else {
        const ECommonOpcode opcode = isFloat ? IF_FCMP : isSigned ? IF_ICMP : IF_UCMP;
        b.Branch(opcode, {end}, comparison, {first, second});
    }
}

void CBlockWriter::Else(Builder b) {
    if (!FindInnermost(b, EBlock::If))
        return;
    const uint32_t elsePart = labels_.GetLabel();
    b.Report(labels_.PopLabel());
    b.Branch(ELSE, {PushLabel(b)});
    b.Label(elsePart);
}

void CBlockWriter::EndIf(Builder b) {
    if (!FindInnermost(b, EBlock::If))
        return;
    Close();
    PlaceAndPopLabel(b);
    if (HasTwoLabelsForIf())
        PlaceAndPopLabel(b);
    const bool isOutermost = labels_.IsLabelStackEmpty();
    b.Branch(ENDIF, {isOutermost ? PushLabel(b) : labels_.GetLabel()});
    if (isOutermost)
        PlaceAndPopLabel(b);
}

// ---- Loops

void CBlockWriter::Loop(Builder b, EBlock kind, bool loopFlag) {
    if (!Open(b, {kind}))
        return;
    b.Report(labels_.PushLoopLabels());
    PushLabel(b);
    if (auto* start = b.Branch(LOOP, {}))
        start->SetLoopFlag(loopFlag);
    b.Label(labels_.GetLoopStartLabel());
}

// The near place of this branch is the innermost block's label, even directly in a loop: channels
// that have continued wait behind it. The four channels of a single vertex leave together, so their
// thread goes all the way: between the near place and the far one it would write memory that no
// mask protects.
void CBlockWriter::Leave(
    Builder b, ECommonOpcode opcode, ECommonOpcode ifSet, uint32_t place, Operand flag) {
    const uint32_t near = stage_.GetSimdWidth() == 4 ? place : labels_.GetLabel();
    b.Branch(flag.IsNone() ? opcode : ifSet, {near, place}, flag);
}

void CBlockWriter::Break(Builder b, Operand flag) {
    if (Require(b, blocks_.GetCount() > ifDepth_))
        Leave(b, BREAK, BREAK_F, labels_.GetBreakLabel(), flag);
}

void CBlockWriter::Continue(Builder b, Operand flag) {
    if (Require(b, loopDepth_ != 0))
        Leave(b, CONTINUE, CONTINUE_F, labels_.GetLoopContinueLabel(), flag);
}

void CBlockWriter::BeginLoopEnd(Builder b, EBlock kind) {
    if (!FindInnermost(b, kind))
        return;
    PlaceAndPopLabel(b);
    b.Label(labels_.GetLoopContinueLabel());
}

void CBlockWriter::EndLoop(Builder b, Operand repeats) {
    if (!b.HasSucceeded())
        return;
    Close();
    b.Branch(repeats.IsNone() ? ENDLOOP : ENDLOOP_F, {labels_.GetLoopStartLabel()}, repeats);
    b.Label(labels_.GetBreakLabel());
    b.Report(labels_.PopLoopLabels());
}

// ---- Switches: a chain of tests, each of which sends the channels that it does not want to the
// next. The switch's label is that of the test to come. All branches lead forward.

void CBlockWriter::Switch(Builder b, Operand selector) {
    if (!Require(b, stage_.GetGeneration() == kGeneration6) ||
        !Open(b, {EBlock::Switch, {.selector = selector}}))
        return;
    PushLabel(b);
    b.Report(labels_.PushBreakLabel());
}

void CBlockWriter::Case(Builder b, uint32_t value) {
    SBlock* block = FindInnermost(b, EBlock::Switch);
    if (!block)
        return;
    SSwitchData& data = block->switchData;
    CVorn4LIRInstructionList& list = b.GetList();

    // Puts one more test in front of the default's body, which must not run for the value of this
    // later case.
    if (data.hasDefault) {
        const uint32_t end = list.GetSize();
        b.Branch(CASE, {value, data.labelBehindDefault}, EComparison::NotEqual, {data.selector});
        if (b.HasSucceeded() && end > data.defaultPosition)
            b.Report(list.MoveRangeToEnd(data.defaultPosition, end - 1));
        ++data.defaultPosition;
    }

    // Channels that run on from the case before this one wait behind its test.
    const bool fallsThrough = data.hasLabel && !EndsWithBreak(list);
    uint32_t body = 0;
    if (fallsThrough) {
        body = PushLabel(b);
        b.Report(labels_.PopLabel());
        b.Branch(BREAK, {labels_.GetLabel(), body});
    }
    PlaceAndPopLabel(b);
    b.Branch(CASE, {value, PushLabel(b)}, EComparison::Equal, {data.selector});
    if (fallsThrough)
        b.Label(body);
    data.hasLabel = true;
}

// Later cases put their tests in front of the default's body. Channels that fall through to it from
// the case before get past these tests as well, since their value is that of an earlier case.
void CBlockWriter::Default(Builder b) {
    SBlock* block = FindInnermost(b, EBlock::Switch);
    if (!block || !Require(b, !block->switchData.hasDefault))
        return;
    PlaceAndPopLabel(b);
    SSwitchData& data = block->switchData;
    data.hasLabel = data.hasDefault = true;
    data.labelBehindDefault = PushLabel(b);
    data.defaultPosition = b.GetList().GetSize();
}

void CBlockWriter::EndSwitch(Builder b) {
    if (!FindInnermost(b, EBlock::Switch))
        return;
    Close();
    PlaceAndPopLabel(b);
    b.Label(labels_.GetBreakLabel());
    b.Report(labels_.PopBreakLabel());
}

// ---- Functions

// Names the place of the function's return address. A function that does not recurse has a place of
// its own; the others share the call stack.
void CBlockWriter::AddReturnAddress(
    CVorn4LIRInstruction* instruction, uint32_t function, uint32_t immediate) {
    if (!instruction)
        return;
    const CVorn4ShaderSymbolTable& symbols = stage_.GetSymbolTable();
    const auto [reg, element] = symbols.LookupRegister(function);
    instruction->SetImmediate(
        immediate, reg ? element : CVorn6CommonFunctionInstruction::kSoftwareStack);
    const uint32_t last = std::max(symbols.callStack.count, 1u) - 1;
    // In a kernel of four channels, a function's own place for the return address is two registers,
    // which stand for the halves of one.
    uint32_t index = 0;
    for (uint32_t& source : instruction->ReadRegisters()) {
        source = reg ? reg + index % symbols.GetRegistersPerValue()
                     : symbols.callStack.first + std::min(index, last);
        ++index;
    }
}

void CBlockWriter::Call(Builder b, uint32_t function) {
    uint32_t label = 0;
    b.Report(labels_.GetFunctionLabel(function, label));
    AddReturnAddress(b.Function(CALL, function, {label}), function, 1);
}

void CBlockWriter::BeginFunction(Builder b, uint32_t function) {
    if (stage_.IsMainFunction())
        return;
    uint32_t label = 0;
    b.Report(labels_.GetFunctionLabel(function, label));
    b.Label(label);
    b.Function(FUNC, function);
}

void CBlockWriter::Return(Builder b, uint32_t function) {
    if (!stage_.IsMainFunction())
        AddReturnAddress(b.Function(RET, function), stage_.GetCurrentFunctionIndex(), 0);
}

// ---- Functions behind an interface

void CBlockWriter::CallInterface(Builder b, const CShaderInstruction& call, Operand distance) {
    const uint32_t number = call.GetLabelIndex();
    const uint32_t site = call.GetSourceImmediate(1, 0);
    const CShader* shader = stage_.GetStageShader();
    SShaderInterfaceDeclType declared;
    if (!Require(b, shader && shader->GetSharedData().interfaces.GetInterface(number, declared) &&
                        site < declared.callSiteCount && declared.callSiteTable))
        return;
    if (auto* made = b.NoMask().Function(VFUNC_CALL, 0, {number, site}, {distance})) {
        b.Report(made->SetCallTarget({.count = declared.tableCount,
            .functions = declared.callSiteTable + size_t{site} * declared.tableCount}));
    }
    uint32_t behind = 0;
    b.Report(labels_.AllocateLabel(behind));
    b.Label(behind);
}

void CBlockWriter::BeginBody(Builder b, uint32_t body) {
    b.Function(VFUNC_BODY, body);
}

// Returns from the body of an interface function. The label behind the call is filled in later,
// when the bodies are put at the call.
void CBlockWriter::ReturnFromBody(Builder b) {
    auto* made = b.NoMask().Function(VFUNC_RET, 0, {0});
    if (made && stage_.GetGeneration() == kGeneration7)
        b.Report(made->RemoveWrittenSlot(0));
}

} // namespace Dovr3D
