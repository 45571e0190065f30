#include "media/vp/fmd/film_mode_passes.h"

#include "commands/hardware_formats.h"
#include "media/vp/process/pass_engine.h"

namespace Media {

namespace {

constexpr uint32_t kCurrentEntry = 1;
constexpr uint32_t kPreviousEntry = 4;
constexpr uint32_t kWovenEntry = 7;
constexpr uint32_t kStatisticsEntry = 18;

constexpr SPlace<SPackedOrder> kSourceOrder{4};
constexpr SPlace<SPackedOrder> kTargetOrder{8};
// The binding table's entries from which the kernel takes the two fields.
constexpr SPlace<std::array<uint8_t, 2>> kFieldEntries{22};

constexpr SPlace<uint16_t> kBlockX{0};
constexpr SPlace<uint16_t> kBlockY{2};
constexpr SPlace<uint16_t> kStatisticsRow{4};
constexpr SPlace<uint16_t> kColumnMask{24};
constexpr SPlace<uint8_t> kRowMask{26};
constexpr SPlace<uint8_t> kBlockCounts[] = {{23}, {27}};

// A media object for each strip of the frame. The strips keep half a block away from its edges.
class CStrips final : public IMediaObjects {
public:
    CStrips(const VpKernelEntry& kernel, const MediaOsSurface& frame)
        : kernel_(kernel), frame_(frame) {}

    uint32_t GetCount() const {
        const int32_t rows = int32_t(frame_.height) - kernel_.blockHeight - kernel_.blockHeight / 2;
        return rows > 0 ? (rows + kernel_.blockHeight - 1) / kernel_.blockHeight : 0;
    }
    int32_t GetBlocksAcross() const { return int32_t(frame_.width) / kernel_.blockWidth - 1; }

    void Emit(IObjectSink& sink) const override {
        VpInlineData data;
        data.Set(kBlockX, kernel_.blockWidth / 2);
        for (const SPlace<uint8_t> count : kBlockCounts)
            data.Set(count, GetBlocksAcross());
        for (uint32_t strip = 0; strip < GetCount(); ++strip) {
            data.Set(kBlockY, kernel_.blockHeight / 2 + strip * kernel_.blockHeight);
            data.Set(kStatisticsRow, 2 * strip);
            sink.Add(data);
        }
    }

private:
    const VpKernelEntry& kernel_;
    const MediaOsSurface& frame_;
};

class CBlocks final : public IMediaObjects {
public:
    CBlocks(const VpKernelEntry& kernel, const MediaOsSurface& frame)
        : kernel_(kernel), size_{frame.width, frame.height} {}

    std::span<const std::byte> GetKey() const override { return BytesOfRecord(size_); }

    void Emit(IObjectSink& sink) const override {
        VpInlineData data;
        data.Set(kColumnMask, (uint64_t{1} << kernel_.blockWidth) - 1);
        data.Set(kRowMask, (uint64_t{1} << kernel_.blockHeight) - 1);
        for (const SPlace<uint8_t> count : kBlockCounts)
            data.Set(count, 1);
        for (uint32_t y = 0; y < size_.height; y += kernel_.blockHeight) {
            for (uint32_t x = 0; x < size_.width; x += kernel_.blockWidth) {
                data.Set(kBlockX, x);
                data.Set(kBlockY, y);
                sink.Add(data);
            }
        }
    }

private:
    const VpKernelEntry& kernel_;
    const SExtent size_;
};

// The kernel's row in the kernel list; 0 where the hardware has no such kernel.
int32_t GetRow(const CPassEngine& engine, EKernelGroup group, int32_t variant) {
    const int32_t first = engine.GetKernels().GetFirstRow(group);
    return first && variant >= 0 ? first + variant : 0;
}

int32_t GetFieldCopyVariant(EMediaFormat format) {
    if (IsPackedYuv(format))
        return 0;
    if (HasThreePlanes(format))
        return 1;
    // The kernels for NV12, NV11 and P208 follow each other as the formats do.
    return HasTwoPlanes(format) ? 2 + int32_t(format) - int32_t(EMediaFormat::NV12) : -1;
}

SPlaneView GetPackedView(EMediaFormat format) {
    return {VpGetPackedSurfaceFormat(format).value_or(0), 2};
}

void BindPlanes(VpBindingBlock& surfaces, uint32_t entry, const VpPassSurface& frame) {
    const SPlaneValues formats = VpGetPlaneSurfaceFormats(frame.format).value_or(SPlaneValues{});
    const SPlaneValues pixels = VpGetPixelsPerElement(frame.format);
    surfaces.BindSource(entry, frame, {formats.luma, pixels.luma});
    surfaces.BindSourceChroma(entry + 1, frame, {formats.chroma, pixels.chroma});
}

} // namespace

std::optional<uint32_t> VpFmd_RunStatisticsPass(
    CPassEngine& engine, SFramePair frames, const MediaOsSurface& statistics) {
    const EMediaFormat format = frames.current.format;
    const bool isPacked = IsPackedYuv(format);
    const int32_t row = GetRow(engine, EKernelGroup::FilmMode,
        isPacked           ? 0
        : IsPlanar(format) ? 1
                           : -1);
    const VpKernelEntry* kernel = engine.GetKernels().Find(row);
    if (!kernel || frames.previous.format != format)
        return std::nullopt;
    const CStrips strips(*kernel, frames.current);
    if (strips.GetCount() == 0 || 2 * strips.GetCount() > statistics.height ||
        strips.GetBlocksAcross() < 1 || strips.GetBlocksAcross() > UINT8_MAX)
        return std::nullopt;

    VpPassState state(engine.GetCaps().generation);
    if (isPacked)
        state.constants[0].Set(kSourceOrder, *MediaHw_GetPlaneOrder(format));
    constexpr SPlaneView kBytes = {V6HDL::HardwareFormat::kI8Unorm, 4};
    VpBindingBlock surfaces(engine.GetDevice());
    surfaces.BindSource(kCurrentEntry, frames.current, isPacked ? GetPackedView(format) : kBytes);
    surfaces.BindSource(kPreviousEntry, frames.previous, isPacked ? GetPackedView(format) : kBytes);
    surfaces.BindTarget(kStatisticsEntry, statistics, kBytes);
    if (engine.Run({row, kFilmStatisticsSlot, kFilmStatisticsSlot, state, surfaces, strips}) < 0)
        return std::nullopt;
    return strips.GetCount();
}

std::optional<SFmdStatistics> VpFmd_AccumulateKernelStatistics(
    const MediaOsSurface& statistics, uint32_t strips) {
    const CResourceLock lock(statistics, D3d::kLockReadOnly);
    if (!lock || uint64_t{2} * strips * statistics.pitch > lock.GetBytes().size())
        return std::nullopt;
    std::array<int64_t, 7> differences{};
    std::array<int64_t, 6> counts{};
    const auto addRow = [&](std::span<int64_t> sums, uint32_t row) {
        std::array<uint32_t, kFmdStatisticsWidth / 4> words;
        std::memcpy(&words, &lock.GetBytes()[row * statistics.pitch], sizeof words);
        for (uint32_t index = 0; index < sums.size(); ++index)
            sums[index] += words[index];
    };
    for (uint32_t strip = 0; strip < strips; ++strip) {
        addRow(differences, 2 * strip);
        addRow(counts, 2 * strip + 1);
    }
    return SFmdStatistics{.combing = differences[0],
        .topWithOther = differences[2],
        .bottomWithOther = differences[3],
        .own = differences[6],
        .top = differences[4],
        .bottom = differences[5],
        .ownCombs = {counts[0], counts[1]},
        .topCombs = {counts[2], counts[3]},
        .bottomCombs = {counts[4], counts[5]}};
}

bool VpFmd_RunFieldCopyPass(
    CPassEngine& engine, SFramePair frames, uint32_t weaves, const MediaOsSurface& target) {
    const EMediaFormat format = frames.current.format;
    const int32_t row = GetRow(engine, EKernelGroup::FieldCopy, GetFieldCopyVariant(format));
    const VpKernelEntry* kernel = engine.GetKernels().Find(row);
    if (!kernel || frames.previous.format != format)
        return false;

    // Each way to weave has its block of constants, so the slot's state never has to be rewritten.
    constexpr std::array<uint8_t, 2> kEntries[] = {{kCurrentEntry, kCurrentEntry},
        {kCurrentEntry, kPreviousEntry}, {kPreviousEntry, kCurrentEntry}};
    VpPassState state(engine.GetCaps().generation);
    for (uint32_t block = 0; block < std::size(kEntries); ++block) {
        state.constants[block].Set(
            kSourceOrder, MediaHw_GetPlaneOrder(format).value_or(SPackedOrder{}));
        state.constants[block].Set(kTargetOrder, *MediaHw_GetPlaneOrder(target.format));
        state.constants[block].Set(kFieldEntries, kEntries[block]);
    }
    const uint32_t block = weaves & CCadenceAnalysis::kWithPrevious ? 1
                           : weaves & CCadenceAnalysis::kWithNext   ? 2
                                                                    : 0;

    VpBindingBlock surfaces(engine.GetDevice());
    BindPlanes(surfaces, kCurrentEntry, frames.current);
    BindPlanes(surfaces, kPreviousEntry, frames.previous);
    surfaces.BindTarget(kWovenEntry, target, GetPackedView(target.format));
    return engine.Run({row, kFieldCopySlot, kFieldCopySlot, state, surfaces,
               CBlocks(*kernel, frames.current), block}) >= 0;
}

} // namespace Media
