#include "dovr3d/compiler/lir/common/join_instruction.h"

#include "dovr3d/compiler/lir/native_emitter.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

// One flag has the bits of sixteen channels, so a dispatch has two at most.
constexpr uint32_t kHalves = 2;

} // namespace

uint32_t CVorn4CommonJoinInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, ECommonOpcode opcode, uint32_t simdWidth,
    const SRegisterGroup& group, CVorn4CommonJoinInstruction*& out) {
    return CreateInstructionFor<CVorn4CommonJoinInstruction>(
        descriptor, out, pool, opcode, simdWidth, group);
}

CVorn4CommonJoinInstruction::CVorn4CommonJoinInstruction(CMultiPoolAllocator& pool,
    ECommonOpcode opcode, uint32_t simdWidth, const SRegisterGroup& group)
    : CVorn4LIRInstruction(pool, EInstructionKind::Join, static_cast<uint32_t>(opcode), simdWidth),
      group_(group), isNumbered_(opcode != JOINFLAG) {}

uint32_t CVorn4CommonJoinInstruction::SetUpOperands() {
    if (!group_.IsValid() || (!Is(JOINREG) && !Is(MULTIJOINREG) && !JoinsFlags()))
        return kInvalidRequest;
    if (JoinsFlags() && (group_.registersPerPart != 1 || group_.registerCount > kHalves))
        return kInvalidRequest;
    const uint32_t parts = group_.GetPartCount();
    SOperandCounts counts = {.destinations = 1};
    if (JoinsFlags()) {
        counts.fixedSources = parts;
        counts.fixedDestinations = 1;
    } else {
        counts.sources = counts.immediates = parts;
    }
    const uint32_t result = AllocateOperandTables(counts);
    if (!Succeeded(result))
        return result;
    for (SReadSlot& part : ReadSlots())
        part.count = group_.registersPerPart;
    WrittenSlots()[0].count = group_.registerCount;
    if (JoinsFlags())
        SetDestinationRegisterCount(0, kHalves);
    return AllocateRegisterArrays();
}

uint32_t CVorn4CommonJoinInstruction::GetMaskedPlacement(uint32_t destination) const {
    const uint32_t quarter = GetQuarter();
    if (JoinsFlags() || !Destination(destination).count)
        return kWholePlacement;
    switch (GetSimdWidth()) {
    case 8:
        return quarter < 4 ? kQuarterPlacement + quarter : kWholePlacement;
    case 16:
        return quarter == 0 || quarter == 2 ? kHalfPlacement + quarter / 2 : kWholePlacement;
    default:
        return kQuarterPlacement;
    }
}

void CVorn4CommonJoinInstruction::UpdateNonMultipleSet(
    uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const {
    bool isMultiple = !JoinsFlags();
    for (uint32_t i = 0; i < GetSourceCount(); ++i)
        isMultiple &= IsSourceKnownMultiple(i, divisor, nonMultiples);
    if (!isMultiple)
        AddDestinationRegistersToSet(0, nonMultiples, changed);
}

uint32_t CVorn4CommonJoinInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    const uint32_t result = CVorn4LIRInstruction::GetValueNumberingHashKey(header);
    if (!Succeeded(result))
        return result;
    auto& key = static_cast<SVorn4CommonJoinValueNumberingHashKey&>(header);
    // The value-numbering key has no room for immediates.
    if (GetImmediateMask() || GetSourceCount() > std::size(key.registerCounts) ||
        !FillKeyField(key.readRegisters, ReadRegisters()))
        return kInvalidRequest;
    for (uint32_t i = 0; i < GetSourceCount(); ++i)
        key.registerCounts[i] = Source(i).count;
    key.opcode = GetOpcode();
    return kSuccess;
}

uint32_t CVorn4CommonJoinInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    if (JoinsFlags())
        return EmitFlags(context);
    CNativeEmitter emitter(context, *this);
    emitter.CopyRegisters(WrittenRegisters(), ReadRegisters());
    return emitter.GetResult();
}

// No instruction reads one flag and writes another, so the bits pass through registers. All are
// read before the first is written: the halves may stand in each other's place.
uint32_t CVorn4CommonJoinInstruction::EmitFlags(CVorn4CodeGeneratorContext& context) const {
    if (GetSimdWidth() != 16)
        return kInvalidRequest;
    CNativeEmitter emitter(context, *this);
    const SNativeOperand bits[kHalves] = {
        emitter.GetDestination(0), ArchitectureRegister(EURegister::kAccumulator, EUType::F)};
    const auto flags = RegistersOf(WrittenSlots()[0]);
    const auto forEachHalf = [&](auto move) {
        for (uint32_t i = 0; i < flags.size(); ++i) {
            if (flags[i] != FixedSourceRegister(i))
                move(i, CNativeEmitter::SExecution{.channels = 16, .isSecondPart = i != 0});
        }
    };
    forEachHalf([&](uint32_t i, const CNativeEmitter::SExecution& execution) {
        emitter.ReadFlag(execution, bits[i], FixedSourceRegister(i));
    });
    forEachHalf([&](uint32_t i, const CNativeEmitter::SExecution& execution) {
        emitter.WriteFlag(execution, flags[i], bits[i], Immediate(0, bits[i].type));
    });
    return emitter.GetResult();
}

} // namespace Dovr3D
