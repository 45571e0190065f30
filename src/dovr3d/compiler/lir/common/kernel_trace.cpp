#include "dovr3d/compiler/lir/common/kernel_trace.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/messages/surface_message.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

// Places in the trace record of a thread: elements, and bytes for the clock's events at the
// thread's begin and end, which stand beside the kernel's 16-bit identity.
constexpr uint32_t kStartTime = 0; // a time fills two elements
constexpr uint32_t kIdentity = 2;
constexpr uint32_t kStartEventByte = 10;
constexpr uint32_t kEndEventByte = 11;
constexpr uint32_t kInstructionPointer = 3;
constexpr uint32_t kEndTime = 4;
constexpr uint32_t kState2 = 6;
constexpr uint32_t kState0 = 7;

constexpr SNativeOperand kClock = ArchitectureRegister(EURegister::kTimestamp);
constexpr SNativeOperand kClockEvents = kClock.As(EUType::UB).Skip(8);

constexpr CNativeEmitter::SExecution RunAlways(uint32_t channels) {
    return {.channels = channels, .mask = CNativeEmitter::EMask::All};
}

struct STraceRegisters {
    SNativeOperand number;
    SNativeOperand scratch;
    SNativeOperand record;
};

STraceRegisters GetLastRegisters(const CVorn4CodeGeneratorContext& context) {
    const uint32_t count = context.GetKernelCaps().generalRegisterCount;
    return {GeneralRegister(count - 3), GeneralRegister(count - 2), GeneralRegister(count - 1)};
}

// Completes the record and turns its number into the address of each of its eight elements.
void CompleteRecord(CNativeEmitter& emitter, const STraceRegisters& registers) {
    constexpr uint32_t kElementsShift = 3;
    constexpr uint32_t kZeroToSeven = 0x76543210; // as a packed vector
    constexpr SEURegion kFirstElement = {8, 8, 0};
    constexpr SNativeOperand kState = ArchitectureRegister(EURegister::kState);

    const auto& [address, scratch, record] = registers;
    emitter.Move(RunAlways(2), record.Skip(kEndTime), kClock);
    emitter.Move(RunAlways(1), record.As(EUType::UB).Skip(kEndEventByte), kClockEvents);
    emitter.Move(RunAlways(1), record.Skip(kState0), kState);
    emitter.Move(RunAlways(1), record.Skip(kState2), kState.Skip(2));

    emitter.Emit(
        EUOpcode::Shl, RunAlways(8), address, address.In(kFirstElement), Immediate(kElementsShift));
    // The hardware unpacks such a vector into words.
    const SNativeOperand elements = scratch.As(EUType::UW);
    emitter.Move(RunAlways(8), elements, Immediate(kZeroToSeven, EUType::V));
    emitter.Emit(EUOpcode::Add, RunAlways(8), address, address, elements);
}

EUDataPort GetTracePort(const CVorn4CodeGeneratorContext& context) {
    return GetSurfacePort(context.GetPlatformDescriptor().renderCoreGeneration, false);
}

// The message has addresses, offsets, which are all 0, and the record.
void WriteRecord(
    const CVorn4CodeGeneratorContext& context, CNativeEmitter& emitter, uint32_t message) {
    constexpr uint32_t kOneElementAChannel = 46;
    emitter.SendToDataPort(RunAlways(8), GetTracePort(context),
        {.payload = message,
            .descriptor = Immediate(
                context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 3,
                    .kind = EUDataPortWrite::UntypedSurface,
                    .control = kOneElementAChannel,
                    .bindingTableIndex = context.GetTraceBufferBindingTableIndex(0)}))});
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
    CNativeEmitter emitter(context, *this);
    switch (GetCommonOpcode()) {
    case IPTRACE: {
        const SNativeOperand record =
            usesLastRegisters_ ? GetLastRegisters(context).record : emitter.GetDestination(0);
        emitter.Move(RunAlways(1), record.Skip(kInstructionPointer),
            ArchitectureRegister(EURegister::kInstructionPointer));
        break;
    }
    case PROLOGTRACE:
        EmitPrologue(context, emitter);
        break;
    default:
        EmitEpilogue(context, emitter);
        break;
    }
    return emitter.GetResult();
}

void CVorn7CommonKernelTraceInstruction::EmitPrologue(
    const CVorn4CodeGeneratorContext& context, CNativeEmitter& emitter) const {
    constexpr uint32_t kIncrementAndAnswer = 53;

    const auto [number, scratch, record] =
        usesLastRegisters_ ? GetLastRegisters(context)
                           : STraceRegisters{emitter.GetDestination(0), emitter.GetDestination(1),
                                 emitter.GetDestination(2)};
    emitter.Move(RunAlways(4), record, usesLastRegisters_ ? record : emitter.GetSource(0));
    emitter.Move(RunAlways(2), record.Skip(kStartTime), kClock);
    // The identity fills its whole element, so the byte that shares the element is written later.
    emitter.Move(RunAlways(1), record.Skip(kIdentity), Immediate(GetImmediate(0), EUType::UW));
    emitter.Move(RunAlways(1), record.As(EUType::UB).Skip(kStartEventByte), kClockEvents);

    emitter.Move(RunAlways(8), scratch, Immediate(0));
    emitter.SendToDataPort(RunAlways(1), GetTracePort(context),
        {.payload = scratch.number,
            .response = number,
            .descriptor = Immediate(
                context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 1,
                    .responseLength = 1,
                    .kind = EUDataPortWrite::UntypedAtomic,
                    .control = kIncrementAndAnswer,
                    .bindingTableIndex = context.GetTraceCounterBindingTableIndex(0)}))});
}

void CVorn7CommonKernelTraceInstruction::EmitEpilogue(
    const CVorn4CodeGeneratorContext& context, CNativeEmitter& emitter) const {
    const STraceRegisters registers =
        usesLastRegisters_
            ? GetLastRegisters(context)
            : STraceRegisters{emitter.GetSource(0), emitter.GetSource(1), emitter.GetSource(2)};
    const uint32_t message = emitter.GetDestination(0).number;

    CompleteRecord(emitter, registers);
    emitter.Move(RunAlways(8), GeneralRegister(message), registers.number);
    emitter.Move(RunAlways(8), GeneralRegister(message + 1), Immediate(0));
    emitter.Move(RunAlways(8), GeneralRegister(message + 2), registers.record);
    WriteRecord(context, emitter, message);
}

uint32_t EmitKernelTraceEpilogue(
    CVorn4CodeGeneratorContext& context, CVorn4CodeGeneratorContext::CKernelStream& stream) {
    CNativeEmitter emitter(context, stream);
    const STraceRegisters registers = GetLastRegisters(context);
    CompleteRecord(emitter, registers);
    // The three last registers, the addresses, the offsets and the record, are the message as they
    // stand.
    emitter.Move(RunAlways(8), registers.scratch, Immediate(0));
    WriteRecord(context, emitter, registers.number.number);
    return emitter.GetResult();
}

} // namespace Dovr3D
