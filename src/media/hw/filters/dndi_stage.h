// Denoises, deinterlaces and enhances the primary video before it is composed.
//
// This class keeps what runs on from frame to frame: the surfaces, which field comes next, the
// statistics and the film's cadence. A subclass does the work, with kernels or on the engine.
#pragma once

#include <array>
#include <optional>

#include "media/hw/common/dndi_kernel.h"
#include "media/hw/common/dndi_sequence.h"
#include "media/hw/common/tone_curve.h"
#include "media/hw/filters/film_mode_detector.h"
#include "media/hw/filters/filter_pass.h"
#include "media/hw/init_params.h"
#include "media/hw/render_results.h"

namespace Media {

struct SDndiFrame {
    bool UsesFields() const { return deinterlaces || isSingleField; }
    SDndiWork GetWork() const { return {UsesFields(), denoises, enhances}; }

    const VpLayer& source;
    std::optional<SMediaSurface> previous{};
    bool deinterlaces = false;
    bool isSingleField = false;
    bool denoises = false;
    bool enhances = false;
    bool detectsFilm = false;
    bool adaptsContrast = false;
    bool isTopFieldFirst = false;
    bool wantsStatistics = false;
};

class MediaHwDndiRenderer : public CMediaObject {
public:
    virtual ~MediaHwDndiRenderer() = default;

    // Changes the layer into the result, which holds until the next call. After a failure the layer
    // is as it was.
    HRESULT Render(VpLayer& layer, SRenderResults& results);

    SFilmModeResult GetFilmModeResult() const { return filmResult_; }
    HRESULT GetFrameStatistics(uint32_t frame, SFrameStatistics& statistics);
    uint32_t GetLastStatisticsId() const { return frameCount_ - 1; }

protected:
    static constexpr uint32_t kRingSize = 32;

    MediaHwDndiRenderer(
        MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params)
        : hw_(hw), kernels_(kernels), params_(params), outputCount_(IsEngine() ? 2 : 3) {}

    // The surfaces that the run being prepared reads and writes.
    const COwnedSurface& GetFieldOutput(uint32_t field) const {
        return outputs_[sequence_.GetPicture(field)];
    }
    const COwnedSurface& GetEnhancedOutput() const { return outputs_[sequence_.GetSide()]; }
    const COwnedSurface& GetDenoisedOutput() const { return denoised_[sequence_.GetSide()]; }
    const COwnedSurface& GetHistory(bool isWritten) const {
        return histories_[sequence_.GetSide() ^ !isWritten];
    }
    // The parameters of the deinterlacer and the denoiser, but for the denoiser's strength.
    SDndiParameters GetParameters(const SDndiFrame& frame) const;
    EnhancementState GetEnhancementState(const SDndiFrame& frame) const;
    bool IsRepeat() const { return sequence_.IsRepeat(); }
    // Whether the frame fails because the sums of the noise measurement have overflowed. Only the
    // first frame with an overflow does; those after it keep the last strength, as only another run
    // can bring a better one.
    bool FailsOnNoise(bool hasRunOver) {
        return !std::exchange(hasNoiseRunOver_, hasRunOver) && hasRunOver;
    }

    MediaHwInterface& hw_;
    CComponentTable& kernels_;
    const MediaHwInitParams params_;
    SAceCurve curve_;

private:
    // The options on which the result depends. The user may change them while the same frame is
    // shown again, which must then be rendered anew.
    struct SOptions {
        bool operator==(const SOptions&) const = default;

        SDndiWork work;
        bool isTopFieldFirst = false;
        SSurfaceSize size;
        std::optional<SDenoiseOptions> denoise;
        std::optional<SEnhancementOptions> enhancement;
        uint32_t gamutMode = 0;
    };
    struct SRingSlot {
        std::optional<int64_t> time;
        FieldStatistics values{};
    };
    struct SFrameRecord {
        uint32_t frame = 0;
        uint32_t slot = 0;
        uint32_t pixels = 0;
        int64_t time = 0;
        EFrameKind frameKind = EFrameKind::Progressive;
    };

    // Whether the subclass's kernels or engine can read all planes of the frame.
    virtual bool Accepts(const MediaOsSurface& frame) const = 0;
    virtual HRESULT Run(const SDndiFrame& frame) = 0;
    // Reads the differences between fields that the last run has measured.
    virtual HRESULT ReadStatistics(FieldStatistics& values) = 0;
    bool IsEngine() const { return hw_.GetVebox(); }

    SDndiFrame Describe(const VpLayer& source) const;
    void FetchStatistics();
    EFilmWeave UpdateFilmMode(const SDndiFrame& frame, ESuccession succession);
    void RecordFrame(const VpLayer& source, bool isSame);
    bool AllocateResources(const VpLayer& source);
    HRESULT Process(SDndiFrame frame, ESuccession succession, EFilmWeave weave);
    const MediaOsSurface& ChooseOutput(const SDndiFrame& frame, SRenderResults& results) const;

    const uint32_t outputCount_;
    std::array<COwnedSurface, 3> outputs_;
    std::array<COwnedSurface, 2> denoised_;
    std::array<COwnedSurface, 2> histories_;
    CDndiSequence sequence_{outputCount_};
    SOptions options_; // the options of the last run

    std::array<SRingSlot, kRingSize> ring_;
    uint32_t ringPosition_ = 0;
    bool hasNoiseRunOver_ = false;
    bool areStatisticsPending_ = false;
    bool areStatisticsNew_ = false; // the film detector has not seen them yet
    std::array<SFrameRecord, 64> records_;
    uint32_t frameCount_ = 0;

    MediaHwFilmModeDetector detector_;
    SFilmModeResult filmResult_;
};

// NewKernelDndiStage and NewVeboxDndiStage answer null when memory ran out.
std::unique_ptr<MediaHwDndiRenderer> NewKernelDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params);
std::unique_ptr<MediaHwDndiRenderer> NewVeboxDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params);

} // namespace Media
