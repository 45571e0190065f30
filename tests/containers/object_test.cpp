/*
 * Checks reference-counted objects and aligned storage on top of the allocators. Each object
 * reports its destruction through a counter that belongs to the test, so the counter can still be
 * read when the object is gone. Releasing or deleting through a pointer sets it to null, and null
 * is accepted.
 */
#include "containers/object.h"

#include <gtest/gtest.h>

#include "containers/allocator.h"
#include "containers/release.h"
#include "simulator/system/host.h"

namespace {

template <class Allocator>
class CCounted : public Ktl::CObject<Allocator> {
public:
    explicit CCounted(int& deaths) : deaths_(deaths) {}
    ~CCounted() override { ++deaths_; }

private:
    int& deaths_;
};

TEST(Object, LastReleaseDeletesAndEveryReleaseClearsTheHolder) {
    int deaths = 0;
    auto* object = new CCounted<Dovr3D::CAllocator>(deaths);
    // A new object starts with a count of 0, so each holder has to add its own reference; two of
    // them leave 1 after the first release.
    object->IncRefCount();
    object->IncRefCount();
    auto* first = object;
    auto* second = object;

    Dovr3D::SafeRelease(first);
    EXPECT_EQ(first, nullptr);
    EXPECT_EQ(deaths, 0);
    EXPECT_EQ(object->GetRefCount(), 1u);

    Dovr3D::SafeRelease(second);
    EXPECT_EQ(second, nullptr);
    EXPECT_EQ(deaths, 1);
    Dovr3D::SafeRelease(second);
    EXPECT_EQ(deaths, 1);
}

TEST(Object, NoConstructorRunsWhenMemoryRunsOut) {
    int deaths = 0;
    sim::FailAllocation(1);
    // The class's operator new reports failure by returning null, and the language then skips the
    // constructor.
    auto* object = new CCounted<D3d::CAllocator>(deaths);
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(object, nullptr);
    Ktl::SafeDelete(object);
    EXPECT_EQ(deaths, 0);
}

TEST(Object, AlignedStorageBeginsStrictlyAboveTheKeptAddress) {
    // Zero asks for no alignment, and 12 shows that rounding must work for more than powers of
    // two.
    for (uint32_t alignment : {0u, 4u, 12u, 16u, 64u, 4096u}) {
        auto* storage =
            static_cast<uint8_t*>(Dovr3D::CAllocator::AllocateAlignedStorage(100, alignment));
        ASSERT_NE(storage, nullptr);
        if (alignment) {
            EXPECT_EQ(reinterpret_cast<uintptr_t>(storage) % alignment, 0u) << alignment;
        }
        // Overwrites all 100 bytes before the release, so whatever FreeAlignedStorage needs must
        // lie outside them.
        std::fill_n(storage, 100, uint8_t{0xAB});
        Dovr3D::CAllocator::FreeAlignedStorage(storage);
    }
    Dovr3D::CAllocator::FreeAlignedStorage(nullptr);
    // Cut to 32 bits this size would be 0 and seem to succeed.
    EXPECT_EQ(Dovr3D::CAllocator::AllocateAlignedStorage(uint64_t{1} << 32, 16), nullptr);
}

} // namespace
