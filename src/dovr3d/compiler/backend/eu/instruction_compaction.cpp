#include "dovr3d/compiler/backend/eu/instruction_compaction.h"

#include "dovr3d/compiler/backend/eu/compaction_tables.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// A generation's compaction tables, and for each the way back from fields to the index. An
// immediate takes the place of a source, whose sub-register then doesn't count.
struct SCompactionCode {
    consteval explicit SCompactionCode(const SCompactionTables& tables)
        : tables(tables), control(tables.control, ~0u), dataType(tables.dataType, ~0u),
          subRegisters(tables.subRegister, 0x7FFF), subRegistersOfTwo(tables.subRegister, 0x3FF),
          subRegisterOfOne(tables.subRegister, 0x1F), source(tables.source, ~0u) {}

    SCompactionTables tables;
    CCompactionIndex control;
    CCompactionIndex dataType;
    CCompactionIndex subRegisters;
    CCompactionIndex subRegistersOfTwo; // source 1 is immediate
    CCompactionIndex subRegisterOfOne;  // source 0 is immediate
    CCompactionIndex source;
};

namespace {

constexpr SCompactionCode kVorn6Code(kVorn6CompactionTables);
constexpr SCompactionCode kVorn7Code(kVorn7CompactionTables);

// The places of the compact form's fields. An immediate, 13 bits with a sign, has its low part
// where source 1's register would be and the rest where that source's index would be.
namespace CompactBit {

constexpr uint32_t kBreakpoint = 7;
constexpr uint32_t kControl = 8;
constexpr uint32_t kDataType = 13;
constexpr uint32_t kSubRegister = 18;
constexpr uint32_t kAccumulatorWrite = 23;
constexpr uint32_t kCondition = 24;
constexpr uint32_t kVorn6Flag = 28;
constexpr uint32_t kCompacted = 29;
constexpr uint32_t kSource0 = 30;
constexpr uint32_t kSource1 = 35;
constexpr uint32_t kDestinationRegister = 40;
constexpr uint32_t kSource0Register = 48;
constexpr uint32_t kSource1Register = 56;

} // namespace CompactBit

constexpr uint32_t kIndexMask = 0x1F;
constexpr uint32_t kRegisterMask = 0xFF;

constexpr int32_t kLowestImmediate = -4096;
constexpr int32_t kHighestImmediate = 4095;

// The groups of native fields that share a table entry.
constexpr SEUField kControlFields = {0, 8, 23};
constexpr SEUField kOperandFields = {1, 0, 14};
constexpr SEUField kDestinationForm = {1, 29, 31};
constexpr SEUField kSourceForm[] = {{2, 13, 24}, {3, 13, 24}};

// These native bits have no place in the compact form, so they must be 0.
constexpr SEUField kUnusedControl = {0, 7, 7};
constexpr SEUField kVorn6UnusedOfSource0 = {2, 26, 31};
constexpr SEUField kVorn7UnusedOfSource0 = {2, 27, 31};
constexpr SEUField kUnusedOfSource1 = {3, 25, 31};

constexpr uint64_t At(uint32_t bit, uint32_t value) {
    return uint64_t{value} << bit;
}

constexpr uint64_t PackImmediate(int32_t immediate) {
    const auto value = static_cast<uint32_t>(immediate);
    return At(CompactBit::kSource1Register, value & kRegisterMask) |
           At(CompactBit::kSource1, value >> 8 & kIndexMask);
}

bool IsImmediate(const SEUInstruction& instruction, uint32_t source) {
    return instruction.Get<EURegisterFile>(EUField::kSourceRegisterFile[source]) ==
           EURegisterFile::Immediate;
}

} // namespace

CBasicInstCompaction::CBasicInstCompaction(uint32_t generation)
    : isVorn6_(generation == kGeneration6), code_(isVorn6_ ? kVorn6Code : kVorn7Code) {}

bool CBasicInstCompaction::HasCompactForm(const SEUInstruction& instruction) const {
    switch (instruction.Get<EUOpcode>(EUField::kOpcode)) {
    case EUOpcode::Mad:
    case EUOpcode::Lrp:
    case EUOpcode::Bfe:
    case EUOpcode::Bfi2:
    case EUOpcode::Brd:
    case EUOpcode::If:
    case EUOpcode::Brc:
    case EUOpcode::Else:
    case EUOpcode::Endif:
    case EUOpcode::While:
    case EUOpcode::Break:
    case EUOpcode::Cont:
    case EUOpcode::Halt:
    case EUOpcode::Fork:
        return false;
    case EUOpcode::Case:
        return !isVorn6_;
    case EUOpcode::Call:
        // A call's distance stands where source 1 would. Only the compact immediate can hold it
        // whole.
        return IsImmediate(instruction, 1);
    case EUOpcode::Send:
    case EUOpcode::Sendc:
        return !instruction.Get(EUField::kEndOfThread);
    default:
        return true;
    }
}

bool CBasicInstCompaction::Compact(const SEUInstruction& instruction, uint64_t& compact) const {
    using namespace CompactBit;
    if (instruction.Get(EUField::kCompacted) || !HasCompactForm(instruction))
        return false;
    if (instruction.Get<EUOpcode>(EUField::kOpcode) == EUOpcode::Nenop) {
        compact = At(0, instruction.dw[0]) | At(kCompacted, 1) | At(32, instruction.dw[1]);
        return true;
    }

    const bool isImmediate0 = IsImmediate(instruction, 0);
    const bool hasImmediate = isImmediate0 || IsImmediate(instruction, 1);
    const auto immediate = instruction.Get<int32_t>(EUField::kImmediate);
    if (hasImmediate && (immediate < kLowestImmediate || immediate > kHighestImmediate))
        return false;
    if (instruction.Get(kUnusedControl) || instruction.Get(EUField::kNibbleControl) ||
        instruction.Get(isVorn6_ ? kVorn6UnusedOfSource0 : kVorn7UnusedOfSource0) ||
        (!hasImmediate && instruction.Get(kUnusedOfSource1)))
        return false;

    const uint32_t controlFields = instruction.Get(kControlFields) |
                                   instruction.Get(EUField::kSaturate) << 16 |
                                   (isVorn6_ ? 0 : instruction.Get(EUField::kFlagRegister) << 17);
    const uint32_t control = code_.control.Find(controlFields);
    const uint32_t dataType = code_.dataType.Find(
        instruction.Get(kOperandFields) | instruction.Get(kDestinationForm) << 15);
    const CCompactionIndex& subRegisters = isImmediate0   ? code_.subRegisterOfOne
                                           : hasImmediate ? code_.subRegistersOfTwo
                                                          : code_.subRegisters;
    const uint32_t subRegister =
        subRegisters.Find(instruction.Get(EUField::kDestinationSubRegister) |
                          instruction.Get(EUField::kSourceSubRegister[0]) << 5 |
                          instruction.Get(EUField::kSourceSubRegister[1]) << 10);
    const uint32_t source0 = isImmediate0 ? 0 : code_.source.Find(instruction.Get(kSourceForm[0]));
    const uint32_t source1 = hasImmediate ? 0 : code_.source.Find(instruction.Get(kSourceForm[1]));
    // Find answers an index with all bits set for a value that is not in the table.
    if ((control | dataType | subRegister | source0 | source1) > kIndexMask)
        return false;

    compact = At(0, instruction.Get(EUField::kOpcode)) |
              At(kBreakpoint, instruction.Get(EUField::kBreakpoint)) | At(kControl, control) |
              At(kDataType, dataType) | At(kSubRegister, subRegister) |
              At(kAccumulatorWrite, instruction.Get(EUField::kAccumulatorWrite)) |
              At(kCondition, instruction.Get(EUField::kCondition)) | At(kCompacted, 1) |
              At(kSource0, source0) |
              At(kDestinationRegister, instruction.Get(EUField::kDestinationRegister)) |
              At(kSource0Register, instruction.Get(EUField::kSourceRegister[0]));
    if (isVorn6_)
        compact |= At(kVorn6Flag, instruction.Get(EUField::kFlagSubRegister));
    if (hasImmediate)
        compact |= PackImmediate(immediate);
    else
        compact |= At(kSource1, source1) |
                   At(kSource1Register, instruction.Get(EUField::kSourceRegister[1]));
    return true;
}

uint64_t CBasicInstCompaction::ReplaceImmediate(uint64_t compact, int32_t immediate) {
    return (compact & ~PackImmediate(-1)) | PackImmediate(immediate);
}

SEUInstruction CBasicInstCompaction::Expand(uint64_t compact) const {
    using namespace CompactBit;
    const auto get = [compact](
                         uint32_t bit, uint32_t mask) -> uint32_t { return compact >> bit & mask; };
    SEUInstruction instruction = {};
    const uint32_t opcode = get(0, EUField::kOpcode.Mask());
    instruction.Set(EUField::kOpcode, opcode);
    if (static_cast<EUOpcode>(opcode) == EUOpcode::Nenop)
        return instruction;

    const SCompactionTables& tables = code_.tables;
    const uint32_t control = tables.control[get(kControl, kIndexMask)];
    instruction.Set(kControlFields, control & 0xFFFF);
    instruction.Set(EUField::kSaturate, control >> 16 & 1);
    if (isVorn6_)
        instruction.Set(EUField::kFlagSubRegister, get(kVorn6Flag, 1));
    else
        instruction.Set(EUField::kFlagRegister, control >> 17);
    instruction.Set(EUField::kCondition, get(kCondition, 0xF));
    instruction.Set(EUField::kAccumulatorWrite, get(kAccumulatorWrite, 1));
    instruction.Set(EUField::kBreakpoint, get(kBreakpoint, 1));

    const uint32_t dataType = tables.dataType[get(kDataType, kIndexMask)];
    instruction.Set(kOperandFields, dataType & 0x7FFF);
    instruction.Set(kDestinationForm, dataType >> 15);
    if (instruction.Get(EUField::kAccessMode))
        instruction.Set(EUField::kDestinationHorizontalStride, 0);

    const uint32_t subRegister = tables.subRegister[get(kSubRegister, kIndexMask)];
    instruction.Set(EUField::kDestinationSubRegister, subRegister & 0x1F);
    instruction.Set(EUField::kDestinationRegister, get(kDestinationRegister, kRegisterMask));
    instruction.Set(EUField::kSourceSubRegister[0], subRegister >> 5 & 0x1F);
    instruction.Set(EUField::kSourceRegister[0], get(kSource0Register, kRegisterMask));
    instruction.Set(kSourceForm[0], tables.source[get(kSource0, kIndexMask)]);

    const uint32_t source1 = get(kSource1, kIndexMask);
    const uint32_t register1 = get(kSource1Register, kRegisterMask);
    if (IsImmediate(instruction, 0) || IsImmediate(instruction, 1)) {
        constexpr uint32_t kSignBit = 1 << 12;
        const uint32_t immediate = source1 << 8 | register1;
        instruction.Set(EUField::kImmediate, (immediate ^ kSignBit) - kSignBit);
    } else {
        instruction.Set(EUField::kSourceSubRegister[1], subRegister >> 10);
        instruction.Set(EUField::kSourceRegister[1], register1);
        instruction.Set(kSourceForm[1], tables.source[source1]);
    }
    return instruction;
}

} // namespace Dovr3D
