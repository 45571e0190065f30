// Keys and signatures made with the other library.
#pragma once

#include "crypto/reference_curve.h"

#include <openssl/ecdsa.h>
#include <openssl/sha.h>

#include "crypto/ecdsa_verifier.h"

namespace reference {

// r and s, or x and y.
template <class Pair = crypto::EcSignature>
Pair PairBytes(const Number& first, const Number& second) {
    Pair bytes;
    // Padding writes leading zeros, so a number with fewer bytes still fills its half and the
    // second one starts at a fixed place.
    BN_bn2binpad(first, bytes.data(), crypto::kEcNumberSize);
    BN_bn2binpad(second, bytes.data() + crypto::kEcNumberSize, crypto::kEcNumberSize);
    return bytes;
}

inline crypto::Sha256Value Digest(std::span<const uint8_t> data) {
    crypto::Sha256Value digest;
    SHA256(data.data(), data.size(), digest.data());
    return digest;
}

inline Number DigestNumber(std::span<const uint8_t> data) {
    Number e;
    const crypto::Sha256Value digest = Digest(data);
    // The digest is read with its first byte as the highest. It has 256 bits like the order of
    // P-256, so none have to be cut off for signing.
    BN_bin2bn(digest.data(), digest.size(), e);
    return e;
}

inline const Curve& P256() {
    // Built on the first call and shared by all later ones.
    static const Curve curve(crypto::EcCurveId::P256);
    return curve;
}

inline Number P256Order() {
    Number n;
    EC_GROUP_get_order(P256(), n, Context());
    return n;
}

inline crypto::EcPublicKey KeyBytes(const Point& point) {
    const auto [x, y] = P256().Affine(point);
    return PairBytes<crypto::EcPublicKey>(x, y);
}

// A key pair that signs in the byte layout the verifier reads. The public point is computed once
// from the private number, so the two always belong together.
class Signer {
public:
    explicit Signer(const Number& privateKey)
        : private_(privateKey), public_(P256().Multiple(privateKey)) {}
    // The same seed gives the same key in each run, since the private number is the digest of the
    // seed's bytes.
    explicit Signer(uint32_t seed) : Signer(Scalar(seed)) {}

    crypto::EcPublicKey Key() const { return KeyBytes(public_); }

    crypto::EcSignature Sign(std::span<const uint8_t> data) const {
        // r = x(k * G), s = (e + r * d) / k. A k made from the data keeps runs alike.
        const Number n = P256Order();
        const Number e = DigestNumber(data);
        Number k, s;
        BN_add(k, e, private_);
        // The coordinate is a residue modulo the field's prime, which is larger than the order,
        // hence the reduction that follows.
        Number r = P256().Affine(P256().Multiple(k)).first;
        BN_nnmod(r, r, n, Context());
        BN_mod_mul(s, r, private_, n, Context());
        BN_mod_add(s, s, e, n, Context());
        // Replaces k by its inverse, so the point k * G has to be computed before this.
        BN_mod_inverse(k, k, n, Context());
        BN_mod_mul(s, s, k, n, Context());
        return PairBytes(r, s);
    }

private:
    static Number Scalar(uint32_t seed) {
        return DigestNumber({reinterpret_cast<const uint8_t*>(&seed), sizeof(seed)});
    }

    Number private_;
    Point public_;
};

// What the other library says of a signature.
inline bool Verify(const crypto::EcPublicKey& key, const crypto::Sha256Value& digest,
    const crypto::EcSignature& signature) {
    const std::unique_ptr<EC_KEY, Free<EC_KEY_free>> ecKey(
        EC_KEY_new_by_curve_name(NID_X9_62_prime256v1));
    // The uncompressed encoding is one leading byte, then x and y: 1 + 64 = 65 bytes.
    std::array<uint8_t, 1 + sizeof(key)> encoded = {POINT_CONVERSION_UNCOMPRESSED};
    std::ranges::copy(key, encoded.begin() + 1);
    // OpenSSL also refuses coordinates that are not on the curve; such a key counts as a failed
    // verification.
    if (!EC_KEY_oct2key(ecKey.get(), encoded.data(), encoded.size(), nullptr))
        return false;
    const std::unique_ptr<ECDSA_SIG, Free<ECDSA_SIG_free>> pair(ECDSA_SIG_new());
    // The pair takes over both numbers and frees them with itself, so they must not be freed here.
    ECDSA_SIG_set0(pair.get(), BN_bin2bn(signature.data(), crypto::kEcNumberSize, nullptr),
        BN_bin2bn(&signature[crypto::kEcNumberSize], crypto::kEcNumberSize, nullptr));
    // The call returns 0 for a wrong signature and -1 for an error; only 1 means that it holds.
    return ECDSA_do_verify(digest.data(), digest.size(), pair.get(), ecKey.get()) == 1;
}

} // namespace reference
