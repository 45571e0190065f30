/*
 * Checks a hash table of buckets with a fixed number of entries, where a full bucket gives up the
 * entry used least recently. Add reports whether it evicted something and hands out the evicted
 * key and value. The tests rebuild the hash by hand, compare evictions with a plain list in order
 * of use, walk all entries and let allocations fail, which costs capacity but not correctness.
 */
#include "containers/lru_hash_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <list>
#include <random>
#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"

namespace {

using CCache = Ktl::CLruHashTable<uint32_t, uint64_t, D3d::CAllocator>;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

std::vector<uint64_t> GetValues(const CCache& cache) {
    std::vector<uint64_t> values;
    uint64_t value;
    // Next both advances the position and fills in the value, so the value may be read only after
    // it returned true.
    for (auto position = cache.Begin(); cache.Next(position, value);)
        values.push_back(value);
    return values;
}

TEST(LruHashTable, HashesFourLanesOfWords) {
    // As long as a sampler's state: three whole steps and a last one for the lanes 1 to 3.
    using CKey = std::array<uint32_t, 15>;
    // The 256 buckets asked for become 193, as the capacity below shows.
    const Ktl::CLruHashTable<CKey, uint64_t, D3d::CAllocator> cache(256, 4);
    CKey key;
    for (uint32_t i = 0; i < key.size(); ++i)
        key[i] = 0x01234567 * (i + 1);
    const auto step = [](uint32_t lane, uint32_t word) {
        return (lane + 0x83765503 + ((lane + 0x83765503) << 7)) ^ word;
    };
    // Word i goes to lane i % 4. The words 12 to 14 belong to the lanes 1 to 3 by position, so
    // lane 0 takes its last step with a zero word. The four lanes are then joined by exclusive or.
    const uint32_t expected = step(step(step(step(0, key[0]), key[4]), key[8]), 0) ^
                              step(step(step(step(0, key[1]), key[5]), key[9]), key[12]) ^
                              step(step(step(step(0, key[2]), key[6]), key[10]), key[13]) ^
                              step(step(step(step(0, key[3]), key[7]), key[11]), key[14]);
    EXPECT_EQ(cache.Hash(key), expected);
    EXPECT_EQ(cache.GetCapacity(), 193u * 4);
}

TEST(LruHashTable, AFullBucketLosesTheEntryUsedLeastRecently) {
    // With the last argument set, all keys compete for the same four places; the eviction below
    // depends on that.
    CCache cache(0, 4, true);
    uint32_t evictedKey = 0;
    uint64_t evictedValue = 0, value = 0;
    for (uint32_t key : {1u, 2u, 3u, 4u})
        EXPECT_FALSE(cache.Add(key, key * 10, evictedKey, evictedValue));
    // Looking an entry up doesn't save it, adding it again does; its value stays.
    EXPECT_TRUE(cache.Get(2, value));
    EXPECT_EQ(value, 20u);
    EXPECT_FALSE(cache.Add(1, 99));

    // From least to most recently used the entries are now 2, 3, 4, 1, so key 2 has to go.
    EXPECT_TRUE(cache.Add(5, 50, evictedKey, evictedValue));
    EXPECT_EQ(evictedKey, 2u);
    EXPECT_EQ(evictedValue, 20u);
    EXPECT_FALSE(cache.Get(2, value));
    EXPECT_THAT(GetValues(cache), UnorderedElementsAre(10, 30, 40, 50));
}

TEST(LruHashTable, EvictsAsAListInOrderOfUse) {
    constexpr uint32_t kCapacity = 5;
    CCache cache(53, kCapacity, true);
    std::list<uint32_t> inUse;
    std::mt19937 random(2102);
    for (int round = 0; round < 2000; ++round) {
        // Eight keys for five places make both hits and evictions frequent.
        const uint32_t key = random() % 8;
        const bool isPresent = std::find(inUse.begin(), inUse.end(), key) != inUse.end();
        const bool mustEvict = !isPresent && inUse.size() == kCapacity;
        // 99 is no possible key, so it shows that Add leaves the output alone when nothing is
        // evicted.
        uint32_t evictedKey = 99;
        uint64_t evictedValue;
        ASSERT_EQ(cache.Add(key, key, evictedKey, evictedValue), mustEvict) << round;
        ASSERT_EQ(evictedKey, mustEvict ? inUse.back() : 99) << round;
        inUse.remove(key);
        inUse.push_front(key);
        // The key just used was put in front, so the back is still the one that the table evicted.
        if (mustEvict)
            inUse.pop_back();
    }
}

TEST(LruHashTable, WalksAllBuckets) {
    // Twice as many entries per bucket are asked for as keys are added, so none is lost however
    // the keys spread.
    CCache cache(-1, 1000);
    EXPECT_THAT(GetValues(cache), IsEmpty());
    for (uint32_t key = 0; key < 500; ++key)
        cache.Add(key, key);
    auto values = GetValues(cache);
    std::sort(values.begin(), values.end());
    ASSERT_EQ(values.size(), 500u);
    for (uint32_t key = 0; key < 500; ++key)
        EXPECT_EQ(values[key], key);
}

TEST(LruHashTable, MakesDoWithLessMemory) {
    std::vector<uint32_t> capacities;
    WithEachAllocationFailing([&] {
        CCache cache(97, 4);
        capacities.push_back(cache.GetCapacity());
        uint64_t value = 0;
        cache.Add(7, 70);
        EXPECT_TRUE(cache.Get(7, value));
        EXPECT_EQ(value, 70u);
    });
    // One entry per run. Without its first allocation the table falls back from 97 to 53 buckets,
    // without its second from 4 to 2 entries per bucket; the last run has all it asked for.
    EXPECT_THAT(capacities, testing::ElementsAre(53 * 4, 97 * 2, 97 * 4));

    // For 53 buckets there is no smaller number to fall back to. The table is then empty, and Add,
    // Get and the walk must cope with that.
    sim::FailAllocation(1);
    CCache none(53, 4);
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(none.GetCapacity(), 0u);
    uint64_t value;
    EXPECT_FALSE(none.Add(7, 70));
    EXPECT_FALSE(none.Get(7, value));
    EXPECT_THAT(GetValues(none), IsEmpty());
}

} // namespace
