#include "media/encode/avc/kernels/motion_stage.h"

#include "media/encode/avc/kernels/kernel_plan.h"
#include "media/encode/avc/kernels/motion_constants.h"
#include "media/encode/avc/kernels/search_results.h"

namespace Media {

namespace {

constexpr uint32_t kFine = CScaler::kFirstFactor;
constexpr uint32_t kCoarse = CScaler::kSecondFactor;

// Entries of the binding table. The search unit wants the source before each reference.
constexpr uint32_t kVectors = 0;
constexpr uint32_t kSource = 1;
constexpr uint32_t kReferences = 2;

struct SEntries {
    uint32_t searchedPairs;
    uint32_t coarseVectors;
    uint32_t distortion;
};
constexpr SEntries kVorn6Entries{4, 8, 9};
constexpr SEntries kVorn7_5Entries{8, 4, 6};

} // namespace

bool CMotionStage::CreateStep(SStep& step, uint32_t factor) {
    const uint32_t size = GetWholeVectorLayout(stage_.GetLargestFrame(), factor).GetSize();
    const bool isAligned = stage_.GetSetup().mode == EEncodeMode::Full;
    return stage_.GetContext().CreateBuffer(step.vectors, size, isAligned) >= 0 &&
           step.threads.Create(factor);
}

bool CMotionStage::Create() {
    const SEncodeSettings& settings = stage_.GetSetup().settings;
    return (!settings.usesHme || CreateStep(fine_, kFine)) &&
           (!settings.usesSuperHme || stage_.GetCaps().IsVorn6() || CreateStep(coarse_, kCoarse));
}

CSurfaceRecords CMotionStage::SetupMeSurfaces(
    const SAvcKernelPicture& picture, uint32_t factor, const MediaOsResource& distortion) const {
    using enum EKernelAccess;
    const bool isVorn6 = picture.caps.IsVorn6();
    const SEntries& entries = picture.caps.IsVorn7_5() ? kVorn7_5Entries : kVorn6Entries;
    CSurfaceRecords surfaces = stage_.NewSurfaces(AvcTable::kMotion);
    surfaces.BindRows(kVectors, (factor == kFine ? fine_ : coarse_).vectors,
        isVorn6 ? GetVectorLayout(true, picture.grid.Reduce(factor))
                : GetWholeVectorLayout(picture.frame, factor),
        Write);

    const SReducedPicture source = reduced_.GetSource(picture, factor);
    source.Bind(surfaces, kSource);
    for (const uint32_t list : {0, 1}) {
        source.BindForSearch(surfaces, entries.searchedPairs + 2 * list);
        const SSearchedReference reference = picture.GetReference(list);
        if (!reference.picture)
            continue;
        const SReducedPicture copy =
            reduced_.Get(picture, reference.picture->dataSlot, factor, reference.isBottomField);
        copy.Bind(surfaces, kReferences + list);
        copy.BindForSearch(surfaces, entries.searchedPairs + 2 * list + 1);
    }

    if (picture.hasSuperHme) {
        surfaces.BindRows(entries.coarseVectors, coarse_.vectors,
            GetWholeVectorLayout(picture.frame, kCoarse), Write);
    }
    if (!isVorn6 && factor == kFine) {
        surfaces.BindRows(
            entries.distortion, distortion, GetDistortionLayout(picture.grid.Reduce(kFine)), Write);
    }
    return surfaces;
}

HRESULT CMotionStage::RunStep(
    const SAvcKernelPicture& picture, uint32_t factor, const MediaOsResource& distortion) {
    SObjectListShape shape{.grid = picture.grid.Reduce(factor)};
    if (picture.caps.IsVorn6() && stage_.GetSetup().settings.walker == EWalkerMode::None) {
        shape.order = EBlockOrder::Wavefront26;
        shape.scoreboardMask = ScoreboardMask::kWholeNeighbourhood;
    }
    const auto threads =
        (factor == kFine ? fine_ : coarse_).threads.Get(shape, picture.common.IsField());
    const SHeapRange range = SAvcConstantRanges(picture.caps).motion;
    const SMotionConstants constants = FillMeCurbe(picture, factor);
    if (!threads || !stage_.heaps.Put(range, constants))
        return E_OUTOFMEMORY;
    return stage_.SubmitKernelBatch(EEncodeStage::Hme, picture.type,
        {.kernel = picture.IsB() ? AvcKernel::kMotionOfB : AvcKernel::kMotionOfP,
            .constants = range,
            .frontEnd = MakeAvcFrontEnd(stage_),
            .surfaces = SetupMeSurfaces(picture, factor, distortion),
            .threads = *threads,
            .progress = stage_.GetProgress()});
}

HRESULT CMotionStage::Run(const SAvcKernelPicture& picture, const MediaOsResource& distortion) {
    const HRESULT result = picture.usesSuperHme ? RunStep(picture, kCoarse, distortion) : S_OK;
    return result >= 0 ? RunStep(picture, kFine, distortion) : result;
}

} // namespace Media
