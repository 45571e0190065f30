#include "media/decode/avc/engine_commands.h"

#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

constexpr uint32_t kStartCodeBytes = 3;
// The start code with the first byte of the unit.
constexpr uint32_t kPrefixBytes = kStartCodeBytes + 1;

template <class Command>
Command DescribeCoding(const SAvcPicture& picture) {
    const DXVA_PicParams_H264_Common& parameters = picture.parameters;
    Command command;
    command.Set(command.kFrameMacroblocks, picture.GetMacroblockCount());
    if (picture.IsField()) {
        command.Set(command.kStructure,
            picture.IsBottomField() ? EAvcStructure::BottomField : EAvcStructure::TopField);
    }
    command.Set(command.kChromaQpOffset, parameters.chroma_qp_index_offset);
    command.Set(command.kSecondChromaQpOffset, parameters.second_chroma_qp_index_offset);
    command.Set(command.kIsField, picture.IsField());
    command.Set(command.kIsMbaff, picture.IsMbaff());
    command.Set(command.kFrameMacroblocksOnly, parameters.frame_mbs_only_flag());
    command.Set(command.kTransform8x8, parameters.transform_8x8_mode_flag());
    command.Set(command.kDirect8x8Inference, parameters.direct_8x8_inference_flag);
    command.Set(command.kConstrainedIntra, parameters.constrained_intra_pred_flag());
    command.Set(command.kIsDisposable, !parameters.RefPicFlag());
    command.Set(command.kCabac, parameters.entropy_coding_mode_flag);
    command.Set(command.kChromaFormat, parameters.chroma_format_idc());
    return command;
}

void DescribeSliceHeaders(AvcPicture& command, const DXVA_PicParams_H264_Common& parameters) {
    command.Set(command.kWeightedBipredIdc, parameters.weighted_bipred_idc());
    command.Set(command.kWeightedPrediction, parameters.weighted_pred_flag());
    command.Set(command.kInitialQpMinus26, parameters.pic_init_qp_minus26);
    command.Set(command.kDefaultList0Count, parameters.num_ref_idx_l0_active_minus1 + 1);
    command.Set(command.kDefaultList1Count, parameters.num_ref_idx_l1_active_minus1 + 1);
    command.Set(command.kPictureOrderPresent, parameters.pic_order_present_flag);
    command.Set(command.kDeltaOrderAlwaysZero, parameters.delta_pic_order_always_zero_flag);
    command.Set(command.kOrderCountType, parameters.pic_order_cnt_type);
    command.Set(command.kSliceGroupMapType, parameters.slice_group_map_type);
    command.Set(command.kRedundantCountPresent, parameters.redundant_pic_cnt_present_flag);
    command.Set(command.kSliceGroupsMinusOne, parameters.num_slice_groups_minus1);
    command.Set(
        command.kDeblockingControlPresent, parameters.deblocking_filter_control_present_flag);
    command.Set(command.kLog2MaxFrameNumMinus4, parameters.log2_max_frame_num_minus4);
    command.Set(command.kLog2MaxOrderCountLsbMinus4, parameters.log2_max_pic_order_cnt_lsb_minus4);
    command.Set(command.kSliceGroupChangeRateMinusOne, parameters.slice_group_change_rate_minus1);
    command.Set(command.kFrameNum, parameters.frame_num);
}

void DescribePrediction(
    AvcSlice& command, const SAvcPicture& picture, const DXVA_Slice_H264_Long& slice) {
    constexpr uint32_t kImplicitDenominator = 5;
    const EAvcSliceType type = GetSliceType(slice);
    const bool isImplicit = type == EAvcSliceType::B && !HasExplicitWeights(picture, slice);
    command.Set(command.kType, uint32_t(type));
    command.Set(command.kLumaLog2Denominator,
        isImplicit ? kImplicitDenominator : slice.luma_log2_weight_denom);
    command.Set(command.kChromaLog2Denominator,
        isImplicit ? kImplicitDenominator : slice.chroma_log2_weight_denom);
    command.Set(command.kList0Count, CountReferences(slice, 0));
    command.Set(command.kList1Count, CountReferences(slice, 1));
    if (type == EAvcSliceType::P) {
        command.Set(command.kWeightedPrediction, picture.parameters.weighted_pred_flag());
    } else if (type == EAvcSliceType::B) {
        command.Set(command.kWeightedPrediction, picture.parameters.weighted_bipred_idc());
        command.Set(command.kSpatialDirect, slice.direct_spatial_mv_pred_flag & 1);
    }
}

} // namespace

CAvcCommands::CAvcCommands(CVideoCommands& commands, const SDecoderSetup& setup,
    const SAvcPicture& picture, const CAvcParser* parser, SAvcConventions conventions)
    : commands_(commands), setup_(setup), picture_(picture), parser_(parser),
      conventions_(conventions) {
    for (uint32_t position = 0; parser && position < kAvcFrameStoreCount; ++position) {
        const uint32_t index = picture.references[position];
        if (index != SAvcPicture::kNoReference)
            list_[listSize_++] = {position, index,
                conventions.remapsPictureIds ? position : parser->GetFrame(index).frameStore};
    }
    if (parser)
        AddRepeatedEntries();
}

// For a lost frame an application lists the one before it once more. The repeated entry gets a
// frame store of its own, so that the entries behind it in a slice's list keep their places.
void CAvcCommands::AddRepeatedEntries() {
    for (uint32_t position = 0; position < kAvcFrameStoreCount; ++position) {
        const uint32_t index = picture_.parameters.RefFrameList[position].GetIndex();
        if (index == SAvcPicture::kNoReference ||
            picture_.references[position] != SAvcPicture::kNoReference)
            continue;
        uint32_t store = position;
        for (uint32_t next = 0; std::ranges::count(GetList(), store, &SEntry::frameStore); ++next)
            store = next;
        list_[listSize_++] = {position, index, store};
    }
}

// The picture's first reference stands in for one that is missing: players list the newest there.
// For a second field that can be the picture's own frame, whose other field is still to be made;
// the next reference serves then. Null when there is none.
const CAvcCommands::SEntry* CAvcCommands::Resolve(DXVA_PicEntry_H264 entry) const {
    const auto found = std::ranges::find(GetList(), entry.GetIndex(),
        conventions_.isPublicMode ? &SEntry::position : &SEntry::index);
    if (found != GetList().end())
        return &*found;
    const auto standIn = std::ranges::find_if(GetList(),
        [&](const SEntry& other) { return other.index != picture_.parameters.CurrPic.GetIndex(); });
    return standIn != GetList().end() ? &*standIn : nullptr;
}

void CAvcCommands::SetReferences(WithAddresses<PipeBuffers>& buffers) const {
    const auto stores =
        std::span(buffers.addresses).subspan(PipeBuffers::kReferences, kAvcFrameStoreCount);
    for (const SEntry& entry : GetList())
        stores[entry.frameStore] = commands_.ReadPicture(parser_->GetFrame(entry.index).surface);
    const auto lowest = std::ranges::find_if(stores, &SAddress::allocation);
    const SAddress standIn = lowest != stores.end() ? *lowest : commands_.Read(picture_.target);
    for (SAddress& store : stores) {
        if (!store.allocation)
            store = standIn;
    }
}

Vorn6AvcPicture CAvcCommands::DescribeVorn6Picture() const {
    auto command = DescribeCoding<Vorn6AvcPicture>(picture_);
    command.Set(command.kWidthInMbs, picture_.widthInMbs);
    command.Set(command.kFrameHeightInMbs, picture_.heightInMbs);
    return command;
}

void CAvcCommands::WritePictureIds() const {
    AvcPictureIds ids;
    if (conventions_.remapsPictureIds) {
        ids.Set(ids.kIsOff, false);
        for (uint32_t store = 0; store < kAvcFrameStoreCount; ++store)
            ids.Set(ids.Id(store), ids.kNoId);
        for (const SEntry& entry : GetList())
            ids.Set(ids.Id(entry.position), entry.index);
    }
    commands_.Write(ids);
}

void CAvcCommands::WritePicture() const {
    if (setup_.caps.IsVorn6()) {
        commands_.Write(DescribeVorn6Picture());
        return;
    }
    auto command = DescribeCoding<AvcPicture>(picture_);
    command.Set(command.kLength, setup_.caps.avcPictureSize / 4 - 2);
    command.Set(command.kWidthInMbsMinusOne, picture_.widthInMbs - 1);
    command.Set(command.kFrameHeightInMbsMinusOne, picture_.heightInMbs - 1);
    command.Set(command.kReferenceCount, GetList().size());
    DescribeSliceHeaders(command, picture_.parameters);
    if (TellsViews()) {
        command.Set(command.kViewId, conventions_.views->currentViewId);
        for (uint32_t list = 0; list < 2; ++list)
            command.Set(command.InterViewCount(list), conventions_.views->interViewCounts[list]);
    }
    commands_.Write(command);
}

void CAvcCommands::WriteMatrices(const SAvcScalingLists& scalingLists) const {
    const auto bytes = std::bit_cast<std::array<uint8_t, sizeof scalingLists>>(scalingLists);
    const std::span lists(bytes);
    if (setup_.caps.IsVorn6()) {
        commands_.Write(Vorn6AvcMatrices(lists));
        return;
    }
    commands_.Write(QuantMatrix(kAvcIntra4x4, lists.subspan(0, 48)),
        QuantMatrix(kAvcInter4x4, lists.subspan(48, 48)),
        QuantMatrix(kAvcIntra8x8, lists.subspan(96, 64)),
        QuantMatrix(kAvcInter8x8, lists.subspan(160, 64)));
}

CAvcCommands::SDirectMode CAvcCommands::DescribeDirectMode(const SSlotAddresses& slots) const {
    constexpr uint32_t kTop = AvcDirectMode::kCurrentPicture;
    constexpr uint32_t kBottom = kTop + 1;
    SDirectMode direct;
    direct.addresses.fill(slots[kAvcScratchSlot]);
    if (!parser_)
        return direct;
    const uint32_t slot = picture_.vectorSlot;
    const std::array<int32_t, 2>& counts = parser_->GetOrderCounts();
    if (!picture_.IsBottomField())
        direct.Set(direct.OrderCount(kTop), counts[0]);
    direct.Set(
        direct.OrderCount(kBottom), counts[picture_.structure != EPictureStructure::TopField]);
    // The wide form of the command has one address for the vectors of both fields: that of the
    // first.
    if (!picture_.IsBottomField() || commands_.GetDialect().usesWideForms)
        direct[kTop] = slots[slot];
    direct[kBottom] = slots[slot];
    // The kernel-mode driver learns of these writes from the allocation list alone.
    direct[kTop].isWritten = direct[kBottom].isWritten = false;
    return direct;
}

void CAvcCommands::AddReferences(SDirectMode& direct, const SSlotAddresses& slots) const {
    for (const SEntry& entry : GetList()) {
        const DXVA_PicParams_H264_Common& parameters = picture_.parameters;
        for (uint32_t parity = 0; parity < 2; ++parity) {
            const uint32_t field = 2 * entry.frameStore + parity;
            direct[field] = slots[parser_->GetFrame(entry.index).vectorSlots[parity]];
            // Long slices name the fields that they use, so for them a player may leave out the
            // flags that tell which fields are used.
            if (!setup_.usesShortSlices ||
                parameters.UsedForReferenceFlags >> (2 * entry.position + parity) & 1)
                direct.Set(
                    direct.OrderCount(field), parameters.FieldOrderCntList[entry.position][parity]);
        }
    }
}

void CAvcCommands::WriteReferenceLists(const DXVA_Slice_H264_Long& slice) const {
    for (uint32_t list = 0; list < GetListCount(slice); ++list) {
        AvcReferences command(list);
        for (uint32_t i = 0; i < CountReferences(slice, list); ++i) {
            const DXVA_PicEntry_H264 entry = slice.RefPicList[list][i];
            const SEntry* reference = Resolve(entry);
            const bool isMissing = entry.GetIndex() == SAvcPicture::kNoReference;
            uint32_t value = picture_.IsField() * command.kField;
            if (reference)
                value |= command.FrameStore(reference->frameStore) |
                         IsLongTerm(*reference) * command.kLongTerm;
            if (!isMissing || conventions_.marksMissingReferences)
                value |= entry.GetFlag() * command.kBottomField | isMissing * command.kNonExisting;
            command.Set(command.Entry(i), value);
        }
        commands_.Write(command);
    }
}

void CAvcCommands::WriteWeights(const DXVA_Slice_H264_Long& slice) const {
    if (!HasExplicitWeights(picture_, slice))
        return;
    for (uint32_t list = 0; list < GetListCount(slice); ++list) {
        AvcWeights command;
        command.Set(command.kList, list);
        for (uint32_t entry = 0; entry < AvcReferences::kEntryCount; ++entry) {
            for (uint32_t component = 0; component < 3; ++component) {
                command.Set(
                    command.Weight(entry, component), slice.Weights[list][entry][component][0]);
                command.Set(command.WeightOffset(entry, component),
                    slice.Weights[list][entry][component][1]);
            }
        }
        commands_.Write(command);
    }
}

AvcSlice CAvcCommands::DescribeSlice(const SAvcEngineSlice& slice, bool isLast) const {
    const DXVA_Slice_H264_Long& header = *slice.record;
    AvcSlice command;
    DescribePrediction(command, picture_, header);
    command.Set(command.kAlphaOffset, header.slice_alpha_c0_offset_div2);
    command.Set(command.kBetaOffset, header.slice_beta_offset_div2);
    command.Set(command.kQp, 26 + picture_.parameters.pic_init_qp_minus26 + header.slice_qp_delta);
    command.Set(command.kCabacInitIdc, header.cabac_init_idc);
    command.Set(command.kDisableDeblockingIdc, header.disable_deblocking_filter_idc);

    const uint32_t width = picture_.widthInMbs;
    const uint32_t rowStep = picture_.IsMbaff() ? 2 : 1;
    command.Set(command.kFirstMacroblock, slice.firstMacroblock * rowStep);
    command.Set(command.kColumn, slice.firstMacroblock % width);
    command.Set(command.kRow, slice.firstMacroblock / width * rowStep);
    command.Set(command.kNextColumn, isLast ? 0 : slice.nextMacroblock % width);
    command.Set(command.kNextRow,
        isLast ? picture_.pictureHeightInMbs : slice.nextMacroblock / width * rowStep);
    command.Set(command.kIsLast, isLast);
    return command;
}

AvcSlice CAvcCommands::MoveBehindPicture(AvcSlice slice) const {
    slice.Set(slice.kFirstMacroblock, picture_.widthInMbs * picture_.pictureHeightInMbs);
    slice.Set(slice.kColumn, picture_.widthInMbs);
    slice.Set(slice.kRow, picture_.pictureHeightInMbs);
    slice.Set(slice.kIsLast, false);
    return slice;
}

void CAvcCommands::WriteFrameStores(uint32_t sameInstant) const {
    const DXVA_PicParams_H264_Common& parameters = picture_.parameters;
    AvcFrameStores stores;
    stores.Set(stores.kLength, setup_.caps.avcFrameStoresSize / 4 - 2);
    for (const SEntry& entry : GetList()) {
        const uint32_t store = entry.frameStore;
        stores.Set(
            stores.IsNonExisting(store), parameters.NonExistingFrameFlags >> entry.position & 1);
        stores.Set(stores.IsLongTerm(store), IsLongTerm(entry));
        stores.Set(
            stores.UsedFields(store), parameters.UsedForReferenceFlags >> 2 * entry.position);
        stores.Set(stores.FrameNum(store), parameters.FrameNumList[entry.position]);
    }
    // Only generation 7.5 takes the words with the views: generation 7 would run them as commands.
    if (TellsViews())
        AddViews(stores, sameInstant);
    commands_.Write(stores);
}

void CAvcCommands::AddViews(AvcFrameStores& stores, uint32_t sameInstant) const {
    const SAvcMultiview& views = *conventions_.views;
    // Frame stores without a picture keep what the application tells of their places.
    for (uint32_t store = 0; store < kAvcFrameStoreCount; ++store) {
        stores.Set(stores.ViewId(store), views.viewIds[store]);
        for (uint32_t list = 0; list < 2; ++list)
            stores.Set(stores.InterViewId(list, store), stores.kNoView);
    }
    for (const SEntry& entry : GetList()) {
        const uint16_t id = views.viewIds[entry.position];
        stores.Set(stores.ViewId(entry.frameStore), id);
        for (uint32_t list = 0; list < 2; ++list) {
            if (sameInstant >> entry.position & 1 && views.IsInterViewReference(list, id))
                stores.Set(stores.InterViewId(list, entry.frameStore), id);
        }
    }
}

void CAvcCommands::WriteNextSlice(const SAvcSlice& next) const {
    AvcNextSlice command;
    command.Set(command.kSize, next.size - kStartCodeBytes);
    command.Set(command.kStart, next.location + kStartCodeBytes);
    commands_.Write(command);
}

void CAvcCommands::WriteSliceData(const SAvcSlice& slice, bool isLast) const {
    const bool isVorn6 = setup_.caps.IsVorn6();
    AvcSliceData command;
    uint32_t start = slice.location + slice.headerSize;
    uint32_t size = slice.size;
    if (!slice.record) {
        start += kStartCodeBytes;
        size -= kStartCodeBytes;
    } else {
        const uint32_t bit = slice.record->BitOffsetToSliceData % 8;
        command.Set(command.kFirstBit, isVorn6 ? 7 - bit : bit);
        if (conventions_.isPublicMode && slice.headerSize) {
            const uint32_t headerBytes = slice.headerSize - kPrefixBytes;
            start -= headerBytes;
            size += headerBytes;
            command.Set(command.kHeaderBytes, headerBytes);
            command.Set(command.kVorn6BeginsWithHeader, isVorn6);
        }
    }
    if (slice.size || !setup_.IsSet(EAdapterFlag::ZeroEmptySlices)) {
        command.Set(isVorn6 ? command.kVorn6Size : command.kSize, size);
        command.Set(command.kStart, start);
    }
    command.Set(command.kIsLast, isLast && !isVorn6);
    command.Set(command.kFixesSkippedMacroblocks, true);
    commands_.Write(command);
}

} // namespace Media
