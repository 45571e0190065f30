#include "crypto/ecdsa_verifier.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "crypto/signer.h"

namespace crypto {
namespace {

using reference::Number;
using reference::Signer;
using enum SignatureVerdict;

constexpr std::array<uint8_t, 3> kData = {'a', 'b', 'c'};

SignatureVerdict Verify(const EcPublicKey& key, const EcSignature& signature) {
    return GetSignatureVerifier().Verify(kData, key, signature);
}

TEST(EcdsaVerifier, AgreesWithTheReferenceOnGoodAndAlteredSignatures) {
    reference::Random random(102);
    for (uint32_t i = 0; i < 1000 && !HasFailure(); ++i) {
        const Signer signer(i / 20);
        EcPublicKey key = signer.Key();
        std::vector<uint8_t> data(1 + random.Below(200), static_cast<uint8_t>(i));
        EcSignature signature = signer.Sign(data);
        SCOPED_TRACE(i);
        EXPECT_EQ(GetSignatureVerifier().Verify(data, key, signature), Valid);
        EXPECT_TRUE(reference::Verify(key, reference::Digest(data), signature));

        const uint8_t bit = 1 << random.Below(8);
        const std::span<uint8_t> targets[] = {key, signature, data};
        const std::span<uint8_t> target = targets[random.Below(3)];
        target[random.Below(target.size())] ^= bit;
        const SignatureVerdict verdict = GetSignatureVerifier().Verify(data, key, signature);
        EXPECT_EQ(verdict, target.data() == key.data() ? KeyRefused : Invalid);
        EXPECT_FALSE(reference::Verify(key, reference::Digest(data), signature));
    }
}

TEST(EcdsaVerifier, RefusesSignatureNumbersOutsideTheOrder) {
    const Signer signer(1);
    const Number n = reference::P256Order();
    const EcSignature good = signer.Sign(kData);
    ASSERT_EQ(Verify(signer.Key(), good), Valid);
    Number r, s;
    BN_bin2bn(good.data(), kEcNumberSize, r);
    BN_bin2bn(&good[kEcNumberSize], kEcNumberSize, s);
    Number most;
    BN_set_bit(most, 256);
    BN_sub_word(most, 1);
    for (const Number& wrong : {Number(0), n, most}) {
        EXPECT_EQ(Verify(signer.Key(), reference::PairBytes(wrong, s)), Invalid) << wrong;
        EXPECT_EQ(Verify(signer.Key(), reference::PairBytes(r, wrong)), Invalid) << wrong;
    }
}

// With r = -e / d the sum of both products is the point at infinity, which has no coordinates.
TEST(EcdsaVerifier, RefusesASignatureThatLeadsToInfinity) {
    const Number n = reference::P256Order();
    const Number privateKey(12345);
    Number r;
    BN_mod_inverse(r, privateKey, n, reference::Context());
    BN_mod_mul(r, r, reference::DigestNumber(kData), n, reference::Context());
    BN_sub(r, n, r);
    EXPECT_EQ(Verify(Signer(privateKey).Key(), reference::PairBytes(r, Number(1))), Invalid);
}

TEST(EcdsaVerifier, RefusesKeysThatAreNoPoints) {
    // With the point at infinity as key the digest itself would sign: r = x(G), s = e.
    const auto [x, y] = reference::P256().Affine(reference::P256().Generator());
    const EcSignature forged = reference::PairBytes(x, reference::DigestNumber(kData));
    EXPECT_EQ(Verify(EcPublicKey{}, forged), KeyRefused);

    const Signer signer(2);
    const EcSignature signature = signer.Sign(kData);
    Number p;
    EC_GROUP_get_curve(reference::P256(), p, nullptr, nullptr, reference::Context());
    // The generator with a coordinate that names the same residue a second time would fit into 256
    // bits for small coordinates only; x = 5 has a point.
    const reference::Point small(reference::P256());
    reference::Point point(small);
    ASSERT_TRUE(EC_POINT_set_compressed_coordinates(
        reference::P256(), point, Number(5), 0, reference::Context()));
    const auto [smallX, smallY] = reference::P256().Affine(point);
    EXPECT_EQ(Verify(reference::PairBytes<EcPublicKey>(smallX, smallY), signature), Invalid);
    Number again;
    BN_add(again, smallX, p);
    EXPECT_EQ(Verify(reference::PairBytes<EcPublicKey>(again, smallY), signature), KeyRefused);
    EXPECT_EQ(Verify(reference::PairBytes<EcPublicKey>(smallX, Number(1)), signature), KeyRefused);
    EXPECT_EQ(GetSignatureVerifier().Verify({}, signer.Key(), signature), MissingInput);
}

// Keys with which the generator and the key's point meet inside the calculation.
TEST(EcdsaVerifier, AcceptsTheSmallestAndLargestPrivateKeys) {
    Number largest = reference::P256Order();
    BN_sub_word(largest, 1);
    for (const Number& privateKey : {Number(1), Number(2), largest}) {
        const Signer signer(privateKey);
        EXPECT_EQ(Verify(signer.Key(), signer.Sign(kData)), Valid) << privateKey;
    }
}

// r is compared with x modulo the order. Points whose x exceeds the order are too rare to be met by
// signing, but a key can be made for one.
TEST(EcdsaVerifier, ReducesTheCoordinateThatIsComparedWithR) {
    const Number n = reference::P256Order();
    reference::Point point(reference::P256());
    Number x = n;
    while (
        !EC_POINT_set_compressed_coordinates(reference::P256(), point, x, 0, reference::Context()))
        BN_add_word(x, 1);
    Number r, u1, k1, k2;
    BN_sub(r, x, n);
    // With s = 1: u1 = e, u2 = r, so key = (point - e * G) / r.
    BN_mod_inverse(k2, r, n, reference::Context());
    BN_mod_mul(k1, reference::DigestNumber(kData), k2, n, reference::Context());
    BN_sub(k1, n, k1);
    const EcPublicKey key =
        reference::KeyBytes(reference::P256().Sum(k1, reference::P256().Generator(), k2, point));
    EXPECT_EQ(Verify(key, reference::PairBytes(r, Number(1))), Valid);
    EXPECT_EQ(Verify(key, reference::PairBytes(x, Number(1))), Invalid);
}

TEST(EcKeySlots, KeepWhatIsNotLoaded) {
    EcCurve curve;
    ASSERT_EQ(EcCurveSelect(EcCurveId::P256, curve), ArithmeticStatus::Success);
    EcPoint point;
    EcMultiplyPoint(curve.generator, BigNumConstTwo, point, curve);
    BigNumHolder<1> scalar;
    BigNumSetWords(true, std::array{5u}, scalar);
    LoadEcKeySlot(nullptr, &point, 0, curve);
    LoadEcKeySlot(&scalar, nullptr, 0, curve);
    EXPECT_EQ(Number(curve.keySlots[0].scalar), Number(5));
    EXPECT_TRUE(EcPointMatch(curve.keySlots[0].point, point, curve));
    EXPECT_TRUE(curve.keySlots[0].point.isAffine);
    EXPECT_TRUE(EcPointIsInfinity(curve.keySlots[1].point));
}

TEST(EcdsaVerifier, ThreadsDoNotDisturbEachOther) {
    const Signer signers[] = {Signer(3), Signer(4)};
    std::atomic<int> wrongVerdicts = 0;
    const auto verify = [&](int own) {
        const EcSignature signature = signers[own].Sign(kData);
        const EcPublicKey keys[] = {signers[0].Key(), signers[1].Key()};
        for (int i = 0; i < 100; ++i) {
            wrongVerdicts += Verify(keys[own], signature) != Valid;
            wrongVerdicts += Verify(keys[1 - own], signature) != Invalid;
        }
    };
    std::thread other(verify, 0);
    verify(1);
    other.join();
    EXPECT_EQ(wrongVerdicts, 0);
}

} // namespace
} // namespace crypto
