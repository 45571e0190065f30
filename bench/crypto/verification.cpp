// Verifications a second, beside those of the other library on the same input in the same run.
#include <benchmark/benchmark.h>

#include <chrono>

#include "support/signing/reference_signature.h"
#include "support/signing/signed_blob_builder.h"

namespace {

const reference::SignedBlobBuilder& Builder() {
    static const reference::SignedBlobBuilder builder;
    return builder;
}

// Runs both in turn, so that whatever else the machine does slows both down.
template <class Own, class Other>
void Compare(benchmark::State& state, Own own, Other other) {
    using Clock = std::chrono::steady_clock;
    Clock::duration ownTime{};
    Clock::duration otherTime{};
    for (auto _ : state) {
        const auto start = Clock::now();
        const bool isOwnGood = own();
        const auto middle = Clock::now();
        const bool isOtherGood = other();
        otherTime += Clock::now() - middle;
        ownTime += middle - start;
        if (!isOwnGood || !isOtherGood) {
            state.SkipWithError("a good signature was refused");
            return;
        }
    }
    const auto perSecond = [&](Clock::duration time) {
        return static_cast<double>(state.iterations()) /
               std::chrono::duration<double>(time).count();
    };
    state.counters["own/s"] = perSecond(ownTime);
    state.counters["other/s"] = perSecond(otherTime);
    state.counters["ratio"] = perSecond(ownTime) / perSecond(otherTime);
}

void Signature(benchmark::State& state) {
    const std::vector<uint8_t> data(100, 1);
    const crypto::SEcPublicKey key = Builder().signer.Key();
    const crypto::SEcSignature signature = Builder().signer.Sign(data);
    Compare(
        state,
        [&] {
            return crypto::SignatureVerifier().Verify(data, key, signature) ==
                   crypto::SignatureVerdict::Valid;
        },
        [&] { return reference::Verify(key, reference::Digest(data), signature); });
}
BENCHMARK(Signature);

// A whole file, with its certificate; the argument is the size of the payload.
void Blob(benchmark::State& state) {
    reference::SignedBlobBuilder builder;
    builder.payload.resize(static_cast<size_t>(state.range(0)));
    const std::vector<uint8_t> blob = builder.Build();
    const auto* certificate = reinterpret_cast<const crypto::SignerCertificate<16>*>(
        &blob[sizeof(crypto::SignedBlobHeader)]);
    const crypto::SEcPublicKey root = builder.root.Key();
    const crypto::SEcSignature signature = builder.signer.Sign(builder.payload);
    Compare(
        state, [&] { return crypto::OpenSignedBlob(blob).has_value(); },
        [&] {
            using reference::Digest;
            using reference::Verify;
            return Verify(root, Digest(reference::BytesOf(certificate->issuer)),
                       certificate->issuerSignature) &&
                   Verify(certificate->issuer.key, Digest(reference::BytesOf(certificate->signer)),
                       certificate->signerSignature) &&
                   Verify(certificate->signer.key, Digest(builder.payload), signature);
        });
}
BENCHMARK(Blob)->Arg(1 << 10)->Arg(1 << 20);

} // namespace

const crypto::STrustedKeys* crypto::GetTrustedKeys() {
    static const STrustedKeys keys = Builder().Trusted();
    return &keys;
}
