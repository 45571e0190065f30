/*
 * Manages the block behind a query and puts the query's commands into the batch. A derived class
 * passes a callable through Write or WriteEnd, and ReserveAndWrite runs it twice, first to measure
 * and then to write. An end also records the current sequence number, which the processor checks
 * before it lets Read load from the block.
 */
#include "dovr3d/runtime/processors/query/private_query.h"

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "dovr3d/runtime/processors/query/query_writer.h"
#include "dovr3d/runtime/resources/graphics_heap.h"
#include "dovr3d/runtime/resources/resource_manager.h"

namespace Dovr3D {

namespace {

// The alignment that a counter report needs.
constexpr uint32_t kBlockAlignment = 64;

} // namespace

CPrivateQuery::~CPrivateQuery() {
    if (block_)
        processor_.GetHeap()->FreeBlock(block_);
}

uint32_t CPrivateQuery::Initialize() {
    if (!blockSize_ || !processor_.GetHeap())
        return kSuccess;
    const uint32_t result =
        processor_.GetHeap()->AllocateBlock(blockSize_, kBlockAlignment, block_);
    // A block that was allocated but has no CPU address stays in block_, and the destructor frees
    // it.
    if (!Succeeded(result) || !block_->GetCpuAddress())
        return WithFailure(result, kOutOfTransientMemory);
    // A query that is read without having run must not tell what another one found.
    std::memset(block_->GetCpuAddress(), 0, blockSize_);
    return kSuccess;
}

CContext& CPrivateQuery::GetContext() const {
    return processor_.GetContext();
}

bool CPrivateQuery::IsGeneration7() const {
    return processor_.IsGeneration7Processor();
}

const uint8_t* CPrivateQuery::GetMemory() const {
    return block_->GetCpuAddress();
}

uint32_t CPrivateQuery::ReserveAndWrite(CCommandsCall call, const void* commands, bool isEnd) {
    CContext& context = GetContext();
    CPrivateCommandTransport& transport = *context.GetCommandTransport();
    CPrivateResourceManager& resources = *context.GetResourceManager();
    CQueryWriter writer(context);
    // Since this runs twice, `commands` must write the same both times and change nothing but the
    // writer.
    const auto goThrough = [&] {
        call(commands, writer);
        if (isEnd)
            writer.Stamp();
    };

    goThrough();
    uint8_t* start = nullptr;
    const uint32_t result = transport.ReserveSpace(writer.GetSize(), start);
    if (!Succeeded(result))
        return result;

    uint32_t allocation = 0;
    uint64_t address = 0;
    if (block_) {
        allocation = processor_.GetHeap()->ResolveBlock(*block_, EAccess::Write);
        // The reserved space goes back whole and no sequence number has changed, so the caller can
        // flush and repeat the call.
        if (!allocation) {
            transport.ReleaseSpace(writer.GetSize());
            return kOutOfBatchSpace;
        }
        address = context.UsesRelocations() ? block_->GetOffsetInPage() : block_->GetGpuAddress();
        block_->lastUseSequence = resources.GetCurrentSequence();
    }
    writer.StartWriting(start, allocation, address);
    goThrough();
    // Returns what was reserved but not filled: of 256 bytes with 192 written, 64.
    transport.ReleaseSpace(start + writer.GetSize() - writer.GetCursor());

    if (isEnd) {
        // Taken before the number advances: an end written under number 7 must wait for 7, not for
        // later work.
        sequence_ = resources.GetCurrentSequence();
        resources.AdvanceSequence();
    }
    return kSuccess;
}

} // namespace Dovr3D
