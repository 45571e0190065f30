/*
 * Adds, subtracts, multiplies, shifts and divides arrays of 32-bit words, carrying in 64 bits from
 * one word to the next. AddWords and SubtractWords with one count leave the last carry or borrow
 * to the caller; those with two counts build on them and answer a length. WordArrayMul is made of
 * rows of AddMultiple, and DivideWords shifts its operands into arrays of its own, then finds each
 * word of the quotient with an estimate, SubtractMultiple and, if needed, AddWords.
 */
#include "crypto/word_arithmetic.h"

#include <algorithm>
#include <bit>

namespace crypto {

int BitLengthOfWords(const uint32_t* words, int count) {
    const int length = LengthOfWords(words, count);
    // For zero the length is 1 and its word has 32 leading zeros, which gives 0; {0, 5} gives 64 -
    // 29 = 35. The count must be at least 1.
    return 32 * length - std::countl_zero(words[length - 1]);
}

int CompareWords(const uint32_t* a, const uint32_t* b, int count) {
    for (int i = count - 1; i >= 0; --i) {
        if (a[i] != b[i])
            return a[i] < b[i] ? -1 : 1;
    }
    return 0;
}

int CompareWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount) {
    aCount = LengthOfWords(a, aCount);
    bCount = LengthOfWords(b, bCount);
    return aCount != bCount ? aCount - bCount : CompareWords(a, b, aCount);
}

uint32_t AddWords(const uint32_t* a, const uint32_t* b, uint32_t* sum, int count) {
    uint64_t carry = 0;
    for (int i = 0; i < count; ++i) {
        carry += uint64_t{a[i]} + b[i];
        sum[i] = static_cast<uint32_t>(carry);
        carry >>= 32;
    }
    return static_cast<uint32_t>(carry);
}

uint32_t SubtractWords(const uint32_t* a, const uint32_t* b, uint32_t* difference, int count) {
    uint32_t borrow = 0;
    for (int i = 0; i < count; ++i) {
        // A negative result wraps around 2^64 and so sets bit 63: 0 - 1 leaves the word 0xFFFFFFFF
        // and a borrow of 1.
        const uint64_t word = uint64_t{a[i]} - b[i] - borrow;
        difference[i] = static_cast<uint32_t>(word);
        borrow = word >> 63;
    }
    return borrow;
}

int AddWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* sum) {
    if (aCount < bCount) {
        std::swap(a, b);
        std::swap(aCount, bCount);
    }
    uint64_t carry = AddWords(a, b, sum, bCount);
    for (int i = bCount; i < aCount; ++i) {
        carry += a[i];
        sum[i] = static_cast<uint32_t>(carry);
        carry >>= 32;
    }
    if (carry)
        sum[aCount++] = static_cast<uint32_t>(carry);
    return LengthOfWords(sum, aCount);
}

int SubtractWords(
    const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* difference) {
    // If b has more words than a, those are zero, because a is not less than b.
    const int common = std::min(aCount, bCount);
    uint32_t borrow = SubtractWords(a, b, difference, common);
    for (int i = common; i < aCount; ++i) {
        difference[i] = a[i] - borrow;
        borrow = borrow && a[i] == 0;
    }
    return LengthOfWords(difference, aCount);
}

uint32_t AddMultiple(const uint32_t* a, int count, uint32_t factor, uint32_t* sum) {
    uint64_t carry = 0;
    for (int i = 0; i < count; ++i) {
        // This cannot overflow: (2^32 - 1)^2 + 2 * (2^32 - 1) is just 2^64 - 1.
        carry += uint64_t{a[i]} * factor + sum[i];
        sum[i] = static_cast<uint32_t>(carry);
        carry >>= 32;
    }
    return static_cast<uint32_t>(carry);
}

uint32_t SubtractMultiple(const uint32_t* a, int count, uint32_t factor, uint32_t* difference) {
    uint64_t borrow = 0;
    for (int i = 0; i < count; ++i) {
        borrow += uint64_t{a[i]} * factor;
        const uint32_t word = static_cast<uint32_t>(borrow);
        // The comparison must see the word before the subtraction below changes it.
        borrow = (borrow >> 32) + (difference[i] < word);
        difference[i] -= word;
    }
    return static_cast<uint32_t>(borrow);
}

void WordArrayMul(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* product) {
    std::fill_n(product, aCount + bCount, 0u);
    // Row i ends in word i + aCount, which no earlier row has reached, so its last carry is stored
    // there and not added.
    for (int i = 0; i < bCount; ++i)
        product[i + aCount] = AddMultiple(a, aCount, b[i], product + i);
}

int ShiftWordsLeft(const uint32_t* words, int count, int bits, uint32_t* shifted) {
    // The bits that leave a word are taken from 64 bits, where a shift by 0 is no special case.
    uint32_t spilled = 0;
    for (int i = 0; i < count; ++i) {
        const uint64_t word = uint64_t{words[i]} << bits | spilled;
        shifted[i] = static_cast<uint32_t>(word);
        spilled = static_cast<uint32_t>(word >> 32);
    }
    if (spilled)
        shifted[count++] = spilled;
    return count;
}

int ShiftWordsRight(const uint32_t* words, int count, int bits, uint32_t* shifted) {
    for (int i = 0; i < count; ++i) {
        const uint64_t above = i + 1 < count ? words[i + 1] : 0;
        shifted[i] = static_cast<uint32_t>((above << 32 | words[i]) >> bits);
    }
    return count > 1 && shifted[count - 1] == 0 ? count - 1 : count;
}

namespace {

// Division by a single word; answers the remainder.
uint32_t DivideByWord(const uint32_t* a, int count, uint32_t divisor, uint32_t* quotient) {
    uint64_t rest = 0;
    for (int i = count - 1; i >= 0; --i) {
        // What is left from the word above is less than the divisor, so the quotient of both words
        // together fits in 32 bits.
        rest = rest << 32 | a[i];
        if (quotient)
            quotient[i] = static_cast<uint32_t>(rest / divisor);
        rest %= divisor;
    }
    return static_cast<uint32_t>(rest);
}

// One word of the quotient, at most one too large: from the top three words of what is left of the
// dividend (top[0] is the highest that `divisor` reaches) and the top two of the divisor.
uint64_t EstimateQuotient(const uint32_t* top, uint32_t divisorHigh, uint32_t divisorLow) {
    const uint64_t high = uint64_t{top[0]} << 32 | top[-1];
    uint64_t quotient = high / divisorHigh;
    uint64_t rest = high % divisorHigh;
    // The second word of the divisor corrects the estimate. Once rest reaches 2^32, the product
    // can no longer exceed the right side, and the shift would lose the top bit of rest, so the
    // loop ends.
    while (quotient >> 32 || quotient * divisorLow > (rest << 32 | top[-2])) {
        --quotient;
        rest += divisorHigh;
        if (rest >> 32)
            break;
    }
    return quotient;
}

} // namespace

void DivideWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* quotient,
    uint32_t* remainder) {
    if (bCount == 1) {
        *remainder = DivideByWord(a, aCount, *b, quotient);
        return;
    }
    if (aCount < bCount) {
        std::fill_n(std::copy_n(a, aCount, remainder), bCount - aCount, 0u);
        if (quotient)
            std::fill_n(quotient, aCount, 0u);
        return;
    }

    // Knuth's algorithm D. The estimate is close only when the divisor's top bit is set.
    uint32_t divisor[kMostWords];
    uint32_t rest[kMostWords + 1];
    // With a top word of 0x00010000 this is 15. A top word of zero would give 32, which the shifts
    // do not allow.
    const int shift = std::countl_zero(b[bCount - 1]);
    ShiftWordsLeft(b, bCount, shift, divisor);
    // ShiftWordsLeft writes this word only when bits spill into it, but the first estimate reads
    // it in any case.
    rest[aCount] = 0;
    ShiftWordsLeft(a, aCount, shift, rest);
    if (quotient)
        std::fill_n(quotient, aCount, 0u);
    for (int i = aCount - bCount; i >= 0; --i) {
        uint32_t& top = rest[i + bCount];
        auto word =
            static_cast<uint32_t>(EstimateQuotient(&top, divisor[bCount - 1], divisor[bCount - 2]));
        const uint32_t borrow = SubtractMultiple(divisor, bCount, word, rest + i);
        // If the borrow exceeds the top word, the estimate was one too large, and the divisor is
        // added back once. The carry of that addition makes up for the missing 1, so top ends as
        // zero either way.
        if (top < borrow) {
            --word;
            top += AddWords(rest + i, divisor, rest + i, bCount);
        }
        top -= borrow;
        if (quotient)
            quotient[i] = word;
    }
    ShiftWordsRight(rest, bCount, shift, remainder);
}

} // namespace crypto
