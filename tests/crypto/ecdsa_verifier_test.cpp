/*
 * ECDSA signatures on P256 are made with OpenSSL and checked by the verifier, first in random
 * rounds with one altered bit and then with inputs built for special cases. Verdicts separate a
 * refused key from an invalid signature and from missing input, so the tests compare the exact
 * verdict. Several cases choose s = 1, which turns the check into the plain equation point = e * G
 * + r * key and lets r or the key be solved for. The last tests cover the key slots of a curve and
 * verification in two threads.
 */
#include "crypto/ecdsa_verifier.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "support/signing/reference_signature.h"

namespace crypto {
namespace {

using reference::Number;
using reference::Signer;
using enum SignatureVerdict;

constexpr std::array<uint8_t, 3> kData = {'a', 'b', 'c'};
// Numbers are stored with the most significant byte first, so a one in the last byte is the number
// 1.
constexpr EcNumberBytes kOne = [] {
    EcNumberBytes bytes{};
    bytes.back() = 1;
    return bytes;
}();

SignatureVerdict Verify(const SEcPublicKey& key, const SEcSignature& signature) {
    return SignatureVerifier().Verify(kData, key, signature);
}

TEST(EcdsaVerifier, AgreesWithTheReferenceOnGoodAndAlteredSignatures) {
    reference::Random random(102);
    for (uint32_t i = 0; i < 1000 && !HasFailure(); ++i) {
        // Each private key serves 20 rounds, which makes 50 keys in 1000 rounds.
        const Signer signer(i / 20);
        SEcPublicKey key = signer.Key();
        // The data has at least one byte, because empty data gets the verdict MissingInput instead
        // of being checked.
        std::vector<uint8_t> data(1 + random.Below(200), static_cast<uint8_t>(i));
        SEcSignature signature = signer.Sign(data);
        SCOPED_TRACE(i);
        EXPECT_EQ(SignatureVerifier().Verify(data, key, signature), Valid);
        EXPECT_TRUE(reference::Verify(key, reference::Digest(data), signature));

        const uint8_t bit = 1 << random.Below(8);
        // The spans look directly into key, signature and data, so a changed byte changes what is
        // verified below. The signature has to be made and accepted before that.
        const std::span<uint8_t> targets[] = {
            reference::BytesOf(key), reference::BytesOf(signature), data};
        const std::span<uint8_t> target = targets[random.Below(3)];
        target[random.Below(target.size())] ^= bit;
        const SignatureVerdict verdict = SignatureVerifier().Verify(data, key, signature);
        // A single changed bit in the key takes the point off the curve or out of range, so the
        // key itself is refused. Changes elsewhere leave a good key and only make the signature
        // wrong. The key's bytes start at x, which tells the cases apart.
        EXPECT_EQ(verdict, target.data() == key.x.data() ? KeyRefused : Invalid);
        EXPECT_FALSE(reference::Verify(key, reference::Digest(data), signature));
    }
}

TEST(EcdsaVerifier, RefusesSignatureNumbersOutsideTheOrder) {
    const Signer signer(1);
    const Number n = reference::P256Order();
    const SEcSignature good = signer.Sign(kData);
    ASSERT_EQ(Verify(signer.Key(), good), Valid);
    Number most;
    // Bit 256 set and 1 subtracted gives 2^256 - 1, the largest number that 32 bytes can hold.
    BN_set_bit(most, 256);
    BN_sub_word(most, 1);
    // r and s must lie between 1 and n - 1. Zero and n are the nearest values outside, and each is
    // combined with a good other half, so that only one number can cause the refusal.
    for (const Number& wrong : {Number(0), n, most}) {
        EXPECT_EQ(
            Verify(signer.Key(), SEcSignature{reference::NumberBytes(wrong), good.s}), Invalid)
            << wrong;
        EXPECT_EQ(
            Verify(signer.Key(), SEcSignature{good.r, reference::NumberBytes(wrong)}), Invalid)
            << wrong;
    }
}

// With r = -e / d the sum of both products is the point at infinity, which has no coordinates.
TEST(EcdsaVerifier, RefusesASignatureThatLeadsToInfinity) {
    const Number n = reference::P256Order();
    const Number privateKey(12345);
    Number r;
    BN_mod_inverse(r, privateKey, n, reference::Context());
    BN_mod_mul(r, r, reference::DigestNumber(kData), n, reference::Context());
    // r is now -e / d modulo n. With s = 1 the sum is e * G + r * d * G = (e - e) * G, which is
    // infinity.
    BN_sub(r, n, r);
    EXPECT_EQ(
        Verify(Signer(reference::NumberBytes(privateKey)).Key(), {reference::NumberBytes(r), kOne}),
        Invalid);
}

TEST(EcdsaVerifier, RefusesKeysThatAreNoPointsOfTheCurve) {
    // With the point at infinity as the key the digest itself would sign.
    const SEcPublicKey generator = reference::KeyBytes(reference::P256().Generator());
    // With s = e the factor e / s of the generator is 1. If the key adds nothing, the sum is the
    // generator, whose x is the given r, so only refusing the key prevents a match.
    EXPECT_EQ(Verify(SEcPublicKey{}, {generator.x, reference::Digest(kData)}), KeyRefused);

    // 0 is the x of a point. As p it would be the same point under another name.
    Number p;
    EC_GROUP_get_curve(reference::P256(), p, nullptr, nullptr, reference::Context());
    reference::Point point(reference::P256());
    // The compressed form needs only x and the parity of y, and OpenSSL calculates the even y for
    // it.
    ASSERT_TRUE(EC_POINT_set_compressed_coordinates(
        reference::P256(), point, Number(0), 0, reference::Context()));
    const SEcPublicKey small = reference::KeyBytes(point);

    // The generator of another curve has coordinates in the right range but doesn't satisfy the
    // equation of P256.
    const std::unique_ptr<EC_GROUP, reference::Free<EC_GROUP_free>> otherCurve(
        EC_GROUP_new_by_curve_name(NID_secp256k1));
    Number x, y;
    EC_POINT_get_affine_coordinates(
        otherCurve.get(), EC_GROUP_get0_generator(otherCurve.get()), x, y, reference::Context());

    // The point with x = 0 is a proper key, so there the foreign signature is merely Invalid.
    // Written as p the same x is equal to 0 modulo p, and only a range check can refuse it.
    const struct {
        SEcPublicKey key;
        SignatureVerdict verdict;
    } cases[] = {
        {small, Invalid},
        {{reference::NumberBytes(p), small.y}, KeyRefused},
        {{small.x, reference::NumberBytes(p)}, KeyRefused},
        {{small.x, generator.y}, KeyRefused},
        {{reference::NumberBytes(x), reference::NumberBytes(y)}, KeyRefused},
    };
    const SEcSignature signature = Signer(2).Sign(kData);
    for (const auto& [key, verdict] : cases)
        EXPECT_EQ(Verify(key, signature), verdict) << reference::NumberOf(key.x);
    EXPECT_EQ(SignatureVerifier().Verify({}, generator, signature), MissingInput);
}

// Keys with which the generator and the key's point meet inside the calculation.
TEST(EcdsaVerifier, AcceptsTheSmallestAndLargestPrivateKeys) {
    // The private key n - 1 gives the negative of the generator, so the sum of both points is
    // infinity. For the private key 1 both points are equal and their sum is a doubling.
    Number largest = reference::P256Order();
    BN_sub_word(largest, 1);
    for (const Number& privateKey : {Number(1), Number(2), largest}) {
        const Signer signer(reference::NumberBytes(privateKey));
        EXPECT_EQ(signer.Key(), reference::KeyBytes(reference::P256().Multiple(privateKey)));
        EXPECT_EQ(Verify(signer.Key(), signer.Sign(kData)), Valid) << privateKey;
    }
}

// r is compared with x modulo the order. Points whose x exceeds the order are too rare to be met by
// signing, but a key can be made for one.
TEST(EcdsaVerifier, ReducesTheCoordinateThatIsComparedWithR) {
    const Number n = reference::P256Order();
    reference::Point point(reference::P256());
    Number x = n;
    // Not every x belongs to a point. The call fails if the equation has no y for it, so the
    // search goes up from n until one is found.
    while (
        !EC_POINT_set_compressed_coordinates(reference::P256(), point, x, 0, reference::Context()))
        BN_add_word(x, 1);
    Number r, k1, k2;
    // x lies only a little above n, so x modulo n is the small difference. This is the r that a
    // signature would carry.
    BN_sub(r, x, n);
    // With s = 1 it is point = e * G + r * key.
    BN_mod_inverse(k2, r, n, reference::Context());
    BN_mod_mul(k1, reference::DigestNumber(kData), k2, n, reference::Context());
    // Solved for the key, the equation gives key = (-e / r) * G + (1 / r) * point. k2 is 1 / r,
    // and k1 is the negative of e / r modulo n.
    BN_sub(k1, n, k1);
    const SEcPublicKey key =
        reference::KeyBytes(reference::P256().Sum(k1, reference::P256().Generator(), k2, point));
    EXPECT_EQ(Verify(key, {reference::NumberBytes(r), kOne}), Valid);
    // x is equal to r modulo n, but as a number it exceeds the order and may not stand in a
    // signature.
    EXPECT_EQ(Verify(key, {reference::NumberBytes(x), kOne}), Invalid);
}

TEST(EcKeySlots, KeepWhatIsNotLoaded) {
    EcCurve curve;
    ASSERT_EQ(EcCurveSelect(EcCurveId::P256, curve), ArithmeticStatus::Success);
    EcPoint point;
    EcMultiplyPoint(curve.generator, BigNumConstTwo, point, curve);
    BigNumHolder<1> scalar;
    BigNumSetWords(true, std::array{5u}, scalar);
    // A null pointer means that this part of the slot stays as it is. The two calls load the point
    // and the scalar one after the other, and the second must not clear the point.
    LoadEcKeySlot(nullptr, &point, 0, curve);
    LoadEcKeySlot(&scalar, nullptr, 0, curve);
    // The scalar was given as -5, and the slot keeps its magnitude without the sign.
    EXPECT_EQ(Number(curve.keySlots[0].scalar), Number(5));
    EXPECT_TRUE(EcPointMatch(curve.keySlots[0].point, point, curve));
    // The point is stored in affine form, although it came out of a multiplication. The
    // neighbouring slot was never loaded and still holds infinity.
    EXPECT_TRUE(curve.keySlots[0].point.isAffine);
    EXPECT_TRUE(EcPointIsInfinity(curve.keySlots[1].point));
}

TEST(EcdsaVerifier, ThreadsDoNotDisturbEachOther) {
    const SEcPublicKey keys[] = {Signer(3).Key(), Signer(4).Key()};
    const SEcSignature signatures[] = {Signer(3).Sign(kData), Signer(4).Sign(kData)};
    // Both threads add to the counter, so it has to be atomic.
    std::atomic<int> wrongVerdicts = 0;
    const auto verify = [&](int own) {
        const SEcSignature& signature = signatures[own];
        for (int i = 0; i < 100; ++i) {
            wrongVerdicts += Verify(keys[own], signature) != Valid;
            // Exchanging the keys must give Invalid. If the threads shared working memory, the key
            // of one could show up in the calculation of the other and change either verdict.
            wrongVerdicts += Verify(keys[1 - own], signature) != Invalid;
        }
    };
    std::thread other(verify, 0);
    verify(1);
    // The other thread uses local variables through references, so it has to end before the
    // counter is read and the function returns.
    other.join();
    EXPECT_EQ(wrongVerdicts, 0);
}

} // namespace
} // namespace crypto
