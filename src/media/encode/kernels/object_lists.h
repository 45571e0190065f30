// Second-level batches with one media object, and so one thread, for each block of a picture.
#pragma once

#include <cstdint>
#include <optional>

#include "commands/media_pipeline.h"
#include "media/encode/kernels/block_grid.h"
#include "media/hw/common/batch_buffer.h"
#include "media/os/media_heap.h"
#include "platform/results.h"

namespace Media {

// The neighbours that a thread waits for.
namespace ScoreboardMask {
inline constexpr uint32_t kLeft = 1;
inline constexpr uint32_t kAbove = 2;
inline constexpr uint32_t kLeftAndAbove = kLeft | kAbove;
inline constexpr uint32_t kWholeNeighbourhood = 15;
inline constexpr uint32_t kOfPairs = 0xFF;
} // namespace ScoreboardMask

// A batch that is written again only when it is wanted for another `Key`.
template <class Key>
class CCachedBatch {
public:
    bool Reserve(CMediaDevice& device, uint32_t size) {
        if (size > batch_.GetSize())
            builtFor_.reset();
        return batch_.Reserve(device, size) >= 0;
    }
    const MediaOsResource& GetResource() const { return batch_.GetResource(); }
    bool IsBuiltFor(const Key& key) const { return builtFor_ == key; }
    void Forget() { builtFor_.reset(); }

    // `write` gets a V6HDL::CCommandWriter; the end of the batch follows what it writes. False when
    // the batch can't be locked or is too short.
    template <class Write>
    bool Build(const Key& key, Write write) {
        if (IsBuiltFor(key))
            return true;
        builtFor_.reset();
        if (batch_.Lock() < 0)
            return false;
        write(batch_);
        batch_.Write(V6HDL::EndBatch());
        if (batch_.Unlock() >= 0)
            builtFor_ = key;
        return builtFor_.has_value();
    }

private:
    CBatchBuffer batch_;
    std::optional<Key> builtFor_;
};

enum class EBlockOrder {
    Raster,
    Columns,
    // Each block comes after its left, upper and upper right neighbour.
    Wavefront26,
    // Each block comes after its left and upper neighbour.
    Wavefront45,
    // As Wavefront26, by pairs of macroblocks.
    Pairs,
};

// The threads of an AVC kernel. They have no inline data but one empty word.
struct SObjectListShape {
    SBlockGrid grid;
    EBlockOrder order = EBlockOrder::Raster;
    uint32_t scoreboardMask = 0;
    bool usesScoreboard = false;
    // The size of the record that each block has in the indirect data.
    uint32_t recordSize = 0;
    // These are for a list of some of a picture's rows: the first block's number, and how many
    // blocks there are.
    uint32_t firstBlock = 0;
    uint32_t blockLimit = ~0u;

    bool operator==(const SObjectListShape&) const = default;
};

using CObjectList = CCachedBatch<SObjectListShape>;

struct BlockObject : V6HDL::RunMediaObject {
    static constexpr uint32_t kSize = V6HDL::RunMediaObject::kBytes + sizeof(uint32_t);

    constexpr BlockObject() : BlockObject(0, 0) {}
    constexpr BlockObject(uint32_t descriptor, uint32_t data)
        : RunMediaObject(descriptor, kSize), inlineData(data) {}

    uint32_t inlineData;
};
static_assert(sizeof(BlockObject) == BlockObject::kSize && BlockObject().words[0] == 0x71000005);

// The size has room for the ends of so many parts.
constexpr uint32_t GetObjectListSize(SBlockGrid grid, uint32_t partCount = 1) {
    return grid.GetCount() * BlockObject::kSize + partCount * 32;
}

// Puts blocks in order, in memory that it takes once.
class CBlockSorter {
public:
    bool Create(SBlockGrid largest) { return order_.Allocate(largest.GetCount()); }

    // Answers the numbers of the blocks in that order; empty for a grid larger than the one it was
    // created for.
    std::span<const uint16_t> Sort(SBlockGrid grid, EBlockOrder order);
    // Writes one media object for each block, but not the end of the batch.
    void WriteObjects(V6HDL::CCommandWriter& batch, const SObjectListShape& shape);
    bool Build(CObjectList& list, const SObjectListShape& shape) {
        return list.Build(shape, [&](V6HDL::CCommandWriter& batch) { WriteObjects(batch, shape); });
    }

private:
    CHeapArray<uint16_t> order_;
};

} // namespace Media
