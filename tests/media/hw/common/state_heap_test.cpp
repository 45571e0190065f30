#include "media/hw/common/state_heap.h"

#include "support/media/media_test.h"

namespace {

using namespace Media;

class MediaHeap : public MediaTest {
protected:
    void Create(bool isRing = true) {
        Open();
        ASSERT_EQ(heap.emplace().Create(GetMediaDevice(),
                      {.mediaStateCount = 3,
                          .descriptorCount = 2,
                          .constantBytes = 64,
                          .kernelCount = 4,
                          .kernelBytes = 1000,
                          .kernelBlockBytes = 256},
                      isRing),
            S_OK);
        ASSERT_TRUE(heap->AssignMediaState());
    }
    int32_t Load(int32_t id, uint32_t size) {
        kernels[id] = {std::span(code).first(size), id};
        return heap->LoadKernel({}, kernels[id]);
    }
    void WriteTag(uint32_t tag) { std::memcpy(heap->GetBytes().data(), &tag, sizeof tag); }

    std::vector<uint8_t> code = std::vector<uint8_t>(1000, 0xCC);
    SMediaKernel kernels[8];
    struct CHeap final : CStateHeap {};
    std::optional<CHeap> heap;
};
ON_EACH_GENERATION(MediaHeap);

TEST_P(MediaHeap, HandsOutAStateAgainOnlyWhenALaterSubmissionHasBegun) {
    Create();
    const uint32_t first = heap->GetStateOffset();
    for (uint32_t pass = 1; pass < 3; ++pass) {
        heap->MarkSubmitted();
        ASSERT_TRUE(heap->AssignMediaState());
        EXPECT_GT(heap->GetStateOffset(), first);
    }
    heap->MarkSubmitted();
    EXPECT_FALSE(heap->AssignMediaState());
    EXPECT_EQ(heap->AllocateStateHeapSpace(1), -1);

    WriteTag(1);
    EXPECT_EQ(heap->CountBusyStates(), 2u);
    ASSERT_TRUE(heap->AssignMediaState());
    EXPECT_EQ(heap->GetStateOffset(), first);
    EXPECT_TRUE(heap->IsComplete(UINT32_MAX));
    for (const int32_t offset : {0, 32, -1})
        EXPECT_EQ(heap->AllocateStateHeapSpace(1), offset);
}

TEST_P(MediaHeap, EvictsTheOldestKernelThatFitsAndIsDone) {
    Create();
    EXPECT_EQ(Load(0, 256), 0);
    EXPECT_EQ(Load(1, 257), 1);
    EXPECT_EQ(Load(2, 200), 2);
    EXPECT_EQ(heap->FindKernel(1)->size, 512u);
    EXPECT_EQ(heap->FindKernel(2)->size, 1000u - 768) << "a block ends with the area";
    EXPECT_EQ(Load(0, 256), 0);
    EXPECT_EQ(Load(3, 100), -1);
    EXPECT_FALSE(heap->EvictKernel(1));

    WriteTag(heap->MarkSubmitted() + 1);
    heap->LockKernel(1);
    EXPECT_EQ(Load(3, 100), 2);
    EXPECT_FALSE(kernels[2].isResident);
    EXPECT_EQ(heap->GetBytes()[heap->FindKernel(2)->offset + 100], 0);

    EXPECT_TRUE(heap->EvictKernel(1));
    EXPECT_TRUE(heap->EvictKernel(0));
    EXPECT_EQ(Load(4, 300), 0);
    EXPECT_EQ(Load(5, 10), 1);
    EXPECT_EQ(heap->GetEvictionCount(), 1u);
}

TEST_P(MediaHeap, KeepsALockedKernelUntilThePassAfterItsRelease) {
    Create();
    ASSERT_EQ(Load(0, 1000), 0);
    heap->LockKernel(0);
    WriteTag(heap->MarkSubmitted() + 1);
    EXPECT_EQ(Load(1, 100), -1);
    heap->UnlockKernel(0);
    EXPECT_EQ(Load(1, 100), -1);
    WriteTag(heap->MarkSubmitted() + 1);
    EXPECT_EQ(Load(1, 100), 0);
}

// Whatever has lived in the area, all of it can be used again.
TEST_P(MediaHeap, JoinsItsRoomAgainAfterKernelsThatFailed) {
    Create();
    for (int32_t round = 0; round < 20; ++round) {
        const int32_t entry = Load(round % 8, round % 2 ? 300 : 200);
        ASSERT_GE(entry, 0) << round;
        heap->DropKernel(entry);
    }
    for (const int32_t id : {0, 1, 2})
        ASSERT_GE(Load(id, 250), 0);
    WriteTag(heap->MarkSubmitted() + 1);
    EXPECT_GE(Load(3, 1000), 0) << "the largest takes the place of three";
    EXPECT_FALSE(kernels[0].isResident || kernels[1].isResident || kernels[2].isResident);
}

TEST_P(MediaHeap, TakesTheRoomOfPassesThatWereNeverSubmitted) {
    Create();
    ASSERT_EQ(Load(0, 256), 0);
    heap->MarkSubmitted(); // the GPU holds on to it until another submission begins
    for (int32_t pass = 0; pass < 8; ++pass) {
        ASSERT_TRUE(heap->AssignMediaState());
        EXPECT_GT(Load(1 + pass % 4, 600), 0) << pass;
        EXPECT_EQ(Load(5, 600), -1) << "the pass needs the other";
    }
}

TEST_P(MediaHeap, WithoutARingKeepsTheKernelsThatHaveDescriptors) {
    Create(false);
    for (const int32_t id : {0, 1, 2})
        Load(id, 10);
    heap->BindKernel(heap->FindDescriptor(1), 1, {});
    heap->BindKernel(heap->FindDescriptor(0), 0, {});
    EXPECT_EQ(heap->FindDescriptor(0), 1);
    EXPECT_EQ(heap->FindDescriptor(2), -1);
    EXPECT_FALSE(heap->EvictKernel(0));

    const uint32_t first = heap->GetStateOffset();
    heap->MarkSubmitted();
    heap->Unlock();
    ASSERT_TRUE(heap->Lock() && heap->AssignMediaState());
    EXPECT_EQ(heap->GetStateOffset(), first);
    heap->BindKernel(heap->FindDescriptor(2), 2, {});
    EXPECT_EQ(heap->FindDescriptor(1), 1) << "its own is taken";
    EXPECT_TRUE(heap->EvictKernel(0));
}

} // namespace
