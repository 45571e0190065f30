#include "media/devices/films/screening.h"

#include <random>

namespace Media {

namespace {

constexpr size_t kPaintCount = 90;

class CPlayer {
public:
    CPlayer(uint32_t seed, SScreening& screening) : random_(seed), screening_(screening) {}

    void ChooseSettings() {
        using enum EInterface;
        using enum ESampleFormat;
        using enum SScreening::EFields;
        screening_.interface = OneOf({VideoProcess, HighDefinition, SubDevice});
        screening_.renderer = OneOf({ERenderer::Context, ERenderer::Own});
        screening_.format = OneOf({Progressive, EvenFieldFirst, EvenFieldFirst, OddFieldFirst});
        if (screening_.IsInterlaced())
            screening_.fields = OneOf({First, Later, Both, Both});
        screening_.denoise = OneOf({SScreening::EDenoise::Chosen, SScreening::EDenoise::Measured});
        screening_.isTelecined = Happens(2);
        screening_.onlyBobs = Happens(6);
        paint_.filters.denoises = Happens(2);
        paint_.filters.detectsFilm = !Happens(4);
        using enum SScreening::EClock;
        using enum SScreening::ESurfaces;
        screening_.clock = OneOf({Film, Film, Seek, None});
        screening_.surfaces = OneOf({Ring, Ring, RingFromSeek, Copies});
        // The sub-device tells frames by their times, and others their fields.
        if (screening_.interface == SubDevice)
            screening_.clock = Film;
        else if (screening_.clock == None)
            screening_.fields = First;
        hasTwoFilms_ = Happens(8);
        screening_.countsFields = !Happens(4);
        sendsFramesBefore_ = !Happens(4);
        if (screening_.interface == VideoProcess) {
            screening_.hasEnds = !Happens(6);
            screening_.asksEarlyForLaterField = Happens(4);
        }
    }

    void Play(bool hasRestlessUser) {
        const bool seeks = Happens(2), skips = Happens(2), changes = Happens(2);
        const bool repeats = Happens(2);
        hasRestlessUser = hasRestlessUser && Happens(2);
        paint_.frame = paint_.firstFrame = 1 + Below(20);
        while (screening_.paints.size() < kPaintCount) {
            for (const bool isLaterField : {false, true}) {
                using enum SScreening::EFields;
                if (screening_.fields == (isLaterField ? First : Later))
                    continue;
                paint_.isLaterField = isLaterField;
                do {
                    if (hasRestlessUser && Happens(15))
                        SwitchFilter();
                    if (hasRestlessUser && screening_.IsInterlaced() && Happens(30))
                        paint_.isOrderWrong = !paint_.isOrderWrong;
                    Paint();
                } while (repeats && Happens(4));
            }
            ++paint_.frame;
            paint_.framesBack = 1;
            if (seeks && Happens(25)) {
                Seek();
                while (Happens(2))
                    SeekWhilePaused();
            } else if (skips && Happens(15))
                paint_.framesBack = 0;
            else if (skips && Happens(15))
                SkipFrame();
            if (changes && Happens(20))
                ChangeVideo();
            if (changes && Happens(12))
                ChangeTarget();
        }
    }

private:
    uint32_t Below(uint32_t end) { return random_() % end; }
    bool Happens(uint32_t onceIn) { return Below(onceIn) == 0; }
    template <class Item>
    Item OneOf(std::initializer_list<Item> items) {
        return items.begin()[Below(items.size())];
    }

    void Paint() {
        paint_.framesBack *= sendsFramesBefore_;
        screening_.paints.push_back(paint_);
        if (hasTwoFilms_) {
            screening_.paints.push_back(paint_);
            screening_.paints.back().film = 1;
        }
    }
    void SwitchFilter() {
        SPaint::SFilters& filters = paint_.filters;
        bool& filter = *OneOf({&filters.denoises, &filters.controlsColours, &filters.detectsFilm});
        filter = !filter;
    }
    void Seek() {
        paint_.frame += 100 + Below(400);
        paint_.firstFrame = paint_.frame;
        paint_.framesBack = Below(2);
    }
    void SeekWhilePaused() {
        paint_.isLaterField = screening_.fields == SScreening::EFields::Later ||
                              (screening_.fields == SScreening::EFields::Both && Happens(2));
        Paint();
        Seek();
    }
    void SkipFrame() {
        ++paint_.frame;
        paint_.framesBack = 1 + Below(2);
    }
    void ChangeVideo() {
        const SPaint::SPictureSize old = paint_.video;
        paint_.video = OneOf<SPaint::SPictureSize>({{FourCc("NV12"), 128, 64},
            {FourCc("NV12"), 720, 480}, {FourCc("YUY2"), 128, 64}, {FourCc("YUY2"), 160, 96}});
        if (paint_.video != old)
            paint_.framesBack = 0;
    }
    void ChangeTarget() {
        paint_.target = {OneOf({D3DDDIFMT_X8R8G8B8, D3DDDIFMT_X8R8G8B8, FourCc("YUY2")}),
            OneOf({128, 192, 256}), OneOf({64, 96, 128})};
        paint_.hasSubtitle = Happens(2);
    }

    std::mt19937 random_;
    SScreening& screening_;
    SPaint paint_;
    bool hasTwoFilms_ = false;
    bool sendsFramesBefore_ = true;
};

std::ostream& operator<<(std::ostream& out, const SPaint::SPictureSize& size) {
    if (size.format > 0xFF)
        out.write(reinterpret_cast<const char*>(&size.format), 4);
    else
        out << "RGB";
    return out << " of " << size.width << " x " << size.height;
}

} // namespace

SScreening SScreening::Make(uint32_t seed, bool hasRestlessUser) {
    SScreening screening;
    CPlayer player(seed, screening);
    player.ChooseSettings();
    player.Play(hasRestlessUser);
    return screening;
}

std::ostream& operator<<(std::ostream& out, const SPaint& paint) {
    out << "frame " << paint.frame << (paint.isLaterField ? ", later field, " : ", ");
    if (paint.framesBack)
        out << "after " << paint.GetFrameBefore();
    else
        out << "alone";
    if (paint.film)
        out << ", other film";
    if (paint.isOrderWrong)
        out << ", in the wrong order";
    if (paint.filters.denoises)
        out << ", denoised";
    if (paint.filters.controlsColours)
        out << ", colours";
    if (!paint.filters.detectsFilm)
        out << ", as video";
    const SPaint usual;
    if (paint.video != usual.video)
        out << ", " << paint.video;
    if (paint.target != usual.target)
        out << ", into " << paint.target;
    return out << (paint.hasSubtitle ? ", subtitle" : "");
}

std::ostream& operator<<(std::ostream& out, const SScreening& screening) {
    constexpr const char* kInterfaces[] = {"video-process device", "DXVA-HD", "sub-device"};
    constexpr const char* kFields[] = {"first fields", "later fields", "both fields"};
    out << kInterfaces[int(screening.interface)]
        << (screening.renderer == ERenderer::Context ? " with a context: "
                                                     : " without a context: ");
    if (!screening.IsInterlaced())
        out << "whole frames";
    else
        out << kFields[int(screening.fields)] << (screening.isTelecined ? " of film" : " of video")
            << (screening.IsBottomFieldFirst() ? ", bottom first" : "");
    if (screening.denoise == SScreening::EDenoise::Measured)
        out << ", noise is measured";
    if (screening.onlyBobs)
        out << ", no deinterlacer";
    constexpr const char* kClocks[] = {"", ", times since the last seek", ", no times"};
    constexpr const char* kSurfaces[] = {
        "", ", surfaces anew after seeks", ", copied surfaces", ", shared surfaces"};
    return out << kClocks[int(screening.clock)] << kSurfaces[int(screening.surfaces)]
               << (screening.hasEnds ? "" : ", no ends")
               << (screening.countsFields ? "" : ", frames are counted")
               << (screening.asksEarlyForLaterField ? ", asks early for later fields" : "");
}

} // namespace Media
