#include "crypto/signed_blob.h"

#include <algorithm>
#include <cstring>

#include "crypto/byte_strings.h"
#include "crypto/trusted_keys.h"

namespace crypto {

namespace {

// Of the last blob that this thread has verified.
thread_local bool isVerified = false;
thread_local uint32_t verifiedSignerId = 0;

// Answers false when the range leaves the blob.
bool Cut(std::span<const uint8_t> blob, uint32_t offset, uint32_t size,
    std::span<const uint8_t>& range) {
    if (uint64_t{offset} + size > blob.size())
        return false;
    range = blob.subspan(offset, size);
    return true;
}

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
    isVerified = false;
    SignedBlobHeader header;
    if (blob.size() < sizeof(header))
        return std::nullopt;
    std::memcpy(&header, blob.data(), sizeof(header));

    SignedBlobDescriptor parts;
    SSignedPayload payload;
    if (!Cut(blob, header.certificateOffset, header.certificateSize, parts.certificate) ||
        !Cut(blob, header.signatureOffset, header.signatureSize, parts.signature) ||
        !Cut(blob, header.payloadOffset, header.payloadSize, parts.payload) ||
        !VerifySignedBlob(parts) || !GetSignedBlobSignerId(payload.signerId)) {
        return std::nullopt;
    }
    payload.bytes = parts.payload;
    return payload;
}

bool VerifySignedBlob(const SignedBlobDescriptor& blob) {
    isVerified = false;
    CertificateView view;
    if (blob.signature.size() != sizeof(SEcSignature) ||
        !SetCertificateView(blob.certificate, view) || !VerifySignerCertificate(view)) {
        return false;
    }
    SEcSignature signature;
    std::memcpy(&signature, blob.signature.data(), sizeof(signature));
    isVerified = VerifyBlobPayload(view, signature, blob.payload) == SignatureVerdict::Valid;
    return isVerified;
}

bool GetSignedBlobSignerId(uint32_t& signerId) {
    if (isVerified)
        signerId = verifiedSignerId;
    return isVerified;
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
    isVerified = false;
    if (VerifyCertificateIssuerPart(view) != SignatureVerdict::Valid ||
        VerifyCertificateSignerPart(view) != SignatureVerdict::Valid ||
        !CheckRevocationList(view)) {
        return false;
    }
    verifiedSignerId = LoadBigEndian(view.signer->signerId);
    return true;
}

SignatureVerdict VerifyCertificateIssuerPart(const CertificateView& view) {
    const STrustedKeys* trusted = GetTrustedKeys();
    if (!trusted || !view.signer)
        return SignatureVerdict::MissingInput;
    return GetSignatureVerifier().Verify(view.issuer, trusted->root, *view.issuerSignature);
}

SignatureVerdict VerifyCertificateSignerPart(const CertificateView& view) {
    if (!view.signer)
        return SignatureVerdict::MissingInput;
    const auto* bytes = reinterpret_cast<const uint8_t*>(view.signer);
    return GetSignatureVerifier().Verify(
        {bytes, sizeof(SSignerPart)}, *view.issuerKey, *view.signerSignature);
}

bool CheckRevocationList(const CertificateView& view) {
    const STrustedKeys* trusted = GetTrustedKeys();
    return trusted && view.signer && trusted->revoked != view.signer->key;
}

SignatureVerdict VerifyBlobPayload(
    const CertificateView& view, const SEcSignature& signature, std::span<const uint8_t> payload) {
    if (!view.signer)
        return SignatureVerdict::MissingInput;
    return GetSignatureVerifier().Verify(payload, view.signer->key, signature);
}

} // namespace crypto
