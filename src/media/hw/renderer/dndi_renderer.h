// Denoises, deinterlaces and enhances the primary video before a renderer without a hardware
// context composes it. It owns its outputs and the history from frame to frame.
#pragma once

#include <array>

#include "media/hw/common/measurement_registers.h"
#include <cstdint>
#include <memory>
#include <span>

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/enhancement_state.h"
#include "media/hw/common/media_kernel.h"
#include "media/hw/renderer/renderer_surface.h"

namespace Media {

struct SFilmModeFrame {
    const FrameMeasurements& statistics;
    bool isBottomFieldFirst;
    uint32_t width;
    uint32_t height;
};

// What video processing makes of the statistics that the renderer reads back.
class IDndiAnalysis {
public:
    // Called where the sequence of frames breaks.
    virtual void ResetFilmMode() = 0;
    // Called once for each frame that follows the last. Answers how the next run weaves it.
    virtual EFilmWeave UpdateFilmMode(const SFilmModeFrame& frame) = 0;
    virtual SToneCurve ComputeToneCurve(
        const LumaHistogram& histogram, uint32_t width, uint32_t height) = 0;

protected:
    ~IDndiAnalysis() = default;
};

struct SDndiSettings {
    bool operator==(const SDndiSettings&) const = default;

    bool isAutomatic = false;
    float strength = 0;
    std::array<uint8_t, 6> saturations{}; // as EnhancementState takes them
    uint32_t skinToneLevel = 0;           // the level of skin-tone enhancement; 0 is the usual one
};

struct VpSampleSet {
    SFrameNames GetNames() const {
        return {current->name, reference ? std::optional(reference->name) : std::nullopt};
    }
    uint32_t GetTimeTolerance() const { return isStreamArray ? kNumberTolerance : kTimeTolerance; }

    // The flags of `current` say what is to be done.
    const VpSurface* current = nullptr;
    const VpSurface* reference = nullptr;
    SDndiSettings settings{};
    // Set for a blt with an array of streams: times are numbers, and media objects go into a batch.
    bool isStreamArray = false;
    bool keepsMediaObjects = false; // the media objects of the last frame's batch are used again
};

class IDndiRenderer : public CMediaObject {
public:
    virtual ~IDndiRenderer() = default;

    // `output` is the current sample with the result in its place; it holds until the next call.
    // Generation 5 may leave the fields apart (kSeparateFields): then the other is `*otherField`.
    virtual HRESULT Render(
        const VpSampleSet& samples, VpSurface& output, VpSurface* otherField = nullptr) = 0;
    virtual void ResetHistory() = 0;
    virtual void SetLargeFrame(bool isLarge) = 0;
};

// The code of a kernel by its number in the generation's kernel file.
class IKernelSource {
public:
    virtual std::span<const uint8_t> GetKernelCode(uint32_t number) const = 0;
    virtual uint32_t GetLargestKernelSize() const = 0;

protected:
    ~IKernelSource() = default;
};

// The kernels' code and the analysis outlive the renderer. E_OUTOFMEMORY on every failure.
HRESULT MediaHw_CreateDndiRenderer(CMediaDevice& device, const IKernelSource& kernels,
    IDndiAnalysis& analysis, std::unique_ptr<IDndiRenderer>& renderer);

} // namespace Media
