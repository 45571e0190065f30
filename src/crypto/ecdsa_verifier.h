// ECDSA signatures over P-256 with SHA-256.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "crypto/ec_point_holder.h"
#include "crypto/sha256.h"

namespace crypto {

// Keys and signatures as files hold them. Numbers are big-endian.
using EcNumberBytes = std::array<uint8_t, 32>;

struct SEcPublicKey {
    EcNumberBytes x;
    EcNumberBytes y;

    bool operator==(const SEcPublicKey&) const = default;
};
static_assert(sizeof(SEcPublicKey) == 64 && alignof(SEcPublicKey) == 1);

struct SEcSignature {
    EcNumberBytes r;
    EcNumberBytes s;
};
static_assert(sizeof(SEcSignature) == 64 && alignof(SEcSignature) == 1);

enum class SignatureVerdict {
    Invalid,
    // There is nothing to verify, or nothing to verify it with.
    MissingInput,
    // The key is no point of the curve, or it is the point at infinity, with which anyone could
    // sign.
    KeyRefused,
    Valid,
};

// Verifies signatures, one at a time. Allocates nothing. It is made where there is something to
// verify: that takes a small part of a verification's time, and threads share nothing.
class SignatureVerifier {
public:
    SignatureVerifier();

    SignatureVerdict Verify(
        std::span<const uint8_t> data, const SEcPublicKey& key, const SEcSignature& signature);

private:
    EcCurve curve_;
};

// The steps of a verification. A key is imported into a holder of the curve.
[[nodiscard]] bool ImportEcPublicKey(const SEcPublicKey& bytes, EcPointHolder& key);
[[nodiscard]] bool EcdsaVerifyDigestSignature(
    const EcPointHolder& key, const Sha256Value& digest, const SEcSignature& signature);

// Which of a curve's key slots EcdsaVerifyCore takes the public key from.
inline constexpr int kVerificationKeySlot = 1;
// Puts a scalar and a point into a key slot. For a null pointer the slot keeps what it has.
void LoadEcKeySlot(const BigNum* scalar, const EcPoint* point, int slot, EcCurve& curve);
// e is the digest as a number. It may exceed the order of the curve, r and s must not.
[[nodiscard]] bool EcdsaVerifyCore(
    const BigNum& e, const BigNum& r, const BigNum& s, EcCurve& curve);

} // namespace crypto
