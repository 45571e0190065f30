// The media pipeline of the render core, and the enhancement engine, as far as they can be without
// running kernels. A batch is walked command by command: every address is resolved, stores and
// flushes write, and each kernel that is started is told with all the state that it would see.
// Whatever is malformed or reaches outside its allocation is refused with eu::CRefusal.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string_view>
#include <vector>

#include "platform/d3dddi_callbacks.h"
#include "simulator/gpu/command_reader.h"
#include "simulator/gpu/tiling.h"

namespace sim {

inline constexpr uint32_t kEnhancementNode = 3;

struct SMediaCommand {
    std::string_view name;
    std::vector<uint32_t> words; // the command's words, with addresses filled in
};

struct SBoundSurface {
    // Reads a pixel of four bytes, wherever the surface begins in its tile.
    uint32_t ReadPixel(uint32_t x, uint32_t y) const;

    std::vector<uint32_t> words;
    uint32_t address = 0;
    std::span<uint8_t> memory; // the surface's memory, up to the end of the allocation
    bool isWritten = false;
    bool isMediaForm = false;
    uint32_t format = 0;
    uint32_t width = 0; // for a buffer, its size in bytes
    uint32_t height = 0;
    uint32_t pitch = 0;
    ETiling tiling = ETiling::Linear;
    uint32_t firstColumn = 0; // the surface's first column, counted from the address on
    uint32_t firstRow = 0;
};

// The threads that one descriptor starts in a row. The spans last as long as their allocations.
struct SMediaDispatch {
    std::vector<uint32_t> descriptor;
    std::vector<uint8_t> kernel; // the first 16 bytes of the kernel
    std::vector<uint8_t> constants;
    std::vector<uint32_t> samplers;                 // sixteen samplers of four words
    std::span<uint8_t> heap;                        // samplers and constants point into it
    std::map<uint32_t, SBoundSurface> surfaces;     // by their entry in the binding table
    std::vector<std::vector<uint32_t>> objects;     // the inline data of each object
    std::vector<std::vector<uint32_t>> objectHeads; // the words before that data
};

struct SMediaBatch {
    std::vector<SMediaCommand> Find(std::string_view name) const;
    // Answers the memory from the address to the end of its allocation.
    std::span<uint8_t> MemoryAt(uint32_t address) const;

    uint32_t node = 0;
    std::vector<uint32_t> header;
    std::vector<SListedMemory> allocations;
    // The commands of both levels, without records, idle words and media objects.
    std::vector<SMediaCommand> commands;
    std::vector<SMediaDispatch> dispatches;
};

struct SMediaSubmission {
    const SBatch& batch;
    std::span<const D3DDDI_PATCHLOCATIONLIST> patches;
    // The part at the end of the command buffer that the header reserves, and where it begins, in
    // bytes.
    std::span<const uint32_t> tail;
    uint32_t tailOffset = 0;
    uint32_t node = 0;
    uint32_t generation = 0;
    // Whether the adapter is one of those that need more: memory behind the end of a second-level
    // batch, and a wait for earlier work before the heaps' bases change.
    bool readsBehindBatches = false;
    bool waitsBeforeBases = false;
};

// Answers the size in bytes of the tail that the header asks for, and -1 when the words are no
// batch for these engines.
int32_t GetMediaTailSize(std::span<const uint32_t> words, uint32_t node);
SNamedWords NameMediaCommand(std::span<const uint32_t> words, uint32_t node, uint32_t generation);
SMediaBatch RunMediaBatch(
    const SMediaSubmission& submission, std::map<uint32_t, uint32_t>& registers);

} // namespace sim
