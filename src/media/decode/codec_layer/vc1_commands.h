// The codec layer's commands for VC-1 on generation 6.
// No caller reaches this: the layer has no decoder for VC-1.
#pragma once

#include "commands/video_vc1.h"
#include "media/decode/codec_layer/hw_interface.h"
#include "media/decode/vc1/picture_layer.h"

namespace Media {

struct SCodecVc1Picture {
    EPictureStructure structure = EPictureStructure::Frame;
    bool isInterlacedFrame = false;
    bool isSecondField = false;
    bool isTopFieldFirst = true;
    uint32_t width = 0;
    uint32_t height = 0;
    bool isAdvancedProfile = false;
    bool hasOverlap = false;
    bool hasLoopFilter = false;
    bool hasFastChromaMotion = false;
    bool hasImplicitQuantiser = false;
    bool hasVariableTransform = false;
    bool roundingControl = false;
    uint32_t predictionVectorMode = 0;
    // Whether the picture compensates the intensity of its reference, and with which scale and
    // shift. In a field picture their high byte is for the top field, and the low one for the
    // bottom field.
    bool compensatesIntensity = false;
    uint16_t lumaScale = 0;
    uint16_t lumaShift = 0;
    SVc1PictureLayer layer;
};

// The histories of the picture and its references, some of which may be the same.
struct SCodecVc1Histories {
    SVc1History& current;
    SVc1History& forward;
    SVc1History& backward;
};

struct SCodecVc1Slice {
    uint32_t start;
    uint32_t size;
    uint32_t bitOffset;
    uint32_t row;
    uint32_t nextRow;
};

uint32_t GetVc1IntensityCompensationFlags(
    const SCodecVc1Picture& picture, const SCodecVc1Histories& histories);
V6HDL::Vorn6Vc1Picture DescribeVc1PictureState(const SCodecVc1Picture& picture, ECodecMode mode);
// Also notes in the histories what this picture compensates.
V6HDL::Vorn6Vc1Prediction DescribeVc1PredictionPipeState(
    const SCodecVc1Picture& picture, const SCodecVc1Histories& histories);
V6HDL::Vorn6Vc1SliceData DescribeVc1BitstreamObject(
    const SCodecVc1Slice& slice, bool zeroesEmptySlices);
bool WriteVc1DirectModeState(
    CVideoCommands& commands, const MediaOsResource& read, const MediaOsResource& written);

} // namespace Media
