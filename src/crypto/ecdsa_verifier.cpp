/*
 * Checks a signature by hashing the data, turning the key's bytes into a point on the curve and
 * testing the ECDSA equation with both. The steps share the curve object: the key is first put
 * into one of its slots, and EcdsaVerifyCore reads it from there, so the slot has to be loaded
 * before. As slot and scratch numbers belong to the curve, one curve serves one verification at a
 * time.
 */
#include "crypto/ecdsa_verifier.h"

#include "crypto/byte_strings.h"

namespace crypto {

namespace {

constexpr int kWords = sizeof(EcNumberBytes) / sizeof(uint32_t);

class CImportedNumber : public BigNumHolder<kWords> {
public:
    explicit CImportedNumber(const EcNumberBytes& bytes) {
        std::array<uint32_t, kWords> words;
        WordsFromBytesBE(words, bytes);
        BigNumSetWords(false, words, *this);
    }
};

} // namespace

SignatureVerifier::SignatureVerifier() {
    EcCurveSelect(EcCurveId::P256, curve_);
}

SignatureVerdict SignatureVerifier::Verify(
    std::span<const uint8_t> data, const SEcPublicKey& key, const SEcSignature& signature) {
    // Empty data has a digest too, but is answered before any hashing or key import.
    if (data.empty())
        return SignatureVerdict::MissingInput;
    const Sha256Value digest = Sha256Digest(data);

    EcPointHolder point(curve_);
    if (!ImportEcPublicKey(key, point))
        return SignatureVerdict::KeyRefused;
    return EcdsaVerifyDigestSignature(point, digest, signature) ? SignatureVerdict::Valid
                                                                : SignatureVerdict::Invalid;
}

bool ImportEcPublicKey(const SEcPublicKey& bytes, EcPointHolder& key) {
    const CImportedNumber x(bytes.x);
    const CImportedNumber y(bytes.y);
    const BigNum& p = key.Curve().parameters.p;
    // Coordinates must be fully reduced, so x and x + p cannot both stand for one key.
    if (BigNumCompare(x, p) >= 0 || BigNumCompare(y, p) >= 0)
        return false;
    const EcPointHolder point(x, y, key.Curve());
    if (point.Validate() != EcPointState::OnCurve)
        return false;
    // Assigned only after all checks, so a refused key leaves the holder as it was.
    key = point;
    return true;
}

bool EcdsaVerifyDigestSignature(
    const EcPointHolder& key, const Sha256Value& digest, const SEcSignature& signature) {
    LoadEcKeySlot(nullptr, &key.Point(), kVerificationKeySlot, key.Curve());
    return EcdsaVerifyCore(CImportedNumber(digest), CImportedNumber(signature.r),
        CImportedNumber(signature.s), key.Curve());
}

void LoadEcKeySlot(const BigNum* scalar, const EcPoint* point, int slot, EcCurve& curve) {
    SEcKeySlot& destination = curve.keySlots[slot];
    if (scalar) {
        BigNumCopy(*scalar, destination.scalar);
        destination.scalar.isNegative = false;
    }
    // The point must not be the one at infinity, which has no x and y to go through.
    if (point) {
        // In affine form, with which calculations are fastest.
        EcNumber x, y;
        EcPointToAffine(&x, &y, *point, curve);
        EcPointFromAffine(x, y, destination.point, curve);
    }
}

bool EcdsaVerifyCore(const BigNum& e, const BigNum& r, const BigNum& s, EcCurve& curve) {
    const BigNum& n = curve.parameters.n;
    for (const BigNum* part : {&r, &s}) {
        // Both must lie from 1 to n - 1. An s of 0 has no inverse, and an r of 0 would make u2
        // zero and drop the key from the sum.
        if (BigNumSignum(*part) <= 0 || BigNumCompare(*part, n) >= 0)
            return false;
    }

    // w = 1 / s, which exists as n is prime. With its Montgomery form one multiplication makes a
    // plain product.
    EcNumber w, u1, u2;
    BigNumModInverse(s, n, w);
    MontgomeryToForm(w, curve.order, w);
    // u1 = e / s and u2 = r / s modulo n.
    MontgomeryMultiply(e, w, curve.order, u1);
    MontgomeryMultiply(r, w, curve.order, u2);

    EcPoint sum;
    const EcPoint& key = curve.keySlots[kVerificationKeySlot].point;
    curve.operations->twinScalarMul(curve.generator, u1, key, u2, sum, curve, curve.Scratch());
    if (EcPointIsInfinity(sum))
        return false;
    EcNumber x;
    EcPointToAffine(&x, nullptr, sum, curve);
    // x is a residue modulo p and can reach n, while r is below n. With n = 19, an x of 20 has to
    // match an r of 1.
    BigNumMod(x, n, x);
    return BigNumCompare(x, r) == 0;
}

} // namespace crypto
