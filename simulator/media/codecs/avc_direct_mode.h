// Where H.264 pictures leave the vectors that direct prediction reads, for decoders and encoders.
#pragma once

#include <array>

#include "simulator/gpu/bits.h"
#include "simulator/gpu/tiling.h"
#include "simulator/media/codecs/picture.h"

namespace sim {

// Reads the command AvcDirectMode, which has two forms. The wide one has a single address for both
// fields of a frame.
class CAvcDirectMode {
public:
    static constexpr uint32_t kFrameStores = 16;
    static constexpr uint32_t kCurrent = kFrameStores;

    explicit CAvcDirectMode(const SVideoCommand& command)
        : command_(command), isWide_(command.words.size() == kWideSize) {}

    uint32_t Vectors(uint32_t store, bool isBottom) const {
        if (!isWide_)
            return Above(command_[1 + 2 * store + isBottom], 6);
        return Above(command_[store == kCurrent ? 18 : 1 + store], 6);
    }
    std::array<int32_t, 2> OrderCounts(uint32_t store) const {
        const uint32_t word = (isWide_ ? 21 : 35) + 2 * store;
        return {int32_t(command_[word]), int32_t(command_[word + 1])};
    }

private:
    static constexpr uint32_t kWideSize = 55;

    const SVideoCommand& command_;
    const bool isWide_;
};

// Answers the memory with the vectors of a field: 64 bytes for each macroblock, on generation 6 in
// rows of 8192. The fields of a frame have different halves of that memory, so that both may have
// one address.
inline SRegion GetAvcFieldVectors(const SVideoPicture& picture, uint32_t widthInMbs,
    uint32_t frameHeightInMbs, uint32_t address, bool isBottom) {
    const uint32_t row = picture.IsGeneration6() ? 8192 : 64 * widthInMbs;
    const uint32_t half = RoundUp(frameHeightInMbs, 2) / 2 * row;
    return picture.memory.From(address + isBottom * half, "the direct vectors").First(half);
}

} // namespace sim
