// What the user has chosen for video in the control panel, kept current while a device is open.
#pragma once

#include <cstdint>

#include "media/os/registry_watch.h"

namespace Media {

inline constexpr char kMediaSettingsPath[] = "Software\\Tavrik\\Display\\zunopnx\\Media";

// The members are named as the registry names them. Nobody has checked the numbers: a float may be
// anything.
struct MediaSettings {
    BOOL ProcAmpApplyAlways = FALSE;
    float ProcAmpBrightness = 0;
    float ProcAmpContrast = 1;
    float ProcAmpHue = 0;
    float ProcAmpSaturation = 1;
    BOOL EnableFMD = TRUE;
    BOOL NoiseReductionEnabledAlways = TRUE;
    BOOL NoiseReductionEnableChroma = FALSE;
    BOOL NoiseReductionAutoDetectEnabledAlways = TRUE;
    float NoiseReductionFactor = 0;
    BOOL SharpnessEnabledAlways = FALSE;
    float SharpnessFactor = 0;
    BOOL EnableNLAS = FALSE;
    float NLASVerticalCrop = 0;
    float NLASHLinearRegion = 0;
    float NLASNonLinearCrop = 0;
    BOOL EnableSTE = FALSE;
    uint32_t SkinTone = 0;
    BOOL EnableACE = FALSE;
    BOOL EnableTCC = FALSE;
    uint16_t SatFactorRed = 160;
    uint16_t SatFactorGreen = 160;
    uint16_t SatFactorBlue = 160;
    uint16_t SatFactorYellow = 160;
    uint16_t SatFactorMagenta = 160;
    uint16_t SatFactorCyan = 160;
    uint32_t GCompMode = 0;
    BOOL MPEG2DeblockingEnabledAlways = FALSE;
};

// The settings are the defaults until the first poll.
class MediaSettingsWatch {
public:
    MediaSettingsWatch() { watch_.Signal(); }

    // To be called before each frame. True when the settings were read anew: what was derived from
    // them is stale.
    bool Poll() { return watch_.IsSignalled() && Read(); }

    // The owner may put its own values in, which hold until the registry has others.
    MediaSettings& Get() { return settings_; }
    const MediaSettings& Get() const { return settings_; }
    // Whether EnableFMD has changed since this was last asked.
    bool TakeFilmModeChange() { return std::exchange(hasFilmModeChanged_, false); }

private:
    bool Read();

    CRegistryWatch watch_;
    MediaSettings settings_;
    bool hasFilmModeChanged_ = false;
};

} // namespace Media
