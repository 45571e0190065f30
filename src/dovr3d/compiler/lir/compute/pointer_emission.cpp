// Emits the messages of accesses through pointers.

#include <bit>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/compute/pointer_instruction.h"
#include "dovr3d/compiler/lir/messages/payload_writer.h"
#include "dovr3d/compiler/lir/messages/surface_message.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

constexpr uint32_t kBytesToDWords = 2; // a shift count

// The codes of atomic operations in messages. They stand in the order of the opcodes
// POINTER_ATOMIC_….
constexpr uint8_t kVorn6Atomics[] = {0, 1, 12, 11, 5, 4, 8, 9, 10, 6, 23};
// Both tables are indexed by the same number of the operation, so a new operation needs an entry
// at the same position in each.
constexpr EAtomicOperation kAtomics[] = {EAtomicOperation::Add, EAtomicOperation::Subtract,
    EAtomicOperation::SignedMaximum, EAtomicOperation::SignedMinimum,
    EAtomicOperation::UnsignedMaximum, EAtomicOperation::UnsignedMinimum, EAtomicOperation::And,
    EAtomicOperation::Or, EAtomicOperation::Xor, EAtomicOperation::Exchange,
    EAtomicOperation::CompareExchange};

constexpr uint32_t GetDWordControl(uint32_t simdWidth) {
    return simdWidth == 16 ? 3 : 2;
}
// The logarithm of the size stands from bit 2 on, and bit 0 tells 16 channels: size 4 with 16
// channels gives 2 << 2 | 1 = 9. The size has to be a power of two.
constexpr uint32_t GetByteControl(uint32_t elementSize, uint32_t simdWidth) {
    return static_cast<uint32_t>(std::countr_zero(elementSize)) << 2 | (simdWidth == 16);
}

// The descriptor of a load and the message itself both take their port from here, so that they
// agree.
EUDataPort GetPort(const SPointerOperation& operation, uint32_t generation) {
    if (generation == kGeneration6)
        return EUDataPort::RenderCache;
    return operation.message == EPointerMessage::Components ? GetSurfacePort(generation, false)
                                                            : EUDataPort::DataCache;
}

} // namespace

// Answers 0 for a surface in a register. That leaves the descriptor's field empty, and
// LoadDescriptor can put the surface in with an "or".
uint32_t CVorn6ComputeShaderPointerInstruction::GetImmediateSurface() const {
    const uint32_t source = GetSurfaceSource();
    return !Source(source).count && IsImmediate(source) ? GetImmediate(source) : 0;
}

// The length goes into the descriptor as it is, so the payload has to be complete before the call.
uint32_t CVorn6ComputeShaderPointerInstruction::BuildDescriptor(
    const CVorn4CodeGeneratorContext& context, uint32_t length) const {
    const CVorn6MessageDescriptorKernelLibrary& descriptors = context.GetMessageDescriptors();
    const uint32_t width = GetSimdWidth();
    const bool isBytes = operation_.message == EPointerMessage::Bytes;
    const bool isComponents = operation_.message == EPointerMessage::Components;
    uint32_t control = isBytes        ? GetByteControl(elementSize_, width)
                       : isComponents ? GetUntypedControl(componentMask_, width)
                                      : GetDWordControl(width);
    // A load's response fills the registers of the destination, so their count is the response
    // length.
    if (IsLoad()) {
        return descriptors.BuildDataPortReadDescriptor({.messageLength = length,
            .responseLength = Destination(0).count,
            .header = HasMessageHeader(),
            .kind = isBytes        ? EUDataPortRead::ByteScattered
                    : isComponents ? EUDataPortRead::UntypedSurface
                                   : EUDataPortRead::DWordScattered,
            .control = control,
            .target = GetPort(operation_, context.GetPlatformDescriptor().renderCoreGeneration),
            .bindingTableIndex = GetImmediateSurface()});
    }
    EUDataPortWrite kind = isBytes        ? EUDataPortWrite::ByteScattered
                           : isComponents ? EUDataPortWrite::UntypedSurface
                                          : EUDataPortWrite::DWordScattered;
    // Atomic operations go out as writes, but with a kind and a control of their own, which
    // replace those chosen above. The older code doesn't depend on the number of channels.
    if (IsAtomic()) {
        kind = operation_.isVorn7 ? EUDataPortWrite::UntypedAtomic : EUDataPortWrite::Vorn6Atomic;
        control = operation_.isVorn7
                      ? GetUntypedAtomicControl(kAtomics[operation_.atomic], true, width)
                      : kVorn6Atomics[operation_.atomic];
    }
    return descriptors.BuildDataPortWriteDescriptor({.messageLength = length,
        .responseLength = IsAtomic() ? Destination(0).count : 0,
        .header = HasMessageHeader(),
        .kind = kind,
        .control = control,
        .bindingTableIndex = GetImmediateSurface()});
}

SNativeOperand CVorn6ComputeShaderPointerInstruction::LoadDescriptor(
    CNativeEmitter& emitter, uint32_t descriptor) const {
    // An immediate surface is already in the descriptor, and no address register is needed.
    // Otherwise a surface 5 becomes the low byte of the descriptor when the code runs.
    const SNativeOperand surface = emitter.GetSource(GetSurfaceSource());
    if (surface.IsImmediate())
        return Immediate(descriptor);
    // Only the low byte of the surface is taken, so it cannot touch the descriptor's other fields,
    // whatever the shader has made of its pointer.
    const SNativeOperand loaded = ArchitectureRegister(EURegister::kAddress);
    emitter.Emit(EUOpcode::Or, kOnce, loaded, surface.As(EUType::UB).ForAllChannels(),
        Immediate(descriptor));
    return loaded;
}

uint32_t CVorn6ComputeShaderPointerInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const bool isComponents = operation_.message == EPointerMessage::Components;
    const bool isBytes = operation_.message == EPointerMessage::Bytes;
    const bool hasSize = elementSize_ == 4 || (isBytes && (elementSize_ == 1 || elementSize_ == 2));
    // Refuses what one message can't do here: macros, elements of other sizes, several components
    // outside the component messages, and unaligned addresses before the Vorn7 messages.
    if (IsPointerMacro() || !hasSize || (GetComponentCount() != 1 && !isComponents) ||
        (!operation_.isVorn7 && !isAligned_))
        return kInvalidRequest;
    // A block read has one address for all channels, carried by the header, so it builds a payload
    // of its own.
    if (operation_.access == EPointerAccess::BlockRead)
        return EmitBlockRead(context);

    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    SExecution execution = {.channels = GetSimdWidth(), .isSecondPart = IsUpperHalf()};
    // The order in the payload is header, addresses, values. Each step moves the writer on, and
    // its final length goes into the descriptor.
    if (HasMessageHeader()) {
        emitter.Move(kWholeRegister, payload.GetNext(), emitter.GetSource(0));
        payload.Skip(1);
    }
    const uint32_t addressSource = GetAddressSource();
    // Doubleword messages count addresses in doublewords, so byte 24 becomes 6. The other messages
    // take the source as it is.
    if (operation_.message == EPointerMessage::DWords) {
        const SNativeOperand address = emitter.GetSource(addressSource);
        if (address.IsImmediate())
            emitter.Move(
                execution, payload.GetNext(), Immediate(address.element >> kBytesToDWords));
        else
            emitter.Emit(EUOpcode::Asr, execution, payload.GetNext(), address.As(EUType::D),
                Immediate(kBytesToDWords, EUType::D));
        // The address was written directly rather than by AddSource, so its registers have to be
        // skipped here.
        payload.Skip(GetRegisterCount());
    } else {
        payload.AddSource(execution, addressSource);
    }
    const uint32_t values = GetValueCount();
    // The older atomic messages want the values in reverse: of two values, the second goes first.
    // With a single value nothing changes.
    const bool isReversed = IsAtomic() && !operation_.isVorn7;
    for (uint32_t i = 0; i < values; ++i)
        payload.AddSource(execution, addressSource + 1 + (isReversed ? values - 1 - i : i));

    // The payload's length is final only here. For a surface in a register this also emits the
    // load of the address register, which has to come before the message.
    const SNativeOperand descriptor =
        LoadDescriptor(emitter, BuildDescriptor(context, payload.GetLength()));
    // The predicate is set after the payload is written, so it holds for the message alone and the
    // moves before it fill the payload without it.
    if (HasPredicate()) {
        execution.predicate = EUPredicate::Normal;
        execution.flag = FixedSourceRegister(0);
    }
    // Even where an instruction runs in all channels, only those switched on may change memory.
    if (HasSideEffects())
        execution.mask = EMask::Active;
    const EUType type = CNativeEmitter::GetMessageType(execution);
    // A store gets nothing back and names the null register, while loads and atomic operations
    // answer into destination 0.
    emitter.SendToDataPort(execution,
        GetPort(operation_, context.GetPlatformDescriptor().renderCoreGeneration),
        {.payload = payload.GetFirstRegister(),
            .response = IsStore() ? NullRegister(type) : emitter.GetDestination(0).As(type),
            .descriptor = descriptor});
    return emitter.GetResult();
}

// Reads neighbouring doublewords, one for each channel, from one address.
uint32_t CVorn6ComputeShaderPointerInstruction::EmitBlockRead(
    CVorn4CodeGeneratorContext& context) const {
    constexpr uint32_t kOffsetElement = 2;
    constexpr uint32_t kRowSize = 16;
    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    const SNativeOperand offset = emitter.GetSource(GetAddressSource());
    // The descriptor below is an immediate, so the surface must be known by now. The instruction
    // also has to be one that ignores the channel mask, because the message is sent with all
    // channels on.
    if (!emitter.GetSource(GetSurfaceSource()).IsImmediate() || !IsNoMask())
        return kInvalidRequest;

    const SNativeOperand header = payload.GetNext();
    // An offset that is known and divisible by 16 is given in rows: 48 becomes row 3. An offset of
    // 40, or one in a register, stays in bytes and needs the unaligned kind of read.
    const bool isInRows = offset.IsImmediate() && offset.element % kRowSize == 0;
    // The whole header is copied first. In the other order the copy would overwrite the offset in
    // element 2.
    emitter.Move(kWholeRegister, header, emitter.GetSource(0));
    emitter.Move(kOnce, header.Skip(kOffsetElement),
        isInRows               ? Immediate(offset.element / kRowSize)
        : offset.IsImmediate() ? offset
                               : offset.ForAllChannels());

    const uint32_t width = GetSimdWidth();
    const EUDataPort port =
        GetPort(operation_, context.GetPlatformDescriptor().renderCoreGeneration);
    // Four channels, too, are sent as a message of 8. Their smaller block is chosen by the control
    // 0 below.
    const SExecution execution = {.channels = width == 16 ? 16u : 8u, .mask = EMask::All};
    emitter.SendToDataPort(execution, port,
        {.payload = payload.GetFirstRegister(),
            .response = emitter.GetDestination(0).As(CNativeEmitter::GetMessageType(execution)),
            .descriptor = Immediate(
                context.GetMessageDescriptors().BuildDataPortReadDescriptor({.messageLength = 1,
                    .responseLength = GetRegisterCount(),
                    .header = true,
                    .kind =
                        isInRows ? EUDataPortRead::OWordBlock : EUDataPortRead::UnalignedOWordBlock,
                    .control = width == 4 ? 0 : GetDWordControl(width),
                    .target = port,
                    .bindingTableIndex = GetImmediateSurface()}))});
    return emitter.GetResult();
}

} // namespace Dovr3D
