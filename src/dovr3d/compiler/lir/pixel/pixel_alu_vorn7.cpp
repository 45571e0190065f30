#include "dovr3d/compiler/lir/pixel/pixel_alu_vorn7.h"

#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"

namespace Dovr3D {

using enum EPixelOpcode;

const CVorn6PSALUInstruction::SOperands* CVorn7PSALUInstruction::FindOperands() const {
    static constexpr SOperands kSampleMask = {SAMPLEMASK, 0, 2, 0, true};
    static constexpr SOperands kSampleIndex = {SIMD_VORN7_SAMPLEINDEX, 0, 2, 1};
    return Is(SAMPLEMASK)               ? &kSampleMask
           : Is(SIMD_VORN7_SAMPLEINDEX) ? &kSampleIndex
                                        : CVorn6PSALUInstruction::FindOperands();
}

uint32_t CVorn7PSALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    constexpr uint32_t kFourPairs = 0xC0;
    if (Is(SIMD_VORN7_SAMPLEINDEX))
        return EmitSampleIndex(context, kFourPairs);
    if (!Is(SAMPLEMASK))
        return CVorn6PSALUInstruction::EmitCode(context);
    CChannelEmitter emitter(context, *this);
    emitter.Emit(EUOpcode::Or, {.channels = 1, .mask = CNativeEmitter::EMask::All},
        emitter.GetFlag(FixedDestinationRegister(0)),
        CChannelEmitter::GetPixelMask(emitter.GetSource(0)).ForAllChannels(),
        emitter.GetSource(1).As(EUType::UW).ForAllChannels());
    return emitter.GetResult();
}

} // namespace Dovr3D
