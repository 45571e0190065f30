/*
 * Plays a parsed H.264 stream one picture at a time and yields what a DXVA decoder takes for it:
 * picture parameters, scaling matrices, slice records and the bitstream. Play reads the units in
 * order. The first slice starts the picture, which settles its surface and order counts and
 * describes it, and every slice then adds its record and bytes. References are marked last, so the
 * description and the slices' lists see the frames from before this picture. Frames waiting as
 * references, the current frame and the numbers of earlier pictures carry over between calls, so
 * pictures must be played in decoding order.
 */
#include "support/media/avc_player.h"

#include <algorithm>
#include <iterator>
#include <utility>

using namespace sim;

namespace {

using SList = std::array<uint8_t, 64>;

// The standard's own matrices, in the order of the scan.
constexpr SList kIntra4x4{6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42};
constexpr SList kInter4x4{10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34};
constexpr SList kIntra8x8{6, 10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23,
    23, 23, 25, 25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29,
    31, 31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42};
constexpr SList kInter8x8{9, 13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21,
    21, 21, 22, 22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25,
    27, 27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35};

// Lists 0 to 2 and 3 to 5 are the 4x4 ones, 6 and 7 the 8x8 ones. Lists 0, 3, 6 and 7 have no
// predecessor of their kind, so when missing they take the level above: a missing list 4 copies
// list 3, but a missing list 7 does not copy list 6.
constexpr bool IsFirstOfItsKind(uint32_t list) {
    return list % 3 == 0 || list == 7;
}

// Resolves the sequence's matrices first and the picture set's over them. With neither present,
// every entry stays at the flat value 16. The 4x4 lists use just the first 16 of their 64 entries.
std::array<SList, 8> ResolveMatrices(const SAvcSequence& sequence, const SAvcPictureSet& set) {
    std::array<SList, 8> lists, defaults;
    for (uint32_t i = 0; i < 8; ++i) {
        defaults[i] = i < 3 ? kIntra4x4 : i < 6 ? kInter4x4 : i == 6 ? kIntra8x8 : kInter8x8;
        lists[i].fill(16);
    }
    // A list that is missing is like the one before it, or like what the level above has.
    const auto read = [&](const SAvcMatrices& matrices, const std::array<SList, 8>& above) {
        // Must run upwards, since a missing list copies its neighbour after that one is resolved.
        for (uint32_t i = 0; i < 8; ++i) {
            if (matrices.isPresent[i])
                lists[i] = matrices.isDefault[i] ? defaults[i] : matrices.lists[i];
            else
                lists[i] = IsFirstOfItsKind(i) ? above[i] : lists[i - 1];
        }
    };
    if (sequence.hasMatrices)
        read(sequence.matrices, defaults);
    // The copy is needed because read overwrites lists while it still looks up the level above.
    if (set.hasMatrices)
        read(set.matrices, sequence.hasMatrices ? std::array(lists) : defaults);
    return lists;
}

} // namespace

// Derives the short records from the long ones, so both forms name the same byte ranges. The final
// 0 says that the slice lies whole in the buffer.
std::vector<DXVA_Slice_H264_Short> SAvcPlayedPicture::ShortSlices() const {
    std::vector<DXVA_Slice_H264_Short> records;
    for (const DXVA_Slice_H264_Long& slice : slices)
        records.push_back({slice.BSNALunitDataLocation, slice.SliceBytesInBuffer, 0});
    return records;
}

// The units must hold at least one slice, and the sets it refers to must have come in this call or
// an earlier one. Headers are parsed from the unescaped bytes, while the bitstream gets the packed
// ones.
SAvcPlayedPicture CAvcPlayer::Play(const SAvcUnits& units) {
    SAvcPlayedPicture picture;
    std::optional<SAvcSliceHeader> first;
    for (const std::vector<uint8_t>& packed : units) {
        const std::vector<uint8_t> unit = Unescape(packed);
        const auto kind = EAvcUnit(unit.at(0) & 31);
        if (kind == EAvcUnit::SequenceSet) {
            sequence_ = ReadAvcSequence(unit);
        } else if (kind == EAvcUnit::PictureSet) {
            const SAvcPictureSet set = ReadAvcPictureSet(unit);
            // A set sent again replaces the one with the same id.
            std::erase_if(sets_, [&](const SAvcPictureSet& other) { return other.id == set.id; });
            sets_.push_back(set);
        } else if (kind == EAvcUnit::Slice || kind == EAvcUnit::IdrSlice) {
            // Looked up anew for each slice: slices may name different sets, and changing sets_
            // can move its elements and leave the old pointer dangling.
            set_ = &*std::ranges::find(sets_, ReadAvcPictureSetId(unit), &SAvcPictureSet::id);
            uint32_t size;
            const SAvcSliceHeader header = ReadAvcSliceHeader(unit, sequence_, *set_, size);
            if (!first) {
                first = header;
                BeginPicture(header);
                DescribePicture(header, picture);
            }
            AddSlice(packed, header, size, picture);
        }
    }
    // The buffer's end is padded.
    constexpr size_t kUnit = 128;
    // Rounds up to a multiple of 128: 300 bytes get 84 more, while 256 get none because of the
    // outer remainder. The last slice's size grows too, so the slices still cover the whole
    // buffer.
    const size_t padding = (kUnit - picture.bitstream.size() % kUnit) % kUnit;
    picture.bitstream.resize(picture.bitstream.size() + padding);
    picture.slices.back().SliceBytesInBuffer += padding;
    picture.parameters.StatusReportFeedbackNumber = ++pictureCount_;
    MarkReferences(*first);
    return picture;
}

// Forgets the references and any half-finished frame before playback resumes elsewhere. With
// lastFrameNum_ empty, the next picture that is not an IDR makes FillGap fill the whole reference
// window.
void CAvcPlayer::Jump() {
    references_.clear();
    awaitsBottom_.reset();
    lastFrameNum_.reset();
    lastUpperCount_ = lastLowerCount_ = 0;
}

// Decides whether this is a new frame or the second field of the current one. A second field has
// the awaited parity and the same frame number and is no IDR; it keeps current_, and with it the
// surface and the first field's order count.
void CAvcPlayer::BeginPicture(const SAvcSliceHeader& header) {
    const bool isSecondField = header.isField && awaitsBottom_ == header.isBottom &&
                               header.frameNum == frameNumBefore_ && !header.IsIdr();
    if (!isSecondField) {
        if (header.IsIdr())
            references_.clear();
        else
            FillGap(header.frameNum);
        current_ = {};
        current_.frameNum = header.frameNum;
        // Chosen after the references are cleared or the gap is filled, so that it avoids the
        // surfaces still held.
        current_.surface = FindFreeSurface();
    }
    awaitsBottom_ = std::nullopt;
    if (header.isField && !isSecondField)
        awaitsBottom_ = !header.isBottom;
    // Has to follow the test for a second field, which needs the old frameNumBefore_.
    CountOrder(header);
}

void CAvcPlayer::FillGap(uint32_t frameNum) {
    const uint32_t limit = 1 << sequence_.log2MaxFrameNum;
    // More than referenceCount frames would push each other out again, so the loop is capped
    // there. With no previous reference the full count is added.
    const uint32_t distance =
        lastFrameNum_ ? (frameNum - *lastFrameNum_) % limit : sequence_.referenceCount + 1;
    for (uint32_t i = std::min(distance, sequence_.referenceCount + 1); i-- > 1;) {
        SFrame frame;
        frame.isUsed = {true, true};
        if (!references_.empty())
            frame.orderCounts = references_[0].orderCounts;
        for (int32_t& count : frame.orderCounts)
            count += repeatsLostFrames; // a moment later
        // A repeated frame shares the surface of the newest reference; otherwise it takes up a
        // surface of its own.
        frame.surface =
            repeatsLostFrames && !references_.empty() ? references_[0].surface : FindFreeSurface();
        frame.frameNum = (frameNum - i) % limit;
        SlideWindow();
        references_.insert(references_.begin(), frame);
    }
}

// Goes round the surfaces from the last one handed out, so a released surface is not reused at
// once. There must be more surfaces than references_ holds, or the loop does not end.
uint32_t CAvcPlayer::FindFreeSurface() {
    do {
        lastSurface_ = (lastSurface_ + 1) % surfaceCount_;
    } while (std::ranges::count(references_, lastSurface_, &SFrame::surface));
    return lastSurface_;
}

// Computes the picture order counts by the sequence's method. Only the fields present in this
// picture are written, so a second field leaves the first one's count alone.
void CAvcPlayer::CountOrder(const SAvcSliceHeader& header) {
    const bool hasTop = !header.isField || !header.isBottom;
    const bool hasBottom = !header.isField || header.isBottom;
    int32_t top = 0, bottom = 0;
    if (header.IsIdr()) {
        lastUpperCount_ = lastLowerCount_ = 0;
        frameNumOffset_ = 0;
    } else if (frameNumBefore_ > header.frameNum) {
        // A frame number that falls has wrapped, so the offset grows by one full cycle.
        frameNumOffset_ += 1 << sequence_.log2MaxFrameNum;
    }
    frameNumBefore_ = header.frameNum;
    if (sequence_.orderCountType == 0) {
        const int32_t limit = 1 << sequence_.log2MaxOrderCount, lower = header.orderCount;
        // The stream sends just the low part, and the nearer side of a wrap is taken. With a limit
        // of 16, going from 14 to 2 raises upper by 16, and going from 1 to 15 lowers it by 16.
        int32_t upper = lastUpperCount_;
        if (lower < lastLowerCount_ && lastLowerCount_ - lower >= limit / 2)
            upper += limit;
        else if (lower > lastLowerCount_ && lower - lastLowerCount_ > limit / 2)
            upper -= limit;
        top = upper + lower;
        bottom = top + (header.isField ? 0 : header.bottomOrderDelta);
        // Disposable pictures do not move the base that later counts are measured from.
        if (header.isReference) {
            lastUpperCount_ = upper;
            lastLowerCount_ = lower;
        }
    } else if (sequence_.orderCountType == 1) {
        const auto& offsets = sequence_.offsetsForReferences;
        // Adds up one offset for each frame since the IDR, repeating the cycle: offsets 2 and 4
        // with number 3 give 2 + 4 + 2 = 8.
        int64_t number = offsets.empty() ? 0 : frameNumOffset_ + header.frameNum;
        if (!header.isReference && number > 0)
            --number;
        for (int64_t i = 0; i < number; ++i)
            top += offsets[i % offsets.size()];
        top += header.isReference ? 0 : sequence_.offsetForDisposable;
        // Bottom is taken before top gets its own delta, or orderDeltas[0] would count twice.
        bottom = top + sequence_.offsetToBottom + header.orderDeltas[0] + header.orderDeltas[1];
        top += header.orderDeltas[0];
    } else {
        // Counts follow decoding order: frame number 3 gives 6 for a reference and 5 for a
        // disposable picture.
        top = bottom = 2 * (frameNumOffset_ + header.frameNum) - !header.isReference;
    }
    if (hasTop)
        current_.orderCounts[0] = top;
    if (hasBottom)
        current_.orderCounts[1] = bottom;
}

// Updates references_ once the picture is described. The list stays newest first, which
// SlideWindow and FillGap rely on. A disposable picture changes nothing here.
void CAvcPlayer::MarkReferences(const SAvcSliceHeader& header) {
    if (!header.isReference)
        return;
    // The first field has already put this surface into the list. The second joins that entry and
    // needs no room of its own, so the window does not slide.
    const bool isSecondField =
        std::ranges::count(references_, current_.surface, &SFrame::surface) > 0;
    // Set before the steps run, because forgetting everything resets it to 0.
    lastFrameNum_ = header.frameNum;
    if (header.IsIdr() && header.isLongTerm) {
        current_.isLongTerm = true;
        current_.frameNum = 0;
    } else if (header.markings.empty() && !isSecondField) {
        SlideWindow();
    }
    for (const SAvcSliceHeader::SStep& step : header.markings)
        Apply(step, header);
    // A frame marks both fields, a field just its own; the first field's mark survives in
    // current_.
    for (const bool isBottom : {false, true})
        current_.isUsed[isBottom] |= !header.isField || header.isBottom == isBottom;
    // Replaces the first field's entry, so that the frame is not listed twice.
    std::erase_if(
        references_, [&](const SFrame& frame) { return frame.surface == current_.surface; });
    references_.insert(references_.begin(), current_);
}

// Carries out one marking step; the kinds are numbered like H.264's memory management control
// operations. For a long-term frame, frameNum holds the long-term index instead of the frame
// number.
void CAvcPlayer::Apply(const SAvcSliceHeader::SStep& step, const SAvcSliceHeader& header) {
    enum { kForgetShortTerm = 1, kForgetLongTerm, kKeep, kLimit, kForgetAll, kKeepCurrent };
    // Compares by picture number. A short-term frame number above the current one dates from
    // before the wrap: with 16 numbers and current 2, frame 15 counts as -1. In field mode the
    // number doubles, and the field of the current parity gets one more.
    const auto matches = [&](const SFrame& frame, bool isBottom, bool isLongTerm, int64_t number) {
        int64_t own = frame.frameNum;
        if (!isLongTerm && frame.frameNum > header.frameNum)
            own -= int64_t{1} << sequence_.log2MaxFrameNum;
        if (header.isField)
            own = 2 * own + (isBottom == header.isBottom);
        return frame.isLongTerm == isLongTerm && frame.isUsed[isBottom] && own == number;
    };
    // The stream sends the distance less one. For frame 5, value 0 means 4; for a field of frame 5
    // it means 11 - 1 = 10, the other field of the same frame.
    const int64_t number = (header.isField ? 2 * int64_t{header.frameNum} + 1 : header.frameNum) -
                           int64_t{step.value} - 1;
    // Releases an index before it is given out again, so that two frames do not hold it. The
    // current surface is spared, since its first field may already have that index.
    const auto freeIndex = [&](uint32_t index) {
        std::erase_if(references_, [&](const SFrame& frame) {
            return frame.isLongTerm && frame.frameNum == index && frame.surface != current_.surface;
        });
    };
    if (step.kind == kForgetShortTerm || step.kind == kForgetLongTerm) {
        const bool isLongTerm = step.kind == kForgetLongTerm;
        // For frames both fields match and go together. A field step clears one of them, and the
        // entry stays until neither is used.
        for (SFrame& frame : references_) {
            for (const bool isBottom : {false, true}) {
                if (matches(frame, isBottom, isLongTerm, isLongTerm ? step.value : number))
                    frame.isUsed[isBottom] = false;
            }
        }
        std::erase_if(
            references_, [](const SFrame& frame) { return !frame.isUsed[0] && !frame.isUsed[1]; });
    } else if (step.kind == kKeep) {
        freeIndex(step.second);
        for (SFrame& frame : references_) {
            if (matches(frame, false, false, number)) {
                frame.isLongTerm = true;
                frame.frameNum = step.second;
            }
        }
    } else if (step.kind == kForgetAll) {
        // The picture then counts as if it were an IDR: its order counts are made relative to
        // itself, so 20 and 21 become 0 and 1.
        references_.clear();
        const auto& counts = current_.orderCounts;
        const int32_t own =
            header.isField ? counts[header.isBottom] : std::min(counts[0], counts[1]);
        for (int32_t& count : current_.orderCounts)
            count -= own;
        lastUpperCount_ = 0;
        // counts refers to current_, so this reads the top count after the subtraction.
        lastLowerCount_ = header.isBottom ? 0 : counts[0];
        lastFrameNum_ = frameNumBefore_ = current_.frameNum = 0;
        frameNumOffset_ = 0;
    } else if (step.kind == kKeepCurrent) {
        freeIndex(step.value);
        current_.isLongTerm = true;
        current_.frameNum = step.value;
    }
}

// Makes room for one more frame when the window is full. A reference count of 0 is treated as 1.
void CAvcPlayer::SlideWindow() {
    if (references_.size() < std::max(sequence_.referenceCount, 1u))
        return;
    // Searches from the back, where the oldest entries are, and passes over long-term frames,
    // which leave by explicit steps or an IDR. If all are long-term, nothing is removed.
    const auto oldest = std::find_if(references_.rbegin(), references_.rend(),
        [](const SFrame& frame) { return !frame.isLongTerm; });
    if (oldest != references_.rend())
        references_.erase(std::next(oldest).base());
}

// Fills the DXVA parameters and matrices from the sets and the state before marking. current_ and
// set_ must already belong to this picture.
void CAvcPlayer::DescribePicture(const SAvcSliceHeader& header, SAvcPlayedPicture& picture) const {
    const SAvcPictureSet& set = *set_;
    DXVA_PicParams_H264& to = picture.parameters;
    picture.surface = current_.surface;
    to.wFrameWidthInMbsMinus1 = sequence_.widthInMbs - 1;
    to.wFrameHeightInMbsMinus1 = sequence_.heightInMbs - 1;
    // The low seven bits hold the surface and the top bit says bottom field.
    to.CurrPic = {uint8_t(current_.surface | header.isBottom << 7)};
    to.num_ref_frames = sequence_.referenceCount;
    // The shifts follow the bit order of the DXVA structure. Macroblock-adaptive coding is
    // reported for frames only, even if the sequence allows it, and bit 14 is set from level 31
    // upwards.
    to.wBitFields = header.isField | (sequence_.isMbaff && !header.isField) << 1 |
                    sequence_.chromaFormat << 4 | header.isReference << 6 |
                    set.constrainsIntra << 7 | set.isWeighted << 8 | set.bipredictiveWeights << 9 |
                    1 << 11 | sequence_.hasFramesOnly << 12 | set.hasTransform8x8 << 13 |
                    (sequence_.level >= 31) << 14;
    to.Reserved16Bits = 3;
    for (uint32_t i = 0; i < std::size(to.RefFrameList); ++i) {
        to.RefFrameList[i] = {0xFF};
        if (i >= references_.size())
            continue;
        // For a second field this can be the current surface itself, with just the first field
        // marked as used.
        const SFrame& frame = references_[i];
        to.RefFrameList[i] = {uint8_t(frame.surface | frame.isLongTerm << 7)};
        to.FrameNumList[i] = frame.frameNum;
        for (uint32_t field = 0; field < 2; ++field) {
            // Each frame has two bits, top first: the bottom field of entry 3 sets bit 7. The
            // order count of an unused field is left out.
            if (frame.isUsed[field]) {
                to.FieldOrderCntList[i][field] = frame.orderCounts[field];
                to.UsedForReferenceFlags |= 1u << (2 * i + field);
            }
        }
    }
    for (uint32_t field = 0; field < 2; ++field) {
        if (!header.isField || header.isBottom == bool(field))
            to.CurrFieldOrderCnt[field] = current_.orderCounts[field];
    }
    to.pic_init_qs_minus26 = set.initialQs - 26;
    to.chroma_qp_index_offset = set.chromaQpOffsets[0];
    to.second_chroma_qp_index_offset = set.chromaQpOffsets[1];
    to.ContinuationFlag = 1;
    to.pic_init_qp_minus26 = set.initialQp - 26;
    to.num_ref_idx_l0_active_minus1 = set.defaultCounts[0] - 1;
    to.num_ref_idx_l1_active_minus1 = set.defaultCounts[1] - 1;
    to.frame_num = header.frameNum;
    to.log2_max_frame_num_minus4 = sequence_.log2MaxFrameNum - 4;
    to.pic_order_cnt_type = sequence_.orderCountType;
    // This length has a meaning only for order count type 0.
    if (sequence_.orderCountType == 0)
        to.log2_max_pic_order_cnt_lsb_minus4 = sequence_.log2MaxOrderCount - 4;
    to.delta_pic_order_always_zero_flag = sequence_.isDeltaOrderAlwaysZero;
    to.direct_8x8_inference_flag = sequence_.infersDirect8x8;
    to.entropy_coding_mode_flag = set.isCabac;
    to.pic_order_present_flag = set.hasBottomOrder;
    to.deblocking_filter_control_present_flag = set.hasDeblockingControl;
    to.redundant_pic_cnt_present_flag = set.hasRedundantCount;

    const std::array<SList, 8> matrices = ResolveMatrices(sequence_, set);
    for (uint32_t i = 0; i < 8; ++i) {
        if (i < 6)
            std::copy_n(matrices[i].begin(), 16, picture.matrices.bScalingLists4x4[i]);
        else
            std::ranges::copy(matrices[i], picture.matrices.bScalingLists8x8[i - 6]);
    }
}

// Appends one slice's bytes and its long record. The unit comes in still escaped, while headerBits
// was measured on the unescaped one.
void CAvcPlayer::AddSlice(const std::vector<uint8_t>& unit, const SAvcSliceHeader& header,
    uint32_t headerBits, SAvcPlayedPicture& picture) const {
    constexpr uint8_t kStartCode[] = {0, 0, 1};
    DXVA_Slice_H264_Long slice{};
    // Taken before the bytes are appended, so it points at the start code, which the size
    // includes.
    slice.BSNALunitDataLocation = picture.bitstream.size();
    slice.SliceBytesInBuffer = std::size(kStartCode) + unit.size();
    std::ranges::copy(kStartCode, std::back_inserter(picture.bitstream));
    std::ranges::copy(unit, std::back_inserter(picture.bitstream));

    slice.first_mb_in_slice = header.firstMacroblock;
    slice.BitOffsetToSliceData = headerBits;
    slice.slice_type = uint8_t(header.type);
    slice.luma_log2_weight_denom = header.weightDenominators[0];
    slice.chroma_log2_weight_denom = header.weightDenominators[1];
    slice.slice_alpha_c0_offset_div2 = header.alphaOffset;
    slice.slice_beta_offset_div2 = header.betaOffset;
    slice.slice_qs_delta = header.qs - set_->initialQs;
    slice.slice_qp_delta = header.qp - set_->initialQp;
    slice.redundant_pic_cnt = header.redundantCount;
    slice.direct_spatial_mv_pred_flag = header.isSpatialDirect;
    slice.cabac_init_idc = header.cabacInit;
    slice.disable_deblocking_filter_idc = header.deblockingMode;
    slice.slice_id = picture.slices.size();
    // Built for each slice, since the header can change the lists, and measured from the order
    // count of the field being decoded, or of the top field for a frame.
    const auto lists = BuildAvcLists(header, sequence_,
        std::vector<SAvcStoredFrame>(references_.begin(), references_.end()),
        current_.orderCounts[header.isBottom]);
    for (uint32_t list = 0; list < 2; ++list) {
        std::ranges::fill(slice.RefPicList[list], DXVA_PicEntry_H264{0xFF});
        for (uint32_t i = 0; i < lists[list].size(); ++i) {
            const SAvcListEntry& entry = lists[list][i];
            slice.RefPicList[list][i] = {uint8_t(entry.frame | entry.isBottom << 7)};
        }
        // Without explicit weights the table stays zero from the initialisation.
        for (uint32_t i = 0; header.HasWeights(*set_) && i < header.counts[list]; ++i) {
            for (uint32_t component = 0; component < 3; ++component) {
                const auto [weight, offset] = header.weights[list][i][component];
                slice.Weights[list][i][component][0] = weight;
                slice.Weights[list][i][component][1] = offset;
            }
        }
    }
    slice.num_ref_idx_l0_active_minus1 = header.counts[0] - 1;
    slice.num_ref_idx_l1_active_minus1 = header.counts[1] - 1;
    // Lists that the slice type does not use report 0 instead of their count less one: both for
    // intra slices, the second for slices with one list.
    if (!header.ListCount())
        slice.num_ref_idx_l0_active_minus1 = 0;
    if (header.ListCount() < 2)
        slice.num_ref_idx_l1_active_minus1 = 0;
    picture.slices.push_back(slice);
}
