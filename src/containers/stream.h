// Bytes that are written record by record and read as one block, such as the instructions of a
// kernel.
//
// The stream owns its memory: one block with what was joined, and behind that the chunks written
// since. A record never straddles two chunks, so its writer gets it in one piece.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "containers/object.h"
#include "services/block_copy.h"

namespace Ktl {

template <class Allocator>
class CStream : public CObject<Allocator> {
public:
    CStream() = default;
    ~CStream() override {
        DeleteChunks();
        Allocator::FreeStorage(joined_);
    }
    CStream(const CStream&) = delete;
    CStream& operator=(const CStream&) = delete;

    // Room for the next record, zeroed, which holds until the next GetLinearBuffer. Null, with
    // nothing added, when memory ran out.
    void* Reserve(uint32_t size) {
        // A record of no bytes has a place too, for null means failure.
        if ((size > end_ - next_ || !next_) && !AddChunk(size))
            return nullptr;
        void* record = next_;
        next_ += size;
        return record;
    }

    // The last bytes written, which may be changed in place; the pointer holds as long as that to
    // the last record. Null when the bytes lie in several pieces, which those of a single record
    // never do.
    void* GetLast(uint32_t size) {
        if (last_)
            return size <= GetOpenSize() ? next_ - size : nullptr;
        return size <= joinedSize_ ? joined_ + joinedSize_ - size : nullptr;
    }

    // Everything written so far as one block, which may be changed in place and holds until more is
    // joined to it. Null while nothing was written, and when memory ran out; the stream is then as
    // it was.
    uint8_t* GetLinearBuffer();

    // The sum of all reservations.
    uint32_t GetSize() const { return closedSize_ + GetOpenSize(); }

private:
    // The head of a block of memory; the records follow it.
    struct SChunk {
        SChunk* next;
        // How many bytes the chunk holds. This is set when the next chunk is begun.
        uint32_t size;

        uint8_t* GetData() { return reinterpret_cast<uint8_t*>(this + 1); }
    };

    static constexpr uint32_t kChunkSize = 4096;

    // What was written to the last chunk, the only open one.
    uint32_t GetOpenSize() const {
        return last_ ? static_cast<uint32_t>(next_ - last_->GetData()) : 0;
    }
    void CloseChunk() {
        if (last_)
            last_->size = GetOpenSize();
        closedSize_ += GetOpenSize();
    }
    bool AddChunk(uint32_t size);
    void DeleteChunks();

    // The room left in the last chunk.
    uint8_t* next_ = nullptr;
    uint8_t* end_ = nullptr;

    SChunk* first_ = nullptr;
    SChunk* last_ = nullptr;
    uint8_t* joined_ = nullptr;
    uint32_t joinedSize_ = 0;
    // The size of the joined block and of all chunks but the last.
    uint32_t closedSize_ = 0;
};

template <class Allocator>
bool CStream<Allocator>::AddChunk(uint32_t size) {
    const uint32_t chunkSize = std::max(size, kChunkSize);
    // Sizes are counted in 32 bits, that of the whole stream too.
    if (chunkSize > UINT32_MAX - GetSize())
        return false;
    const uint64_t blockSize = sizeof(SChunk) + uint64_t{chunkSize};
    auto* chunk = static_cast<SChunk*>(Allocator::AllocateStorage(blockSize));
    if (!chunk)
        return false;
    std::memset(chunk, 0, blockSize);

    CloseChunk();
    (last_ ? last_->next : first_) = chunk;
    last_ = chunk;
    next_ = chunk->GetData();
    end_ = next_ + chunkSize;
    return true;
}

template <class Allocator>
uint8_t* CStream<Allocator>::GetLinearBuffer() {
    if (GetSize() == joinedSize_)
        return joined_;
    auto* joined = static_cast<uint8_t*>(Allocator::AllocateStorage(GetSize()));
    if (!joined)
        return nullptr;
    CloseChunk();
    FastMemCopy(joined, joined_, joinedSize_);
    uint8_t* end = joined + joinedSize_;
    for (SChunk* chunk = first_; chunk; chunk = chunk->next) {
        FastMemCopy(end, chunk->GetData(), chunk->size);
        end += chunk->size;
    }
    DeleteChunks();
    Allocator::FreeStorage(joined_);
    joined_ = joined;
    joinedSize_ = closedSize_;
    return joined_;
}

template <class Allocator>
void CStream<Allocator>::DeleteChunks() {
    while (SChunk* chunk = first_) {
        first_ = chunk->next;
        Allocator::FreeStorage(chunk);
    }
    last_ = nullptr;
    next_ = end_ = nullptr;
}

} // namespace Ktl
