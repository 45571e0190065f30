// The list by which generation 7 streams vertices out, from what a client has declared.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "dovr3d/runtime/state/processor/generation7/vorn7_image.h"
#include "dovr3d/shaders/stream_output.h"

namespace Dovr3D {

struct SStreamOutputListOptions {
    bool isRasterized = false;
    // Each entry of the list names one component at most.
    bool isByComponent = false;
    // All entries of the list are sent, used or not.
    bool hasFullLength = false;
};

// `outputs` are those of the shader whose vertices are streamed. Answers the last row of a vertex
// that each stream reads.
std::array<uint32_t, V6HDL::Vorn7::kStreamCount> BuildStreamOutputList(
    std::span<const SStreamOutputDeclaration> declarations, const CShaderOutputDecl& outputs,
    const SStreamOutputListOptions& options, SStreamOutputDeclarationList& list);

} // namespace Dovr3D
