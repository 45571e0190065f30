// The surfaces that the kernels of one picture reach, by number, and the binding tables that lead
// to them. Both travel in the batch.
#pragma once

#include <array>

#include "commands/vorn5_decode.h"
#include "media/decode/picture.h"
#include "media/os/command_buffer.h"

namespace Media {

struct SBindingTable {
    uint32_t offsetInUnits = 0;
    std::span<const uint8_t> surfaces;
    // `present` and `used` have one bit for each entry of the table.
    uint64_t present = ~uint64_t{0};
    uint64_t used = ~uint64_t{0};
};

// The resources that the table is given must outlive it.
class CSurfaceTable {
public:
    using SState = V6HDL::Vorn5::DecodeSurface;

    CSurfaceTable(const SPicture& picture, bool hasInterleavedChroma)
        : picture_(picture), planeCount_(hasInterleavedChroma ? 2 : 3) {}

    // Gives each plane a number; for a field picture only the field's rows, unless `asFrame`.
    void SetTarget(uint32_t first, const MediaOsResource& surface, bool asFrame = false);
    // Adds a plane of the whole frame. Does nothing for a plane that the surfaces don't have.
    void SetPlane(
        uint32_t number, const MediaOsResource& surface, uint32_t plane, uint32_t boundaryMode = 0);
    // `width` is in words.
    void SetRows(uint32_t number, const MediaOsResource& buffer, uint32_t width, uint32_t height,
        bool isWritten);
    void SetWords(uint32_t number, const MediaOsResource& buffer, uint32_t count);

    static void WriteTable(CCommandBuffer& commands, const SBindingTable& table);
    // Writes the states of `count` surfaces, and puts their resources into the allocation list. To
    // be called after the table that names them has been written.
    void WriteStates(CCommandBuffer& commands, uint32_t first, uint32_t count = 1) const;

private:
    struct SEntry {
        SState state;
        const MediaOsResource* resource = nullptr;
        bool isWritten = false;
    };

    const SPicture& picture_;
    const uint32_t planeCount_;
    std::array<SEntry, 45> entries_;
};

} // namespace Media
