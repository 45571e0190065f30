/*
 * Compares the SHA-256 and SHA-1 code with OpenSSL on random data. Fixed seeds make each run see
 * the same bytes, so a failure can be repeated. The SHA-256 tests cover streaming, the length
 * counter and the two compression routines one after the other; the SHA-1 test covers block
 * compression alone, carrying one state through all its rounds.
 */
#include <gtest/gtest.h>
#include <openssl/sha.h>

#include "crypto/sha1_block.h"
#include "crypto/sha256.h"
#include "support/signing/reference_signature.h"

namespace crypto {
namespace {

std::vector<uint8_t> Bytes(reference::Random& random, size_t size) {
    std::vector<uint8_t> bytes(size);
    std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random.Below(256)); });
    return bytes;
}

TEST(Sha256, AgreesWithTheReferenceHoweverTheDataIsCut) {
    reference::Random random(105);
    Sha256Context context;
    for (size_t size = 0; size < 1000; ++size) {
        // One byte more in front: the data begins at any address.
        const std::vector<uint8_t> bytes = Bytes(random, size + 1);
        // Sizes divisible by four start at the vector's first byte, the others one byte further
        // on.
        const std::span data = std::span(bytes).subspan(size % 4 ? 1 : 0, size);
        const Sha256Value expected = reference::Digest(data);
        EXPECT_EQ(Sha256Digest(data), expected) << size;

        for (size_t done = 0; done < size;) {
            // 55 bytes are the most that still share a 64-byte block with the 0x80 mark and the
            // 8-byte length: 55 + 1 + 8 = 64. An empty piece leaves done as it is, and the loop
            // draws again.
            const size_t pieces[] = {0, 1, 55, 63, 64, 65, 200};
            const size_t piece = std::min(pieces[random.Below(std::size(pieces))], size - done);
            Sha256Update(data.subspan(done, piece), context);
            done += piece;
            if (random.Below(8) == 0) {
                // Finishing a copy gives the digest of the data so far, while the running context
                // goes on with the next piece.
                const Sha256Context copy = context;
                EXPECT_EQ(Sha256Final(copy), reference::Digest(data.first(done))) << done;
            }
        }
        std::array<uint8_t, 10> start;
        // This has to leave the context as it was, because the full digest is taken from it next.
        // That second call also resets it for the following size.
        Sha256FinalTruncated(start, context);
        EXPECT_TRUE(std::ranges::equal(start, std::span(expected).first(start.size()))) << size;
        EXPECT_EQ(Sha256FinalReset(context), expected) << size;
    }
}

// From 512 megabytes on the length in bits takes more than 32 of its own. Both start as if so much
// had gone before.
TEST(Sha256, CountsTheBitsOfLongData) {
    constexpr uint64_t kBefore = uint64_t{5} << 32;
    Sha256Context context;
    context.byteCount = kBefore;
    SHA256_CTX expected;
    SHA256_Init(&expected);
    // OpenSSL keeps the bit count in two words. 5 * 2^32 bytes are 40 * 2^32 bits, so the high
    // word is 40 and the low one stays 0.
    expected.Nh = kBefore * 8 >> 32;
    Sha256Value digest;
    Sha256Update(std::array<uint8_t, 3>{1, 2, 3}, context);
    SHA256_Update(&expected, "\1\2\3", 3);
    SHA256_Final(digest.data(), &expected);
    EXPECT_EQ(Sha256Final(context), digest);
}

// The data above went through one of them only.
TEST(Sha256, BothWaysOfCompressingAgree) {
    if (!HasSha256Instructions())
        GTEST_SKIP() << "this processor knows one way";
    reference::Random random(106);
    const std::vector<uint8_t> data = Bytes(random, 100 * kSha256BlockSize + 63);
    Sha256State first = Sha256Context().state;
    Sha256State second = first;
    Sha256CompressPortably(data, first);
    Sha256CompressWithInstructions(data, second);
    EXPECT_EQ(first, second);
}

TEST(Sha1, CompressesLikeTheReference) {
    reference::Random random(122);
    SHA_CTX expected;
    SHA1_Init(&expected);
    Sha1State state = {expected.h0, expected.h1, expected.h2, expected.h3, expected.h4};
    for (size_t blocks = 0; blocks < 50; ++blocks) {
        const std::vector<uint8_t> data = Bytes(random, blocks * kSha1BlockSize + 1);
        // The odd byte at the end is no whole block and must not change the state. In the first
        // round it is all there is.
        Sha1CompressBlocks(data, state);
        for (size_t i = 0; i < blocks; ++i)
            SHA1_Transform(&expected, &data[i * kSha1BlockSize]);
        EXPECT_EQ(
            state, (Sha1State{expected.h0, expected.h1, expected.h2, expected.h3, expected.h4}));
    }
}

} // namespace
} // namespace crypto
