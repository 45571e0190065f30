#include "media/hw/common/sampler_tables.h"

#include <algorithm>

namespace Media {

int32_t CSamplerTables::LoadPalette(
    const SPaletteData& data, EColourConversion mode, int32_t number) {
    constexpr uint32_t kOpaque = 0xFF000000;
    if (data.entries.empty() || mode > EColourConversion::Bt709ToBt601)
        return -1;
    const bool onlyReserves = number == kReservePalette;
    if (onlyReserves || number == kNewPalette)
        number = std::ranges::find(palettes_, false, &SPalette::isTaken) - palettes_.begin();
    if (uint32_t(number) >= kPaletteCount)
        return -1;
    SPalette& palette = palettes_[number];
    palette.isTaken = true;
    if (onlyReserves)
        return number;

    const uint32_t count = std::min(data.entries.size(), palette.entries.size());
    const uint32_t alpha = data.hasAlpha || mode == EColourConversion::Copy ? 0 : kOpaque;
    for (uint32_t index = 0; index < count; ++index)
        palette.entries[index] = ConvertPaletteEntry(data.entries[index], mode) | alpha;
    palette.count = std::max(palette.count, count);
    return number;
}

void CSamplerTables::SetPaletteEntryCount(uint32_t palette, uint32_t count) {
    if (palette < kPaletteCount) {
        palettes_[palette].isTaken = count > 0;
        palettes_[palette].count = std::min(count, V6HDL::kPaletteEntryCount);
    }
}

bool CSamplerTables::IsPaletteTaken(uint32_t palette) const {
    return palette < kPaletteCount && palettes_[palette].isTaken;
}

int32_t CSamplerTables::AddChromaKey(uint32_t low, uint32_t high) {
    if (keyCount_ == kChromaKeyCount)
        return -1;
    V6HDL::SetChromaKey& key = keys_[keyCount_];
    key.Set(key.kKey, keyCount_);
    key.Set(key.kLow, low);
    key.Set(key.kHigh, high);
    return keyCount_++;
}

void CSamplerTables::ResetPalettes() {
    for (uint32_t palette = 0; palette < kPaletteCount; ++palette)
        SetPaletteEntryCount(palette, 0);
}

void CSamplerTables::Reset() {
    ResetPalettes();
    keyCount_ = 0;
}

void CSamplerTables::EmitChromaKeys(V6HDL::CCommandWriter& commands) const {
    commands.WriteBytes(keys_.data(), keyCount_ * sizeof keys_[0]);
}

void CSamplerTables::EmitPaletteLoads(V6HDL::CCommandWriter& commands) const {
    constexpr uint32_t kHeaders[] = {V6HDL::LoadPalette0::kHeader, V6HDL::LoadPalette1::kHeader};
    for (uint32_t number = 0; number < kPaletteCount; ++number) {
        const SPalette& palette = palettes_[number];
        if (palette.count == 0)
            continue;
        commands.Write(kHeaders[number] - (V6HDL::kPaletteEntryCount - palette.count));
        commands.WriteBytes(palette.entries.data(), palette.count * sizeof(uint32_t));
    }
}

} // namespace Media
