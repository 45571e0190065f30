// Puts a VC-1 picture's layer into the picture command of any generation: they have the same
// fields in different places.
#pragma once

#include "media/decode/vc1/picture_layer.h"

namespace Media {

template <class Command>
void SetVc1Quantisers(
    Command& command, const SMpegPicture& picture, const SVc1PictureLayer& layer) {
    command.Set(command.kImplicitQuantiser, picture.parameters.bPicOverflowBlocks >> 6 == 0);
    command.Set(command.kQuantiser, layer.quantiser);
    command.Set(command.kQuantiserKinds, layer.quantiserKinds);
    command.Set(command.kAlternateQuantiser, layer.alternateQuantiser);
    command.Set(command.kAlternateQuantiserConfiguration, layer.alternateQuantiserConfiguration);
    command.Set(command.kAlternateQuantiserEdges, layer.alternateQuantiserEdges);
}

template <class Command>
void SetVc1Motion(Command& command, const SMpegPicture& picture, const SVc1PictureLayer& layer) {
    command.Set(command.kScaleFactor, layer.scaleFactor);
    command.Set(command.kForwardDistance, layer.forwardDistance);
    command.Set(command.kBackwardDistance, layer.backwardDistance);
    command.Set(command.kTwoReferences,
        layer.hasTwoReferences || (picture.IsBidirectional() && picture.IsField()));
    command.Set(command.kReferenceFieldPolarity, layer.GetReferenceFieldPolarity(picture));
    command.Set(command.kHasPredictedAnchor, layer.HasPredictedAnchor(picture));
    command.Set(command.kVectorMode, layer.vectorMode);
    command.Set(command.kFastChromaMotion, picture.parameters.bPicSpatialResid8 >> 4 & 1);
    command.Set(command.kSwitchesFourVectors, layer.switchesFourVectors);
    command.Set(command.kVectorRange, layer.vectorRange);
    command.Set(command.kDifferentialVectorRange, layer.differentialVectorRange);
}

template <class Command>
void SetVc1PictureLayer(
    Command& command, const SMpegPicture& picture, const SVc1PictureLayer& layer) {
    constexpr uint32_t kAlways8x8 = 1;
    const bool hasVariableTransforms = picture.parameters.bPicSpatialResid8 & 1;
    SetVc1Quantisers(command, picture, layer);
    SetVc1Motion(command, picture, layer);
    command.Set(command.kFrameCodingMode, layer.frameCodingMode);
    command.Set(command.kPictureType, layer.pictureType);
    command.Set(command.kConditionalOverlap, layer.conditionalOverlap);
    command.Set(command.kBlockPatternTable, layer.blockPatternTable);
    command.Set(command.kDcTable, layer.dcTable);
    command.Set(command.kChromaAcTable, layer.chromaAcTable);
    command.Set(command.kLumaAcTable, layer.lumaAcTable);
    command.Set(command.kMacroblockModeTable, layer.macroblockModeTable);
    command.Set(command.kTransformType, hasVariableTransforms ? layer.transformType : kAlways8x8);
    command.Set(command.kVectorPatternTables, layer.vectorPatternTables);
    command.Set(command.kVectorTable, layer.vectorTable);
    command.Set(command.kHasBitplanes, layer.hasBitplanes);
    command.Set(command.kRawBitplanes, layer.rawBitplanes);
}

} // namespace Media
