// A film as a player shows it, blt by blt, with whatever its user does meanwhile.
#pragma once

#include <ostream>
#include <vector>

#include "support/media/video_test.h"

namespace Media {

struct SPaint {
    struct SPictureSize {
        bool operator==(const SPictureSize&) const = default;

        D3DDDIFORMAT format;
        LONG width, height;
    };
    // In the control panel.
    struct SFilters {
        bool operator==(const SFilters&) const = default;

        bool denoises = false;
        bool controlsColours = false;
        bool detectsFilm = true;
    };

    bool operator==(const SPaint&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const SPaint& paint);

    int32_t GetFrameBefore() const { return frame - framesBack; }

    int32_t frame = 0;
    int32_t framesBack = 0; // to the frame that is sent as the one before; 0 for none
    int32_t firstFrame = 0; // that was shown since the last seek
    int32_t film = 0;       // of two that one processor shows side by side
    bool isLaterField = false;
    bool isOrderWrong = false; // the player takes the one field for the other
    SPictureSize video = {FourCc("NV12"), 128, 64};
    SPictureSize target = {D3DDDIFMT_X8R8G8B8, 128, 64};
    bool hasSubtitle = false;
    SFilters filters{};
};

struct SScreening {
    enum class EFields { First, Later, Both };
    enum class EDenoise { Chosen, Measured };
    // What the player says of a frame: its time in the film, or since the last seek, or nothing.
    enum class EClock { Film, Seek, None };
    // A decoder's go round, or begin with the first after a seek. Or each frame is copied into the
    // same one, and the frame before into another; or another process does, and nobody notices.
    enum class ESurfaces { Ring, RingFromSeek, Copies, SharedCopies };

    // By chance. Whoever compares two screenings leaves the control panel alone.
    static SScreening Make(uint32_t seed, bool hasRestlessUser);
    friend std::ostream& operator<<(std::ostream& out, const SScreening& screening);

    bool IsInterlaced() const { return format != ESampleFormat::Progressive; }
    // As the player counts them.
    int32_t GetNumber(const SPaint& paint) const {
        return paint.frame - (clock == EClock::Seek ? paint.firstFrame : 0);
    }
    bool IsBottomFieldFirst() const { return format == ESampleFormat::OddFieldFirst; }

    EInterface interface = EInterface::VideoProcess;
    ERenderer renderer = ERenderer::Context;
    ESampleFormat format = ESampleFormat::Progressive;
    EFields fields = EFields::First;
    EDenoise denoise = EDenoise::Chosen;
    bool isTelecined = false;
    bool onlyBobs = false;
    EClock clock = EClock::Film;
    ESurfaces surfaces = ESurfaces::Ring;
    bool hasEnds = true;
    bool countsFields = true;
    uint32_t firstNumber = 0;
    bool asksEarlyForLaterField = false;
    std::vector<SPaint> paints{};
};

} // namespace Media
