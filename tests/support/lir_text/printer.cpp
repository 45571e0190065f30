/*
 * Writes instructions as text, one line apiece, in the form that CLineParser takes apart. A
 * CPrinter gathers the line of a single instruction in one stream: labels, functions and
 * structured flow take short forms, all else goes through PrintOperation, which puts predicate,
 * destinations, opcode with suffixes, sources and old values in that order. The two functions that
 * take a graph walk its blocks in order and skip the labels made for structured words. One indents
 * by the nesting that CIndentation carries from line to line, the other heads the blocks with
 * depths and successors.
 */
#include "support/lir_text/printer.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <sstream>

#include "dovr3d/compiler/lir/channel_parallel/comparison.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/channel_serial/memory_access.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "support/lir_text/names.h"
#include "support/lir_text/statement.h"
#include "support/lir_text/translator.h"

namespace lir_text {

using namespace Dovr3D;
using enum ECommonOpcode;

namespace {

// An opcode number has a meaning only together with its kind, which picks the enum it is cast to;
// kinds without a case use the ALU names. A number that has no name gives "?". An end of thread
// other than EOT prints as "end", the word from which the translator makes a CThreadEnd.
std::string GetOpcodeText(const CVorn4LIRInstruction& instruction) {
    const uint32_t number = instruction.GetOpcode();
    const char* name = nullptr;
    switch (instruction.GetKind()) {
    case EInstructionKind::Phi:
        return "phi";
    case EInstructionKind::Label:
        return "label";
    case EInstructionKind::Init:
        return "init";
    case EInstructionKind::EndOfThread:
        return instruction.Is(EOT) ? GetOpcodeName(EOT) : "end";
    case EInstructionKind::DataMovement:
    case EInstructionKind::Join:
    case EInstructionKind::Split:
    case EInstructionKind::FlowControl:
    case EInstructionKind::Function:
    case EInstructionKind::Sync:
    case EInstructionKind::Debug:
    case EInstructionKind::KernelTrace:
        name = GetOpcodeName(static_cast<ECommonOpcode>(number));
        break;
    case EInstructionKind::ChannelParallelAlu:
    case EInstructionKind::ChannelParallelComparison:
    case EInstructionKind::ChannelParallelSample:
        name = GetOpcodeName(static_cast<EParallelOpcode>(number));
        break;
    case EInstructionKind::PixelAlu:
    case EInstructionKind::RenderTargetWrite:
        name = GetOpcodeName(static_cast<EPixelOpcode>(number));
        break;
    default:
        name = GetOpcodeName(static_cast<EAluOpcode>(number));
        break;
    }
    return name ? name : "?";
}

// Splits the label numbers in two: from kFirstOwnLabel up they belong to structured words, below
// to the text. GetFlowWord and IsShown both rest on this, so a label written in the text has to
// stay below the limit or its line vanishes from a printed graph.
bool IsOwnLabel(uint32_t label) {
    return label >= kFirstOwnLabel;
}

// The word in small letters that made the instruction and its labels; "" if the text wrote the
// opcode.
std::string GetFlowWord(const CVorn4LIRInstruction& instruction) {
    // A single label below the limit shows that the text named its targets itself. Immediates that
    // aren't in use are passed over.
    for (uint32_t i = 0; i < instruction.GetImmediateCount(); ++i) {
        if (instruction.IsImmediate(i) && !IsOwnLabel(instruction.GetImmediate(i)))
            return {};
    }
    switch (static_cast<ECommonOpcode>(instruction.GetOpcode())) {
    case IF_F:
        return "if";
    case ELSE:
        return "else";
    case ENDIF:
        return "endif";
    case LOOP:
        return "loop";
    case WHILE_F:
        return "while";
    // The forms with and without a flag share a word. PrintFlow appends the flag, and the
    // translator picks the opcode by whether an operand follows the word.
    case ENDLOOP:
    case ENDLOOP_F:
        return "endloop";
    case BREAK:
    case BREAK_F:
        return "break";
    case CONTINUE:
    case CONTINUE_F:
        return "continue";
    default:
        return {};
    }
}

// Good for one Print() call: text_ and isFirst_ aren't reset for a second. The instruction is held
// by reference and must outlive the printer.
class CPrinter {
public:
    CPrinter(const CVorn4LIRInstruction& instruction, uint32_t usualWidth)
        : instruction_(instruction), usualWidth_(usualWidth) {}

    std::string Print() {
        if (instruction_.passState.isDead)
            text_ << "(dead) ";
        if (instruction_.IsLabel()) {
            text_ << "label " << instruction_.GetImmediate(0);
            return text_.str();
        }
        if (instruction_.GetKind() == EInstructionKind::Function)
            return PrintFunction();
        // An empty word sends the instruction on to PrintOperation, which lists its labels as
        // immediates; the short form would lose them.
        if (instruction_.IsFlowControl()) {
            if (const std::string word = GetFlowWord(instruction_); !word.empty())
                return PrintFlow(word);
        }
        PrintOperation();
        return text_.str();
    }

private:
    std::string PrintFunction() {
        const auto& function = static_cast<const CVorn6CommonFunctionInstruction&>(instruction_);
        switch (function.GetCommonOpcode()) {
        case CALL:
            text_ << "call " << function.GetFunctionId();
            break;
        case RET:
        case VFUNC_RET:
            text_ << "ret";
            break;
        case VFUNC_CALL: {
            CVorn4LIRInstruction::SCallTargets targets;
            function.GetCallTarget(targets);
            // The first register is enough, as AddInterfaceCall counts the others up from it. The
            // numbers of the possible functions follow, as in "fcall r10, 1, 2".
            text_ << "fcall r" << function.SourceRegisters(0)[0];
            for (uint32_t i = 0; i < targets.count; ++i)
                text_ << ", " << targets.functions[i];
            break;
        }
        case FUNC:
            // The semicolon makes the line a comment: Trim cuts it to nothing and ParseText passes
            // over it.
            text_ << "; function " << function.GetFunctionId();
            break;
        case VFUNC_BODY:
            text_ << "; body " << function.GetFunctionId();
            break;
        default:
            text_ << GetOpcodeText(function);
            break;
        }
        return text_.str();
    }

    std::string PrintFlow(const std::string& word) {
        text_ << word;
        const auto& flow = static_cast<const CVorn6CommonFlowControlInstruction&>(instruction_);
        if (flow.IsAllChannels())
            text_ << "_all";
        if (flow.GetFixedSourceCount()) {
            text_ << ' ';
            PrintFlag(0);
        }
        return text_.str();
    }

    void PrintOperation() {
        // The predicate is the fixed source in slot 0. Once it stands in front, the loop over the
        // fixed sources starts at 1 so that it doesn't appear twice.
        const bool isPredicated = instruction_.IsPredicated() && instruction_.GetFixedSourceCount();
        if (isPredicated) {
            text_ << '(';
            PrintFlag(0);
            text_ << ") ";
        }
        if (instruction_.IsPhi()) {
            const auto& phi = static_cast<const CVorn4PhiInstruction&>(instruction_);
            // AddPhi looks for the key in the place of the predicate and falls back on the
            // result's register, so the key is written only where the two differ: key 5 and result
            // 12 give "(r5) r12 = phi".
            if (phi.GetKey() != phi.WrittenRegisters()[0])
                text_ << "(r" << phi.GetKey() << ") ";
        }
        for (uint32_t i = 0; i < instruction_.GetWrittenSlotCount(); ++i) {
            Separate(i == 0);
            PrintDestination(i);
        }
        if (instruction_.GetWrittenSlotCount())
            text_ << " = ";
        text_ << GetOpcodeText(instruction_);
        PrintModifiers();
        // Buffer, flags, sources and immediates form one list from here on: a space before its
        // first item, commas before the others.
        isFirst_ = true;
        PrintBuffer();
        // Sources added for partial writes stand last among the fixed ones and last among the
        // others. Both counts leave them off, because PrintOldValues prints them behind the bar.
        const uint32_t fixedCount =
            instruction_.GetFixedSourceCount() - instruction_.GetAddedFixedSourceCount();
        for (uint32_t i = isPredicated ? 1 : 0; i < fixedCount; ++i) {
            SeparateSource();
            PrintFlag(i);
        }
        const uint32_t sourceCount =
            instruction_.GetSourceCount() - instruction_.GetAddedSourceCount();
        uint32_t shownImmediates = 0;
        for (uint32_t i = 0; i < sourceCount; ++i) {
            SeparateSource();
            // An immediate can share its index with a source that reads registers. If source 0 has
            // registers and immediate 0 is in use, the registers are printed here, bit 0 of
            // shownImmediates stays clear, and the loop below adds the number.
            const bool isImmediate =
                instruction_.IsImmediate(i) && instruction_.SourceRegisters(i).empty();
            if (isImmediate)
                PrintImmediate(i);
            else
                PrintSource(i);
            shownImmediates |= uint32_t{isImmediate} << i;
        }
        // FillOperands reads these back from the operands beyond the last slot, counting
        // immediates from 0.
        for (uint32_t i = 0; i < instruction_.GetImmediateCount(); ++i) {
            if (!instruction_.IsImmediate(i) || (shownImmediates >> i & 1))
                continue;
            SeparateSource();
            PrintImmediate(i);
        }
        PrintOldValues();
    }

    // Suffixes begin with a small letter behind an underscore, which is how ParseWord tells them
    // from the opcode. A width shows only if it is set and differs from the usual one: 8 where 16
    // is usual gives "_w8".
    void PrintModifiers() {
        if (instruction_.HasFixedRegisters())
            text_ << "_fixed";
        if (instruction_.GetSimdWidth() && instruction_.GetSimdWidth() != usualWidth_)
            text_ << "_w" << instruction_.GetSimdWidth();
        for (const auto& flag : kFlags) {
            if (instruction_.GetFlags() & flag.value)
                text_ << '_' << flag.text;
        }
        if (instruction_.GetQuarter())
            text_ << "_q" << instruction_.GetQuarter();
        if (const auto* load = FindConstantLoad(); load && load->HasDualOffsets())
            text_ << "_dual";
        for (uint32_t i = 0; i < instruction_.GetDestinationCount(); ++i) {
            if (!instruction_.IsDestinationSaturated(i))
                continue;
            // Destination 0 gives "_sat", destination 1 "_sat1".
            text_ << "_sat";
            if (i)
                text_ << i;
        }
        // PrintComparisonOf casts without a check, so the class named here must be the one that
        // the tested kind stands for.
        if (instruction_.IsFlowControl())
            PrintComparisonOf<CVorn6CommonFlowControlInstruction>();
        else if (instruction_.GetKind() == EInstructionKind::ChannelSerialComparison)
            PrintComparisonOf<CVorn4CSComparisonInstruction>();
        else if (instruction_.GetKind() == EInstructionKind::ChannelParallelComparison)
            PrintComparisonOf<CVorn4CPComparisonInstruction>();
    }
    template <class Instruction>
    void PrintComparisonOf() {
        const EComparison comparison =
            static_cast<const Instruction&>(instruction_).GetConditionalModifier();
        for (const auto& name : kComparisons) {
            if (name.value == comparison)
                text_ << '_' << name.text;
        }
    }
    // Null for other classes and for moves that load no constant, so callers can test and use the
    // result in one step.
    const CVorn4CommonDataMovementInstruction* FindConstantLoad() const {
        const auto* movement =
            dynamic_cast<const CVorn4CommonDataMovementInstruction*>(&instruction_);
        return movement && movement->IsConstantLoad() ? movement : nullptr;
    }
    void PrintBuffer() {
        const auto* access = dynamic_cast<const CVorn7CSMemoryInstruction*>(&instruction_);
        // Index 0 is left out; FillOperands sets an index only where the text names one.
        if (access && access->GetResourceIndex()) {
            SeparateSource();
            text_ << "res" << access->GetResourceIndex();
        }
        const auto* load = FindConstantLoad();
        if (!load)
            return;
        SeparateSource();
        text_ << "cb" << load->GetConstantBuffer();
        // The offset borrows the letters of a mask: offset 1 becomes 1 << 1 = 2, printed as "y",
        // and GetSwizzle("y") & 3 gives 1 again.
        if (load->GetConstantOffset())
            text_ << '.' << PrintMask(static_cast<uint8_t>(1u << load->GetConstantOffset()));
    }

    void PrintDestination(uint32_t slot) {
        const SWrittenSlot& written = instruction_.WrittenSlots()[slot];
        // Fixed destinations hold flags and come first among the written slots, so the slot number
        // decides the letter.
        PrintRegisters(slot < instruction_.GetFixedDestinationCount() ? 'f' : 'r',
            instruction_.RegistersOf(written));
        if (written.GetEffectiveMask() != kAllChannels)
            text_ << '.' << PrintMask(written.GetEffectiveMask());
    }
    void PrintFlag(uint32_t fixedSource) {
        const SReadSlot& slot = instruction_.ReadSlots()[fixedSource];
        // Inversion belongs to the instruction, not to a slot, so it is shown at the first fixed
        // source alone.
        if (instruction_.IsPredicateInverted() && fixedSource == 0)
            text_ << '!';
        PrintRegisters('f', instruction_.RegistersOf(slot));
        PrintSwizzleOf(slot);
    }
    void PrintSwizzleOf(const SReadSlot& slot) {
        if (slot.swizzle != kIdentitySwizzle)
            text_ << '.' << PrintSwizzle(slot.swizzle);
    }
    void PrintSource(uint32_t source) {
        const SReadSlot& slot = instruction_.Source(source);
        // Sign, bar, registers, element, swizzle, bar is the order ParseOperand expects, as in
        // "-|r5.xxxx|".
        if (instruction_.IsSourceNegated(source))
            text_ << '-';
        if (instruction_.IsSourceAbsolute(source))
            text_ << '|';
        PrintRegisters('r', instruction_.RegistersOf(slot));
        if (slot.isScalar || slot.isReplicatedVector)
            text_ << '[' << slot.subRegister << ']';
        PrintSwizzleOf(slot);
        if (instruction_.IsSourceAbsolute(source))
            text_ << '|';
    }
    // Small numbers are integers, all others probably floats.
    void PrintImmediate(uint32_t index) {
        // The bits of 1.0 are 0x3F800000, far above 1 << 20 = 1048576, so they come out as "1.0",
        // while 7 and -1 remain integers. A wrong guess does no harm to the value, as the integer
        // stands for the same bits.
        const uint32_t value = instruction_.GetImmediate(index);
        constexpr int32_t kLargest = 1 << 20;
        if (const auto number = static_cast<int32_t>(value); std::abs(number) < kLargest) {
            text_ << number;
            return;
        }
        const float number = std::bit_cast<float>(value);
        std::ostringstream decimal;
        decimal << number;
        const std::string digits = decimal.str();
        // The search runs first and turns away exponents, "inf" and "nan" before stof sees them.
        // The stream writes six significant digits: 0.1 survives the way back, but a third becomes
        // "0.333333", fails the comparison and is printed in hex.
        const bool isExact = digits.find_first_not_of("-.0123456789") == std::string::npos &&
                             std::bit_cast<uint32_t>(std::stof(digits)) == value;
        // ParseImmediate knows a float by its point, so 2.0 can't be written as "2". After a hex
        // number the stream goes back to decimal, since register numbers use it too.
        if (isExact)
            text_ << digits << (digits.find('.') == std::string::npos ? ".0" : "");
        else
            text_ << "0x" << std::hex << value << std::dec;
    }
    // With two registers to a value, 10 11 prints as "r10", 10 11 12 13 as "r10-r13" and 10 15 as
    // "{r10 r15}". An empty slot still prints an underscore, which keeps the operands behind it in
    // their places.
    void PrintRegisters(char file, std::span<const uint32_t> registers) {
        if (registers.empty()) {
            text_ << '_';
            return;
        }
        bool isRun = true;
        for (size_t i = 1; i < registers.size(); ++i)
            isRun &= registers[i] == registers[0] + i;
        const bool hasUsualCount =
            registers.size() <= GetRegistersPerValue(instruction_.GetSimdWidth());
        if (!isRun) {
            const char* separator = "{";
            for (const uint32_t reg : registers) {
                text_ << separator << file << reg;
                separator = " ";
            }
            text_ << '}';
            return;
        }
        text_ << file << registers[0];
        if (!hasUsualCount)
            text_ << '-' << file << registers.back();
    }

    void PrintOldValues() {
        const uint32_t fixed = instruction_.GetAddedFixedSourceCount();
        const uint32_t added = instruction_.GetAddedSourceCount();
        const auto slots = instruction_.ReadSlots();
        const auto isEmpty = [](const SReadSlot& slot) { return slot.count == 0; };
        // Without this part in the text, FillOperands doesn't add the sources at all, so it is
        // dropped when it would hold nothing but empty slots.
        if (std::ranges::all_of(slots.last(added), isEmpty) && !fixed)
            return;
        const auto print = [&](char file, const SReadSlot& slot) {
            PrintRegisters(file, instruction_.RegistersOf(slot));
            if (slot.neededMask != kAllChannels)
                text_ << '.' << PrintMask(slot.neededMask);
        };
        for (uint32_t i = 0; i < fixed + added; ++i) {
            // The space behind the bar matters: Parse takes a bar without one for the start of a
            // magnitude.
            text_ << (i == 0 ? " | " : ", ");
            // Say 2 slots are fixed, 1 of them added, and 3 are not, 1 of them added: i = 0 reads
            // slot 2 - 1 + 0 = 1, and i = 1 reads slot 5 - 1 - 1 + 1 = 4.
            if (i < fixed)
                print('f', slots[instruction_.GetFixedSourceCount() - fixed + i]);
            else
                print('r', slots[slots.size() - fixed - added + i]);
        }
    }

    void Separate(bool isFirst) {
        if (!isFirst)
            text_ << ", ";
    }
    void SeparateSource() {
        text_ << (isFirst_ ? " " : ", ");
        isFirst_ = false;
    }

    const CVorn4LIRInstruction& instruction_;
    const uint32_t usualWidth_;
    std::ostringstream text_;
    bool isFirst_ = true;
};

// Follows the nesting to indent the lines.
class CIndentation {
public:
    std::string GetNext(const CVorn4LIRInstruction& instruction) {
        if (!instruction.IsFlowControl())
            return std::string(2 * depth_, ' ');
        const auto& flow = static_cast<const CVorn4LIRFlowControlInstruction&>(instruction);
        // An else steps back and then in again, so it lines up with its if. An end without a start
        // leaves the depth at 0 instead of wrapping round.
        if ((flow.IsElse() || flow.IsEndIf() || flow.IsLoopEnd()) && depth_)
            --depth_;
        const std::string spaces(2 * depth_, ' ');
        if (flow.IsIf() || flow.IsElse() || flow.IsLoopStart())
            ++depth_;
        return spaces;
    }

private:
    size_t depth_ = 0;
};

bool IsShown(const CVorn4LIRInstruction& instruction) {
    return !instruction.IsLabel() || !IsOwnLabel(instruction.GetImmediate(0));
}

} // namespace

std::string Print(const CVorn4LIRInstruction& instruction, uint32_t usualWidth) {
    return CPrinter(instruction, usualWidth).Print();
}

std::string Print(const CVorn4LIRControlFlowGraph& graph, uint32_t usualWidth) {
    std::string text;
    // Nesting runs across block borders, so one object serves the whole graph and sees the
    // instructions in order.
    CIndentation indentation;
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (IsShown(*instruction))
                text += indentation.GetNext(*instruction) + Print(*instruction, usualWidth) + '\n';
        }
    }
    return text;
}

std::string PrintBlocks(const CVorn4LIRControlFlowGraph& graph, uint32_t usualWidth) {
    std::ostringstream text;
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        text << block->id;
        // Also records whether a depth was printed: the first one turns it into ", ", and that
        // comma later calls for the closing bracket. A block outside all nesting gets no brackets.
        const char* separator = " (";
        const auto printDepth = [&](const char* name, uint32_t depth) {
            if (!depth)
                return;
            text << separator << name << ' ' << depth;
            separator = ", ";
        };
        printDepth("if", block->nesting.ifDepth);
        printDepth("loop", block->nesting.loopDepth);
        if (separator[0] == ',')
            text << ')';
        if (block->successors.GetSize())
            text << " ->";
        for (const CVorn4LIRBasicBlock* successor : block->successors)
            text << ' ' << successor->id;
        text << '\n';
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (IsShown(*instruction))
                text << "    " << Print(*instruction, usualWidth) << '\n';
        }
    }
    return text.str();
}

} // namespace lir_text
