// What the engine was told of one picture: the commands from one PipeMode to the next, or to the
// end of the batch, those of second-level batches among them. Addresses stand in the commands, and
// slices have their bytes with them.
#pragma once

#include <string_view>
#include <vector>

#include "simulator/gpu/memory.h"
#include "simulator/media/left_data.h"
#include "simulator/media/picture_surface.h"
#include "simulator/media/pipe_buffers.h"
#include "simulator/media/video_reader.h"

namespace sim {

struct SVideoPicture {
    bool IsGeneration6() const { return generation == 8; }
    // Answer the last command of that name. If there is none, Find answers null, and Need throws
    // eu::CRefusal.
    const SVideoCommand* Find(std::string_view name) const;
    const SVideoCommand& Need(std::string_view name) const;
    std::vector<const SVideoCommand*> FindAll(std::string_view name) const;

    CPipeBuffers Buffers() const { return CPipeBuffers(Need("PipeBuffers")); }
    // The address to which the picture's pixels are written, be it before or after deblocking; 0 if
    // there is none.
    uint32_t Target() const;
    uint32_t Reference(uint32_t store) const { return Buffers().Reference(store); }
    CPictureSurface Surface() const { return {Need("VideoSurface"), IsGeneration6()}; }

    const CMemory& memory;
    uint32_t generation;
    std::vector<SVideoCommand> commands;
};

// Each of these functions decodes a picture of one codec into its target. They throw eu::CRefusal
// for commands with which no engine could do anything. Damaged slices are no such thing: they come
// from files.
void DecodeMpeg2Picture(const SVideoPicture& picture, CLeftData& leftData);
void DecodeVc1Picture(const SVideoPicture& picture, CLeftData& leftData);
void DecodeAvcPicture(const SVideoPicture& picture, CLeftData& leftData);
void DecodeJpegPicture(const SVideoPicture& picture, CLeftData& leftData);

} // namespace sim
