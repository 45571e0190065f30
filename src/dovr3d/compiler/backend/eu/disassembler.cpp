/*
 * Prints native and compact instructions as text, one line each. DisassembleKernel walks the code,
 * expands each compact instruction to its native form, attaches it to one decoder and lets that
 * print it. Disassemble hands the work to a CLinePrinter, which looks up the opcode's mnemonic and
 * lets the operand class found there decide which pieces follow and in what order. The pieces are
 * appended to the caller's string, and codes without a name mostly come out as an error word, so a
 * malformed instruction still gets its line.
 */
#include "dovr3d/compiler/backend/eu/disassembler.h"

#include <algorithm>
#include <cstring>

#include "containers/release.h"
#include "dovr3d/compiler/backend/eu/instruction_compaction.h"
#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/eu/mnemonic_tables.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr const char* kError = "ERROR";

// The names are indexed by the field's code and close the bracket that PrintPredicate opens. Code
// 0 means no predicate and is never looked up.
constexpr const char* kPredicates[] = {kError, "xyzw   ) ", "anyv   ) ", "allv   ) ", "any2h  ) ",
    "all2h  ) ", "any4h  ) ", "all4h  ) ", "any8h  ) ", "all8h  ) ", "any16h ) ", "all16h ) "};
// The same code means something else in Align16: 2 is "anyv" in the table above and the x
// component here.
constexpr const char* kAlign16Predicates[] = {kError, "xyzw   ) ", "x      ) ", "y      ) ",
    "z      ) ", "w      ) ", "any4h  ) ", "all4h  ) "};
constexpr const char* kConditions[] = {"", "z", "nz", "g", "ge", "l", "le", "r", "o", "u", "tmp"};
// The code is the power of two: 3 stands for 8 channels. The padding gives all sizes the same
// width.
constexpr const char* kExecutionSizes[] = {
    "  (1) ", "  (2) ", "  (4) ", "  (8) ", " (16) ", " (32) "};
// After 0 the strides double, so code 4 is a stride of 8.
constexpr const char* kVerticalStrides[] = {
    "0", "1", "2", "4", "8", "16", "32", "64", "128", "256"};
constexpr const char* kWidths[] = {"1", "2", "4", "8", "16"};
constexpr const char* kTypes[] = {":ud ", ":d  ", ":uw ", ":w  ", ":ub ", ":b  ", ":df  ", ":f  "};
// Immediates share codes 0 to 3 and 7 with registers, but 4 to 6 differ: 6 is a double in a
// register and a packed vector as an immediate.
constexpr const char* kImmediateTypes[] = {
    ":ud ", ":d  ", ":uw ", ":w  ", kError, ":vf ", ":v  ", ":f  "};
// Instructions with three sources number their types in their own way; 0 is a float here and an
// unsigned integer in kTypes.
constexpr const char* kThreeSourceTypes[] = {":f  ", ":d  ", ":ud ", ":df  "};
constexpr const char* kThreadControls[] = {"", ", Atomic", ", Switch", kError};
constexpr const char* kDependencyControls[] = {"", ", NoDDClr", ", NoDDChk", ", NoDDClr, NoDDChk"};

constexpr const char* kComponents[] = {"x", "y", "z", "w"};

// An Align16 operand begins at the register or this many bytes behind it, at its second half.
constexpr uint32_t kHalfRegister = 16;

// Takes the bound from the array itself, so a table can grow without a change here.
template <size_t Count>
const char* Pick(const char* const (&names)[Count], uint32_t code) {
    return code < Count ? names[code] : kError;
}

// How an architecture register is named, and whether its index and sub-register follow.
struct SArchitectureRegister {
    // The upper part of the register number, compared under kKindMask; the bits outside the mask
    // are the index.
    uint32_t kind;
    const char* name;
    bool hasIndex;
};
constexpr SArchitectureRegister kArchitectureRegisters[] = {
    {EURegister::kNull, "null", false},
    {EURegister::kAddress, "a", true},
    {EURegister::kAccumulator, "acc", true},
    {EURegister::kFlag, "f", true},
    {EURegister::kChannelEnable, "ce", true},
    {EURegister::kStackPointer, "sp", true},
    {EURegister::kState, "sr", true},
    {EURegister::kControl, "cr", true},
    {EURegister::kNotification, "n", true},
    {EURegister::kInstructionPointer, "ip", false},
    {EURegister::kThreadDependency, "tdr", true},
    {EURegister::kTimestamp, "tm", true},
    {EURegister::kFlowControl, "fc", true},
    {EURegister::kDebug, "dbg", true},
};

// Prints one instruction piece by piece.
class CLinePrinter {
public:
    // Keeps references only, so decoder, instruction and text must outlive the printer. The access
    // mode is read through instruction_, which therefore has to be declared before isAlign16_.
    CLinePrinter(const CVorn6EUInstructionDecoder& decoder, const SEUInstruction& instruction,
        uint32_t generation, Ktl::CString<CAllocator>& text)
        : decoder_(decoder), instruction_(instruction), generation_(generation), text_(text),
          opcode_(instruction.Get<EUOpcode>(EUField::kOpcode)),
          isAlign16_(Get(EUField::kAccessMode)) {}

    void PrintLine();

private:
    uint32_t Get(SEUField field) const { return instruction_.Get(field); }
    bool HasImmediate(uint32_t source) const {
        return decoder_.GetSourceRegisterFile(source) == EURegisterFile::Immediate;
    }

    void PrintOperands(EUOperandClass operands);
    void PrintPredicate();
    void PrintCondition();
    // The blanks are as wide as the word, which keeps the columns in line.
    void PrintSaturate() { text_.Append(Get(EUField::kSaturate) ? ".sat " : "     "); }
    void PrintExecutionSize() { text_.Append(Pick(kExecutionSizes, Get(EUField::kExecutionSize))); }
    void PrintDestination();
    void PrintSource(uint32_t source);
    void PrintImmediate(uint32_t source);
    void PrintRegister(EURegisterFile file, uint32_t number, uint32_t element);
    void PrintThreeSourceDestination();
    void PrintThreeSourceSource(uint32_t source);
    void PrintSharedFunction();
    void PrintMathFunction();
    void PrintBranch();
    void PrintComputedBranch();
    // Reads the field as signed, so that a backward jump shows as such: 0xFFFC prints as -4.
    void PrintDistance(SEUField field) {
        text_.AppendFormat("  %d  ", instruction_.Get<int16_t>(field));
    }
    void PrintWriteMask(uint32_t mask);
    void PrintSwizzle(SEUSwizzle swizzle);
    void PrintOptions();
    void PrintChannelGroup();

    const CVorn6EUInstructionDecoder& decoder_;
    const SEUInstruction& instruction_;
    const uint32_t generation_;
    Ktl::CString<CAllocator>& text_;
    const EUOpcode opcode_;
    const bool isAlign16_;
};

void CLinePrinter::PrintLine() {
    // An opcode that this generation doesn't have prints as an error without predicate or
    // operands, as nothing tells how to read its fields. The options still follow.
    const SMnemonic* mnemonic = FindMnemonic(opcode_, generation_);
    const EUOperandClass operands = mnemonic ? mnemonic->operands : EUOperandClass::None;
    if (operands != EUOperandClass::None)
        PrintPredicate();
    text_.AppendFormat("%9s", mnemonic ? mnemonic->text : kError);
    PrintOperands(operands);
    PrintOptions();
    text_.Append("\n");
}

void CLinePrinter::PrintOperands(EUOperandClass operands) {
    switch (operands) {
    case EUOperandClass::None:
        break;
    case EUOperandClass::OneSource:
    case EUOperandClass::TwoSources:
        PrintCondition();
        PrintSaturate();
        PrintExecutionSize();
        PrintDestination();
        PrintSource(0);
        if (operands == EUOperandClass::TwoSources)
            PrintSource(1);
        break;
    case EUOperandClass::ThreeSources:
        PrintCondition();
        PrintSaturate();
        PrintExecutionSize();
        PrintThreeSourceDestination();
        for (uint32_t source = 0; source < 3; ++source)
            PrintThreeSourceSource(source);
        break;
    // Math instructions print their function behind the sources and no condition.
    case EUOperandClass::Math:
        PrintSaturate();
        PrintExecutionSize();
        PrintDestination();
        PrintSource(0);
        PrintSource(1);
        PrintMathFunction();
        break;
    // The shared function stands between the payload and the message's descriptor, which is source
    // 1.
    case EUOperandClass::Send:
        PrintSaturate();
        PrintExecutionSize();
        PrintDestination();
        PrintSource(0);
        PrintSharedFunction();
        PrintSource(1);
        break;
    case EUOperandClass::Jmpi:
        PrintSaturate();
        PrintExecutionSize();
        PrintDestination();
        PrintSource(0);
        PrintSource(1);
        break;
    case EUOperandClass::Wait:
    case EUOperandClass::Ret:
    case EUOperandClass::Call:
        PrintExecutionSize();
        PrintDestination();
        PrintSource(0);
        if (operands == EUOperandClass::Call)
            PrintDistance(EUField::kJumpTarget);
        break;
    case EUOperandClass::DistantBranch:
        PrintSaturate();
        PrintExecutionSize();
        PrintDistance(EUField::kJumpTarget);
        PrintDistance(EUField::kUpdateTarget);
        break;
    case EUOperandClass::Branch:
        PrintBranch();
        break;
    case EUOperandClass::ComputedBranch:
        PrintComputedBranch();
        break;
    }
}

void CLinePrinter::PrintPredicate() {
    const uint32_t predicate = Get(EUField::kPredicate);
    if (!predicate)
        return;
    // The low bit is the sub-register and the rest the register: 3 prints as f1.1.
    const uint32_t flag = decoder_.GetFlagRegister();
    text_.AppendFormat(
        "(%cf%u.%u.", Get(EUField::kPredicateInverse) ? '-' : '+', flag >> 1, flag & 1);
    text_.Append(isAlign16_ ? Pick(kAlign16Predicates, predicate) : Pick(kPredicates, predicate));
}

void CLinePrinter::PrintCondition() {
    const uint32_t condition = Get(EUField::kCondition);
    if (!condition)
        return;
    const uint32_t flag = decoder_.GetFlagRegister();
    text_.AppendFormat(".%s.f%u.%u  ", Pick(kConditions, condition), flag >> 1, flag & 1);
}

void CLinePrinter::PrintDestination() {
    const auto file = decoder_.GetDestinationRegisterFile();
    const auto type = instruction_.Get<EUType>(EUField::kDestinationType);
    // An indirect operand has no register number, only a sub-register of a0 and an offset to add
    // to it.
    if (Get(EUField::kDestinationIndirect)) {
        text_.AppendFormat(file == EURegisterFile::Message ? "m[a0.%u,%u]" : "r[a0.%u,%u]",
            Get(EUField::kDestinationAddressSubRegister),
            Get(EUField::kDestinationAddressImmediate));
    } else {
        // Align16 can only name the first or second half of a register, while Align1 gives a byte.
        const uint32_t offset = isAlign16_ ? Get(EUField::kDestinationHalf) * kHalfRegister
                                           : Get(EUField::kDestinationSubRegister);
        // The text counts elements rather than bytes: byte 8 of a register of 4-byte floats prints
        // as element 2.
        PrintRegister(file, Get(EUField::kDestinationRegister), offset / ElementOffset(1, type));
    }
    if (isAlign16_)
        PrintWriteMask(Get(EUField::kDestinationWriteMask));
    else
        text_.AppendFormat("<%u>", DecodeStride(Get(EUField::kDestinationHorizontalStride)));
    text_.Append(Pick(kTypes, Get(EUField::kDestinationType)));
}

void CLinePrinter::PrintRegister(EURegisterFile file, uint32_t number, uint32_t element) {
    if (file != EURegisterFile::Architecture) {
        text_.AppendFormat(file == EURegisterFile::Message ? "m%u.%u" : "r%u.%u", number, element);
        return;
    }
    // A number whose kind isn't listed falls through to the error word. For the null register and
    // the instruction pointer, index and sub-register are left out.
    for (const SArchitectureRegister& known : kArchitectureRegisters) {
        if (known.kind == (number & EURegister::kKindMask)) {
            text_.Append(known.name);
            if (known.hasIndex)
                text_.AppendFormat("%u.%u", number & ~EURegister::kKindMask, element);
            return;
        }
    }
    text_.Append(kError);
}

void CLinePrinter::PrintSource(uint32_t source) {
    // An immediate takes the place of the register and region fields, so none of the code below
    // may read them.
    if (HasImmediate(source)) {
        PrintImmediate(source);
        return;
    }
    text_.Append(Get(EUField::kSourceNegate[source]) ? " -" : " ");
    if (Get(EUField::kSourceAbsolute[source]))
        text_.Append("(abs)");
    const auto file = decoder_.GetSourceRegisterFile(source);
    const auto type = instruction_.Get<EUType>(EUField::kSourceType[source]);
    if (Get(EUField::kSourceIndirect[source])) {
        text_.AppendFormat(file == EURegisterFile::Message ? "m[a0.%u,%u]" : "r[a0.%u,%u]",
            Get(EUField::kSourceAddressSubRegister[source]),
            Get(EUField::kSourceAddressImmediate[source]));
    } else {
        const uint32_t offset = isAlign16_ ? Get(EUField::kSourceHalf[source]) * kHalfRegister
                                           : Get(EUField::kSourceSubRegister[source]);
        PrintRegister(file, Get(EUField::kSourceRegister[source]), offset / ElementOffset(1, type));
    }
    const char* verticalStride =
        Pick(kVerticalStrides, Get(EUField::kSourceVerticalStride[source]));
    if (isAlign16_) {
        text_.AppendFormat("<%s>", verticalStride);
        // The swizzle lies in two separate fields: x and y fill the low four bits, and z and w are
        // shifted in above them.
        PrintSwizzle(SEUSwizzle::Unpack(
            Get(EUField::kSourceSwizzleXY[source]) | Get(EUField::kSourceSwizzleZW[source]) << 4));
    } else {
        // This is the region of an Align1 operand: vertical stride, width and horizontal stride.
        text_.AppendFormat("<%s;%s,%u>", verticalStride,
            Pick(kWidths, Get(EUField::kSourceWidth[source])),
            DecodeStride(Get(EUField::kSourceHorizontalStride[source])));
    }
    text_.Append(Pick(kTypes, Get(EUField::kSourceType[source])));
}

void CLinePrinter::PrintImmediate(uint32_t source) {
    const uint32_t value = Get(EUField::kImmediate);
    const auto type = instruction_.Get<EUType>(EUField::kSourceType[source]);
    if (IsSend(opcode_)) {
        // The message's descriptor. Its top bit is left out: it shows in the shared function.
        text_.AppendFormat(" 0x%08X", value & ~(1u << 31));
        return;
    }
    // This opcode takes a 64-bit immediate, whose high half is the last word and whose low half is
    // the word before it.
    if (opcode_ == EUOpcode::Dim && type == EUType::F)
        text_.AppendFormat(" 0x%08X%08X", value, instruction_.dw[2]);
    else if (type == EUType::UW || type == EUType::W)
        text_.AppendFormat(" 0x%04X", value & 0xFFFF);
    else
        text_.AppendFormat(" 0x%08X", value);
    text_.Append(Pick(kImmediateTypes, static_cast<uint32_t>(type)));
}

void CLinePrinter::PrintThreeSourceDestination() {
    // With an empty mask nothing is written, so the register fields don't matter and the type is
    // left out as well.
    const uint32_t mask = decoder_.GetThreeSourceWriteMask();
    if (!mask) {
        text_.Append(" null ");
        return;
    }
    // The sub-register goes in as the decoder answers it, without the division by element size
    // that the other operands need.
    PrintRegister(decoder_.GetDestinationRegisterFile(),
        decoder_.GetThreeSourceDestinationRegister(),
        decoder_.GetThreeSourceDestinationSubRegister());
    PrintWriteMask(mask);
    text_.Append(Pick(kThreeSourceTypes, decoder_.GetDestinationType()));
}

void CLinePrinter::PrintThreeSourceSource(uint32_t source) {
    text_.Append(decoder_.GetThreeSourceNegate(source) ? " -" : " ");
    if (decoder_.GetThreeSourceAbsolute(source))
        text_.Append("(abs)");
    PrintRegister(EURegisterFile::General, decoder_.GetThreeSourceSourceRegister(source),
        decoder_.GetThreeSourceSourceSubRegister(source));
    // A replicated source reads one component for all channels, which is a vertical stride of 0.
    text_.Append(decoder_.GetThreeSourceReplicate(source) ? "<0>" : "<4>");
    PrintSwizzle(decoder_.GetThreeSourceSwizzle(source));
    text_.Append(Pick(kThreeSourceTypes, decoder_.GetSourceType(source)));
}

void CLinePrinter::PrintWriteMask(uint32_t mask) {
    text_.Append(".");
    for (uint32_t component = 0; component < 4; ++component) {
        // Mask 5 has bits 0 and 2 and prints as ".xz".
        if (mask >> component & 1)
            text_.Append(kComponents[component]);
    }
}

void CLinePrinter::PrintSwizzle(SEUSwizzle swizzle) {
    text_.AppendFormat(".%s%s%s%s", kComponents[swizzle.x], kComponents[swizzle.y],
        kComponents[swizzle.z], kComponents[swizzle.w]);
}

void CLinePrinter::PrintSharedFunction() {
    // Puts the end of the thread into the number as bit 5: function 7 prints as 0x27 when the
    // message ends the thread. This is the bit that PrintImmediate removes from the descriptor.
    constexpr uint32_t kEndsThread = 0x20;
    text_.AppendFormat(
        "0x%02X ", Get(EUField::kSharedFunction) | (Get(EUField::kEndOfThread) ? kEndsThread : 0));
}

void CLinePrinter::PrintMathFunction() {
    // Valid functions run from 1 to 13; 0 and anything higher print as an error.
    constexpr uint32_t kLastFunction = 13;
    const uint32_t function = Get(EUField::kMathFunction);
    if (function == 0 || function > kLastFunction)
        text_.Append(kError);
    else
        text_.AppendFormat(" 0x%02X", function);
}

void CLinePrinter::PrintBranch() {
    if (const uint32_t condition = Get(EUField::kCondition)) {
        // Narrower than the table: the entries from 9 on, "u" and "tmp", count as errors in a
        // branch. The check also keeps the direct index within kConditions.
        constexpr uint32_t kLastCondition = 8;
        if (condition <= kLastCondition)
            text_.AppendFormat(".%-3s", kConditions[condition]);
        else
            text_.Append(kError);
    }
    // These keep a single distance in the jump count. Case and fork are printed this way for every
    // generation.
    const bool hasJumpCount =
        generation_ == kGeneration6 || opcode_ == EUOpcode::Case || opcode_ == EUOpcode::Fork;
    if (!hasJumpCount) {
        PrintExecutionSize();
        PrintDistance(EUField::kJumpTarget);
        // Of the branches without a jump count, "if" alone prints a second distance.
        if (opcode_ == EUOpcode::If)
            PrintDistance(EUField::kUpdateTarget);
        return;
    }
    if (opcode_ != EUOpcode::Endif)
        PrintExecutionSize();
    if (opcode_ == EUOpcode::Fork) {
        PrintSource(0);
    } else if (opcode_ != EUOpcode::Else && opcode_ != EUOpcode::Endif) {
        // The destination is a fixed word, because generation 6 keeps the jump count in the bits
        // where a destination would stand.
        text_.Append(" null ");
        PrintSource(0);
        PrintSource(1);
    }
    PrintDistance(EUField::kJumpCount);
}

void CLinePrinter::PrintComputedBranch() {
    PrintSaturate();
    PrintExecutionSize();
    // A branch through a register has no distances of its own to print.
    if (!HasImmediate(0)) {
        PrintSource(0);
        return;
    }
    PrintDistance(EUField::kJumpTarget);
    if (opcode_ == EUOpcode::Brc)
        PrintDistance(EUField::kUpdateTarget);
}

void CLinePrinter::PrintOptions() {
    text_.Append(isAlign16_ ? " { Align16" : " { Align1");
    PrintChannelGroup();
    // Compact instructions arrive here already expanded; DisassembleKernel sets this bit on them
    // so that the text can still tell.
    if (Get(EUField::kCompacted))
        text_.Append(", Compacted");
    text_.Append(Pick(kThreadControls, Get(EUField::kThreadControl)));
    text_.Append(Pick(kDependencyControls, Get(EUField::kDependencyControl)));
    if (Get(EUField::kNoMask))
        text_.Append(", NoMask");
    if (Get(EUField::kAccumulatorWrite))
        text_.Append(", AccWrEn");
    if (Get(EUField::kBreakpoint))
        text_.Append(", Breakpoint");
    text_.Append(" }");
}

// Prints the quarter or half of the dispatch, and for doubles the nibble within it.
void CLinePrinter::PrintChannelGroup() {
    const uint32_t quarter = decoder_.GetCompressionControl();
    // Turns the code into channels, so 3 means 8. Sizes 1, 2 and 32 print no group.
    switch (1u << Get(EUField::kExecutionSize)) {
    case 4:
    case 8: {
        text_.AppendFormat(", Q%u", quarter + 1);
        // The two kinds of instruction number the double type differently, and the decoder answers
        // the code in the instruction's own numbering.
        const uint32_t doubles = decoder_.IsThreeSourceMode()
                                     ? static_cast<uint32_t>(EUThreeSourceType::DF)
                                     : static_cast<uint32_t>(EUType::DF);
        // An immediate source is left out because its type code for a packed vector equals that of
        // a double. The nibbles count through the whole dispatch: the second nibble of quarter 1
        // is 1 + 2 * 1 + 1, so N4.
        if (decoder_.GetDestinationType() == doubles ||
            (decoder_.GetSourceType(0) == doubles && !HasImmediate(0)))
            text_.AppendFormat(", N%u", decoder_.GetNibbleControl() + 2 * quarter + 1);
        break;
    }
    case 16:
        // Sixteen channels fill two quarters, so they can only begin at quarter 0 or 2.
        text_.Append(quarter == 0 ? ", H1" : quarter == 2 ? ", H2" : kError);
        break;
    }
}

} // namespace

void CVorn6EUInstructionDecoder::Disassemble(Ktl::CString<CAllocator>& text) const {
    CLinePrinter(*this, *instruction_, generation_, text).PrintLine();
}

uint32_t DisassembleKernel(const SPlatformDescriptor& platform, const uint8_t* code, uint32_t size,
    Ktl::CString<CAllocator>& text) {
    CVorn6EUInstructionDecoder* decoder;
    const uint32_t result = CVorn6EUInstructionDecoder::Create(platform, decoder);
    if (!Succeeded(result))
        return result;
    const CBasicInstCompaction compaction(platform.renderCoreGeneration);
    const auto isZero = [](uint8_t byte) { return byte == 0; };
    // The offset never exceeds the size, so the subtraction can't wrap. A rest of fewer than 8
    // bytes is dropped.
    for (uint32_t offset = 0; size - offset >= kCompactInstructionSize;) {
        // Looks at the whole rest and not just the next instruction, so that zeros end the listing
        // only where no code follows, as in the padding that compaction leaves.
        if (std::all_of(code + offset, code + size, isZero))
            break;
        uint64_t compact;
        std::memcpy(&compact, code + offset, sizeof(compact));
        // Starts from zeros because a kernel may end with a single compact instruction, and then
        // only the first 8 bytes get filled.
        SEUInstruction instruction = {};
        const uint32_t ownSize = std::min(size - offset, kNativeInstructionSize);
        std::memcpy(&instruction, code + offset, ownSize);
        // The bit lies in the first 8 bytes, at the same place in both forms, so it can be tested
        // before the size is known.
        if (instruction.Get(EUField::kCompacted)) {
            instruction = compaction.Expand(compact);
            instruction.Set(EUField::kCompacted, true);
            offset += kCompactInstructionSize;
        } else {
            offset += ownSize;
        }
        // The decoder prints the instruction it was last given, so this has to come first on each
        // round.
        decoder->Attach(instruction);
        decoder->Disassemble(text);
    }
    SafeRelease(decoder);
    return kSuccess;
}

} // namespace Dovr3D
