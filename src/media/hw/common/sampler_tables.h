// What all samplers of a pass share: two palettes and four chroma keys, kept as the commands that
// load them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "commands/command_writer.h"
#include "commands/sampler_tables.h"
#include "media/hw/common/colour_conversion.h"

namespace Media {

struct SPaletteData {
    std::span<const uint32_t> entries;
    bool hasAlpha = false; // opaque otherwise
};

class CSamplerTables {
public:
    static constexpr uint32_t kPaletteCount = 2;
    static constexpr uint32_t kChromaKeyCount = 4;
    // In place of a palette's number these ask for the first free palette, to load it or only to
    // reserve it.
    static constexpr int32_t kNewPalette = -1;
    static constexpr int32_t kReservePalette = -2;

    // Answers the palette's number, or -1. A palette grows with what is loaded, up to 256 entries.
    int32_t LoadPalette(const SPaletteData& data, EColourConversion mode, int32_t palette);
    // A count of 0 frees the palette.
    void SetPaletteEntryCount(uint32_t palette, uint32_t count);
    bool IsPaletteTaken(uint32_t palette) const;
    // Answers the key's number, or -1.
    int32_t AddChromaKey(uint32_t low, uint32_t high); // No caller reaches this.

    void ResetPalettes();
    void Reset();

    void EmitChromaKeys(V6HDL::CCommandWriter& commands) const;
    void EmitPaletteLoads(V6HDL::CCommandWriter& commands) const;

private:
    struct SPalette {
        bool isTaken = false;
        uint32_t count = 0;
        std::array<uint32_t, V6HDL::kPaletteEntryCount> entries{};
    };

    std::array<SPalette, kPaletteCount> palettes_;
    std::array<V6HDL::SetChromaKey, kChromaKeyCount> keys_;
    uint32_t keyCount_ = 0;
};

} // namespace Media
