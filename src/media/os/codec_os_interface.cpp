/*
 * Creates the video engine's GPU context for the codec layer, and destroys it at the end only if
 * creation succeeded.
 */
#include "media/os/codec_os_interface.h"

#include "surface_layout/cache_policy.h"

namespace Media {

CodecOsInterface::~CodecOsInterface() {
    if (hasContext_)
        device_.DestroyGpuContext(kVideoSlot);
}

HRESULT CodecOsInterface::Initialize() {
    const HRESULT result = device_.CreateGpuContext(kVideoSlot, kVideoEngine);
    hasContext_ = result >= 0;
    return result;
}

bool CodecOsInterface::UsesGlobalGtt(uint32_t engine, uint32_t purpose) const {
    uint32_t answer = 0;
    if (device_.GetGeneration() == Dovr3D::kGeneration7_5)
        SarqGetUseGlobalGtt(engine, purpose, &answer);
    // Only bit 0 counts; on other generations it stays 0, which means no.
    return answer & 1;
}

} // namespace Media
