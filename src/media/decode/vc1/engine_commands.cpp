#include "media/decode/vc1/engine_commands.h"

#include "commands/video_vc1_vorn7.h"
#include "media/decode/vc1/picture_layer_fields.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

template <class Command>
void SetPictureLayer(Command& command, const SMpegPicture& picture, SVc1PictureLayer layer) {
    // Only in the advanced profile may the quantiser vary within an intra picture. In the others
    // these settings are cleared.
    if (!picture.IsAdvancedProfile() && layer.IsIntraFrame()) {
        layer.alternateQuantiser = 0;
        layer.alternateQuantiserConfiguration = layer.alternateQuantiserEdges = 0;
    }
    if (!layer.hasBitplanes)
        layer.rawBitplanes = UINT8_MAX;
    SetVc1PictureLayer(command, picture, layer);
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
    // The coefficients need the quantiser no more, but the loop filter goes by it.
    command.Set(command.kQuantiser, picture.parameters.bReservedBits);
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
