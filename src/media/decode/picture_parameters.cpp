/*
 * Turns the parameters of a call into a picture with its sizes, its surfaces and, for VC-1, its
 * histories. Parse reads the shape, resolves the picture indices, looks up the references and
 * checks that everything fits. It works on a picture of its own and changes the parser and the
 * caller's picture only after the last check, so a refused call leaves both as they were. What it
 * then stores decides which references the next calls find.
 */
#include "media/decode/picture_parameters.h"

#include <utility>

#include "media/os/guids.h"

namespace Media {

namespace {

constexpr uint32_t kNoPicture = 0xFFFF;

void ReadShape(SMpegPicture& picture) {
    const DXVA_PictureParameters& from = picture.parameters;
    // The intra flag wins if both flags are set.
    picture.coding = from.bPicIntra                ? EPictureCoding::Intra
                     : from.bPicBackwardPrediction ? EPictureCoding::Bidirectional
                                                   : EPictureCoding::Predicted;
    // The two bits can also give 0, which is no enumerator. Parse refuses it.
    picture.structure = EPictureStructure{from.bPicStructure & 3u};
    picture.isSecondField = picture.IsField() && from.bSecondField & 1;
    picture.isInterlacedField = picture.IsField() && !picture.IsProgressive();

    const uint32_t width = from.wPicWidthInMBminus1 + 1;
    const uint32_t height = from.wPicHeightInMBminus1 + 1;
    if (picture.IsAdvancedProfile()) {
        // The advanced profile tells its sizes in pixels.
        picture.widthInMbs = (width - 1) / ((from.bMacroblockWidthMinus1 & 15) + 1) + 1;
        // Both divisions round up. With macroblocks of 16 rows, 1080 rows give 1079 / 16 + 1 = 68,
        // while codedHeight keeps 1080.
        picture.heightInMbs = (height - 1) / ((from.bMacroblockHeightMinus1 & 15) + 1) + 1;
        picture.codedWidth = width;
        picture.codedHeight = height;
    } else {
        picture.widthInMbs = width;
        picture.heightInMbs = height;
        picture.codedWidth = 16 * width;
        // Here the height sent for a field counts the field's rows alone, so 18 macroblock rows
        // stand for a frame of 576 lines.
        picture.codedHeight = 16 * height * (picture.IsField() ? 2 : 1);
    }
    // Rounds up, so that a frame of 17 rows gives a field of 9.
    picture.pictureHeightInMbs =
        picture.isInterlacedField ? (picture.heightInMbs + 1) / 2 : picture.heightInMbs;
}

} // namespace

// The application's feedback number comes split over two bytes: 0x12 in bPicScanFixed and 0x34 in
// bPicScanMethod make 0x1234.
DXVA_Status_VC1 SMpegPicture::MakeStatus() const {
    return {.StatusReportFeedbackNumber =
                uint16_t(parameters.bPicScanFixed << 8 | parameters.bPicScanMethod),
        .wDecodedPictureIndex = parameters.wDecodedPictureIndex,
        .wDeblockedPictureIndex = parameters.wDeblockedPictureIndex,
        .bPicStructure = parameters.bPicStructure,
        .bBufType = 0xFF,
        .bStatus = 0,
        .bReserved8Bits = 0,
        .wNumMbsAffected = 0xFFFF};
}

// Goes on after a match, because the target may also stand in for a reference and so be held more
// than once.
void SMpegPicture::Forget(const D3d::D3DRESOURCE& resource) {
    for (MediaOsSurface* surface : {&target, &forward, &backward, &secondOutput})
        ForgetIfSame(*surface, resource);
}

// An index that loses its surface here is no longer live, so Parse puts the target in its place
// when a later picture refers to it. The histories and the complete indices stay.
void CPictureParser::Forget(const D3d::D3DRESOURCE& resource) {
    for (MediaOsSurface& surface : surfaces_)
        ForgetIfSame(surface, resource);
}

// Gives each role an index that Parse can look up. Pictures that lack a reference get their own
// index for it. For a predicted second field with decoded and forward index 5 after frame 3,
// forward becomes 3 and backward 5.
CPictureParser::SIndices CPictureParser::ResolveIndices(
    const SMpegPicture& picture, uint32_t frameBefore) {
    const DXVA_PictureParameters& from = picture.parameters;
    const uint32_t decoded = from.wDecodedPictureIndex;
    SIndices indices{decoded, from.wDeblockedPictureIndex, from.wForwardRefPictureIndex,
        from.wBackwardRefPictureIndex};
    if (picture.IsIntra()) {
        indices.forward = indices.backward = decoded;
    } else if (picture.IsPredicted()) {
        indices.backward = picture.isSecondField ? decoded : indices.forward;
        // The first field is reached through the target; the other parity lies in the frame before.
        if (picture.isSecondField && indices.forward == decoded)
            indices.forward = frameBefore;
    }
    // The decoded index has nothing to fall back on. If it is 0xFFFF itself, all that lean on it
    // are out of range and Parse refuses the call.
    for (uint32_t* index : {&indices.deblocked, &indices.forward, &indices.backward}) {
        if (*index == kNoPicture)
            *index = decoded;
    }
    return indices;
}

// Surfaces hold whole frames, so the rows of a picture whose height counts one field are doubled
// first: 18 rows need room for 36.
bool CPictureParser::Fits(const SMpegPicture& picture) const {
    const bool countsFieldRows = picture.IsField() && (setup_.standard == ECodecStandard::Mpeg2 ||
                                                          !picture.IsAdvancedProfile());
    const uint32_t columns = std::max(picture.widthInMbs, (picture.codedWidth + 15) / 16);
    const uint32_t rows =
        std::max(picture.heightInMbs * (countsFieldRows ? 2 : 1), (picture.codedHeight + 15) / 16);
    const auto canHold = [&](const MediaOsSurface& surface) {
        return CanHold(surface, columns, rows);
    };
    // Only the video engine needs references laid out like the target.
    const auto canRefer = [&](const MediaOsSurface& reference) {
        return canHold(reference) && (!setup_.usesMfx || IsLaidOutLike(reference, picture.target));
    };
    return columns <= setup_.widthInMbs && rows <= setup_.GetMaxHeightInMbs() &&
           canHold(picture.target) && canRefer(picture.forward) && canRefer(picture.backward) &&
           (!picture.hasSecondOutput || canHold(picture.secondOutput));
}

bool CPictureParser::Parse(const DXVA_PictureParameters& parameters, const MediaOsSurface& target,
    const MediaOsSurface& secondTarget, SMpegPicture& picture) {
    SMpegPicture parsed;
    parsed.parameters = parameters;
    ReadShape(parsed);
    // A second field that comes in several calls has completed its frame with the first of these
    // calls.
    const bool isSentAgain =
        parsed.isSecondField && picture.isSecondField &&
        parameters.wDecodedPictureIndex == picture.parameters.wDecodedPictureIndex;
    // Once a second field has been taken, lastCompleteIndex_ names its own frame. If frame 3 came
    // before frame 5, the first call of the second field finds 3 there and leaves 5. Its next call
    // must take 3 from earlierCompleteIndex_.
    SIndices indices =
        ResolveIndices(parsed, isSentAgain ? earlierCompleteIndex_ : lastCompleteIndex_);
    // The indices subscript surfaces_ and histories_ below, so this must come first.
    if (std::max({indices.decoded, indices.deblocked, indices.forward, indices.backward}) >=
            kIndexCount ||
        parsed.structure < EPictureStructure::TopField ||
        (setup_.guid == kPrivateVc1Guid && !parsed.IsAdvancedProfile()))
        return false;

    const auto findReference = [&](uint32_t& index) {
        if (!surfaces_[index].IsLive())
            index = indices.decoded;
        return index == indices.decoded ? target : surfaces_[index];
    };
    parsed.target = target;
    parsed.forward = findReference(indices.forward);
    parsed.backward = findReference(indices.backward);
    // Needs the indices as findReference left them, and must run before Fits, which checks the
    // second output too.
    if (setup_.standard == ECodecStandard::Vc1)
        ParseVc1(parsed, indices, secondTarget);
    if (!Fits(parsed))
        return false;

    surfaces_[indices.decoded] = target;
    // First fields and bidirectional pictures don't count as complete. A repeated call must not
    // either, or both indices would name the same frame and the one before it would be lost.
    if ((!parsed.IsField() || parsed.isSecondField) && !parsed.IsBidirectional() && !isSentAgain)
        earlierCompleteIndex_ = std::exchange(lastCompleteIndex_, indices.decoded);
    // MPEG-2 pictures have no history, so the pointer is null for them.
    if (parsed.history) {
        parsed.history->isRangeReduced = !parsed.IsAdvancedProfile() && parsed.rangeMapping;
        parsed.history->isProgressive = parsed.IsProgressive();
    }
    picture = parsed;
    return true;
}

void CPictureParser::ParseVc1(
    SMpegPicture& picture, const SIndices& indices, const MediaOsSurface& secondTarget) {
    const DXVA_PictureParameters& from = picture.parameters;
    picture.history = &histories_[indices.decoded];
    picture.forwardHistory = &histories_[indices.forward];
    picture.backwardHistory = &histories_[indices.backward];
    // Interlaced frames have one kind of vectors. Players leave in this byte what the picture
    // before had, but beside parsed macroblocks its last bit says how precise the chroma's vectors
    // are.
    constexpr uint32_t kHalfSampleAndBilinear = 9;
    constexpr uint32_t kBilinear = 8;
    uint32_t precision = from.bMVprecisionAndChromaRelation;
    if (picture.IsAdvancedProfile() && picture.IsInterlacedFrame())
        precision &= setup_.level == EDecodeLevel::Bitstream ? ~kHalfSampleAndBilinear : ~kBilinear;
    // The two forms keep different bits. A value of 9 stays 9 in the first and becomes 2 in the
    // second.
    picture.vectorMode = setup_.caps.IsVorn7() || setup_.caps.IsVorn7_5()
                             ? precision & kHalfSampleAndBilinear
                             : precision >> 2 & 3;
    picture.rangeMapping =
        picture.IsAdvancedProfile() ? from.bPicOBMC : from.bPicDeblocked >> 5 & 1;
    // Mode 0 turns the filter off for all pictures, mode 2 for bidirectional ones only.
    picture.hasInLoopDeblocking = from.bPicDeblocked >> 1 & 1 && setup_.deblockingMode != 0 &&
                                  !(setup_.deblockingMode == 2 && picture.IsBidirectional());
    // A second output is made only if it would differ from the target by its index, its scale or
    // its range. Interlaced fields wait for the second field, when the frame is whole.
    picture.hasSecondOutput =
        secondTarget.IsLive() && (!picture.isInterlacedField || picture.isSecondField) &&
        (indices.deblocked != indices.decoded || picture.GetUpsampling() || picture.rangeMapping);
    if (picture.hasSecondOutput)
        picture.secondOutput = secondTarget;
}

} // namespace Media
