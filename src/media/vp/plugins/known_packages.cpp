#include "media/vp/plugins/known_packages.h"

namespace Media {

// No package is shipped with this build.
std::span<const uint32_t> GetKnownStandalonePackages() {
    return {};
}

} // namespace Media
