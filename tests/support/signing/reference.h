// The other library, as a second opinion on every number, point and signature, and the random input
// for both.
#pragma once

#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/obj_mac.h>

#include <algorithm>
#include <memory>
#include <ostream>
#include <random>
#include <span>
#include <vector>

#include "crypto/ec_curve.h"

namespace reference {

// Makes a deleter type of a C function, so that a unique_ptr needs no room for a function pointer.
template <auto kFree>
struct Free {
    void operator()(auto* object) const { kFree(object); }
};

// A number of the other library.
class Number {
public:
    Number() : value_(BN_new()) {}
    explicit Number(uint32_t value) : Number() { BN_set_word(value_.get(), value); }
    explicit Number(std::span<const uint32_t> words) : Number() {
        // The least significant word comes first. The words are read as little-endian bytes, so
        // this holds on a little-endian machine only.
        BN_lebin2bn(reinterpret_cast<const unsigned char*>(words.data()),
            static_cast<int>(words.size_bytes()), value_.get());
    }
    explicit Number(const crypto::BigNum& number)
        : Number(std::span<const uint32_t>(number.digits, number.length)) {
        // The digits give only the magnitude, so the sign is set afterwards.
        BN_set_negative(value_.get(), number.isNegative);
    }
    Number(const Number& other) : value_(BN_dup(other)) {}
    Number& operator=(const Number& other) {
        BN_copy(value_.get(), other);
        return *this;
    }

    operator BIGNUM*() { return value_.get(); }
    // Lets a Number stand directly in the library's calls; it still owns the value.
    operator const BIGNUM*() const { return value_.get(); }

    friend bool operator==(const Number& a, const Number& b) { return BN_cmp(a, b) == 0; }
    friend std::ostream& operator<<(std::ostream& out, const Number& number) {
        // The library allocates the text, so its own function must free it.
        const std::unique_ptr<char, void (*)(char*)> digits(
            BN_bn2hex(number), [](char* text) { OPENSSL_free(text); });
        return out << digits.get();
    }

private:
    std::unique_ptr<BIGNUM, Free<BN_free>> value_;
};

// One scratch context for all callers. A BN_CTX must not be used by two threads at once.
inline BN_CTX* Context() {
    static const std::unique_ptr<BN_CTX, Free<BN_CTX_free>> context(BN_CTX_new());
    return context.get();
}

// Numbers of words that carry, borrow and compare equal more often than random ones would.
class Random {
public:
    explicit Random(uint32_t seed) : engine_(seed) {}

    // The limit must not be 0.
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(engine_() % limit); }
    uint32_t Word() {
        constexpr uint32_t kEdges[] = {0, 0, 1, 0x7FFFFFFF, 0x80000000, UINT32_MAX, UINT32_MAX};
        // Half the words are random. 0 and UINT32_MAX stand twice among the seven edges, so each
        // makes up about 1/2 * 2/7 = 1/7 of all words.
        return Below(2) ? static_cast<uint32_t>(engine_()) : kEdges[Below(std::size(kEdges))];
    }
    std::vector<uint32_t> Words(size_t count) {
        std::vector<uint32_t> words(count);
        for (uint32_t& word : words)
            word = Word();
        return words;
    }
    // Of 1 to mostWords words, of either sign.
    void Fill(crypto::BigNum& number, int mostWords) {
        // Drawn in a statement of its own, because the order in which arguments are evaluated is
        // open and a seed must give the same numbers everywhere.
        const bool isNegative = Below(2);
        crypto::BigNumSetWords(isNegative, Words(1 + Below(mostWords)), number);
    }
    // From 0 to limit - 1.
    void FillBelow(crypto::BigNum& number, const crypto::BigNum& limit) {
        // Takes as many words as the limit has and reduces them. The limit must not be zero, nor
        // be the same object as number, which is overwritten first.
        crypto::BigNumSetWords(false, Words(limit.length), number);
        crypto::BigNumMod(number, limit, number);
    }

private:
    std::mt19937_64 engine_;
};

} // namespace reference
