// Bytes that are written record by record and read as one block, such as the instructions of a
// kernel.
//
// The stream owns its memory: the chunks written since the last join, and one block with all that
// came before. A record never straddles two chunks, so its writer gets it in one piece.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/buffer.h"
#include "containers/dynamic_array.h"
#include "containers/object.h"
#include "services/block_copy.h"

namespace Ktl {

template <class Allocator>
class CStream : public CObject<Allocator> {
public:
    CStream() = default;
    ~CStream() override { DeleteChunks(); }
    CStream(const CStream&) = delete;
    CStream& operator=(const CStream&) = delete;

    // Room for the next record, zeroed, which holds until the next GetLinearBuffer. Null, with
    // nothing added, when memory ran out.
    void* Reserve(uint32_t size) {
        if (size > UINT32_MAX - size_)
            return nullptr;
        if ((!chunk_ || size > chunk_->GetAvailableSize()) && !AddChunk(size))
            return nullptr;
        size_ += size;
        return chunk_->Allocate(size);
    }

    // Everything written so far as one block, which may be changed in place and holds until more is
    // joined to it. Null while nothing was written, and when memory ran out; the stream is then as
    // it was.
    uint8_t* GetLinearBuffer();

    // The sum of all reservations.
    uint32_t GetSize() const { return size_; }

private:
    using CChunk = CBuffer<Allocator>;

    static constexpr uint32_t kChunkSize = 4096;
    static constexpr uint32_t kAlignment = 4;

    bool AddChunk(uint32_t size);
    void DeleteChunks() {
        for (CChunk* chunk : chunks_)
            delete chunk;
        chunks_.Delete();
        chunk_ = nullptr;
    }

    // What was joined comes first, then the chunks in their order.
    CChunk joined_;
    CDynamicArray<CChunk*, Allocator> chunks_;
    // The last of them.
    CChunk* chunk_ = nullptr;
    uint32_t size_ = 0;
};

template <class Allocator>
bool CStream<Allocator>::AddChunk(uint32_t size) {
    auto* chunk = new CChunk;
    if (!chunk || !chunk->Allocate(std::max(size, kChunkSize), kAlignment) ||
        !chunks_.Append(chunk)) {
        delete chunk;
        return false;
    }
    chunk_ = chunk;
    return true;
}

template <class Allocator>
uint8_t* CStream<Allocator>::GetLinearBuffer() {
    const uint32_t joinedSize = joined_.GetSize();
    if (size_ != joinedSize) {
        if (!joined_.Reallocate(size_ - joinedSize, kAlignment))
            return nullptr;
        for (const CChunk* chunk : chunks_) {
            const uint32_t chunkSize = chunk->GetUsedSize();
            FastMemCopy(joined_.Allocate(chunkSize), chunk->GetData(), chunkSize);
        }
        DeleteChunks();
    }
    return joined_.GetData();
}

} // namespace Ktl
