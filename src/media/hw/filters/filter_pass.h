// One submission of a filter stage: its surfaces, one or two kernels of the file, and a media
// object for each block. After a failure the later steps do nothing, and Submit answers E_FAIL.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/hw/common/batch_cache.h"
#include "media/hw/interface/hw_interface.h"
#include "media/hw/kernels/component_table.h"

namespace Media {

// How kernels reach whole surfaces: through the sampler, or by blocks of words.
namespace Access {
inline constexpr SSurfaceRequest kSampled = {.extent = ESurfaceExtent::Whole};
inline constexpr SSurfaceRequest kMediaForm = {
    .isMediaForm = true, .extent = ESurfaceExtent::Whole};
inline constexpr SSurfaceRequest kRead = {.isInWords = true, .extent = ESurfaceExtent::Whole};
inline constexpr SSurfaceRequest kWritten = {
    .isWritten = true, .isInWords = true, .extent = ESurfaceExtent::Whole};
} // namespace Access

// The blocks of a pass, row by row, and all else that its objects depend on. An object's data
// begins with the position of its block.
struct SBlockWalk {
    // All blocks that hold a part of the picture.
    static SBlockWalk Over(SSurfaceSize size, const SFilterKernel& kernel);

    bool operator==(const SBlockWalk&) const = default;

    uint32_t margin = 0; // in pixels, before the first row and column
    uint32_t across = 0;
    uint32_t down = 0;
    uint32_t blockWidth = 16;
    uint32_t blockHeight = 16;
    uint32_t inlineBytes = 4;
    uint32_t descriptor = 0;

    enum class EData {
        PositionOnly,
        FullMask,           // then a word of ones
        Coordinates,        // then the position as fractions of the size below
        DoubledCoordinates, // the same for the centre of four pixels of a picture twice as large
    };
    EData data = EData::PositionOnly;
    uint32_t width = 1;
    uint32_t height = 1;

    // On generation 7: which half of the chip takes a block.
    enum class ESlices { Any, First, Alternating };
    ESlices slices = ESlices::Any;
};

using FilterBatches = CBatchCache<SBlockWalk, 10>;

// The path and the costs of the motion searches.
const SSearchSampler& GetSearchTables();

class CFilterPass {
public:
    CFilterPass(MediaHwInterface& hw, CComponentTable& kernels);

    void Bind(uint32_t entry, const SMediaSurface& surface, const SSurfaceRequest& request);
    // Adds a kernel to the pass, and answers the number of its interface descriptor.
    uint32_t AddKernel(const SFilterKernel& kernel, std::span<const std::byte> constants,
        std::span<const SamplerParameters> samplers = {});
    void Require(bool condition) { isSound_ &= condition; }
    bool IsSound() const { return isSound_; }

    // The batch with the media objects of this walk; null after a failure.
    CBatchBuffer* GetBatch(FilterBatches& batches, const SBlockWalk& walk);
    HRESULT Submit(CBatchBuffer* batch);
    HRESULT Run(FilterBatches& batches, const SBlockWalk& walk) {
        return Submit(GetBatch(batches, walk));
    }

private:
    MediaHwInterface& hw_;
    CComponentTable& kernels_;
    int32_t table_;
    uint32_t inlineBytes_ = 0;
    bool isSound_;
};

// Makes a stage's surfaces, one after the other. After a failure it makes no more.
class CSurfaceMaker {
public:
    explicit CSurfaceMaker(CMediaDevice& device) : device_(device) {}

    // Makes the surface unless it is there in this format and size. True when it was made anew.
    bool Make(COwnedSurface& surface, EMediaFormat format, uint32_t width, uint32_t height,
        uint32_t flags = 0);
    // Makes a surface for pictures like this one.
    bool MakeLike(COwnedSurface& surface, const MediaOsSurface& picture) {
        return Make(surface, picture.format, picture.width, picture.height, kVideoTargetFlags);
    }
    void Clear(COwnedSurface& surface) {
        Settle(surface, MediaOs_FillResource(surface, surface.GetSize(), 0) >= 0);
    }
    // A surface that couldn't be filled is destroyed, so that it is new again next time.
    void Settle(COwnedSurface& surface, bool isFilled);
    bool IsSound() const { return isSound_; }

private:
    CMediaDevice& device_;
    bool isSound_ = true;
};

constexpr bool IsNv12OrPacked(EMediaFormat format) {
    return format == EMediaFormat::NV12 || IsPackedYuv(format);
}
inline bool IsAlike(const MediaOsSurface& a, const MediaOsSurface& b) {
    return a.format == b.format && a.width == b.width && a.height == b.height;
}

} // namespace Media
