// The bits of headers, from the highest of each byte on. Reader and writer have the same functions,
// so that one description of a header serves for both: the reader changes the values that it is
// given, the writer doesn't.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace sim {

class CBitReader {
public:
    static constexpr bool kReads = true;

    explicit CBitReader(std::span<const uint8_t> bytes, size_t firstBit = 0)
        : bytes_(bytes), at_(firstBit) {}

    // Behind the end of the bytes, Get answers zeros.
    uint32_t Get(uint32_t count) {
        uint32_t value = 0;
        for (; count > 0; --count, ++at_)
            value =
                value << 1 | (at_ / 8 < bytes_.size() ? bytes_[at_ / 8] >> (7 - at_ % 8) & 1 : 0);
        return value;
    }
    template <class Value>
    void Fixed(Value& value, uint32_t count) {
        value = static_cast<Value>(Get(count));
    }
    template <class Value>
    void Flag(Value& value) {
        Fixed(value, 1);
    }
    // Reads an exponential Golomb code. Only damaged headers have codes so long that the writer,
    // which doubles signed numbers, would overflow.
    template <class Value>
    void Unsigned(Value& value) {
        constexpr uint32_t kMostZeros = 30;
        uint32_t zeros = 0;
        while (zeros < kMostZeros && !Get(1))
            ++zeros;
        value = static_cast<Value>((1u << zeros) - 1 + Get(zeros));
    }
    template <class Value>
    void Signed(Value& value) {
        uint32_t code;
        Unsigned(code);
        value = static_cast<Value>(code % 2 ? int32_t(code / 2 + 1) : -int32_t(code / 2));
    }

    // Reads or writes a number as so many equal bits and one of the other value, `stop`. The
    // greatest number is `most`, which has no bit `stop`.
    void Run(uint32_t& length, bool stop, uint32_t most) {
        for (length = 0; length < most && (Get(1) == 1) != stop; ++length) {
        }
    }

    size_t At() const { return at_; }
    void Skip(size_t count) { at_ += count; }
    size_t CountLeft() const { return at_ < 8 * bytes_.size() ? 8 * bytes_.size() - at_ : 0; }
    // Whether there is anything left to read but the 1 and the zeros that end a unit.
    bool HasMore() const {
        size_t end = bytes_.size();
        while (end && !bytes_[end - 1])
            --end;
        return end && at_ < 8 * end - std::countr_zero(bytes_[end - 1]) - 1;
    }

private:
    std::span<const uint8_t> bytes_;
    size_t at_;
};

class CBitWriter {
public:
    static constexpr bool kReads = false;

    void Put(uint32_t value, uint32_t count) {
        while (count-- > 0) {
            if (at_++ % 8 == 0)
                bytes_.push_back(0);
            bytes_.back() |= (value >> count & 1) << ((8 - at_ % 8) % 8);
        }
    }
    void Fixed(uint32_t value, uint32_t count) { Put(value, count); }
    void Flag(bool value) { Put(value, 1); }
    void Unsigned(uint32_t value) {
        const uint32_t length = std::bit_width(value + 1);
        Put(0, length - 1);
        Put(value + 1, length);
    }
    void Signed(int32_t value) { Unsigned(value > 0 ? 2 * value - 1 : -2 * value); }

    void Run(uint32_t length, bool stop, uint32_t most) {
        for (uint32_t i = 0; i < length; ++i)
            Put(!stop, 1);
        if (length < most)
            Put(stop, 1);
    }

    void Append(CBitReader bits, size_t count) {
        for (; count > 0; --count)
            Put(bits.Get(1), 1);
    }
    // Appends bytes, from bit `firstBit` to their end.
    void Append(std::span<const uint8_t> bytes, uint32_t firstBit) {
        if (bytes.empty())
            return;
        Put(bytes[0], 8 - firstBit);
        if (at_ % 8 == 0) {
            bytes_.insert(bytes_.end(), bytes.begin() + 1, bytes.end());
            at_ += 8 * (bytes.size() - 1);
            return;
        }
        for (const uint8_t byte : bytes.subspan(1))
            Put(byte, 8);
    }
    void Align() { Put(0, (8 - at_ % 8) % 8); }
    void AlignWithOnes() { Put(0xFF, (8 - at_ % 8) % 8); }
    // Ends the unit with a 1 and zeros.
    const std::vector<uint8_t>& Close() {
        Put(1, 1);
        Align();
        return bytes_;
    }

    size_t At() const { return at_; }
    const std::vector<uint8_t>& Bytes() const { return bytes_; }

private:
    std::vector<uint8_t> bytes_;
    size_t at_ = 0;
};

} // namespace sim
