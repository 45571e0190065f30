// The managers and streams of the hardware layer's memory.
#include <gmock/gmock.h>

#include <random>

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/constant_buffer_stream.h"
#include "dovr3d/runtime/resources/graphics_heap.h"
#include "dovr3d/runtime/resources/indirect_state_memory_manager.h"
#include "dovr3d/runtime/resources/vertex_fetch_stream.h"
#include "dovr3d/shaders/shader.h"
#include "platform/timers.h"
#include "support/host_device.h"

namespace {

using namespace Dovr3D;

// Is itself the client of the state memory managers that the pool tests make: bound heaps, dirty
// marks and resets are only noted here, so a test can compare them after each allocation.
class Memory : public ContextTest, public IIndirectStateClient {
protected:
    CPrivateResourceManager& Manager() { return *context->GetResourceManager(); }
    // Ends the running batch. What was resolved before the call is listed in that batch; what is
    // resolved afterwards goes into the next.
    void Submit() {
        context->GetCommandTransport()->AcquireCommandBuffer();
        ASSERT_EQ(context->GetCommandTransport()->Flush(), kSuccess);
    }
    CPrivateResource* NewBuffer() {
        CPrivateResource* buffer;
        EXPECT_EQ(CPrivateResource::Create(device, EPrivateBufferKind::Vertices, 64, 0, buffer),
            kSuccess);
        return buffer;
    }

    // Keeps the last handle of each pool, by which a test tells whether other memory was bound.
    uint32_t BindIndirectStateHeap(EStatePool pool, CIndirectStateHeap& heap) override {
        boundHeaps[uint32_t(pool)] = heap.allocationHandle;
        return kSuccess;
    }
    void MarkPoolStateDirty(EStatePool) override { ++dirtyMarks; }
    void RequestStateCacheFlush() override {}
    void OnIndirectStateMemoryReset() override { ++resets; }
    uint32_t GetIndirectStatePoolLimit() const override { return 0x10000; }

    uint32_t boundHeaps[kStatePoolCount] = {};
    uint32_t dirtyMarks = 0;
    uint32_t resets = 0;
};
INSTANTIATE_TEST_SUITE_P(, Memory, testing::Values(kGeneration7));

TEST_P(Memory, AnAllocationIsListedOnceAndWhileThereIsRoom) {
    // Makes batch 0, so that the resources below are listed in batch 1.
    Submit();
    CBufferResource first({.allocationHandle = 7, .size = 1}),
        second({.allocationHandle = 8, .size = 1});
    CBufferResource huge({.allocationHandle = 9, .size = UINT32_MAX}), withoutMemory({});
    const uint32_t index = Manager().ResolveResource(first, EAccess::Read);
    // Real entries start at 2 or later here, so 0 can stand for a failure.
    EXPECT_GE(index, 2u);
    EXPECT_EQ(Manager().ResolveResource(first, EAccess::Write), index);
    // Reading after writing must not take the write mark back: the entry's Value is still 1 in the
    // submitted list.
    EXPECT_EQ(Manager().ResolveResource(first, EAccess::Read), index);
    EXPECT_EQ(Manager().ResolveResource(huge, EAccess::Read), 0u);
    EXPECT_EQ(Manager().ResolveResource(withoutMemory, EAccess::Read), 0u);
    // The list now ends right behind the first resource, so another allocation finds no room.
    device.allocationListSize = index + 1;
    EXPECT_EQ(Manager().ResolveResource(second, EAccess::Read), 0u);
    Submit();
    EXPECT_EQ(device.batches[1].allocations.at(index).hAllocation, 7u);
    EXPECT_EQ(device.batches[1].allocations.at(index).Value, 1u);

    device.allocationListSize = 256;
    // A new batch starts an empty list, so the second resource gets the index that the first one
    // had before.
    EXPECT_EQ(Manager().ResolveResource(second, EAccess::Read), index);
    EXPECT_EQ(Manager().ResolveResource(first, EAccess::Read), index + 1);
}

TEST_P(Memory, WhatIsRetiredStaysUntilTheGpuIsDoneWithIt) {
    // The simulated GPU finishes nothing until Finish is called, which separates submitted from
    // idle.
    device.lags = true;
    CPrivateResource* buffer = NewBuffer();
    const uint32_t handle = buffer->allocationHandle;
    Manager().ResolveResource(*buffer, EAccess::Write);
    EXPECT_FALSE(Manager().IsSubmitted(buffer, EAccess::Write));
    // The use belongs to a batch that was not submitted yet. Waiting for it could not end, so it
    // has to fail at once.
    EXPECT_FALSE(Manager().WaitForSequence(buffer->GetLastUse(EAccess::Write)));
    Manager().AddToRetireList(buffer);
    Submit();
    Submit();
    EXPECT_TRUE(Manager().IsSubmitted(buffer, EAccess::Write));
    EXPECT_FALSE(Manager().IsIdle(buffer, EAccess::Write));

    device.Finish();
    EXPECT_TRUE(Manager().IsIdle(buffer, EAccess::Write));
    // After the GPU is done, one more submission gives the manager the occasion to free the
    // retired allocation.
    Submit();
    EXPECT_FALSE(device.allocations.contains(handle));
}

TEST_P(Memory, ALostGpuIsGivenUpAfterFiveSecondsHoweverLongASleepLasts) {
    device.lags = true;
    Submit();
    // With the clock stopped at 0, the counter read below is the length of the wait itself, in
    // simulated time.
    sim::StopClock(0);
    EXPECT_FALSE(Manager().WaitForSequence(Manager().GetSubmittedSequence()));
    LARGE_INTEGER time;
    QueryPerformanceCounter(&time);
    EXPECT_NEAR(time.QuadPart * 1.0 / sim::kClockFrequency, 5, 0.1);
}

TEST_P(Memory, AnAliasSeesItsSourcesRecordsAndLeavesThemToIt) {
    CSurface2DResource *source, *alias;
    CSurface2DResource::Create(
        {.allocationHandle = 5, .pitch = 64, .width = 9, .height = 3}, source);
    auto* auxiliary = source->attachments.auxiliary = new SAuxiliaryRecord;
    ASSERT_EQ(CPrivate2DResource::Create(device,
                  {.width = 8,
                      .height = 8,
                      .sampleCount = 2,
                      .bitsPerElement = 32,
                      .tileMode = ETileMode::Y},
                  auxiliary->surface),
        kSuccess);
    // Two samples were asked for, but the layout is made for four.
    EXPECT_EQ(auxiliary->surface->GetLayout()->tex.samples, 4u);
    EXPECT_EQ(auxiliary->surface->pitch, 128u);

    CSurface2DResource::CreateAlias(*source, alias);
    // The alias takes over pitch and size but has no allocation of its own, hence the handle 0.
    EXPECT_EQ(std::tuple(alias->pitch, alias->width, alias->height, alias->allocationHandle),
        std::tuple(64, 9, 3, 0));
    CSurface2DState *view, *derived;
    CSurface2DState::Create({.format = ESurfaceFormat::B5G6R5Unorm, .xOffset = 4}, source, view);
    CSurfaceState::CreateDerived(*view, alias, derived);
    // Only the derived view is left now. It has to keep the alias alive, and through it the
    // source, or the auxiliary record would be gone.
    SafeRelease(source), SafeRelease(alias), SafeRelease(view);
    EXPECT_EQ(derived->resource->GetAuxiliary(), auxiliary);
    // The 16 bits follow from the format, 5 + 6 + 5, and the offset comes from the original view.
    EXPECT_EQ(std::tuple(derived->bitsPerElement, derived->xOffset, derived->changed),
        std::tuple(16, 4, false));
    SafeRelease(derived);
}

TEST_P(Memory, AFullChunkGetsFreshMemoryAndMustBeBoundAgain) {
    CResourceStreamManager stream(EPrivateBufferKind::Upload, 4096, Manager());
    SStreamPiece first, second, third;
    EXPECT_EQ(stream.Allocate(4097, 64, first), kInvalidRequest);
    ASSERT_EQ(stream.Allocate(100, 64, first), kSuccess);
    ASSERT_EQ(stream.Allocate(100, 64, second), kSuccess);
    // The first piece takes 100 bytes, and the next multiple of 64 is 128.
    EXPECT_EQ(second.data, first.data + 128);
    // The handle is copied because a chunk may get other memory later.
    const uint32_t handle = first.chunk->allocationHandle;
    EXPECT_EQ(device.allocations.at(handle).info.tex.type, SarqType::LinearBlock);

    first.chunk->rebindMask = ResourceUsage::kVertexBuffer;
    device.refusesLocks = true;
    // The second piece ends at 228, so this one would start at 256, and 256 + 4000 exceeds 4096.
    // Fresh memory is needed, but the lock is refused.
    EXPECT_EQ(stream.Allocate(4000, 64, third), kInvalidRequest);
    device.refusesLocks = false;
    // Eight bytes would still fit behind the second piece, but after the failed attempt the old
    // memory is not used further. The new memory starts at offset 0, and what had to be rebound is
    // now marked dirty.
    ASSERT_EQ(stream.Allocate(8, 64, third), kSuccess);
    EXPECT_EQ(third.offset, 0u);
    EXPECT_NE(third.chunk->allocationHandle, handle);
    EXPECT_EQ(third.chunk->dirtyMask, ResourceUsage::kVertexBuffer);
}

TEST_P(Memory, StreamsCopyWhatFitsAndGiveBackOnlyWhatIsNotBound) {
    CPrivateVertexFetchStream& vertices = *context->GetVertexFetchStream();
    CPrivateConstantBufferStream& constants = *context->GetConstantBufferStream();
    // 0x80000 bytes are exactly 32768 constants of 16 bytes.
    const std::vector<uint8_t> data(0x80000, 9);
    void* copy;
    EXPECT_EQ(vertices.SetVertexStream(32, data.data(), 50, 100, &copy), kSuccess);
    EXPECT_EQ(std::memcmp(copy, data.data(), 5000), 0);
    EXPECT_EQ(vertices.SetIndexData(data.data(), ESurfaceFormat::R16Uint, 300, &copy), kSuccess);
    // 300 indices of two bytes take 600, so byte 599 is the last one copied and byte 600 must not
    // come from the data.
    EXPECT_THAT(
        std::span(static_cast<uint8_t*>(copy) + 599, 2), testing::ElementsAre(9, testing::Ne(9)));
    EXPECT_EQ(constants.SetConstants(EShaderStage::Pixel, 5, data.data(), 32768, &copy), kSuccess);
    EXPECT_EQ(std::memcmp(copy, data.data(), data.size()), 0);
    // Everything copied so far is still bound, so nothing can be given back.
    EXPECT_FALSE(context->ReclaimTransientSpace());

    // Sizes that wrap 32 bits are too large, and unbind.
    EXPECT_EQ(vertices.SetVertexStream(32, data.data(), 0x10000, 0x10001, &copy), kSuccess);
    EXPECT_EQ(copy, nullptr);
    EXPECT_TRUE(context->ReclaimTransientSpace());
    EXPECT_EQ(
        constants.SetConstants(EShaderStage::Pixel, 5, data.data(), 0x10000001, &copy), kSuccess);
    EXPECT_EQ(copy, nullptr);
    EXPECT_TRUE(context->ReclaimTransientSpace());
    EXPECT_FALSE(context->ReclaimTransientSpace());
}

TEST_P(Memory, AFullPoolGrowsToItsLimitAndIsThenReplaced) {
    constexpr EStatePool kPool = EStatePool::Instructions;
    CIndirectStateMemoryManager memory(*context, *this);
    ASSERT_EQ(memory.Initialize(), kSuccess);
    CIndirectState *block, *other;
    ASSERT_EQ(memory.Allocate(kPool, 40, 32, block), kSuccess);
    // The first 64 bytes of a heap are not handed out, which is why the largest blocks below are
    // 64 bytes smaller than the pool.
    EXPECT_EQ(block->GetHeapOffset(), 64u);
    EXPECT_EQ(block->Allocate(4), block->GetCpuAddress());
    // Four bytes are taken, so the next multiple of 32 is 32, and 32 + 16 = 48 exceeds the block's
    // 40.
    EXPECT_EQ(block->AllocateAligned(16, 32), nullptr);

    const uint32_t firstHeap = boundHeaps[0];
    // In an empty heap this would end at 0x80000 exactly, but the first block pushes it beyond.
    // kHeapFull tells the caller that the heap was exchanged: earlier blocks are stale, and the
    // request has to be made again.
    EXPECT_EQ(memory.Allocate(kPool, 0x7FFC0, 64, other), kHeapFull);
    EXPECT_EQ(memory.GetHeap(kPool)->size, 0x100000u);
    EXPECT_TRUE(block->IsStale());
    EXPECT_NE(boundHeaps[0], firstHeap);
    // The old heap is still allocated after the exchange.
    EXPECT_TRUE(device.allocations.contains(firstHeap));
    EXPECT_EQ(dirtyMarks, 1u);
    EXPECT_EQ(memory.Renew(block), kSuccess);
    EXPECT_FALSE(block->IsStale());

    constexpr uint32_t kLargest = 0x800000 - 64;
    // One byte above the limit can never fit, so it fails without touching the heap; the largest
    // size itself leads to growth and succeeds on the second try.
    EXPECT_EQ(memory.Allocate(kPool, kLargest + 1, 64, other), kInvalidRequest);
    EXPECT_EQ(memory.Allocate(kPool, kLargest, 64, other), kHeapFull);
    EXPECT_EQ(memory.Allocate(kPool, kLargest, 64, other), kSuccess);
    // The pool is filled to its limit and cannot grow, so it is replaced by one of the same size,
    // which kHeapReplaced adds to the status.
    EXPECT_EQ(memory.Allocate(kPool, 1, 1, block), kHeapFull | kHeapReplaced);
    EXPECT_EQ(memory.GetHeap(kPool)->size, 0x800000u);
    EXPECT_EQ(memory.Allocate(kPool, 1, 1, block), kSuccess);

    // The pool that lives in the batch has offsets and no memory.
    ASSERT_EQ(memory.Allocate(EStatePool::Surfaces, 7104, 32, block), kSuccess);
    EXPECT_EQ(block->Allocate(4), nullptr);
    // 7104 + 32 bytes do not fit into the batch. The status differs from kHeapFull because there
    // is no heap to exchange here.
    EXPECT_EQ(memory.Allocate(EStatePool::Surfaces, 32, 32, block), kOutOfBatchSpace);
}

TEST_P(Memory, AfterAFailedDiscardNoPoolIsFilledAgainInTheSameMemory) {
    CIndirectStateMemoryManager memory(*context, *this);
    ASSERT_EQ(memory.Initialize(), kSuccess);
    CIndirectState *kernel, *state;
    constexpr uint32_t kLargest = 0x400000 - 64;
    ASSERT_EQ(memory.Allocate(EStatePool::Instructions, 64, 64, kernel), kSuccess);
    ASSERT_EQ(memory.Allocate(EStatePool::Dynamic, kLargest, 64, state), kHeapFull);
    // Fills the dynamic pool to its last byte, so the next request needs a replacement, which the
    // refused lock makes fail.
    ASSERT_EQ(memory.Allocate(EStatePool::Dynamic, kLargest, 64, state), kSuccess);
    device.refusesLocks = true;
    EXPECT_TRUE(memory.Allocate(EStatePool::Dynamic, 64, 64, state) & kInvalidRequest);
    EXPECT_EQ(resets, 1u);

    device.refusesLocks = false;
    memory.ResetPools();
    EXPECT_TRUE(kernel->IsStale());
    for (const EStatePool pool : {EStatePool::Instructions, EStatePool::Dynamic}) {
        const uint32_t before = boundHeaps[uint32_t(pool)];
        // 64 bytes would fit into the instruction pool, which was never full, but after the
        // failure both pools must first move to other memory. The new one starts at offset 64
        // again.
        EXPECT_EQ(memory.Allocate(pool, 64, 64, state), kHeapFull | kHeapReplaced);
        ASSERT_EQ(memory.Allocate(pool, 64, 64, state), kSuccess);
        EXPECT_EQ(state->GetHeapOffset(), 64u);
        EXPECT_NE(boundHeaps[uint32_t(pool)], before);
    }
}

TEST_P(Memory, BlocksOfARangeNeverOverlapAndAreJoinedAgain) {
    constexpr uint32_t kBase = 0x1000, kSize = 0x8000;
    // Half of the range is given at first and half by Grow, so the last checks also show that
    // blocks are joined across the seam.
    CGraphicsHeapAllocator allocator(kBase, kSize / 2);
    ASSERT_EQ(allocator.Initialize(), kSuccess);
    ASSERT_EQ(allocator.Grow(kSize / 2), kSuccess);
    // The fixed seed repeats the same steps in each run, and the step printed on failure leads
    // back to them.
    std::minstd_rand random(3);
    std::map<uint64_t, CGraphicsHeapAllocator::CBlockDesc*> blocks;
    CGraphicsHeapAllocator::CBlockDesc* block;
    for (int step = 0; step < 3000; ++step) {
        // Sizes run from 1 to 2048 and alignments from 1 to 128, in powers of two.
        const uint32_t size = 1 + random() % (8 << random() % 9), alignment = 1 << random() % 8;
        if (random() % 2 && Succeeded(allocator.Allocate(size, alignment, 4096, block))) {
            const uint64_t start = block->GetAddress(), end = start + block->GetSize();
            const auto next = blocks.lower_bound(start);
            // Besides alignment and size, the block must lie within one 4096-byte page. The map is
            // ordered by address, so the next two checks need only the neighbours on either side.
            ASSERT_TRUE(
                start % alignment == 0 && end >= start + size && start / 4096 == (end - 1) / 4096)
                << step;
            ASSERT_LE(end, next == blocks.end() ? kBase + kSize : next->first) << step;
            ASSERT_GE(start, next == blocks.begin()
                                 ? kBase
                                 : std::prev(next)->first + std::prev(next)->second->GetSize())
                << step;
            blocks[start] = block;
        } else if (blocks.size() > 20) {
            // Blocks are freed only while more than 20 are held, so the range stays broken up.
            // extract takes the entry out of the map and hands over its block, which therefore
            // cannot be freed twice.
            allocator.Free(
                *blocks.extract(std::next(blocks.begin(), random() % blocks.size())).mapped());
        }
    }
    for (const auto& [address, left] : blocks)
        allocator.Free(*left);
    // One block over the whole range is possible only if all the freed pieces were joined.
    EXPECT_EQ(allocator.Allocate(kSize, 1, 0, block), kSuccess);
    EXPECT_EQ(allocator.Allocate(1, 1, 0, block), kHeapFull);
    // Reset takes back the block that was never freed.
    allocator.Reset();
    EXPECT_EQ(allocator.Allocate(kSize, 1, 0, block), kSuccess);
}

TEST_P(Memory, AFullHeapTakesBackWhatTheGpuHasFinished) {
    CGraphicsHeapManager heap(Manager(), EPrivateBufferKind::ReadBack);
    ASSERT_EQ(heap.Initialize(), kSuccess);
    std::vector<CGraphicsHeapBlock*> blocks(heap.kMaxPageCount);
    for (CGraphicsHeapBlock*& block : blocks)
        ASSERT_EQ(heap.AllocateBlock(heap.kPageSize, 64, block), kSuccess);
    EXPECT_EQ(heap.GetPageCount(), heap.kMaxPageCount);
    CGraphicsHeapBlock* further;
    EXPECT_EQ(heap.AllocateBlock(8, 64, further), kHeapFull);

    const uint8_t* address = blocks[5]->GetCpuAddress();
    EXPECT_NE(heap.ResolveBlock(*blocks[5], EAccess::Write), 0u);
    // Marks the block as used by the batch that is still being filled.
    blocks[5]->lastUseSequence = Manager().GetCurrentSequence();
    heap.FreeBlock(blocks[5]);
    // The freed page waits for a batch that was not submitted, so the status asks for a submission
    // instead of reporting a full heap.
    EXPECT_EQ(heap.AllocateBlock(8, 64, further), kOutOfBatchSpace);
    Submit();
    // The same page comes back once its batch is done. The new block takes the old one's place in
    // the list, so the loop below frees each block once.
    ASSERT_EQ(heap.AllocateBlock(8, 64, blocks[5]), kSuccess);
    EXPECT_EQ(blocks[5]->GetCpuAddress(), address);
    for (CGraphicsHeapBlock*& block : blocks)
        heap.FreeBlock(block);
}

} // namespace
