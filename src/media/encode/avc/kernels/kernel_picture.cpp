#include "media/encode/avc/kernels/kernel_picture.h"

#include <algorithm>
#include <cstdlib>

#include "media/encode/avc/level_limits.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

int64_t GetOrderCount(const SSearchedReference& reference) {
    return reference.picture ? reference.picture->orderCounts[reference.isBottomField] : 0;
}

} // namespace

// Generation 6 has neither the second step of the search nor the intra pass.
SAvcKernelPicture::SAvcKernelPicture(const CKernelStage& stage, const SAvcEncodedPicture& picture)
    : encoded(picture), common(*picture.common), sequence(*picture.sequence),
      parameters(*picture.parameters), slice(picture.slices[0]), caps(stage.GetCaps()),
      type(common.type), frame(GetFrameGrid(common)), grid(GetPictureGrid(common)),
      qp(std::clamp(parameters.qp + slice.qpDelta, 0, kMaxAvcQp)),
      mode(ESearchMode{picture.kernelMode}),
      hasSuperHme(picture.scalesForHme && picture.scalesForSuperHme && !caps.IsVorn6()),
      usesHme(picture.scalesForHme && !IsI()), usesSuperHme(hasSuperHme && !IsI()),
      needsIntraPass(picture.controlsRate && picture.needsIntraPass && !caps.IsVorn6()) {
    const SEncodeSettings& settings = stage.GetSetup().settings;
    hasGenericKernels = stage.GetDevice().IsSet(EAdapterFlag::GenericAvcEncodeKernels);
    usesMultiPrediction = settings.usesMultiPrediction;
    cachesPictures = settings.cachesPictures;
    choosesMacroblockQp = caps.IsVorn7_5();
}

SSearchedReference SAvcKernelPicture::GetReference(uint32_t list, uint32_t position) const {
    if (list >= slice.GetListCount() || position > slice.countsMinusOne[list])
        return {};
    const SAvcPictureEntry entry = slice.lists[list][position];
    return {encoded.FindReference(entry), bool(entry.flag)};
}

SPictureView SAvcKernelPicture::GetReferenceView(const SSearchedReference& reference) const {
    SPictureView view = GetPictureView(common, cachesPictures);
    if (common.IsField())
        view.structure = GetFieldStructure(reference.isBottomField);
    return view;
}

uint32_t SAvcKernelPicture::GetKernelOfType() const {
    return IsB() ? (slice.spatialDirect ? 2 : 3) : IsP();
}

uint32_t SAvcKernelPicture::GetVerticalRange() const {
    return CodecHal_AvcLevelMaxVmvRange(sequence.level) / (common.IsField() ? 2 : 1);
}

// The hardware has five weights. The one that is nearest to the picture's place between its anchors
// is found in twelfths of the way.
uint32_t SAvcKernelPicture::GetBiWeight() const {
    constexpr uint32_t kEven = 32;
    constexpr std::pair<uint32_t, uint32_t> kWeights[] = {{3, 16}, {4, 21}, {6, kEven}, {8, 43}};
    const uint32_t distance = sequence.referenceDistance;
    if (distance == 0 || parameters.weightedBipredIdc == 0)
        return kEven;
    for (const auto& [twelfths, weight] : kWeights) {
        if (12 * (encoded.bPictureNumber % distance) <= twelfths * distance)
            return weight;
    }
    return 48;
}

int32_t SAvcKernelPicture::GetDistScaleFactor() const {
    const int64_t earlier = GetOrderCount(GetReference(0));
    const auto distanceTo = [&](int64_t orderCount) {
        return int32_t(std::clamp<int64_t>(orderCount - earlier, -128, 127));
    };
    const int32_t toCurrent = distanceTo(parameters.orderCounts[common.IsBottomField()]);
    int32_t toLater = distanceTo(GetOrderCount(GetReference(1)));
    if (toLater == 0)
        toLater = 1;
    const int32_t reciprocal = (16384 + std::abs(toLater / 2)) / toLater;
    return std::clamp((toCurrent * reciprocal + 32) >> 6, -1024, 1023);
}

} // namespace Media
