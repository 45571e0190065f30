// What the media side tells the kernel-mode driver, and asks of it.
#pragma once

#include <array>
#include <cstdint>

#include "platform/record_layout.h"
#include "platform/types.h"
#include "services/kernel_thunks.h"

namespace Media {

class CMediaDevice;

enum class EMediaEscape : uint32_t {
    DecodeState = 2,
    SetResetCount = 3,
    GetResetCount = 4,
    DisplayGamut = 8,
    RenderMode = 10,
    StatusSlot = 14,
};

// A request to the kernel-mode driver, whose answer comes in the same bytes. Each function has
// fields of its own.
struct MediaEscapePacket {
    explicit MediaEscapePacket(EMediaEscape which) : function(which) {}

    SEscapeHeader header{sizeof(MediaEscapePacket) - sizeof(SEscapeHeader), 0, 6, 0};
    EMediaEscape function;
    uint32_t isStarted = 0;
    uint32_t codecFamily = 0;
    uint32_t decodeLevel = 0;
    uint8_t unused32[16] = {};
    uint32_t gamutMode = 0;
    uint16_t gamutValues[8] = {}; // in 1/1024
    uint32_t unused68 = 0;
    uint32_t xvyccMatrix = 0;
    uint8_t unused76[56] = {};
    uint32_t value = 0;
    uint8_t unused136[24] = {};
    uint64_t statusAddress = 0;
    std::array<uint32_t, 3> statusWords{};
    uint32_t statusSlot = 0;
};
TESK_LAYOUT(MediaEscapePacket, 184, (function, 16), (isStarted, 20), (codecFamily, 24),
    (decodeLevel, 28), (gamutMode, 48), (gamutValues, 52), (xvyccMatrix, 72), (value, 132),
    (statusAddress, 160), (statusWords, 168), (statusSlot, 180));

HRESULT MediaOs_SendEscape(
    CMediaDevice& device, MediaEscapePacket& packet, HANDLE gpuContext = nullptr);

// Answers S_OK or D3DERR_DEVICEREMOVED. Video processors send family and level 0.
HRESULT MediaOs_NotifyDecodeState(
    CMediaDevice& device, bool isStarted, uint32_t codecFamily, uint32_t decodeLevel);
// Sends the value to the kernel-mode driver, and answers the one that came back, or the value
// itself when the escape failed.
uint32_t MediaOs_MediaEscapeDword(CMediaDevice& device, EMediaEscape function, uint32_t value);

enum class EXvyccOutput : uint32_t { Off, Bt601, Bt709 };
// Tells the display which extended gamut it gets, where the adapter can send one.
HRESULT VpSetXvyccOutput(CMediaDevice& device, EXvyccOutput output);

struct MediaDisplayGamut {
    static constexpr int32_t kCustomMode = 255;

    std::array<float, 8> values{};
    bool isValid = false; // only the custom mode has values
    int32_t mode = 0;     // -1 for one that isn't known
};

HRESULT MediaOs_QueryDisplayGamut(CMediaDevice& device, MediaDisplayGamut& gamut);

} // namespace Media
