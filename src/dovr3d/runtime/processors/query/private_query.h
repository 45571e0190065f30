// One query: the base of a class for each kind.
#pragma once

#include <cstdint>
#include <cstring>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/result.h"
#include "dovr3d/runtime/processors/query/query_types.h"

namespace Dovr3D {

class CContext;
class CGraphicsHeapBlock;
class CPublicQueryProcessor;
class CQueryWriter;

// A query owns the block of graphics memory into which the GPU writes, and knows the commands that
// make it do so and what the values mean. Finding room for the commands and waiting for them it
// leaves to the processor. This base class by itself is a query that succeeds without doing
// anything.
class CPrivateQuery : public Ktl::CObject<CAllocator> {
public:
    CPrivateQuery(CPublicQueryProcessor& processor, EQueryType type, uint32_t blockSize = 0)
        : processor_(processor), type_(type), blockSize_(blockSize) {}
    ~CPrivateQuery() override;
    // Answers kOutOfTransientMemory when there is no room for the block.
    virtual uint32_t Initialize();

    EQueryType GetType() const { return type_; }
    // Null for a kind of query that needs no block, and in a deferred context.
    CGraphicsHeapBlock* GetBlock() const { return block_; }

    // ---- For the query processor, which may call each of these again after a failure.

    virtual uint32_t Begin() { return kSuccess; }
    virtual uint32_t End() { return kSuccess; }
    // Makes the hardware's predicate what the query found, or the opposite.
    virtual uint32_t SetPredicate(bool /*isInverted*/) { return kInvalidRequest; }
    // Reads the result, once the GPU has passed the query's end.
    virtual uint32_t Read(UQueryResult&) { return kSuccess; }
    virtual bool HasCounterStream() const { return false; }

    // The number of the work with the query's last end; 0 before the first.
    uint64_t GetSequence() const { return sequence_; }

protected:
    CContext& GetContext() const;
    bool IsGeneration7() const;

    // `commands` is called with a CQueryWriter and writes the query's commands. WriteEnd also
    // stamps the query with the number of the current work.
    template <class Commands>
    uint32_t Write(const Commands& commands) {
        return Write(commands, false);
    }
    template <class Commands>
    uint32_t WriteEnd(const Commands& commands) {
        return Write(commands, true);
    }

    template <class Value = uint64_t>
    Value Load(uint32_t field) const {
        Value value;
        std::memcpy(&value, GetMemory() + field, sizeof value);
        return value;
    }
    uint64_t LoadDifference(uint32_t begin, uint32_t end) const { return Load(end) - Load(begin); }
    const uint8_t* GetMemory() const;

    CPublicQueryProcessor& processor_;

private:
    using CCommandsCall = void (*)(const void* commands, CQueryWriter& writer);

    template <class Commands>
    uint32_t Write(const Commands& commands, bool isEnd) {
        const CCommandsCall call = [](const void* erased, CQueryWriter& writer) {
            (*static_cast<const Commands*>(erased))(writer);
        };
        return ReserveAndWrite(call, &commands, isEnd);
    }
    uint32_t ReserveAndWrite(CCommandsCall call, const void* commands, bool isEnd);

    const EQueryType type_;
    const uint32_t blockSize_;
    CGraphicsHeapBlock* block_ = nullptr;
    uint64_t sequence_ = 0;
};

// A query of a type that the driver doesn't serve.
class CUnsupportedQuery : public CPrivateQuery {
public:
    using CPrivateQuery::CPrivateQuery;

    uint32_t Begin() override { return kInvalidRequest; }
    uint32_t End() override { return kInvalidRequest; }
    uint32_t Read(UQueryResult&) override { return kInvalidRequest; }
};

} // namespace Dovr3D
