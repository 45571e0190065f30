// The memory that one batch may touch, by the GPU's addresses. Everything else is refused.
#pragma once

#include <array>
#include <atomic>
#include <cstring>
#include <span>
#include <vector>

#include "simulator/gpu/batch.h"
#include "simulator/gpu/caches.h"

namespace sim {

// The memory from an address to the end of the allocation in which it lies.
struct SRegion {
    std::span<uint8_t> bytes;
    bool isWritable = false;
    const char* name = ""; // names the region in refusals
    uint32_t address = 0;
    // The cache through which the region is read and written.
    ECache cache = ECache::None;
    CCaches* caches = nullptr;

    const uint8_t* Read(uint64_t offset, uint32_t size) const {
        CheckInside(offset, size);
        if (caches)
            caches->Read(cache, address + offset, size);
        return bytes.data() + offset;
    }

    uint8_t* Write(uint64_t offset, uint32_t size) const {
        if (!isWritable)
            RefuseWrite();
        CheckInside(offset, size);
        if (caches)
            caches->Write(cache, address + offset, size);
        return bytes.data() + offset;
    }

    // Whether a bit of the region is set, where the region holds one for each pixel or block.
    bool IsSet(uint64_t bit) const { return *Read(bit / 8, 1) >> bit % 8 & 1; }
    void Set(uint64_t bit, bool isSet) const {
        uint8_t& byte = *Write(bit / 8, 1);
        byte = (byte & ~(1 << bit % 8)) | isSet << bit % 8;
    }

    // Answers the first `size` bytes as a region of their own.
    SRegion First(uint32_t size) const {
        CheckInside(0, size);
        SRegion region = *this;
        region.bytes = bytes.first(size);
        return region;
    }

private:
    void CheckInside(uint64_t offset, uint32_t size) const {
        if (offset + size > bytes.size())
            RefuseOutside(offset);
    }
    [[noreturn]] void RefuseOutside(uint64_t offset) const;
    [[noreturn]] void RefuseWrite() const;
};

class CMemory {
public:
    // Without caches, everybody sees at once what is written.
    CMemory(const SBatch& batch, std::span<uint8_t> localArea, CCaches* caches = nullptr);

    SRegion From(uint32_t address, const char* name, ECache cache = ECache::None) const;

    template <size_t kCount>
    std::array<uint32_t, kCount> Words(uint32_t address, const char* name) const {
        std::array<uint32_t, kCount> words;
        std::memcpy(words.data(), From(address, name).Read(0, sizeof words), sizeof words);
        return words;
    }

    template <class Value>
    void Store(uint32_t address, const Value& value) const {
        std::memcpy(From(address, "the destination").Write(0, sizeof value), &value, sizeof value);
    }
    // Writes a value for threads that watch the memory while the batch runs: they see all that was
    // written before.
    void Publish(uint32_t address, uint64_t value) const {
        uint8_t* bytes = From(address, "the destination").Write(0, sizeof value);
        std::atomic_ref(*reinterpret_cast<uint64_t*>(bytes))
            .store(value, std::memory_order_release);
    }

private:
    std::vector<SListedMemory> listed_;
    CCaches* const caches_;
};

} // namespace sim
