// What the name of a render-target write says about its message.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

// The kind of message, by the numbers in its descriptor.
enum class ERenderTargetMessage : uint32_t {
    SixteenPixels = 0,
    // Writes one colour to sixteen pixels.
    Replicated = 1,
    // The two DualSource messages write two colours for each pixel, which the blending combines.
    // Each is for half of sixteen pixels.
    DualSourceLow = 2,
    DualSourceHigh = 3,
    EightPixels = 4,
};

struct SRenderTargetWriteForm {
    ERenderTargetMessage message = {};
    bool hasSourceZeroAlpha = false;
    bool hasOutputMask = false;
    bool hasColor = true;
    bool hasSourceDepth = false;
    // Whether the message writes a clear value as it is.
    bool isFastClear = false;

    constexpr bool operator==(const SRenderTargetWriteForm&) const = default;
    constexpr bool IsReplicatedData() const { return message == ERenderTargetMessage::Replicated; }
    constexpr bool IsDualSource() const {
        return message == ERenderTargetMessage::DualSourceLow ||
               message == ERenderTargetMessage::DualSourceHigh;
    }
};

// Answers nothing for an opcode that is no render-target write.
std::optional<SRenderTargetWriteForm> GetRenderTargetWriteForm(EPixelOpcode opcode);
// Answers nothing for a form that no message has.
std::optional<EPixelOpcode> FindRenderTargetWrite(const SRenderTargetWriteForm& form);

} // namespace Dovr3D
