#include "dovr3d/compiler/backend/eu/instruction_decoder.h"

#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn6EUInstructionDecoder::Create(
    const SPlatformDescriptor& platform, CVorn6EUInstructionDecoder*& decoder) {
    decoder = nullptr;
    if (!HasEUInstructions(platform.renderCoreGeneration))
        return kUnsupportedGeneration;
    decoder = new CVorn6EUInstructionDecoder(platform.renderCoreGeneration);
    if (!decoder)
        return kOutOfMemory;
    decoder->IncRefCount();
    return kSuccess;
}

} // namespace Dovr3D
