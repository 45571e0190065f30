// Appends commands to a buffer and never writes past its end.
//
// A write that doesn't fit writes nothing, and neither does any after it: a sequence is written
// without tests, and Fits is asked once at its end.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

namespace V6HDL {

class CCommandWriter {
public:
    CCommandWriter() = default;
    explicit CCommandWriter(std::span<uint8_t> buffer, uint32_t offset = 0)
        : buffer_(buffer), offset_(offset), fits_(offset <= buffer.size()) {}

    template <class... Packets>
    bool Write(const Packets&... packets) {
        static_assert((std::is_trivially_copyable_v<Packets> && ...));
        static_assert(((sizeof(Packets) % sizeof(uint32_t) == 0) && ...));
        return (WriteBytes(&packets, sizeof packets) && ...);
    }
    bool WriteBytes(const void* bytes, size_t size) {
        if (uint8_t* place = Skip(size); place && size)
            std::memcpy(place, bytes, size);
        return fits_;
    }
    // Writes zeros, which the GPU reads as idle commands. They can also fill up the data behind a
    // command.
    bool WriteZeros(size_t size) {
        if (uint8_t* place = Skip(size); place && size)
            std::memset(place, 0, size);
        return fits_;
    }
    // Leaves bytes for the caller to fill. Answers where they begin, or null if they don't fit.
    uint8_t* Skip(size_t size) {
        fits_ = fits_ && size <= buffer_.size() - offset_;
        if (!fits_)
            return nullptr;
        offset_ += size;
        return buffer_.data() + offset_ - size;
    }

    bool Fits() const { return fits_; }
    // The bytes written so far. Patch entries count from the start of the buffer, too.
    uint32_t GetOffset() const { return offset_; }
    uint32_t GetRemaining() const { return fits_ ? buffer_.size() - offset_ : 0; }
    // Makes Fits answer false: the caller can't write a command, for a reason other than its size.
    void Fail() { fits_ = false; }

protected:
    std::span<uint8_t> buffer_;
    uint32_t offset_ = 0;
    bool fits_ = false;
};

} // namespace V6HDL
