#include "containers/hash_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <map>
#include <numeric>
#include <random>
#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"

namespace {

template <class Key>
using CTable = Ktl::CHashTable<Key, uint32_t, Dovr3D::CAllocator>;
using CNumberTable = CTable<uint32_t>;
using testing::ElementsAre;

constexpr uint32_t kBucketCount = 53;

template <size_t kCount>
uint32_t HashWords(const std::array<uint32_t, kCount>& words) {
    return typename CTable<std::array<uint32_t, kCount>>::CHashKey(words).GetHashCode();
}

template <size_t kSize>
uint32_t HashCountedBytes() {
    std::array<uint8_t, kSize> bytes;
    std::iota(bytes.begin(), bytes.end(), uint8_t{1});
    return typename CTable<std::array<uint8_t, kSize>>::CHashKey(bytes).GetHashCode();
}

// The rule for long keys as it is told, over every lane and with one byte at a time.
template <size_t kSize>
uint32_t FoldEveryLane(const std::array<uint8_t, kSize>& key) {
    std::array<uint8_t, 16> sum{};
    for (size_t lane = 0; lane < kSize; lane += 16) {
        std::copy_backward(sum.begin(), sum.end() - 1, sum.end());
        sum[0] = 0;
        for (size_t i = 0; i < 16 && lane + i < kSize; ++i)
            sum[i] ^= key[lane + i];
    }
    uint32_t hash = 0;
    for (size_t i = 0; i < 16; ++i)
        hash ^= uint32_t{sum[i]} << i % 4 * 8;
    return hash;
}

template <size_t kSize>
void ExpectEveryLaneFolded() {
    std::array<uint8_t, kSize> key;
    std::mt19937 random(kSize);
    for (uint8_t& byte : key)
        byte = static_cast<uint8_t>(random());
    EXPECT_EQ(typename CTable<decltype(key)>::CHashKey(key).GetHashCode(), FoldEveryLane(key))
        << kSize;
}

TEST(HashTable, RoundsTheRequestedSizeDownToAPrime) {
    const std::map<uint32_t, uint32_t> expected = {{0, 53}, {96, 53}, {97, 97}, {100, 97},
        {192, 97}, {193, 193}, {6150, 3079}, {6151, 6151}, {4'000'000'000, 6151}};
    for (const auto& [requested, size] : expected)
        EXPECT_EQ(Ktl::GetPrimeSize(requested), size) << requested;

    std::mt19937 random(kBucketCount);
    std::vector<uint32_t> sizes(std::begin(Ktl::kPrimeSizes), std::end(Ktl::kPrimeSizes));
    sizes.push_back(0x20001); // as tables without an upper limit have it
    for (uint32_t size : sizes) {
        const Ktl::CBucketCount count(size);
        for (uint32_t hash : {0u, size - 1, size, 0xFFFFFFFFu / size * size, 0xFFFFFFFFu})
            EXPECT_EQ(count.GetBucket(hash), hash % size) << hash << " in " << size;
        for (int i = 0; i < 1000; ++i) {
            const auto hash = static_cast<uint32_t>(random());
            ASSERT_EQ(count.GetBucket(hash), hash % size) << hash << " in " << size;
        }
    }
}

// Iteration order and every cache's choice of bucket follow from these.
TEST(HashTable, HashesKeysByTheirLength) {
    EXPECT_EQ(HashWords<1>({7}), 7u);
    EXPECT_EQ(HashWords<2>({2, 1}), 5u);
    EXPECT_EQ(HashWords<3>({1, 2, 3}), 3u);
    EXPECT_EQ(HashWords<4>({1, 2, 3, 4}), 4u);
    EXPECT_EQ(HashWords<6>({1, 2, 3, 4, 5, 6}), 0x403u);
    EXPECT_EQ(HashCountedBytes<24>(), 0xC040404u);
    ExpectEveryLaneFolded<17>();
    ExpectEveryLaneFolded<141>();
    ExpectEveryLaneFolded<256>();
    ExpectEveryLaneFolded<257>();
    ExpectEveryLaneFolded<992>();
    EXPECT_EQ(CTable<uint64_t>::CHashKey().GetHashCode(), 0u);
}

TEST(HashTable, TheNewestEntryHidesTheOlderOnes) {
    CNumberTable table(kBucketCount);
    uint32_t value = 99;
    EXPECT_FALSE(table.Get(5, value));
    EXPECT_FALSE(table.Remove(5, value));
    EXPECT_TRUE(table.Add(5, 1));
    EXPECT_TRUE(table.Add(5 + kBucketCount, 2));
    EXPECT_TRUE(table.Add(5, 3));
    EXPECT_FALSE(table.Get(5 + 2 * kBucketCount, value));
    EXPECT_EQ(value, 99u);
    EXPECT_EQ(table.GetCount(), 3u);

    const CNumberTable::CHashKey key(5);
    EXPECT_TRUE(table.Get(key, value));
    EXPECT_EQ(value, 3u);
    EXPECT_TRUE(table.Remove(key, value));
    EXPECT_EQ(value, 3u);
    EXPECT_TRUE(table.Get(5, value));
    EXPECT_EQ(value, 1u);
    EXPECT_TRUE(table.Remove(5, value));
    EXPECT_FALSE(table.Remove(5, value));
    EXPECT_TRUE(table.Get(5 + kBucketCount, value));
    EXPECT_EQ(value, 2u);
}

TEST(HashTable, WalksTheBucketsInOrder) {
    CNumberTable table(kBucketCount);
    EXPECT_EQ(table.Begin(), table.End());
    for (uint32_t key : {52u, 0u, 7u, 7u + kBucketCount, 53u})
        ASSERT_TRUE(table.Add(key, key * 10));
    std::vector<uint32_t> keys;
    for (const auto& entry : table) {
        keys.push_back(entry.GetKey());
        EXPECT_EQ(entry.GetValue(), entry.GetKey() * 10);
    }
    EXPECT_THAT(keys, ElementsAre(53, 0, 60, 7, 52));
}

TEST(HashTable, IteratorsOutliveOtherEntries) {
    CNumberTable table(kBucketCount);
    CNumberTable::CIterator kept, position;
    ASSERT_TRUE(table.Add(CNumberTable::CHashKey(7), 70, kept));
    for (uint32_t key = 0; key < 200; ++key)
        ASSERT_TRUE(table.Add(key + 1000, key));
    EXPECT_FALSE(table.Find(CNumberTable::CHashKey(8), position));
    EXPECT_EQ(position, table.End());
    EXPECT_TRUE(table.Find(CNumberTable::CHashKey(7), position));
    EXPECT_EQ(position, kept);

    for (position = table.Begin(); position != table.End();) {
        auto passed = position;
        ++position;
        if (passed != kept) {
            EXPECT_TRUE(table.Remove(passed));
        }
    }
    EXPECT_EQ(table.GetCount(), 1u);
    EXPECT_EQ(kept.GetKey(), 7u);
    EXPECT_EQ(kept.GetValue(), 70u);
    EXPECT_TRUE(table.Remove(kept));
    EXPECT_FALSE(table.Remove(kept));
    EXPECT_TRUE(table.IsEmpty());
    EXPECT_EQ(table.Begin(), table.End());
}

// Bytes between the fields of a key count like all others.
TEST(HashTable, ComparesEveryByteOfAKey) {
    struct SGappedKey {
        uint8_t small = 0;
        uint64_t large = 0;
    };
    SGappedKey keys[2];
    for (int i = 0; i < 2; ++i) {
        std::memset(static_cast<void*>(&keys[i]), 0, sizeof(SGappedKey));
        reinterpret_cast<uint8_t*>(&keys[i])[5] = static_cast<uint8_t>(i + 1);
    }
    CTable<SGappedKey> table(kBucketCount);
    uint32_t value = 0;
    ASSERT_TRUE(table.Add(keys[0], 1));
    EXPECT_FALSE(table.Get(keys[1], value));
    const CTable<SGappedKey>::CHashKey kept(keys[1]);
    const auto copy = kept;
    ASSERT_TRUE(table.Add(copy, 2));
    EXPECT_TRUE(table.Get(keys[1], value));
    EXPECT_EQ(value, 2u);
    EXPECT_TRUE(table.Get(keys[0], value));
    EXPECT_EQ(value, 1u);
}

TEST(HashTable, AFailedAddChangesNothing) {
    WithEachAllocationFailing([] {
        CNumberTable table(kBucketCount);
        std::map<uint32_t, uint32_t> added;
        for (uint32_t key = 0; key < 8; ++key) {
            if (table.Add(key * kBucketCount, key))
                added[key * kBucketCount] = key;
        }
        EXPECT_EQ(table.GetCount(), added.size());
        uint32_t count = 0;
        for (const auto& entry : table) {
            EXPECT_EQ(added.at(entry.GetKey()), entry.GetValue());
            ++count;
        }
        EXPECT_EQ(count, added.size());
    });
}

} // namespace
