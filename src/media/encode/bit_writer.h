// Writes the syntax elements of a video stream, the most significant bit first.
//
// The writer never writes past its buffer: what doesn't fit fails it, and Fits is asked once at the
// end. The bits of the last byte that have not been written are 0.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

namespace Media {

// Bits that begin at a byte of a writer's buffer.
struct SBitRun {
    uint32_t offset = 0;
    uint32_t bitCount = 0;
};

class CBitWriter {
public:
    explicit CBitWriter(std::span<uint8_t> buffer) : buffer_(buffer) {}

    // Writes the low `count` bits of the value, at most 33.
    void PutBits(uint64_t value, uint32_t count) {
        if (!HasRoom(count))
            return;
        while (count > 0) {
            const uint32_t free = 8 - position_ % 8;
            const uint32_t taken = count < free ? count : free;
            const uint32_t bits = value >> (count - taken) & ((1u << taken) - 1);
            uint8_t& byte = buffer_[position_ / 8];
            byte = (free == 8 ? 0 : byte) | bits << (free - taken);
            position_ += taken;
            count -= taken;
        }
    }
    void PutBit(bool bit) { PutBits(bit, 1); }

    // The value may be up to 2 to the power of 32, which the least signed number becomes.
    void PutExpGolomb(uint64_t value) {
        const uint32_t length = std::bit_width(value + 1);
        PutBits(0, length - 1);
        PutBits(value + 1, length);
    }
    void PutSignedExpGolomb(int32_t value) {
        PutExpGolomb(value > 0 ? 2 * int64_t{value} - 1 : -2 * int64_t{value});
    }

    // Fills up the byte that has been begun with zeros.
    void Align() { position_ = (position_ + 7) & ~uint64_t{7}; }
    void PutBytes(std::span<const uint8_t> bytes) {
        Align();
        if (bytes.empty() || !HasRoom(uint64_t{8} * bytes.size()))
            return;
        std::memcpy(&buffer_[position_ / 8], bytes.data(), bytes.size());
        position_ += uint64_t{8} * bytes.size();
    }

    // Aligns, and answers the offset that EndRun wants.
    uint32_t BeginRun() {
        Align();
        return position_ / 8;
    }
    SBitRun EndRun(uint32_t offset) const {
        return {offset, uint32_t(position_ - uint64_t{8} * offset)};
    }

    bool Fits() const { return fits_; }
    // The size in bytes. A byte that has been begun counts.
    uint32_t GetSize() const { return (position_ + 7) / 8; }

private:
    bool HasRoom(uint64_t bitCount) {
        return fits_ = fits_ && bitCount <= uint64_t{8} * buffer_.size() - position_;
    }

    std::span<uint8_t> buffer_;
    uint64_t position_ = 0;
    bool fits_ = true;
};

} // namespace Media
