// Makes keys and signatures with the driver's own arithmetic. Its tests hold them against another
// library, which only they link.
#pragma once

#include <span>
#include <type_traits>

#include "crypto/byte_strings.h"
#include "crypto/ecdsa_verifier.h"

namespace reference {

// The bytes of a record, to be signed, written or altered.
template <class Record>
auto BytesOf(Record& record) {
    using Byte = std::conditional_t<std::is_const_v<Record>, const uint8_t, uint8_t>;
    return std::span<Byte>(reinterpret_cast<Byte*>(&record), sizeof(record));
}

class Signer {
public:
    explicit Signer(const crypto::EcNumberBytes& privateKey)
        : private_(Import(privateKey)), public_(Multiple(private_)) {}
    explicit Signer(uint32_t seed) : Signer(crypto::Sha256Digest(BytesOf(seed))) {}

    const crypto::SEcPublicKey& Key() const { return public_; }

    crypto::SEcSignature Sign(std::span<const uint8_t> data) const {
        // r = x(k * G), s = (e + r * d) / k. A k made from the data keeps runs alike.
        crypto::EcCurve curve;
        crypto::EcCurveSelect(crypto::EcCurveId::P256, curve);
        const crypto::BigNum& n = curve.parameters.n;
        const crypto::EcNumber e = Import(crypto::Sha256Digest(data));
        crypto::EcNumber k, s;
        BigNumAdd(e, private_, k);
        crypto::EcNumber r = Import(Multiple(k).x);
        BigNumMod(r, n, r);
        BigNumMultiply(r, private_, s);
        BigNumAdd(s, e, s);
        BigNumModInverse(k, n, k);
        BigNumMod(s, n, s);
        BigNumMultiply(s, k, s);
        BigNumMod(s, n, s);
        return {Export(r), Export(s)};
    }

private:
    static crypto::EcNumber Import(const crypto::EcNumberBytes& bytes) {
        std::array<uint32_t, sizeof(bytes) / sizeof(uint32_t)> words;
        crypto::WordsFromBytesBE(words, bytes);
        crypto::EcNumber number;
        BigNumSetWords(false, words, number);
        return number;
    }

    static crypto::EcNumberBytes Export(const crypto::BigNum& number) {
        crypto::EcNumberBytes bytes;
        (void)crypto::WordsToBytesBE(bytes, {number.digits, size_t(number.length)});
        return bytes;
    }

    // k * G
    static crypto::SEcPublicKey Multiple(const crypto::BigNum& k) {
        crypto::EcCurve curve;
        crypto::EcCurveSelect(crypto::EcCurveId::P256, curve);
        crypto::EcPoint point;
        EcMultiplyPoint(curve.generator, k, point, curve);
        crypto::EcNumber x, y;
        EcPointToAffine(&x, &y, point, curve);
        return {Export(x), Export(y)};
    }

    crypto::EcNumber private_;
    crypto::SEcPublicKey public_;
};

} // namespace reference
