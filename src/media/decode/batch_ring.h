// The second-level batches that hold the objects of a picture's slices or macroblocks, used in
// turn.
#pragma once

#include <array>

#include "commands/command_writer.h"
#include "media/decode/decoder_setup.h"

namespace Media {

// Writes a second-level batch from its start, and keeps it locked while the writer lives. The
// writer has failed from the start when the buffer can't be locked.
class CBatchWriter : private CResourceLock, public V6HDL::CCommandWriter {
public:
    explicit CBatchWriter(const MediaOsResource& batch)
        : CResourceLock(batch, D3d::kLockWriteOnly) {
        if (*this)
            static_cast<CCommandWriter&>(*this) = CCommandWriter(GetBytes());
    }
};

class CBatchRing {
public:
    static constexpr uint32_t kUsualCount = 3;
    static constexpr uint32_t kLargestCount = 15;

    // Each batch has room for its end and, for every macroblock, an object of `objectSize` bytes.
    bool Allocate(const SDecoderSetup& setup, uint32_t objectSize, uint32_t count = kUsualCount);

    uint32_t GetCount() const { return count_; }
    // Answers the current batch, or the one that was current `back` turns before.
    const MediaOsResource& Get(uint32_t back = 0) const {
        return batches_[(index_ + count_ - back) % count_];
    }
    void Advance() { index_ = (index_ + 1) % count_; }

private:
    std::array<COwnedSurface, kLargestCount> batches_;
    uint32_t count_ = 1;
    uint32_t index_ = 0;
};

} // namespace Media
