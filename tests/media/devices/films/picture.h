// What a viewer sees in a surface. No kernel runs here, so nothing has pixels: a mark at the end of
// each surface's memory tells what was written into it.
#pragma once

#include <cstdint>
#include <ostream>
#include <span>

namespace Media {

enum class EPart : uint32_t { BothFields, FirstField, LaterField };

struct SShownPicture {
    bool operator==(const SShownPicture&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const SShownPicture& picture);

    // The last one written into this memory; nothing that anybody wrote has frame kUnwritten.
    static SShownPicture ReadFrom(std::span<const uint8_t> memory);
    void WriteInto(std::span<uint8_t> memory) const;

    static constexpr int32_t kUnwritten = -1;
    static constexpr int32_t kNoVideo = -2; // a subtitle, or an empty target

    int32_t frame = kUnwritten;
    int32_t film = 0; // of two that are shown side by side
    EPart part = EPart::BothFields;
    bool isBottomFieldFirst = false;

    // What the filters did.
    bool isDenoised = false;
    bool isEnhanced = false;
    bool isWoven = false;
    bool followsItself = false; // it was filtered with its own result as the frame before
    uint32_t strength = 0;      // of the denoiser: equal numbers for equal settings
};

} // namespace Media
