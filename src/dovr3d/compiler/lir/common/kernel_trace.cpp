#include "dovr3d/compiler/lir/common/kernel_trace.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/common/unmasked_sequence.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

// Elements of the record. Beside the kernel's 16-bit identity, two bytes tell whether the clock was
// disturbed before the thread's begin and end.
constexpr uint32_t kStartTime = 0; // two elements, as the other time
constexpr uint32_t kIdentity = 2;
constexpr uint32_t kInstructionPointer = 3;
constexpr uint32_t kEndTime = 4;
constexpr uint32_t kState2 = 6;
constexpr uint32_t kState0 = 7;
constexpr uint32_t kStartEventByte = 10;
constexpr uint32_t kEndEventByte = 11;
// Of the clock.
constexpr uint32_t kEventByte = 8;

constexpr SSequenceOperand kClock = Architecture(EURegister::kTimestamp);
constexpr SSequenceOperand kClockEvent =
    Architecture(EURegister::kTimestamp, kEventByte, EUType::UB);

// Numbers of hardware registers.
struct STraceRegisters {
    uint32_t number;
    uint32_t scratch;
    uint32_t record;
};

STraceRegisters GetLastRegisters(const CVorn4CodeGeneratorContext& context) {
    const uint32_t count = context.GetKernelCaps().generalRegisterCount;
    return {count - 3, count - 2, count - 1};
}

// Completes the record and turns its number into the address of each of its eight elements.
void CompleteRecord(CUnmaskedSequence& sequence, const STraceRegisters& registers) {
    constexpr uint32_t kElementsShift = 3;
    constexpr uint32_t kZeroToSeven = 0x76543210; // as a packed vector
    constexpr SEURegion kFirstElement = {8, 8, 0};

    const uint32_t record = registers.record;
    sequence.Add(EUOpcode::Mov, 2, General(record, kEndTime), kClock);
    sequence.Add(EUOpcode::Mov, 1, General(record, kEndEventByte, EUType::UB), kClockEvent);
    sequence.Add(EUOpcode::Mov, 1, General(record, kState0), Architecture(EURegister::kState, 0));
    sequence.Add(EUOpcode::Mov, 1, General(record, kState2), Architecture(EURegister::kState, 2));

    const SSequenceOperand address = General(registers.number);
    SSequenceOperand number = address;
    number.region = kFirstElement;
    sequence.Add(EUOpcode::Shl, 8, address, number, Immediate(kElementsShift));
    // A packed vector has words: doublewords would get only some of them.
    const SSequenceOperand elements = General(registers.scratch, 0, EUType::UW);
    sequence.Add(EUOpcode::Mov, 8, elements, Immediate(kZeroToSeven, EUType::V));
    sequence.Add(EUOpcode::Add, 8, address, address, elements);
}

// The message: addresses, offsets, which are all 0, and the record.
void WriteRecord(
    const CVorn4CodeGeneratorContext& context, CUnmaskedSequence& sequence, uint32_t message) {
    constexpr uint32_t kOneElementAChannel = 46;
    sequence.Send(EUSharedFunction::DataCache, kNullOperand, message,
        context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 3,
            .kind = EUDataPortWrite::UntypedSurface,
            .control = kOneElementAChannel,
            .bindingTableIndex = context.GetTraceBufferBindingTableIndex(0)}));
}

} // namespace

uint32_t CVorn7CommonKernelTraceInstruction::SetUpOperands() {
    SetFlags(kNoMask);
    SOperandCounts counts;
    uint32_t registersOfDestination = 1;
    switch (GetCommonOpcode()) {
    case IPTRACE:
        counts = {.destinations = 1};
        registersOfDestination = registerCount_;
        break;
    case PROLOGTRACE:
        counts = {.sources = 1, .destinations = 3, .immediates = 1};
        break;
    case EPILOGTRACE:
        counts = {.sources = 3, .destinations = 1, .immediates = 3};
        registersOfDestination = 3;
        break;
    default:
        return kInvalidRequest;
    }
    const uint32_t result = AllocateOperandTables(counts);
    if (!Succeeded(result))
        return result;
    for (uint32_t source = 0; source < counts.sources; ++source)
        SetSourceRegisterCount(source, 1);
    for (uint32_t destination = 0; destination < counts.destinations; ++destination)
        SetDestinationRegisterCount(destination, registersOfDestination);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CommonKernelTraceInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CUnmaskedSequence sequence(context);
    switch (GetCommonOpcode()) {
    case IPTRACE: {
        const uint32_t record = usesLastRegisters_
                                    ? GetLastRegisters(context).record
                                    : context.GetRegisterNumber(DestinationRegisters(0)[0]);
        sequence.Add(EUOpcode::Mov, 1, General(record, kInstructionPointer),
            Architecture(EURegister::kInstructionPointer));
        break;
    }
    case PROLOGTRACE:
        EmitPrologue(context, sequence);
        break;
    default:
        EmitEpilogue(context, sequence);
        break;
    }
    return sequence.GetResult();
}

void CVorn7CommonKernelTraceInstruction::EmitPrologue(
    const CVorn4CodeGeneratorContext& context, CUnmaskedSequence& sequence) const {
    constexpr uint32_t kIncrementAndAnswer = 53;

    const auto getDestination = [&](uint32_t destination) {
        return context.GetRegisterNumber(DestinationRegisters(destination)[0]);
    };
    const STraceRegisters registers =
        usesLastRegisters_
            ? GetLastRegisters(context)
            : STraceRegisters{getDestination(0), getDestination(1), getDestination(2)};
    const uint32_t record = registers.record;
    const uint32_t recordSoFar =
        usesLastRegisters_ ? record : context.GetRegisterNumber(SourceRegisters(0)[0]);

    sequence.Add(EUOpcode::Mov, 4, General(record), General(recordSoFar));
    sequence.Add(EUOpcode::Mov, 2, General(record, kStartTime), kClock);
    // Fills the whole element, so the byte that shares it comes after.
    sequence.Add(
        EUOpcode::Mov, 1, General(record, kIdentity), Immediate(GetImmediate(0), EUType::UW));
    sequence.Add(EUOpcode::Mov, 1, General(record, kStartEventByte, EUType::UB), kClockEvent);

    sequence.Add(EUOpcode::Mov, 8, General(registers.scratch), Immediate(0));
    sequence.SetQuarter(GetQuarter());
    sequence.Send(EUSharedFunction::DataCache, General(registers.number), registers.scratch,
        context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 1,
            .responseLength = 1,
            .kind = EUDataPortWrite::UntypedAtomic,
            .control = kIncrementAndAnswer,
            .bindingTableIndex = context.GetTraceCounterBindingTableIndex(0)}),
        1);
}

void CVorn7CommonKernelTraceInstruction::EmitEpilogue(
    const CVorn4CodeGeneratorContext& context, CUnmaskedSequence& sequence) const {
    const auto getSource = [&](uint32_t source) {
        return context.GetRegisterNumber(SourceRegisters(source)[0]);
    };
    const STraceRegisters registers =
        usesLastRegisters_ ? GetLastRegisters(context)
                           : STraceRegisters{getSource(0), getSource(1), getSource(2)};
    const uint32_t message = context.GetRegisterNumber(GetPayloadRegister());

    CompleteRecord(sequence, registers);
    sequence.SetQuarter(GetQuarter());
    sequence.Add(
        EUOpcode::Mov, 8, General(message), General(registers.number, Source(0).subRegister));
    sequence.Add(EUOpcode::Mov, 8, General(message + 1), Immediate(0));
    sequence.Add(
        EUOpcode::Mov, 8, General(message + 2), General(registers.record, Source(2).subRegister));
    WriteRecord(context, sequence, message);
}

uint32_t EmitKernelTraceEpilogue(
    CVorn4CodeGeneratorContext& context, CVorn4CodeGeneratorContext::CKernelStream& stream) {
    CUnmaskedSequence sequence(context, stream);
    const STraceRegisters registers = GetLastRegisters(context);
    CompleteRecord(sequence, registers);
    // The three registers are the message.
    sequence.Add(EUOpcode::Mov, 8, General(registers.scratch), Immediate(0));
    WriteRecord(context, sequence, registers.number);
    return sequence.GetResult();
}

} // namespace Dovr3D
