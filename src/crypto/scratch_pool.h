// Temporary numbers for calculations that call each other.
#pragma once

#include <array>

#include "crypto/big_num_holder.h"

namespace crypto {

// Hands out the numbers of an array that belongs to someone else, and never takes one back. It is
// passed by value: a function takes what it needs from its own copy and gives that copy to those
// that it calls. Their numbers then lie behind its own, and all are free again when it returns.
template <int kWords>
class ScratchPool {
public:
    using Number = BigNumHolder<kWords>;

    template <size_t kCount>
    explicit ScratchPool(std::array<Number, kCount>& numbers)
        : next_(numbers.data()), end_(numbers.data() + kCount) {}

    // Answers null when no number is left.
    Number* Take() { return next_ == end_ ? nullptr : next_++; }

private:
    Number* next_;
    Number* end_;
};

} // namespace crypto
