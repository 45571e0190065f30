#include "media/encode/avc/kernels/reduced_pictures.h"

#include <algorithm>

#include "media/encode/avc/kernels/kernel_plan.h"

namespace Media {

namespace {

// Entries of the scaling kernels' table: for a frame or a top field, and for a bottom field.
constexpr uint32_t kInputs[] = {0, 3};
constexpr uint32_t kOutputs[] = {24, 27};

// Each field begins at a row of tiles.
SPictureView GetCopySize(SBlockGrid frame, uint32_t factor) {
    constexpr uint32_t kTileRows = 32;
    const uint32_t fieldHeight = (frame.GetHeight() / factor + 1) / 2;
    return {
        frame.Reduce(factor).GetWidth(), (fieldHeight + kTileRows - 1) / kTileRows * kTileRows * 2};
}

} // namespace

bool CReducedPictures::AllocateScaledSurfaces(uint32_t factor) {
    const SPictureView size = GetCopySize(stage_.GetLargestFrame(), factor);
    return std::ranges::all_of(
        pools_[factor == CScaler::kSecondFactor], [&](COwnedSurface& surface) {
            return scaler_.CreateCopy(surface, size.width, size.height);
        });
}

SReducedPicture CReducedPictures::Get(
    const SAvcKernelPicture& picture, uint32_t dataSlot, uint32_t factor, bool isBottom) const {
    const MediaOsSurface& surface = pools_[factor == CScaler::kSecondFactor][dataSlot];
    SPictureView view = GetCopySize(picture.frame, factor);
    if (!picture.common.IsField())
        return {surface, view, 0};
    view.height /= 2;
    const uint32_t fieldSize = surface.height / 2 * surface.pitch;
    const uint32_t bottom =
        surface.tiling == ETiling::Linear ? fieldSize : RoundUpToPage(fieldSize);
    return {surface, view, isBottom ? bottom : 0};
}

// The source has its fields woven together; the first copy has them apart.
void CReducedPictures::BindInput(CSurfaceRecords& surfaces, const SAvcKernelPicture& picture,
    SOriginal original, uint32_t factor) const {
    const bool isField = picture.common.IsField();
    for (uint32_t field = 0; field <= isField; ++field) {
        SPictureView view = CScaler::GetInputSize(picture.common.size, factor);
        view.isCached = picture.cachesPictures;
        if (factor == CScaler::kSecondFactor) {
            const SReducedPicture first =
                Get(picture, original.dataSlot, CScaler::kFirstFactor, field);
            view.height /= isField ? 2 : 1;
            surfaces.BindLumaInFours(kInputs[field], first.surface, view, first.offset);
            continue;
        }
        if (isField)
            view.structure = GetFieldStructure(field);
        if (picture.caps.IsVorn6())
            surfaces.BindLuma(kInputs[field], original.surface, view);
        else
            surfaces.BindLumaInFours(kInputs[field], original.surface, view, 0);
    }
}

HRESULT CReducedPictures::RunStep(
    const SAvcKernelPicture& picture, SOriginal original, uint32_t factor) {
    const bool isField = picture.common.IsField();
    CSurfaceRecords surfaces = stage_.NewSurfaces(AvcTable::kScaling);
    BindInput(surfaces, picture, original, factor);
    for (uint32_t field = 0; field <= isField; ++field) {
        Get(picture, original.dataSlot, factor, field)
            .Bind(surfaces, kOutputs[field], EKernelAccess::Write);
    }
    return scaler_.Submit(picture.common, factor,
        isField ? AvcKernel::kScaleFields : AvcKernel::kScaleFrame, surfaces);
}

HRESULT CReducedPictures::Scale(const SAvcKernelPicture& picture, SOriginal original) {
    HRESULT result = RunStep(picture, original, CScaler::kFirstFactor);
    if (result >= 0 && picture.hasSuperHme)
        result = RunStep(picture, original, CScaler::kSecondFactor);
    if (result >= 0)
        hasFieldsApart_[original.dataSlot] = picture.common.IsField();
    return result;
}

HRESULT CReducedPictures::ScaleSource(const SAvcKernelPicture& picture) {
    if (!AllocateScaledSurfaces(CScaler::kFirstFactor) ||
        (picture.hasSuperHme && !AllocateScaledSurfaces(CScaler::kSecondFactor)))
        return E_OUTOFMEMORY;
    return Scale(picture, {picture.common.source, picture.encoded.dataSlot});
}

HRESULT CReducedPictures::ScaleUnlikeReferences(const SAvcKernelPicture& picture) {
    for (const uint32_t list : {0, 1}) {
        const SAvcReference* reference = picture.GetReference(list).picture;
        if (!reference || !reference->codedFields ||
            hasFieldsApart_[reference->dataSlot] == picture.common.IsField())
            continue;
        HRESULT result = stage_.WaitForPacking(picture.common);
        if (result >= 0)
            result = Scale(picture, {reference->searched, reference->dataSlot});
        if (result < 0)
            return result;
    }
    return S_OK;
}

} // namespace Media
