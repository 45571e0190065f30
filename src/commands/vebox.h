// The commands of generation 7.5's video-enhancement engine. Patch entries name their addresses.
#pragma once

#include "commands/field.h"

namespace V6HDL {

struct DescribeVeboxSurface : PipelineCommand<0x7400, 6> {
    static constexpr Flag kIsOutput{1, 0};
    static constexpr Field<> kLastColumn{2, 17, 4};
    static constexpr Field<> kLastRow{2, 31, 18};
    static constexpr Flag kYMajor{3, 0};
    static constexpr Flag kTiled{3, 1};
    static constexpr Field<> kPitchLess1{3, 19, 3};
    static constexpr Flag kInterleavedChroma{3, 27};
    static constexpr Field<> kFormat{3, 31, 28};
    static constexpr Field<> kChromaRow{4, 14, 0};
};

// The four addresses are those of the denoise, enhancement, gamut and vertex tables.
struct BindVeboxTables : PipelineCommand<0x7402, 6> {
    static constexpr uint32_t kFirstAddressWord = 2;
    static constexpr uint32_t kTableCount = 4;

    static constexpr Field<> kEnables{1, 10, 0};
    enum EEnable : uint32_t {
        kGamut = 0x02,
        kEnhance = 0x04,
        kDenoise = 0x08,
        kDeinterlace = 0x10,
        kNoReference = 0x20,
    };
};

struct RunVebox : PipelineCommand<0x7403, 10> {
    static constexpr uint32_t kFirstAddressWord = 2;
    // The surfaces in the order of their address words.
    enum ESurface : uint32_t {
        kCurrent,
        kPrevious,
        kCurrentOutput,
        kPreviousOutput,
        kDenoised,
        kMotionHistory,
        kMotionHistoryOutput,
        kStatistics,
        kSurfaceCount,
    };

    static constexpr Field<> kLastColumn{1, 15, 0};
    static constexpr Field<> kFirstColumn{1, 31, 16};
};

static_assert(DescribeVeboxSurface::kHeader == 0x74000004);
static_assert(BindVeboxTables::kHeader == 0x74020004 && RunVebox::kHeader == 0x74030008);

} // namespace V6HDL
