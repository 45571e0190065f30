#include "media/devices/films/film_test.h"

#include <algorithm>

namespace Media {

FilmTest::FilmTest() {
    kernels_.onFilter = [this](const SShownPicture& frame, const SShownPicture& before) {
        Measure(frame.frame, before.frame);
    };
    kernel.onMediaBatch = [this, report = std::move(kernel.onMediaBatch)](
                              const sim::SMediaBatch& batch) {
        kernels_.Run(batch);
        report(batch);
    };
}

void FilmTest::Open(const SScreening& screening) {
    CloseProcessor();
    decoders_.clear();
    kept_.clear();
    scene = {};
    MediaTest::Open();
    screening_ = &screening;
    SetSwitch("Post-Processing Deinterlace Mode", screening.onlyBobs ? 1 : 0x30003);
    Set("NoiseReductionAutoDetectEnabledAlways",
        screening.denoise == SScreening::EDenoise::Measured);
    SetFloat("NoiseReductionFactor", 56);
    ASSERT_EQ(OpenProcessor(screening.interface, screening.renderer), S_OK);
    scene.format = screening.format;
    scene.hasTimes = screening.clock != SScreening::EClock::None;
    scene.hasEnds = screening.hasEnds;
    scene.countsFields = screening.countsFields;
    scene.firstNumber = screening.firstNumber;
    scene.asksEarlyForSecondField = screening.asksEarlyForLaterField;
}

SShownPicture FilmTest::Show(const SPaint& paint) {
    Set("NoiseReductionEnabledAlways", paint.filters.denoises);
    Set("EnableTCC", paint.filters.controlsColours);
    Set("EnableFMD", paint.filters.detectsFilm);

    scene.frame = screening_->GetNumber(paint);
    scene.framesBack = paint.framesBack;
    scene.isSecondField = paint.isLaterField;
    if (screening_->IsInterlaced())
        scene.format = screening_->IsBottomFieldFirst() == paint.isOrderWrong
                           ? ESampleFormat::EvenFieldFirst
                           : ESampleFormat::OddFieldFirst;
    scene.previous = paint.framesBack ? Decode(paint, paint.GetFrameBefore()) : nullptr;
    scene.video.surface = Decode(paint, paint.frame);
    scene.video.source = {0, 0, paint.video.width, paint.video.height};
    scene.target = Keep(paint.target, false);
    scene.rect = {0, 0, paint.target.width, paint.target.height};
    scene.video.destination = {0, 0, paint.target.width - 28, paint.target.height - 4};
    scene.subStreams.clear();
    if (paint.hasSubtitle) {
        const bool isHighDefinition = screening_->interface == EInterface::HighDefinition;
        sim::SResource* subtitle =
            Keep({isHighDefinition ? FourCc("AYUV") : FourCc("AI44"), kWidth, kHeight}, true);
        scene.subStreams.push_back({subtitle, {8, 8, 40, 24}});
    }
    // The passes of a video-process device store the registers before any kernel's stand-in runs.
    Measure(paint.frame, paint.framesBack ? paint.GetFrameBefore() : SShownPicture::kUnwritten);
    EXPECT_EQ(Blt(), S_OK);
    kernel.Finish();
    return SShownPicture::ReadFrom(MemoryOf(*scene.target));
}

sim::SResource* FilmTest::Decode(const SPaint& paint, int32_t frame) {
    using enum SScreening::ESurfaces;
    const SPaint::SPictureSize& size = paint.video;
    auto& [pictures, next, firstFrame] =
        decoders_[{size.format, size.width, size.height, paint.film}];
    if (std::exchange(firstFrame, paint.firstFrame) != paint.firstFrame) {
        for (SDecoder::SPicture& picture : pictures)
            picture.frame.reset();
        if (screening_->surfaces == RingFromSeek)
            next = 0;
    }
    const bool isShared = screening_->surfaces == SharedCopies;
    const bool isCopy = isShared || screening_->surfaces == Copies;
    SDecoder::SPicture* picture = std::ranges::find(pictures, frame, &SDecoder::SPicture::frame);
    if (isCopy)
        picture = &pictures[frame == paint.frame];
    else if (picture == pictures.end())
        picture = &pictures[next++ % pictures.size()];

    if (!picture->surface)
        picture->surface = Surface(size.format, size.width, size.height);
    if (std::exchange(picture->frame, frame) != frame) {
        if (!isShared) {
            device->Lock(picture->surface);
            device->Unlock(picture->surface);
        }
        SShownPicture{.frame = frame,
            .film = paint.film,
            .isBottomFieldFirst = screening_->IsBottomFieldFirst()}
            .WriteInto(MemoryOf(*picture->surface));
    }
    return picture->surface;
}

sim::SResource* FilmTest::Keep(const SPaint::SPictureSize& size, bool isSubtitle) {
    sim::SResource*& surface = kept_[{size.format, size.width, size.height, isSubtitle}];
    if (!surface)
        surface = Surface(size.format, size.width, size.height);
    SShownPicture{.frame = SShownPicture::kNoVideo}.WriteInto(MemoryOf(*surface));
    return surface;
}

std::span<uint8_t> FilmTest::MemoryOf(const sim::SResource& surface) {
    return kernel
        .FindAllocation(
            MediaOsSurface::FromHandle(GetMediaDevice(), surface.handle, 0).GetAllocationHandle())
        ->Bytes();
}

// Telecined films have parts that were made for video.
CTelecine::SFrame FilmTest::GetContent(int32_t frame) const {
    constexpr int32_t kFramesOfPart = 30;
    const bool isFilm = screening_->isTelecined && frame / kFramesOfPart % 2 == 0;
    return CTelecine(isFilm ? std::vector{3, 2} : std::vector{1}, screening_->IsBottomFieldFirst())
        .GetFrame(frame);
}

void FilmTest::Measure(int32_t frame, int32_t before) {
    std::array<uint32_t, 13> registers = CTelecine::Measure(
        GetContent(frame), before < 0 ? CTelecine::SFrame() : GetContent(before));
    measured = {.noiseSum = frame == before ? 0u : 3000 + frame % 7 * 100u,
        .noiseCount = 1000,
        .darkest = 20,
        .brightest = 200};
    std::copy_n(registers.begin(), measured->fields.size(), measured->fields.begin());
    registers[11] = measured->noiseSum;
    registers[12] = measured->noiseCount;
    for (uint32_t number = 0; number < registers.size(); ++number)
        kernel.mediaRegisters[0x5000 + 4 * number] = registers[number];
}

} // namespace Media
