/*
 * Random words are compared with a second implementation of the same steps on OpenSSL numbers, for
 * every supported key length. Each output changes the key for the next one, so the generator and
 * the reference key must advance in step, output by output. Where two calls should draw the same
 * bits, the state is copied before the first of them. The last test checks that unusable states
 * and impossible requests change nothing at the destination.
 */
#include "crypto/fips186_random.h"

#include <gtest/gtest.h>
#include <openssl/sha.h>

#include <tuple>

#include "support/signing/reference.h"

namespace crypto {
namespace {

using reference::Number;

// The algorithm once more, on numbers of the other library.
Number NextOutput(const RandomGenerator& generator, Number& key) {
    Number limit, value, hash, output;
    BN_set_bit(limit, generator.keyBits);
    // All sums with the key are taken modulo 2^keyBits, so any higher bits in the words of key or
    // seed drop out here.
    BN_mod_add(value, key, Number(generator.seed), limit, reference::Context());
    std::array<uint8_t, SHA_CBLOCK> block{};
    // The value fills the front of the block in whole bytes, 21 of them for 161 bits, and the rest
    // of the 64 bytes stays zero.
    BN_bn2binpad(value, block.data(), (generator.keyBits + 7) / 8);
    SHA_CTX context{};
    // The chaining value comes from the generator and not from the SHA-1 standard. For this reason
    // the block function is called directly, which also leaves out the usual padding with the
    // length.
    std::tie(context.h0, context.h1, context.h2, context.h3, context.h4) =
        std::tuple_cat(generator.chainingValue);
    SHA1_Transform(&context, block.data());
    for (uint32_t word : {context.h0, context.h1, context.h2, context.h3, context.h4}) {
        // The first word is the most significant, so what was collected so far moves up by 32 bits
        // before each addition.
        BN_lshift(hash, hash, 32);
        BN_add_word(hash, word);
    }
    BN_nnmod(output, hash, Number(generator.modulus), reference::Context());
    // The key becomes key + output + 1 modulo 2^keyBits. The caller's number is changed, so its
    // next call continues from there.
    BN_add(key, key, output);
    BN_add_word(key, 1);
    BN_nnmod(key, key, limit, reference::Context());
    return output;
}

RandomGenerator SomeGenerator(reference::Random& random, int keyBits) {
    RandomGenerator generator{.keyBits = keyBits};
    std::ranges::generate(generator.modulus, [&] { return random.Word(); });
    // One word with its lowest bit set is enough to keep the modulus from being zero, with which
    // nothing can be drawn.
    generator.modulus[random.Below(5)] |= 1;
    std::ranges::generate(generator.chainingValue, [&] { return random.Word(); });
    // Rounded up, 161 bits take six words.
    const auto keyWords = static_cast<size_t>((keyBits + 31) / 32);
    std::ranges::copy(random.Words(keyWords), generator.seed.begin());
    std::ranges::copy(random.Words(keyWords), generator.key.begin());
    return generator;
}

TEST(Fips186Random, AgreesWithTheSameStepsOnNumbersOfTheReference) {
    reference::Random random(107);
    for (int keyBits = RandomGenerator::kFewestKeyBits; keyBits <= RandomGenerator::kMostKeyBits;
         ++keyBits) {
        RandomGenerator generator = SomeGenerator(random, keyBits);
        Number key(generator.key);
        SCOPED_TRACE(keyBits);
        for (int i = 0; i < 5; ++i) {
            // One output has five words, so seven words take one whole output and the low two
            // words of a second. The other three are thrown away, and the next call starts with a
            // new output.
            std::array<uint32_t, 7> words;
            ASSERT_TRUE(RandomGenerate(words, generator));
            EXPECT_EQ(Number(std::span(words).first(5)), NextOutput(generator, key));
            Number second = NextOutput(generator, key);
            BN_mask_bits(second, 64);
            EXPECT_EQ(Number(std::span(words).last(2)), second);
        }
    }
}

TEST(Fips186Random, ClearsTheBitsThatWereNotAskedFor) {
    reference::Random random(108);
    RandomGenerator generator = SomeGenerator(random, 200);
    for (int bits : {1, 31, 32, 33, 160, 336}) {
        // The generator moves on with each draw, so every length gets a new copy that stands at
        // the same place.
        RandomGenerator twin = generator;
        const auto count = static_cast<size_t>((bits + 31) / 32);
        std::vector<uint32_t> words(count);
        ASSERT_TRUE(RandomGenerate(words, twin));
        Number expected(words);
        // For 33 bits two words are drawn and only the lowest bit of the second is kept. The
        // unmasked words of the copy show which bits had to be cleared.
        BN_mask_bits(expected, bits);
        BigNumHolder<11> number;
        ASSERT_TRUE(RandomGenerateBigNum(number, bits, generator));
        EXPECT_EQ(Number(number), expected) << bits;
    }
}

TEST(Fips186Random, DrawsNothingFromAStateThatCannotWork) {
    reference::Random random(109);
    const RandomGenerator good = SomeGenerator(random, 160);
    RandomGenerator states[] = {RandomGenerator(), good, good, good};
    // Each state but the first is a good one spoiled in one place: a zero modulus, or a key length
    // just outside the accepted range.
    states[1].modulus = {};
    states[2].keyBits = 159;
    states[3].keyBits = 513;
    for (RandomGenerator& state : states) {
        std::array<uint32_t, 1> words = {9};
        EXPECT_FALSE(RandomGenerate(words, state));
        EXPECT_EQ(words[0], 9u);
    }
    RandomGenerator generator = good;
    BigNumHolder<1> small(9);
    // 33 bits need two words and the number has one. A request for no bits is refused as well, and
    // the 9 stays in both cases.
    EXPECT_FALSE(RandomGenerateBigNum(small, 33, generator));
    EXPECT_FALSE(RandomGenerateBigNum(small, 0, generator));
    EXPECT_EQ(Number(small), Number(9));
}

} // namespace
} // namespace crypto
