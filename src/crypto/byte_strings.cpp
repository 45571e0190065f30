#include "crypto/byte_strings.h"

#include <algorithm>

#include "crypto/word_arithmetic.h"

namespace crypto {

int WordsFromBytesBE(std::span<uint32_t> words, std::span<const uint8_t> bytes) {
    const size_t count = std::max<size_t>((bytes.size() + 3) / 4, 1);
    if (words.size() < count)
        return 0;
    std::fill_n(words.begin(), count, 0u);
    for (size_t i = 0; i < bytes.size(); ++i)
        words[i / 4] |= uint32_t{bytes[bytes.size() - 1 - i]} << (i % 4 * 8);
    return static_cast<int>(count);
}

bool WordsToBytesBE(std::span<uint8_t> bytes, std::span<const uint32_t> words) {
    const auto bits =
        static_cast<size_t>(BitLengthOfWords(words.data(), static_cast<int>(words.size())));
    if (bits > 8 * bytes.size())
        return false;
    const size_t significant = (bits + 7) / 8;
    std::ranges::fill(bytes, uint8_t{0});
    for (size_t i = 0; i < significant; ++i)
        bytes[bytes.size() - 1 - i] = static_cast<uint8_t>(words[i / 4] >> (i % 4 * 8));
    return true;
}

} // namespace crypto
