// Denoises, deinterlaces and enhances the primary video before it is composed.
//
// This class keeps what runs on from frame to frame: the surfaces, which field comes next, the
// statistics and the film's cadence. A subclass does the work, with kernels or on the engine.
#pragma once

#include <array>
#include <optional>

#include "media/hw/common/tone_curve.h"
#include "media/hw/filters/film_mode_detector.h"
#include "media/hw/filters/filter_pass.h"
#include "media/hw/init_params.h"
#include "media/hw/render_results.h"

namespace Media {

constexpr bool IsSameTime(std::optional<int32_t> a, int32_t b, uint32_t tolerance) {
    return a && std::max<int64_t>(*a, b) - std::min<int64_t>(*a, b) <= tolerance;
}

struct SDndiFrame {
    bool UsesFields() const { return deinterlaces || isSingleField; }

    const VpLayer& source;
    std::optional<SMediaSurface> previous{};
    bool isSecondField = false;
    bool deinterlaces = false;
    bool isSingleField = false;
    bool denoises = false;
    bool enhances = false;
    bool detectsFilm = false;
    bool adaptsContrast = false;
    bool isTopFieldFirst = false;
    bool outputsOneField = false;
    bool wantsStatistics = false;
};

class MediaHwDndiRenderer : public CMediaObject {
public:
    virtual ~MediaHwDndiRenderer() = default;

    // Changes the layer into the result, which holds until the next call. After a failure it is as
    // it was.
    HRESULT Render(VpLayer& layer, SRenderResults& results);

    SFilmModeResult GetFilmModeResult() const { return filmResult_; }
    HRESULT GetFrameStatistics(uint32_t frame, SFrameStatistics& statistics);
    uint32_t GetLastStatisticsId() const { return frameCount_ - 1; }

protected:
    static constexpr uint32_t kRingSize = 32;

    MediaHwDndiRenderer(
        MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params)
        : hw_(hw), kernels_(kernels), params_(params), outputCount_(IsEngine() ? 2 : 3) {}

    // The surfaces of the run that is being prepared.
    const COwnedSurface& GetFieldOutput(uint32_t field) const {
        return outputs_[(firstOutput_ + field) % outputCount_];
    }
    const COwnedSurface& GetEnhancedOutput() const { return outputs_[turn_]; }
    const COwnedSurface& GetDenoisedOutput() const { return denoised_[turn_]; }
    const COwnedSurface& GetHistory(bool isWritten) const { return histories_[turn_ ^ isWritten]; }
    // Without the strength of the denoiser.
    SDndiParameters GetParameters(const SDndiFrame& frame) const;
    EnhancementState GetEnhancementState(const SDndiFrame& frame) const;
    uint32_t GetRingPosition() const { return ringPosition_; }
    // A measurement that has run over fails one frame. The next ones keep the last strength, as
    // only another run can bring a better one.
    bool FailsOnNoise(bool hasRunOver) {
        return !std::exchange(hasNoiseRunOver_, hasRunOver) && hasRunOver;
    }

    MediaHwInterface& hw_;
    CComponentTable& kernels_;
    const MediaHwInitParams params_;
    SAceCurve curve_;

private:
    struct SRingSlot {
        std::optional<int32_t> time;
        FieldStatistics values{};
    };
    struct SFrameRecord {
        uint32_t frame = 0;
        uint32_t slot = 0;
        uint32_t pixels = 0;
        int32_t time = 0;
        EFrameKind frameKind = EFrameKind::Progressive;
        bool isRepeatedField = false;
    };

    // Whether its kernels or engine can read all planes of it.
    virtual bool Accepts(const MediaOsSurface& frame) const = 0;
    virtual HRESULT Run(const SDndiFrame& frame) = 0;
    // Of the last run.
    virtual HRESULT ReadStatistics(FieldStatistics& values) = 0;
    bool IsEngine() const { return hw_.GetVebox(); }

    SDndiFrame Describe(const VpLayer& source) const;
    void ChoosePrevious(SDndiFrame& frame);
    void FetchStatistics();
    void UpdateFilmMode(const SDndiFrame& frame);
    void ResetFilmMode();
    void RecordFrame(const VpLayer& source);
    bool AllocateResources(const VpLayer& source);
    HRESULT Process(const SDndiFrame& frame);
    const MediaOsSurface& ChooseOutput(const SDndiFrame& frame, SRenderResults& results) const;

    const uint32_t outputCount_;
    std::array<COwnedSurface, 3> outputs_;
    std::array<COwnedSurface, 2> denoised_;
    std::array<COwnedSurface, 2> histories_;
    uint32_t turn_ = 0; // of the pairs, the one that the next run takes
    uint32_t firstOutput_ = 0;
    bool hasDenoisedLastFrame_ = false;
    std::optional<int32_t> lastTime_;
    std::optional<int32_t> lastReferenceTime_;

    std::array<SRingSlot, kRingSize> ring_;
    uint32_t ringPosition_ = 0;
    bool hasNoiseRunOver_ = false;
    bool areStatisticsPending_ = false;
    bool areStatisticsNew_ = false; // to the detector
    std::array<SFrameRecord, 64> records_;
    uint32_t frameCount_ = 0;

    MediaHwFilmModeDetector detector_;
    EFilmWeave weave_ = EFilmWeave::None;
    SFilmModeResult filmResult_;
};

// Both answer null when memory ran out.
std::unique_ptr<MediaHwDndiRenderer> NewKernelDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params);
std::unique_ptr<MediaHwDndiRenderer> NewVeboxDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params);

} // namespace Media
