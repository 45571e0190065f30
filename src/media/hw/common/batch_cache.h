// Batches of media objects, kept under a key that says all that is in them. The GPU only reads a
// batch, so one that it is still running serves again.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "commands/memory_commands.h"
#include "media/hw/common/batch_buffer.h"
#include "platform/results.h"

namespace Media {

template <class Key, uint32_t Capacity>
class CBatchCache {
public:
    // To be called before each frame. The batches of one frame don't take each other's place while
    // there is room for more.
    void BeginFrame() { ++frame_; }

    // Answers the batch with this key. If there is none, `write` fills a new one of `bytes` bytes.
    // Null when that fails.
    template <class Write>
    CBatchBuffer* Get(
        CMediaDevice& device, const CStateHeap& heap, const Key& key, uint64_t bytes, Write write) {
        SEntry* entry =
            std::ranges::find_if(entries_, [&](const SEntry& known) { return known.key == key; });
        if (entry == entries_.end()) {
            const uint64_t size =
                (bytes + sizeof(V6HDL::EndBatch) + kGranule - 1) / kGranule * kGranule;
            entry = &ChooseEntry(heap, size);
            entry->key.reset();
            CBatchBuffer& batch = entry->batch;
            if (batch.IsBusy(heap))
                batch.Release();
            if (size > UINT32_MAX || batch.Reserve(device, size) < 0 || batch.Lock() < 0)
                return nullptr;
            write(batch);
            batch.Write(V6HDL::EndBatch());
            if (batch.Unlock() < 0)
                return nullptr;
            entry->key = key;
        }
        entry->frame = frame_;
        return &entry->batch;
    }

private:
    static constexpr uint32_t kGranule = 32768;

    struct SEntry {
        CBatchBuffer batch;
        std::optional<Key> key;
        uint32_t frame = 0;
    };

    SEntry& ChooseEntry(const CStateHeap& heap, uint64_t size) {
        enum ECost { kLargeEnough, kTooSmall, kNew, kOfThisFrame, kBusy };
        return *std::ranges::min_element(entries_, {}, [&](const SEntry& entry) {
            if (entry.batch.GetSize() == 0)
                return kNew;
            if (entry.batch.IsBusy(heap))
                return kBusy;
            return entry.frame == frame_          ? kOfThisFrame
                   : entry.batch.GetSize() < size ? kTooSmall
                                                  : kLargeEnough;
        });
    }

    std::array<SEntry, Capacity> entries_;
    uint32_t frame_ = 0;
};

} // namespace Media
