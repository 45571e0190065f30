#include "media/decode/avc/avc_picture.h"

#include <cstring>

#include "media/hw/common/scan_tables.h"
#include "media/os/guids.h"

namespace Media {

namespace {

// A value of Reserved16Bits: the application's lists name every picture that is still needed.
constexpr uint16_t kCompleteListsMark = 0x534C;

constexpr uint32_t kChroma420 = 1;

} // namespace

DXVA_Status_H264 SAvcPicture::MakeStatus() const {
    return {.StatusReportFeedbackNumber = parameters.StatusReportFeedbackNumber,
        .CurrPic = {uint8_t(parameters.CurrPic.GetIndex() | IsBottomField() << 7)},
        .field_pic_flag = IsField(),
        .bDXVA_Func = 1,
        .bBufType = 0xFF,
        .bStatus = 0,
        .bReserved8Bits = 0,
        .wNumMbsAffected = 0xFFFF};
}

SAvcScalingLists::SAvcScalingLists() {
    std::memset(lists4x4, 16, sizeof lists4x4);
    std::memset(lists8x8, 16, sizeof lists8x8);
}

bool SAvcScalingLists::Load(const DXVA_Qmatrix_H264* lists) {
    if (!lists)
        return false;
    for (uint32_t i = 0; i < sizeof lists4x4; ++i)
        lists4x4[i / 16][kZigZag4x4[i % 16]] = lists->bScalingLists4x4[i / 16][i % 16];
    for (uint32_t i = 0; i < sizeof lists8x8; ++i)
        lists8x8[i / 64][kZigZag8x8[i % 64]] = lists->bScalingLists8x8[i / 64][i % 64];
    return true;
}

void CAvcParser::Forget(const D3d::D3DRESOURCE& resource) {
    ForgetIfSame(picture_.target, resource);
    for (SAvcFrame& frame : frames_)
        ForgetIfSame(frame.surface, resource);
}

const SAvcFrame& CAvcParser::GetReference(DXVA_PicEntry_H264 entry) const {
    uint32_t index = entry.GetIndex();
    // The application's own list counts here, not `references`: a slice may name the second
    // position of a picture that is listed twice.
    if (setup_.IsPublicAvc())
        index =
            picture_.parameters.RefFrameList[index < kAvcFrameStoreCount ? index : 0].GetIndex();
    return frames_[index == SAvcPicture::kNoReference ? 0 : index];
}

bool CAvcParser::HasSurfaces() const {
    return picture_.target.IsLive() && std::ranges::all_of(picture_.references, [&](uint8_t index) {
        return index == SAvcPicture::kNoReference || frames_[index].surface.IsLive();
    });
}

bool CAvcParser::Fits(const SAvcPicture& picture, const MediaOsSurface& surface) const {
    return CanHold(surface, picture.widthInMbs, picture.heightInMbs) &&
           (!setup_.usesMfx || IsLaidOutLike(surface, picture.target));
}

bool CAvcParser::IsSentAgain(const SAvcPicture& picture) const {
    return isPictureOpen_ && picture.target == picture_.target &&
           picture.parameters.CurrPic.bPicEntry == picture_.parameters.CurrPic.bPicEntry &&
           picture.parameters.field_pic_flag() == picture_.IsField();
}

bool CAvcParser::ReadShape(SAvcPicture& picture) const {
    const DXVA_PicParams_H264_Common& from = picture.parameters;
    // The chroma of richer formats would reach beyond the surface.
    if (from.chroma_format_idc() > kChroma420)
        return false;
    picture.coding = from.IntraPicFlag() ? EPictureCoding::Intra : EPictureCoding::Predicted;
    picture.widthInMbs = from.wFrameWidthInMbsMinus1 + 1;
    picture.pictureHeightInMbs = picture.heightInMbs = from.wFrameHeightInMbsMinus1 + 1;
    if (from.field_pic_flag()) {
        if (picture_.IsField() && setup_.usesMfx && !setup_.usesCodecLayer)
            picture.heightInMbs += picture.heightInMbs % 2;
        picture.structure =
            from.CurrPic.GetFlag() ? EPictureStructure::BottomField : EPictureStructure::TopField;
        picture.isSecondField = picture_.IsField() && !picture_.isSecondField &&
                                picture_.structure != picture.structure &&
                                picture_.parameters.CurrPic.GetIndex() == from.CurrPic.GetIndex();
        picture.isInterlacedField = true;
        picture.pictureHeightInMbs = (picture.heightInMbs + 1) / 2;
    }
    picture.codedWidth = 16 * picture.widthInMbs;
    picture.codedHeight = 16 * picture.heightInMbs;
    return picture.widthInMbs <= setup_.widthInMbs &&
           picture.heightInMbs <= setup_.GetMaxHeightInMbs() && Fits(picture, picture.target);
}

bool CAvcParser::Parse(const DXVA_PicParams_H264_Common& parameters, const MediaOsSurface& target) {
    SAvcPicture picture;
    picture.parameters = parameters;
    picture.target = target;
    if (!ReadShape(picture))
        return false;
    const bool isSentAgain = IsSentAgain(picture);
    if (isSentAgain) {
        picture.isSecondField = picture_.isSecondField;
        picture.isContinued = picture_.isContinued;
    }
    picture.vectorSlot = picture_.vectorSlot;
    picture_ = picture;
    isPictureOpen_ = true;
    hasSeenFields_ |= picture.IsField();
    SAvcFrame& current = frames_[parameters.CurrPic.GetIndex()];
    current.surface = target;

    const bool isBitstream = KeepsVectors();
    const bool listsTellAll =
        isBitstream &&
        (setup_.usesCodecLayer || picture.parameters.Reserved16Bits == kCompleteListsMark ||
            setup_.IsPublicAvc() || setup_.guid == kAvcVldVariantGuid);
    if (isBitstream && !isSentAgain) {
        ReleaseUnneeded(current, listsTellAll);
        if (parameters.RefPicFlag() && !picture.isSecondField && !listsTellAll)
            current.frameStore = frameStores_.Take();
        current.holdsFrameStore =
            parameters.RefPicFlag() && (current.holdsFrameStore || !picture.isSecondField);
        TakeVectorSlot(current, listsTellAll);
        current.isFieldCoded = picture.IsField();
    }
    const std::bitset<kIndexCount> before = std::exchange(referenced_, {});
    const bool isComplete = BuildReferenceList(listsTellAll);
    for (const bool isBottom : {false, true}) {
        if (!picture.IsField() || isBottom == picture.IsBottomField())
            current.orderCounts[isBottom] = parameters.CurrFieldOrderCnt[isBottom];
    }
    if (listsTellAll)
        AssignFrameStores(before);
    return isComplete;
}

void CAvcParser::ReleaseUnneeded(SAvcFrame& current, bool listsTellAll) {
    if (listsTellAll) {
        vectorSlots_.ReleaseAll();
        // A second field that predicts nothing from the first need not list it.
        if (picture_.isSecondField)
            vectorSlots_.MarkUsed(picture_.vectorSlot);
        for (const DXVA_PicEntry_H264 entry : picture_.parameters.RefFrameList) {
            for (const uint8_t slot : frames_[entry.GetIndex()].vectorSlots)
                vectorSlots_.MarkUsed(
                    entry.GetIndex() == SAvcPicture::kNoReference ? kAvcScratchSlot : slot);
        }
    } else if (current.holdsFrameStore && !picture_.isSecondField) {
        // The application uses the picture index for a new picture, so the old one is no longer
        // needed.
        frameStores_.Release(current.frameStore);
        vectorSlots_.Release(current.vectorSlots[0]);
        if (current.vectorSlots[1] != current.vectorSlots[0])
            vectorSlots_.Release(current.vectorSlots[1]);
    }
}

void CAvcParser::TakeVectorSlot(SAvcFrame& current, bool listsTellAll) {
    const DXVA_PicParams_H264_Common& from = picture_.parameters;
    // The vectors of two fields fit into one slot when they are inferred by 8 x 8 blocks.
    const bool isFull = !from.direct_8x8_inference_flag;
    if (!picture_.isSecondField || isFull || secondFieldNeedsSlot_) {
        picture_.vectorSlot = !from.RefPicFlag() ? kAvcScratchSlot
                              : listsTellAll     ? vectorSlots_.TakeLowestFree()
                                                 : vectorSlots_.Take();
    }
    if (!picture_.isSecondField)
        secondFieldNeedsSlot_ = picture_.IsField() && isFull;

    const bool isBottom = picture_.IsBottomField();
    current.vectorSlots[isBottom] = picture_.vectorSlot;
    // The first field's slot is entered for the second field, too. If that never comes, the entry
    // would else still name a slot that another picture has by now, and release it.
    if (!listsTellAll && !picture_.isSecondField)
        current.vectorSlots[!isBottom] = picture_.vectorSlot;
    if (!picture_.IsField())
        current.vectorSlots[1] = picture_.vectorSlot;
}

bool CAvcParser::BuildReferenceList(bool listsTellAll) {
    const DXVA_PicParams_H264_Common& from = picture_.parameters;
    bool isComplete = true;
    picture_.references.fill(SAvcPicture::kNoReference);
    for (uint32_t position = 0; position < kAvcFrameStoreCount; ++position) {
        const uint32_t index = from.RefFrameList[position].GetIndex();
        if (index == SAvcPicture::kNoReference || referenced_[index])
            continue;
        SAvcFrame& frame = frames_[index];
        if (!frame.surface.IsLive())
            StandIn(frame, listsTellAll);
        if (!Fits(picture_, frame.surface)) {
            isComplete = false;
            continue;
        }
        referenced_[index] = true;
        picture_.references[position] = index;
        frame.isLongTerm = from.RefFrameList[position].GetFlag();
        // After some pictures all order counts begin anew, and the counts of pictures that have
        // been decoded change.
        for (uint32_t field = 0; field < 2; ++field) {
            if (from.UsedForReferenceFlags >> (2 * position + field) & 1)
                frame.orderCounts[field] = from.FieldOrderCntList[position][field];
        }
        if (!KeepsVectors()) {
            frame.frameStore = position;
        } else if (!listsTellAll) {
            frameStores_.SetLongTerm(frame.frameStore, frame.isLongTerm);
            for (const uint8_t slot : frame.vectorSlots)
                vectorSlots_.SetLongTerm(slot, frame.isLongTerm);
        }
    }
    return isComplete;
}

void CAvcParser::StandIn(SAvcFrame& frame, bool listsTellAll) {
    frame.surface = picture_.target;
    if (KeepsVectors() && !listsTellAll && !std::exchange(frame.holdsFrameStore, true))
        frame.frameStore = frameStores_.Take();
}

// A picture that was already a reference of the last picture keeps its frame store; the others get
// the free ones.
void CAvcParser::AssignFrameStores(const std::bitset<kIndexCount>& before) {
    frameStores_.ReleaseAll();
    for (const uint8_t index : picture_.references) {
        if (referenced_[index] && before[index])
            frameStores_.MarkUsed(frames_[index].frameStore);
    }
    for (const uint8_t index : picture_.references) {
        if (referenced_[index] && !before[index])
            frames_[index].frameStore = frameStores_.TakeLowestFree() % kAvcFrameStoreCount;
    }
}

} // namespace Media
