#include "media/encode/avc/parameter_checks.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "media/encode/avc/level_limits.h"
#include "media/os/media_device.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr int32_t kLargestQp = 51;

void SettleRate(const CMediaDevice& device, SAvcSequenceParameters& sequence) {
    constexpr uint16_t kUsualAccuracy = 30;
    constexpr uint16_t kUsualConvergence = 150;
    const bool isExtended = device.IsSet(EAdapterFlag::ExtendedRateControl);
    if (sequence.rateMethod == ERateMethod::Average && !isExtended)
        sequence.rateMethod = ERateMethod::Variable;
    const bool isAverage = sequence.rateMethod == ERateMethod::Average;
    sequence.accuracy = isAverage && sequence.accuracy
                            ? std::clamp<uint16_t>(sequence.accuracy, 5, 100)
                            : kUsualAccuracy;
    sequence.convergence = isAverage && sequence.convergence
                               ? std::clamp<uint16_t>(sequence.convergence, 70, 500)
                               : kUsualConvergence;
    if (!isExtended || sequence.rateMethod == ERateMethod::Constant ||
        !WantsRateControl(device, sequence))
        sequence.resetsRateControl = false;
}

// Cropping counts in chroma samples, and in a field's rows where there may be fields.
void CropToRawSize(SAvcSequenceParameters& sequence) {
    const SEncodeGeometry size = GetAvcGeometry(sequence);
    const uint32_t across = sequence.chromaFormat ? 2 : 1;
    const uint32_t down = across * (sequence.frameMacroblocksOnly ? 1 : 2);
    sequence.hasCropping = size.GetWidth() != size.rawWidth || size.GetHeight() != size.rawHeight;
    sequence.cropLeft = sequence.cropTop = 0;
    sequence.cropRight = (size.GetWidth() - size.rawWidth) / across;
    sequence.cropBottom = (size.GetHeight() - size.rawHeight) / down;
}

bool FitsPictureType(EAvcSliceClass slice, EPictureType picture) {
    return slice == EAvcSliceClass::I ||
           (slice == EAvcSliceClass::P && picture != EPictureType::I) ||
           (slice == EAvcSliceClass::B && picture == EPictureType::B);
}

// Whether the picture would refer to lines that it has itself written anew: nobody could decode
// that.
bool IsOverwritten(const SEncodePicture& picture, const SAvcReference& reference, uint8_t fields) {
    return picture.IsPacked() && reference.reconstructed == picture.reconstructed &&
           fields & uint8_t(picture.structure);
}

// A list may end with places that name nothing, as a decoder's does while it has few references.
bool HasUsableList(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice, uint32_t list) {
    const SEncodePicture& common = *picture.common;
    // The stream has room for so many fields, and for half as many frames.
    if (slice.countsMinusOne[list] >= slice.kListLength / (common.IsField() ? 1 : 2))
        return false;
    const std::span entries(slice.lists[list], slice.countsMinusOne[list] + 1);
    const auto namesOne = [](SAvcPictureEntry entry) { return entry.index != entry.kNone; };
    if (common.IsPacked() &&
        !(picture.FindReference(entries[0]) && std::ranges::is_partitioned(entries, namesOne)))
        return false;
    return std::ranges::all_of(entries, [&](SAvcPictureEntry entry) {
        if (entry.index == entry.kNone)
            return true;
        const SAvcReference* reference = picture.FindReference(entry);
        const uint8_t fields = !common.IsField() ? 3 : entry.flag ? 2 : 1;
        return reference && (!reference->held || (reference->held->fields & fields) == fields) &&
               !IsOverwritten(common, *reference, fields);
    });
}

// An IDR picture refers to nothing and is kept. A long-term field can't be one: the decoder of its
// second field isn't told how long to keep it.
bool CanBeIdr(const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice) {
    return picture.parameters->isReference && picture.common->type == EPictureType::I &&
           !(slice.becomesLongTerm && picture.common->IsField());
}

bool HasWritableHeader(const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice) {
    constexpr uint32_t kLargestDenominator = 7;
    constexpr int32_t kLargestFilterOffset = 6;
    return slice.pictureId == picture.parameters->id && slice.macroblockCount > 0 &&
           uint32_t{slice.firstMacroblock} + slice.macroblockCount <=
               picture.common->GetMacroblockCount() &&
           std::max(slice.lumaLog2Denominator, slice.chromaLog2Denominator) <=
               kLargestDenominator &&
           (!picture.parameters->isIdr || CanBeIdr(picture, slice)) && slice.cabacInitIdc <= 2 &&
           slice.disableDeblockingIdc <= 2 &&
           std::max(std::abs(slice.alphaOffset), std::abs(slice.betaOffset)) <=
               kLargestFilterOffset;
}

} // namespace

SEncodeGeometry GetAvcGeometry(const SAvcSequenceParameters& sequence) {
    const uint32_t rows = CountMacroblocks(sequence.height);
    return {sequence.width, sequence.height, CountMacroblocks(sequence.width),
        sequence.frameMacroblocksOnly ? rows : (rows + 1) & ~1u};
}

uint32_t GetMostHeldFrames(const SAvcSequenceParameters& sequence, const SAvcVuiParameters& vui) {
    const SEncodeGeometry size = GetAvcGeometry(sequence);
    const uint32_t count = sequence.referenceCount;
    uint32_t most =
        std::min(2 * count, GetMostAvcFrames(sequence.level, size.widthInMbs * size.heightInMbs));
    if (sequence.hasVui && vui.hasRestrictions)
        most = std::min<uint32_t>(most, vui.bufferedFrames);
    return std::min(std::max(most, count), CAvcHeldFrames::kMostFrames);
}

bool WantsRateControl(const CMediaDevice& device, const SAvcSequenceParameters& sequence) {
    using enum ERateMethod;
    if (device.IsSet(EAdapterFlag::NoSecondLevelVideoBatches) || !sequence.targetKbps ||
        !sequence.framesPer100Seconds)
        return false;
    const ERateMethod method = sequence.rateMethod;
    const bool hasBuffer = sequence.initialFullness && sequence.bufferSize && sequence.maxKbps;
    return method == Average ||
           (hasBuffer && (method == Constant || method == Variable || method == Conference));
}

bool SettleAvcSequence(
    const CMediaDevice& device, const SEncoderSetup& setup, SAvcSequenceParameters& sequence) {
    constexpr uint32_t kLargestLog2Minus4 = 12;
    constexpr uint8_t kLeastLevelWithDirect8x8 = 30;
    const uint8_t profile = sequence.profile;
    if (sequence.id >= sequence.kIdCount ||
        (profile != kAvcBaseline && profile != kAvcMain && profile != kAvcHigh) ||
        sequence.width == 0 || CountMacroblocks(sequence.width) > setup.widthInMbs ||
        sequence.height == 0 || CountMacroblocks(sequence.height) > setup.heightInMbs ||
        sequence.log2MaxFrameNumMinus4 > kLargestLog2Minus4 ||
        sequence.log2MaxOrderCountLsbMinus4 > kLargestLog2Minus4 || sequence.orderCountType > 2)
        return false;
    if (profile != kAvcHigh)
        sequence.hasMatrices = sequence.hasLists = false;
    if (profile != kAvcHigh || sequence.chromaFormat > 1)
        sequence.chromaFormat = 1;
    // The standard leaves no choice for streams with fields, nor from this level on.
    if (!sequence.frameMacroblocksOnly || sequence.level >= kLeastLevelWithDirect8x8)
        sequence.direct8x8Inference = true;
    if (!sequence.hasCropping)
        CropToRawSize(sequence);
    SettleRate(device, sequence);
    return true;
}

bool SettleAvcPicture(SAvcPictureParameters& picture) {
    constexpr int32_t kQpForNone = 25;
    picture.qp = picture.qp < 0 ? kQpForNone : std::min<int32_t>(picture.qp, kLargestQp);
    return picture.id < picture.kIdCount && picture.sequenceId < SAvcSequenceParameters::kIdCount &&
           !(picture.coding & picture.kUnsupportedCoding) && picture.type >= EPictureType::I &&
           picture.type <= EPictureType::B && picture.weightedBipredIdc <= 2 &&
           std::ranges::max(picture.defaultCountsMinusOne) < SAvcSliceParameters::kListLength;
}

void DropHighProfileTools(SAvcPictureParameters& picture) {
    picture.transform8x8 = picture.hasMatrices = picture.hasLists = false;
    picture.secondChromaQpOffset = 0;
}

bool FitToSequence(const SAvcSequenceParameters& sequence, SAvcPictureParameters& picture) {
    constexpr int32_t kLargestChromaOffset = 12;
    if (sequence.profile != kAvcHigh) {
        DropHighProfileTools(picture);
        // A decoder takes the second offset for the same as the first.
        picture.secondChromaQpOffset = picture.chromaQpOffset;
    }
    return !(picture.coding & picture.kField && sequence.frameMacroblocksOnly) &&
           std::max(std::abs(picture.chromaQpOffset), std::abs(picture.secondChromaQpOffset)) <=
               kLargestChromaOffset;
}

std::optional<uint32_t> GetSliceRows(uint32_t pictureRows, uint32_t sliceCount) {
    constexpr uint32_t kTallestSlice = 128;
    if (sliceCount == 1 && pictureRows <= kTallestSlice)
        return std::bit_ceil(pictureRows);
    for (uint32_t rows = 1; sliceCount > 1 && rows < kTallestSlice; rows *= 2) {
        const uint32_t beforeLast = (sliceCount - 1) * rows;
        if (2 * beforeLast > pictureRows) {
            const bool fits = pictureRows > beforeLast && pictureRows - beforeLast <= rows;
            return fits ? std::optional(rows) : std::nullopt;
        }
    }
    return std::nullopt;
}

bool SettleAvcSlice(const SAvcEncodedPicture& picture, SAvcSliceParameters& slice) {
    constexpr uint32_t kLargestType = 9;
    const SAvcPictureParameters& parameters = *picture.parameters;
    if (slice.type > kLargestType || !FitsPictureType(slice.GetClass(), parameters.type) ||
        slice.pictureId >= parameters.kIdCount ||
        (picture.common->IsPacked() && !HasWritableHeader(picture, slice)))
        return false;
    for (uint32_t list = 0; list < slice.GetListCount(); ++list) {
        if (!HasUsableList(picture, slice, list))
            return false;
        if (slice.countsMinusOne[list] != parameters.defaultCountsMinusOne[list])
            slice.overridesCounts = true;
    }
    // The kernels go by the picture's type, and also read lists that this slice lacks.
    for (uint32_t list = slice.GetListCount(); list < 2; ++list) {
        slice.countsMinusOne[list] = 0;
        std::ranges::fill(slice.lists[list], SAvcPictureEntry{SAvcPictureEntry::kNone, 0});
    }
    slice.qpDelta = std::clamp(parameters.qp + slice.qpDelta, 0, kLargestQp) - parameters.qp;
    return true;
}

} // namespace Media
