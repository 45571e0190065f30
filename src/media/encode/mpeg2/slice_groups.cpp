#include "media/encode/mpeg2/slice_groups.h"

#include <algorithm>
#include <cstring>

#include "commands/memory_commands.h"
#include "commands/video_mpeg2.h"
#include "media/encode/encoder_setup.h"
#include "media/encode/packing/packing_commands.h"
#include "platform/results.h"

namespace Media {

namespace {

using namespace V6HDL;

constexpr uint32_t kLargestQuantiserCode = 31;

// What comes before the caller's part of a record: idle words, and the header of the command with
// which the record ends. The caller writes all behind that header.
struct RecordHead : Record<kMacroblockCodeSize / 4 - PackMpeg2Macroblock::kWordCount + 1> {
    constexpr RecordHead() { words[kWordCount - 1] = PackMpeg2Macroblock::kHeader; }
};

Mpeg2SliceGroup DescribeGroup(const SMpeg2SliceParameters& first, const SMpeg2CodedSlice* next,
    uint32_t rows, bool endsSequence) {
    Mpeg2SliceGroup group;
    group.Set(group.kIsIntraSlice, first.isIntra & 1);
    group.Set(group.kHasIntraSliceFlag, first.isIntra & 1);
    group.Set(group.kHasTail, !next && endsSequence);
    group.Set(group.kIsLast, !next);
    group.Set(group.kColumn, first.column);
    group.Set(group.kRow, first.row);
    group.Set(group.kNextColumn, next ? next->parameters.column : 0);
    group.Set(group.kNextRow, next ? next->parameters.row : rows);
    group.Set(group.kQuantiserScaleCode, first.quantiserScaleCode);
    return group;
}

} // namespace

bool CSliceGroups::Take(std::span<uint8_t> records, uint32_t mendedCount) {
    constexpr size_t kSize = sizeof(SMpeg2SliceParameters);
    const size_t count = records.size() / kSize;
    count_ = count <= slices_.size() ? count : 0;
    for (uint32_t i = 0; i < count_; ++i) {
        SMpeg2SliceParameters& slice = slices_[i].parameters;
        std::memcpy(&slice, &records[i * kSize], kSize);
        if (slice.quantiserScaleCode != 0 && slice.quantiserScaleCode <= kLargestQuantiserCode)
            continue;
        slice.quantiserScaleCode = 1;
        if (i < mendedCount)
            records[i * kSize + offsetof(SMpeg2SliceParameters, quantiserScaleCode)] = 1;
    }
    return count_ != 0;
}

bool CSliceGroups::CodecHal_Mpeg2BuildSliceTable(const SEncodeGeometry& size) {
    const uint32_t total = size.widthInMbs * size.heightInMbs;
    uint32_t previousEnd = 0;
    groupCount_ = recordCount_ = 0;
    for (uint32_t i = 0; i < count_; ++i) {
        SMpeg2CodedSlice& slice = slices_[i];
        const SMpeg2SliceParameters& parameters = slice.parameters;
        const uint32_t first = parameters.row * size.widthInMbs + parameters.column;
        if (parameters.macroblockCount == 0 || parameters.column >= size.widthInMbs ||
            std::max(first, recordCount_) + parameters.macroblockCount > total)
            return false;
        slice.firstRecord = recordCount_;
        slice.beginsGroup =
            i == 0 || first != previousEnd ||
            parameters.quantiserScaleCode != slices_[i - 1].parameters.quantiserScaleCode;
        slice.endsGroup = true;
        if (i > 0)
            slices_[i - 1].endsGroup = slice.beginsGroup;
        groupCount_ += slice.beginsGroup;
        recordCount_ += parameters.macroblockCount;
        previousEnd = first + parameters.macroblockCount;
    }
    return true;
}

uint32_t CSliceGroups::GetCommandSize(uint32_t headerSize) const {
    constexpr uint32_t kGroupSize = Mpeg2SliceGroup::kBytes + AddressRecord::kBytes +
                                    JumpToBatch::kBytes + CPackingCommands::GetInsertionSize(4);
    return groupCount_ * kGroupSize + CPackingCommands::GetInsertionSize(headerSize);
}

HRESULT CSliceGroups::CodecHal_Mpeg2WriteSliceGroups(const MediaOsResource& macroblockData) const {
    const uint32_t end = recordCount_ * kMacroblockCodeSize;
    if (macroblockData.GetSize() < end + EndBatch::kBytes)
        return E_INVALIDARG;
    const CResourceLock lock(macroblockData, D3d::kLockWriteOnly);
    if (!lock)
        return E_OUTOFMEMORY;
    uint8_t* records = lock.GetBytes().data();
    for (uint32_t offset = 0; offset < end; offset += kMacroblockCodeSize)
        Emit(records + offset, RecordHead());
    for (const SMpeg2CodedSlice& slice : GetSlices().subspan(1)) {
        if (slice.beginsGroup)
            Emit(records + slice.firstRecord * kMacroblockCodeSize, EndBatch());
    }
    Emit(records + end, EndBatch());
    return S_OK;
}

// The engine wants inserted bits before every group. A stream may have zero bytes there, so those
// serve.
void CSliceGroups::WriteCommands(
    CPackingCommands& commands, const SEncodePicture& picture, const SGroupCommands& groups) const {
    constexpr uint8_t kStuffing[] = {0};
    const std::span slices = GetSlices();
    for (auto slice = slices.begin(); slice != slices.end();) {
        const auto next =
            std::ranges::find_if(slice + 1, slices.end(), &SMpeg2CodedSlice::beginsGroup);
        commands.Write(DescribeGroup(slice->parameters, next != slices.end() ? &*next : nullptr,
            picture.GetRows(), groups.endsSequence));
        uint32_t offset = slice->firstRecord * kMacroblockCodeSize;
        if (slice == slices.begin()) {
            commands.Insert(groups.pictureHeaders, {.isLastHeader = true});
        } else {
            commands.Insert(kStuffing, 8, {.isLastHeader = true});
            offset += groups.areRecordsPrepared ? EndBatch::kBytes : 0;
        }
        commands.Call(picture.macroblockData, offset);
        slice = next;
    }
}

} // namespace Media
