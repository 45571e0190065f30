// The media objects of a phase: one for each block of the target, which says what each layer covers
// of it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "commands/command_writer.h"
#include "media/hw/common/compositing_kernel.h"
#include "media/hw/common/non_linear_stretch.h"

namespace Media {

class MediaHwInterface;

// All that the objects depend on.
struct SBlockObjects {
    // How the phase's only layer is stretched; the objects then also carry its position in the
    // source. Positions and steps are fractions of the surface.
    struct SStretch {
        // The step across the block at this column, in which the curve may go on to its next step.
        float GetStep(int32_t x) const;

        bool operator==(const SStretch&) const = default;

        SNonLinearStretch curve;
        int32_t left = 0;
        float scale = 1;  // the part of the surface that is shown
        float origin = 0; // at the target's left edge
    };

    uint32_t GetInlineSize() const;
    uint64_t GetSize(const MediaHwInterface& hw) const;
    void Write(V6HDL::CCommandWriter& batch, const MediaHwInterface& hw) const;

    bool operator==(const SBlockObjects&) const = default;

    uint32_t descriptor = 0;
    RECT target{};
    uint32_t layerCount = 0;
    std::array<RECT, kLayersInPhase> layers{};
    float firstStep = 0; // across the first layer; those of the others are multiples of it
    std::optional<SStretch> stretch;
};

} // namespace Media
