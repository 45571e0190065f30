#include "media/encode/mpeg2/picture_state.h"

#include "commands/video_mpeg2.h"
#include "media/encode/packing/packing_commands.h"
#include "media/hw/common/scan_tables.h"

namespace Media {

namespace {

using V6HDL::Mpeg2Picture;

// The picture's state must say what the picture's header says.
Mpeg2Picture CodecHal_Mpeg2EncSetPakPictureState(
    const SEncodeGeometry& size, const SMpeg2PictureParameters& picture, bool isRepeatedPass) {
    Mpeg2Picture state;
    for (uint32_t which = 0; which < 4; ++which)
        state.Set(state.FCode(which), picture.GetFCode(which));
    state.Set(state.kIntraDcPrecision, picture.intraDcPrecision);
    state.Set(state.kStructure, uint32_t(EEncodeStructure::Frame));
    state.Set(state.kTopFieldFirst, picture.IsTopFieldFirst());
    state.Set(state.kCodingFlags,
        picture.alternateScan | picture.intraVlcFormat << 1 | picture.quantiserScaleType << 2 |
            picture.hasConcealmentVectors << 3 | picture.HasFramePredictionOnly() << 4);
    state.Set(state.kCodingType, uint32_t(picture.type));
    state.Set(state.kWidthInMbsMinusOne, size.widthInMbs - 1);
    state.Set(state.kFrameHeightInMbsMinusOne, size.heightInMbs - 1);
    state.Set(state.kReadsMacroblockStatus, isRepeatedPass);
    state.Set(state.kControlsMacroblockRate, isRepeatedPass);
    state.Set(state.kIsRepeatedPass, isRepeatedPass);
    return state;
}

std::array<uint8_t, 64> GetRasterMatrix(const SMpeg2Matrices& matrices, uint32_t kind) {
    std::array<uint8_t, 64> raster = kMpeg2DefaultIntraMatrix;
    if (matrices[kind]) {
        for (uint32_t i = 0; i < raster.size(); ++i)
            raster[kZigZag8x8[i]] = (*matrices[kind])[i];
    } else if (kind != 0) {
        raster.fill(kMpeg2DefaultNonIntraValue);
    }
    return raster;
}

} // namespace

void WriteMpeg2PictureState(CPackingCommands& commands, const SEncodeGeometry& size,
    const SMpeg2PictureParameters& picture, const SMpeg2Matrices& matrices, bool isRepeatedPass) {
    const std::array raster = {GetRasterMatrix(matrices, 0), GetRasterMatrix(matrices, 1)};
    commands.Write(CodecHal_Mpeg2EncSetPakPictureState(size, picture, isRepeatedPass));
    for (const uint32_t kind : {0, 1})
        commands.WriteMatrix(kind, raster[kind]);
    for (const uint32_t kind : {0, 1})
        commands.WriteForwardMatrix(kind, raster[kind]);
}

void WriteMpeg2SequenceEnd(CPackingCommands& commands, bool writesEndCode) {
    constexpr uint8_t kEndCode[] = {0, 0, 1, 0xB7};
    commands.Insert(kEndCode, writesEndCode ? 32 : 8, {.isLastHeader = true, .endsSlice = true});
}

} // namespace Media
