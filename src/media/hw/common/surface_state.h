// A plane as the GPU is told of it, and its words in each generation.
//
// The plain form is for the ordinary sampler and the data port. The media form describes luma and
// chroma at once, for the adaptive scaler and the deinterlacer.
#pragma once

#include <cstdint>
#include <optional>

#include "commands/indirect_state.h"
#include "media/os/os_resource.h"

namespace Media {

// Where chroma lies between the rows of luma.
enum class EChromaSiting : uint32_t { None, TopField, Frame, BottomField };

struct SPlanePosition {
    uint32_t x = 0;
    uint32_t y = 0;
};

struct SSurfaceDescription {
    bool isMediaForm = false;
    uint32_t hardwareFormat = 0;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t pitch = 1;
    ETiling tiling = ETiling::Linear;
    uint32_t memoryControl = 0;

    // These members are for the plain form alone.
    uint32_t depth = 1;
    bool isField = false; // every second row
    bool isBottomField = false;
    SPlanePosition origin{}; // from GetOriginInTile
    uint32_t chromaRow = 0;  // where the chroma begins in 4:2:0 that is sampled as one plane

    // These members are for the media form alone.
    EChromaSiting siting = EChromaSiting::None;
    bool hasHalfChromaPitch = false;
    bool hasInterleavedChroma = false;
    SPlanePosition u{};
    SPlanePosition v{};
};

// Where a plane of the plain form begins in its tile: in units of four elements, and of two rows.
// Nothing for a place between them. A plane of the media form always begins at a tile.
std::optional<SPlanePosition> GetOriginInTile(const SPlaneOffset& plane, uint32_t elementBytes);

// Before generation 6 only the first six words count. The address is left to the kernel-mode
// driver.
using V6HDL::SurfaceState;

SurfaceState EncodeSurfaceState(uint32_t generation, const SSurfaceDescription& surface);
// The states of buffers, from generation 6 on.
SurfaceState EncodeBufferState(uint32_t generation, uint32_t size, uint32_t memoryControl);
SurfaceState EncodeBufferState(uint32_t generation, uint32_t hardwareFormat, uint32_t elementCount,
    uint32_t elementSize, uint32_t memoryControl);
// Makes a plain state that of a buffer, and leaves its sizes as they are.
void MarkAsBuffer(SurfaceState& state);

} // namespace Media
