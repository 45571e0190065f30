// Keys, digests and signatures of the other library.
#pragma once

#include "support/signing/reference_curve.h"

#include <openssl/ecdsa.h>
#include <openssl/sha.h>

#include "crypto/ecdsa_verifier.h"
#include "support/signing/signer.h"

namespace reference {

// BN_bn2binpad fills the front with zeros, so a number with leading zero bytes still takes the
// full width and its last byte stays in place.
inline crypto::EcNumberBytes NumberBytes(const Number& number) {
    crypto::EcNumberBytes bytes;
    BN_bn2binpad(number, bytes.data(), bytes.size());
    return bytes;
}

inline Number NumberOf(const crypto::EcNumberBytes& bytes) {
    Number number;
    BN_bin2bn(bytes.data(), bytes.size(), number);
    return number;
}

inline crypto::Sha256Value Digest(std::span<const uint8_t> data) {
    crypto::Sha256Value digest;
    SHA256(data.data(), data.size(), digest.data());
    return digest;
}

// A SHA-256 digest is as wide as the order of P-256, so no bits are cut off. The number isn't
// reduced and can be larger than the order.
inline Number DigestNumber(std::span<const uint8_t> data) {
    return NumberOf(Digest(data));
}

// Built on the first call and shared by all later ones.
inline const Curve& P256() {
    static const Curve curve(crypto::EcCurveId::P256);
    return curve;
}

inline Number P256Order() {
    Number n;
    EC_GROUP_get_order(P256(), n, Context());
    return n;
}

inline crypto::SEcPublicKey KeyBytes(const Point& point) {
    const auto [x, y] = P256().Affine(point);
    return {NumberBytes(x), NumberBytes(y)};
}

// What the other library says of a signature.
inline bool Verify(const crypto::SEcPublicKey& key, const crypto::Sha256Value& digest,
    const crypto::SEcSignature& signature) {
    const std::unique_ptr<EC_KEY, Free<EC_KEY_free>> ecKey(
        EC_KEY_new_by_curve_name(NID_X9_62_prime256v1));
    // An uncompressed point is one marker byte, then x, then y, which is the order in which the
    // key holds them.
    std::array<uint8_t, 1 + sizeof(key)> encoded = {POINT_CONVERSION_UNCOMPRESSED};
    std::ranges::copy(BytesOf(key), encoded.begin() + 1);
    // Fails for coordinates that are not a point on the curve.
    if (!EC_KEY_oct2key(ecKey.get(), encoded.data(), encoded.size(), nullptr))
        return false;
    const std::unique_ptr<ECDSA_SIG, Free<ECDSA_SIG_free>> pair(ECDSA_SIG_new());
    // ECDSA_SIG_set0 takes ownership of both numbers and the pair frees them, so it is handed
    // duplicates rather than the temporaries.
    ECDSA_SIG_set0(pair.get(), BN_dup(NumberOf(signature.r)), BN_dup(NumberOf(signature.s)));
    // The result is 1 for a match, 0 for a mismatch and -1 for an error, so a plain test for
    // nonzero would accept errors.
    return ECDSA_do_verify(digest.data(), digest.size(), pair.get(), ecKey.get()) == 1;
}

} // namespace reference
