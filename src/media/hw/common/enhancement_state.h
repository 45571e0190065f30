// The state of the colour pipeline behind the denoiser: skin tones, the contrast curve and the
// saturation of six hues. Generations 6, 7 and 7.5 read more and more of the same words.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "commands/field.h"

namespace Media {

// Four straight pieces over 10-bit luma.
struct SToneCurve {
    std::array<uint16_t, 5> points{};
    std::array<uint16_t, 5> levels{}; // what each of the points becomes
    std::array<uint16_t, 4> slopes{};
};

struct EnhancementState : V6HDL::Record<80> {
    // At first skin is detected, and nothing is changed.
    EnhancementState();

    std::span<const std::byte> GetBytes(uint32_t generation) const;

    void SetSkinDetection(bool isOn);
    void EnableSkinTones();
    // Levels go up to 9. The state begins with 3, and a level of 0 leaves it alone.
    void SetSkinToneLevel(uint32_t level);
    void EnableContrast();
    void SetToneCurve(const SToneCurve& curve);
    // The factors are for magenta, red, yellow, green, cyan and blue.
    void SetSaturations(const std::array<uint8_t, 6>& factors);
};

} // namespace Media
