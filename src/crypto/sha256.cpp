/*
 * Computes SHA-256 over data that arrives in pieces of any size. Update compresses full blocks
 * straight from the input and keeps the remainder in the context, where the next call fills it up
 * first. Final pads a copy of that remainder and compresses it into a copy of the state, which
 * leaves the context ready for more data.
 */
#include "crypto/sha256.h"

#include <algorithm>
#include <cstring>

#include "crypto/byte_strings.h"

namespace crypto {

namespace {

constexpr size_t kLengthSize = sizeof(uint64_t);

} // namespace

void Sha256Reset(Sha256Context& context) {
    context = Sha256Context();
}

void Sha256Update(std::span<const uint8_t> data, Sha256Context& context) {
    if (data.empty())
        return;
    // Taken before the count grows, since it tells where the waiting bytes end.
    const size_t buffered = context.byteCount % kSha256BlockSize;
    context.byteCount += data.size();
    if (buffered) {
        const size_t taken = std::min(data.size(), kSha256BlockSize - buffered);
        std::memcpy(&context.block[buffered], data.data(), taken);
        data = data.subspan(taken);
        if (buffered + taken < kSha256BlockSize)
            return;
        Sha256CompressBlocks(context.block, context.state);
    }
    Sha256CompressBlocks(data, context.state);
    // Fewer than 64 bytes are left over, and they start the block anew, as nothing waits in it by
    // now.
    const auto rest = data.last(data.size() % kSha256BlockSize);
    std::ranges::copy(rest, context.block.begin());
}

Sha256Value Sha256Final(const Sha256Context& context) {
    // The data, a single bit, zeros, and the length in bits at the end of a block.
    const size_t buffered = context.byteCount % kSha256BlockSize;
    uint8_t end[2 * kSha256BlockSize] = {};
    // Only the waiting bytes are copied; those behind them are stale or were never set.
    std::memcpy(end, context.block.data(), buffered);
    end[buffered] = 0x80;
    // With 55 bytes waiting, 55 + 1 + 8 = 64 still fits one block; with 56 the length moves to a
    // second one.
    const size_t size =
        buffered + 1 + kLengthSize > kSha256BlockSize ? 2 * kSha256BlockSize : kSha256BlockSize;
    const uint64_t bitCount = context.byteCount * 8;
    StoreBigEndian(static_cast<uint32_t>(bitCount >> 32), end + size - 8);
    StoreBigEndian(static_cast<uint32_t>(bitCount), end + size - 4);

    Sha256State state = context.state;
    Sha256CompressBlocks({end, size}, state);
    Sha256Value value;
    for (size_t i = 0; i < state.size(); ++i)
        StoreBigEndian(state[i], &value[4 * i]);
    return value;
}

void Sha256FinalTruncated(std::span<uint8_t> value, const Sha256Context& context) {
    const Sha256Value whole = Sha256Final(context);
    std::copy_n(whole.begin(), std::min(value.size(), whole.size()), value.begin());
}

Sha256Value Sha256FinalReset(Sha256Context& context) {
    const Sha256Value value = Sha256Final(context);
    Sha256Reset(context);
    return value;
}

Sha256Value Sha256Digest(std::span<const uint8_t> data) {
    Sha256Context context;
    Sha256Update(data, context);
    return Sha256Final(context);
}

} // namespace crypto
