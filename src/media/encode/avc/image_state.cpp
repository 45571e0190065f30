#include "media/encode/avc/image_state.h"

#include "commands/video_encode.h"
#include "media/encode/encode_context.h"
#include "media/encode/packing/packing_commands.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

using Packing = AvcPackingFields;

constexpr uint32_t kLargestMacroblockBits = 2700;

constexpr uint32_t Bytes(uint8_t first, uint8_t second, uint8_t third, uint8_t fourth) {
    return first | second << 8 | third << 16 | uint32_t{fourth} << 24;
}

template <class Command>
void DescribePicture(Command& state, const SAvcEncodedPicture& picture) {
    const SEncodePicture& common = *picture.common;
    const SAvcPictureParameters& parameters = *picture.parameters;
    state.Set(state.kFrameMacroblocks, common.size.widthInMbs * common.size.heightInMbs);
    if (common.IsField()) {
        state.Set(state.kStructure,
            common.IsBottomField() ? EAvcStructure::BottomField : EAvcStructure::TopField);
    }
    state.Set(state.kChromaQpOffset, parameters.chromaQpOffset);
    state.Set(state.kSecondChromaQpOffset, parameters.secondChromaQpOffset);
    state.Set(state.kIsField, common.IsField());
    state.Set(state.kFrameMacroblocksOnly, picture.sequence->frameMacroblocksOnly);
    state.Set(state.kTransform8x8, parameters.transform8x8);
    state.Set(state.kDirect8x8Inference, picture.sequence->direct8x8Inference);
    state.Set(state.kConstrainedIntra, parameters.constrainedIntra);
    state.Set(state.kCabac, parameters.usesCabac);
    state.Set(state.kChromaFormat, picture.sequence->chromaFormat);
    state.Set(Packing::kWritesVectors, true);
}

// With rate control, the kernel fills in the sizes that the frame may have.
template <class Command>
void DescribeLimits(Command& state, bool controlsRate, uint32_t pass) {
    state.Set(Packing::kReportedLimits, 0xF);
    state.Set(Packing::kForcesConformance, true);
    state.Set(Packing::kLargestIntraMacroblock, kLargestMacroblockBits);
    state.Set(Packing::kLargestInterMacroblock, kLargestMacroblockBits);
    state.Set(Packing::kQpRaises, controlsRate ? Bytes(8, 6, 4, 2) : Bytes(5, 3, 2, 1));
    state.Set(
        Packing::kQpDrops, controlsRate ? Bytes(0x84, 0x83, 0x82, 0x81) : Bytes(-5, -3, -2, -1));
    state.Set(Packing::kLargestFrameInLargeUnits, !controlsRate);
    state.Set(Packing::kLargestFrame, 1);
    state.Set(Packing::kLargestFrameDelta, 1);
    state.Set(Packing::kReadsMacroblockStatus, pass > 0);
    if (controlsRate && pass > 0) {
        state.Set(Packing::kLaterPassKind, 3);
        state.Set(Packing::kControlsMacroblockRate, true);
        state.Set(Packing::kIsLaterPass, true);
    }
}

Vorn6AvcPicture MakeVorn6State(
    const CMediaDevice& device, const SAvcEncodedPicture& picture, uint32_t pass) {
    constexpr uint32_t kQpRaisesByPass[] = {
        Bytes(8, 6, 4, 2), Bytes(4, 3, 2, 1), Bytes(4, 3, 2, 1), Bytes(2, 2, 1, 1)};
    Vorn6AvcPicture state;
    state.Set(state.kWeightedPrediction, false);
    DescribePicture(state, picture);
    DescribeLimits(state, picture.controlsRate, pass);
    state.Set(state.kWidthInMbs, picture.common->size.widthInMbs);
    state.Set(state.kFrameHeightInMbs, picture.common->size.heightInMbs);
    state.Set(Packing::kLaterPassKind, pass > 0 ? 3 : 0);
    if (picture.controlsRate) {
        state.Set(Packing::kQpRaises, kQpRaisesByPass[pass]);
    } else {
        const bool isLarge = device.IsSet(EAdapterFlag::LargeAvcFrameLimits);
        state.Set(Packing::kLargestFrame, isLarge ? 0x200 : 0x20);
        state.Set(Packing::kLeastFrame, isLarge ? 0x3F : 0);
        state.Set(Packing::kLeastFrameDelta, isLarge ? 0x3F : 0);
    }
    return state;
}

// Whether trellis quantisation is on, and how readily it rounds up.
uint32_t GetTrellis(const SEncoderSetup& setup, const SAvcEncodedPicture& picture) {
    constexpr uint32_t kFastestKernels = 1;
    if (!setup.settings.usesTrellis || !picture.parameters->usesCabac ||
        picture.kernelMode == kFastestKernels)
        return 0;
    switch (picture.sequence->targetUsage) {
    case 1:
        return 0xF;
    case 3:
    case 4:
        return 0xD;
    case 5:
        return 0xC;
    default:
        return 0xE;
    }
}

AvcPicture MakeState(
    const CEncodeContext& context, const SAvcEncodedPicture& picture, uint32_t pass) {
    const bool isVorn7_5 = context.setup.caps.IsVorn7_5();
    AvcPicture state;
    state.Set(state.kLength, context.setup.caps.avcPictureSize / 4 - 2);
    DescribePicture(state, picture);
    DescribeLimits(state, picture.controlsRate, pass);
    state.Set(state.kWidthInMbsMinusOne, picture.common->size.widthInMbs - 1);
    state.Set(state.kFrameHeightInMbsMinusOne, picture.common->size.heightInMbs - 1);
    state.Set(state.kWeightedBipredIdc, picture.parameters->weightedBipredIdc);
    state.Set(state.kWeightedPrediction, picture.parameters->isWeighted);
    state.Set(Packing::kUnpackedVectors, !context.device.IsSet(EAdapterFlag::VariantAvcEncoder));
    if (isVorn7_5)
        state.Set(Packing::kTrellis, GetTrellis(context.setup, picture));
    if (!picture.controlsRate) {
        state.Set(Packing::kLargestFrame, isVorn7_5 ? 0x1FF : 0x20);
        state.Set(Packing::kLeastFrameInLargeUnits, isVorn7_5);
    }
    return state;
}

template <class Lists>
std::span<const uint8_t> BytesOf(const Lists& lists) {
    return {reinterpret_cast<const uint8_t*>(&lists), sizeof lists};
}

void WriteVorn6Matrices(CPackingCommands& commands, const SAvcMatrices& matrices) {
    Vorn6AvcForwardMatrices forward;
    uint32_t entry = 0;
    for (const auto& [values, side] :
        {std::pair(BytesOf(matrices.lists4x4), 4), std::pair(BytesOf(matrices.lists8x8), 8)}) {
        for (uint32_t i = 0; i < values.size(); ++i)
            forward.Set(forward.Entry(entry++), GetReciprocal(values[GetTransposed(i, side)]));
    }
    commands.Write(Vorn6AvcMatrices(BytesOf(matrices).first<sizeof matrices>()), forward);
}

} // namespace

void WriteAvcImageState(CCommandWriter& commands, const CEncodeContext& context,
    const SAvcEncodedPicture& picture, uint32_t pass) {
    if (context.setup.caps.IsVorn6()) {
        commands.Write(MakeVorn6State(context.device, picture, pass));
    } else {
        const AvcPicture state = MakeState(context, picture, pass);
        commands.WriteBytes(&state, context.setup.caps.avcPictureSize);
    }
}

void WriteAvcMatrices(CPackingCommands& commands, const SAvcMatrices& matrices) {
    if (commands.GetDialect().isVorn6)
        return WriteVorn6Matrices(commands, matrices);
    const auto small = BytesOf(matrices.lists4x4);
    // The matrices are in the order of EAvcMatrixKind.
    const std::span<const uint8_t> kinds[] = {small.first(small.size() / 2),
        small.last(small.size() / 2), matrices.lists8x8[0], matrices.lists8x8[1]};
    for (uint32_t kind = 0; kind < std::size(kinds); ++kind)
        commands.WriteMatrix(kind, kinds[kind]);
    for (uint32_t kind = 0; kind < std::size(kinds); ++kind)
        commands.WriteForwardMatrix(kind, kinds[kind]);
}

} // namespace Media
