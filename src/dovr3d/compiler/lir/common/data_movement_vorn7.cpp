/*
 * Adapts the Vorn4 data movement to generation 7. Its first methods answer what compiler passes
 * ask before emission, such as what may be reordered or numbered. EmitCode then gives the opcodes
 * for active channels and rounding modes to their own emitters and leaves the others to the base
 * class. The two channel opcodes fit together: one yields the number of an active channel, the
 * other takes a channel number as its last source.
 */
#include "dovr3d/compiler/lir/common/data_movement_vorn7.h"

#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum ECommonOpcode;
using EMask = CNativeEmitter::EMask;

// Arithmetic rounds differently on either side of a mode change, so it must not move across one.
// The range test rests on the rounding opcodes being neighbours in ECommonOpcode.
bool CVorn7CommonDataMovementInstruction::IsOrderingBarrier() const {
    return IsBetween(GetCommonOpcode(), SET_RTZ, SET_RTNE);
}

bool CVorn7CommonDataMovementInstruction::HasMessageHeader() const {
    switch (GetCommonOpcode()) {
    case LOADSCATTEREDCONSTANT:
    case LOADDUALCONSTANT_I:
    case LOADDUALCONSTANT:
        return false;
    case READDUALINSTANCEINPUTSCRATCHREG:
        return true;
    default:
        return CVorn4CommonDataMovementInstruction::HasMessageHeader();
    }
}

bool CVorn7CommonDataMovementInstruction::HasSourceDestinationConflict() const {
    // Messages and joins of halves write before they have read everything: they build the payload,
    // or join halves, while sources are still to be read.
    return IsMessage() || (Is(GET_VALUE_FROM_ACTIVE_CHANNEL) && GetDestinationCount() > 1) ||
           CVorn4CommonDataMovementInstruction::HasSourceDestinationConflict();
}

// Which channel is active depends on where an instruction stands, but not within a block.
bool CVorn7CommonDataMovementInstruction::IsValueNumberingCandidate() const {
    return Is(GET_ACTIVE_CHANNEL) ||
           CVorn4CommonDataMovementInstruction::IsValueNumberingCandidate();
}

bool CVorn7CommonDataMovementInstruction::IsFullValueNumberingCandidate() const {
    return !Is(GET_ACTIVE_CHANNEL) &&
           CVorn4CommonDataMovementInstruction::IsFullValueNumberingCandidate();
}

uint32_t CVorn7CommonDataMovementInstruction::GetMaskedPlacement(uint32_t destination) const {
    // Comes first, so that a slot with a fixed register keeps whole placement even in
    // READDUALINSTANCEINPUTSCRATCHREG.
    if (IsFixedRegisterWrittenSlot(destination))
        return kWholePlacement;
    return Is(READDUALINSTANCEINPUTSCRATCHREG)
               ? kQuarterPlacement
               : CVorn4CommonDataMovementInstruction::GetMaskedPlacement(destination);
}

// ---- Messages

EUDataPort CVorn7CommonDataMovementInstruction::GetDataPortTarget(
    const CVorn4CodeGeneratorContext&) const {
    // From generation 7 on the sampler's cache no longer takes the reads of constants, whatever the
    // adapter prefers.
    return GetCommonOpcode() > LOADBLOCKCONSTANT ? EUDataPort::DataCache
                                                 : EUDataPort::ConstantCache;
}

EUSharedFunction CVorn7CommonDataMovementInstruction::GetWriteSharedFunctionId() const {
    return EUSharedFunction::DataCache;
}

// The computed index is the last source and the known one the last immediate. An instruction
// without a computed index is left as it is.
void CVorn7CommonDataMovementInstruction::SetSurfaceIndex(uint32_t index) {
    if (!HasDynamicSurfaceIndex())
        return;
    DropRegisters(Source(GetSourceCount() - 1));
    SetImmediate(GetImmediateCount() - 1, index);
}

// ---- Movements that exist from generation 7 on

uint32_t CVorn7CommonDataMovementInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    switch (GetCommonOpcode()) {
    case GET_ACTIVE_CHANNEL:
        return EmitActiveChannel(context);
    case GET_VALUE_FROM_ACTIVE_CHANNEL:
        return EmitValueOfChannel(context);
    case SET_RTZ:
    case SET_RTPI:
    case SET_RTNI:
    case SET_RTNE:
        return EmitRoundingModeChange(context);
    default:
        return CVorn4CommonDataMovementInstruction::EmitCode(context);
    }
}

// Finds the lowest set bit in the mask of active channels. With channels 5 and 9 active the flag
// holds 0x220, and the result is 5.
uint32_t CVorn7CommonDataMovementInstruction::EmitActiveChannel(
    CVorn4CodeGeneratorContext& context) {
    // Borrows the first flag register, whose two halves hold the bits of 32 channels.
    CNativeEmitter emitter(context, *this);
    const SNativeOperand flags = ArchitectureRegister(EURegister::kFlag);
    const SNativeOperand channel = emitter.GetDestination(0);
    // The old flag waits in the destination's second element, so the destination needs room for
    // two elements although the result fills one.
    const SNativeOperand saved = channel.Skip(1);
    const uint32_t parts = GetSimdWidth() == 32 ? 2 : 1;
    emitter.Move(kOnce, saved, flags);
    for (uint32_t part = 0; part < parts; ++part)
        emitter.ReadActiveChannels(
            {.channels = GetSimdWidth() / parts, .isSecondPart = part == 1}, part);
    emitter.Emit(EUOpcode::Fbl, kOnce, channel, flags);
    // Must follow the search, which still reads the borrowed flag. Without it, later instructions
    // that test this flag would see channel bits.
    emitter.Move(kOnce, flags, saved);
    return emitter.GetResult();
}

// A scalar source needs only a copy. Otherwise the channel number, known only at run time, becomes
// a byte offset in the address register, and one indirect read fetches the element.
uint32_t CVorn7CommonDataMovementInstruction::EmitValueOfChannel(
    CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    const SNativeOperand result = emitter.GetDestination(0);
    if (Source(0).isScalar) {
        emitter.Move(kOnce, result, emitter.GetSource(0));
        return emitter.GetResult();
    }

    uint32_t value = SourceRegisters(0)[0];
    // Each half of 16 channels takes two registers, so the halves form one value only if the
    // second starts two registers after the first, as 12 does after 10. Otherwise both are copied
    // side by side into destination 1, which must then exist.
    if (GetSimdWidth() == 32 && SourceRegisters(1)[0] != value + 2) {
        const SNativeOperand joined = emitter.GetDestination(1);
        emitter.Move({.channels = 16, .mask = EMask::All}, joined, emitter.GetSource(0));
        emitter.Move({.channels = 16, .mask = EMask::All}, emitter.GetDestination(1, 2),
            emitter.GetSource(1));
        value = DestinationRegisters(1)[0];
    }
    // The element of a0 that takes the address: a0.0 holds descriptors.
    constexpr uint32_t kAddress = 2;
    constexpr uint32_t kLargestOffset = 511;
    constexpr uint32_t kBytesShift = 2;
    const SNativeOperand address =
        ArchitectureRegister(EURegister::kAddress, EUType::UW).Skip(kAddress);
    const uint32_t first = emitter.GetByteAddress(value) +
                           ElementOffset(GetSelector(Source(0).swizzle, 0), EUType::UD);
    // Elements are four bytes wide, so channel 5 lies 20 bytes behind the start.
    emitter.Emit(EUOpcode::Shl, kOnce, address, emitter.GetSource(GetSourceCount() - 1),
        Immediate(kBytesShift));
    // A start of 320 fits into the read as its offset. One of 640 is beyond 511, so it is added to
    // the address and the read uses offset 0.
    if (first > kLargestOffset)
        emitter.AddValue(kOnce, address, address, first);
    emitter.Move(kOnce, result,
        AddressedBy(kAddress, first > kLargestOffset ? 0 : first, EUType::UD).ForAllChannels());
    return emitter.GetResult();
}

uint32_t CVorn7CommonDataMovementInstruction::EmitRoundingModeChange(
    CVorn4CodeGeneratorContext& context) {
    constexpr uint32_t kModeBits = 0x30;
    constexpr uint32_t kUp = 0x10;
    constexpr uint32_t kDown = 0x20;
    constexpr uint32_t kTowardsZero = 0x30;
    const uint32_t mode = Is(SET_RTZ)    ? kTowardsZero
                          : Is(SET_RTPI) ? kUp
                          : Is(SET_RTNI) ? kDown
                                         : 0;
    CNativeEmitter emitter(context, *this);
    const SNativeOperand control = ArchitectureRegister(EURegister::kControl);
    // Clears both bits first because Or cannot switch one off: going from towards zero (0x30) to
    // down (0x20) would leave 0x30. SET_RTNE has mode 0 and is done after this step.
    emitter.Emit(EUOpcode::And, kOnce, control, control, Immediate(~kModeBits));
    if (mode)
        emitter.Emit(EUOpcode::Or, kOnce, control, control, Immediate(mode));
    return emitter.GetResult();
}

} // namespace Dovr3D
