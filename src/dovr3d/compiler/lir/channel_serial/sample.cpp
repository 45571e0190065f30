/*
 * Turns a sampling opcode and its options into an instruction with sources, an answer and, where
 * the message lies in general registers, a payload. Create finds the operation; SetUpOperands then
 * lists the parameters in source order and sizes the operands by the places the message gives
 * them. FindSource and GetMessagePlace translate between these two orders. Later passes shrink the
 * instruction: dead components have to leave channelMask_ while there is still a header, and
 * DropHeader comes after that. Simplify replaces sources by constants.
 */
#include "dovr3d/compiler/lir/channel_serial/sample.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_serial/sample_operations.h"
#include "dovr3d/compiler/lir/channel_serial/sample_vorn7.h"
#include "dovr3d/compiler/lir/messages/dead_components.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

using enum EAluOpcode;

// Leaves `out` null where the generation or the opcode is refused. The descriptor decides which of
// the two classes is created.
uint32_t CVorn6CSSampleInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EAluOpcode opcode, uint32_t simdWidth,
    const SSampleOptions& options, CVorn6CSSampleInstruction*& out) {
    out = nullptr;
    const uint32_t generation = descriptor.renderCoreGeneration;
    if (generation < kGeneration6 || generation > kGeneration7_5)
        return kOutOfMemory;
    const SSampleOperation* operation = FindSampleOperation(opcode, generation);
    if (!operation)
        return kInvalidRequest;
    return CreateInstructionFor<CVorn6CSSampleInstruction, CVorn7CSSampleInstruction>(
        descriptor, out, pool, *operation, simdWidth, options);
}

CVorn6CSSampleInstruction::CVorn6CSSampleInstruction(CMultiPoolAllocator& pool,
    const SSampleOperation& operation, uint32_t simdWidth, const SSampleOptions& options)
    : CSamplerInstruction(pool, EInstructionKind::ChannelSerialSample,
          static_cast<uint32_t>(operation.opcode), simdWidth),
      operation_(operation), options_(options) {}

// ---- Operands

namespace {

// The greatest length that a message's descriptor can tell.
constexpr uint32_t kLongestMessage = 15;

// Counts on consecutive enumerators: the coordinates must follow U in order, and the gradients
// must alternate between x and y.
constexpr ESampleParameter Next(ESampleParameter first, uint32_t distance) {
    return static_cast<ESampleParameter>(static_cast<uint32_t>(first) + distance);
}

// Lists the gradients of `count` coordinates: all along x, then all along y, or both directions of
// each.
void AddGradients(uint32_t count, bool areInPairs, ESampleParameter*& end) {
    for (uint32_t i = 0; i < 2 * count; ++i) {
        // With two coordinates, i = 0 to 3 gives 0, 2, 1, 3 when not in pairs: first both
        // gradients along x, then both along y. In pairs it gives 0, 1, 2, 3, both directions of
        // the first coordinate before those of the second.
        const uint32_t gradient = areInPairs ? i : 2 * (i % count) + i / count;
        *end++ = Next(ESampleParameter::UAlongX, gradient);
    }
}

} // namespace

// Fills sourceParameters_ in the order of the sources: coordinates, gradients, then the
// operation's own values. On failure the parameter count is not set.
bool CVorn6CSSampleInstruction::ListSourceParameters() {
    constexpr uint32_t kMostGradients = 3;
    const auto [fewest, most] = operation_.coordinates;
    // The layer of an array counts as a coordinate, so an array with just one coordinate would
    // have nothing but its layer, and is refused below. Operations without coordinates ignore the
    // number in the options.
    const uint32_t count = most ? options_.coordinateCount : 0;
    const uint32_t layers = options_.isArray;
    if (count < fewest || count > most || (count && count == layers))
        return false;

    ESampleParameter* end = sourceParameters_.data();
    for (uint32_t i = 0; i < count; ++i)
        *end++ = Next(ESampleParameter::U, i);
    if (operation_.hasGradients) {
        // The layer has no gradients: three coordinates, one of them a layer, leave 3 - 1 = 2
        // along each direction. Without coordinates, an array's 0 - 1 wraps around and is refused
        // here, too.
        if (count - layers > kMostGradients)
            return false;
        AddGradients(count - layers, count > kMostGradients, end);
    }
    for (const ESampleParameter value : operation_.values) {
        if (value != ESampleParameter::None)
            *end++ = value;
    }
    SetParameterCount(static_cast<uint32_t>(end - sourceParameters_.data()));
    return true;
}

uint32_t CVorn6CSSampleInstruction::SetUpOperands() {
    const bool isScalar = Is(SCALAR_RESINFO_UINT);
    const uint32_t registerCount = isScalar ? 1 : options_.registerCount;
    const uint32_t channels = 8 * registerCount;
    const bool hasWidth = (GetSimdWidth() == 8 || GetSimdWidth() == 16) &&
                          (registerCount == 1 || registerCount == 2) && channels <= GetSimdWidth();
    if (!isScalar && (!hasWidth || (operation_.isForEightChannels && channels != 8)))
        return kInvalidRequest;
    if ((HasDynamicSurfaceIndex() && !HasPayloadDestination()) || !ListSourceParameters())
        return kInvalidRequest;

    // A message in general registers begins with a header and gives it up once it is clear which
    // components somebody reads.
    hasHeader_ = HasPayloadDestination() ? !isScalar : NeedsMessageHeader();
    uint32_t room = HasPayloadDestination() || isScalar ? operation_.leastRoom : 0;
    for (uint32_t i = 0; i < GetParameterCount(); ++i)
        room = std::max(room, GetMessagePlace(i) + 1);
    // Seven places of two registers with a header make 7 * 2 + 1 = 15, which just fits; eight make
    // 17 and are refused.
    const uint32_t length = room * registerCount + hasHeader_;
    if (length > kLongestMessage)
        return kInvalidRequest;

    // The header must stay the last source: Simplify and DropHeader count on it. There are as many
    // places for immediates as sources, since Simplify may replace one after another.
    const uint32_t sources =
        GetParameterCount() + options_.hasResourceIndex + options_.hasSamplerIndex + hasHeader_;
    const uint32_t result = AllocateOperandTables({.sources = sources,
        .destinations = HasPayloadDestination() ? 2u : 1u,
        .immediates = sources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, i < GetParameterCount() ? registerCount : 1);
    SetDestinationRegisterCount(0, operation_.answerLength * registerCount);
    if (HasPayloadDestination())
        SetDestinationRegisterCount(GetPayloadDestination(), length);
    passState.payloadLength = length;
    return AllocateRegisterArrays();
}

const CSampleParameters& CVorn6CSSampleInstruction::GetMessageParameters() const {
    return GetSampleParameters(operation_.message,
        HasPayloadDestination() ? ESampleOrder::ValuesFirst : ESampleOrder::CoordinatesFirst);
}

EUType CVorn6CSSampleInstruction::GetSourceType(uint32_t source) const {
    return GetSampleParameterType(operation_.message, GetSourceParameter(source));
}

// Is the reverse of GetMessagePlace, so both must use the same table. A gap in the message or a
// place behind its end gives the parameter count, one past the last parameter's source.
uint32_t CVorn6CSSampleInstruction::FindSource(uint32_t place) const {
    const CSampleParameters& message = GetMessageParameters();
    return place < message.size() && message[place] != ESampleParameter::None
               ? FindSampleParameter(sourceParameters_, message[place])
               : GetParameterCount();
}

CVorn4LIRInstruction::SPayloadElement CVorn6CSSampleInstruction::LocateInPayload(
    uint32_t position) const {
    if (position < uint32_t{HasMessageHeader()})
        return {};
    position -= HasMessageHeader();
    const uint32_t registerCount = options_.registerCount;
    // With a header and two registers for each parameter, position 4 has become 3 here, which is
    // place 1 and there the second register, index 1.
    const uint32_t source = FindSource(position / registerCount);
    return {.isFound = GetSourceParameter(source) != ESampleParameter::None,
        .readSlot = GetFixedSourceCount() + source,
        .index = position % registerCount};
}

uint32_t CVorn6CSSampleInstruction::GetMessagePlace(uint32_t source) const {
    return FindSampleParameter(GetMessageParameters(), GetSourceParameter(source));
}

bool CVorn6CSSampleInstruction::NeedsMessageHeader() const {
    return !options_.offsets.AreZero() || options_.writeMask != kAllChannels ||
           options_.gatherChannel || operation_.message == ESamplerMessage::SampleInfo;
}

// ---- Modifiers

template <class Set>
void CVorn6CSSampleInstruction::ForEachCoordinate(Set set) {
    for (uint32_t i = 0; i < GetParameterCount(); ++i) {
        // Relies on the order of the enumeration: a parameter placed before Level gets the
        // coordinates' modifiers.
        if (sourceParameters_[i] <= ESampleParameter::Level)
            set(i);
    }
}

void CVorn6CSSampleInstruction::SetCoordinateNegate(bool negate) {
    ForEachCoordinate([&](uint32_t source) { SetSourceNegate(source, negate); });
}

void CVorn6CSSampleInstruction::SetCoordinateAbsolute(bool absolute) {
    ForEachCoordinate([&](uint32_t source) { SetSourceAbsolute(source, absolute); });
}

void CVorn6CSSampleInstruction::SetReferenceNegate(bool negate) {
    // The index has to be looked up, as it moves with the number of coordinates and gradients
    // before it.
    SetSourceNegate(FindSampleParameter(sourceParameters_, ESampleParameter::Reference), negate);
}

void CVorn6CSSampleInstruction::SetReferenceAbsolute(bool absolute) {
    SetSourceAbsolute(
        FindSampleParameter(sourceParameters_, ESampleParameter::Reference), absolute);
}

// ---- What the optimisation passes ask

bool CVorn6CSSampleInstruction::DependsOnNeighbours() const {
    return TakesLevelFromNeighbours(operation_.message);
}

// The neighbours' coordinates are in the message, too, whether they run or not. SAMPLE_KILLPIX
// answers once for all channels which pixels are left.
bool CVorn6CSSampleInstruction::WritesAllChannels(uint32_t destination) const {
    return (DependsOnNeighbours() && destination == GetPayloadDestination()) ||
           (Is(SAMPLE_KILLPIX) && destination == 0) ||
           CVorn4LIRInstruction::WritesAllChannels(destination);
}

// Where a component is not answered its register stays as it was, so equal sources need not have
// equal results.
bool CVorn6CSSampleInstruction::IsFullValueNumberingCandidate() const {
    // With two registers a component that was dropped has no registers left in the destination, so
    // a narrower mask does no harm there.
    return CVorn4LIRInstruction::IsFullValueNumberingCandidate() &&
           (channelMask_ == kAllChannels || options_.registerCount != 1);
}

uint32_t CVorn6CSSampleInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    // The caller must pass a key of this type. Whatever changes the result has to be in it, or two
    // different samples would count as equal.
    auto& key = static_cast<SVorn4CSSampleValueNumberingHashKey&>(header);
    key.registerCount = options_.registerCount;
    key.coordinateCount = options_.coordinateCount;
    key.componentMask = channelMask_;
    key.gatherChannel = options_.gatherChannel.value_or(0);
    key.offsets[0] = options_.offsets.u;
    key.offsets[1] = options_.offsets.v;
    key.offsets[2] = options_.offsets.r;
    key.isWritableResource = isWritableResource_;
    key.hasResourceIndex = options_.hasResourceIndex;
    key.hasSamplerIndex = options_.hasSamplerIndex;
    key.negatedSources = GetNegatedSources();
    key.absoluteSources = GetAbsoluteSources();
    key.resource = GetResourceIndex();
    key.sampler = GetSamplerIndex();
    return FillSourceKey(*this, key);
}

uint32_t CVorn6CSSampleInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet& live, const CRegisterSet&, CVorn4SSAMappingTable& table) {
    // Only with a header can a message tell the sampler which components not to answer.
    if (!hasHeader_)
        return kSuccess;
    // Where each component takes two registers, the answer has no gaps for those that were left
    // out. Where it takes one, each component keeps its place.
    const bool isPacked = options_.registerCount > 1;
    // When packed, the third pair of registers under a mask of 0b1011 belongs to the fourth
    // component, so the search needs the present mask; otherwise it goes by the full one.
    const uint32_t mask =
        channelMask_ & FindLiveComponents(*this, isPacked ? channelMask_ : kAllChannels,
                           options_.registerCount, live);
    if (!mask || mask == channelMask_)
        return kSuccess;
    // RemoveComponents needs the old mask to know which registers go: from 0b1111 to 0b0101 at two
    // registers each, eight become four.
    const uint32_t before = channelMask_;
    channelMask_ = mask;
    return isPacked ? RemoveComponents(*this, before, mask, options_.registerCount, table)
                    : kSuccess;
}

uint32_t CVorn6CSSampleInstruction::DropHeader(CVorn4SSAMappingTable& table) {
    return ChangeOperands(table, [&] {
        // The header stays among the sources, without a register.
        RemoveReadRegister(Source(GetSourceCount() - 1).offset);
        // The payload loses its first register along with the source's, so that it then begins
        // with place 0 of the message.
        RemoveWrittenRegister(Destination(GetPayloadDestination()).offset);
        // From here on DropUnneededPartialWriteSources no longer narrows the mask, so it has to
        // run before this.
        hasHeader_ = false;
    });
}

uint32_t CVorn6CSSampleInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    // The instruction itself stays and just its sources change, so there is never a replacement.
    replacement = nullptr;
    // The loop runs from the last source to the first: one that an immediate replaces is gone.
    for (uint32_t i = GetSourceCount() - hasHeader_; i-- > 0;) {
        const auto value = GetConstant(i, GetSourceType(i), known);
        const uint32_t result = value ? ReplaceSourceByImmediate(i, *value, table) : kSuccess;
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
