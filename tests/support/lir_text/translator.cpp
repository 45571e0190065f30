/*
 * Builds the compiler's instructions from parsed statements and appends them to list_. Add sends
 * the structured words to methods that make up labels and keep the open ifs and loops on the stack
 * regions_, the function words to AddFunction, and all other words to AddOpcode, which has
 * FillOperands put registers and immediates into the slots. Failures to create something come back
 * as result codes and stop the function; mistakes in the text are thrown through Fail. Since
 * regions_ and function_ carry state between statements, these must be added in the order of the
 * text.
 */
#include "support/lir_text/translator.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_serial/memory_access.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/lir/common/init_instruction.h"
#include "dovr3d/compiler/lir/label_instruction.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "support/lir_text/thread_end.h"

namespace lir_text {

using namespace Dovr3D;
using enum ECommonOpcode;

uint32_t CTranslator::Translate(const SFunction& function) {
    // AddReturn needs the kind and number of the function around it, so the pointer has to stay
    // valid while the statements are added.
    function_ = &function;
    uint32_t result = kSuccess;
    if (function.kind == SFunction::EKind::Subroutine) {
        // A call jumps to kFirstFunctionLabel plus the number, so the label must come before the
        // FUNC. A body of an interface gets no label here.
        result = AddLabel(kFirstFunctionLabel + function.number);
        if (Succeeded(result))
            result = AddFunction(FUNC, function.number, {});
    } else if (function.kind == SFunction::EKind::InterfaceBody) {
        result = AddFunction(VFUNC_BODY, function.number, {});
    }
    for (const SStatement& statement : function.statements) {
        if (!Succeeded(result))
            break;
        result = Add(statement);
    }
    return result;
}

uint32_t CTranslator::Add(const SStatement& statement) {
    const std::string& word = statement.word;
    if (word == "label")
        return AddLabel(statement.sources.at(0).value);
    if (word == "phi")
        return AddPhi(statement);
    if (word == "init")
        return AddInit(statement);
    if (word == "if") {
        // Both targets are the join at first, which suits an if without an else; BeginElse changes
        // the second. The region remembers the instruction for that purpose, so it is pushed after
        // the append.
        const uint32_t join = TakeLabel();
        const uint32_t result = AddFlow(IF_F, &statement, {join, join});
        regions_.push_back({.join = join, .condition = list_.GetLastInstruction()});
        return result;
    }
    if (word == "else")
        return BeginElse();
    if (word == "endif")
        return CloseIf();
    if (word == "loop")
        return OpenLoop(nullptr);
    if (word == "while")
        return OpenLoop(&statement);
    if (word == "endloop")
        return CloseLoop(statement);
    if (word == "break" || word == "continue")
        return AddExit(statement);
    if (word == "call")
        return AddCall(statement);
    if (word == "fcall")
        return AddInterfaceCall(statement);
    if (word == "ret")
        return AddReturn();
    if (word == "end") {
        CThreadEnd* end;
        const uint32_t result = CThreadEnd::Create(list_.GetPool(), end);
        return Succeeded(result) ? list_.Append(end) : result;
    }
    // Words that aren't listed above count as opcodes, and AppendInstruction decides whether they
    // exist.
    return AddOpcode(statement);
}

// ---- Conditionals and loops

uint32_t CTranslator::AddLabel(uint32_t label) {
    CVorn4LabelInstruction* instruction;
    const uint32_t result =
        CVorn4LabelInstruction::Create(list_.GetPool(), target_.descriptor, label, instruction);
    return Succeeded(result) ? list_.Append(instruction) : result;
}

// The statement, if there is one, has the flag as its only operand.
uint32_t CTranslator::AddFlow(
    ECommonOpcode opcode, const SStatement* statement, std::initializer_list<uint32_t> labels) {
    // Instructions made without a statement, such as ELSE, take the width of the target and no
    // suffixes.
    const SModifiers modifiers = statement ? ParseModifiers(*statement, target_.simdWidth)
                                           : SModifiers{.simdWidth = target_.simdWidth};
    CVorn6CommonFlowControlInstruction* instruction;
    const uint32_t result = target_.isChannelParallel
                                ? CVorn6CommonFlowControlInstruction::CreateAlign16(list_.GetPool(),
                                      target_.descriptor, opcode, modifiers.simdWidth, instruction)
                                : CVorn6CommonFlowControlInstruction::Create(list_.GetPool(),
                                      target_.descriptor, opcode, modifiers.simdWidth,
                                      GetRegistersPerValue(modifiers.simdWidth), instruction);
    if (!Succeeded(result))
        return result;
    uint32_t index = 0;
    // Some instructions have room for fewer labels than are passed: the first ones are stored and
    // the rest dropped, so the order in the caller's list matters.
    for (const uint32_t label : labels) {
        if (index < instruction->GetImmediateCount())
            instruction->SetImmediate(index++, label);
    }
    instruction->SetAllChannels(modifiers.needsAllChannels);
    if (instruction->GetFixedSourceCount()) {
        if (!statement || statement->sources.size() != 1)
            Fail(*statement, "one flag is expected");
        const SOperand& flag = statement->sources[0];
        instruction->SetPredicateInverse(flag.isNegated);
        // Only the first flag register is taken from the text; further ones are counted up from
        // it.
        uint32_t reg = flag.registers.at(0);
        for (uint32_t& target : instruction->ReadRegisters())
            target = reg++;
        if (!flag.components.empty())
            instruction->ReadSlots()[0].swizzle = GetSwizzle(flag.components);
    }
    return list_.Append(instruction);
}

// If the if jumps to A, then A becomes the start of the else and a new label B the join. The if
// now holds A and B, the ELSE jumps to B, and label A follows the ELSE so that channels coming
// from the if land behind it.
uint32_t CTranslator::BeginElse() {
    const uint32_t elseStart = regions_.empty() ? TakeLabel() : regions_.back().join;
    const uint32_t join = TakeLabel();
    if (!regions_.empty()) {
        SRegion& region = regions_.back();
        region.join = join;
        // An instruction with a single label keeps just the start of the else.
        if (region.condition && region.condition->GetImmediateCount() > 1)
            region.condition->SetImmediate(1, join);
    }
    const uint32_t result = AddFlow(ELSE, nullptr, {join});
    return Succeeded(result) ? AddLabel(elseStart) : result;
}

// The label of the join stands before the ENDIF, so that jumps from both branches still pass
// through it.
uint32_t CTranslator::CloseIf() {
    const uint32_t join = regions_.empty() ? TakeLabel() : regions_.back().join;
    if (!regions_.empty())
        regions_.pop_back();
    uint32_t result = AddLabel(join);
    const bool isOutermost = regions_.empty();
    // Read after the pop, so this is the join of the region around the if. An outermost if has
    // none and gets a fresh label right behind its ENDIF.
    const uint32_t next = isOutermost ? TakeLabel() : regions_.back().join;
    if (Succeeded(result))
        result = AddFlow(ENDIF, nullptr, {next});
    return Succeeded(result) && isOutermost ? AddLabel(next) : result;
}

// A plain loop puts its start behind the LOOP, which thus runs once. A while puts it before the
// WHILE_F, so the flag is tested again in each round, and leaves for the end label when done.
uint32_t CTranslator::OpenLoop(const SStatement* condition) {
    const SRegion region = {.isLoop = true,
        .join = TakeLabel(),
        .start = TakeLabel(),
        .next = TakeLabel(),
        .end = TakeLabel()};
    regions_.push_back(region);
    uint32_t result = condition ? kSuccess : AddFlow(LOOP, nullptr, {});
    if (Succeeded(result))
        result = AddLabel(region.start);
    return Succeeded(result) && condition ? AddFlow(WHILE_F, condition, {region.end}) : result;
}

// Join and next both stand before the jump back, since channels that wait or have continued take
// part in the next round. The end label stands behind it, where a break leads. An operand, as in
// "endloop f0", selects the form with a flag.
uint32_t CTranslator::CloseLoop(const SStatement& statement) {
    SRegion region;
    if (!regions_.empty()) {
        region = regions_.back();
        regions_.pop_back();
    }
    uint32_t result = AddLabel(region.join);
    if (Succeeded(result))
        result = AddLabel(region.next);
    if (Succeeded(result)) {
        result =
            AddFlow(statement.sources.empty() ? ENDLOOP : ENDLOOP_F, &statement, {region.start});
    }
    return Succeeded(result) ? AddLabel(region.end) : result;
}

uint32_t CTranslator::AddExit(const SStatement& statement) {
    const bool isBreak = statement.word == "break";
    const bool hasFlag = !statement.sources.empty();
    const ECommonOpcode opcode =
        isBreak ? (hasFlag ? BREAK_F : BREAK) : (hasFlag ? CONTINUE_F : CONTINUE);
    // Searches from the innermost region outwards, so ifs between the exit and its loop are passed
    // over.
    const auto loop = std::find_if(
        regions_.rbegin(), regions_.rend(), [](const SRegion& region) { return region.isLoop; });
    // For a break inside an if inside a loop, the first label is the join of the if and the second
    // the end of the loop; a continue has the loop's next as its second. Directly in the loop the
    // first is the loop's own join.
    const uint32_t target = loop == regions_.rend() ? 0 : isBreak ? loop->end : loop->next;
    // Where the innermost region ends the others may run again, such as those that have continued.
    return AddFlow(opcode, &statement, {regions_.empty() ? target : regions_.back().join, target});
}

// ---- Functions

uint32_t CTranslator::AddFunction(
    ECommonOpcode opcode, uint32_t number, std::initializer_list<uint32_t> immediates) {
    CVorn6CommonFunctionInstruction* instruction;
    const uint32_t result =
        CVorn6CommonFunctionInstruction::Create(list_.GetPool(), target_.descriptor, opcode,
            target_.simdWidth, GetRegistersPerValue(target_.simdWidth), number, instruction);
    if (!Succeeded(result))
        return result;
    // Unlike in AddFlow the count isn't checked here, so callers must pass no more immediates than
    // the opcode has.
    uint32_t index = 0;
    for (const uint32_t immediate : immediates)
        instruction->SetImmediate(index++, immediate);
    return list_.Append(instruction);
}

// Of the register with the return addresses: each has two elements.
static uint32_t GetReturnElement(uint32_t function) {
    // Function 1 uses element 2 and function 3 element 6; function 5 gives 5 % 4 * 2 = 2 and so
    // shares with function 1. The call and the return must compute the same element, which is why
    // both come here.
    return function % 4 * 2;
}

uint32_t CTranslator::AddCall(const SStatement& statement) {
    const uint32_t function = statement.sources.at(0).value;
    const uint32_t result =
        AddFunction(CALL, function, {kFirstFunctionLabel + function, GetReturnElement(function)});
    // The register of the return addresses isn't part of the text, so it is filled in here and in
    // AddReturn.
    if (Succeeded(result))
        std::ranges::fill(list_.GetLastInstruction()->ReadRegisters(), kReturnAddresses);
    return result;
}

uint32_t CTranslator::AddReturn() {
    // Only a body of an interface returns by distance; the main program and subroutines use the
    // element that belongs to their number.
    if (function_->kind != SFunction::EKind::InterfaceBody) {
        const uint32_t result =
            AddFunction(RET, function_->number, {GetReturnElement(function_->number)});
        if (Succeeded(result))
            std::ranges::fill(list_.GetLastInstruction()->ReadRegisters(), kReturnAddresses);
        return result;
    }
    // Where the bodies end is known once they stand behind the call.
    const uint32_t result = AddFunction(VFUNC_RET, 0, {0});
    if (Succeeded(result))
        std::ranges::fill(list_.GetLastInstruction()->WrittenRegisters(), kReturnDistance);
    return result;
}

// "fcall r10, 1, 2" reads its registers from r10 on and may reach functions 1 and 2. Their numbers
// are kept in callTargets_ so that the pointer given to SetCallTarget outlives this method. The
// call site is the index of that list: 0 for the first call, 1 for the next.
uint32_t CTranslator::AddInterfaceCall(const SStatement& statement) {
    std::vector<uint32_t>& targets = callTargets_.emplace_back();
    for (size_t i = 1; i < statement.sources.size(); ++i)
        targets.push_back(statement.sources[i].value);
    const uint32_t callSite = static_cast<uint32_t>(callTargets_.size()) - 1;
    uint32_t result = AddFunction(VFUNC_CALL, 0, {0, callSite});
    if (!Succeeded(result))
        return result;
    CVorn4LIRInstruction& call = *list_.GetLastInstruction();
    uint32_t reg = statement.sources.at(0).registers.at(0);
    for (uint32_t& target : call.ReadRegisters())
        target = reg++;
    result = call.SetCallTarget({static_cast<uint32_t>(targets.size()), targets.data()});
    return Succeeded(result) ? AddLabel(TakeLabel()) : result;
}

// ---- All other instructions

uint32_t CTranslator::AddPhi(const SStatement& statement) {
    // In "(r5) r12 = phi r10, r11" the key is 5, the result 12 and the values are 10 and 11 in the
    // written order. Without the part in parentheses the key is 12.
    const SOperand& merged = statement.destinations.at(0);
    const bool isFlag = merged.kind == SOperand::EKind::Flag;
    const auto count = static_cast<uint32_t>(statement.sources.size());
    CVorn4PhiInstruction* phi;
    const uint32_t result = CVorn4PhiInstruction::Create(list_.GetPool(), target_.descriptor,
        isFlag ? EPhiOpcode::Flag : EPhiOpcode::Register, count,
        statement.predicate ? statement.predicate->registers.at(0) : merged.registers.at(0), phi);
    if (!Succeeded(result))
        return result;
    phi->Result() = merged.registers[0];
    for (uint32_t i = 0; i < count; ++i)
        phi->Value(i) = statement.sources[i].registers.at(0);
    return list_.Append(phi);
}

uint32_t CTranslator::AddInit(const SStatement& statement) {
    // No slot tells how many registers are meant, so the operand itself gives the count: "r10"
    // defines one register, "r10-r13" four.
    const SOperand& defined = statement.destinations.at(0);
    CVorn4InitInstruction* init;
    const uint32_t result = CVorn4InitInstruction::Create(list_.GetPool(), target_.descriptor,
        defined.kind == SOperand::EKind::Flag ? EInitOpcode::Flag : EInitOpcode::Registers,
        static_cast<uint32_t>(defined.registers.size()), init);
    if (!Succeeded(result))
        return result;
    std::ranges::copy(defined.registers, init->WrittenRegisters().begin());
    return list_.Append(init);
}

// The instruction is already in the list when its operands are filled in. A request that the
// target can't meet is a mistake in the text and is thrown with its line; other failures go back
// as codes.
uint32_t CTranslator::AddOpcode(const SStatement& statement) {
    CVorn4LIRInstruction* instruction = nullptr;
    const uint32_t result = AppendInstruction(statement, target_, list_, instruction);
    if (result == kInvalidRequest)
        Fail(statement, "the generation has no such instruction");
    if (!Succeeded(result))
        return result;
    const SModifiers modifiers = ParseModifiers(statement, target_.simdWidth);
    instruction->SetFlags(modifiers.flags);
    for (const uint32_t destination : modifiers.saturated)
        instruction->SetDestinationSaturate(destination, true);
    FillOperands(statement, *instruction);
    return kSuccess;
}

// ---- Operands, in the order of the slots: fixed ones first

static void FillRegisters(
    const SStatement& statement, const SOperand& operand, std::span<uint32_t> registers) {
    if (operand.kind == SOperand::EKind::Nothing)
        return;
    if (!operand.IsRegister())
        Fail(statement, "a register is expected");
    // Spelled out registers must match the slot exactly. A lone r10 stands for as many as the slot
    // takes: for two, r10 and r11.
    if (operand.namesAll && operand.registers.size() != registers.size())
        Fail(statement, std::to_string(registers.size()) + " registers are expected");
    for (size_t i = 0; i < registers.size(); ++i)
        registers[i] = operand.namesAll ? operand.registers[i]
                                        : operand.registers[0] + static_cast<uint32_t>(i);
}

void CTranslator::FillOperands(const SStatement& statement, CVorn4LIRInstruction& instruction) {
    const auto written = instruction.WrittenSlots();
    // Fewer destinations than slots are accepted; those left unnamed keep what the instruction was
    // created with.
    if (statement.destinations.size() > written.size())
        Fail(statement, "too many destinations");
    for (size_t i = 0; i < statement.destinations.size(); ++i) {
        const SOperand& operand = statement.destinations[i];
        FillRegisters(statement, operand, instruction.RegistersOf(written[i]));
        if (!operand.components.empty())
            written[i].writeMask = GetMask(operand.components);
        // An underscore empties the slot. Registers are removed at the slot's offset until its
        // count reaches 0.
        while (operand.kind == SOperand::EKind::Nothing && written[i].count)
            instruction.RemoveWrittenRegister(written[i].offset);
    }

    // The predicate takes the first fixed slot, so it goes in front of the sources. Buffers and
    // resources are stored in the instruction itself and take no slot, so they mustn't enter this
    // list.
    std::vector<SOperand> operands;
    if (statement.predicate) {
        operands.push_back(*statement.predicate);
        instruction.SetPredicateInverse(statement.predicate->isNegated);
    }
    for (const SOperand& operand : statement.sources) {
        auto* access = dynamic_cast<CVorn7CSMemoryInstruction*>(&instruction);
        // On an instruction that isn't a memory access the operand stays in the list and is
        // refused further down.
        if (operand.kind == SOperand::EKind::Resource && access) {
            access->SetResourceIndex(operand.value);
            continue;
        }
        if (operand.kind != SOperand::EKind::ConstantBuffer) {
            operands.push_back(operand);
            continue;
        }
        auto* load = dynamic_cast<CVorn4CommonDataMovementInstruction*>(&instruction);
        if (!load)
            Fail(statement, "no constant buffer is expected");
        load->SetConstantBuffer(operand.value);
        if (!operand.components.empty())
            load->SetConstantOffset(GetSwizzle(operand.components) & 3);
    }

    const uint32_t slotCount = instruction.GetReadSlotCount();
    const uint32_t fixedCount = instruction.GetFixedSourceCount();
    // Requiring an operand for each slot keeps positions certain; the underscore fills a place
    // that is meant to be empty.
    if (operands.size() < slotCount)
        Fail(statement, std::to_string(slotCount) + " sources are expected; _ stands for none");
    uint32_t extraImmediates = 0;
    for (uint32_t i = 0; i < operands.size(); ++i) {
        const SOperand& operand = operands[i];
        const bool isImmediate = operand.kind == SOperand::EKind::Immediate;
        // With 2 slots, "r10, r11, 7" stores 7 as immediate 0. PrintOperation writes such numbers
        // in the same place.
        if (i >= slotCount) {
            if (!isImmediate || extraImmediates >= instruction.GetImmediateCount())
                Fail(statement, "too many sources");
            instruction.SetImmediate(extraImmediates++, operand.value);
            continue;
        }
        // Sources are counted behind the fixed slots: with 1 fixed slot, operand 1 is source 0.
        const uint32_t source = i - fixedCount;
        if (isImmediate) {
            instruction.SetSourceImmediate(source, operand.value);
            continue;
        }
        SReadSlot& slot = instruction.ReadSlots()[i];
        if (operand.element)
            instruction.SetScalarSource(source, operand.registers.at(0), *operand.element);
        else
            FillRegisters(statement, operand, instruction.RegistersOf(slot));
        if (!operand.components.empty())
            slot.swizzle = GetSwizzle(operand.components);
        // For a flag the sign means inversion, and it counts even where the flag is listed among
        // the sources and not in parentheses.
        if (i < fixedCount) {
            if (operand.isNegated)
                instruction.SetPredicateInverse(true);
            continue;
        }
        instruction.SetSourceNegate(source, operand.isNegated);
        instruction.SetSourceAbsolute(source, operand.isAbsolute);
        while (operand.kind == SOperand::EKind::Nothing && slot.count)
            instruction.RemoveReadRegister(slot.offset);
    }

    if (statement.oldValues.empty())
        return;
    // Comes last, because the slots it adds would otherwise be counted as sources above. The slots
    // are fetched anew below for the same reason.
    instruction.AddPartialWriteSources();
    const uint32_t fixedAdded = instruction.GetAddedFixedSourceCount();
    const uint32_t added = fixedAdded + instruction.GetAddedSourceCount();
    if (statement.oldValues.size() != added)
        Fail(statement, std::to_string(added) + " old values are expected");
    for (uint32_t i = 0; i < added; ++i) {
        const SOperand& operand = statement.oldValues[i];
        // Added fixed sources end the fixed ones, the others end the whole list. With 2 fixed
        // slots out of 5 and 1 added of either sort, the old values go to slots 2 - 1 + 0 = 1 and
        // 5 - 2 + 1 = 4, as PrintOldValues reads them.
        SReadSlot& slot =
            i < fixedAdded
                ? instruction.ReadSlots()[instruction.GetFixedSourceCount() - fixedAdded + i]
                : instruction.ReadSlots()[instruction.GetReadSlotCount() - added + i];
        FillRegisters(statement, operand, instruction.RegistersOf(slot));
        // Letters behind an old value name the components still needed, not a swizzle.
        if (!operand.components.empty())
            slot.neededMask = GetMask(operand.components);
    }
}

} // namespace lir_text
