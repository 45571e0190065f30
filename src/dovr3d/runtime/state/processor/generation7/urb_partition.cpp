/*
 * Divides the URB among the vertex, hull, domain and geometry stages in whole blocks, and looks up
 * the room for push constants in a table. The division starts from fixed shares, passes on blocks
 * that a full stage cannot use, takes the tail from the last stage present and then lays the parts
 * out in order. Least entry counts win over the space there is, so the caller must check that the
 * parts end within the URB.
 */
#include "dovr3d/runtime/state/processor/generation7/urb_partition.h"

#include <algorithm>

namespace Dovr3D {
namespace {

// Two blocks of 8 KiB hold the 16 KiB that the table of push constant spaces divides.
constexpr uint32_t kPushConstantBlocks = 2;
// Entries of up to so many rows are allotted in groups.
constexpr uint32_t kLargestGroupedEntry = 9;
constexpr uint32_t kEntryGroup = 8;

using SShares = std::array<uint32_t, kUrbStageCount>;

SShares GetShares(const SUrbRequest& request) {
    // The URB must be larger than these blocks, or the subtraction wraps. A URB of 128 KiB has 16
    // blocks and leaves a pool of 14.
    const uint32_t pool = request.urbSize / kUrbBlockSize - kPushConstantBlocks;
    const auto part = [pool](float fraction) {
        return static_cast<uint32_t>(static_cast<float>(pool) * fraction);
    };
    const bool hasHull = request.stages[kHullUrb].isPresent;
    const bool hasDomain = request.stages[kDomainUrb].isPresent;
    const bool hasGeometry = request.stages[kGeometryUrb].isPresent;
    // Fractions are rounded down: a pool of 14 gives 2, 5 and 5 blocks without a geometry stage.
    // What rounding leaves over is not handed out later.
    if (hasHull && hasDomain) {
        return hasGeometry ? SShares{part(0.1f), part(0.3f), part(0.2f), part(0.3f)}
                           : SShares{part(0.2f), part(0.4f), part(0.4f), 0};
    }
    if (!hasHull && !hasDomain && hasGeometry)
        return {part(0.4f), 0, 0, part(0.6f)};
    // With the vertex stage alone, the divisor is 1 and it gets the whole pool.
    const uint32_t share = pool / (1 + hasHull + hasDomain + hasGeometry);
    return {share, hasHull ? share : 0, hasDomain ? share : 0, hasGeometry ? share : 0};
}

uint32_t GetEntryBytes(const SUrbStageRequest& stage) {
    return stage.entrySize * kUrbRowSize;
}

uint32_t CountEntries(const SUrbStageRequest& stage, uint32_t bytes) {
    const uint32_t count = bytes / GetEntryBytes(stage);
    // A block holds 42 entries of three rows, which become 40. It holds 12 entries of ten rows,
    // and these stay 12.
    return stage.entrySize > kLargestGroupedEntry ? count : count - count % kEntryGroup;
}

uint32_t Limit(const SUrbStageRequest& stage, uint32_t count) {
    // The least count is applied last and wins over both the space and the greatest count.
    return std::max(std::min(count, stage.maxEntryCount), stage.minEntryCount);
}

uint32_t CountWholeBlocks(const SUrbStageRequest& stage, uint32_t entryCount) {
    // Rounds down, so a stage never gives away a block that its own entries still reach into.
    return entryCount * GetEntryBytes(stage) / kUrbBlockSize;
}

} // namespace

std::array<SUrbPart, kUrbStageCount> PartitionUrb(const SUrbRequest& request) {
    SShares shares = GetShares(request);
    std::array<SUrbPart, kUrbStageCount> parts;

    // Blocks that a stage cannot fill with its greatest number of entries go to the others, the
    // last stage first.
    std::array<bool, kUrbStageCount> canGrow{};
    uint32_t spare = 0;
    uint32_t last = kVertexUrb;
    for (uint32_t index = 0; index < kUrbStageCount; ++index) {
        const SUrbStageRequest& stage = request.stages[index];
        if (!stage.isPresent)
            continue;
        last = index;
        const uint32_t count = CountEntries(stage, shares[index] * kUrbBlockSize);
        parts[index].entryCount = Limit(stage, count);
        canGrow[index] = count <= stage.maxEntryCount;
        if (!canGrow[index]) {
            // Five blocks hold 640 entries of one row. With a greatest count of 512, the 128 left
            // over fill one block, which becomes spare.
            const uint32_t surplus = CountWholeBlocks(stage, count - stage.maxEntryCount);
            shares[index] -= surplus;
            spare += surplus;
        }
    }
    for (uint32_t index = kUrbStageCount; index-- > 0 && spare != 0;) {
        if (!canGrow[index])
            continue;
        const SUrbStageRequest& stage = request.stages[index];
        const uint32_t missing = stage.maxEntryCount - parts[index].entryCount;
        // A stage that lacks less than a whole block gets nothing, and blocks that no stage can
        // use stay spare.
        const uint32_t grant = std::min(CountWholeBlocks(stage, missing), spare);
        spare -= grant;
        shares[index] += grant;
        parts[index].entryCount = Limit(stage, CountEntries(stage, shares[index] * kUrbBlockSize));
    }

    if (request.tailRows != 0) {
        const SUrbStageRequest& stage = request.stages[last];
        const uint32_t bytes = shares[last] * kUrbBlockSize;
        // Bounded by the part itself, so the subtraction below cannot wrap. If the tail takes it
        // all, the least entry count still applies.
        const uint32_t tail = std::min(request.tailRows * kUrbRowSize, bytes);
        parts[last].entryCount = Limit(stage, CountEntries(stage, bytes - tail));
    }

    // A stage that was raised to its least number of entries moves the parts behind it back.
    uint32_t start = kPushConstantBlocks;
    for (uint32_t index = 0; index < kUrbStageCount; ++index) {
        parts[index].startBlock = start;
        const uint32_t bytes = parts[index].entryCount * GetEntryBytes(request.stages[index]);
        // A share of one block with 64 entries of three rows needs 12288 bytes, so the next part
        // starts two blocks on. An absent stage has neither share nor entries and does not move
        // the start.
        start += std::max(shares[index], (bytes + kUrbBlockSize - 1) / kUrbBlockSize);
    }
    return parts;
}

SPushSpace GetPushSpace(uint32_t stageCount, uint32_t position) {
    // The row is chosen by the number of stages, the column by the position among them. The spaces
    // of a row follow each other without gaps.
    static constexpr SPushSpace kSpaces[5][5] = {
        {{0, 15}},
        {{0, 8}, {8, 8}},
        {{0, 6}, {6, 5}, {11, 5}},
        {{0, 4}, {4, 4}, {8, 4}, {12, 4}},
        {{0, 4}, {4, 3}, {7, 3}, {10, 3}, {13, 3}},
    };
    return kSpaces[stageCount - 1][position];
}

} // namespace Dovr3D
