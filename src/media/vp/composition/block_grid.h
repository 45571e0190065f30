// The media objects of a composition: one for each block of the target. They depend on nothing but
// this record, so it is also the key under which their batch is kept.
#pragma once

#include <array>
#include <cstdint>

#include "commands/command_writer.h"
#include "media/hw/compositor/block_objects.h"
#include "media/hw/renderer/pipeline_record.h"

namespace Media {

struct SCompositionGrid {
    // Where each layer is sampled for the pixel at the origin, and from one pixel to the next.
    struct SPositions {
        bool operator==(const SPositions&) const = default;

        LayerFloats x{}, y{}, stepX{}, stepY{};
    };

    uint64_t GetSize(const MediaPipelineRecord& pipeline) const;
    void Write(V6HDL::CCommandWriter& batch, const MediaPipelineRecord& pipeline) const;

    bool operator==(const SCompositionGrid&) const = default;

    uint32_t descriptor = 0;
    RECT area{}; // inside the target's surface
    int32_t blockHeight = 0;
    // The newer kernels are told what each layer covers, and how the first layer's position moves
    // on.
    std::array<RECT, kLayersInPhase> layers{};
    float firstStep = 0;
    // The older kernels are told where in its source each layer is.
    std::optional<SPositions> positions;
};

} // namespace Media
