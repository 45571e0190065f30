// Walking the members of a small set that is kept as a mask.
#pragma once

#include <bit>
#include <cstdint>

// The numbers of the bits that are set, lowest first: for (uint32_t stream : CEachBit(streams))
class CEachBit {
public:
    constexpr explicit CEachBit(uint32_t mask) : rest_(mask) {}

    constexpr CEachBit begin() const { return *this; }
    constexpr CEachBit end() const { return CEachBit(0); }
    constexpr uint32_t operator*() const { return std::countr_zero(rest_); }
    constexpr void operator++() { rest_ &= rest_ - 1; }
    constexpr bool operator==(const CEachBit&) const = default;

private:
    uint32_t rest_;
};
