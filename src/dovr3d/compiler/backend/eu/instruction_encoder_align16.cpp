#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"

#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn6EUInstructionEncoder_Align16::Create(
    const SPlatformDescriptor& platform, CVorn6EUInstructionEncoder_Align16*& encoder) {
    encoder = nullptr;
    if (!HasEUInstructions(platform.renderCoreGeneration))
        return kUnsupportedGeneration;
    encoder = new CVorn6EUInstructionEncoder_Align16(platform.renderCoreGeneration);
    if (!encoder)
        return kOutOfMemory;
    encoder->IncRefCount();
    return kSuccess;
}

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
