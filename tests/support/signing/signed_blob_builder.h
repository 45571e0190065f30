// Signed blobs for tests, from keys made up here.
#pragma once

#include <cstring>
#include <vector>

#include "crypto/byte_strings.h"
#include "crypto/signed_blob.h"
#include "crypto/trusted_keys.h"
#include "support/signing/signer.h"

namespace reference {

// Who signs, and what the blob says of itself. A test changes what it is about and then builds.
struct SignedBlobBuilder {
    Signer root{1001};
    Signer issuer{1002};
    Signer signer{1003};
    uint32_t signerId = 258;
    std::vector<uint8_t> payload = {'k', 'e', 'r', 'n', 'e', 'l'};

    // The keys with which the driver accepts it.
    crypto::STrustedKeys Trusted() const {
        return {.root = root.Key(), .revoked = {Signer(1004).Key()}};
    }

    std::vector<uint8_t> Build() const { return Build<16>(); }

    // Header, certificate, signature and payload follow each other without gaps.
    template <size_t kUnreadIssuerSize>
    std::vector<uint8_t> Build() const {
        crypto::SignerCertificate<kUnreadIssuerSize> certificate;
        std::memset(&certificate, 0xC7, sizeof(certificate));
        certificate.issuer.key = issuer.Key();
        certificate.issuerSignature = root.Sign(BytesOf(certificate.issuer));
        certificate.signer.key = signer.Key();
        crypto::StoreBigEndian(signerId, certificate.signer.signerId);
        certificate.signerSignature = issuer.Sign(BytesOf(certificate.signer));
        crypto::SEcSignature signature = signer.Sign(payload);

        crypto::SignedBlobHeader header;
        std::memset(&header, 0xC7, sizeof(header));
        header.certificateOffset = sizeof(header);
        header.certificateSize = sizeof(certificate);
        header.signatureOffset = header.certificateOffset + header.certificateSize;
        header.signatureSize = sizeof(signature);
        header.payloadOffset = header.signatureOffset + header.signatureSize;
        header.payloadSize = static_cast<uint32_t>(payload.size());

        std::vector<uint8_t> blob;
        const std::span<const uint8_t> parts[] = {
            BytesOf(header), BytesOf(certificate), BytesOf(signature), payload};
        for (const std::span<const uint8_t> part : parts)
            blob.insert(blob.end(), part.begin(), part.end());
        return blob;
    }
};

} // namespace reference
