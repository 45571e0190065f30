// Messages to the sampler: what it can be asked for, and in which order a message carries its
// parameters.
//
// Pixel and compute shaders sample for each channel by itself: a parameter fills a register for
// every eight channels. The vertex side has vectors: four parameters to a register, a vector for
// each half.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

// What the sampler is asked for, by the numbers in the message's descriptor.
enum class ESamplerMessage : uint32_t {
    Sample = 0,
    SampleWithBias = 1,
    SampleLevel = 2,
    Compare = 3,
    SampleWithGradients = 4,
    CompareWithBias = 5,
    CompareLevel = 6,
    Load = 7,
    Gather = 8,
    LevelOfDetail = 9,
    ResourceInfo = 10,
    SampleInfo = 11,
    SampleAndKill = 12, // answers, too, which pixels are left
    // The messages from here on exist from generation 7 on.
    GatherCompare = 16,
    GatherWithOffsets = 17,
    GatherCompareWithOffsets = 18,
    CompareWithGradients = 20,
    LoadControl = 29, // answers how a pixel's samples are stored, as LoadSample needs to know
    LoadSample = 30,
};

// Whether the sampler compares the coordinates of four pixels to choose the level.
constexpr bool TakesLevelFromNeighbours(ESamplerMessage message) {
    switch (message) {
    case ESamplerMessage::Sample:
    case ESamplerMessage::SampleWithBias:
    case ESamplerMessage::SampleAndKill:
    case ESamplerMessage::Compare:
    case ESamplerMessage::CompareWithBias:
    case ESamplerMessage::LevelOfDetail:
        return true;
    default:
        return false;
    }
}

// The message's width, by the numbers in its descriptor.
enum class ESamplerWidth : uint32_t { Vectors = 0, EightChannels = 1, SixteenChannels = 2 };

enum class ESampleParameter : uint8_t {
    None,
    // The coordinates, in their order. An array's layer follows the last coordinate, so only a cube
    // array has it as the fourth.
    U,
    V,
    R,
    Fourth,
    Level, // or the bias
    Reference,
    OffsetU,
    OffsetV,
    SampleIndex,
    Control, // the answer of LoadControl
    // The gradients: how each coordinate changes along x and y.
    UAlongX,
    UAlongY,
    VAlongX,
    VAlongY,
    RAlongX,
    RAlongY,
};

enum class ESampleOrder : uint8_t {
    CoordinatesFirst, // in messages for vectors, and in all of generation 6
    ValuesFirst,      // in messages for channels from generation 7 on
};

// The parameters of a message, in its order. Behind the last one stands None.
using CSampleParameters = std::array<ESampleParameter, 12>;

// Answers all parameters that the message can carry. A message may end early: the sampler takes the
// rest as 0. In between nothing can be left out.
const CSampleParameters& GetSampleParameters(ESamplerMessage message, ESampleOrder order);
// Answers the parameter's place in the list, or the list's length when it is not there.
uint32_t FindSampleParameter(const CSampleParameters& parameters, ESampleParameter parameter);

// The type that a parameter's modifiers take it for.
EUType GetSampleParameterType(ESamplerMessage message, ESampleParameter parameter);

// Offsets are in texels, from -8 to 7.
struct STexelOffsets {
    int32_t u = 0;
    int32_t v = 0;
    int32_t r = 0;

    bool AreZero() const { return !(u | v | r); }
};

// The one element of a message's header that is not the thread's own.
inline constexpr uint32_t kSampleHeaderElement = 2;
constexpr uint32_t PackSampleHeader(
    const STexelOffsets& offsets, uint32_t gatherChannel = 0, uint32_t droppedChannels = 0) {
    return (offsets.r & 0xF) | (offsets.v & 0xF) << 4 | (offsets.u & 0xF) << 8 |
           (droppedChannels & 0xF) << 12 | (gatherChannel & 3) << 16;
}

} // namespace Dovr3D
