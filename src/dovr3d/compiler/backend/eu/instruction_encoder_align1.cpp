#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"

namespace Dovr3D {

void CVorn6EUInstructionEncoder_Align1::EncodeMoveToMessage(
    const SMessageMove& move, std::optional<SEURegion> region) {
    Begin(EUOpcode::Mov, move.channels);
    SetMaskControl(true);
    SetDestination(GetMessageRegisterFile(), move.destinationRegister, 0, move.type);
    SetSource(0, EURegisterFile::General, move.sourceRegister, move.sourceElement, move.type);
    SetSourceNegate(0, move.negate);
    SetSourceAbsolute(0, move.absolute);
    if (region)
        SetSourceRegion(0, *region);
}

} // namespace Dovr3D
