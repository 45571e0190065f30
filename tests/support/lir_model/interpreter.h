// Runs the low-level instructions of a kernel as one channel sees them, whatever form the passes
// have brought them into: with phis or without, with as many registers as they like.
//
// A kernel is known by what it shows: the registers that USEREG names, each time one is reached.
// Whoever compares a kernel before and after a pass compares these.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/lir_text/kernel.h"

namespace lir_model {

struct SRun {
    // All four components of each register shown, in the order of time.
    std::vector<uint32_t> shown;
    // Why the run ended before the kernel did: an undefined value was shown or decided a branch, a
    // way was taken for which the graph has no edge, or it takes too long. Empty when all went
    // well.
    std::string problem;

    bool operator==(const SRun&) const = default;
};

// The payload's registers hold the inputs, all others are undefined. Knows what random_kernel.h
// writes, and whatever arithmetic constants can be folded with.
SRun Run(const lir_text::CKernel& kernel, const std::vector<uint32_t>& inputs);

} // namespace lir_model
