#include "simulator/eu/decoder.h"

#include <algorithm>
#include <bit>

#include "simulator/eu/refusal.h"

namespace eu {
namespace {

// How an instruction walks through the registers of a source. Strides and width count elements.
struct SRegion {
    uint32_t vertical;
    uint32_t width;
    uint32_t horizontal;
};

// The vertical stride that gives each row an address of its own.
constexpr uint32_t kPerRowAddresses = 15;
constexpr uint32_t kLargestVerticalStride = 9;
constexpr uint32_t kLargestWidth = 4;
constexpr uint32_t kHalfRegister = kRegisterSize / 2;
constexpr uint32_t kComponents = 4;
constexpr uint32_t kAddressWords = 8;
// A message register whose number has this bit takes its upper eight channels four registers on.
constexpr uint32_t kSplitHalves = 0x80;
constexpr uint32_t kSplitDistance = 4;

// A call leaves two doublewords for its return: where to go on, and which channels called.
constexpr uint32_t kReturnLanes = 2;
// A branch by a register reads two targets, the near and the far one.
constexpr uint32_t kTargetLanes = 2;

constexpr uint32_t DecodeStride(uint32_t code) {
    return code ? 1u << (code - 1) : 0;
}

class CDecoder {
public:
    CDecoder(SInstruction& in, uint32_t generation) : in_(in), generation_(generation) {}

    void Decode();

private:
    void DecodeChannels();
    void DecodeFlags();
    void DecodeCompute();
    void SpreadPackedIntegers();
    void DecodeThreeSources();
    void DecodeBranch();
    void DecodeSend();

    void FindPairs();
    void DecodeDestination();
    void ApplyWriteMask(uint32_t mask);
    void PlaceDestination(uint32_t number, uint32_t subRegister, uint32_t stride);
    void DecodeSource(uint32_t source);
    void DecodeImmediate(SOperand& operand, uint32_t type);
    void DecodePlane();
    void LayOutAlign1(SOperand& operand, uint32_t source);
    void LayOutAlign16(SOperand& operand, uint32_t source);
    void LayOutComponents(SOperand& operand, uint32_t subRegister, uint32_t rowStride,
        const std::array<uint32_t, kComponents>& swizzle);
    void Place(SOperand& operand, uint32_t number);
    void CheckArchitectureRegister(uint32_t number) const;
    void CheckTypes();
    void CheckMath() const;

    uint32_t Get(SField field) const { return in_.words[field]; }
    int32_t GetDistance(SField field) const { return int16_t(Get(field)); }
    uint32_t GetUnit(const SOperand& operand) const {
        return isPaired_ ? sizeof(uint32_t) : GetSize(operand.type);
    }

    SInstruction& in_;
    const uint32_t generation_;
    bool hasPackedIntegers_ = false;
    // Whether lane n owns units 2n and 2n + 1 of 32 bits. That is how generation 7 counts the
    // channels and regions of an instruction with doubles. On 7.5 a double is one channel and one
    // element, but swizzles and write masks still have 32-bit components; that is how our kernels
    // use them.
    bool isPaired_ = false;
    uint32_t unitsPerLane_ = 1;
};

void CDecoder::Decode() {
    const uint32_t number = Get(field::kOpcode);
    in_.opcode = FindOpcode(number);
    if (!in_.opcode) {
        Refuse("unknown opcode ", number);
    }
    if (generation_ < in_.opcode->firstGeneration || generation_ > in_.opcode->lastGeneration) {
        Refuse("\"", in_.opcode->name, "\" does not exist on this generation");
    }
    in_.isAlign16 = Get(field::kIsAlign16);
    in_.ignoresMask = Get(field::kIgnoresMask);
    in_.saturates = Get(field::kSaturate);
    in_.writesAccumulator = Get(field::kWritesAccumulator);
    in_.function = uint8_t(Get(field::kCondition));

    switch (in_.opcode->shape) {
    case EShape::Nothing:
        break;
    case EShape::Compute:
        FindPairs();
        DecodeChannels();
        DecodeFlags();
        DecodeCompute();
        break;
    case EShape::ThreeSources:
        FindPairs();
        DecodeChannels();
        DecodeFlags();
        DecodeThreeSources();
        break;
    case EShape::Branch:
        DecodeChannels();
        DecodeFlags();
        DecodeBranch();
        break;
    case EShape::Wait:
        DecodeChannels();
        DecodeDestination();
        if (in_.destination.file != EFile::Architecture ||
            Get(field::kDestinationRegister) != kNotification.number) {
            Refuse("waits for something other than the notification register");
        }
        break;
    case EShape::Send:
        DecodeChannels();
        DecodeFlags();
        DecodeSend();
        break;
    }
}

void CDecoder::FindPairs() {
    if (generation_ == kGeneration6) {
        return;
    }
    bool hasDoubles = false;
    if (in_.opcode->shape == EShape::ThreeSources) {
        constexpr uint32_t kDouble = 3;
        hasDoubles = Get(field::kThreeSourceType) == kDouble;
    } else {
        const auto isDouble = [&](SField file, SField type) {
            return Get(file) != uint32_t(EFile::Immediate) && Get(type) == uint32_t(EType::DF);
        };
        hasDoubles = isDouble(field::kDestinationFile, field::kDestinationType);
        for (uint32_t source = 0; source < in_.opcode->sourceCount; ++source) {
            hasDoubles |= isDouble(field::SourceFile(source), field::SourceType(source));
        }
    }
    isPaired_ = hasDoubles && (generation_ == kGeneration7 || in_.isAlign16);
    unitsPerLane_ = isPaired_ ? 2 : 1;
}

void CDecoder::DecodeChannels() {
    const uint32_t size = Get(field::kExecutionSize);
    if (size > 5) {
        Refuse("execution size code ", size);
    }
    in_.laneCount = 1u << size;
    const uint32_t quarter = Get(field::kQuarter);
    if (in_.laneCount >= 16 && quarter % (in_.laneCount / 8)) {
        Refuse(in_.laneCount, " channels cannot begin at quarter ", quarter + 1);
    }
    if (isPaired_ && generation_ == kGeneration7) {
        if (in_.laneCount < unitsPerLane_) {
            Refuse("a double takes two channels of the execution size");
        }
        in_.laneCount /= unitsPerLane_;
    }
    if (in_.laneCount > kMaxLanes && in_.opcode->shape != EShape::Branch) {
        Refuse(in_.laneCount, " channels in one instruction");
    }
    in_.firstChannel = 8 * quarter;
    if (generation_ != kGeneration6 && Get(field::kNibble)) {
        if (in_.laneCount > 4) {
            Refuse("nibble control with ", in_.laneCount, " channels");
        }
        in_.firstChannel += 4;
    }
    in_.writableLanes = in_.GetLanes();
}

void CDecoder::DecodeFlags() {
    constexpr uint32_t kLastInAlign1 = 11;
    constexpr uint32_t kLastInAlign16 = 7;
    in_.predicate = uint8_t(Get(field::kPredicate));
    in_.invertsPredicate = Get(field::kPredicateInverse);
    if (in_.predicate > (in_.isAlign16 ? kLastInAlign16 : kLastInAlign1)) {
        Refuse("predicate control ", uint32_t{in_.predicate});
    }
    const bool isThree = in_.opcode->shape == EShape::ThreeSources;
    in_.flagSubRegister =
        uint8_t(Get(isThree ? field::kThreeFlagSubRegister : field::kFlagSubRegister));
    if (generation_ != kGeneration6) {
        in_.flagRegister = uint8_t(Get(isThree ? field::kThreeFlagRegister : field::kFlagRegister));
    }

    const EShape shape = in_.opcode->shape;
    const bool hasCondition =
        shape != EShape::Send && in_.opcode->code != EOpcode::Math && in_.function != 0;
    if (hasCondition && in_.function > uint32_t(ECondition::LessOrEqual) &&
        in_.GetCondition() != ECondition::Overflow && in_.GetCondition() != ECondition::Unordered) {
        Refuse("condition ", uint32_t{in_.function});
    }
    // A flag's sub-register has the bits of sixteen channels; from generation 7 on those are the
    // first sixteen.
    if (generation_ != kGeneration6 && in_.flagSubRegister &&
        in_.firstChannel + in_.laneCount > 16 && (in_.predicate || hasCondition)) {
        Refuse("f", uint32_t{in_.flagRegister}, ".1 has no bits for channels beyond the 16th");
    }
}

void CDecoder::DecodeCompute() {
    for (uint32_t source = 0; source < in_.opcode->sourceCount; ++source) {
        DecodeSource(source);
    }
    DecodeDestination();
    if (hasPackedIntegers_) {
        SpreadPackedIntegers();
    }
    if (in_.opcode->code == EOpcode::F16To32) {
        // The source is a half-float: whatever its type says, the low 16 bits of each element are
        // the number.
        in_.sources[0].type = EType::Half;
    }
    if (in_.opcode->code == EOpcode::Line || in_.opcode->code == EOpcode::Plane) {
        DecodePlane();
    }
    CheckTypes();
    if (in_.opcode->code == EOpcode::Math) {
        CheckMath();
    }
}

// Packed integers lie side by side like words, and each channel reads the one where its result
// goes: a result of 32 bits takes every other one, and begins again behind the last.
void CDecoder::SpreadPackedIntegers() {
    const uint32_t size = GetSize(in_.destination.type);
    if (size != sizeof(uint16_t) && size != sizeof(uint32_t)) {
        Refuse("a packed vector of integers for a destination of ", size, " bytes");
    }
    constexpr uint32_t kElements = 8;
    const uint32_t step = size / sizeof(uint16_t);
    SOperand& packed = in_.sources[in_.opcode->sourceCount - 1];
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        packed.offset[lane] = uint16_t(lane * step % kElements * sizeof(uint32_t));
    }
}

void CDecoder::CheckTypes() {
    uint32_t computesOn = 0;
    for (uint32_t source = 0; source < in_.opcode->sourceCount; ++source) {
        const SOperand& operand = in_.sources[source];
        if (operand.isNull) {
            continue;
        }
        computesOn |= operand.type == EType::DF ? kDoubles
                      : IsReal(operand.type)    ? kFloats
                                                : kIntegers;
    }
    if (!std::has_single_bit(computesOn)) {
        Refuse(computesOn ? "mixes sources that need different arithmetic" : "has no source");
    }
    in_.computesOn = EComputesOn(computesOn);
    if (!(in_.opcode->computesOn & computesOn)) {
        Refuse("\"", in_.opcode->name, "\" does not compute on this type");
    }
    if (in_.opcode->code == EOpcode::Mach &&
        (GetSize(in_.sources[0].type) != 4 || GetSize(in_.sources[1].type) != 4)) {
        Refuse("\"mach\" multiplies doublewords only");
    }
}

void CDecoder::CheckMath() const {
    constexpr uint32_t kFirstDivision = 11, kLastDivision = 13;
    const bool divides = in_.function >= kFirstDivision && in_.function <= kLastDivision;
    if (in_.function == 0 || in_.function > kLastDivision) {
        Refuse("mathematical function ", uint32_t{in_.function});
    }
    if (divides != (in_.computesOn == kIntegers)) {
        Refuse("mathematical function ", uint32_t{in_.function}, " on this type");
    }
    if (in_.laneCount > 8 && (divides || generation_ == kGeneration6)) {
        Refuse("\"math\" on more than 8 channels");
    }
    if (in_.isAlign16 && generation_ == kGeneration6) {
        Refuse("\"math\" in Align16 mode");
    }
}

// The operands of a linear function: its factors and constant stand in source 0, read by every
// lane.
void CDecoder::DecodePlane() {
    constexpr uint32_t kFactors = 4;
    SOperand& factors = in_.sources[0];
    SOperand& first = in_.sources[1];
    const bool isPlane = in_.opcode->code == EOpcode::Plane;
    if (factors.file != EFile::General || factors.isIndirect || first.isIndirect || in_.isAlign16 ||
        in_.laneCount < (isPlane ? 8 : kFactors)) {
        Refuse("\"", in_.opcode->name, "\" in this form");
    }
    const uint32_t origin = factors.offset[0];
    if (origin % kHalfRegister) {
        Refuse("\"", in_.opcode->name, "\" reads its factors from the middle of a half register");
    }
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        factors.offset[lane] = uint16_t(origin + lane % kFactors * sizeof(float));
    }
    if (!isPlane) {
        return;
    }
    // For each eight channels there is a register with the first variable and one with the second.
    if (first.file != EFile::General || first.offset[0] % kRegisterSize) {
        Refuse("\"plane\" reads its variables from an unaligned register");
    }
    const uint32_t variables = first.offset[0];
    if (generation_ == kGeneration6 && variables / kRegisterSize % 2) {
        Refuse("\"plane\" reads its variables from an odd register");
    }
    if (variables + in_.laneCount / 8 * 2 * kRegisterSize > kGeneralCount * kRegisterSize) {
        Refuse("reaches beyond the last general register");
    }
    in_.sources[2] = first;
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        first.offset[lane] =
            uint16_t(variables + lane / 8 * 2 * kRegisterSize + lane % 8 * sizeof(float));
        in_.sources[2].offset[lane] = uint16_t(first.offset[lane] + kRegisterSize);
    }
}

void CDecoder::DecodeSource(uint32_t source) {
    if (in_.laneCount > kMaxLanes) {
        Refuse("compares ", in_.laneCount, " channels");
    }
    SOperand& operand = in_.sources[source];
    operand.file = EFile(Get(field::SourceFile(source)));
    const uint32_t type = Get(field::SourceType(source));
    if (operand.file == EFile::Immediate) {
        DecodeImmediate(operand, type);
        return;
    }
    if (source == 1 && in_.sources[0].file == EFile::Immediate) {
        // A function of one variable names the null register, whose fields the immediate covers.
        if (in_.opcode->code == EOpcode::Math && operand.file == EFile::Architecture) {
            operand.isNull = true;
            return;
        }
        Refuse("source 1 stands where the immediate of source 0 is");
    }
    operand.type = EType(type);
    operand.isNegated = Get(field::SourceNegate(source));
    operand.isAbsolute = Get(field::SourceAbsolute(source));
    operand.isIndirect = Get(field::SourceIsIndirect(source));
    if (operand.type == EType::DF && generation_ == kGeneration6) {
        Refuse("doubles do not exist on this generation");
    }
    if (operand.file == EFile::Message) {
        Refuse("reads a message register");
    }
    if (source == 1 && operand.file == EFile::Architecture &&
        Get(field::SourceRegister(source)) != kNull.number) {
        Refuse("reads an architecture register as source 1");
    }
    if (in_.isAlign16) {
        LayOutAlign16(operand, source);
    } else {
        LayOutAlign1(operand, source);
    }
    if (!operand.isIndirect) {
        Place(operand, Get(field::SourceRegister(source)));
    }
}

void CDecoder::DecodeImmediate(SOperand& operand, uint32_t type) {
    constexpr uint32_t kPackedFloats = 5, kPackedIntegers = 6;
    const uint32_t value = Get(field::kImmediate);
    std::array<uint32_t, 8>& lanes = in_.immediate;
    uint32_t period = 1;
    switch (type) {
    case kPackedIntegers:
        hasPackedIntegers_ = true;
        operand.type = EType::D;
        period = 8;
        for (uint32_t i = 0; i < period; ++i) {
            constexpr uint32_t kSign = 8;
            lanes[i] = ((value >> 4 * i & 0xF) ^ kSign) - kSign;
        }
        break;
    case kPackedFloats:
        operand.type = EType::F;
        period = 4;
        for (uint32_t i = 0; i < period; ++i) {
            // A packed float has a sign, three bits of exponent that begin at 2 to the power -3,
            // and four of fraction.
            const uint32_t packed = value >> 8 * i & 0xFF;
            const uint32_t magnitude = packed & 0x7F;
            constexpr uint32_t kExponentBias = 127 - 3;
            lanes[i] =
                (packed & 0x80) << 24 | (magnitude ? (magnitude << 19) + (kExponentBias << 23) : 0);
        }
        break;
    case uint32_t(EType::UD):
    case uint32_t(EType::D):
    case uint32_t(EType::UW):
    case uint32_t(EType::W):
    case uint32_t(EType::F):
        operand.type = EType(type);
        lanes[0] = value;
        break;
    default:
        Refuse("immediate of type ", type);
    }
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        operand.offset[lane] = uint16_t(lane * unitsPerLane_ % period * sizeof(uint32_t));
    }
}

void CDecoder::LayOutAlign1(SOperand& operand, uint32_t source) {
    const uint32_t verticalCode = Get(field::SourceVerticalStride(source));
    const uint32_t widthCode = Get(field::SourceWidth(source));
    const bool hasRowAddresses = operand.isIndirect && verticalCode == kPerRowAddresses;
    if ((verticalCode > kLargestVerticalStride && !hasRowAddresses) || widthCode > kLargestWidth) {
        Refuse("source ", source, " has no such region");
    }
    const SRegion region = {hasRowAddresses ? 0 : DecodeStride(verticalCode), 1u << widthCode,
        DecodeStride(Get(field::SourceHorizontalStride(source)))};
    const uint32_t size = GetSize(operand.type);
    const uint32_t unit = GetUnit(operand);
    if (size > unit && region.horizontal != 1) {
        Refuse("source ", source, " tears its doubles apart");
    }
    const uint32_t begin = operand.isIndirect ? Get(field::SourceAddressOffset(source))
                                              : Get(field::SourceSubRegister(source));
    if (begin % size) {
        Refuse("source ", source, " begins within an element");
    }

    uint32_t rowRegister = 0;
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        const uint32_t element = lane * unitsPerLane_;
        const uint32_t row = element / region.width;
        const uint32_t column = element % region.width;
        const uint32_t offset = begin + (row * region.vertical + column * region.horizontal) * unit;
        operand.offset[lane] = uint16_t(offset);
        if (operand.isIndirect) {
            const uint32_t word = Get(field::SourceAddress(source)) + (hasRowAddresses ? row : 0);
            if (word >= kAddressWords) {
                Refuse("source ", source, " needs address register a0.", word);
            }
            operand.address[lane] = uint8_t(word);
            continue;
        }
        // Within a row of a source no element may lie in another register than the first; only the
        // step to the next row may lead there.
        if (column == 0) {
            rowRegister = offset / kRegisterSize;
        }
        if (offset / kRegisterSize != rowRegister ||
            (offset + size - 1) / kRegisterSize != rowRegister) {
            Refuse("a row of source ", source, " crosses into the next register");
        }
        if (rowRegister > 1) {
            Refuse("source ", source, " reaches into a third register");
        }
    }
}

void CDecoder::LayOutAlign16(SOperand& operand, uint32_t source) {
    if (operand.isIndirect) {
        Refuse("indirect source in Align16 mode");
    }
    std::array<uint32_t, kComponents> swizzle{};
    for (uint32_t component = 0; component < kComponents; ++component) {
        swizzle[component] = Get(field::SourceSwizzle(source, component));
    }
    const uint32_t code = Get(field::SourceVerticalStride(source));
    if (code > kLargestVerticalStride) {
        Refuse("source ", source, " has no such region");
    }
    LayOutComponents(operand, Get(field::SourceHalf(source)) * kHalfRegister,
        DecodeStride(code) * GetUnit(operand), swizzle);
}

void CDecoder::LayOutComponents(SOperand& operand, uint32_t subRegister, uint32_t rowStride,
    const std::array<uint32_t, kComponents>& swizzle) {
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        const uint32_t unit = lane * unitsPerLane_;
        const uint32_t selected = swizzle[unit % kComponents];
        if (operand.type == EType::DF &&
            (selected % 2 || swizzle[unit % kComponents + 1] != selected + 1)) {
            Refuse("a swizzle tears a double apart");
        }
        const uint32_t offset =
            subRegister + unit / kComponents * rowStride + selected * GetUnit(operand);
        if (offset / kRegisterSize > 1) {
            Refuse("a source reaches into a third register");
        }
        operand.offset[lane] = uint16_t(offset);
    }
}

// Turns offsets within the operand's own registers into offsets among the bytes of all registers.
void CDecoder::Place(SOperand& operand, uint32_t number) {
    if (operand.file == EFile::Architecture) {
        CheckArchitectureRegister(number);
        operand.isNull = number == kNull.number;
    }
    operand.isAccumulator = operand.file == EFile::Architecture &&
                            (number == kAccumulator0.number || number == kAccumulator1.number);
    const uint32_t origin = CRegisterFile::GetOffset({operand.file, uint8_t(number)});
    const uint32_t lastRegister = operand.file == EFile::General   ? kGeneralCount - 1
                                  : operand.file == EFile::Message ? kMessageCount - 1
                                  : operand.isAccumulator          ? kAccumulator1.number
                                  : operand.isNull                 ? kArchitectureCount - 1
                                                                   : number;
    for (uint32_t lane = 0; lane < in_.laneCount && lane < kMaxLanes; ++lane) {
        if (number + operand.offset[lane] / kRegisterSize > lastRegister) {
            Refuse("reaches beyond the last register");
        }
        operand.offset[lane] = uint16_t(operand.offset[lane] + origin);
    }
}

void CDecoder::CheckArchitectureRegister(uint32_t number) const {
    constexpr SRegister kKnown[] = {kNull, kAddress, kAccumulator0, kAccumulator1, kFlag0,
        kChannelEnable, kStackPointer, kState, kControl, kNotification, kInstructionPointer,
        kThreadDependency, kTimestamp};
    const bool isKnown = std::any_of(
        std::begin(kKnown), std::end(kKnown), [&](SRegister at) { return at.number == number; });
    if (!isKnown && !(number == kFlag1.number && generation_ != kGeneration6)) {
        Refuse("unknown architecture register ", number);
    }
}

void CDecoder::DecodeDestination() {
    SOperand& to = in_.destination;
    to.file = EFile(Get(field::kDestinationFile));
    to.type = EType(Get(field::kDestinationType));
    if (to.file == EFile::Immediate || (to.file == EFile::Message && generation_ != kGeneration6)) {
        Refuse("writes a register file that does not exist");
    }
    if (to.type == EType::DF && generation_ == kGeneration6) {
        Refuse("doubles do not exist on this generation");
    }
    to.isIndirect = Get(field::kDestinationIsIndirect);
    if (in_.isAlign16) {
        if (to.isIndirect) {
            Refuse("indirect destination in Align16 mode");
        }
        ApplyWriteMask(Get(field::kWriteMask));
        PlaceDestination(
            Get(field::kDestinationRegister), Get(field::kDestinationHalf) * kHalfRegister, 1);
        return;
    }

    const bool isNull =
        to.file == EFile::Architecture && Get(field::kDestinationRegister) == kNull.number;
    const uint32_t stride = DecodeStride(Get(field::kDestinationStride));
    if (stride == 0 && in_.laneCount > 1 && !isNull) {
        Refuse("writes all channels to one element");
    }
    if (to.isIndirect) {
        for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
            to.address[lane] = uint8_t(Get(field::kDestinationAddress));
            to.offset[lane] = uint16_t(Get(field::kDestinationAddressOffset) +
                                       lane * unitsPerLane_ * stride * GetUnit(to));
        }
        return;
    }
    PlaceDestination(Get(field::kDestinationRegister), Get(field::kDestinationSubRegister), stride);
}

// The write mask has a bit for each component of 32 bits. A double is written when either of its
// two components is.
void CDecoder::ApplyWriteMask(uint32_t mask) {
    const uint32_t units = (1u << unitsPerLane_) - 1;
    in_.writableLanes = 0;
    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        const bool isWritten = mask >> lane * unitsPerLane_ % kComponents & units;
        in_.writableLanes |= uint32_t{isWritten} << lane;
    }
}

void CDecoder::PlaceDestination(uint32_t number, uint32_t subRegister, uint32_t stride) {
    SOperand& to = in_.destination;
    const uint32_t size = GetSize(to.type);
    if (subRegister % size) {
        Refuse("the destination begins within an element");
    }
    const bool isSplit = to.file == EFile::Message && (number & kSplitHalves);
    number = isSplit ? number & ~kSplitHalves : number;
    const bool isAccumulator =
        to.file == EFile::Architecture && (number & 0xF0) == kAccumulator0.number;
    const bool hasOneRegister =
        to.file == EFile::Architecture && number != kNull.number && !isAccumulator;

    for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
        const uint32_t offset = subRegister + lane * unitsPerLane_ * stride * GetUnit(to);
        to.offset[lane] = uint16_t(offset);
        in_.accumulator[lane] = uint16_t(
            CRegisterFile::GetOffset(kAccumulator0) +
            (offset + (isAccumulator ? number % 16 : 0) * kRegisterSize) % (2 * kRegisterSize));
        if (hasOneRegister && offset + size > kRegisterSize) {
            // The register ends before this lane, so nothing takes its result.
            in_.writableLanes &= ~(1u << lane);
            to.offset[lane] = 0;
        }
    }
    // A destination of two registers has half of its channels in each, at the same place.
    const uint32_t last = in_.laneCount - 1;
    if (!hasOneRegister && (to.offset[last] + size - 1) / kRegisterSize > 0 &&
        to.offset[in_.laneCount / 2] != to.offset[0] + kRegisterSize) {
        Refuse("the destination crosses into the next register");
    }
    if (isSplit) {
        for (uint32_t lane = 0; lane < in_.laneCount; ++lane) {
            to.offset[lane] = uint16_t(to.offset[lane] + to.offset[lane] / kRegisterSize *
                                                             (kSplitDistance - 1) * kRegisterSize);
        }
    }
    Place(to, number);
}

void CDecoder::DecodeThreeSources() {
    if (!in_.isAlign16) {
        Refuse("three sources need Align16 mode");
    }
    // On generation 6 instructions with three sources compute on floats alone.
    constexpr EType kTypes[] = {EType::F, EType::D, EType::UD, EType::DF};
    const bool isOld = generation_ == kGeneration6;
    const EType type = isOld ? EType::F : kTypes[Get(field::kThreeSourceType)];
    for (uint32_t source = 0; source < in_.opcode->sourceCount; ++source) {
        SOperand& operand = in_.sources[source];
        operand.file = EFile::General;
        operand.type = type;
        operand.isAbsolute = Get(field::ThreeAbsolute(source));
        operand.isNegated = Get(field::ThreeNegate(source));
        const uint32_t subRegister = Get(field::ThreeSubRegister(source)) * sizeof(uint32_t);
        if (Get(field::ThreeReplicate(source))) {
            if (subRegister % GetSize(type)) {
                Refuse("source ", source, " begins within an element");
            }
            operand.offset.fill(uint16_t(subRegister));
        } else {
            std::array<uint32_t, kComponents> swizzle{};
            for (uint32_t component = 0; component < kComponents; ++component) {
                swizzle[component] = Get(field::ThreeSwizzle(source, component));
            }
            if (subRegister % kHalfRegister) {
                Refuse("source ", source, " begins within a vector");
            }
            LayOutComponents(operand, subRegister, kHalfRegister, swizzle);
        }
        Place(operand, Get(field::ThreeRegister(source)));
    }
    CheckTypes();

    SOperand& to = in_.destination;
    to.file = isOld && Get(field::kThreeToMessage) ? EFile::Message : EFile::General;
    to.type = isOld ? EType::F : kTypes[Get(field::kThreeDestinationType)];
    ApplyWriteMask(Get(field::kThreeWriteMask));
    PlaceDestination(Get(field::kThreeDestinationRegister),
        Get(field::kThreeDestinationSubRegister) * sizeof(uint32_t), 1);
}

void CDecoder::DecodeBranch() {
    const bool hasJumpCount = generation_ == kGeneration6;
    switch (in_.opcode->code) {
    case EOpcode::If:
    case EOpcode::While:
    case EOpcode::Case:
    case EOpcode::Else:
    case EOpcode::Endif:
        if (hasJumpCount) {
            in_.nearTarget = GetDistance(field::kJumpCount);
            if (in_.GetCondition() != ECondition::None) {
                // A branch with a condition compares its sources by itself.
                DecodeSource(0);
                DecodeSource(1);
                CheckTypes();
            }
            break;
        }
        if (in_.GetCondition() != ECondition::None) {
            Refuse("a branch cannot compare on this generation");
        }
        in_.nearTarget = GetDistance(field::kNearTarget);
        if (in_.opcode->code == EOpcode::If) {
            in_.farTarget = GetDistance(field::kFarTarget);
        }
        break;
    case EOpcode::Fork:
        in_.nearTarget = GetDistance(field::kJumpCount);
        in_.sources[0].file = EFile(Get(field::SourceFile(0)));
        in_.sources[0].offset.fill(uint16_t(Get(field::SourceSubRegister(0))));
        Place(in_.sources[0], Get(field::SourceRegister(0)));
        break;
    case EOpcode::Break:
    case EOpcode::Cont:
    case EOpcode::Halt:
        in_.nearTarget = GetDistance(field::kNearTarget);
        in_.farTarget = GetDistance(field::kFarTarget);
        break;
    case EOpcode::Brd:
    case EOpcode::Brc:
        if (EFile(Get(field::SourceFile(0))) != EFile::Immediate) {
            in_.laneCount = kTargetLanes;
            DecodeSource(0);
            break;
        }
        in_.sources[0].file = EFile::Immediate;
        in_.nearTarget = GetDistance(field::kNearTarget);
        in_.farTarget =
            in_.opcode->code == EOpcode::Brc ? GetDistance(field::kFarTarget) : in_.nearTarget;
        break;
    case EOpcode::Jmpi: {
        if (EFile(Get(field::SourceFile(1))) != EFile::Immediate) {
            Refuse("\"jmpi\" by a register");
        }
        constexpr int32_t kNativeUnits = 2, kCompactUnits = 1;
        in_.nearTarget = GetDistance(field::kNearTarget) +
                         (Get(field::kIsCompact) ? kCompactUnits : kNativeUnits);
        break;
    }
    case EOpcode::Call:
        in_.nearTarget = GetDistance(field::kNearTarget);
        in_.laneCount = kReturnLanes;
        DecodeDestination();
        break;
    default: // "ret"
        in_.laneCount = kReturnLanes;
        DecodeSource(0);
        break;
    }
}

void CDecoder::DecodeSend() {
    const bool isOld = generation_ == kGeneration6;
    const auto isAligned = [&](SField subRegister, SField half) {
        return in_.isAlign16 ? Get(half) == 0 : Get(subRegister) == 0;
    };
    SOperand& payload = in_.sources[0];
    payload.file = EFile(Get(field::SourceFile(0)));
    if (payload.file != (isOld ? EFile::Message : EFile::General)) {
        Refuse("a message must come from ", isOld ? "message" : "general", " registers");
    }
    if (Get(field::SourceIsIndirect(0)) ||
        !isAligned(field::SourceSubRegister(0), field::SourceHalf(0))) {
        Refuse("the message does not begin with a whole register");
    }
    Place(payload, Get(field::SourceRegister(0)));

    SOperand& response = in_.destination;
    response.file = EFile(Get(field::kDestinationFile));
    if (response.file == EFile::Architecture) {
        response.isNull = Get(field::kDestinationRegister) == kNull.number;
    }
    if (response.file != EFile::General && !response.isNull) {
        Refuse("a response must go to general registers");
    }
    if (Get(field::kDestinationIsIndirect) ||
        !isAligned(field::kDestinationSubRegister, field::kDestinationHalf)) {
        Refuse("the response does not begin with a whole register");
    }
    Place(response, Get(field::kDestinationRegister));

    SOperand& descriptor = in_.sources[1];
    descriptor.file = EFile(Get(field::SourceFile(1)));
    if (descriptor.file == EFile::Immediate) {
        in_.immediate[0] = Get(field::kImmediate);
    } else if (descriptor.file != EFile::Architecture ||
               Get(field::SourceRegister(1)) != kAddress.number ||
               !isAligned(field::SourceSubRegister(1), field::SourceHalf(1))) {
        Refuse("the descriptor must be an immediate or a0.0");
    }
}

} // namespace

void Decode(SInstruction& in, uint32_t generation) {
    CDecoder(in, generation).Decode();
}

} // namespace eu
