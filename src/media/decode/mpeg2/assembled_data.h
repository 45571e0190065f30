// The data of an MPEG-2 picture that comes in several calls, or with holes. The application may use
// its buffer again after each call, so the engine copies it into one of three buffers of the
// decoder.
#pragma once

#include <optional>

#include "media/decode/mpeg2/engine_objects.h"
#include "media/hw/common/video_commands.h"

namespace Media {

// The slot of the GPU context on which the copies run.
inline constexpr uint32_t kStreamOutSlot = 3;

class CAssembledData {
public:
    CAssembledData(const SDecoderSetup& setup, const SVideoDialect& dialect)
        : setup_(setup), dialect_(dialect) {}

    bool Allocate();

    // Turns to the next buffer, which is empty.
    void Begin();
    SDataBuffer GetData() const { return {buffers_[index_], fill_}; }
    bool HasRoomFor(uint32_t size) const { return size <= capacity_ - fill_; }
    // Append and AppendFiller answer where the new data lies in the buffer. They answer nothing
    // when there is no room, or the copy can't be submitted.
    std::optional<SDataRange> Append(const SDataBuffer& data);
    // Appends a slice of one grey macroblock, for a picture with that coding extension.
    std::optional<SMpeg2Slice> AppendFiller(uint32_t codingExtension);

private:
    const SDecoderSetup& setup_;
    const SVideoDialect& dialect_;
    std::array<COwnedSurface, 3> buffers_;
    COwnedSurface fillers_;
    uint32_t capacity_ = 0;
    uint32_t index_ = 0;
    uint32_t fill_ = 0;
};

} // namespace Media
