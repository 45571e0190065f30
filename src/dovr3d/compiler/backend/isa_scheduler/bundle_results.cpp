/*
 * Keeps a mask of written lanes for each register slot and tests the operands of another
 * instruction against it. Add turns an ordinary instruction's destination into a slot with lane
 * masks, while a send marks whole registers with a separate bit. Touches builds the same kind of
 * footprint for a later instruction and looks for common bits. Footprints depend on the shared
 * decoder, which must be attached to the instruction first. Touches has to be asked before the
 * same instruction is added, or it could meet its own result.
 */
#include "dovr3d/compiler/backend/isa_scheduler/bundle_results.h"

#include "dovr3d/compiler/backend/eu/instruction_decoder.h"

namespace Dovr3D::ISAScheduler {

// Widens each component bit to the four lanes of that component, so 0b0101 becomes 0x0F0F.
uint32_t CBundleResults::SpreadComponents(uint32_t components) {
    uint32_t lanes = 0;
    for (uint32_t component = 0; component < 4; ++component)
        lanes |= (components >> component & 1) * 0xF << 4 * component;
    return lanes;
}

CBundleResults::SFootprint CBundleResults::GetFootprint(
    const SEUInstruction& instruction, EURegisterFile file, uint32_t number, uint32_t lanes) const {
    constexpr uint32_t kSixteenChannels = 4;
    // In this case the operand goes on into the next register, and all lanes there count. The
    // extra entry at the end of lanes_ keeps slot + 1 in range even for the last slot.
    const bool fillsTwo = !instruction.Get(EUField::kAccessMode) &&
                          instruction.Get(EUField::kExecutionSize) == kSixteenChannels;
    const auto make = [&](ERegisterClass registerClass, uint32_t index) -> SFootprint {
        const SRegisterRange range = MakeRange(registerClass, index, 1);
        // An empty footprint names slot 0 but has no lanes, so it neither marks nor meets anything
        // there.
        if (!range.count)
            return {};
        return {range.firstSlot, lanes, fillsTwo ? kAllLanes : 0};
    };
    constexpr uint32_t kMessageNumbers = 0x7F;
    constexpr uint32_t kKindShift = 4;
    switch (file) {
    case EURegisterFile::General:
        return make(ERegisterClass::General, number);
    case EURegisterFile::Message:
        return make(ERegisterClass::Message, number & kMessageNumbers);
    case EURegisterFile::Architecture:
        // If the accumulator counted here, an instruction that names it as an operand would meet
        // any earlier one that names it as its destination.
        if ((number & EURegister::kKindMask) == EURegister::kNull ||
            (number & EURegister::kKindMask) == EURegister::kAccumulator)
            return {};
        return make(ERegisterClass::OtherArchitecture, number >> kKindShift);
    default:
        return {};
    }
}

CBundleResults::SFootprint CBundleResults::GetDestination(const SEUInstruction& instruction) const {
    // The decoder supplies the register and the mask here, so it must already be attached to this
    // very instruction.
    if (decoder_.IsThreeSourceMode())
        return GetFootprint(instruction, decoder_.GetDestinationRegisterFile(),
            decoder_.GetThreeSourceDestinationRegister(),
            SpreadComponents(decoder_.GetThreeSourceWriteMask()));
    const uint32_t lanes = instruction.Get(EUField::kAccessMode)
                               ? SpreadComponents(instruction.Get(EUField::kDestinationWriteMask))
                               : kAllLanes;
    return GetFootprint(instruction, decoder_.GetDestinationRegisterFile(),
        instruction.Get(EUField::kDestinationRegister), lanes);
}

CBundleResults::SFootprint CBundleResults::GetSource(
    const SEUInstruction& instruction, uint32_t source) const {
    uint32_t lanes = kAllLanes;
    if (instruction.Get(EUField::kAccessMode)) {
        // Two bits for each channel select the component that it reads, and only channels that are
        // written count. With write mask 0b0011 and both selectors 2, components becomes 0b0100
        // and lanes 0x0F00.
        const uint32_t swizzle = instruction.Get(EUField::kSourceSwizzleXY[source]) |
                                 instruction.Get(EUField::kSourceSwizzleZW[source]) << 4;
        const uint32_t written = instruction.Get(EUField::kDestinationWriteMask);
        uint32_t components = 0;
        for (uint32_t channel = 0; channel < 4; ++channel)
            components |= (written >> channel & 1) << (swizzle >> 2 * channel & 3);
        lanes = SpreadComponents(components);
    }
    return GetFootprint(instruction, decoder_.GetSourceRegisterFile(source),
        instruction.Get(EUField::kSourceRegister[source]), lanes);
}

void CBundleResults::Add(const CInstInfo& instruction) {
    if (!instruction.IsSend()) {
        decoder_.Attach(instruction.GetInstruction());
        const SFootprint written = GetDestination(instruction.GetInstruction());
        // Masks are only ever added to, so a lane stays marked for as long as this object lives.
        lanes_[written.slot] |= written.lanes;
        lanes_[written.slot + 1] |= written.nextLanes;
        return;
    }
    for (const SRegisterAccess& access : instruction.GetAccesses()) {
        if (!IsRegister(access) || access.access == EAccess::Read)
            continue;
        for (uint32_t i = 0; i < access.range.count; ++i)
            lanes_[access.range.firstSlot + i] |= kMessage;
    }
}

// Asks about an instruction that reads the accumulator. Neither a send nor an instruction with
// three sources can do that, so those need not be looked for.
bool CBundleResults::Touches(const CInstInfo& instruction) const {
    // Lane masks end at bit 15 and cannot meet the message bit, so the accesses are searched for
    // it separately. Registers that the instruction reads and those that it writes both count.
    for (const SRegisterAccess& access : instruction.GetAccesses()) {
        for (uint32_t i = 0; IsRegister(access) && i < access.range.count; ++i) {
            if (lanes_[access.range.firstSlot + i * access.range.step] & kMessage)
                return true;
        }
    }
    const SEUInstruction& fields = instruction.GetInstruction();
    // The decoder may still look at the instruction that Add saw last, and the footprints below
    // take their register files from it.
    decoder_.Attach(fields);
    const uint8_t operands = operands_[fields.Get(EUField::kOpcode)];
    return Meets(GetDestination(fields)) || Meets(GetSource(fields, 0)) ||
           (operands & kSource1 && Meets(GetSource(fields, 1)));
}

} // namespace Dovr3D::ISAScheduler
