// Shows a screening through the driver, and tells what its viewer sees.
#pragma once

#include <array>
#include <map>
#include <optional>

#include "media/devices/films/screening.h"
#include "media/devices/films/stand_in_kernels.h"
#include "support/media/context_test.h"
#include "support/media/telecine.h"

namespace Media {

class FilmTest : public ContextTest {
protected:
    FilmTest();

    // On a new device.
    void Open(const SScreening& screening);
    SShownPicture Show(const SPaint& paint);

private:
    struct SDecoder {
        struct SPicture {
            sim::SResource* surface = nullptr;
            std::optional<int32_t> frame;
        };

        std::array<SPicture, 6> pictures;
        size_t next = 0;
        int32_t firstFrame = 0; // since the last seek
    };

    sim::SResource* Decode(const SPaint& paint, int32_t frame);
    sim::SResource* Keep(const SPaint::SPictureSize& size, bool isSubtitle);
    std::span<uint8_t> MemoryOf(const sim::SResource& surface);
    CTelecine::SFrame GetContent(int32_t frame) const;
    void Measure(int32_t frame, int32_t before);

    using SizeKey = std::tuple<uint32_t, LONG, LONG, int32_t>;
    std::map<SizeKey, SDecoder> decoders_;
    std::map<SizeKey, sim::SResource*> kept_;
    CStandInKernels kernels_;
    const SScreening* screening_ = nullptr;
};

} // namespace Media
