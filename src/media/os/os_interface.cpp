#include "media/os/os_interface.h"

#include "media/os/media_escapes.h"
#include "media/os/system_probes.h"
#include "platform/results.h"

namespace Media {

MediaOsInterface::~MediaOsInterface() {
    device_.ReleaseSlotNumber(mediaSlot_);
    if (hasVeboxContext_)
        device_.DestroyGpuContext(kVeboxSlot);
}

HRESULT MediaOsInterface::Initialize() {
    osVersionClass_ = MediaOs_IsWindows7OrLater() ? 3 : 2;
    switch (device_.GetGeneration()) {
    case Dovr3D::kGeneration6:
    case Dovr3D::kGeneration7:
        return LearnOfStatusSlot();
    case Dovr3D::kGeneration7_5: {
        const HRESULT result = device_.CreateGpuContext(kVeboxSlot, kVeboxEngine);
        hasVeboxContext_ = result >= 0;
        return result;
    }
    default:
        return S_OK;
    }
}

HRESULT MediaOsInterface::LearnOfStatusSlot() {
    const int32_t slot = device_.NextSlotNumber();
    if (slot < 0)
        return S_OK;
    MediaEscapePacket packet(EMediaEscape::StatusSlot);
    packet.statusSlot = slot;
    const HRESULT result =
        MediaOs_SendEscape(device_, packet, device_.GetGpuContext(D3d::kMainSlot)->handle);
    if (result < 0)
        return result;
    device_.statusSlots.addresses[slot] = packet.statusAddress;
    device_.statusSlots.sharedWords = packet.statusWords;
    return S_OK;
}

void MediaOsInterface::SetStatusWord(uint32_t kind, uint32_t value) {
    constexpr uint32_t kFamilyOfKind[] = {0, 0, 4, 5, 7, 9, 0, 10};
    const uint32_t family = kind < std::size(kFamilyOfKind) ? kFamilyOfKind[kind] : 0;
    V6HDL::MediaWorkloadTag& tag = device_.workloadTag;
    tag.Set(family ? V6HDL::EWorkload{family} : tag.GetFamily(), value);
}

int32_t MediaOsInterface::GetMediaSlot() {
    if (mediaSlot_ < 0)
        mediaSlot_ = device_.AcquireSlotNumber();
    return mediaSlot_;
}

} // namespace Media
