// Bits from the highest to the lowest, as all codecs have them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace sim {

class CMpeg2BitReader {
public:
    explicit CMpeg2BitReader(std::span<const uint8_t> bytes, size_t firstBit = 0)
        : bytes_(bytes), at_(firstBit) {}

    size_t Position() const { return at_; }
    size_t Left() const { return at_ < 8 * bytes_.size() ? 8 * bytes_.size() - at_ : 0; }
    void Skip(size_t count) { at_ += count; }

    // Behind the end there are zeros.
    uint32_t Read(uint32_t count) {
        uint32_t value = 0;
        for (; count > 0; --count, ++at_)
            value = value << 1 | (Left() ? bytes_[at_ / 8] >> (7 - at_ % 8) & 1 : 0);
        return value;
    }

private:
    std::span<const uint8_t> bytes_;
    size_t at_;
};

class CMpeg2BitWriter {
public:
    void Put(uint32_t value, uint32_t count) {
        for (; count > 0; --count, ++size_) {
            if (size_ % 8 == 0)
                bytes.push_back(0);
            bytes.back() |= (value >> (count - 1) & 1) << (7 - size_ % 8);
        }
    }
    void Align() { size_ = 8 * bytes.size(); }
    void PutStartCode(uint8_t code) {
        Align();
        Put(0x100 | code, 32);
    }
    void Copy(CMpeg2BitReader from) {
        for (; from.Left() >= 8;)
            Put(from.Read(8), 8);
        const uint32_t rest = from.Left();
        Put(from.Read(rest), rest);
    }

    std::vector<uint8_t> bytes;

private:
    size_t size_ = 0;
};

} // namespace sim
