/*
 * Runs the rate control kernels for each picture and owns the buffers that they keep between
 * pictures. Prepare puts the constants, proposed states and tables where the kernels will read
 * them, so it has to come before BrcInitReset and BrcUpdate. The first of these runs a kernel only
 * at a start or a reset; the second runs the update, which writes the final states and a changed
 * copy of the macroblock constants, while companion threads copy the rest of the heap's part.
 * Commit then makes the new fullness the valid one.
 */
#include "media/encode/avc/rate_control/rate_control.h"

#include <algorithm>

#include "media/encode/avc/kernels/kernel_plan.h"
#include "media/encode/avc/kernels/search_results.h"
#include "media/encode/avc/rate_control/rate_constants.h"
#include "media/encode/kernels/scaling.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EKernelAccess;

constexpr uint32_t kStatisticsSize = 32;
constexpr uint32_t kImageStatesSize =
    SRateControlBuffers::kPassCount * SRateControlBuffers::kImageStateStride;

// Entries of the binding tables. Those for the start and for the update both begin with the
// history.
constexpr uint32_t kHistory = 0;
constexpr uint32_t kDistortionAtStart = 1;
// Entries 6 and 7 have two meanings: the motion constants and their copy on generation 6, the
// distortion and the tables on the later ones.
enum EUpdateEntry : uint32_t {
    kStatistics = 1,
    kProposedStates,
    kImageStates,
    kConstants,
    kCopiedConstants,
    kVorn6MotionConstants,
    kVorn6CopiedMotionConstants,
    kDistortion = kVorn6MotionConstants,
    kTables,
};

// The macroblock constants that the update copies: those with the QP, which it changes.
constexpr SHeapRange kChangedConstants{EncodeHeap::kMacroblockConstants, 96};

void BindBuffer(CSurfaceRecords& surfaces, uint32_t entry, const MediaOsResource& buffer,
    SHeapRange range, EKernelAccess access) {
    surfaces.BindBytes(entry, buffer, range.offset, range.size, access);
}

// Other threads copy the part of the heap before the changed constants, and the constants that
// generation 7.5 has behind them. They run beside the update, so the row that is shared with it
// must be one where nothing changes: that row has a part of the search path.
class CHeapCopy {
public:
    // The rows before the changed constants are copied first. If the constants go on behind the
    // changed 96 bytes, a second range begins in the row where those end, rounded down, and its
    // own end is rounded up so that no byte is lost.
    CHeapCopy(const CKernelStage& stage, uint32_t descriptor)
        : surfaces_(stage.NewSurfaces(AvcTable::kCopyHeap)), descriptor_(descriptor) {
        const uint32_t pitch = stage.GetCaps().IsVorn6() ? 32 : 64;
        const uint32_t constantSize = SAvcConstantRanges(stage.GetCaps()).macroblocks.size;
        SRowLayout layout{pitch, kChangedConstants.offset / pitch};
        AddThreads(0, layout.rows);
        if (constantSize > kChangedConstants.size) {
            layout.rows = (kChangedConstants.offset + constantSize + pitch - 1) / pitch;
            AddThreads((kChangedConstants.offset + kChangedConstants.size) / pitch, layout.rows);
        }
        // Bound only now, since the second range may have raised the number of rows, and both
        // ranges go through the same two surfaces.
        surfaces_.BindRows(0, stage.heaps.GetCurrent(), layout, Read);
        surfaces_.BindRows(1, stage.heaps.GetRateControlCopy(), layout, Write);
    }

    // The threads refer to the objects inside this copy, so it must outlive their submission.
    SCompanionThreads GetThreads() const { return {surfaces_, std::span(objects_).first(count_)}; }

private:
    static constexpr uint32_t kRowsOfThread = 24;

    // Each object holds the first row in its high half and the number of rows in its low half. 60
    // rows from 0 make three threads: 24 rows from 0, 24 from 24, and the last 12 from 48.
    void AddThreads(uint32_t row, uint32_t end) {
        for (; row < end; row += kRowsOfThread) {
            objects_[count_++] =
                BlockObject(descriptor_, row << 16 | std::min(kRowsOfThread, end - row));
        }
    }

    CSurfaceRecords surfaces_;
    uint32_t descriptor_;
    // Sized for the 32-byte rows of generation 6. Rows of 64 bytes need about half as many threads
    // for the first range, which leaves room for the second.
    BlockObject objects_[EncodeHeap::kMacroblockConstants / 32 / kRowsOfThread];
    uint32_t count_ = 0;
};

// The buffer stays locked until the function returns, so the bytes are written before the kernels
// can get at it.
bool Fill(const MediaOsResource& buffer, std::span<const uint8_t> bytes) {
    const CResourceLock lock(buffer, D3d::kLockWriteOnly);
    return V6HDL::CCommandWriter(lock.GetBytes()).WriteBytes(bytes.data(), bytes.size());
}

} // namespace

bool CRateControl::Create() {
    const bool isVorn6 = stage_.GetCaps().IsVorn6();
    const auto create = [&](COwnedSurface& buffer, uint32_t size, bool isAligned = false) {
        return stage_.GetContext().CreateBuffer(buffer, size, isAligned) >= 0;
    };
    const auto createStates = [&](COwnedSurface& buffer) {
        return create(buffer, kImageStatesSize, true);
    };
    // Sized for the largest frame, so that smaller pictures fit without a new buffer.
    const SBlockGrid reduced = stage_.GetLargestFrame().Reduce(CScaler::kFirstFactor);
    // Stops at the first buffer that can't be created. The proposed states need several buffers,
    // because the CPU fills one while the GPU may still read that of an earlier picture. Only the
    // later generations have the tables and the distortion.
    return create(history_, isVorn6 ? 320 : 576) && create(statistics_, kStatisticsSize) &&
           std::ranges::all_of(proposedStates_, createStates) && createStates(imageStates_) &&
           (isVorn6 || (create(tables_, kRateTablesLayout.GetSize()) &&
                           create(distortion_, GetDistortionLayout(reduced).GetSize())));
}

SRateControlBuffers CRateControl::GetSharedBuffers() const {
    return {imageStates_, statistics_, stage_.GetCaps().IsVorn6() ? 4u : 8u};
}

bool CRateControl::Prepare(const SAvcKernelPicture& picture) {
    const bool isVorn6 = picture.caps.IsVorn6();
    const bool starts = IsFirst(picture) || picture.encoded.resetsRateControl;
    // The new fullness is worked out on a copy. Until Commit the old one stays as it was, so a
    // picture that is given up or prepared again doesn't count its bits twice.
    fullnessAfterPicture_ = fullness_;
    const SRateConstants constants =
        isVorn6 ? FillVorn6BrcCurbe(picture) : FillBrcCurbe(picture, starts, fullnessAfterPicture_);
    const SAvcConstantRanges ranges(picture.caps);
    // The first failure ends the chain and is answered with false, and the picture must not be
    // submitted then. The proposed states go into the buffer of the current heap index, which
    // SetupUpdateSurfaces looks up again, so the index must not move in between.
    return stage_.heaps.Put(ranges.rateStart, constants.start) &&
           stage_.heaps.Put(ranges.rateUpdate, constants.update) &&
           Fill(proposedStates_[stage_.heaps.GetIndex()], picture.encoded.imageStates) &&
           (isVorn6 || Fill(tables_, CodecHal_AvcFillBrcConstantData(picture)));
}

// To be called once the picture has gone through. On generation 6 the fullness comes out
// unchanged, since nothing there adds to it.
void CRateControl::Commit() {
    hasStarted_ = true;
    fullness_ = fullnessAfterPicture_;
}

// Only generation 6 has separate kernels for fields, and only where the adapter lacks the extended
// rate control. Start and update both ask here, so that they run kernels of the same kind.
bool CRateControl::UsesFieldKernels(const SAvcKernelPicture& picture) const {
    return picture.common.IsField() && picture.caps.IsVorn6() &&
           !stage_.GetDevice().IsSet(EAdapterFlag::ExtendedRateControl);
}

void CRateControl::BindDistortion(
    CSurfaceRecords& surfaces, uint32_t entry, const SAvcKernelPicture& picture) const {
    // The layout follows the present picture's grid, not the largest frame that the buffer was
    // made for.
    surfaces.BindRows(
        entry, distortion_, GetDistortionLayout(picture.grid.Reduce(CScaler::kFirstFactor)), Read);
}

// Generation 6 has no kernel for a reset, and runs the one for the start again.
HRESULT CRateControl::BrcInitReset(const SAvcKernelPicture& picture) {
    // In the middle of a stream there is nothing to do, and the history must stay as the last
    // update left it.
    if (!IsFirst(picture) && !picture.encoded.resetsRateControl)
        return S_OK;
    uint32_t kernel = AvcKernel::kRateStart;
    // The field kernel takes precedence, and serves for a reset as well as for a start.
    if (UsesFieldKernels(picture))
        kernel = AvcKernel::kVorn6FieldRateStart;
    else if (!IsFirst(picture) && !picture.caps.IsVorn6())
        kernel = AvcKernel::kRateReset;

    CSurfaceRecords surfaces = stage_.NewSurfaces(AvcTable::kRateStart);
    BindBuffer(surfaces, kHistory, history_, {0, history_.GetSize()}, Write);
    BindDistortion(surfaces, kDistortionAtStart, picture);
    return stage_.SubmitKernelBatch(EEncodeStage::RateControl, picture.type,
        {.kernel = kernel,
            .constants = SAvcConstantRanges(picture.caps).rateStart,
            .frontEnd = MakeAvcFrontEnd(stage_),
            .surfaces = surfaces,
            .threads = SKernelLaunch::SOneThread(),
            .progress = stage_.GetProgress()});
}

CSurfaceRecords CRateControl::SetupUpdateSurfaces(const SAvcKernelPicture& picture) const {
    const CEncodeHeaps& heaps = stage_.heaps;
    CSurfaceRecords surfaces = stage_.NewSurfaces(AvcTable::kRateUpdate);
    BindBuffer(surfaces, kHistory, history_, {0, history_.GetSize()}, Write);
    BindBuffer(surfaces, kStatistics, statistics_, {0, kStatisticsSize}, Read);
    BindBuffer(
        surfaces, kProposedStates, proposedStates_[heaps.GetIndex()], {0, kImageStatesSize}, Read);
    BindBuffer(surfaces, kImageStates, imageStates_, {0, kImageStatesSize}, Write);
    // The update reads the constants from the current heap and writes them with the new QP into
    // the copy, so its input stays as the CPU wrote it.
    BindBuffer(surfaces, kConstants, heaps.GetCurrent(), kChangedConstants, Read);
    BindBuffer(surfaces, kCopiedConstants, heaps.GetRateControlCopy(), kChangedConstants, Write);
    if (picture.caps.IsVorn6()) {
        // Without the HME there are no motion constants to change, but both entries still get a
        // valid range: that of the macroblock constants again.
        const SHeapRange range =
            picture.usesHme ? SAvcConstantRanges(picture.caps).motion : kChangedConstants;
        BindBuffer(surfaces, kVorn6MotionConstants, heaps.GetCurrent(), range, Read);
        BindBuffer(surfaces, kVorn6CopiedMotionConstants, heaps.GetRateControlCopy(), range, Write);
    } else {
        BindDistortion(surfaces, kDistortion, picture);
        surfaces.BindRows(kTables, tables_, kRateTablesLayout, Read);
    }
    return surfaces;
}

HRESULT CRateControl::BrcUpdate(const SAvcKernelPicture& picture) {
    const uint32_t kernel =
        UsesFieldKernels(picture) ? AvcKernel::kVorn6FieldRateUpdate : AvcKernel::kRateUpdate;
    // Descriptors are counted from the kernel that is launched, so the copying kernel must come
    // after both update kernels in the numbering; otherwise the difference would wrap. If it stood
    // two places behind, its descriptor would be 2, and three would be needed in all.
    const uint32_t copyDescriptor = AvcKernel::kCopyHeap - kernel;
    const CHeapCopy copy(stage_, copyDescriptor);
    // Both locals are passed on by reference or pointer, and so have to live until the batch has
    // been submitted.
    const SCompanionThreads copyThreads = copy.GetThreads();
    return stage_.SubmitKernelBatch(EEncodeStage::RateControl, picture.type,
        {.kernel = kernel,
            .descriptorCount = copyDescriptor + 1,
            .constants = SAvcConstantRanges(picture.caps).rateUpdate,
            .frontEnd = MakeAvcFrontEnd(stage_),
            .surfaces = SetupUpdateSurfaces(picture),
            .threads = SKernelLaunch::SOneThread(),
            .progress = stage_.GetProgress(),
            .companions = &copyThreads});
}

} // namespace Media
