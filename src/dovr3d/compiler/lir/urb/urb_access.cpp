#include "dovr3d/compiler/lir/urb/urb_access.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/urb/vector_payload.h"

namespace Dovr3D {

using enum EVorn7ParallelOpcode;

namespace {

using EMask = CNativeEmitter::EMask;

constexpr uint32_t kLongestMessage = 15;
enum ESource : uint32_t { kHeader, kFirstValue, kAtomicPlace = kFirstValue };

} // namespace

bool CVorn7CPURBAccessInstruction::IsAtomic() const {
    return Is(URB_ATOMIC_INC) || Is(URB_ATOMIC_MOV);
}

bool CVorn7CPURBAccessInstruction::HasAnswer() const {
    return (Is(URB_READ_OWORD) || Is(URB_ATOMIC_INC)) && !options_.endsThread;
}

uint32_t CVorn7CPURBAccessInstruction::GetValueCount() const {
    return Is(URB_WRITE_HWORD) ? options_.valueCount : Is(URB_WRITE_OWORD) ? 1 : 0;
}

// At width 4 a register holds one vector, and the header tells in which half of a whole register it
// is.
bool CVorn7CPURBAccessInstruction::ChangesHeader() const {
    return (Is(URB_WRITE_OWORD) || Is(URB_READ_OWORD)) && GetWholeRegisterCount(GetSimdWidth()) > 1;
}

uint32_t CVorn7CPURBAccessInstruction::SetUpOperands() {
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    const uint32_t values = GetValueCount();
    const bool isKnown =
        Is(URB_WRITE_HWORD) || Is(URB_WRITE_OWORD) || Is(URB_READ_OWORD) || IsAtomic();
    // A descriptor that is computed cannot end the thread.
    if (!isKnown || !CVectorEmitter::HasWidth(GetSimdWidth()) ||
        (IsAtomic() && options_.endsThread) || values > (kLongestMessage - 1) * whole)
        return kInvalidRequest;
    const uint32_t sources = 1 + values + IsAtomic();
    const uint32_t result = AllocateOperandTables(
        {.sources = sources, .destinations = 1u + HasAnswer(), .immediates = sources});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(kHeader, whole);
    for (uint32_t i = kFirstValue; i < sources; ++i)
        SetSourceRegisterCount(i, 1);
    if (HasAnswer())
        SetDestinationRegisterCount(0, whole);
    SetDestinationRegisterCount(
        GetPayloadDestination(), whole + (values + whole - 1) / whole * whole);
    return AllocateRegisterArrays();
}

// Only messages for two vertices are masked by the channels that run.
bool CVorn7CPURBAccessInstruction::WritesAllChannels(uint32_t) const {
    return IsNoMask() || IsAtomic() || GetWholeRegisterCount(GetSimdWidth()) > 1;
}

CVorn4LIRInstruction::SPayloadElement CVorn7CPURBAccessInstruction::LocateInPayload(
    uint32_t position) const {
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    if (position < whole)
        return {.isFound = !ChangesHeader(), .readSlot = kHeader, .index = position};
    // A payload that is written in every channel may not share registers with a value that only the
    // channels that run have.
    const uint32_t value = position - whole;
    return {.isFound = value < GetValueCount() && !IsNoMask(), .readSlot = kFirstValue + value};
}

uint32_t CVorn7CPURBAccessInstruction::DescribeMessage(
    const CVorn4CodeGeneratorContext& context, uint32_t length) const {
    const CVorn6MessageDescriptorKernelLibrary& descriptors = context.GetMessageDescriptors();
    const uint32_t answerLength = HasAnswer() ? 1 : 0;
    if (IsAtomic()) {
        return descriptors.BuildUrbOperation4Descriptor({.messageLength = length,
            .responseLength = answerLength,
            .operation = Is(URB_ATOMIC_INC) ? EUUrbAtomic::Increment : EUUrbAtomic::Move});
    }
    const bool isForTwo = GetWholeRegisterCount(GetSimdWidth()) == 1;
    const SUrbMessage message = {.messageLength = length,
        .responseLength = answerLength,
        .endOfThread = options_.endsThread,
        .unit = Is(URB_WRITE_HWORD) ? EUUrbUnit::Registers : EUUrbUnit::Rows,
        .globalOffset = options_.globalOffset,
        .hasObjectOffsets = options_.hasObjectOffsets,
        .releasesEntry = options_.releasesEntry,
        .isForTwoObjects = isForTwo && !(Is(URB_WRITE_HWORD) && options_.isForOneObject)};
    return Is(URB_READ_OWORD) ? descriptors.BuildUrbReadDescriptor(message)
                              : descriptors.BuildUrbWriteDescriptor(message);
}

uint32_t CVorn7CPURBAccessInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    constexpr uint32_t kFlagElement = 5;
    constexpr uint32_t kIsUpperHalf = 1u << 16;

    CVectorEmitter emitter(context, *this);
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    const SNativeOperand header =
        emitter.GetPayload(context.GetRegisterNumber(GetPayloadRegister()));
    if (NeedsPayloadCopy(0, whole))
        emitter.Move(kWholeRegister, header, emitter.GetSource(kHeader));
    if (ChangesHeader()) {
        const SNativeOperand flags = header.Skip(kFlagElement);
        emitter.Emit(EUOpcode::And, kOnce, flags, flags.ForAllChannels(), Immediate(~kIsUpperHalf));
    }
    CVectorPayloadWriter values(emitter, *this, header.number + 1);
    values.Add(kFirstValue, GetValueCount());

    SNativeOperand descriptor = Immediate(DescribeMessage(context, 1 + values.GetLength()));
    if (IsAtomic()) {
        const SNativeOperand loaded = ArchitectureRegister(EURegister::kAddress);
        emitter.Emit(EUOpcode::Or, kOnce, loaded, emitter.GetElement(kAtomicPlace), descriptor);
        descriptor = loaded;
    }
    emitter.Send({.mask = WritesAllChannels(0) ? EMask::All : EMask::Own}, EUSharedFunction::Urb,
        {.payload = header.number,
            .response = HasAnswer() ? emitter.GetDestination(0) : NullRegister(),
            .descriptor = descriptor});
    return emitter.GetResult();
}

} // namespace Dovr3D
