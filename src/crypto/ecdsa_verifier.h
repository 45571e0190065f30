// ECDSA signatures over P-256 with SHA-256.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>

#include "crypto/ec_point_holder.h"
#include "crypto/sha256.h"

namespace crypto {

// x and y of the key's point, and r and s, each as 32 big-endian bytes.
inline constexpr size_t kEcNumberSize = 32;
using EcPublicKey = std::array<uint8_t, 2 * kEcNumberSize>;
using EcSignature = std::array<uint8_t, 2 * kEcNumberSize>;

enum class SignatureVerdict {
    Invalid,
    // There is nothing to verify, or nothing to verify it with.
    MissingInput,
    // No point of the curve, or the point at infinity, with which anyone could sign.
    KeyRefused,
    Valid,
};

// Verifies signatures for the whole process, one at a time: threads take turns. Allocates nothing.
class SignatureVerifier {
public:
    SignatureVerifier();

    SignatureVerdict Verify(
        std::span<const uint8_t> data, const EcPublicKey& key, const EcSignature& signature);

private:
    std::mutex mutex_;
    EcCurve curve_;
};

SignatureVerifier& GetSignatureVerifier();

// The steps of a verification. A key is imported into a holder of the curve.
[[nodiscard]] bool ImportEcPublicKey(const EcPublicKey& bytes, EcPointHolder& key);
[[nodiscard]] bool EcdsaVerifyDigestSignature(
    const EcPointHolder& key, const Sha256Value& digest, const EcSignature& signature);

// Which of a curve's key slots EcdsaVerifyCore takes the public key from.
inline constexpr int kVerificationKeySlot = 1;
// What is null stays as it is in the slot.
void LoadEcKeySlot(const BigNum* scalar, const EcPoint* point, int slot, EcCurve& curve);
// e is the digest as a number. It may exceed the order of the curve, r and s must not.
[[nodiscard]] bool EcdsaVerifyCore(
    const BigNum& e, const BigNum& r, const BigNum& s, EcCurve& curve);

} // namespace crypto
