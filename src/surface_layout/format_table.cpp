#include "surface_layout/platform_context.h"

namespace {

using namespace SarqFormat;

// Formats of one size, from `first` to the next row's. A bare number is one that nothing asks for.
struct SFormatRun {
    uint8_t first;
    uint8_t bitsPerPixel;
    bool fromGeneration7 = false;
};

constexpr SFormatRun kFormatRuns[] = {
    {kNone, 0},
    {kPlain8, 8},
    {kPlain16, 16},
    {kPlain24, 24},
    {kPlain32, 32},
    {kPlain48, 48},
    {kPlain64, 64},
    {kPlain96, 96},
    {kPlain128, 128},
    {kDxt1, 64},
    {kDxt2To5, 128},
    {11, 64},
    {12, 128},
    {kBlock4, 64},
    {kBlock5, 128},
    {16, 128, true},
    {kWideBlocks, 128},
    {kImc1, 8},
    {kPlanar411, 8, true},
    {kNv11, 8},
    {kYuy2, 16},
    {kB8G8R8X8Unorm, 32},
    {kP8, 8},
    {kR32G32B32A32Float, 128},
    {kR16G16B16A16Unorm, 64},
    {kB8G8R8A8Unorm, 32},
    {kB5G6R5Unorm, 16},
    {90, 8},
    {kWithoutPixels, 0},
    {kCount, 0},
};

} // namespace

SarqFormatTable SarqMakeFormatTable(uint32_t generation) {
    SarqFormatTable table{};
    for (const SFormatRun* run = kFormatRuns; run->first < kCount; ++run) {
        if (run->fromGeneration7 && generation < Dovr3D::kGeneration7)
            continue;
        for (uint32_t format = run->first; format < run[1].first; ++format) {
            const bool isPresentable = IsIn(format, kImc1, kA8Unorm);
            table[format] = {format, run->bitsPerPixel, 1, isPresentable};
        }
    }
    return table;
}
