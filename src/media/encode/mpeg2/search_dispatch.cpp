#include "media/encode/mpeg2/search_dispatch.h"

#include <algorithm>

namespace Media {

namespace {

using namespace V6HDL;

constexpr uint32_t kEndsGroup = 0x4;
constexpr uint32_t kBeginsGroup = 0x100;
constexpr uint32_t kEndsSlice = 0x800000;
constexpr uint32_t kBeginsSlice = 0x40000000;

struct MacroblockData : Record<3> {
    static constexpr Field<> kColumn{0, 7, 0};
    static constexpr Field<> kRow{0, 15, 8};
    static constexpr Word<> kMarks{1};
    // The kernel writes this word behind the macroblock's command.
    static constexpr Word<> kLastWord{2};
};

constexpr uint32_t kObjectSize = RunMediaObject::kBytes + MacroblockData::kBytes;
constexpr uint32_t kSpareBytes = 128;

// A P picture's vectors are predicted from two neighbours, a B picture's from the left one.
EBlockOrder GetOrder(EPictureType type) {
    constexpr EBlockOrder kOrders[] = {
        EBlockOrder::Raster, EBlockOrder::Wavefront45, EBlockOrder::Columns};
    return kOrders[uint32_t(type) - 1];
}

} // namespace

bool CMpeg2Dispatch::Create() {
    const SBlockGrid frame = stage_.GetLargestFrame();
    for (SBatches& batches : batches_) {
        for (auto& batch : batches.both) {
            if (!batch.Reserve(stage_.GetDevice(), frame.GetCount() * kObjectSize + kSpareBytes))
                return false;
        }
    }
    return sorter_.Create(frame) && marks_.Allocate(frame.GetCount());
}

// A caller's slice may be the whole picture, but in a stream each slice ends with its row.
void CMpeg2Dispatch::MarkSlices(std::span<const SMpeg2CodedSlice> slices, uint32_t columns) {
    std::ranges::fill(marks_, 0);
    for (const SMpeg2CodedSlice& slice : slices) {
        const uint32_t last = slice.firstRecord + slice.parameters.macroblockCount - 1;
        marks_[slice.firstRecord] |= kBeginsSlice | (slice.beginsGroup ? kBeginsGroup : 0);
        marks_[last] |= kEndsSlice | (slice.endsGroup ? kEndsGroup : 0);
        for (uint32_t row = slice.firstRecord / columns + 1; row <= last / columns; ++row) {
            marks_[row * columns - 1] |= kEndsSlice;
            marks_[row * columns] |= kBeginsSlice;
        }
    }
}

void CMpeg2Dispatch::WriteObjects(CCommandWriter& batch, SBlockGrid grid, EPictureType type) {
    RunMediaObject object(0, kObjectSize);
    object.Set(object.kUsesScoreboard,
        type != EPictureType::I && stage_.GetSetup().settings.usesScoreboard);
    MacroblockData data;
    for (const uint32_t block : sorter_.Sort(grid, GetOrder(type))) {
        const uint32_t column = block % grid.columns;
        const uint32_t row = block / grid.columns;
        if (type != EPictureType::I) {
            object.Set(object.kScoreboardX, column);
            object.Set(object.kScoreboardY, row);
            object.Set(object.kScoreboardMask,
                (column > 0 ? ScoreboardMask::kLeft : 0) |
                    (row > 0 && type == EPictureType::P ? ScoreboardMask::kAbove : 0));
        }
        data.Set(data.kColumn, column);
        data.Set(data.kRow, row);
        data.Set(data.kMarks, marks_[block]);
        data.Set(data.kLastWord, marks_[block] & kEndsGroup ? EndBatch::kHeader : 0);
        batch.Write(object, data);
    }
}

std::optional<SGpuPlace> CMpeg2Dispatch::CodecHal_Mpeg2EncBuildDispatchBatch(
    const SMpeg2SearchedPicture& picture) {
    const EPictureType type = picture.common.type;
    const SBlockGrid grid = GetPictureGrid(picture.common);
    const bool hasSlices = stage_.GetSetup().Packs();
    SBatches& batches = batches_[uint32_t(type) - 1];
    if (hasSlices || !batches.both[batches.current].IsBuiltFor(grid)) {
        if (hasSlices)
            MarkSlices(picture.slices, grid.columns);
        auto& other = batches.both[1 - batches.current];
        other.Forget();
        if (!other.Build(grid, [&](CCommandWriter& batch) { WriteObjects(batch, grid, type); }))
            return std::nullopt;
        batches.current = 1 - batches.current;
    }
    return SGpuPlace{batches.both[batches.current].GetResource()};
}

} // namespace Media
