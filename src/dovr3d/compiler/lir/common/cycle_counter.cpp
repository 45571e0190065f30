/*
 * Emits one or two moves that fill a register from the timestamp register. The first, needed only
 * if an older value lives in another register, brings over the components that must survive; the
 * second reads the clock. Both go through the same lambda, so they agree on the destination and
 * ignore which channels run.
 */
#include "dovr3d/compiler/lir/common/cycle_counter.h"

#include <algorithm>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"

namespace Dovr3D {

uint32_t CVorn7CommonDebugInstruction::SetUpOperands() {
    SetFlags(kNoMask);
    const uint32_t result = AllocateOperandTables({.destinations = 1});
    if (!Succeeded(result))
        return result;
    SetDestinationRegisterCount(0, registerCount_);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CommonDebugInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const uint32_t written = DestinationRegisters(0)[0];
    CVorn6EUInstructionEncoder_Align16& encoder = context.GetAlign16Encoder();
    const auto begin = [&](uint32_t channels, uint32_t writeMask) {
        encoder.Begin(EUOpcode::Mov, channels);
        encoder.SetMaskControl(true);
        encoder.SetDestinationAlign16(EURegisterFile::General, context.GetRegisterNumber(written),
            context.GetSubRegister(written), EUType::UD);
        encoder.SetDestinationChannelEnables(writeMask);
    };

    // Components that are not written keep their old value, which another register may hold.
    if (GetAddedSourceCount()) {
        const uint32_t source = GetSourceCount() - GetAddedSourceCount();
        const auto old = SourceRegisters(source);
        // If the old value already sits in the register that is written, the components are in
        // place and no copy is needed.
        if (!old.empty() && old[0] != written) {
            // An old value of two registers is copied with eight channels, whatever the
            // instruction's own width is.
            begin(old.size() == 2 ? 8 : GetSimdWidth(), Source(source).neededMask);
            encoder.SetSourceAlign16(0, EURegisterFile::General, context.GetRegisterNumber(old[0]),
                context.GetSubRegister(old[0]), EUType::UD);
            if (const uint32_t result = context.AddInstruction(encoder.GetNativeInstruction());
                !Succeeded(result))
                return result;
        }
    }

    // The clock is read with at most eight channels: width 16 becomes 8, and width 4 stays 4.
    begin(std::min(GetSimdWidth(), 8u), Destination(0).GetEffectiveMask());
    encoder.SetSourceAlign16(
        0, EURegisterFile::Architecture, EURegister::kTimestamp, 0, EUType::UD);
    // A vertical stride of 0 makes each group of four channels read the same part of the timestamp
    // register instead of stepping past it.
    encoder.SetSourceVerticalStride(0, 0);
    encoder.SetSourceSwizzle(0, SEUSwizzle::Unpack(sourceSwizzle_));
    return context.AddInstruction(encoder.GetNativeInstruction());
}

} // namespace Dovr3D
