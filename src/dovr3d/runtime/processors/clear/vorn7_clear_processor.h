// The clear processor from generation 7 on. It adds fast colour clears, which only mark blocks of
// pixels in a target's auxiliary surface, and what views for unordered access need.
#pragma once

#include "dovr3d/runtime/processors/clear/clear_colors.h"
#include "dovr3d/runtime/processors/clear/vorn6_clear_processor.h"

namespace Dovr3D {

class CVorn7ClearProcessor final : public CVorn6ClearProcessor {
public:
    static constexpr uint32_t kMaxOutputVertices = 32;

    explicit CVorn7ClearProcessor(CContext& context)
        : CVorn6ClearProcessor(context, kMaxOutputVertices) {}

    uint32_t ClearRenderTarget(CSurfaceState& view, const SClearRectangle& rectangle,
        const SFloat4& color, SChannelMask channels) override;
    uint32_t ResolveFastClear(CResource& resource) override;
    uint32_t ClearViewPackedValues(CSurfaceState& view, const SColorBits& values) override;
    uint32_t ClearViewRawValues(CSurfaceState& view, const SColorBits& values) override;
    uint32_t WriteCopyBufferValue(
        CResource& destination, uint32_t offset, CSurfaceState& source) override;
    uint32_t WriteBufferCounter(CSurfaceState& view, uint32_t value) override;
    void SetPredication(bool on) override;

private:
    bool CanFastClear(const CSurfaceState& view, const SClearRectangle& rectangle) const;
    bool MustClearSliceBySlice(const CSurfaceState& view) const;
    uint32_t FastClear(CSurfaceState& view, uint32_t colorBits);
    uint32_t DrawColorOperation(CSurface2DResource& surface, ESurfaceFormat format,
        EColorOperation operation, SExtent blocks);
    uint32_t DrawRawValues(CSurfaceState& view, ESurfaceFormat format, const SColorBits& values);
};

} // namespace Dovr3D
