// What the commands that bind depth and stencil have in common on every generation.
#pragma once

#include "commands/field.h"

namespace V6HDL {

enum class EDepthFormat : uint32_t {
    Float32Stencil8 = 0,
    Float32 = 1,
    Unorm24Stencil8 = 2,
    Unorm24 = 3,
    Unorm16 = 5,
};

// Binds the separate stencil buffer or the hierarchical depth.
template <uint32_t Number>
struct BindDepthCompanion : PipelineCommand<Number, 3> {
    static constexpr Field<> kPitchLess1{1, 16, 0};
    static constexpr Word<> kAddress{2};
};

} // namespace V6HDL
