// What plug-ins and standalone kernels have in common: a package that is read with care, surfaces
// of the client's own, taps for the scaler, and messages that tell the client the reason of a
// failure.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

#include "media/hw/common/scaler_tables.h"
#include "media/os/media_heap.h"
#include "media/os/os_resource.h"
#include "media/vp/plugins/plugin_interface.h"

namespace Media {

// Writes the text into the buffer, which it fills up with zeros. A text that doesn't fit is cut.
void MediaOs_FormatString(std::span<char> buffer, const char* format, va_list arguments);

// Reads a package. What lies outside it is empty or zero, and makes the reader unsound for good.
class CPackageReader {
public:
    explicit CPackageReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool IsSound() const { return isSound_; }
    void Require(bool condition) { isSound_ &= condition; }
    uint64_t GetPosition() const { return position_; }
    void Seek(uint64_t position) { position_ = position; }

    std::span<const uint8_t> GetBytes(uint64_t offset, uint64_t size) {
        Require(offset <= bytes_.size() && size <= bytes_.size() - offset);
        return isSound_ ? bytes_.subspan(offset, size) : std::span<const uint8_t>();
    }
    std::span<const uint8_t> Take(uint64_t size) {
        position_ += size;
        return GetBytes(position_ - size, size);
    }
    template <class Value = uint32_t>
    Value Read() {
        Value value{};
        if (const auto bytes = Take(sizeof value); isSound_)
            std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }

private:
    std::span<const uint8_t> bytes_;
    uint64_t position_ = 0;
    bool isSound_ = true;
};

// Owns a row of objects, which never move.
template <class Object>
class CObjectArray : public std::span<Object> {
public:
    CObjectArray() = default;
    CObjectArray(const CObjectArray&) = delete;
    ~CObjectArray() {
        std::ranges::destroy(*this);
        MediaOs_FreeMemory(this->data());
    }

    // To be called once. False when memory ran out.
    bool Allocate(uint32_t count) {
        if (void* block = count ? MediaOs_AllocMemory(uint64_t{count} * sizeof(Object)) : nullptr) {
            std::span<Object>::operator=({static_cast<Object*>(block), count});
            std::uninitialized_value_construct(this->begin(), this->end());
        }
        return this->size() == count;
    }
};

// Invalid for a format that clients' surfaces can't have.
EMediaFormat GetMediaFormat(DpiSurfaceFormat format);
// The surface's size without padding. No initial data is as large as a size beyond 32 bits.
uint64_t GetPackedSize(const DpiSurfaceDesc& surface);
HRESULT CreateClientSurface(
    CMediaDevice& device, const DpiSurfaceDesc& description, COwnedSurface& surface);
HRESULT WriteClientSurface(const MediaOsSurface& surface, const void* data, uint32_t size);

inline constexpr uint32_t kLumaCoefficientBytes = 2 * sizeof(SScalerTaps::luma);
inline constexpr uint32_t kChromaCoefficientBytes = 2 * sizeof(SScalerTaps::chroma);
static_assert(kLumaCoefficientBytes == 1088 && kChromaCoefficientBytes == 544);

// Copies an argument of luma or chroma coefficients whose size has been checked.
void CopyCoefficients(const DpiArg& argument, SScalerTaps& horizontal, SScalerTaps& vertical);

} // namespace Media
