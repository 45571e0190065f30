// Keys and signatures made with the other library.
#pragma once

#include "support/signing/reference_curve.h"

#include <openssl/ecdsa.h>
#include <openssl/sha.h>

#include "crypto/ecdsa_verifier.h"

namespace reference {

// The bytes of a record, to be signed, written or altered.
template <class Record>
auto BytesOf(Record& record) {
    using Byte = std::conditional_t<std::is_const_v<Record>, const uint8_t, uint8_t>;
    return std::span<Byte>(reinterpret_cast<Byte*>(&record), sizeof(record));
}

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

inline Number DigestNumber(std::span<const uint8_t> data) {
    return NumberOf(Digest(data));
}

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

class Signer {
public:
    explicit Signer(const Number& privateKey)
        : private_(privateKey), public_(P256().Multiple(privateKey)) {}
    explicit Signer(uint32_t seed) : Signer(Scalar(seed)) {}

    crypto::SEcPublicKey Key() const { return KeyBytes(public_); }

    crypto::SEcSignature Sign(std::span<const uint8_t> data) const {
        // r = x(k * G), s = (e + r * d) / k. A k made from the data keeps runs alike.
        const Number n = P256Order();
        const Number e = DigestNumber(data);
        Number k, s;
        BN_add(k, e, private_);
        Number r = P256().Affine(P256().Multiple(k)).first;
        BN_nnmod(r, r, n, Context());
        BN_mod_mul(s, r, private_, n, Context());
        BN_mod_add(s, s, e, n, Context());
        BN_mod_inverse(k, k, n, Context());
        BN_mod_mul(s, s, k, n, Context());
        return {NumberBytes(r), NumberBytes(s)};
    }

private:
    static Number Scalar(uint32_t seed) {
        return DigestNumber({reinterpret_cast<const uint8_t*>(&seed), sizeof(seed)});
    }

    Number private_;
    Point public_;
};

// What the other library says of a signature.
inline bool Verify(const crypto::SEcPublicKey& key, const crypto::Sha256Value& digest,
    const crypto::SEcSignature& signature) {
    const std::unique_ptr<EC_KEY, Free<EC_KEY_free>> ecKey(
        EC_KEY_new_by_curve_name(NID_X9_62_prime256v1));
    std::array<uint8_t, 1 + sizeof(key)> encoded = {POINT_CONVERSION_UNCOMPRESSED};
    std::ranges::copy(BytesOf(key), encoded.begin() + 1);
    if (!EC_KEY_oct2key(ecKey.get(), encoded.data(), encoded.size(), nullptr))
        return false;
    const std::unique_ptr<ECDSA_SIG, Free<ECDSA_SIG_free>> pair(ECDSA_SIG_new());
    ECDSA_SIG_set0(pair.get(), BN_dup(NumberOf(signature.r)), BN_dup(NumberOf(signature.s)));
    return ECDSA_do_verify(digest.data(), digest.size(), pair.get(), ecKey.get()) == 1;
}

} // namespace reference
