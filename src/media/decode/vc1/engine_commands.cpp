#include "media/decode/vc1/engine_commands.h"

#include "commands/video_vc1_vorn7.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

template <class Command>
void SetQuantisers(Command& command, const SMpegPicture& picture, const SVc1PictureLayer& layer) {
    command.Set(command.kImplicitQuantiser, picture.parameters.bPicOverflowBlocks >> 6 == 0);
    command.Set(command.kQuantiser, layer.quantiser);
    command.Set(command.kQuantiserKinds, layer.quantiserKinds);
    if (!picture.IsAdvancedProfile() &&
        (layer.IsIntra(picture.structure) || layer.IsBi(picture.structure)))
        return;
    command.Set(command.kAlternateQuantiser, layer.alternateQuantiser);
    command.Set(command.kAlternateQuantiserConfiguration, layer.alternateQuantiserConfiguration);
    command.Set(command.kAlternateQuantiserEdges, layer.alternateQuantiserEdges);
}

template <class Command>
void SetMotion(Command& command, const SMpegPicture& picture, const SVc1PictureLayer& layer) {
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
void SetPictureLayer(Command& command, const SMpegPicture& picture, const SVc1PictureLayer& layer) {
    constexpr uint32_t kAlways8x8 = 1;
    const bool hasVariableTransforms = picture.parameters.bPicSpatialResid8 & 1;
    SetQuantisers(command, picture, layer);
    SetMotion(command, picture, layer);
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
    if (layer.hasBitplanes)
        command.Set(command.kRawBitplanes, layer.rawBitplanes);
}

// Where the application has parsed the macroblocks, there is no picture layer to tell.
template <class Command>
void SetPictureKind(Command& command, const SMpegPicture& picture) {
    constexpr uint32_t kUniform = 1;
    const uint32_t frameType = uint32_t(picture.coding) - 1;
    command.Set(command.kPictureType, frameType && picture.IsField() ? frameType + 2 : frameType);
    command.Set(command.kFrameCodingMode,
        picture.IsField() ? 3 - picture.IsTopFieldFirst() : picture.IsInterlacedFrame());
    command.Set(command.kImplicitQuantiser, true);
    command.Set(command.kQuantiserKinds, kUniform);
}

template <class Command>
Command DescribeLongPicture(const SMpegPicture& picture, const SVc1PictureLayer* layer) {
    Command command;
    command.Set(command.kIsSecondField, picture.isSecondField);
    command.Set(command.kOverlap, picture.HasOverlap());
    command.Set(command.kLoopFilter, picture.hasInLoopDeblocking);
    if (layer)
        SetPictureLayer(command, picture, *layer);
    else
        SetPictureKind(command, picture);
    return command;
}

template <class Command>
void SetVorn7Fields(Command& command, const SMpegPicture& picture, uint32_t bitplanePitchMinusOne) {
    command.Set(command.kWidthInMbsMinusOne, picture.widthInMbs - 1);
    command.Set(command.kHeightInMbsMinusOne, picture.pictureHeightInMbs - 1);
    command.Set(command.kIsAdvanced, picture.IsAdvancedProfile());
    command.Set(command.kVectorPrecision, picture.vectorMode);
    command.Set(command.kRoundingControl, picture.parameters.bRcontrol & 1);
    command.Set(command.kBitplanePitchMinusOne, bitplanePitchMinusOne);
}

Vc1ShortPicture DescribeShortPicture(const SMpegPicture& picture) {
    const DXVA_PictureParameters& from = picture.parameters;
    Vc1ShortPicture command;
    command.Set(command.kStructure, uint32_t(picture.structure));
    command.Set(command.kIsSecondField, picture.isSecondField);
    command.Set(command.kIsIntra, picture.IsIntra());
    command.Set(command.kIsBidirectional, picture.IsBidirectional());
    command.Set(command.kTransformTools, from.bPicSpatialResid8);
    command.Set(command.kEntryPointFlags, from.bPicSpatialResid8 >> 3);
    command.Set(command.kSequenceFields, from.bPicOverflowBlocks);
    command.Set(command.kProgressiveType, from.bPicExtrapolation);
    command.Set(command.kOverlap, picture.HasOverlap());
    command.Set(command.kInterlaceFlags, from.bPicDeblockConfined);
    command.Set(command.kSequenceFlags, from.bPicDeblockConfined >> 3);
    return command;
}

template <class Command>
Command DescribeSlice(const SVc1Slice& slice) {
    Command command;
    command.Set(command.kSize, slice.size);
    command.Set(command.kStart, slice.start);
    command.Set(command.kFirstBit, slice.firstBit);
    command.Set(command.kRow, slice.firstRow);
    command.Set(command.kNextRow, slice.endRow);
    return command;
}

} // namespace

void WriteVc1Picture(CVideoCommands& commands, const SDecoderSetup& setup,
    const SMpegPicture& picture, const SVc1PictureLayer& layer, uint32_t bitplanePitchMinusOne) {
    const SVc1PictureLayer* parsed = setup.level == EDecodeLevel::Bitstream ? &layer : nullptr;
    if (commands.GetDialect().isVorn6) {
        auto command = DescribeLongPicture<Vorn6Vc1Picture>(picture, parsed);
        command.Set(command.kWidthInMbs, picture.widthInMbs);
        command.Set(command.kHeightInMbs, parsed || !picture.IsField()
                                              ? picture.pictureHeightInMbs
                                              : (picture.heightInMbs + 1) / 2);
        if (parsed && layer.hasBitplanes)
            command.Set(command.kBitplanePitchMinusOne, bitplanePitchMinusOne);
        commands.Write(command);
    } else if (setup.usesShortSlices) {
        Vc1ShortPicture command = DescribeShortPicture(picture);
        SetVorn7Fields(command, picture, bitplanePitchMinusOne);
        commands.Write(command);
    } else {
        auto command = DescribeLongPicture<Vc1Picture>(picture, parsed);
        SetVorn7Fields(command, picture, bitplanePitchMinusOne);
        commands.Write(command);
    }
}

void WriteVc1Slice(CVideoCommands& commands, SVc1Slice slice) {
    if (!slice.size && commands.GetDevice().IsSet(EAdapterFlag::ZeroEmptySlices))
        slice.start = 0;
    if (commands.GetDialect().isVorn6)
        commands.Write(DescribeSlice<Vorn6Vc1SliceData>(slice));
    else
        commands.Write(DescribeSlice<Vc1SliceData>(slice));
}

} // namespace Media
