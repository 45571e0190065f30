#include "media/encode/avc/kernels/macroblock_stage.h"

#include "media/encode/avc/kernels/kernel_plan.h"
#include "media/encode/avc/kernels/macroblock_constants.h"
#include "media/encode/avc/kernels/search_results.h"

namespace Media {

namespace {

using enum EKernelAccess;

constexpr uint32_t kFactor = CScaler::kFirstFactor;

// The words of code, vectors and statistics that each macroblock has.
constexpr uint32_t kCodeWords = kMacroblockCodeSize / 4;
constexpr uint32_t kVectorWords = kMacroblockVectorsSize / 4;
constexpr uint32_t kStatisticsWords = 64;

// Entries of the binding table. References take two: one for each list.
constexpr uint32_t kCode = 0;
constexpr uint32_t kVectors = 1;
constexpr uint32_t kSourceLuma = 3;
constexpr uint32_t kSourceChroma = 4;
constexpr uint32_t kReferenceLuma = 5;
constexpr uint32_t kReferenceVectors = 7;
constexpr uint32_t kReducedVectors = 9;
constexpr uint32_t kVorn7_5Statistics = 10;
constexpr uint32_t kVorn7_5SecondFields = 17;

struct SEntries {
    uint32_t searchedSource; // the references follow
    uint32_t distortion;
};

SEntries GetEntries(const MediaHwCaps& caps) {
    return caps.IsVorn7_5() ? SEntries{14, 12} : SEntries{10, 14};
}

void BindReference(CSurfaceRecords& surfaces, const SAvcKernelPicture& picture, uint32_t list) {
    const SSearchedReference reference = picture.GetReference(list);
    if (!reference.picture)
        return;
    const MediaOsSurface& searched = reference.picture->searched;
    const SPictureView view = picture.GetReferenceView(reference);
    surfaces.BindLuma(kReferenceLuma + list, searched, view);
    surfaces.BindWords(kReferenceVectors + list, reference.picture->macroblockData,
        picture.encoded.GetVectorOffset(reference.isBottomField),
        picture.grid.GetCount() * kVectorWords, Read);
    surfaces.BindForSearch(GetEntries(picture.caps).searchedSource + 1 + list, searched, view);
    if (picture.caps.IsVorn7_5() && picture.common.IsField())
        surfaces.BindForSearch(kVorn7_5SecondFields + list, searched, view);
}

} // namespace

bool CMacroblockStage::Create() {
    const MediaHwCaps& caps = stage_.GetCaps();
    if (!threads_.Create())
        return false;
    if (caps.IsVorn6())
        return true;
    const uint32_t statisticsSize = stage_.GetLargestFrame().GetCount() * kStatisticsWords * 4;
    return steepThreads_.Create() &&
           (stage_.GetSetup().mode != EEncodeMode::Full || intraThreads_.Create(kFactor)) &&
           (!caps.IsVorn7_5() ||
               stage_.GetContext().CreateBuffer(statistics_, statisticsSize) >= 0);
}

CSurfaceRecords CMacroblockStage::SetupMbEncSurfaces(
    const SAvcKernelPicture& picture, const SMacroblockInputs& inputs) const {
    const bool isVorn6 = picture.caps.IsVorn6();
    const SEntries entries = GetEntries(picture.caps);
    const SEncodePicture& common = picture.common;
    const uint32_t count = picture.grid.GetCount();
    const SBlockGrid reduced = picture.grid.Reduce(kFactor);

    CSurfaceRecords surfaces = stage_.NewSurfaces(AvcTable::kMacroblocks);
    surfaces.BindWords(kCode, common.macroblockData, picture.encoded.codeOffset,
        (count + (isVorn6 ? kVorn6SpareCodes : 0)) * kCodeWords, Write);
    surfaces.BindWords(kVectors, common.macroblockData,
        picture.encoded.GetVectorOffset(common.IsBottomField()), count * kVectorWords, Write);
    surfaces.BindLuma(kSourceLuma, common.source, picture.GetSourceView());
    surfaces.BindChroma(kSourceChroma, common.source, picture.GetSourceView());
    surfaces.BindForSearch(entries.searchedSource, common.source, picture.GetSourceView());
    BindReference(surfaces, picture, 0);
    BindReference(surfaces, picture, 1);
    if (picture.usesHme)
        surfaces.BindRows(kReducedVectors, inputs.vectors, GetVectorLayout(isVorn6, reduced), Read);
    if (picture.needsIntraPass)
        surfaces.BindRows(
            entries.distortion, inputs.distortion, GetDistortionLayout(reduced), Write);
    if (statistics_.IsLive()) {
        surfaces.BindWords(
            kVorn7_5Statistics, statistics_, 0, picture.frame.GetCount() * kStatisticsWords, Write);
    }
    return surfaces;
}

HRESULT CMacroblockStage::RunIntraPass(
    const SAvcKernelPicture& picture, const SMacroblockInputs& inputs) {
    const auto threads =
        intraThreads_.Get({.grid = picture.grid.Reduce(kFactor)}, picture.common.IsField());
    const SHeapRange range = SAvcConstantRanges(picture.caps).intraPass;
    if (!threads || !stage_.heaps.Put(range, FillMbEncCurbe(picture, true)))
        return E_OUTOFMEMORY;

    CSurfaceRecords surfaces = SetupMbEncSurfaces(picture, inputs);
    SReducedPicture source = inputs.reduced.GetSource(picture, kFactor);
    source.view.isCached = picture.cachesPictures;
    source.Bind(surfaces, kSourceLuma);
    source.BindForSearch(surfaces, GetEntries(picture.caps).searchedSource);
    return stage_.SubmitKernelBatch(EEncodeStage::RateControl, picture.type,
        {.kernel = AvcKernel::kIntraPass,
            .constants = range,
            .frontEnd = MakeAvcFrontEnd(stage_),
            .surfaces = surfaces,
            .threads = *threads,
            .progress = stage_.GetProgress()});
}

bool CMacroblockStage::PutConstants(const SAvcKernelPicture& picture) const {
    return stage_.heaps.Put(
        SAvcConstantRanges(picture.caps).macroblocks, FillMbEncCurbe(picture, false));
}

HRESULT CMacroblockStage::Run(const SAvcKernelPicture& picture, const SMacroblockInputs& inputs) {
    const SEncodeSettings& settings = stage_.GetSetup().settings;
    const bool isField = picture.common.IsField();
    // Only pictures that predict vectors need the upper right neighbour. Generation 6 has one list
    // of objects for all pictures.
    const bool predictsVectors = picture.IsP() || (picture.IsB() && picture.slice.spatialDirect);
    const bool isSteep =
        !predictsVectors && (!picture.caps.IsVorn6() || settings.walker != EWalkerMode::None);
    const SObjectListShape shape{.grid = picture.grid,
        .order = isSteep ? EBlockOrder::Wavefront45 : EBlockOrder::Wavefront26,
        .scoreboardMask =
            isSteep ? ScoreboardMask::kLeftAndAbove : ScoreboardMask::kWholeNeighbourhood,
        .usesScoreboard = settings.usesScoreboard};
    const auto threads = (isSteep ? steepThreads_ : threads_).Get(shape, isField);
    if (!threads)
        return E_OUTOFMEMORY;
    return stage_.SubmitKernelBatch(EEncodeStage::Macroblocks, picture.type,
        {.kernel = uint32_t(picture.mode) * AvcKernel::kOfEachMode +
                   isField * AvcKernel::kOfEachStructure + picture.GetKernelOfType(),
            .constants = SAvcConstantRanges(picture.caps).macroblocks,
            .frontEnd = MakeAvcFrontEnd(stage_),
            .surfaces = SetupMbEncSurfaces(picture, inputs),
            .threads = *threads,
            .progress = stage_.GetProgress(),
            .usesRateControlHeap = picture.encoded.controlsRate});
}

} // namespace Media
