// Generation 5 has no deinterlacer in its sampler: a kernel does all, into surfaces of a fixed
// size, and leaves the fields of video that is no film for the composition to join.
#include <algorithm>

#include "media/hw/renderer/dndi_pass.h"
#include "media/hw/renderer/field_cadence.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

// The source hands out kernel code by these numbers. There is one kernel for each of the two input
// formats that Accepts lets through.
constexpr uint32_t kNv12Kernel = 107;
constexpr uint32_t kImc3Kernel = 264;
constexpr SKernelParameters kParameters = {4, 20, 0, 50, 0, 4, 16, 16, 1, 1};
constexpr uint32_t kObjectBytes = 80;
// The work surfaces are created once at this size. Accepts therefore refuses a larger frame, which
// would not fit in them.
constexpr uint32_t kLargestWidth = 1920;
constexpr uint32_t kLargestHeight = 1200;
constexpr uint32_t kOutputFlags = 0x00802000;

// Entries for whole frames lie three apart, which leaves room for three planes each. The
// single-plane surfaces at the end take one entry each.
enum EEntry : uint32_t {
    kCurrentEntry = 1,
    kReferenceEntry = 4,
    kDenoisedEntry = 7,
    kFirstOutputEntry = 10,
    kSecondOutputEntry = 13,
    kMotionHistoryEntry = 16,
    kMotionHistoryOutputEntry = 17,
    kStatisticsEntry = 18,
    kNoiseHistoryEntry = 19,
};

using Constants = std::array<uint8_t, 128>;

// The constants: the kernel's tuning, and the bytes that follow the frame.
Constants MakeConstants(const VpSurface& frame, uint32_t weaveCode) {
    const bool isTopFirst = !frame.Has(VpSurface::kBottomFieldFirst);
    // Bit 1 stands for denoising and bit 2 for video that is not woven. A denoised frame with no
    // weave code and no previous-field flag gives 10 | 4 = 14, stored as 14 << 4 = 224 in byte 80.
    const uint32_t mode = (frame.Has(VpSurface::kDenoise) ? 10 : 8) |
                          frame.Has(VpSurface::kPreviousField) | (weaveCode ? 0 : 4);
    const std::pair<uint32_t, uint32_t> bytes[] = {{10, 8}, {11, 184}, {20, 2}, {21, 0x6E}, {23, 4},
        {24, 200}, {25, 0x2D}, {26, 248}, {27, frame.Has(VpSurface::kBottomField) ? 0xFF : 0},
        {68, isTopFirst ? 0x21 : 0x25}, {69, isTopFirst ? 0x71 : 0x75}, {70, 28}, {71, 192},
        {72, isTopFirst ? 6 : 18}, {73, isTopFirst ? 18 : 6}, {80, mode << 4}, {81, 30},
        {83, isTopFirst}, {92, 8}, {93, 14}, {95, 28}, {104, 192}, {105, 64}};
    constexpr uint32_t kWeaveCodeOffset = 88;

    // Bytes that the table does not list must reach the kernel as zero, so the whole array is
    // cleared first.
    Constants constants{};
    for (const auto& [offset, value] : bytes)
        constants[offset] = value;
    // The start of the last block of 16 in each direction, rows first. A frame of 1920x1080 gives
    // 1079 & ~15 = 1072 and 1919 & ~15 = 1904.
    const uint16_t lastBlock[] = {
        uint16_t((frame.height - 1) & ~15u), uint16_t((frame.width - 1) & ~15u)};
    std::memcpy(&constants[0], lastBlock, sizeof lastBlock);
    // The weave code fills bytes 88 to 91, which the table leaves free.
    std::memcpy(&constants[kWeaveCodeOffset], &weaveCode, sizeof weaveCode);
    return constants;
}

// An object's data: its number, then its blocks across and in all.
void FillObject(CDndiPass::InlineData& data, uint32_t number) {
    // The mask keeps a number above 65535 from spilling into the two counts in the upper bytes.
    data[1] = (number & 0xFFFF) | kParameters.blocksAcross << 16 |
              kParameters.blocksAcross * kParameters.blocksDown << 24;
}

// Render is called for each field wanted. The first call for a frame reads the statistics of the
// run before, decides between weaving and deinterlacing, and flips the histories; a repeated call
// for the same frame keeps those decisions. A frame that is refused or fails answers an error.
class CVorn5DndiRenderer final : public IDndiRenderer {
public:
    explicit CVorn5DndiRenderer(const IKernelSource& kernels)
        : nv12Kernel_{kernels.GetKernelCode(kNv12Kernel), kNv12Kernel},
          imc3Kernel_{kernels.GetKernelCode(kImc3Kernel), kImc3Kernel} {}

    bool Create(CMediaDevice& device, uint32_t largestKernel);

    HRESULT Render(const VpSampleSet& samples, VpSurface& output, VpSurface* otherField) override;
    void SetLargeFrame(bool isLarge) override { pass_.GetPipeline().isLargeFrame = isLarge; }
    void ResetHistory() override {
        // With no last frame, the next one cannot pass for a repeat. With no measured blocks, the
        // next cadence update reads none of the old statistics.
        last_.Forget();
        ring_ = weaveCode_ = measuredBlocks_ = 0;
    }

private:
    static bool Accepts(const VpSurface& frame, const VpSurface* reference);
    void UpdateCadence(const VpSurface& frame);
    HRESULT RenderFrame(const VpSampleSet& samples);
    VpSurface Describe(const VpSurface& frame, const MediaOsSurface& memory) const;

    SMediaKernel nv12Kernel_;
    SMediaKernel imc3Kernel_;
    CDndiPass pass_;
    // Used as a ring of three for film. For other video ring_ is 0, so the first two hold the
    // results for the first and the second field.
    COwnedSurface deinterlaced_[3];
    COwnedSurface denoised_[2];
    // One is read while the other is written, and they swap roles with each new frame.
    COwnedSurface motionHistory_[2];
    COwnedSurface noiseHistory_;
    COwnedSurface statistics_; // a row for each block

    CFieldCadence cadence_;
    CLastFrame last_;
    // The rows of statistics_ that belong to the last run; rows beyond them may be left over from
    // a larger frame.
    uint32_t measuredBlocks_ = 0;
    uint32_t weaveCode_ = 0;
    uint32_t ring_ = 0;
    uint32_t side_ = 0;
};

bool CVorn5DndiRenderer::Create(CMediaDevice& device, uint32_t largestKernel) {
    const auto createFrame = [&](COwnedSurface& surface) {
        return surface.Create(device, NV12, kLargestWidth, kLargestHeight, kOutputFlags) >= 0;
    };
    // The fill gives the kernel defined values to read on the first frame, before any run has
    // written a history.
    const auto createBytes = [&](COwnedSurface& surface, uint8_t fill,
                                 uint32_t width = kLargestWidth / 4,
                                 uint32_t height = kLargestHeight) {
        return surface.Create(device, L8, width, height) >= 0 &&
               MediaOs_FillResource(surface, surface.GetSize(), fill) >= 0;
    };
    return pass_.Create(device, largestKernel) >= 0 &&
           std::ranges::all_of(deinterlaced_, createFrame) &&
           std::ranges::all_of(denoised_, createFrame) && createBytes(statistics_, 0, 32, 8192) &&
           createBytes(motionHistory_[0], 0x80) && createBytes(motionHistory_[1], 0x80) &&
           createBytes(noiseHistory_, 0xAE);
}

bool CVorn5DndiRenderer::Accepts(const VpSurface& frame, const VpSurface* reference) {
    // Frame and reference must agree in both flags. The XOR below leaves a bit set for each one
    // that differs.
    constexpr uint32_t kShared = VpSurface::kInterleavedFields | VpSurface::kBottomFieldFirst;
    return frame.Has(VpSurface::kInterleavedFields) && frame.Has(VpSurface::kAdvancedDeinterlace) &&
           (frame.format == NV12 || frame.format == IMC3) && frame.width <= kLargestWidth &&
           frame.height <= kLargestHeight && reference && reference->format == frame.format &&
           reference->width == frame.width && reference->height == frame.height &&
           !((reference->flags ^ frame.flags) & kShared);
}

HRESULT CVorn5DndiRenderer::Render(
    const VpSampleSet& samples, VpSurface& output, VpSurface* otherField) {
    if (!samples.current)
        return E_FAIL;
    // A copy, so the frame stays intact below even if one of the outputs refers to the same
    // surface.
    const VpSurface frame = *samples.current;
    if (!Accepts(frame, samples.reference)) {
        // The cadence starts over with this frame's size and field order. A frame without a
        // reference comes this way too.
        cadence_.Init(frame.width, frame.height, frame.Has(VpSurface::kBottomFieldFirst));
        return E_FAIL;
    }
    const SFrameNames names = samples.GetNames();
    // The same frame comes again when its other field is wanted. The cadence and the histories
    // must advance once a frame, not once a call.
    const bool isRepeat = last_.Relate(names, samples.GetTimeTolerance()) == ESuccession::Same;
    if (!isRepeat) {
        // This must come before RenderFrame, which puts the weave code into the constants and
        // overwrites the statistics read here.
        UpdateCadence(frame);
        side_ ^= 1;
    }
    // Film is woven once a frame; other video is deinterlaced for each field.
    if (!(isRepeat && weaveCode_) && RenderFrame(samples) < 0) {
        ResetHistory();
        return E_FAIL;
    }
    // Taken only after success, so a failed frame is never treated as already rendered.
    last_.Take(names);

    const bool wantsPrevious = frame.Has(VpSurface::kPreviousField);
    if (weaveCode_) {
        // At ring_ 4 this frame's run writes surfaces 1 and 2. A new frame shows (4 + 2) % 3 = 0,
        // the second output of the run before at ring_ 2; a repeat shows 1, and a request for the
        // previous field shows 2.
        output = Describe(frame, deinterlaced_[(ring_ + (wantsPrevious ? 1
                                                            : isRepeat ? 0
                                                                       : 2)) %
                                               3]);
        output.flags &= ~VpSurface::kFieldLayout;
        return S_OK;
    }
    const bool isBottomFirst = frame.Has(VpSurface::kBottomFieldFirst);
    // The first field is the bottom one exactly when the frame is bottom field first.
    const bool isFirstField = frame.Has(VpSurface::kBottomField) == isBottomFirst;
    if (otherField)
        *otherField = isFirstField ? *samples.reference : frame;
    output = Describe(frame, deinterlaced_[!isFirstField]);
    output.flags &= ~(VpSurface::kSingleField | VpSurface::kBottomField);
    output.flags |= VpSurface::kSeparateFields;
    // Without the previous-field flag the output is marked with the opposite parity: a request for
    // the top field yields a bottom field. With it, the mark follows the field that comes first.
    if (wantsPrevious ? isBottomFirst : !frame.Has(VpSurface::kBottomField))
        output.flags |= VpSurface::kBottomField;
    return S_OK;
}

void CVorn5DndiRenderer::UpdateCadence(const VpSurface& frame) {
    weaveCode_ = 0;
    if (frame.Has(VpSurface::kFilmMode)) {
        const CResourceLock lock(statistics_, D3d::kLockReadOnly);
        // Only the rows of the last run count. After ResetHistory that is an empty span.
        const size_t size =
            std::min<size_t>(lock.GetBytes().size(), measuredBlocks_ * statistics_.pitch);
        weaveCode_ = cadence_.Update(lock.GetBytes().first(size), statistics_.pitch, frame.width,
            frame.height, frame.Has(VpSurface::kBottomFieldFirst), false);
    }
    // Each run writes two surfaces, so a step of 2 spares the second output of the run before: 0
    // writes 0 and 1, 2 writes 2 and 0, 4 writes 1 and 2.
    ring_ = weaveCode_ ? ring_ + 2 : 0;
}

HRESULT CVorn5DndiRenderer::RenderFrame(const VpSampleSet& samples) {
    const VpSurface& frame = *samples.current;
    const CDndiPass::SObjects objects = {frame.width, frame.height, kObjectBytes, FillObject};
    // The chain stops at the first step that fails, and then nothing is run.
    const bool isReady =
        pass_.Begin(frame.format == NV12 ? nv12Kernel_ : imc3Kernel_, kParameters) &&
        pass_.BindPlanes(frame, kCurrentEntry, false) &&
        pass_.BindPlanes(*samples.reference, kReferenceEntry, false) &&
        pass_.BindPlanes(denoised_[side_], kDenoisedEntry, true) &&
        pass_.BindPlanes(deinterlaced_[ring_ % 3], kFirstOutputEntry, true) &&
        pass_.BindPlanes(deinterlaced_[(ring_ + 1) % 3], kSecondOutputEntry, true) &&
        pass_.BindPlanes(motionHistory_[side_ ^ 1], kMotionHistoryEntry, false) &&
        pass_.BindPlanes(motionHistory_[side_], kMotionHistoryOutputEntry, true) &&
        pass_.BindPlanes(statistics_, kStatisticsEntry, true) &&
        pass_.BindPlanes(noiseHistory_, kNoiseHistoryEntry, true) &&
        pass_.GetPipeline().heap.WriteConstants(0, BytesOfRecord(MakeConstants(frame, weaveCode_)));
    // Objects beyond the height of the statistics have no row there, so the count is capped before
    // UpdateCadence relies on it.
    measuredBlocks_ = std::min(pass_.CountObjects(objects), statistics_.height);
    return isReady ? pass_.Run(objects, samples) : E_FAIL;
}

VpSurface CVorn5DndiRenderer::Describe(const VpSurface& frame, const MediaOsSurface& memory) const {
    // Size, flags and the rest come from the input frame; the memory is that of the work surface,
    // which may be larger than the picture.
    VpSurface surface = frame;
    surface.SetMemory(memory);
    return surface;
}

} // namespace

std::unique_ptr<IDndiRenderer> NewVorn5DndiRenderer(
    CMediaDevice& device, const IKernelSource& kernels) {
    std::unique_ptr<CVorn5DndiRenderer> renderer(new CVorn5DndiRenderer(kernels));
    // A renderer that lacks one of its surfaces is never handed out; the caller gets null instead.
    if (renderer && !renderer->Create(device, kernels.GetLargestKernelSize()))
        renderer.reset();
    return renderer;
}

} // namespace Media
