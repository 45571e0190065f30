// What the base answers about an instruction when its class has nothing better to say.

#include <algorithm>

#include "dovr3d/compiler/backend/eu/instruction_encoder.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/typed_value.h"
#include "dovr3d/compiler/lir/value_numbering_key.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"

namespace Dovr3D {

bool CVorn4LIRInstruction::IsPlainComputation() const {
    return !(IsPredicated() || IsLabel() || IsCopy() || HasSideEffects() || IsFlowControl() ||
             IsPhi() || IsCall() || IsInit() || fixedDestinationCount_ || IsInstrumentation());
}

// Tells whether a copy, split or join would write its values into the registers where they already
// are. `classes` lets two registers count as the same when they have been merged into one class.
bool CVorn4LIRInstruction::IsSelfCopy(std::span<CRegisterClass> classes) const {
    if (!IsCopy() && !IsSplit() && !IsJoin())
        return false;
    const auto isSame = [&](uint32_t read, uint32_t written) {
        if (read == written)
            return true;
        // Registers beyond the classes are compared only by number, which happened above.
        return read < classes.size() && written < classes.size() &&
               classes[read].Find() == classes[written].Find();
    };
    const auto read = ReadRegisters();
    const auto written = WrittenRegisters();
    // A join with a fixed destination compares only its first two registers, and by number, not by
    // class.
    if (IsJoin() && fixedDestinationCount_) {
        return read.size() >= 2 && written.size() >= 2 && read[0] == written[0] &&
               read[1] == written[1];
    }
    // Written registers without a read partner are not looked at.
    return read.size() <= written.size() &&
           std::equal(read.begin(), read.end(), written.begin(), isSame);
}

// Tells whether the readers of the copy could just as well read its source: all channels are
// copied and each register goes over unchanged. A swizzle, a scalar form or a subregister would
// give the readers another value.
bool CVorn4LIRInstruction::IsForwardableCopy() const {
    const auto isWhole = [](const SReadSlot& slot) {
        return !slot.isScalar && !slot.isReplicatedVector && !slot.subRegister &&
               slot.swizzle == kIdentitySwizzle;
    };
    return IsCopy() && !IsNoMask() && !HasPartialWrite() &&
           readRegisterCount_ == writtenRegisterCount_ && std::ranges::all_of(ReadSlots(), isWhole);
}

// Reports success without doing anything. MoveRegisterToFirstSource relies on that answer, so a
// class whose sources can be exchanged has to do it in its own version.
uint32_t CVorn4LIRInstruction::SwapSources(uint32_t, uint32_t) {
    return kSuccess;
}

// Answers true when `reg` begins the first source and no other, exchanging two sources if that
// helps. It gives up when a source is bound to the accumulator.
bool CVorn4LIRInstruction::MoveRegisterToFirstSource(uint32_t reg) {
    const auto beginsWith = [&](uint32_t source) {
        return Source(source).count && SourceRegisters(source)[0] == reg;
    };
    const bool* isLocked = passState.sourceIsAccumulator;
    if (sourceCount_ == 1)
        return !isLocked[0] && beginsWith(0);
    if (sourceCount_ != 2 || isLocked[0] || isLocked[1])
        return false;
    // When both sources begin with the register, no exchange can free the second one of it.
    if (beginsWith(0))
        return !beginsWith(1);
    return IsCommutative() && beginsWith(1) && Succeeded(SwapSources(0, 1));
}

// Tells whether a destination must not share a register with a source. Any one of three
// independent reasons is enough.
bool CVorn4LIRInstruction::HasSourceDestinationConflict() const {
    for (uint32_t i = 0; i < destinationCount_ && immediateCount_ > 1; ++i) {
        if (IsFixedRegisterWrittenSlot(i))
            return true;
    }
    const auto destinations = WrittenSlots().subspan(fixedDestinationCount_);
    const auto anyDestination = [&](auto test) {
        return std::any_of(destinations.begin(), destinations.end(), test);
    };
    // A scalar source is needed for all registers of the destination, so writing the first of them
    // must not destroy it.
    if (anyDestination([](const SWrittenSlot& slot) { return slot.count > 1; })) {
        for (uint32_t i = 0; i < sourceCount_; ++i) {
            if (Source(i).isScalar)
                return true;
        }
    }
    // An old value conflicts when some destination writes a channel that the old value must still
    // supply. If one destination needs 0b1100 kept and another writes 0b0100, they overlap. Under
    // a predicate all channels are needed, so any written channel counts.
    const auto overlaps = [&](const SReadSlot& added) {
        return added.count && anyDestination([&](const SWrittenSlot& slot) {
            return slot.count && (slot.GetEffectiveMask() & added.neededMask);
        });
    };
    const auto slots = ReadSlots();
    // AddPartialWriteSources puts the old values of fixed destinations last among the fixed
    // sources and the others last of all.
    const auto addedFixed =
        slots.subspan(fixedSourceCount_ - addedFixedSourceCount_, addedFixedSourceCount_);
    const auto added = slots.last(addedSourceCount_);
    return std::any_of(addedFixed.begin(), addedFixed.end(), overlaps) ||
           std::any_of(added.begin(), added.end(), overlaps);
}

// Looks only at the channel masks of ordinary destinations. A predicate does not count here,
// although AddPartialWriteSources treats it as a partial write.
bool CVorn4LIRInstruction::HasPartialWrite() const {
    for (uint32_t i = 0; i < destinationCount_; ++i) {
        if (!IsFixedRegisterWrittenSlot(i) && Destination(i).GetEffectiveMask() != kAllChannels)
            return true;
    }
    return false;
}

bool CVorn4LIRInstruction::ReadsUnwrittenChannel() const {
    // Collects the channels that at least one destination leaves out. Empty destinations say
    // nothing.
    uint32_t unwritten = 0;
    for (uint32_t i = 0; i < destinationCount_; ++i) {
        if (Destination(i).count)
            unwritten |= Destination(i).GetEffectiveMask() ^ kAllChannels;
    }
    for (uint32_t i = 0; i < sourceCount_; ++i) {
        for (uint32_t component = 0; component < 4; ++component) {
            // A written mask of 0b0111 out of four channels leaves 0b1000, so a swizzle that
            // selects component 3 answers true.
            if (unwritten >> GetSelector(Source(i).swizzle, component) & 1)
                return true;
        }
    }
    return false;
}

bool CVorn4LIRInstruction::HasExtraWrittenSlots() const {
    // Several ordinary destinations alone do not count. What counts is a fixed one together with
    // any other slot.
    return fixedDestinationCount_ > 1 || (fixedDestinationCount_ == 1 && destinationCount_);
}

// Tells whether two equal instructions of this kind may be replaced by one. It rules out those
// that do more than compute a value, or whose result depends on their place. A single fixed
// destination is allowed if it is the only written slot.
bool CVorn4LIRInstruction::IsValueNumberingCandidate() const {
    return !(passState.writesPayload || HasPartialWrite() || HasExtraWrittenSlots() || IsPhi() ||
             IsCopy() || IsJoin() || IsFlowControl() || IsFunction() || IsInit() || IsLabel() ||
             IsOrderingBarrier() || IsInstrumentation() || HasSideEffects() ||
             IsDualOrImmediateBlockConstantLoad() || IsInputLookupTable() || IsDataContainer() ||
             IsScratchRead() || IsPointerMacro());
}

bool CVorn4LIRInstruction::IsFullValueNumberingCandidate() const {
    // Stricter than the plain test in one point: here not even a single fixed destination is
    // allowed.
    return !HasPartialWrite() && !fixedDestinationCount_ && IsValueNumberingCandidate();
}

uint32_t CVorn4LIRInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const {
    // These fields describe only the shape of the instruction. Registers, swizzles and immediates
    // are not among them, so equal headers do not yet mean equal instructions.
    key.simdWidth = simdWidth_;
    key.readSlotCount = GetReadSlotCount();
    key.readRegisterCount = readRegisterCount_;
    key.writtenRegisterCount = writtenRegisterCount_;
    key.addedSourceCount = addedSourceCount_;
    key.addedFixedSourceCount = addedFixedSourceCount_;
    key.flags = flags_;
    key.quarter = quarter_;
    return kSuccess;
}

bool CVorn4LIRInstruction::IsAddedDestinationSourceUnused(uint32_t source, uint32_t) const {
    // The added sources are the last ones. A needed mask of zero means that none of their channels
    // has to survive.
    return source < sourceCount_ && source >= sourceCount_ - addedSourceCount_ &&
           !Source(source).neededMask;
}

bool CVorn4LIRInstruction::IsAddedFixedSourceUnused(uint32_t source) const {
    // Fixed sources come first among the read slots, so their number can serve as the index
    // directly.
    return source < fixedSourceCount_ && source >= fixedSourceCount_ - addedFixedSourceCount_ &&
           !readSlots_[source].neededMask;
}

uint32_t CVorn4LIRInstruction::GetPayloadRegister() const {
    const uint32_t payload = GetPayloadDestination();
    // Without a payload among the destinations, the register comes from the state the passes keep.
    // An empty payload destination answers 0.
    if (payload == kNoDestination)
        return passState.payloadRegisters[0];
    return Destination(payload).count ? DestinationRegisters(payload)[0] : 0;
}

// Finds the source register that supplies a place in the payload, but only if it arrives there bit
// for bit. A swizzle, modifier or scalar form would make it a different value.
CVorn4LIRInstruction::SPayloadElement CVorn4LIRInstruction::LocateUnmodified(
    uint32_t position) const {
    const SPayloadElement element = LocateInPayload(position);
    if (!element.isFound)
        return {};
    const SReadSlot& slot = readSlots_[element.readSlot];
    const uint32_t source = element.readSlot - fixedSourceCount_;
    const bool changes = slot.isScalar || slot.isReplicatedVector ||
                         slot.swizzle != kIdentitySwizzle || IsSourceNegated(source) ||
                         IsSourceAbsolute(source);
    // The index can lie beyond the slot when the register has been dropped from the instruction.
    // There is no register to name then.
    return changes || element.index >= slot.count ? SPayloadElement{} : element;
}

CVorn4LIRInstruction::SPayloadElement CVorn4LIRInstruction::LocatePayloadElement(
    uint32_t destination, uint32_t position) const {
    if (!AssemblesPayload() || destination != GetPayloadDestination())
        return {};
    const SPayloadElement element = LocateUnmodified(position);
    // Saturation changes the value on the way, so the source register is not the payload element.
    return element.isSaturated ? SPayloadElement{} : element;
}

CVorn4LIRInstruction::SPayloadElement CVorn4LIRInstruction::LocateMessageElement(
    uint32_t position) const {
    return GetPayloadDestination() == kNoDestination ? LocateUnmodified(position)
                                                     : SPayloadElement{};
}

bool CVorn4LIRInstruction::IsInPlace(uint32_t position) const {
    const uint32_t payload = GetPayloadDestination();
    if (payload == kNoDestination) {
        // This asks LocateInPayload directly, because DropPreloadedRegisters has removed the
        // preloaded registers from their slots and LocateUnmodified would no longer find them. The
        // bit it left in `preloaded` gives the answer.
        const SPayloadElement element = LocateInPayload(position);
        return element.isFound && readSlots_[element.readSlot].preloaded >> element.index & 1;
    }
    const SPayloadElement element = LocatePayloadElement(payload, position);
    // Here the payload is a destination, so an element is in place when source and destination
    // have the same register.
    return element.isFound && RegistersOf(readSlots_[element.readSlot])[element.index] ==
                                  DestinationRegisters(payload)[position];
}

bool CVorn4LIRInstruction::NeedsPayloadCopy(uint32_t position, uint32_t count) const {
    // One register out of place is enough. An empty range needs no copy.
    for (uint32_t i = position; i < position + count; ++i) {
        if (!IsInPlace(i))
            return true;
    }
    return false;
}

// Chooses which part of a register a masked write covers. The parts of a kind are numbered in
// sequence, so the quarter can be added to the first of them.
uint32_t CVorn4LIRInstruction::GetMaskedPlacement(uint32_t destination) const {
    const uint32_t count = Destination(destination).count;
    if (!count || IsFixedRegisterWrittenSlot(destination))
        return kWholePlacement;
    switch (simdWidth_) {
    case 8:
        if (quarter_ > 3 || (IsDoublePrecision() && count != 2))
            return kWholePlacement;
        return (IsDoublePrecision() ? kDoublePrecisionPlacement : kQuarterPlacement) + quarter_;
    case 16:
        // A 16 wide instruction starts at quarter 0 or 2, which gives half 0 or 1. Other quarters,
        // or a count other than 2, fall back to the whole register.
        return count == 2 && (quarter_ == 0 || quarter_ == 2) ? kHalfPlacement + quarter_ / 2
                                                              : kWholePlacement;
    case 32:
        return kWholePlacement;
    default:
        return kQuarterPlacement;
    }
}

uint32_t CVorn4LIRInstruction::GetMessagePlacement(
    uint32_t destination, uint32_t headerLength) const {
    const bool hasHeader = destination == GetPayloadDestination() && HasMessageHeader();
    // `hasHeader` acts as 0 or 1 in the product. A destination that holds nothing beyond its
    // header, such as one register with a header of one, needs no part.
    if (Destination(destination).count <= headerLength * hasHeader)
        return kWholePlacement;
    uint32_t part = kWholePlacement;
    if (simdWidth_ == 8 && quarter_ <= 3)
        part = kQuarterPlacement + quarter_;
    else if (simdWidth_ == 16 && (quarter_ == 0 || quarter_ == 2))
        part = kHalfPlacement + quarter_ / 2;
    // Any header length other than 1 counts as two registers.
    const uint32_t header = headerLength == 1 ? kOneHeaderRegister : kTwoHeaderRegisters;
    return part + header * hasHeader;
}

// An instruction without a call target refuses the request. Classes with one answer it themselves.
uint32_t CVorn4LIRInstruction::SetCallTarget(const SCallTargets&) {
    return kInvalidRequest;
}

uint32_t CVorn4LIRInstruction::GetCallTarget(SCallTargets& targets) const {
    // The targets are cleared despite the refusal, so the caller does not go on with old ones.
    targets = {};
    return kInvalidRequest;
}

uint32_t CVorn4LIRInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable&, CVorn4RegImmedMap&) {
    // Null together with success means that there was nothing to simplify.
    replacement = nullptr;
    return kSuccess;
}

uint32_t CVorn4LIRInstruction::EmitCode(CVorn4CodeGeneratorContext&) {
    return kInvalidRequest;
}

void CVorn4LIRInstruction::ApplyQuarterControl(
    CVorn6EUInstructionEncoder& encoder, uint32_t part) const {
    // The field holds the size as a power of two: 3 stands for 8 channels.
    const uint32_t channels = 1u << encoder.GetNativeInstruction().Get(EUField::kExecutionSize);
    if (encoder.IsPlatform(kGeneration6)) {
        // Four channels of a wider instruction need their place set here: the encoder takes four
        // channels for a whole instruction, which has no second half.
        if (channels == 4 && simdWidth_ > 4)
            encoder.SetCompressionControl(part == 1);
        else
            encoder.SetSecondHalf(part == 1);
        return;
    }
    uint32_t quarter = quarter_;
    // Sixteen channels can only begin at quarter 0 or 2. The second part takes 2, and the first
    // rounds its own quarter down, so 3 becomes 2.
    if (channels == 16)
        quarter = part == 1 ? 2 : quarter_ & 2;
    else if (part == 1 && simdWidth_ == 16 && (channels == 4 || channels == 8))
        quarter = quarter_ == 0 ? 1 : quarter_ == 2 ? 3 : quarter_;
    encoder.SetCompressionControl(quarter);
}

void CVorn4LIRInstruction::UpdateNonMultipleSet(
    uint32_t, CRegisterSet& nonMultiples, bool& changed) const {
    // Nothing is known here about the results, so all of them count as non-multiples, whatever the
    // divisor. That is the cautious answer.
    for (uint32_t i = 0; i < destinationCount_; ++i)
        AddDestinationRegistersToSet(i, nonMultiples, changed);
}

bool CVorn4LIRInstruction::IsDestinationIn(uint32_t destination, const CRegisterSet& set) const {
    return std::ranges::any_of(
        DestinationRegisters(destination), [&](uint32_t reg) { return set.IsSet(reg); });
}

void CVorn4LIRInstruction::AddDestinationRegistersToSet(
    uint32_t destination, CRegisterSet& set, bool& changed) const {
    if (destination >= destinationCount_)
        return;
    for (uint32_t reg : DestinationRegisters(destination)) {
        // The test must come before the bit is set. `changed` is only raised, never cleared, so a
        // caller can gather it over many instructions and repeat until nothing changes.
        changed |= !set.IsSet(reg);
        set.SetBit(reg);
    }
}

bool CVorn4LIRInstruction::IsSourceKnownMultiple(
    uint32_t source, uint32_t divisor, const CRegisterSet& nonMultiples) const {
    // The divisor is tested first, because a remainder by zero is undefined.
    if (IsImmediate(source))
        return divisor && immediates_[source] % divisor == 0;
    if (source >= sourceCount_)
        return false;
    const auto registers = SourceRegisters(source);
    // A register counts as a multiple as long as it is not in the set. The answer is therefore
    // reliable only when the set is complete.
    return std::none_of(
        registers.begin(), registers.end(), [&](uint32_t reg) { return nonMultiples.IsSet(reg); });
}

// Hands what is known of the read registers on to the written ones, pair by pair in their order.
// It fits only instructions that pass their values on unchanged, and surplus registers on either
// side are left out.
uint32_t CVorn4LIRInstruction::PassOnImmediates(CVorn4RegImmedMap& known) const {
    const auto read = ReadRegisters();
    const auto written = WrittenRegisters();
    // Such a source spreads one element over the result, so its components do not match those of
    // the destination one to one.
    const bool isReplicated = sourceCount_ && (Source(0).isScalar || Source(0).isReplicatedVector);
    for (size_t i = 0; i < std::min(read.size(), written.size()); ++i) {
        uint32_t result = kSuccess;
        if (const auto value = known.Lookup(read[i]))
            result = known.Insert(written[i], *value);
        for (uint32_t component = 0; component < 4 && !isReplicated; ++component) {
            const auto value = known.LookupComponent(read[i], component);
            // After a failed insertion no further component is entered, and the loop hands the
            // error back.
            if (value && Succeeded(result))
                result = known.InsertComponent(written[i], component, *value);
        }
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

namespace {

std::optional<uint32_t> ApplyModifiers(uint32_t bits, EUType type, bool absolute, bool negate) {
    constexpr uint32_t kSign = 0x80000000;
    // For floats both modifiers touch only the sign bit, absolute before negate, so both together
    // give a negative number.
    if (type == EUType::F)
        return (absolute ? bits & ~kSign : bits) ^ (negate ? kSign : 0);
    // The calculation runs in 64 bits, so negating the smallest 32-bit number does not overflow.
    int64_t value = ReadInteger(bits, type);
    if (absolute && value < 0)
        value = -value;
    if (negate)
        value = -value;
    const auto result = static_cast<uint32_t>(value);
    // The result counts only if the type can hold it. Negating the signed 0x80000000 gives
    // 2147483648, which reads back as -2147483648, so there is no constant.
    return ReadInteger(result, type) == value ? std::optional(result) : std::nullopt;
}

// `lookUp` answers what is known of one register. A value spread over several is constant only when
// all of them agree.
template <class LookUp>
std::optional<uint32_t> FindConstant(
    std::span<const uint32_t> registers, EUType type, bool absolute, bool negate, LookUp lookUp) {
    // A source without registers has no constant. For the others the first register sets the value
    // that the rest must match, and an unknown register does not match.
    const std::optional<uint32_t> value = registers.empty() ? std::nullopt : lookUp(registers[0]);
    const bool isConstant =
        value && std::ranges::all_of(registers, [&](uint32_t reg) { return lookUp(reg) == value; });
    return isConstant ? ApplyModifiers(*value, type, absolute, negate) : std::nullopt;
}

} // namespace

// The caller supplies the modifiers. Those of the source itself are not consulted here.
std::optional<uint32_t> CVorn4LIRInstruction::GetSourceImmediateValue(uint32_t source, EUType type,
    bool absolute, bool negate, const CVorn4RegImmedMap& known) const {
    return FindConstant(SourceRegisters(source), type, absolute, negate,
        [&](uint32_t reg) { return known.Lookup(reg); });
}

std::optional<uint32_t> CVorn4LIRInstruction::GetConstant(
    uint32_t source, EUType type, const CVorn4RegImmedMap& known) const {
    // An immediate is handed out as stored. SetSourceImmediate clears the modifiers, so none has
    // to be applied.
    if (IsImmediate(source))
        return GetImmediate(source);
    return GetSourceImmediateValue(
        source, type, IsSourceAbsolute(source), IsSourceNegated(source), known);
}

std::optional<uint32_t> CVorn4LIRInstruction::GetSourceComponentImmediateValue(uint32_t source,
    uint32_t component, EUType type, bool absolute, bool negate,
    const CVorn4RegImmedMap& known) const {
    // `component` counts within the register. The source's swizzle is not applied, so a caller
    // must pass the component that is really read.
    return FindConstant(SourceRegisters(source), type, absolute, negate,
        [&](uint32_t reg) { return known.LookupComponent(reg, component); });
}

} // namespace Dovr3D
