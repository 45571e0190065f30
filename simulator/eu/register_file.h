// All registers of a thread, as bytes in one row: general, message and architecture registers.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>

namespace eu {

// The kinds of registers, with the numbers that instructions have for them.
enum class EFile : uint8_t { Architecture, General, Message, Immediate };

struct SRegister {
    EFile file;
    uint8_t number;
    bool operator==(const SRegister&) const = default;
};

constexpr SRegister R(uint32_t number) {
    return {EFile::General, uint8_t(number)};
}
// Message registers exist on generation 6 alone.
constexpr SRegister M(uint32_t number) {
    return {EFile::Message, uint8_t(number)};
}

inline constexpr SRegister kNull = {EFile::Architecture, 0x00};
inline constexpr SRegister kAddress = {EFile::Architecture, 0x10};
inline constexpr SRegister kAccumulator0 = {EFile::Architecture, 0x20};
inline constexpr SRegister kAccumulator1 = {EFile::Architecture, 0x21};
inline constexpr SRegister kFlag0 = {EFile::Architecture, 0x30};
inline constexpr SRegister kFlag1 = {EFile::Architecture, 0x31}; // exists from generation 7 on
inline constexpr SRegister kChannelEnable = {EFile::Architecture, 0x40};
inline constexpr SRegister kStackPointer = {EFile::Architecture, 0x60};
inline constexpr SRegister kState = {EFile::Architecture, 0x70};
inline constexpr SRegister kControl = {EFile::Architecture, 0x80};
// This bit of kControl switches on the rules of the old shader models. The mathematical functions
// then ignore the sign where it would give no number, and answer the greatest float in place of
// infinity.
inline constexpr uint32_t kLegacyFloats = 1;
inline constexpr SRegister kNotification = {EFile::Architecture, 0x90};
inline constexpr SRegister kInstructionPointer = {EFile::Architecture, 0xA0};
inline constexpr SRegister kThreadDependency = {EFile::Architecture, 0xB0};
inline constexpr SRegister kTimestamp = {EFile::Architecture, 0xC0};

inline constexpr uint32_t kRegisterSize = 32;
inline constexpr uint32_t kGeneralCount = 128;
inline constexpr uint32_t kMessageCount = 24;
inline constexpr uint32_t kArchitectureCount = 256;

class CRegisterFile {
public:
    // Answers where a register begins among the bytes of all registers. An architecture register
    // has 32 bytes here, however few of them the hardware has; so a write of more lanes than it
    // holds does no harm.
    static constexpr uint32_t GetOffset(SRegister at) {
        switch (at.file) {
        case EFile::General:
            return at.number * kRegisterSize;
        case EFile::Message:
            return (kGeneralCount + at.number) * kRegisterSize;
        default:
            return (kGeneralCount + kMessageCount + at.number) * kRegisterSize;
        }
    }

    template <class T>
    T Read(uint32_t offset) const {
        T value;
        std::memcpy(&value, &bytes_[offset], sizeof(T));
        return value;
    }
    template <class T>
    void Write(uint32_t offset, T value) {
        std::memcpy(&bytes_[offset], &value, sizeof(T));
    }

    uint8_t* GetBytes(uint32_t offset) { return &bytes_[offset]; }
    const uint8_t* GetBytes(uint32_t offset) const { return &bytes_[offset]; }

    // The upper part of an integer product, beyond the 32 bits that a reader of the accumulator
    // sees.
    uint32_t& GetAccumulatorHigh(uint32_t offset) {
        return accumulatorHigh_[(offset - GetOffset(kAccumulator0)) / sizeof(uint32_t)];
    }

private:
    alignas(8) std::array<uint8_t,
        (kGeneralCount + kMessageCount + kArchitectureCount) * kRegisterSize> bytes_{};
    std::array<uint32_t, 2 * kRegisterSize / sizeof(uint32_t)> accumulatorHigh_{};
};

} // namespace eu
