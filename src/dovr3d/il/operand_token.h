// The 64-bit words that name an operand: a register number and a description of how the register is
// written or read. Both are stored as they stand in encoded instructions.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class ERegisterType : uint32_t {
    None = 0,
    Temporary = 1,
    Input = 2,
    Output = 3,
    Sampler = 4,
    Resource = 5,
    ConstantBuffer = 6,
    DirectConstant = 7, // a constant that the kernel finds in a register when it starts
    Predicate = 8,
    Immediate = 9, // the register number is the number of values, 1 or 4
    PrimitiveId = 10,
    Null = 11, // a destination that nobody reads
    Rasterizer = 12,
    PatchConstant = 13,
    OutputControlPoint = 14,
    ControlPointId = 15,
    ForkInstance = 16,
    JoinInstance = 17,
    SystemValue = 18,
    WritableResource = 19,
    GroupMemory = 20,  // shared by the thread group
    ThreadMemory = 21, // private to the thread
    ThreadId = 22,
    ThreadGroupId = 23,
    ThreadIdInGroup = 24,
    ThreadIndexInGroup = 25,
    Pointer = 26,
    GeometryInstance = 27,
    DebugValue = 29,
    PatchFactor = 30,
    Unused32 = 32,
    PixelPair = 33,
};

struct SOperandToken {
    static constexpr uint32_t kTypeMask = 0x3F;

    uint32_t number = 0;
    uint32_t bits = 0;

    constexpr SOperandToken() = default;
    constexpr SOperandToken(uint32_t registerNumber, uint32_t description)
        : number(registerNumber), bits(description) {}
    constexpr bool operator==(const SOperandToken&) const = default;

    constexpr ERegisterType GetType() const { return ERegisterType{bits & kTypeMask}; }
    constexpr void SetType(ERegisterType type) { Set(kTypeMask, static_cast<uint32_t>(type)); }

protected:
    constexpr bool HasAny(uint32_t mask) const { return (bits & mask) != 0; }
    constexpr void Set(uint32_t mask, uint32_t value) { bits = (bits & ~mask) | (value & mask); }
    constexpr void SetFlag(uint32_t mask, bool on) { Set(mask, on ? mask : 0); }
};

// The default token writes all components of a register that doesn't exist.
struct SDestinationToken : SOperandToken {
    static constexpr uint32_t kWriteMaskShift = 6;
    static constexpr uint32_t kAllComponents = 0xF; // bit 0 is x
    static constexpr uint32_t kWriteMaskMask = kAllComponents << kWriteMaskShift;
    static constexpr uint32_t kSaturate = 1 << 10;
    static constexpr uint32_t kRelativeIndex = 1 << 11;
    static constexpr uint32_t kIndexOffset = 1 << 12;

    constexpr SDestinationToken() : SOperandToken(0, kWriteMaskMask) {}
    constexpr SDestinationToken(
        ERegisterType type, uint32_t registerNumber, uint32_t writeMask = kAllComponents)
        : SOperandToken(
              registerNumber, static_cast<uint32_t>(type) | writeMask << kWriteMaskShift) {}
    constexpr bool operator==(const SDestinationToken&) const = default;

    constexpr uint32_t GetWriteMask() const { return (bits & kWriteMaskMask) >> kWriteMaskShift; }
    constexpr void SetWriteMask(uint32_t mask) { Set(kWriteMaskMask, mask << kWriteMaskShift); }
    constexpr bool IsSaturated() const { return HasAny(kSaturate); }
    constexpr void SetSaturated(bool on) { SetFlag(kSaturate, on); }
    // The value of an index register is added to the register number.
    constexpr bool HasRelativeIndex() const { return HasAny(kRelativeIndex); }
    constexpr void SetHasRelativeIndex(bool on) { SetFlag(kRelativeIndex, on); }
    // A number that stands in the instruction is added to the register number.
    constexpr bool HasIndexOffset() const { return HasAny(kIndexOffset); }
    constexpr void SetHasIndexOffset(bool on) { SetFlag(kIndexOffset, on); }
};
static_assert(sizeof(SDestinationToken) == 8);

// A register that is read: as a source, as the predicate, or as the index register of a relative
// index. The default token reads nothing, component by component.
//
// A source has up to two index dimensions, each made of an index register, a number that stands in
// the instruction, or both. Flat register files add the first dimension to the register number; a
// constant buffer finds its element by it.
struct SSourceToken : SOperandToken {
    // Which component of the register each component of the result takes: two bits each, x lowest.
    static constexpr uint32_t kIdentitySwizzle = 0xE4;
    static constexpr uint32_t ReplicatingSwizzle(uint32_t component) { return component * 0x55; }

    static constexpr uint32_t kSwizzleShift = 6;
    static constexpr uint32_t kSwizzleMask = 0xFF << kSwizzleShift;
    static constexpr uint32_t kNegate = 1 << 14;
    static constexpr uint32_t kAbsolute = 1 << 15; // taken before the sign is changed
    static constexpr uint32_t kTexelOffsets = 1 << 16;
    static constexpr uint32_t kRelativeIndex = 1 << 17;
    static constexpr uint32_t kIndexOffset = 1 << 18;
    static constexpr uint32_t kSecondRelativeIndex = 1 << 19;
    static constexpr uint32_t kSecondIndexOffset = 1 << 20;

    constexpr SSourceToken() : SOperandToken(0, kIdentitySwizzle << kSwizzleShift) {}
    constexpr SSourceToken(
        ERegisterType type, uint32_t registerNumber, uint32_t swizzle = kIdentitySwizzle)
        : SOperandToken(registerNumber, static_cast<uint32_t>(type) | swizzle << kSwizzleShift) {}
    constexpr bool operator==(const SSourceToken&) const = default;

    constexpr uint32_t GetSwizzle() const { return (bits & kSwizzleMask) >> kSwizzleShift; }
    constexpr void SetSwizzle(uint32_t swizzle) { Set(kSwizzleMask, swizzle << kSwizzleShift); }
    constexpr uint32_t GetSelector(uint32_t component) const {
        return GetSwizzle() >> 2 * component & 3;
    }
    // All components of the result take the same component of the register.
    constexpr bool IsReplicating() const {
        return GetSwizzle() == ReplicatingSwizzle(GetSelector(0));
    }
    constexpr bool IsNegated() const { return HasAny(kNegate); }
    constexpr void SetNegated(bool on) { SetFlag(kNegate, on); }
    constexpr bool IsAbsolute() const { return HasAny(kAbsolute); }
    constexpr void SetAbsolute(bool on) { SetFlag(kAbsolute, on); }
    constexpr bool HasTexelOffsets() const { return HasAny(kTexelOffsets); }
    constexpr void SetHasTexelOffsets(bool on) { SetFlag(kTexelOffsets, on); }
    constexpr bool HasRelativeIndex() const { return HasAny(kRelativeIndex); }
    constexpr void SetHasRelativeIndex(bool on) { SetFlag(kRelativeIndex, on); }
    // For an index register: a number is added to the register's value.
    constexpr bool HasIndexOffset() const { return HasAny(kIndexOffset); }
    constexpr void SetHasIndexOffset(bool on) { SetFlag(kIndexOffset, on); }
    constexpr bool HasSecondRelativeIndex() const { return HasAny(kSecondRelativeIndex); }
    constexpr void SetHasSecondRelativeIndex(bool on) { SetFlag(kSecondRelativeIndex, on); }
    constexpr bool HasIndexOrOffsets() const {
        return HasAny(kTexelOffsets | kRelativeIndex | kIndexOffset | kSecondRelativeIndex |
                      kSecondIndexOffset);
    }
    constexpr bool HasSecondIndexOffset() const { return HasAny(kSecondIndexOffset); }
    constexpr void SetHasSecondIndexOffset(bool on) { SetFlag(kSecondIndexOffset, on); }
};
static_assert(sizeof(SSourceToken) == 8);

} // namespace Dovr3D
