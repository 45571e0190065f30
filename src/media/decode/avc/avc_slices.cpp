#include "media/decode/avc/avc_slices.h"

#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr uint32_t kSliceTypeCount = 10;
constexpr uint32_t kListSize = 32;
constexpr uint32_t kStartCodeSize = 3;
constexpr uint32_t kNoDeblocking = 1;

// Calls `visit` with each explicit weight and its offset.
template <class Visit>
void ForEachWeight(const SAvcPicture& picture, std::span<const SAvcSlice> slices, Visit visit) {
    for (const SAvcSlice& slice : slices) {
        DXVA_Slice_H264_Long* record = slice.record;
        for (uint32_t list = 0; record && HasExplicitWeights(picture, *record) && list < 2;
             ++list) {
            for (uint32_t i = 0; i < 3 * CountReferences(*record, list); ++i) {
                int16_t weight = record->Weights[list][i / 3][i % 3][0];
                int16_t offset = record->Weights[list][i / 3][i % 3][1];
                visit(weight, offset);
                record->Weights[list][i / 3][i % 3][0] = weight;
                record->Weights[list][i / 3][i % 3][1] = offset;
            }
        }
    }
}

} // namespace

EAvcSliceType GetSliceType(const DXVA_Slice_H264_Long& slice) {
    using enum EAvcSliceType;
    constexpr EAvcSliceType kTypes[] = {P, B, I, P, I};
    return slice.slice_type < kSliceTypeCount ? kTypes[slice.slice_type % 5] : P;
}

uint32_t GetListCount(const DXVA_Slice_H264_Long& slice) {
    const EAvcSliceType type = GetSliceType(slice);
    return type == EAvcSliceType::B ? 2 : type == EAvcSliceType::P;
}

uint32_t CountReferences(const DXVA_Slice_H264_Long& slice, uint32_t list) {
    const EAvcSliceType type = GetSliceType(slice);
    // 255 stands for an empty list.
    if (list == 0)
        return type == EAvcSliceType::I ? 0 : uint8_t(slice.num_ref_idx_l0_active_minus1 + 1);
    return type == EAvcSliceType::B ? uint8_t(slice.num_ref_idx_l1_active_minus1 + 1) : 0;
}

bool HasExplicitWeights(const SAvcPicture& picture, const DXVA_Slice_H264_Long& slice) {
    const EAvcSliceType type = GetSliceType(slice);
    return (type == EAvcSliceType::P && picture.parameters.weighted_pred_flag()) ||
           (type == EAvcSliceType::B && picture.parameters.weighted_bipred_idc() == 1);
}

EPictureCoding GetPictureCoding(std::span<const DXVA_Slice_H264_Long> slices) {
    using enum EPictureCoding;
    constexpr EPictureCoding kCodings[] = {Predicted, Bidirectional, Intra};
    if (slices.empty())
        return WithoutSlices;
    const EAvcSliceType first = GetSliceType(slices[0]);
    return std::ranges::count(slices, first, GetSliceType) == std::ssize(slices)
               ? kCodings[uint32_t(first)]
               : Mixed;
}

bool CodecHal_DecideAvcDeblocking(
    const SDecoderSetup& setup, const SAvcPicture& picture, const SCompressedBuffers& buffers) {
    if (setup.deblockingMode == 0 ||
        (setup.deblockingMode == 2 && !picture.parameters.RefPicFlag()))
        return false;
    if (setup.usesShortSlices)
        return true;
    return (setup.type == ECodecType::AvcVld || buffers.deblocking.IsLive()) &&
           std::ranges::any_of(
               buffers.slices.GetRecords<DXVA_Slice_H264_Long>(), [](const auto& slice) {
                   return slice.disable_deblocking_filter_idc != kNoDeblocking;
               });
}

bool NeedsLeadingAvcSlice(const SDecoderSetup& setup, const SAvcPicture& picture) {
    // A leading slice would conceal what the calls before have decoded.
    return setup.IsSet(EAdapterFlag::FillLeadingMpeg2Macroblocks) && !picture.isContinued;
}

bool CAvcSlices::Read(
    const SDecoderSetup& setup, const SAvcPicture& picture, const SCompressedBuffers& buffers) {
    count_ = 0;
    const auto shortRecords = buffers.slices.GetRecords<DXVA_Slice_H264_Short>();
    const auto longRecords = buffers.slices.GetRecords<DXVA_Slice_H264_Long>();
    if ((setup.usesShortSlices ? shortRecords.size() : longRecords.size()) > slices_.size())
        return false;
    if (!setup.usesShortSlices) {
        for (DXVA_Slice_H264_Long& record : longRecords)
            ReadLong(setup, picture, record, buffers.data);
        return true;
    }
    for (const DXVA_Slice_H264_Short record : shortRecords) {
        if (!record.wBadSliceChopping && record.SliceBytesInBuffer >= kStartCodeSize &&
            buffers.data.Contains(record.BSNALunitDataLocation, record.SliceBytesInBuffer))
            slices_[count_++] = {
                nullptr, record.BSNALunitDataLocation, 0, record.SliceBytesInBuffer};
    }
    return true;
}

void CAvcSlices::ReadLong(const SDecoderSetup& setup, const SAvcPicture& picture,
    DXVA_Slice_H264_Long& record, const SDataBuffer& data) {
    record.NumMbsForSlice = 0;
    const uint32_t firstMacroblock = record.first_mb_in_slice * (picture.IsMbaff() ? 2 : 1);
    if (record.wBadSliceChopping ||
        !data.Contains(record.BSNALunitDataLocation, record.SliceBytesInBuffer) ||
        record.slice_type >= kSliceTypeCount || firstMacroblock >= picture.GetCodedMacroblocks() ||
        std::max(CountReferences(record, 0), CountReferences(record, 1)) > kListSize)
        return;
    // The record's offset counts from behind the start code and the unit's first byte.
    uint32_t headerSize = kStartCodeSize + 1 + record.BitOffsetToSliceData / 8;
    if (picture.parameters.entropy_coding_mode_flag && record.BitOffsetToSliceData % 8 &&
        setup.IsSet(EAdapterFlag::SkipCabacAlignment)) {
        record.BitOffsetToSliceData &= ~7;
        ++headerSize;
    }
    if (headerSize >= record.SliceBytesInBuffer)
        return;
    if (count_)
        slices_[count_ - 1].record->NumMbsForSlice = record.first_mb_in_slice;
    slices_[count_++] = {
        &record, record.BSNALunitDataLocation, headerSize, record.SliceBytesInBuffer - headerSize};
}

std::optional<int8_t> CAvcSlices::ReplaceWeight128(const SAvcPicture& picture) const {
    constexpr int32_t kLimit = 128;
    std::bitset<2 * kLimit + 1> occurs; // from -128 to 128
    ForEachWeight(picture, GetGoodSlices(), [&](int16_t weight, int16_t) {
        if (weight >= -kLimit && weight <= kLimit)
            occurs[weight + kLimit] = true;
    });
    if (!occurs[2 * kLimit])
        return std::nullopt;
    // Looks for a weight that no slice uses, to put it in the place of 128: the smallest positive
    // one, else the negative one nearest to 0.
    int32_t substitute = 1;
    while (substitute >= -kLimit && occurs[substitute + kLimit])
        substitute = substitute == kLimit - 1 ? -1 : substitute + (substitute > 0 ? 1 : -1);
    if (substitute < -kLimit)
        substitute = kLimit - 1;
    ForEachWeight(picture, GetGoodSlices(), [&](int16_t& weight, int16_t& offset) {
        if (weight == kLimit) {
            weight = substitute;
            offset = 0;
        }
    });
    return substitute;
}

} // namespace Media
