// A cache of fixed size: values by key, in buckets that each reuse the entry used least recently.
//
// All memory is taken when the table is built: looking up, adding and evicting never allocate. Keys
// are hashed and compared as plain bytes, so whoever fills one must set every byte of it. The table
// never releases what a value refers to; its owner does, when the table hands the value out and
// before the table goes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>

#include "containers/object.h"
#include "containers/prime_sizes.h"

namespace Ktl {

// One bucket, over items that its owner lends it.
template <class Key, class Value>
class CLRUSet {
    static_assert(std::is_trivially_copyable_v<Key> && std::is_trivially_copyable_v<Value>);

public:
    struct SLRUSetItem {
        Key key;
        Value value;
        uint64_t lastUse;
    };

    CLRUSet(SLRUSetItem* items, uint32_t capacity) : items_(items), capacity_(capacity) {}

    // Looks a key up. That doesn't count as a use of the entry, which may still be the next one to
    // be evicted.
    bool Get(const Key& key, Value& value) const {
        const SLRUSetItem* item = Find(key);
        if (item != end())
            value = item->value;
        return item != end();
    }

    // Makes the key the one used last. One that is present keeps its value. True when another entry
    // had to go, which is then copied out.
    bool Add(const Key& key, const Value& value, Key& evictedKey, Value& evictedValue);

    const SLRUSetItem* begin() const { return items_; }
    const SLRUSetItem* end() const { return items_ + count_; }

private:
    SLRUSetItem* Find(const Key& key) const {
        return std::find_if(items_, items_ + count_, [&](const SLRUSetItem& item) {
            return std::memcmp(&item.key, &key, sizeof(Key)) == 0;
        });
    }

    SLRUSetItem* items_;
    uint32_t capacity_;
    uint32_t count_ = 0;
    uint64_t useCount_ = 0;
};

template <class Key, class Value>
bool CLRUSet<Key, Value>::Add(
    const Key& key, const Value& value, Key& evictedKey, Value& evictedValue) {
    SLRUSetItem* item = Find(key);
    bool isEvicted = false;
    if (item == end()) {
        isEvicted = count_ == capacity_;
        if (isEvicted) {
            item = std::min_element(items_, items_ + count_,
                [](const auto& a, const auto& b) { return a.lastUse < b.lastUse; });
            evictedKey = item->key;
            evictedValue = item->value;
        } else {
            ++count_;
        }
        std::memcpy(static_cast<void*>(&item->key), &key, sizeof(Key));
        item->value = value;
    }
    item->lastUse = ++useCount_;
    return isEvicted;
}

template <class Key, class Value, class Allocator>
class CLruHashTable : public CObject<Allocator> {
    static_assert(sizeof(Key) % sizeof(uint32_t) == 0, "keys are whole words");

public:
    // The capacity is that of one bucket. With hashing off all keys share the first bucket.
    CLruHashTable(int32_t requestedSize, uint32_t capacity, bool isHashingOff = false);
    ~CLruHashTable() override {
        Allocator::FreeStorage(sets_);
        Allocator::FreeStorage(items_);
    }
    CLruHashTable(const CLruHashTable&) = delete;
    CLruHashTable& operator=(const CLruHashTable&) = delete;

    // Get and Add do what those of CLRUSet do, in the key's bucket. A table without memory has no
    // members and drops what is added.
    bool Get(const Key& key, Value& value) const { return sets_ && FindSet(key).Get(key, value); }
    bool Add(const Key& key, const Value& value, Key& evictedKey, Value& evictedValue) {
        return sets_ && FindSet(key).Add(key, value, evictedKey, evictedValue);
    }
    bool Add(const Key& key, const Value& value) {
        Key evictedKey;
        Value evictedValue;
        return Add(key, value, evictedKey, evictedValue);
    }

    uint32_t Hash(const Key& key) const;

    // The number of entries that there is room for: 0 when memory ran out.
    uint32_t GetCapacity() const { return sets_ ? bucketCount_.Get() * capacity_ : 0; }

    // A walk over all values: Next answers one after the other, and false behind the last.
    struct SPosition {
        uint32_t bucket = 0;
        uint32_t item = 0;
    };
    SPosition Begin() const { return {}; }
    bool Next(SPosition& position, Value& value) const;

private:
    using CSet = CLRUSet<Key, Value>;
    using SItem = typename CSet::SLRUSetItem;

    CSet& FindSet(const Key& key) const { return sets_[bucketCount_.GetBucket(Hash(key))]; }

    template <class T>
    static T* AllocateArray(uint64_t count) {
        return static_cast<T*>(Allocator::AllocateStorage(count * sizeof(T)));
    }

    bool isHashingOff_;
    uint32_t capacity_;
    CBucketCount bucketCount_;
    CSet* sets_ = nullptr;
    // The items of the first bucket, then those of the second, and so on.
    SItem* items_ = nullptr;
};

template <class Key, class Value, class Allocator>
CLruHashTable<Key, Value, Allocator>::CLruHashTable(
    int32_t requestedSize, uint32_t capacity, bool isHashingOff)
    : isHashingOff_(isHashingOff), capacity_(std::max(capacity, 1u)),
      bucketCount_(GetPrimeSize(static_cast<uint32_t>(std::max(requestedSize, 0)))) {
    // Where memory is short a smaller cache still helps.
    while (!(sets_ = AllocateArray<CSet>(bucketCount_.Get()))) {
        if (bucketCount_.Get() == kPrimeSizes[0])
            return;
        bucketCount_ = CBucketCount(GetPrimeSize(bucketCount_.Get() - 1));
    }
    while (!(items_ = AllocateArray<SItem>(uint64_t{bucketCount_.Get()} * capacity_))) {
        capacity_ /= 2;
        if (capacity_ == 0) {
            Allocator::FreeStorage(sets_);
            sets_ = nullptr;
            return;
        }
    }
    for (uint32_t bucket = 0; bucket < bucketCount_.Get(); ++bucket)
        new (&sets_[bucket]) CSet(items_ + uint64_t{bucket} * capacity_, capacity_);
}

// The hash is made in four lanes side by side, each of which takes every fourth word of the key.
// Where the number of words is no multiple of four, the words left over go to the last lanes.
template <class Key, class Value, class Allocator>
uint32_t CLruHashTable<Key, Value, Allocator>::Hash(const Key& key) const {
    constexpr uint32_t kAddend = 0x83765503;
    constexpr uint32_t kFactor = 129;
    constexpr uint32_t kLaneCount = 4;
    constexpr uint32_t kWordCount = sizeof(Key) / sizeof(uint32_t);
    constexpr uint32_t kTailCount = kWordCount % kLaneCount;
    constexpr uint32_t kPaddedCount = (kWordCount + kLaneCount - 1) / kLaneCount * kLaneCount;

    if (isHashingOff_)
        return 0;
    uint32_t words[kPaddedCount] = {};
    const auto* bytes = reinterpret_cast<const uint8_t*>(&key);
    constexpr uint32_t kTailSize = kTailCount * sizeof(uint32_t);
    std::memcpy(words, bytes, sizeof(Key) - kTailSize);
    std::memcpy(words + kPaddedCount - kTailCount, bytes + sizeof(Key) - kTailSize, kTailSize);

    uint32_t lanes[kLaneCount] = {};
    for (uint32_t step = 0; step < kPaddedCount; step += kLaneCount) {
        for (uint32_t lane = 0; lane < kLaneCount; ++lane)
            lanes[lane] = ((lanes[lane] + kAddend) * kFactor) ^ words[step + lane];
    }
    return lanes[0] ^ lanes[1] ^ lanes[2] ^ lanes[3];
}

template <class Key, class Value, class Allocator>
bool CLruHashTable<Key, Value, Allocator>::Next(SPosition& position, Value& value) const {
    for (; sets_ && position.bucket < bucketCount_.Get(); ++position.bucket, position.item = 0) {
        const CSet& set = sets_[position.bucket];
        if (set.begin() + position.item != set.end()) {
            value = set.begin()[position.item++].value;
            return true;
        }
    }
    return false;
}

} // namespace Ktl
