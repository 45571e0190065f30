// Knows which picture must be seen after each blt.
//
// A deinterlacer compares a field with the ones around it, so it shows the one before the one that
// is due; where it weaves film, it may be one later still. Without a frame before, and without a
// deinterlacer, the field itself is shown.
#pragma once

#include <optional>
#include <string>

#include "media/devices/films/picture.h"
#include "media/devices/films/screening.h"

namespace Media {

class CViewer {
public:
    explicit CViewer(const SScreening& screening) : screening_(screening) {}

    // Empty when all is well.
    std::string FindFault(const SPaint& paint, const SShownPicture& shown);

private:
    struct SLast {
        SPaint paint;
        SShownPicture shown;
    };

    bool Continues(const SPaint& paint) const;
    bool IsDue(const SPaint& paint, const SShownPicture& shown) const;
    std::string Judge(const SPaint& paint, const SShownPicture& shown) const;

    const SScreening& screening_;
    std::optional<SLast> last_;
};

} // namespace Media
