#pragma once

#include <cstdint>
#include <span>

namespace Media {

// The hashes of the packages of standalone kernels that are accepted. Tests link a list of their
// own.
std::span<const uint32_t> GetKnownStandalonePackages();

} // namespace Media
