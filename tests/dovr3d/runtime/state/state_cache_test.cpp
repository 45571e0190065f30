#include "dovr3d/runtime/state/cache/state_cache.h"

#include <gtest/gtest.h>

#include "dovr3d/base/create_object.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using namespace Dovr3D;

struct SKey {
    uint32_t shader, variant;
};

// Has the members that the cache calls on its entries. The results in Owner are read at the moment
// of each call, so a test can change them between lookups.
struct SEntry : Ktl::CObject<CAllocator> {
    struct Owner {
        uint32_t made = 0;
        uint32_t creationResult = kSuccess;
        uint32_t uploadResult = kSuccess;
    };

    static uint32_t Create(Owner& owner, const SKey&, SEntry*& out) {
        return CreateObject(out, owner);
    }
    // Counts before Initialize runs, so an entry whose creation then fails is counted too.
    explicit SEntry(Owner& maker) : owner(maker) { ++owner.made; }
    uint32_t Initialize() { return owner.creationResult; }

    bool IsEvicted() const { return !isUploaded; }
    void Evict() { isUploaded = false; }
    uint32_t Upload() {
        isUploaded = Succeeded(owner.uploadResult);
        return owner.uploadResult;
    }
    uint64_t GetLastUseStamp() const { return stamp; }
    void SetLastUseStamp(uint64_t use) { stamp = use; }

    Owner& owner;
    bool isUploaded = false;
    uint64_t stamp = 0;
};

class StateCache : public MachineTest {
protected:
    // Drops the result code: a failed lookup shows as null.
    SEntry* Get(uint32_t shader, uint32_t variant = 0) {
        SEntry* entry = nullptr;
        cache.GetOrCreate({shader, variant}, entry);
        return entry;
    }

    SEntry::Owner owner;
    CStateCache<SKey, SEntry> cache{96, owner};
};

TEST_F(StateCache, MakesAnEntryOnceAndUploadsItWhenItIsUsed) {
    SEntry* early = nullptr;
    // Insert creates without uploading; the first lookup does that.
    ASSERT_EQ(cache.Insert({1, 0}, early), kSuccess);
    EXPECT_FALSE(early->isUploaded);

    owner.uploadResult = 0x10000;
    EXPECT_EQ(Get(1), nullptr);
    // A lookup whose upload fails does not count as a use, but the entry stays and the next lookup
    // finds it.
    EXPECT_EQ(early->stamp, 0u);

    owner.uploadResult = kSuccess;
    EXPECT_EQ(Get(1), early);
    EXPECT_TRUE(early->isUploaded);
    EXPECT_EQ(owner.made, 1u);
}

TEST_F(StateCache, TriesAgainAfterALackOfMemoryButNotAfterARefusal) {
    owner.creationResult = kOutOfMemory;
    EXPECT_EQ(Get(1), nullptr);
    owner.creationResult = kInvalidRequest;
    EXPECT_EQ(Get(2), nullptr);
    owner.creationResult = kSuccess;
    EXPECT_NE(Get(1), nullptr);
    // The refusal is remembered for this key, so nothing is created and the count stays at 3: two
    // for key 1 and one for key 2.
    EXPECT_EQ(Get(2), nullptr);
    EXPECT_EQ(owner.made, 3u);
    EXPECT_FALSE(cache.Trim());

    cache.RemoveMatching([](const SKey& key) { return key.shader == 2; });
    EXPECT_NE(Get(2), nullptr) << "another shader may get the address of one that has gone";
}

TEST_F(StateCache, RemovesAllVariantsOfAShaderAndNoOthers) {
    // Gives each of two shaders 100 variants. The lookups after the removal must find all those of
    // shader 0, so the count stays at 200.
    for (uint32_t index = 0; index < 200; ++index)
        Get(index % 2, index);
    cache.RemoveMatching([](const SKey& key) { return key.shader == 1; });
    EXPECT_EQ(cache.GetCount(), 100u);
    for (uint32_t index = 0; index < 200; index += 2)
        Get(0, index);
    EXPECT_EQ(owner.made, 200u);
}

TEST_F(StateCache, TrimKeepsTheEntriesOfTheLastLookups) {
    EXPECT_FALSE(cache.Trim());
    std::vector<SEntry*> entries;
    // Ten keys take turns, so their last lookups are numbers 90 to 99. Trim keeps those from 94
    // on, which are keys 4 to 9.
    for (uint32_t lookup = 0; lookup < 100; ++lookup)
        entries.push_back(Get(lookup % 10));
    EXPECT_TRUE(cache.Trim());
    for (uint32_t index = 0; index < 10; ++index)
        EXPECT_EQ(entries[index]->isUploaded, index >= 4) << index;
    EXPECT_FALSE(cache.Trim());
    // An evicted entry is still in the cache and is uploaded again when it is looked up.
    EXPECT_TRUE(Get(0)->isUploaded);
}

TEST_F(StateCache, AnEntryIsFoundByItsNewKeyAlone) {
    SEntry* entry = Get(1, 2);
    ASSERT_TRUE(cache.Rekey(*entry, {1, 3}));
    EXPECT_EQ(Get(1, 3), entry);
    // The old key no longer leads to the entry, so this lookup makes another one.
    EXPECT_NE(Get(1, 2), entry);
}

TEST_F(StateCache, KeepsNothingOfALookupThatRanOutOfMemory) {
    // Wherever an allocation fails, the lookup must leave either one complete entry or none at
    // all.
    WithEachAllocationFailing([&] {
        CStateCache<SKey, SEntry> fresh(96, owner);
        SEntry* entry = nullptr;
        const uint32_t result = fresh.GetOrCreate({}, entry);
        EXPECT_EQ(result, entry ? kSuccess : kOutOfMemory);
        EXPECT_EQ(fresh.GetCount(), entry ? 1u : 0u);
    });
}

} // namespace
