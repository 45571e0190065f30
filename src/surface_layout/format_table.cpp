#include "surface_layout/platform_context.h"

namespace {

struct SFormatRun {
    uint8_t first;
    uint8_t last;
    uint8_t bitsPerPixel;
    bool presentable;
    bool fromGeneration7 = false;
};

constexpr SFormatRun kFormatRuns[] = {
    {0, 0, 0, false},
    // Plain sizes, for surfaces whose format only the client knows.
    {1, 1, 8, false},
    {2, 2, 16, false},
    {3, 3, 24, false},
    {4, 4, 32, false},
    {5, 5, 48, false},
    {6, 6, 64, false},
    {7, 7, 96, false},
    {8, 8, 128, false},
    // Block-compressed.
    {9, 9, 64, false},
    {10, 10, 128, false},
    {11, 11, 64, false},
    {12, 13, 128, false},
    {14, 14, 64, false},
    {15, 15, 128, false},
    {16, 17, 128, false, true},
    {18, 18, 128, false},
    // Planar, then packed YUV.
    {19, 26, 8, true},
    {27, 31, 8, true, true},
    {32, 34, 8, true},
    {35, 38, 16, true},
    {39, 40, 32, true},
    {41, 41, 8, true},
    {42, 44, 128, true},
    {45, 52, 64, true},
    {53, 72, 32, true},
    {73, 89, 16, true},
    {90, 94, 8, true},
    {95, 95, 0, false},
};

} // namespace

SarqFormatTable SarqMakeFormatTable(uint32_t generation) {
    SarqFormatTable table{};
    for (const SFormatRun& run : kFormatRuns) {
        if (run.fromGeneration7 && generation < Dovr3D::kGeneration7)
            continue;
        for (uint32_t format = run.first; format <= run.last; ++format)
            table[format] = {format, run.bitsPerPixel, 1, run.presentable};
    }
    return table;
}
