#include "media/os/media_settings.h"

#include <cstddef>
#include <cstring>

namespace Media {

namespace {

struct SSetting {
    const char* name;
    size_t offset;
    size_t size;
};

#define SETTING(name)                                                     \
    SSetting {                                                            \
#name, offsetof(MediaSettings, name), sizeof(MediaSettings::name) \
    }
constexpr SSetting kSettings[] = {
    SETTING(ProcAmpApplyAlways),
    SETTING(ProcAmpBrightness),
    SETTING(ProcAmpContrast),
    SETTING(ProcAmpHue),
    SETTING(ProcAmpSaturation),
    SETTING(EnableFMD),
    SETTING(NoiseReductionEnabledAlways),
    SETTING(NoiseReductionEnableChroma),
    SETTING(NoiseReductionAutoDetectEnabledAlways),
    SETTING(NoiseReductionFactor),
    SETTING(SharpnessEnabledAlways),
    SETTING(SharpnessFactor),
    SETTING(EnableNLAS),
    SETTING(NLASVerticalCrop),
    SETTING(NLASHLinearRegion),
    SETTING(NLASNonLinearCrop),
    SETTING(EnableSTE),
    SETTING(SkinTone),
    SETTING(EnableACE),
    SETTING(EnableTCC),
    SETTING(SatFactorRed),
    SETTING(SatFactorGreen),
    SETTING(SatFactorBlue),
    SETTING(SatFactorYellow),
    SETTING(SatFactorMagenta),
    SETTING(SatFactorCyan),
    SETTING(GCompMode),
    SETTING(MPEG2DeblockingEnabledAlways),
};
#undef SETTING

} // namespace

bool MediaSettingsWatch::Read() {
    watch_.Arm({HKEY_CURRENT_USER, kMediaSettingsPath});
    const BOOL detectedFilm = settings_.EnableFMD;
    for (const SSetting& setting : kSettings) {
        // A float setting, too, is stored as a number, which has the float's bits.
        uint32_t bits = 0;
        if (watch_.GetKey().Query(setting.name, bits) == ERROR_SUCCESS)
            std::memcpy(
                reinterpret_cast<uint8_t*>(&settings_) + setting.offset, &bits, setting.size);
    }
    hasFilmModeChanged_ |= settings_.EnableFMD != detectedFilm;
    return true;
}

} // namespace Media
