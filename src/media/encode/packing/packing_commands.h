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
    // The engine prevents the emulation of start codes in the inserted bits, but not in the first
    // `unescapedBytes`.
    bool isEscaped = false;
    uint32_t unescapedBytes = 0;
};

class CPackingCommands : public CVideoCommands {
public:
    CPackingCommands(const CEncodeContext& context, const SVideoDialect& dialect);

    // Writes as many commands as it takes; none for no bits.
    void Insert(std::span<const uint8_t> bytes, uint32_t bitCount, SInsertion insertion);
    // Inserts bits from the context's header buffer.
    void Insert(SBitRun run, SInsertion insertion) {
        Insert(headers_.subspan(run.offset), run.bitCount, insertion);
    }
    // No less than the bytes that Insert writes.
    static constexpr uint32_t GetInsertionSize(uint32_t byteCount) {
        return byteCount + 12 * (byteCount / kLargestInsertion + 1);
    }

    // Runs a second-level batch: a slice's macroblock data, or an image state.
    void Call(const MediaOsResource& batch, uint32_t offset);

    // WriteMatrix and WriteForwardMatrix are for generation 7 and later. They take values in raster
    // order: one matrix of 8 x 8, or three of 4 x 4.
    void WriteMatrix(uint32_t kind, std::span<const uint8_t> values);
    void WriteForwardMatrix(uint32_t kind, std::span<const uint8_t> values);

    // ---- Commands with the address spaces that an encoder uses

    void Flush();
    void FlushAndStore(SAddress address, uint32_t value);
    void Store(SAddress address, uint32_t value);
    void SaveRegister(uint32_t reg, SAddress address);
    // Ends the batch where the word at that address is 0.
    void EndUnlessSet(SAddress address);

private:
    static constexpr uint32_t kLargestInsertion = 16380;

    bool IsGlobal(uint32_t patchId) const {
        return GetDialect().isVorn6 || patchId & SPatchIds::kGlobalTable;
    }

    std::span<const uint8_t> headers_;
};

// The factor by which the engine multiplies where a decoder multiplies by `value`.
constexpr uint16_t GetReciprocal(uint32_t value) {
    return value < 2 ? 0xFFFF : 0x10000 / value;
}

// For square matrices that follow each other: the index with row and column exchanged.
constexpr uint32_t GetTransposed(uint32_t index, uint32_t side) {
    return index - index % (side * side) + index % side * side + index / side % side;
}

} // namespace Media
