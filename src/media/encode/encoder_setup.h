// What is settled when an encoder is created: what it does, for which size, and its settings.
#pragma once

#include <cstdint>

#include "media/encode/interface_records.h"
#include "media/hw/common/hw_caps.h"

namespace Media {

class CMediaDevice;

// The numbers of codec and mode go into the workload tag and the registry's report.
enum class EEncodeCodec : uint32_t { Avc = 1, Mpeg2 };
enum class EEncodeMode : uint32_t {
    SearchOnly = 1,
    PackOnly,
    // Two requests a picture; the macroblock data lies in the caller's buffer between them.
    SearchThenPack,
    // One request, with buffers of the encoder's own and rate control.
    Full,
};

// Which kernels of the table suit the adapter.
enum class EEncodeProductClass : uint32_t { None, Vorn6, AvcVariant, Vorn7, Vorn7_5 };

enum class EWalkerMode : uint32_t { None, Single, Dual };

inline constexpr uint32_t kLargestEncodeWidth = 1920;
inline constexpr uint32_t kLargestEncodeHeight = 1200;

constexpr uint32_t CountMacroblocks(uint32_t pixels) {
    return (pixels + 15) / 16;
}
constexpr uint32_t RoundUpToPage(uint32_t bytes) {
    return (bytes + 0xFFF) & ~0xFFFu;
}

// The settings of a stage that the encoder lacks are off.
struct SEncodeSettings {
    bool allowsMediaReset = false;
    bool panicsOnOverflow = false;
    bool usesTrellis = false;

    bool usesScoreboard = false;
    bool usesNonStallingScoreboard = false;
    bool usesMultiPrediction = false;
    bool usesHme = false;
    bool usesSuperHme = false;
    EWalkerMode walker = EWalkerMode::None; // never with MPEG-2, nor under the caller's control
    bool cachesPictures = false;
};

struct SEncoderSetup {
    bool Searches() const { return mode != EEncodeMode::PackOnly; }
    bool Packs() const { return mode != EEncodeMode::SearchOnly; }
    bool IsAvc() const { return codec == EEncodeCodec::Avc; }

    // An interlaced sequence has an even number of rows of macroblocks, so buffers have room for
    // that.
    uint32_t GetEvenRows() const { return (heightInMbs + 1) & ~1u; }
    // The macroblock data begins with 64 bytes for each macroblock; AVC's vectors follow.
    uint32_t GetMacroblockCodeSize() const;
    uint32_t GetMacroblockDataSize() const;

    EEncodeCodec codec = EEncodeCodec::Avc;
    EEncodeMode mode = EEncodeMode::SearchOnly;
    EEncodeProductClass productClass = EEncodeProductClass::None;
    MediaHwCaps caps;
    SEncodeSettings settings;

    // The largest size: no sequence has more macroblocks across or down.
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t widthInMbs = 0;
    uint32_t heightInMbs = 0;

    bool comesInParts = false;
    uint32_t partCount = 1;
    bool isCallerControlled = false; // once on, for good
};

inline constexpr uint32_t kMacroblockCodeSize = 64;
inline constexpr uint32_t kMacroblockVectorsSize = 128;
// The AVC kernel of generation 6 ends the last slice behind its last macroblock.
inline constexpr uint32_t kVorn6SpareCodes = 4;

// E_INVALIDARG for a size or for functions that the encoder lacks, E_FAIL for an unknown adapter.
HRESULT MakeEncoderSetup(const CMediaDevice& device, EEncodeCodec codec,
    const SEncodeCreateParameters& parameters, SEncoderSetup& setup);

} // namespace Media
