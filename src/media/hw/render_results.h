// What a hardware context tells of the frames that it has rendered.
#pragma once

#include <array>

#include "media/hw/common/measurement_registers.h"
#include <cstdint>

#include "media/hw/layer.h"

namespace Media {

enum class EDeinterlaceMethod : uint32_t { None, WithoutReference = 2, Adaptive, Film };

// What was done to the primary video of the last frame.
struct SRenderResults {
    EDeinterlaceMethod deinterlace = EDeinterlaceMethod::None;
    EScalingMode scalingMode = EScalingMode::None;
    bool wasDenoised = false;
    bool wasChromaDenoised = false;
    bool wasEnhanced = false;
    bool wasStabilized = false;
    bool wasRateConverted = false;
    bool wasSharpened = false;
    bool wasStretched = false;
    bool wasScaledByFields = false;
};

struct SFilmModeResult {
    uint32_t cadence = 0;
    bool isRepeatedField = false;
};

// The words of FrameMeasurements that tell of fields: all before those of the noise.
using FieldStatistics = std::array<uint32_t, Measurement::kNoiseSum>;

struct SFrameStatistics {
    bool hasValues = false;
    FieldStatistics values{}; // divided by the count of pixels
    EFrameKind frameKind = EFrameKind::Progressive;
};

// The status of a blt as the GPU writes it and the client reads it.
struct SRenderStatus {
    enum class EState : uint32_t { Done, Pending, NotSubmitted };

    uint32_t id;
    EState state;
    uint32_t completedId;
    uint32_t unused[3];
};
static_assert(sizeof(SRenderStatus) == 24);

} // namespace Media
