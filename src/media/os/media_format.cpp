/*
 * Translates between the media side's formats and the runtime's, and tells their size, all from
 * one table. The MediaOs functions search the whole table; the MediaHw functions narrow the result
 * to the YUV formats that IsRendererYuv admits, with extra rules for RGB and packed YUV. The two
 * directions aren't exact inverses, since several rows share a format or a runtime code.
 */
#include "media/os/media_format.h"

#include <algorithm>
#include <iterator>

namespace Media {

namespace {

using enum EMediaFormat;

// The bits count all planes: NV12 has 8 for luma and, on average, 4 for chroma, so 12. Some rows
// hold 0, so a size of 0 doesn't prove that the format is missing.
struct SFormatRow {
    EMediaFormat format;
    D3DDDIFORMAT runtimeFormat;
    uint32_t bitsPerPixel;
};

// Both directions search the table from the top, so the first of several rows with the same format
// counts.
constexpr SFormatRow kFormats[] = {
    {A8R8G8B8, D3DDDIFMT_A8R8G8B8, 32},
    {X8R8G8B8, D3DDDIFMT_X8R8G8B8, 32},
    {R5G6B5, D3DDDIFMT_R5G6B5, 16},
    {R32F, D3DDDIFMT_R32F, 0},
    {YUY2, FourCc("YUY2"), 16},
    {YUYV, D3DDDIFMT_UNKNOWN, 16},
    {YVYU, FourCc("YVYU"), 16},
    {UYVY, FourCc("UYVY"), 16},
    {VYUY, FourCc("VYUY"), 16},
    {AYUV, FourCc("AYUV"), 32},
    {Planar400, FourCc("400P"), 8},
    {NV12, FourCc("NV12"), 12},
    {NV11, FourCc("NV11"), 0},
    {P208, FourCc("P208"), 0},
    {IMC1, FourCc("IMC1"), 12},
    {IMC2, FourCc("IMC2"), 12},
    {IMC3, FourCc("IMC3"), 12},
    {IMC4, FourCc("IMC4"), 12},
    {Planar422H, FourCc("422H"), 16},
    {Planar422V, FourCc("422V"), 16},
    {Planar444, FourCc("444P"), 24},
    {Planar411, FourCc("411P"), 12},
    {I420, FourCc("I420"), 12},
    {IYUV, FourCc("IYUV"), 12},
    {YV12, FourCc("YV12"), 12},
    {YVU9, FourCc("YVU9"), 9},
    {AI44, FourCc("AI44"), 8},
    {IA44, FourCc("IA44"), 8},
    {P8, D3DDDIFMT_P8, 8},
    {A8P8, D3DDDIFMT_A8P8, 16},
    {A8, D3DDDIFMT_A8, 8},
    {L8, D3DDDIFMT_L8, 8},
    {A4L4, D3DDDIFMT_A4L4, 8},
    {A8L8, D3DDDIFMT_A8L8, 16},
    {Statistics, D3DDDIFMT_P8, 0},
    {A8R8G8B8, D3DDDIFMT_A8B8G8R8, 32},
    {X8R8G8B8, D3DDDIFMT_X8B8G8R8, 32},
};

SFormatRow FindRow(EMediaFormat format) {
    const auto* row = std::ranges::find(kFormats, format, &SFormatRow::format);
    return row != std::end(kFormats) ? *row : SFormatRow{Invalid, D3DDDIFMT_UNKNOWN, 0};
}

constexpr bool IsRendererYuv(EMediaFormat format) {
    // The range test rests on the order of EMediaFormat: an enumerator put between YUY2 and YVU9
    // is admitted unless it is excluded here as AYUV is.
    return format >= YUY2 && format <= YVU9 && format != AYUV;
}

} // namespace

EMediaFormat MediaOs_ConvertFourccToFormat(D3DDDIFORMAT format) {
    const auto* row = std::ranges::find(kFormats, format, &SFormatRow::runtimeFormat);
    // The YUYV row has D3DDDIFMT_UNKNOWN as its code, so without the second test an unknown format
    // would turn into YUYV. P8 finds its own row before that of Statistics, and A8B8G8R8 becomes
    // A8R8G8B8, which converts back to D3DDDIFMT_A8R8G8B8.
    return row != std::end(kFormats) && format != D3DDDIFMT_UNKNOWN ? row->format : Invalid;
}

D3DDDIFORMAT MediaOs_ConvertFormatToFourcc(EMediaFormat format) {
    return FindRow(format).runtimeFormat;
}

uint32_t MediaOs_GetFormatBitsPerPixel(EMediaFormat format) {
    return FindRow(format).bitsPerPixel;
}

EMediaFormat MediaHw_ConvertFourccToSurfaceFormat(uint32_t fourcc, uint32_t bitsPerPixel) {
    // Code 0 stands for RGB, and only here does the depth count: 16 gives R5G6B5, and 32 or any
    // other gives AnyRgb.
    if (fourcc == 0)
        return bitsPerPixel == 16 ? R5G6B5 : AnyRgb;
    const EMediaFormat format = MediaOs_ConvertFourccToFormat(D3DDDIFORMAT{fourcc});
    return IsRendererYuv(format) ? format : Invalid;
}

uint32_t MediaHw_ConvertSurfaceFormatToFourcc(EMediaFormat format) {
    // AnyPackedYuv names a group, so YUY2 stands in for it before the range test.
    if (format == AnyPackedYuv)
        format = YUY2;
    return IsRendererYuv(format) ? MediaOs_ConvertFormatToFourcc(format) : D3DDDIFMT_UNKNOWN;
}

} // namespace Media
