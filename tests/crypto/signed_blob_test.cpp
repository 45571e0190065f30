/*
 * Opens signed blobs made by a builder and checks that damage, wrong sizes and wrong keys are
 * refused. The code under test asks GetTrustedKeys for its keys; the definition here hands out a
 * pointer that the fixture aims at its own key set. A test can therefore change the trusted keys
 * between two openings, and the next opening sees the change. Most cases start from a blob that
 * opens, so that the refusal comes from the one thing altered.
 */
#include "crypto/signed_blob.h"

#include <gtest/gtest.h>

#include "simulator/system/host.h"
#include "support/signing/reference_signature.h"
#include "support/signing/signed_blob_builder.h"

namespace crypto {

// Null unless a fixture is alive. One test also sets it to null to check that nothing opens
// without keys.
static const STrustedKeys* trustedKeys = nullptr;

// In place of the keys that the driver is built with.
const STrustedKeys* GetTrustedKeys() {
    return trustedKeys;
}

namespace {

using reference::SignedBlobBuilder;
using reference::Signer;

class SignedBlob : public testing::Test {
protected:
    // Only the address is taken here; trusted_ itself is filled in before the constructor's body
    // runs.
    SignedBlob() { trustedKeys = &trusted_; }
    ~SignedBlob() override { trustedKeys = nullptr; }

    // The copy has the exact size, so that the sanitizer sees what is read beyond it.
    static bool Opens(const std::vector<uint8_t>& blob) {
        const std::vector<uint8_t> copy(blob.begin(), blob.end());
        return OpenSignedBlob(copy).has_value();
    }

    // Has to stay ahead of trusted_, whose initializer asks the builder for the keys.
    SignedBlobBuilder builder_;
    STrustedKeys trusted_ = builder_.Trusted();
};

TEST_F(SignedBlob, OpensWithEitherCertificateAtAnyAddress) {
    for (std::vector<uint8_t> blob : {builder_.Build<16>(), builder_.Build<20>()}) {
        // Bytes before the header's words are not read, and what follows the payload is no part of
        // it.
        blob[0] ^= 1;
        blob.push_back(0);
        for (size_t shift = 0; shift < 4; ++shift) {
            std::vector<uint8_t> file(shift);
            file.insert(file.end(), blob.begin(), blob.end());
            const std::vector<uint8_t> before = file;
            // The next allocation is set to fail while the blob is opened, and opening must
            // succeed all the same.
            sim::FailAllocation(1);
            const auto payload = OpenSignedBlob(std::span(file).subspan(shift));
            EXPECT_FALSE(sim::StopFailingAllocations());
            ASSERT_TRUE(payload);
            EXPECT_TRUE(std::ranges::equal(payload->bytes, builder_.payload));
            // 258 is 0x0102. Its two low bytes differ, so a wrong byte order would show.
            EXPECT_EQ(payload->signerId, 258u);
            EXPECT_EQ(file, before);
        }
    }
}

TEST_F(SignedBlob, RefusesAFlippedBitAnywhere) {
    std::vector<uint8_t> blob = builder_.Build();
    ASSERT_TRUE(Opens(blob));
    // Starts at the first header field that is read; a flipped bit before it would go unnoticed,
    // as the test above shows.
    for (size_t i = offsetof(SignedBlobHeader, certificateOffset); i < blob.size(); ++i) {
        // The bit moves with the position: byte 10 gets 1 << 2 = 4. Flipping it again afterwards
        // restores the blob, so only one bit is wrong at a time.
        const uint8_t bit = 1 << (i % 8);
        blob[i] ^= bit;
        EXPECT_FALSE(Opens(blob)) << i;
        blob[i] ^= bit;
    }
}

TEST_F(SignedBlob, RefusesACutBlob) {
    const std::vector<uint8_t> blob = builder_.Build();
    for (size_t size = 0; size < blob.size(); ++size)
        EXPECT_FALSE(Opens({blob.begin(), blob.begin() + size})) << size;
}

TEST_F(SignedBlob, RefusesAHeaderThatLies) {
    std::vector<uint8_t> blob = builder_.Build();
    // With 16 bytes to spare, a payload size one too large still ends inside the blob, so a check
    // of the bounds alone would not refuse it.
    blob.resize(blob.size() + 16);
    ASSERT_TRUE(Opens(blob));
    SignedBlobHeader good;
    std::memcpy(&good, blob.data(), sizeof(good));
    const struct {
        uint32_t SignedBlobHeader::*field;
        uint32_t value;
    } cases[] = {
        {&SignedBlobHeader::certificateSize, 0},
        {&SignedBlobHeader::certificateSize, 302},
        {&SignedBlobHeader::certificateSize, 304},
        {&SignedBlobHeader::signatureSize, 0},
        {&SignedBlobHeader::signatureSize, 63},
        {&SignedBlobHeader::signatureSize, 65},
        {&SignedBlobHeader::payloadSize, 0},
        {&SignedBlobHeader::payloadSize, good.payloadSize - 1},
        {&SignedBlobHeader::payloadSize, good.payloadSize + 1},
        // With these the end of a range wraps to a place inside the blob in 32 bits.
        {&SignedBlobHeader::certificateOffset, UINT32_MAX - 16},
        {&SignedBlobHeader::signatureOffset, UINT32_MAX - 16},
        {&SignedBlobHeader::payloadOffset, UINT32_MAX},
        {&SignedBlobHeader::payloadSize, UINT32_MAX},
    };
    // For example, a certificate of 300 bytes at UINT32_MAX - 16 would end at 283 in 32 bits.
    for (const auto& [field, value] : cases) {
        // Each case starts from the good header again, so only one field is wrong.
        SignedBlobHeader header = good;
        header.*field = value;
        std::memcpy(blob.data(), &header, sizeof(header));
        EXPECT_FALSE(Opens(blob)) << value;
    }
}

TEST_F(SignedBlob, RefusesChainsThatDoNotStartAtTheRootKey) {
    // The builder comes by value: a replaced signer lasts for one call and leaves builder_ alone.
    const auto opensWith = [](SignedBlobBuilder builder, Signer SignedBlobBuilder::*who,
                               const Signer& other) {
        builder.*who = other;
        return Opens(builder.Build());
    };
    const Signer stranger(1005);
    // A new issuer or signer is accepted because the builder signs the chain anew from the trusted
    // root. A new root does not match the trusted key.
    EXPECT_TRUE(opensWith(builder_, &SignedBlobBuilder::issuer, stranger));
    EXPECT_TRUE(opensWith(builder_, &SignedBlobBuilder::signer, stranger));
    EXPECT_FALSE(opensWith(builder_, &SignedBlobBuilder::root, stranger));

    // The chain that was accepted above now fails because its signer's key is listed; the
    // builder's own signer is not affected.
    trusted_.revoked = {stranger.Key()};
    EXPECT_FALSE(opensWith(builder_, &SignedBlobBuilder::signer, stranger));
    EXPECT_TRUE(Opens(builder_.Build()));

    trustedKeys = nullptr;
    EXPECT_FALSE(Opens(builder_.Build()));
}

// A zero root key would be the point at infinity, with which anyone signs.
TEST_F(SignedBlob, RefusesEverythingWhenTheRootKeyIsNoKey) {
    trusted_.root = {};
    EXPECT_FALSE(Opens(builder_.Build()));
    std::vector<uint8_t> blob = builder_.Build();
    auto* certificate = reinterpret_cast<SignerCertificate<16>*>(&blob[sizeof(SignedBlobHeader)]);
    // A signature is checked by x(e/s * G + r/s * Q) = r. With Q at infinity the second term
    // vanishes, and s = e leaves G itself, so r = x(G) would fit. The root key must be refused
    // before the arithmetic is asked.
    certificate->issuerSignature = {reference::KeyBytes(reference::P256().Generator()).x,
        reference::Digest(reference::BytesOf(certificate->issuer))};
    EXPECT_FALSE(Opens(blob));
}

TEST_F(SignedBlob, VerifiesACertificateByItself) {
    const std::vector<uint8_t> blob = builder_.Build();
    CertificateView view;
    // An empty view has to be reported as missing input and not be read.
    EXPECT_FALSE(VerifySignerCertificate(view));
    EXPECT_EQ(VerifyCertificateSignerPart(view), SignatureVerdict::MissingInput);
    EXPECT_EQ(VerifyBlobPayload(view, {}, blob), SignatureVerdict::MissingInput);
    // The certificate lies right behind the header and takes 300 bytes here.
    ASSERT_TRUE(SetCertificateView(std::span(blob).subspan(sizeof(SignedBlobHeader), 300), view));
    EXPECT_TRUE(VerifySignerCertificate(view));
    EXPECT_EQ(GetSignedBlobSignerId(view), 258u);
}

} // namespace
} // namespace crypto
