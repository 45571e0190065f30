#include "media/encode/kernels/scaling.h"

#include <algorithm>

#include "media/encode/kernels/constant_block.h"

namespace Media {

namespace {

using namespace V6HDL;

struct ScalingConstants : ConstantBlock<CScaler::kConstantRegisters * 8> {
    static constexpr Field<> kVorn6Mode = ByteAt(31);
    static constexpr Word<float> kVorn6Unit{16};
    static constexpr Word<float> kVorn6RowStep{24};
    static constexpr Field<> kInputWidth = HalfAt(64);
    static constexpr Field<> kInputHeight = HalfAt(66);
};

struct ScalingData : Record<16> {
    static constexpr Field<> kX{0, 15, 0};
    static constexpr Field<> kY{0, 31, 16};
    static constexpr Word<> kVorn6PixelMask{1};
    static constexpr Word<float> kVorn6ColumnStep{4};
};

constexpr SHeapRange kConstants{EncodeHeap::kScalingConstants, sizeof(ScalingConstants)};
constexpr uint32_t kObjectSize = RunMediaObject::kBytes + ScalingData::kBytes;
constexpr uint32_t kSpareBytes = 128;
constexpr uint32_t kQuartersOfBlock = 4;

// Generation 6 scales by sampling, and is told how far one row or column of the copy is from the
// next. Its kernel reads what a compositor's does: the columns' step comes with each block.
float GetRowStep(const SEncodePicture& picture, uint32_t factor) {
    const uint32_t height = picture.size.rawHeight;
    return 1.0f / std::max((picture.IsField() ? (height + 1) / 2 : height) / factor, 1u);
}
float GetColumnStep(const SEncodePicture& picture, uint32_t factor) {
    return 1.0f / std::max(picture.size.rawWidth / factor, 1u);
}

} // namespace

SPictureView CScaler::GetInputSize(const SEncodeGeometry& size, uint32_t factor) {
    const auto reduce = [](uint32_t pixels) {
        return std::max(CountMacroblocks(pixels / kFirstFactor), 1u) * kBlockSide;
    };
    if (factor == kSecondFactor)
        return {reduce(size.rawWidth), reduce(size.rawHeight)};
    return {size.rawWidth, size.rawHeight};
}

bool CScaler::CreateCopy(COwnedSurface& surface, uint32_t width, uint32_t height) const {
    constexpr uint32_t kFlags =
        D3DDDI_RESOURCEFLAGS::Video | D3DDDI_RESOURCEFLAGS::VideoProcessRenderTarget;
    return surface.Reallocate(stage_.GetDevice(), EMediaFormat::NV12, width, height, kFlags) >= 0;
}

bool CScaler::SetupScalingCurbe(const SEncodePicture& picture, uint32_t factor) const {
    ScalingConstants constants;
    if (stage_.GetCaps().IsVorn6()) {
        constants.Set(constants.kVorn6Mode, 8);
        constants.Set(constants.kVorn6Unit, 1.0f);
        constants.Set(constants.kVorn6RowStep, GetRowStep(picture, factor));
    } else {
        const SPictureView input = GetInputSize(picture.size, factor);
        constants.Set(constants.kInputWidth, input.width);
        constants.Set(constants.kInputHeight, input.height);
    }
    return stage_.heaps.Put(kConstants, constants);
}

// From generation 7 on a thread makes a quarter of a block.
void CScaler::WriteObjects(CCommandWriter& batch, const SDispatchShape& shape) const {
    const bool isVorn6 = stage_.GetCaps().IsVorn6();
    const uint32_t blockHeight = shape.isField ? kBlockSide / 2 : kBlockSide;
    const RunMediaObject object(0, kObjectSize);
    ScalingData data;
    if (isVorn6) {
        data.Set(data.kVorn6PixelMask, ~0u);
        data.Set(data.kVorn6ColumnStep, shape.columnStep);
    }
    for (uint32_t block = 0; block < shape.grid.GetCount(); ++block) {
        for (uint32_t quarter = 0; quarter < (isVorn6 ? 1 : kQuartersOfBlock); ++quarter) {
            data.Set(
                data.kX, block % shape.grid.columns * kBlockSide + quarter / 2 * kBlockSide / 2);
            data.Set(
                data.kY, block / shape.grid.columns * blockHeight + quarter % 2 * blockHeight / 2);
            batch.Write(object, data);
        }
    }
}

HRESULT CScaler::Submit(const SEncodePicture& picture, uint32_t factor, uint32_t kernel,
    const CSurfaceRecords& surfaces) {
    const SDispatchShape shape{
        GetFrameGrid(picture).Reduce(factor), picture.IsField(), GetColumnStep(picture, factor)};
    const uint32_t largestCount = stage_.GetLargestFrame().Reduce(factor).GetCount() *
                                  (stage_.GetCaps().IsVorn6() ? 1 : kQuartersOfBlock);
    auto& batch = batches_[factor == kSecondFactor];
    if (!batch.Reserve(stage_.GetDevice(), largestCount * kObjectSize + kSpareBytes) ||
        !batch.Build(shape, [&](CCommandWriter& writer) { WriteObjects(writer, shape); }) ||
        !SetupScalingCurbe(picture, factor))
        return E_OUTOFMEMORY;
    auto frontEnd =
        stage_.MakeFrontEnd({.entryCount = 4, .entrySize = kConstantRegisters, .constantSpace = 8});
    frontEnd.Set(
        frontEnd.kScoreboardDoesNotStall, stage_.GetSetup().settings.usesNonStallingScoreboard);
    return stage_.SubmitKernelBatch(EEncodeStage::Scaling, picture.type,
        {.kernel = kernel,
            .constants = kConstants,
            .frontEnd = frontEnd,
            .surfaces = surfaces,
            .threads = SGpuPlace{batch.GetResource()}});
}

} // namespace Media
