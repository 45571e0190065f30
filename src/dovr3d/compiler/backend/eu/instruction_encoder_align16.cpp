#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"

namespace Dovr3D {

void CVorn6EUInstructionEncoder_Align16::EncodeMoveToMessage(
    const SMessageMove& move, uint32_t verticalStride, std::optional<SEUSwizzle> swizzle) {
    Begin(EUOpcode::Mov, move.channels);
    SetMaskControl(true);
    SetDestinationAlign16(GetMessageRegisterFile(), move.destinationRegister, 0, move.type);
    SetSourceAlign16(
        0, EURegisterFile::General, move.sourceRegister, move.sourceElement, move.type);
    SetSourceNegate(0, move.negate);
    SetSourceAbsolute(0, move.absolute);
    SetSourceVerticalStride(0, verticalStride);
    if (swizzle)
        SetSourceSwizzle(0, *swizzle);
}

} // namespace Dovr3D
