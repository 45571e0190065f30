/*
 * Turns a secret key into a reproducible stream of numbers. Each round hashes the sum of key and
 * seed with one SHA-1 compression, reduces the hash by the modulus and adds the result back to the
 * key, so the next round starts from a different key. RandomGenerate checks the state once and
 * then draws rounds until the words are full. RandomGenerateBits builds on it, and
 * RandomGenerateBigNum on that. Only the key changes between rounds, so equal states give equal
 * numbers.
 */
#include "crypto/fips186_random.h"

#include <algorithm>

#include "crypto/byte_strings.h"

namespace crypto {

namespace {

// A mask of the bits that a number of so many bits has in its last word.
constexpr uint32_t TopWordMask(int bits) {
    // Needs at least one bit. For 40 bits the shift is 31 - 39 % 32 = 24, which leaves 0xFF; for
    // 160 it is 0, which leaves the whole word.
    return UINT32_MAX >> (31 - (bits - 1) % 32);
}

// The bounds keep the top word of the key within its array and the hashed bytes within one SHA-1
// block.
bool IsUsable(const RandomGenerator& generator) {
    return generator.keyBits >= RandomGenerator::kFewestKeyBits &&
           generator.keyBits <= RandomGenerator::kMostKeyBits &&
           std::ranges::any_of(generator.modulus, [](uint32_t word) { return word != 0; });
}

void Add(const RandomGenerator::Key& addend, RandomGenerator::Key& sum) {
    AddWords(sum.data(), addend.data(), sum.data(), static_cast<int>(sum.size()));
}

RandomGenerator::Output NextOutput(RandomGenerator& generator) {
    // Sums may carry beyond the key; its words above the top one are never read.
    const int topWord = (generator.keyBits - 1) / 32;
    const uint32_t topWordMask = TopWordMask(generator.keyBits);
    RandomGenerator::Key value = generator.key;
    Add(generator.seed, value);
    // Drops the carry, so that the sum is taken modulo 2^keyBits.
    value[topWord] &= topWordMask;

    std::array<uint8_t, kSha1BlockSize> bytes;
    const auto block = std::span(bytes).first((generator.keyBits + 7) / 8);
    [[maybe_unused]] const bool fits = WordsToBytesBE(block, std::span(value).first(topWord + 1));
    const RandomGenerator::Output hash = RandomGeneratorG(generator.chainingValue, block);

    const RandomGenerator::Output& modulus = generator.modulus;
    const int modulusLength = LengthOfWords(modulus.data(), static_cast<int>(modulus.size()));
    RandomGenerator::Output output{};
    DivideWords(hash.data(), static_cast<int>(hash.size()), modulus.data(), modulusLength, nullptr,
        output.data());

    RandomGenerator::Key step{};
    // The output is widened with zeros to the key's size, since Add works on whole keys.
    std::ranges::copy(output, step.begin());
    Add(step, generator.key);
    // With this the key becomes key + output + 1 modulo 2^keyBits, so it moves on even when the
    // output is 0.
    Add({1}, generator.key);
    generator.key[topWord] &= topWordMask;
    return output;
}

} // namespace

RandomGenerator::Output RandomGeneratorG(
    const Sha1State& chainingValue, std::span<const uint8_t> block) {
    // A shorter block is filled up with zeros alone, without the end bit and length of a full
    // SHA-1 digest.
    std::array<uint8_t, kSha1BlockSize> padded{};
    std::ranges::copy(block.first(std::min(block.size(), padded.size())), padded.begin());
    RandomGenerator::Output state = chainingValue;
    Sha1CompressBlock(padded, state);
    // SHA-1 puts its most significant word first, numbers here their least significant.
    std::ranges::reverse(state);
    return state;
}

bool RandomGenerate(std::span<uint32_t> words, RandomGenerator& generator) {
    if (!IsUsable(generator))
        return false;
    while (!words.empty()) {
        const RandomGenerator::Output output = NextOutput(generator);
        // What is left of the last output is dropped, so drawing 3 words and then 2 differs from
        // drawing 5 at once.
        const size_t taken = std::min(words.size(), output.size());
        std::copy_n(output.begin(), taken, words.begin());
        words = words.subspan(taken);
    }
    return true;
}

bool RandomGenerateBits(std::span<uint32_t> words, int bits, RandomGenerator& generator) {
    const size_t count = (bits + 31) / 32;
    if (bits <= 0 || count > words.size() || !RandomGenerate(words.first(count), generator))
        return false;
    words[count - 1] &= TopWordMask(bits);
    return true;
}

bool RandomGenerateBigNum(BigNum& number, int bits, RandomGenerator& generator) {
    uint32_t words[kMostWords];
    // The room is checked before anything is drawn, so a number that is too small leaves the key
    // as it was.
    if (bits > 32 * number.capacity || !RandomGenerateBits(words, bits, generator))
        return false;
    const auto count = static_cast<size_t>((bits + 31) / 32);
    return BigNumSetWords(false, std::span(words).first(count), number) ==
           ArithmeticStatus::Success;
}

} // namespace crypto
