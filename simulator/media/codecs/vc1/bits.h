// Single bits of VC-1's headers, read and written. Both offer the same calls, so that one function
// tells a header's syntax for either direction.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace sim::vc1 {

class CBitReader {
public:
    explicit CBitReader(std::span<const uint8_t> bytes, uint64_t position = 0)
        : bytes_(bytes), position_(position) {}

    // Zeros follow behind the end.
    uint32_t Take(uint32_t count) {
        uint32_t value = 0;
        for (; count; --count, ++position_) {
            const uint64_t byte = position_ / 8;
            value =
                value << 1 | (byte < bytes_.size() ? bytes_[byte] >> (7 - position_ % 8) & 1 : 0);
        }
        return value;
    }
    uint64_t GetPosition() const { return position_; }
    bool IsPastEnd() const { return position_ > 8 * uint64_t{bytes_.size()}; }

    template <class Value>
    void Code(Value& value, uint32_t bits) {
        value = Value(Take(bits));
    }
    // Counts the bits before the first that is `stop`; there are `most` at most.
    void CodeRun(uint32_t& length, bool stop, uint32_t most) {
        for (length = 0; length < most && (Take(1) == 1) != stop; ++length) {
        }
    }

private:
    std::span<const uint8_t> bytes_;
    uint64_t position_;
};

class CBitWriter {
public:
    void Put(uint32_t value, uint32_t count) {
        for (; count; --count, ++position_) {
            if (position_ % 8 == 0)
                bytes_.push_back(0);
            bytes_.back() |= (value >> (count - 1) & 1) << (7 - position_ % 8);
        }
    }
    void Append(CBitReader bits, uint64_t count) {
        for (; count; --count)
            Put(bits.Take(1), 1);
    }
    uint64_t GetPosition() const { return position_; }
    // Ends with a one and zeros up to the next byte.
    std::vector<uint8_t> Finish() {
        Put(1, 1);
        return bytes_;
    }

    template <class Value>
    void Code(const Value& value, uint32_t bits) {
        Put(uint32_t(value), bits);
    }
    void CodeRun(uint32_t length, bool stop, uint32_t most) {
        for (uint32_t i = 0; i < length; ++i)
            Put(!stop, 1);
        if (length < most)
            Put(stop, 1);
    }

private:
    std::vector<uint8_t> bytes_;
    uint64_t position_ = 0;
};

// Bytes as they stand between start codes: no three of them look like one.
std::vector<uint8_t> Escape(std::span<const uint8_t> bytes);
std::vector<uint8_t> Unescape(std::span<const uint8_t> bytes);

} // namespace sim::vc1
