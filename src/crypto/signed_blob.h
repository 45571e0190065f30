// Signed blobs: kernel tables, kernel files and plug-in data with a signature that is checked
// before anything is made of them. OpenSignedBlob is the way to what such a blob carries.
//
// A certificate in the blob names the signer. Its issuer part is signed with the root key and
// carries the intermediate key; its signer part is signed with that one and carries the signer's
// own key, which signs the payload.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "crypto/ecdsa_verifier.h"

namespace crypto {

// The start of the blob. Its numbers are little-endian; offsets count from the first byte.
struct SignedBlobHeader {
    uint8_t unread[8];
    uint32_t certificateOffset;
    uint32_t certificateSize;
    uint32_t signatureOffset;
    uint32_t signatureSize;
    uint32_t payloadOffset;
    uint32_t payloadSize;
};
static_assert(sizeof(SignedBlobHeader) == 32);
static_assert(offsetof(SignedBlobHeader, certificateOffset) == 8);

// Inside a certificate everything is bytes, at any address, with numbers big-endian.
struct SSignerPart {
    uint8_t unread0[20];
    uint8_t signerId[4];
    uint8_t unread24[4];
    SEcPublicKey key;
};
static_assert(sizeof(SSignerPart) == 92 && offsetof(SSignerPart, key) == 28);

// Certificates have one of two sizes, which differ in what comes before the intermediate key.
template <size_t kUnreadSize>
struct SignerCertificate {
    struct SIssuerPart {
        uint8_t unread[kUnreadSize];
        SEcPublicKey key;
    };

    SSignerPart signer;
    SEcSignature signerSignature;
    SIssuerPart issuer;
    SEcSignature issuerSignature;
};
static_assert(sizeof(SignerCertificate<16>) == 300 && sizeof(SignerCertificate<20>) == 304);
static_assert(alignof(SignerCertificate<16>) == 1);

// Where the parts of a blob lie. Whoever fills it has checked that they lie inside.
struct SignedBlobDescriptor {
    std::span<const uint8_t> certificate;
    std::span<const uint8_t> signature;
    std::span<const uint8_t> payload;
};

// The parts of a certificate of either size, which it does not own; all null until it is set.
struct CertificateView {
    const SSignerPart* signer = nullptr;
    const SEcSignature* signerSignature = nullptr;
    std::span<const uint8_t> issuer;
    const SEcPublicKey* issuerKey = nullptr;
    const SEcSignature* issuerSignature = nullptr;
};

struct SSignedPayload {
    std::span<const uint8_t> bytes;
    uint32_t signerId;
};

// Answers the payload, which lies inside the blob, when the certificate and all signatures are
// valid. Any bytes may be passed.
std::optional<SSignedPayload> OpenSignedBlob(std::span<const uint8_t> blob);

// Answers who signed the blob, and nothing unless the certificate and all signatures are valid.
[[nodiscard]] std::optional<uint32_t> VerifySignedBlob(const SignedBlobDescriptor& blob);

// The steps of VerifySignedBlob.

// Answers false for a size that no certificate has.
[[nodiscard]] bool SetCertificateView(std::span<const uint8_t> certificate, CertificateView& view);
// Whether both parts of the certificate are valid and the signer's key is not revoked.
[[nodiscard]] bool VerifySignerCertificate(const CertificateView& view);
// The signer that the certificate names, verified or not. The view must have been set.
uint32_t GetSignedBlobSignerId(const CertificateView& view);
SignatureVerdict VerifyCertificateIssuerPart(const CertificateView& view);
SignatureVerdict VerifyCertificateSignerPart(const CertificateView& view);
// Whether the signer's key may still be used.
[[nodiscard]] bool CheckRevocationList(const CertificateView& view);
SignatureVerdict VerifyBlobPayload(
    const CertificateView& view, const SEcSignature& signature, std::span<const uint8_t> payload);

} // namespace crypto
