// Where an instruction keeps its operands of one kind.
//
// The first few slots lie in the instruction itself, so that ordinary instructions need no heap;
// the rest lie in one block that the slots own.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

#include "services/program_allocator.h"

namespace Dovr3D {

template <class Slot, uint32_t kInlineCount>
class COperandSlots {
    static_assert(std::is_trivially_copyable_v<Slot>);

public:
    COperandSlots() = default;
    ~COperandSlots() { FreeMemory(overflow_); }
    COperandSlots(COperandSlots&& other) noexcept
        : overflow_(std::exchange(other.overflow_, nullptr)),
          capacity_(std::exchange(other.capacity_, kInlineCount)), touched_(other.touched_) {
        std::copy_n(other.slots_, kInlineCount, slots_);
    }
    COperandSlots& operator=(const COperandSlots&) = delete;

    uint32_t GetCapacity() const { return capacity_; }

    // Goes back to the inline slots, all of them default.
    void Reset() {
        if (overflow_) [[unlikely]] {
            FreeMemory(overflow_);
            overflow_ = nullptr;
        }
        capacity_ = kInlineCount;
        std::fill_n(slots_, touched_, Slot{});
        touched_ = 0;
    }

    // Sets the number of slots; those past the inline ones begin as default. False when memory ran
    // out: the inline slots are then all there is.
    bool Allocate(uint32_t count);

    // Takes over count and contents. False when memory ran out, as with Allocate.
    bool CopyFrom(const COperandSlots& other);

    // Reads a slot. Past the capacity that is a default one.
    const Slot& operator[](uint32_t index) const {
        static constexpr Slot kDefault{};
        if (index >= capacity_) [[unlikely]]
            return kDefault;
        return index < kInlineCount ? slots_[index] : overflow_[index - kInlineCount];
    }

    // Null for an index past the capacity.
    Slot* Find(uint32_t index) {
        if (index >= capacity_) [[unlikely]]
            return nullptr;
        if (index >= kInlineCount) [[unlikely]]
            return &overflow_[index - kInlineCount];
        touched_ = std::max(touched_, index + 1);
        return &slots_[index];
    }

    // Gives a slot to write to. Past the capacity that is the first one.
    Slot& operator[](uint32_t index) {
        if (Slot* slot = Find(index)) [[likely]]
            return *slot;
        touched_ = std::max(touched_, 1u);
        return slots_[0];
    }

private:
    Slot slots_[kInlineCount]{};
    Slot* overflow_ = nullptr;
    uint32_t capacity_ = kInlineCount;
    // The inline slots from this one on are as the last reset left them, so the next one need not
    // touch them.
    uint32_t touched_ = 0;
};

template <class Slot, uint32_t kInlineCount>
bool COperandSlots<Slot, kInlineCount>::Allocate(uint32_t count) {
    FreeMemory(overflow_);
    overflow_ = nullptr;
    capacity_ = kInlineCount;
    if (count > kInlineCount) {
        const uint32_t overflowCount = count - kInlineCount;
        overflow_ = static_cast<Slot*>(AllocateMemory(0, uint64_t{overflowCount} * sizeof(Slot)));
        if (!overflow_)
            return false;
        std::uninitialized_fill_n(overflow_, overflowCount, Slot{});
    }
    capacity_ = count;
    return true;
}

template <class Slot, uint32_t kInlineCount>
bool COperandSlots<Slot, kInlineCount>::CopyFrom(const COperandSlots& other) {
    if (!Allocate(other.capacity_))
        return false;
    std::copy_n(other.slots_, kInlineCount, slots_);
    touched_ = other.touched_;
    if (capacity_ > kInlineCount)
        std::copy_n(other.overflow_, capacity_ - kInlineCount, overflow_);
    return true;
}

} // namespace Dovr3D
