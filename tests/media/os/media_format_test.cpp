/*
 * Checks the mapping between FourCC codes and surface formats in both directions, including the
 * codes and formats that have no counterpart.
 */
#include "media/os/media_format.h"

#include <gtest/gtest.h>

namespace Media {
namespace {

using enum EMediaFormat;

TEST(MediaFormat, TheRenderersKnowRgbByItsDepthAndTheYuvLayoutsButOne) {
    // With a code of 0 the depth decides. With a real code it does not matter: YUY2 is found below
    // although 12 is not its depth.
    EXPECT_EQ(MediaHw_ConvertFourccToSurfaceFormat(0, 16), R5G6B5);
    EXPECT_EQ(MediaHw_ConvertFourccToSurfaceFormat(0, 32), AnyRgb);
    for (const auto& [fourcc, format] :
        {std::pair(FourCc("YUY2"), YUY2), {FourCc("NV12"), NV12}, {FourCc("YVU9"), YVU9}}) {
        EXPECT_EQ(MediaHw_ConvertFourccToSurfaceFormat(fourcc, 12), format);
        EXPECT_EQ(MediaHw_ConvertSurfaceFormatToFourcc(format), fourcc);
    }
    // This works one way only, since YUY2 itself converts back to YUY2.
    EXPECT_EQ(MediaHw_ConvertSurfaceFormatToFourcc(AnyPackedYuv), FourCc("YUY2"));
    for (const D3DDDIFORMAT other : {FourCc("AYUV"), FourCc("AI44"), D3DDDIFMT_X8R8G8B8})
        EXPECT_EQ(MediaHw_ConvertFourccToSurfaceFormat(other, 32), Invalid);
    for (const EMediaFormat other : {AYUV, AI44, X8R8G8B8, AnyRgb})
        EXPECT_EQ(MediaHw_ConvertSurfaceFormatToFourcc(other), D3DDDIFMT_UNKNOWN);
}

} // namespace
} // namespace Media
