// Shows a screening through the driver, and tells what its viewer sees.
#pragma once

#include <map>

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
    // A decoder's surfaces go round; each belongs to the frame that it decoded last.
    struct SDecoder {
        std::vector<sim::SResource*> surfaces;
        std::map<int32_t, sim::SResource*> frames;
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
