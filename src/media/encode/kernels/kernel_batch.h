// The commands that run one kernel of an encoder on the render engine.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <variant>

#include "commands/media_pipeline.h"
#include "media/encode/kernels/object_lists.h"
#include "media/encode/kernels/state_heaps.h"
#include "media/encode/kernels/surface_records.h"
#include "media/hw/common/hw_caps.h"

namespace Media {

struct SGpuPlace {
    MediaOsResource resource;
    uint32_t offset = 0;
};

// Threads of a second kernel, which start before those of the launch and have a table of their own.
struct SCompanionThreads {
    const CSurfaceRecords& surfaces;
    std::span<const BlockObject> objects;
};

// How the third-level cache is divided: what is only read shares one part, or instructions,
// constants and textures have one each. No kernel asks for either.
enum class ECacheLayout { Unchanged, OneReadPart, ThreeReadParts };

struct SKernelLaunch {
    struct SOneThread {};
    // A list of objects, the walker, or a single thread.
    using Threads = std::variant<SGpuPlace, V6HDL::WalkBlocks, SOneThread>;

    uint32_t kernel;
    uint32_t descriptorCount = 1;
    SHeapRange constants;
    V6HDL::ConfigureMediaFrontEnd frontEnd;
    const CSurfaceRecords& surfaces;
    Threads threads;
    // Gets 1 when the batch begins, and 255 when the walker is through. May be absent.
    SGpuPlace progress{};
    const SCompanionThreads* companions = nullptr;
    MediaOsResource indirectData{};
    // The state is that which the rate control's kernels have written.
    bool usesRateControlHeap = false;
    // Before generation 7.5.
    ECacheLayout cacheLayout = ECacheLayout::Unchanged;
};

// Behind the header of the batch. A failure sticks in `commands`.
void WriteKernelBatch(CCommandBuffer& commands, const MediaHwCaps& caps,
    const MediaOsResource& heap, const MediaOsResource& kernels, const SKernelLaunch& launch);

} // namespace Media
