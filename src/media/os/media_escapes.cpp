/*
 * Talks to the kernel-mode driver through one packet type: a function fills the fields that belong
 * to its request, MediaOs_SendEscape passes the packet on, and the answer is read from the same
 * packet. How much of a failure the caller sees differs from function to function. Two requests
 * depend on an adapter flag and answer S_OK, with nothing sent, where it is missing.
 */
#include "media/os/media_escapes.h"

#include "media/os/media_device.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

HRESULT MediaOs_SendEscape(CMediaDevice& device, MediaEscapePacket& packet, HANDLE gpuContext) {
    D3DDDICB_ESCAPE escape{};
    escape.pPrivateDriverData = &packet;
    escape.PrivateDriverDataSize = sizeof packet;
    escape.hContext = gpuContext;
    return device.GetDevice().EscapeCb(escape);
}

HRESULT MediaOs_NotifyDecodeState(
    CMediaDevice& device, bool isStarted, uint32_t codecFamily, uint32_t decodeLevel) {
    if (!device.IsSet(EAdapterFlag::MediaStateNotification))
        return S_OK;
    MediaEscapePacket packet(EMediaEscape::DecodeState);
    packet.isStarted = isStarted;
    packet.codecFamily = codecFamily;
    packet.decodeLevel = decodeLevel;
    // Other failures are swallowed, so a driver that refuses the notice doesn't stop the decoder.
    return MediaOs_SendEscape(device, packet) == D3DERR_DEVICEREMOVED ? D3DERR_DEVICEREMOVED : S_OK;
}

uint32_t MediaOs_MediaEscapeDword(CMediaDevice& device, EMediaEscape function, uint32_t value) {
    MediaEscapePacket packet(function);
    packet.value = value;
    return MediaOs_SendEscape(device, packet) >= 0 ? packet.value : value;
}

HRESULT VpSetXvyccOutput(CMediaDevice& device, EXvyccOutput output) {
    if (!device.IsSet(EAdapterFlag::XvyccOutput))
        return S_OK;
    MediaEscapePacket packet(EMediaEscape::RenderMode);
    packet.xvyccMatrix = uint32_t(output);
    return MediaOs_SendEscape(device, packet);
}

HRESULT MediaOs_QueryDisplayGamut(CMediaDevice& device, MediaDisplayGamut& gamut) {
    constexpr uint32_t kLastStandardMode = 4;
    // Cleared before the request, so that a failed one leaves no valid gamut behind; `values` and
    // `mode` then keep what they had.
    gamut.isValid = false;
    MediaEscapePacket packet(EMediaEscape::DisplayGamut);
    const HRESULT result = MediaOs_SendEscape(device, packet);
    if (result < 0)
        return result;
    // Fixed point with 10 fraction bits: 512 becomes 0.5. The values are copied in every mode, so
    // a reader must look at isValid first.
    for (uint32_t i = 0; i < gamut.values.size(); ++i)
        gamut.values[i] = packet.gamutValues[i] / 1024.0f;
    gamut.isValid = packet.gamutMode == MediaDisplayGamut::kCustomMode;
    // Mode 255 is kept and valid, 3 is kept but not valid, and 5 becomes -1.
    gamut.mode =
        gamut.isValid || packet.gamutMode <= kLastStandardMode ? int32_t(packet.gamutMode) : -1;
    return result;
}

} // namespace Media
