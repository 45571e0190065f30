// What a video processor asks of its hardware context: the layers of one blt and their target.
//
// These are plain values. What they point to, other layers and palettes, is the caller's, and need
// only last until the blt is rendered. Nobody has checked the numbers: a float may be anything.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "media/hw/common/colour_matrix.h"
#include "media/hw/common/frame_sequence.h"
#include "media/hw/common/non_linear_stretch.h"
#include "media/hw/interface/surface_planes.h"

namespace Media {

enum class ELayerKind : uint32_t { None, Background, Primary, SubStream, Reference, Target };

// The last four say which field of an interleaved frame is shown.
enum class EFrameKind : uint32_t {
    Progressive,
    SingleEvenField,
    SingleOddField,
    EvenFirstEvenField,
    EvenFirstOddField,
    OddFirstEvenField,
    OddFirstOddField,
};

constexpr bool IsFieldOfFrame(EFrameKind kind) {
    return kind >= EFrameKind::EvenFirstEvenField && kind <= EFrameKind::OddFirstOddField;
}
constexpr bool IsOddField(EFrameKind kind) {
    return kind == EFrameKind::SingleOddField || kind == EFrameKind::EvenFirstOddField ||
           kind == EFrameKind::OddFirstOddField;
}
// Whether the field is the second of its frame.
constexpr bool IsLaterField(EFrameKind kind) {
    return kind == EFrameKind::EvenFirstOddField || kind == EFrameKind::OddFirstEvenField;
}

enum class EScalingMode : uint32_t { None, Bilinear, Adaptive };
enum class EBlendMode : uint32_t { None, PixelAlpha, AlternateAlpha, ConstantAlpha };

struct SLayerPalette {
    std::span<const uint32_t> entries;
    EColourSpace colourSpace = EColourSpace::None;
    bool hasAlpha = false;
};

struct SLayerBlend {
    EBlendMode mode = EBlendMode::None;
    float alpha = 1;
};

struct SLumaKey {
    bool operator==(const SLumaKey&) const = default;

    uint16_t low = 0;
    uint16_t high = 0;
};

struct SDeinterlaceOptions {
    bool isAdaptive = false; // compares with the frame before; else a field is only stretched
    bool detectsFilm = false;
    bool outputsOneField = false; // one picture for each frame, not one for each field
};

struct SDenoiseOptions {
    bool operator==(const SDenoiseOptions&) const = default;

    bool denoisesChroma = false;
    bool isEnabled = true;
    bool isAutomatic = false;
    float strength = 0;
    bool isLargeFrame = false;
};

struct SEnhancementOptions {
    bool operator==(const SEnhancementOptions&) const = default;

    bool adaptsContrast = false;
    bool enhancesSkinTones = false;
    bool controlsColours = false;
    uint32_t skinToneLevel = 0;
    // How much more saturated each of these hues becomes.
    uint8_t red = 0, green = 0, blue = 0, cyan = 0, magenta = 0, yellow = 0;
};

enum class EViewLayout : uint32_t { None, Single, SideBySide, TopAndBottom, OneView };

struct SLayerViews {
    bool isStereo = false;
    EViewLayout layout = EViewLayout::None;
    bool isFirstHalfFirstView = false;
    bool showsFirstHalf = false; // where the target has one view
    uint32_t view = 0;           // the view that a layer with a single view holds
};

struct VpLayer : SMediaSurface {
    using SMediaSurface::SMediaSurface;

    // Lets the layer show another surface, and leaves its other settings as they are.
    void SetMemory(const MediaOsSurface& surface) { MediaOsSurface::operator=(surface); }

    ELayerKind kind = ELayerKind::None;
    EColourSpace colourSpace = EColourSpace::None;
    bool hasExtendedGamut = false;
    EFrameKind frameKind = EFrameKind::Progressive;
    EScalingMode scalingMode = EScalingMode::Bilinear;
    SFrameNames names;

    SLayerPalette colours;
    SLayerBlend blend;
    std::optional<SLumaKey> lumaKey;
    std::optional<MediaProcAmpParams> procAmp;
    std::optional<float> sharpness;
    std::optional<SStretchOptions> stretch;
    std::optional<SDeinterlaceOptions> deinterlace;
    std::optional<SDenoiseOptions> denoise;
    std::optional<SEnhancementOptions> enhancement;
    uint32_t gamutMode = 0; // 1 compresses simply, 2 by the vertex table

    // The deinterlacer runs for its statistics alone.
    bool isSingleField = false;
    // Both fields are scaled, each by itself.
    bool isScaledByFields = false;
    const VpLayer* otherField = nullptr;
    // The frame before; for frame-rate conversion the first of a chain.
    const VpLayer* reference = nullptr;
    SLayerViews views;
};

struct SBackground {
    uint32_t colour = 0; // from the lowest byte: Cr, Cb, Y or B, G, R; then alpha
    bool isYuv = true;
};

// Shows half of the target without some features.
struct SSplitScreen {
    // The half where the features are off.
    enum class EPosition : uint32_t { None, Left, Right, Top, Bottom };
    enum EFeature : uint32_t {
        kAdaptiveContrast = 1 << 0,
        kAdaptiveDeinterlace = 1 << 1,
        kSharpness = 1 << 2,
        kDenoise = 1 << 3,
        kFilmMode = 1 << 4,
        kProcAmp = 1 << 5,
        kSkinTones = 1 << 6,
        kColourControl = 1 << 7,
    };

    EPosition position = EPosition::None;
    uint32_t features = 0;
};

struct SFrameRateRequest {
    uint32_t mode = 0; // 0 from 24 frames a second, 1 from 30
    uint32_t outputIndex = 0;
    uint32_t inputFrame = 0;
};

// Who asks for a blt; its batches are tagged with this.
enum class ERenderClient : uint32_t { None, VideoProcess = 2, SubDevice, HighDefinition, Variant };

struct VpRenderParams {
    static constexpr uint32_t kLayerCount = 17;

    // The layers from the bottom up, with gaps or without.
    std::array<std::optional<VpLayer>, kLayerCount> layers;
    VpLayer target;
    // With a size, the picture goes through a surface of that size, and loses its detail.
    std::optional<SSurfaceSize> constriction;
    std::optional<SBackground> background;
    std::optional<float> targetAlpha;
    uint32_t stabilizationMode = 0; // 1 or 2; 0 is off
    std::optional<SFrameRateRequest> frameRate;
    SSplitScreen splitScreen;
    bool isLargeFrame = false;
    bool hasTwoViews = false;
    ERenderClient client = ERenderClient::None;
    // The id under which QueryRenderStatus will tell of this blt.
    std::optional<uint32_t> statusId;
};

} // namespace Media
