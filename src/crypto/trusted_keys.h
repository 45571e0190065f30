// The keys that decide which signed blobs are accepted.
#pragma once

#include <optional>

#include "crypto/ecdsa_verifier.h"

namespace crypto {

struct STrustedKeys {
    // The root key. It signs the intermediate keys, which sign those of the signers.
    SEcPublicKey root;
    // A signer's key that is no longer accepted.
    std::optional<SEcPublicKey> revoked;
};

// Answers null when the driver was built without keys; nothing signed is accepted then. The source
// file defines nothing else, so that a test can link its own keys in its place.
const STrustedKeys* GetTrustedKeys();

} // namespace crypto
