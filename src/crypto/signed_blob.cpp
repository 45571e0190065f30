/*
 * Follows a chain of signatures from the root key down to the payload of a blob. OpenSignedBlob
 * turns the header's offsets into ranges inside the blob; VerifySignedBlob then lays a view over
 * the certificate and checks the issuer part, the signer part, the revoked key and last the
 * payload. The steps share the CertificateView, which must be set first and points into the blob's
 * own bytes, so the blob has to outlive both the view and the payload that is answered.
 */
#include "crypto/signed_blob.h"

#include <algorithm>
#include <cstring>

#include "crypto/byte_strings.h"
#include "crypto/trusted_keys.h"

namespace crypto {

namespace {

// Answers false when the range leaves the blob.
bool Cut(std::span<const uint8_t> blob, uint32_t offset, uint32_t size,
    std::span<const uint8_t>& range) {
    // The sum is made in 64 bits, because in 32 it could wrap: offset 0xFFFFFFF0 with size 0x20
    // would give 0x10 and pass as a range inside the blob.
    if (uint64_t{offset} + size > blob.size())
        return false;
    range = blob.subspan(offset, size);
    return true;
}

// The caller must have matched the size to Certificate, as nothing is checked here. The issuer is
// kept as a range besides its key, because its signature also covers the 16 or 20 unread bytes
// before the key.
template <class Certificate>
CertificateView ViewOf(std::span<const uint8_t> bytes) {
    const auto* certificate = reinterpret_cast<const Certificate*>(bytes.data());
    return {
        .signer = &certificate->signer,
        .signerSignature = &certificate->signerSignature,
        .issuer =
            bytes.subspan(offsetof(Certificate, issuer), sizeof(typename Certificate::SIssuerPart)),
        .issuerKey = &certificate->issuer.key,
        .issuerSignature = &certificate->issuerSignature,
    };
}

} // namespace

std::optional<SSignedPayload> OpenSignedBlob(std::span<const uint8_t> blob) {
    SignedBlobHeader header;
    if (blob.size() < sizeof(header))
        return std::nullopt;
    std::memcpy(&header, blob.data(), sizeof(header));

    SignedBlobDescriptor parts;
    if (!Cut(blob, header.certificateOffset, header.certificateSize, parts.certificate) ||
        !Cut(blob, header.signatureOffset, header.signatureSize, parts.signature) ||
        !Cut(blob, header.payloadOffset, header.payloadSize, parts.payload)) {
        return std::nullopt;
    }
    const std::optional<uint32_t> signerId = VerifySignedBlob(parts);
    if (!signerId)
        return std::nullopt;
    return SSignedPayload{parts.payload, *signerId};
}

std::optional<uint32_t> VerifySignedBlob(const SignedBlobDescriptor& blob) {
    CertificateView view;
    if (blob.signature.size() != sizeof(SEcSignature) ||
        !SetCertificateView(blob.certificate, view) || !VerifySignerCertificate(view)) {
        return std::nullopt;
    }
    SEcSignature signature;
    std::memcpy(&signature, blob.signature.data(), sizeof(signature));
    if (VerifyBlobPayload(view, signature, blob.payload) != SignatureVerdict::Valid)
        return std::nullopt;
    return GetSignedBlobSignerId(view);
}

bool SetCertificateView(std::span<const uint8_t> certificate, CertificateView& view) {
    switch (certificate.size()) {
    case sizeof(SignerCertificate<16>):
        view = ViewOf<SignerCertificate<16>>(certificate);
        return true;
    case sizeof(SignerCertificate<20>):
        view = ViewOf<SignerCertificate<20>>(certificate);
        return true;
    default:
        return false;
    }
}

bool VerifySignerCertificate(const CertificateView& view) {
    // The intermediate key proves nothing until the root key's signature over it holds, so the
    // issuer part comes before the signer part, which is checked with that key.
    return VerifyCertificateIssuerPart(view) == SignatureVerdict::Valid &&
           VerifyCertificateSignerPart(view) == SignatureVerdict::Valid &&
           CheckRevocationList(view);
}

uint32_t GetSignedBlobSignerId(const CertificateView& view) {
    return LoadBigEndian(view.signer->signerId);
}

SignatureVerdict VerifyCertificateIssuerPart(const CertificateView& view) {
    const STrustedKeys* trusted = GetTrustedKeys();
    if (!trusted || !view.signer)
        return SignatureVerdict::MissingInput;
    return SignatureVerifier().Verify(view.issuer, trusted->root, *view.issuerSignature);
}

SignatureVerdict VerifyCertificateSignerPart(const CertificateView& view) {
    if (!view.signer)
        return SignatureVerdict::MissingInput;
    const auto* bytes = reinterpret_cast<const uint8_t*>(view.signer);
    return SignatureVerifier().Verify(
        {bytes, sizeof(SSignerPart)}, *view.issuerKey, *view.signerSignature);
}

bool CheckRevocationList(const CertificateView& view) {
    const STrustedKeys* trusted = GetTrustedKeys();
    // An empty optional differs from every key, so without a revoked key each signer passes here;
    // without trusted keys none does.
    return trusted && view.signer && trusted->revoked != view.signer->key;
}

SignatureVerdict VerifyBlobPayload(
    const CertificateView& view, const SEcSignature& signature, std::span<const uint8_t> payload) {
    if (!view.signer)
        return SignatureVerdict::MissingInput;
    return SignatureVerifier().Verify(payload, view.signer->key, signature);
}

} // namespace crypto
