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
// constants and textures have one part each. No kernel asks for either.
enum class ECacheLayout { Unchanged, OneReadPart, ThreeReadParts };

struct SKernelLaunch {
    struct SOneThread {};
    // Threads are started by a list of objects or by the walker, or there is a single one.
    using Threads = std::variant<SGpuPlace, V6HDL::WalkBlocks, SOneThread>;

    uint32_t kernel;
    uint32_t descriptorCount = 1;
    SHeapRange constants;
    V6HDL::ConfigureMediaFrontEnd frontEnd;
    const CSurfaceRecords& surfaces;
    Threads threads;
    // This word gets 1 when the batch begins, and 255 when the walker is through. It may be absent.
    SGpuPlace progress{};
    const SCompanionThreads* companions = nullptr;
    MediaOsResource indirectData{};
    // Whether the kernel runs with the state that the rate control's kernels have written.
    bool usesRateControlHeap = false;
    // Only for generations before 7.5.
    ECacheLayout cacheLayout = ECacheLayout::Unchanged;
};

// To be called behind the header of the batch. A failure sticks in `commands`.
void WriteKernelBatch(CCommandBuffer& commands, const MediaHwCaps& caps,
    const MediaOsResource& heap, const MediaOsResource& kernels, const SKernelLaunch& launch);

} // namespace Media
