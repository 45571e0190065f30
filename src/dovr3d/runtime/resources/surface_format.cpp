#include "dovr3d/runtime/resources/surface_format.h"

#include <array>

namespace Dovr3D {

namespace {

struct SFormatRun {
    uint8_t first;
    uint8_t last;
    SFormatDescription description;
};

constexpr SFormatRun kRuns[] = {{1, 1, {256, 4, false}}, {2, 2, {192, 3, false}},
    {3, 3, {128, 2, false}}, {4, 4, {64, 1, false}}, {5, 5, {128, 4, false}},
    {6, 7, {128, 4, true}}, {8, 11, {128, 4, false}}, {12, 12, {128, 3, false}},
    {13, 13, {96, 3, false}}, {14, 15, {96, 3, true}}, {16, 19, {96, 3, false}},
    {20, 20, {64, 2, false}}, {21, 22, {64, 2, true}}, {23, 26, {64, 2, false}},
    {27, 27, {32, 1, false}}, {28, 29, {32, 1, true}}, {30, 33, {32, 1, false}},
    {34, 35, {64, 3, false}}, {36, 36, {64, 3, true}}, {37, 38, {32, 2, false}},
    {39, 39, {32, 2, true}}, {40, 40, {64, 4, false}}, {41, 42, {64, 4, true}},
    {43, 46, {64, 4, false}}, {47, 48, {64, 3, false}}, {49, 53, {48, 3, false}},
    {54, 54, {32, 2, false}}, {55, 56, {32, 2, true}}, {57, 60, {32, 2, false}},
    {61, 61, {16, 1, false}}, {62, 63, {16, 1, true}}, {64, 67, {16, 1, false}},
    {68, 68, {32, 3, false}}, {69, 70, {32, 4, false}}, {71, 71, {32, 4, true}},
    {72, 72, {32, 4, false}}, {73, 73, {32, 3, false}}, {74, 75, {32, 4, false}},
    {76, 76, {32, 3, false}}, {77, 77, {32, 4, false}}, {78, 79, {32, 4, true}},
    {80, 84, {32, 4, false}}, {85, 87, {32, 3, false}}, {88, 89, {32, 4, false}},
    {90, 91, {32, 3, false}}, {92, 95, {24, 3, false}}, {96, 97, {16, 2, true}},
    {98, 101, {16, 2, false}}, {102, 103, {8, 1, true}}, {104, 107, {8, 1, false}},
    {108, 109, {16, 3, false}}, {110, 111, {16, 4, false}}, {112, 114, {16, 3, false}},
    {115, 116, {16, 4, false}}, {117, 117, {1, 1, false}}, {118, 118, {1, 1, true}},
    {119, 119, {64, 1, false}}, {120, 120, {64, 2, false}}, {121, 122, {64, 1, false}},
    {123, 128, {32, 1, false}}, {129, 130, {32, 2, false}}, {131, 136, {16, 1, false}},
    {137, 138, {16, 2, false}}, {139, 142, {8, 1, false}}, {143, 144, {8, 2, false}},
    {145, 145, {8, 1, false}}, {146, 146, {2, 1, false}}};

constexpr auto kDescriptions = [] {
    std::array<SFormatDescription, kSurfaceFormatCount> descriptions{};
    for (const SFormatRun& run : kRuns) {
        for (uint32_t format = run.first; format <= run.last; ++format)
            descriptions[format] = run.description;
    }
    return descriptions;
}();

} // namespace

SFormatDescription DescribeFormat(ESurfaceFormat format) {
    const auto index = static_cast<uint32_t>(format);
    return kDescriptions[index < kSurfaceFormatCount ? index : 0];
}

} // namespace Dovr3D
