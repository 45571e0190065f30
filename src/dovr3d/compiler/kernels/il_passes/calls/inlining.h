#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

enum class EInlineMode : uint32_t {
    Never,
    // Replaces every call. A shader that recurses is refused.
    Always,
    // Replaces the calls of subroutines that are called once, then those of the smallest ones while
    // the program stays within the budget.
    WithinBudget,
};

struct SInlineOptions {
    EInlineMode mode = EInlineMode::Always;
    // The budget for the whole program and the cost of a call, both in instructions.
    uint32_t budget = 512;
    uint32_t callOverhead = 4;
};

// Puts subroutines in the place of their calls. Needs the call graph and leaves it up to date.
// Calls must have no conditions and functions no early returns. Answers 2 when the program grows
// beyond all measure.
uint32_t InlineFunctions(CShader& shader, const SInlineOptions& options = {});

} // namespace Dovr3D
