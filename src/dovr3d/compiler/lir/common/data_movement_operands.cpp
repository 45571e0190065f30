// The operands of each movement.

#include <algorithm>
#include <array>
#include <iterator>

#include "dovr3d/compiler/lir/common/data_movement.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

// How many registers an operand has. At width 4 the compiler's registers are half as large as the
// hardware's: an operand that fills a hardware register has two of them.
enum class ECount : uint8_t {
    None,
    One,
    Header,     // a whole hardware register
    Value,      // as many registers as the instruction is created for
    ValueOrOne, // the same, but one register at width 4
    Table,      // the input table of a value
};

// What the payload has behind the header, in hardware registers. A piece is what one native
// instruction covers.
enum class EPayload : uint8_t {
    Empty,
    OneRegister,
    TwoRegisters,
    OnePiece,
    TwoPieces,
    WholeValue,
    // The payload takes the sampler's answer, too, if the value has four registers.
    SampledValue,
};
constexpr uint32_t kSampledComponents = 4;

struct SOperands {
    ECommonOpcode opcode;
    ECount destination = ECount::None;
    std::array<ECount, 4> sources{};
    EPayload payload = EPayload::Empty;
    bool existsAtWidth4 = true;
    bool readsFlag = false;
    bool writesFlag = false;
    // The instruction has one more source for each input register.
    bool readsInputs = false;
};

using enum ECount;
using enum EPayload;

constexpr SOperands kOperands[] = {
    {LOADSCATTEREDCONSTANT_I, Value, {Header}, OnePiece},
    {LOADSCATTEREDCONSTANT, Value, {Header, ValueOrOne}, OnePiece},
    {LOADDUALCONSTANT_I, Value, {Header}, OneRegister},
    {LOADDUALCONSTANT, Value, {Header, One}, OneRegister},
    {LOADBLOCKCONSTANT_I, Value, {Header}},
    {LOADBLOCKCONSTANT, Value, {Header, ValueOrOne}},
    {READSCATTEREDSCRATCHREG_FILL_I, Value, {Header}, OnePiece},
    {READSCATTEREDSCRATCHREG_FILL_SSS_I, Value, {One, One}, OnePiece, false},
    {READSCATTEREDSCRATCHREG, Value, {Header, ValueOrOne}, OnePiece},
    {READDUALSCRATCHREG_I, Value, {Header}, OneRegister},
    {READDUALSCRATCHREG, Value, {Header, One}, OneRegister},
    {READBLOCKSCRATCHREG_FILL_I, Value, {Header}},
    {READBLOCKSCRATCHREG_FILL_SSS_I, Value, {One, One}, Empty, false},
    {READBLOCKSCRATCHREG, Value, {Header, One}},
    {WRITESCATTEREDSCRATCHREG, None, {Header, ValueOrOne, ValueOrOne}, TwoPieces},
    {WRITEDUALSCRATCHREG_I, None, {Header, Value}, TwoRegisters},
    {WRITEDUALSCRATCHREG, None, {Header, ValueOrOne, ValueOrOne}, TwoRegisters},
    {WRITEBLOCKSCRATCHREG_SPILL_I, None, {Header, Value}, OnePiece},
    {WRITEBLOCKSCRATCHREG_SPILL_SSS_I, None, {One, Value, One}, OneRegister, false},
    {WRITEBLOCKSCRATCHREG_I, None, {Header, Value}, WholeValue},
    {WRITEBLOCKSCRATCHREG, None, {Header, Value, Value}, WholeValue},
    {COPYREG, Value, {Value}},
    {.opcode = COPYFLAG, .readsFlag = true, .writesFlag = true},
    {.opcode = FLAGTOREG, .destination = Value, .readsFlag = true},
    {.opcode = REGTOFLAG, .sources = {Value}, .writesFlag = true},
    {.opcode = MASKTOFLAG, .sources = {One}, .writesFlag = true},
    {.opcode = REGBITSTOFLAG, .sources = {One}, .writesFlag = true},
    {IRAMP_I, Value},
    {INTERLEAVEWORDS, Value, {Value, Value}},
    {REPLICATECOMPONENT, Value, {One}},
    {REPLICATEVECTOR, Value, {One}},
    {.opcode = LOADINDIRECTINPUT,
        .destination = One,
        .sources = {One, Table, Value},
        .readsInputs = true},
    {.opcode = INPUTLOOKUPTABLE, .destination = Table, .readsInputs = true},
    {BYTEPACK, Value, {Value, Value, Value, Value}},
    {SHORTPACK, Value, {Value, Value}},
    {BYTEUNPACK0, Value, {Value}},
    {SHORTUNPACK0, Value, {Value}},
    {BYTEUNPACK1, Value, {Value}},
    {SHORTUNPACK1, Value, {Value}},
    {BYTEUNPACK2, Value, {Value}},
    {BYTEUNPACK3, Value, {Value}},
    {USEREG, None, {Value}},
    {.opcode = ACTIVE_CHANNEL_MASK, .writesFlag = true},
    // The opcodes from here on exist from generation 7 on.
    {GET_ACTIVE_CHANNEL, One},
    {GET_VALUE_FROM_ACTIVE_CHANNEL, One, {Value, One}},
    {READDUALINSTANCEINPUTSCRATCHREG, Value, {Header, One}, OneRegister},
    {SET_RTZ},
    {SET_RTPI},
    {SET_RTNI},
    {SET_RTNE},
    {LOADDUALCONSTANT_SAMPLER, Value, {Header, One}, SampledValue},
};

// The table's first entries must stand in the order of their opcodes: FindOperands takes these as
// indices.
static_assert([] {
    for (uint32_t i = 0; i <= static_cast<uint32_t>(ACTIVE_CHANNEL_MASK); ++i) {
        if (static_cast<uint32_t>(kOperands[i].opcode) != i)
            return false;
    }
    return true;
}());

const SOperands* FindOperands(ECommonOpcode opcode) {
    if (opcode <= ACTIVE_CHANNEL_MASK)
        return &kOperands[static_cast<uint32_t>(opcode)];
    const auto* found = std::find_if(std::begin(kOperands), std::end(kOperands),
        [&](const SOperands& operands) { return operands.opcode == opcode; });
    return found == std::end(kOperands) ? nullptr : found;
}

constexpr uint32_t kWidthOfHalfRegisters = 4;

uint32_t GetRegisterCount(
    ECount count, const SDataMovementOptions& options, bool hasHalfRegisters) {
    switch (count) {
    case None:
        return 0;
    case One:
        return 1;
    case Header:
        return hasHalfRegisters ? 2 : 1;
    case Value:
        return options.registerCount;
    case ValueOrOne:
        return hasHalfRegisters ? 1 : options.registerCount;
    case Table:
        return options.registerCount * options.tableRegisterCount;
    }
    return 0;
}

// Answers the size of the payload behind the header. Like `valueCount` it is in hardware registers.
uint32_t GetPayloadSize(EPayload payload, uint32_t simdWidth, uint32_t valueCount) {
    const uint32_t piece = simdWidth > 8 ? 2 : 1;
    switch (payload) {
    case Empty:
        return 0;
    case OneRegister:
        return 1;
    case TwoRegisters:
        return 2;
    case OnePiece:
        return piece;
    case TwoPieces:
        return 2 * piece;
    case WholeValue:
        return valueCount;
    case SampledValue:
        return valueCount == kSampledComponents ? kSampledComponents : 1;
    }
    return 0;
}

} // namespace

bool CVorn4CommonDataMovementInstruction::CanExist() const {
    const bool isFromGeneration7 = HasPayloadDestination();
    if (isFromGeneration7 ? Is(LOADSCATTEREDCONSTANT_I) : GetCommonOpcode() > ACTIVE_CHANNEL_MASK)
        return false;
    if (HasDynamicSurfaceIndex() && !IsConstantLoad())
        return false;
    // A scattered message has at least eight channels. LOADINDIRECTINPUT has at most eight, for
    // there are no more address registers.
    const bool isScattered =
        Is(LOADSCATTEREDCONSTANT_I) || Is(LOADSCATTEREDCONSTANT) || Is(WRITESCATTEREDSCRATCHREG) ||
        IsBetween(GetCommonOpcode(), READSCATTEREDSCRATCHREG_FILL_I, READSCATTEREDSCRATCHREG);
    if ((isScattered && GetSimdWidth() < 8) || (Is(LOADINDIRECTINPUT) && GetSimdWidth() > 8))
        return false;
    return !options_.hasLongPayload || Is(WRITEBLOCKSCRATCHREG_I);
}

uint32_t CVorn4CommonDataMovementInstruction::SetUpOperands() {
    const SOperands* operands = FindOperands(GetCommonOpcode());
    const bool hasHalfRegisters = GetSimdWidth() == kWidthOfHalfRegisters;
    if (!operands || !CanExist() || (hasHalfRegisters && !operands->existsAtWidth4))
        return kInvalidRequest;

    // A value of 32 channels comes as two sources of 16 each, which a second destination brings
    // together.
    const bool joinsHalves = Is(GET_VALUE_FROM_ACTIVE_CHANNEL) && GetSimdWidth() == 32;
    constexpr uint32_t kJoinedRegisters = 4;

    std::array<ECount, std::tuple_size_v<decltype(operands->sources)> + 1> sources;
    uint32_t sourceCount = 0;
    if (joinsHalves)
        sources[sourceCount++] = Value;
    for (ECount source : operands->sources) {
        if (source != None && (source != Header || HasMessageHeader()))
            sources[sourceCount++] = source;
    }

    SOperandCounts counts;
    counts.fixedSources = operands->readsFlag;
    counts.fixedDestinations = operands->writesFlag;
    counts.sources = sourceCount + HasDynamicSurfaceIndex();
    if (operands->readsInputs)
        counts.sources += options_.inputCount;
    counts.destinations = (operands->destination != None) + joinsHalves;
    counts.immediates = counts.sources;
    if (IsMessage()) {
        counts.destinations += HasPayloadDestination();
        // The offsets are immediates 0 and 1, whatever the sources are. A buffer that is an
        // immediate comes last.
        counts.immediates = std::max(counts.sources, 2u) + HasDynamicSurfaceIndex();
    }
    const uint32_t result = AllocateOperandTables(counts);
    if (!Succeeded(result))
        return result;

    for (uint32_t i = 0; i < counts.sources; ++i) {
        SetSourceRegisterCount(
            i, i < sourceCount ? GetRegisterCount(sources[i], options_, hasHalfRegisters) : 1);
    }
    if (operands->destination != None) {
        SetDestinationRegisterCount(
            0, GetRegisterCount(operands->destination, options_, hasHalfRegisters));
    }
    if (joinsHalves)
        SetDestinationRegisterCount(1, kJoinedRegisters);
    if (IsMessage()) {
        const uint32_t perRegister = hasHalfRegisters ? 2 : 1;
        const uint32_t valueCount = (options_.registerCount + perRegister - 1) / perRegister;
        // On generation 6 messages have registers of their own, and a pass gives each message its
        // place by this length.
        passState.payloadLength =
            perRegister * (HasMessageHeader() + options_.hasLongPayload +
                              GetPayloadSize(operands->payload, GetSimdWidth(), valueCount));
        if (HasPayloadDestination())
            SetDestinationRegisterCount(counts.destinations - 1, passState.payloadLength);
    }

    if (Is(REPLICATECOMPONENT))
        Source(0).isScalar = true;
    if (Is(REPLICATEVECTOR))
        Source(0).isReplicatedVector = true;
    if (Is(GET_ACTIVE_CHANNEL) || Is(GET_VALUE_FROM_ACTIVE_CHANNEL))
        SetFlags(GetFlags() | kNoMask);
    return AllocateRegisterArrays();
}

} // namespace Dovr3D
