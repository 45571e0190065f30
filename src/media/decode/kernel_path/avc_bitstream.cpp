// The part of the AVC kernel decoder that speaks to the bitstream engine.

#include "media/decode/kernel_path/avc_kernel_decoder.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL::Vorn5;

namespace {

using SReferenceList = std::array<uint8_t, 32>;
// A reference list's weights: for each entry and each colour component the offset, then the weight.
using SWeightTable = std::array<uint8_t, 32 * 3 * 2>;

constexpr uint32_t kVectorLineSize = 64;

} // namespace

AvcPicture CAvcKernelDecoder::DescribePicture(bool deblocks) const {
    const DXVA_PicParams_H264_Common& from = picture_.parameters;
    AvcPicture state;
    state.Set(state.kMacroblocks, picture_.GetMacroblockCount());
    state.Set(state.kColumns, picture_.widthInMbs);
    state.Set(state.kRows, picture_.heightInMbs);
    state.Set(state.kIsField, picture_.IsField());
    state.Set(state.kIsBottomField, picture_.IsBottomField());
    state.Set(state.kBlueQuantiserOffset, from.chroma_qp_index_offset);
    state.Set(state.kRedQuantiserOffset, from.second_chroma_qp_index_offset);
    state.Set(state.kFieldPicture, picture_.IsField());
    state.Set(state.kMbaff, picture_.IsMbaff());
    state.Set(state.kFramesOnly, from.frame_mbs_only_flag());
    state.Set(state.kTransform8x8, from.transform_8x8_mode_flag());
    state.Set(state.kDirect8x8Inference, from.direct_8x8_inference_flag & 1);
    state.Set(state.kConstrainedIntra, from.constrained_intra_pred_flag());
    state.Set(state.kIsNoReference, !from.RefPicFlag());
    state.Set(state.kArithmeticCoding, from.entropy_coding_mode_flag & 1);
    state.Set(state.kWritesDeblockingData, deblocks);
    state.Set(state.kChromaFormat, from.chroma_format_idc());
    state.Set(state.kObjectHeader, AvcIdctObject::kHeader);
    return state;
}

AvcBuffers CAvcKernelDecoder::DescribeBuffers(CVideoCommands& commands) const {
    const SParsedFrame& frame = parsed_[frameIndex_];
    AvcBuffers buffers;
    buffers.Set(buffers.kIntraRowStore, commands.AddResource(rowStore_, true));
    buffers.Set(buffers.kColumns, picture_.widthInMbs);
    buffers.Set(buffers.kVectorRowStore, commands.AddResource(rowStore_, true));
    buffers.Set(buffers.kObjects, commands.AddResource(batches_.Get(), true));
    buffers.Set(buffers.kResiduals, commands.AddResource(frame.residuals, true));
    buffers.Set(buffers.kDeblockingData, commands.AddResource(frame.deblockingData, true));
    const uint32_t vectors = commands.AddResource(directVectors_, true);
    for (uint32_t field = 0; field < buffers.kCurrentPicture + 2; ++field) {
        const uint32_t slot =
            field < buffers.kCurrentPicture ? kAvcScratchSlot : picture_.vectorSlot;
        buffers.Set(buffers.Vectors(field), vectors);
        buffers.Set(buffers.VectorLine(field), slot * GetVectorSlotSize() / kVectorLineSize);
    }
    if (!picture_.IsBottomField())
        buffers.Set(buffers.OrderCount(buffers.kCurrentPicture), parser_.GetOrderCounts()[0]);
    buffers.Set(buffers.OrderCount(buffers.kCurrentPicture + 1), parser_.GetOrderCounts()[1]);
    return buffers;
}

void CAvcKernelDecoder::WriteLists(
    CVideoCommands& commands, const DXVA_Slice_H264_Long& slice, AvcBuffers buffers) const {
    const uint32_t lists = GetListCount(slice);
    const uint32_t tables = HasExplicitWeights(picture_, slice) ? lists : 0;
    commands.Write(AvcSliceLists(lists * sizeof(SReferenceList) + tables * sizeof(SWeightTable)));
    for (uint32_t list = 0; list < lists; ++list) {
        SReferenceList entries;
        entries.fill(AvcReference::kUnused);
        for (uint32_t i = 0; i < CountReferences(slice, list); ++i) {
            const DXVA_PicEntry_H264 entry = slice.RefPicList[list][i];
            const SAvcFrame& frame = parser_.GetReference(entry);
            entries[i] = entry.GetFlag() * AvcReference::kBottom |
                         frame.frameStore << AvcReference::kFrameStoreShift |
                         frame.isFieldCoded * AvcReference::kFieldCoded |
                         frame.isLongTerm * AvcReference::kLongTerm;
            for (const bool isBottom : {false, true}) {
                if (isBottom != entry.GetFlag() && !frame.isFieldCoded)
                    continue;
                const uint32_t field = 2 * frame.frameStore + isBottom;
                const uint32_t slot = frame.vectorSlots[isBottom];
                buffers.Set(
                    buffers.VectorLine(field), slot * GetVectorSlotSize() / kVectorLineSize);
                buffers.Set(buffers.OrderCount(field), frame.orderCounts[isBottom]);
            }
        }
        commands.Write(entries);
    }
    for (uint32_t list = 0; list < tables; ++list) {
        SWeightTable table;
        for (uint32_t i = 0; i < table.size(); ++i)
            table[i] = slice.Weights[list][i / 6][i / 2 % 3][1 - i % 2];
        commands.Write(table);
    }
    commands.Write(buffers);
}

AvcSlice CAvcKernelDecoder::DescribeSlice(
    const DXVA_Slice_H264_Long& slice, uint32_t start, uint32_t size) const {
    const DXVA_PicParams_H264_Common& parameters = picture_.parameters;
    const EAvcSliceType type = GetSliceType(slice);
    // In a picture with macroblock pairs, first_mb_in_slice counts pairs.
    const uint32_t first = slice.first_mb_in_slice;
    AvcSlice object;
    object.Set(object.kSize, size);
    object.Set(object.kStart, start);
    object.Set(object.kType, uint32_t(type));
    object.Set(object.kLumaWeightShift, slice.luma_log2_weight_denom);
    object.Set(object.kChromaWeightShift, slice.chroma_log2_weight_denom);
    for (const uint32_t list : {0, 1})
        object.Set(object.ReferenceCount(list), CountReferences(slice, list));
    object.Set(object.kAlphaOffset, slice.slice_alpha_c0_offset_div2);
    object.Set(object.kBetaOffset, slice.slice_beta_offset_div2);
    object.Set(object.kQuantiser, parameters.pic_init_qp_minus26 + 26 + slice.slice_qp_delta);
    object.Set(object.kCabacTable, slice.cabac_init_idc);
    object.Set(object.kDeblocking, slice.disable_deblocking_filter_idc);
    object.Set(object.kSpatialDirect, slice.direct_spatial_mv_pred_flag & 1);
    if (type != EAvcSliceType::I)
        object.Set(object.kWeighting, type == EAvcSliceType::B ? parameters.weighted_bipred_idc()
                                                               : parameters.weighted_pred_flag());
    object.Set(object.kFirstMacroblock, first << picture_.IsMbaff());
    object.Set(object.kColumn, first % picture_.widthInMbs);
    object.Set(object.kRow, first / picture_.widthInMbs << picture_.IsMbaff());
    object.Set(object.kFirstBitFromLowest, ~slice.BitOffsetToSliceData);
    object.Set(object.kHasEmulationBytes,
        !setup_.IsSet(EAdapterFlag::AvcEmulationBytesByEntropyMode) ||
            parameters.entropy_coding_mode_flag & 1 || parameters.chroma_format_idc());
    return object;
}

bool CAvcKernelDecoder::RunBitstream(const SDataBuffer& bitstream, bool deblocks) {
    constexpr uint32_t kPictureBytes = 512;
    constexpr uint32_t kSliceBytes = 824;
    const std::span<const SAvcSlice> slices = slices_.GetGoodSlices();
    CVideoCommands commands(setup_.device, dialect_);
    if (!commands.EnsureSpace(
            kPictureBytes + (slices.size() + 2) * kSliceBytes, 0, 0, setup_.batchFlags))
        return false;
    commands.WriteHeader(0, setup_.batchFlags);
    WriteEmptyObjects(commands, picture_, setup_.hasAvcHwScoreboard);
    commands.Write(SetAvcBitstreamBase(commands.AddResource(bitstream.resource, false)),
        DescribePicture(deblocks), AvcMatrices(), lists_.lists4x4, lists_.lists8x8);

    const AvcBuffers buffers = DescribeBuffers(commands);
    AvcSlice object;
    const auto write = [&](const DXVA_Slice_H264_Long& slice, uint32_t start, uint32_t size) {
        WriteLists(commands, slice, buffers);
        WriteSlice(commands, object = DescribeSlice(slice, start, size),
            setup_.caps.avcBitstreamObjectSize);
        commands.Write(Flush());
    };
    if (!slices.empty() && slices[0].record->first_mb_in_slice &&
        NeedsLeadingAvcSlice(setup_, picture_)) {
        DXVA_Slice_H264_Long leading = *slices[0].record;
        leading.first_mb_in_slice = 0;
        write(leading, slices[0].location, 0);
    }
    for (const SAvcSlice& slice : slices)
        write(*slice.record, slice.location + slice.headerSize, slice.size);

    // The engine ends a slice where the next begins, so an empty slice stands behind the picture.
    for (const V6HDL::Field<> field : {object.kSize, object.kStart, object.kColumn, object.kRow})
        object.Set(field, 0);
    object.Set(object.kFirstMacroblock, picture_.GetCodedMacroblocks());
    WriteSlice(commands, object, setup_.caps.avcBitstreamObjectSize);
    commands.Write(Flush(Flush::kScoreboard | Flush::kStateCache));
    return SubmitBitstream(commands);
}

} // namespace Media
