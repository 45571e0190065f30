// What a client of the video-processing sub-device sends and gets back.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/d3dddi_video.h"

namespace Media {

enum class EVpFunction : UINT {
    Query = 7,
    Blt = 0x100,
    QueryNoiseLevel = 0x200,
    QueryRenderStatus = 0x300,
};

struct VpCreateDesc {
    // The compositing processor, or the variant that prepares frames for an encoder.
    enum class EKind : uint32_t { Compositing, PreProcessing };

    uint32_t GetSubStreamCount() const { return flags & 0xFF; }
    EKind GetKind() const { return EKind{flags >> 8 & 3}; }

    const DXVADDI_VIDEODESC* video;
    D3DDDIFORMAT targetFormat;
    uint32_t flags;
};
static_assert(sizeof(VpCreateDesc) == 16);

enum class EVpQuery : uint32_t {
    Caps = 1,
    FormatCounts,
    Formats,
    SurfaceTable,
    FrameRate,
    Features,
    // The same queries for the variant that prepares frames for an encoder.
    VariantCaps,
    VariantFeatures,
    VariantFormatCounts,
    VariantFormats,
    StandaloneVersion = 256,
    StandalonePackage,
    StandaloneFilters,
};

struct VpQueryRecord {
    EVpQuery code;
    uint32_t unread;
    uint8_t payload[160];
};
static_assert(sizeof(VpQueryRecord) == 168);

enum class EStreamKind : int32_t {
    Background = -1,
    Video,
    SecondVideo,
    SubStream,
    Graphics,
    Target
};

struct VpSample {
    enum EFlag : uint32_t { kLumaKey = 1, kAlternateAlpha = 2, kExtendedGamut = 4 };

    int64_t start;
    int64_t end;
    DXVADDI_EXTENDEDFORMAT format;
    uint64_t surface; // a handle of the surface table
    RECT sourceRect;
    RECT destinationRect;
    uint32_t palette[256];
    float planarAlpha;
    EStreamKind kind;
    uint32_t flags;
    uint32_t lumaKeyLow;
    uint32_t lumaKeyHigh;
};
static_assert(sizeof(VpSample) == 1112 && offsetof(VpSample, planarAlpha) == 1088);

struct VpExtensionRequest {
    // Bits of `flags`. The driver answers the colour in them: the transfer matrix, and above it the
    // extended gamut.
    static constexpr uint32_t kColourShift = 1;
    static constexpr uint32_t kMatrixMask = 7 << kColourShift;
    static constexpr uint32_t kExtendedGamut = 1 << 4;
    static constexpr uint32_t kFastCopy = 1 << 8;

    uint64_t target;
    int32_t sampleCount;
    VpSample* samples;
    int64_t targetTime;
    RECT targetRect;
    uint32_t flags;
    uint64_t unread;
    DXVADDI_AYUVSAMPLE16 background;
    uint64_t secondTarget; // what lies behind the video; 0 for nothing
};
static_assert(sizeof(VpExtensionRequest) == 80 && offsetof(VpExtensionRequest, flags) == 48);

// The variant's requests go on with these filters, as far as the client's version of the record
// goes. They take the place of the control panel's settings.
struct VpStreamFilters {
    enum class EDeinterlace : uint32_t { None, Bob, Advanced };
    static constexpr uint32_t kVersionShift = 26;
    static constexpr uint32_t kVersionMask = 15 << kVersionShift;
    static constexpr uint32_t kStatusVersion = 2;

    bool IsDenoiseAutomatic() const { return flags & 1; }
    bool DetectsFilm() const { return flags & 2; }
    bool WantsStatistics() const { return flags & 4; }
    EDeinterlace GetDeinterlace() const { return EDeinterlace{flags >> 3 & 15}; }
    uint32_t GetVersion() const { return (control & kVersionMask) >> kVersionShift; }
    bool ScalesByFields() const { return control >> 30 & 1; }
    // Whether the client wants nothing but bilinear scaling.
    bool IsFast() const { return control >> 31; }

    DXVADDI_PROCAMPVALUES procAmp;
    uint32_t flags;
    uint16_t noiseLevel;
    uint16_t detailLevel;
    uint32_t unread[4];
    uint32_t control;
    // The fields from here on exist only from the second version of the record on.
    const void* extension;
    uint32_t extensionKind;
    uint32_t extensionSize;
};
static_assert(sizeof(VpStreamFilters) == 64 && offsetof(VpStreamFilters, control) == 40);

struct VpNoiseQuery {
    static constexpr uint32_t kAutomatic = 1;
    static constexpr uint16_t kUnknown = 0xFFFF;

    uint32_t frame;
    // The driver answers in the fields from here on.
    uint32_t flags;
    uint16_t lumaStrength;
    uint16_t chromaStrength;
};
static_assert(sizeof(VpNoiseQuery) == 12);

} // namespace Media
