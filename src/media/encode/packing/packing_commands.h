// Writes one batch of an encoder for the video engine. The packer makes it and submits it; a codec
// writes its own commands into it, and has these for what both codecs need.
#pragma once

#include <span>

#include "media/encode/bit_writer.h"
#include "media/hw/common/video_commands.h"

namespace Media {

class CEncodeContext;

// What the engine is told of bits that it is to insert.
struct SInsertion {
    bool isLastHeader = false; // the slice's data follows
    bool endsSlice = false;
    // The engine prevents the emulation of start codes, but not in so many first bytes.
    bool isEscaped = false;
    uint32_t unescapedBytes = 0;
};

class CPackingCommands : public CVideoCommands {
public:
    CPackingCommands(const CEncodeContext& context, const SVideoDialect& dialect);

    // In as many commands as it takes; nothing for no bits.
    void Insert(std::span<const uint8_t> bytes, uint32_t bitCount, SInsertion insertion);
    // From the context's header buffer.
    void Insert(SBitRun run, SInsertion insertion) {
        Insert(headers_.subspan(run.offset), run.bitCount, insertion);
    }
    // No less than what Insert writes.
    static constexpr uint32_t GetInsertionSize(uint32_t byteCount) {
        return byteCount + 12 * (byteCount / kLargestInsertion + 1);
    }

    // Runs it as a second-level batch: a slice's macroblock data, or an image state.
    void Call(const MediaOsResource& batch, uint32_t offset);

    // From generation 7 on. Both take raster order: one matrix of 8 x 8, or three of 4 x 4.
    void WriteMatrix(uint32_t kind, std::span<const uint8_t> values);
    void WriteForwardMatrix(uint32_t kind, std::span<const uint8_t> values);

    // ---- With the address spaces that an encoder uses

    void Flush();
    void FlushAndStore(SAddress address, uint32_t value);
    void Store(SAddress address, uint32_t value);
    void SaveRegister(uint32_t reg, SAddress address);
    // Ends the batch where the word there is 0.
    void EndUnlessSet(SAddress address);

private:
    static constexpr uint32_t kLargestInsertion = 16380;

    bool IsGlobal(uint32_t patchId) const {
        return GetDialect().isVorn6 || patchId & SPatchIds::kGlobalTable;
    }

    std::span<const uint8_t> headers_;
};

// What the engine multiplies by where a decoder multiplies by `value`.
constexpr uint16_t GetReciprocal(uint32_t value) {
    return value < 2 ? 0xFFFF : 0x10000 / value;
}

// Among square matrices that follow each other: the index with row and column exchanged.
constexpr uint32_t GetTransposed(uint32_t index, uint32_t side) {
    return index - index % (side * side) + index % side * side + index / side % side;
}

} // namespace Media
