// The hash table: values by key, in a number of buckets that never changes.
//
// It owns its entries, never what a value points to. Keys are hashed and compared as plain bytes,
// those between their fields included, so whoever fills a key must set every byte of it. Adding a
// key that is present adds a second entry, which hides the older one until it is removed.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "containers/object.h"
#include "containers/prime_sizes.h"

namespace Ktl {

template <class Key, class Value, class Allocator>
class CHashTable : public CObject<Allocator> {
    static_assert(std::is_trivially_copyable_v<Key>, "keys are plain bytes");

public:
    // A copy of a key with its hash. Whoever looks a key up repeatedly keeps one and hashes once.
    class CHashKey {
    public:
        // A key whose bytes are all 0.
        CHashKey() : hash_(0) { std::memset(static_cast<void*>(&key_), 0, sizeof(Key)); }
        explicit CHashKey(const Key& key) : CHashKey(key, ComputeHash(key)) {}

        bool operator==(const CHashKey& other) const { return Equals(other.key_, other.hash_); }

        const Key& GetKey() const { return key_; }
        uint32_t GetHashCode() const { return hash_; } // No caller reaches this.

    private:
        friend CHashTable;

        CHashKey(const Key& key, uint32_t hash) : hash_(hash) {
            std::memcpy(static_cast<void*>(&key_), &key, sizeof(Key));
        }

        static uint32_t ComputeHash(const Key& key);

        bool Equals(const Key& key, uint32_t hash) const {
            return hash_ == hash && std::memcmp(&key_, &key, sizeof(Key)) == 0;
        }

        uint32_t hash_;
        // A union is copied byte by byte, a structure perhaps without the bytes between its fields.
        union {
            Key key_;
        };
    };

    class CHashNode {
    public:
        static void* operator new(size_t size) noexcept { return Allocator::AllocateObject(size); }
        static void operator delete(void* node) noexcept { Allocator::FreeObject(node); }

        const Key& GetKey() const { return key_.GetKey(); }
        const Value& GetValue() const { return value_; }

    private:
        friend CHashTable;

        CHashNode(const Key& key, uint32_t hash, const Value& value, CHashNode* next)
            : next_(next), key_(key, hash), value_(value) {}

        // The next older entry of the same bucket.
        CHashNode* next_;
        CHashKey key_;
        Value value_;
    };

    // Designates an entry for as long as the entry stands, whatever else is added or removed.
    class CIterator {
    public:
        CIterator() = default;

        const CHashNode& operator*() const { return *node_; }
        const Key& GetKey() const { return node_->GetKey(); }
        const Value& GetValue() const { return node_->GetValue(); }
        // The entry keeps its place among those with the same key.
        void ReplaceValue(const Value& value) const { node_->value_ = value; }

        CIterator& operator++() {
            node_ = table_->FindNext(*node_);
            return *this;
        }
        bool operator==(const CIterator& other) const { return node_ == other.node_; }

    private:
        friend CHashTable;
        CIterator(const CHashTable* table, CHashNode* node) : table_(table), node_(node) {}

        const CHashTable* table_ = nullptr;
        // The entry that the iterator designates; null at the end position.
        CHashNode* node_ = nullptr;
    };

    // Takes the prime size that fits the requested one. The buckets come with the first entry.
    explicit CHashTable(uint32_t requestedSize)
        : CHashTable(CBucketCount(GetPrimeSize(requestedSize))) {}
    // For tables with far more entries than the largest of those primes.
    explicit CHashTable(CBucketCount count) : bucketCount_(count) {}
    ~CHashTable() override;
    CHashTable(const CHashTable&) = delete;
    CHashTable& operator=(const CHashTable&) = delete;

    // False, with nothing changed, when memory ran out.
    [[nodiscard]] bool Add(const CHashKey& key, const Value& value) {
        return AddNode(key.key_, key.hash_, value);
    }
    [[nodiscard]] bool Add(const Key& key, const Value& value) {
        return AddNode(key, CHashKey::ComputeHash(key), value);
    }
    [[nodiscard]] bool Add(const CHashKey& key, const Value& value, CIterator& position) {
        return SetPosition(AddNode(key.key_, key.hash_, value), position);
    }

    // Each of these functions answers the newest entry with this key. Without one it is false and
    // leaves the second argument alone.
    bool Get(const CHashKey& key, Value& value) const {
        return SetValue(FindNode(key.key_, key.hash_), value);
    }
    bool Get(const Key& key, Value& value) const {
        return SetValue(FindNode(key, CHashKey::ComputeHash(key)), value);
    }
    bool Find(const CHashKey& key, CIterator& position) const {
        return SetPosition(FindNode(key.key_, key.hash_), position);
    }
    bool Remove(const CHashKey& key, Value& value) {
        CHashNode* node = FindNode(key.key_, key.hash_);
        return SetValue(node, value) && RemoveNode(node);
    }
    bool Remove(const Key& key, Value& value) {
        CHashNode* node = FindNode(key, CHashKey::ComputeHash(key));
        return SetValue(node, value) && RemoveNode(node);
    }

    // Leaves the iterator at the end position, from which it can't be moved on: whoever removes
    // entries on a walk steps past each one first.
    bool Remove(CIterator& position) {
        CHashNode* node = position.node_;
        position.node_ = nullptr;
        return node && RemoveNode(node);
    }

    // A walk goes from bucket to bucket, and within a bucket from the newest entry to the oldest.
    CIterator Begin() const { return {this, FindFirst(0)}; }
    CIterator End() const { return {}; }
    CIterator begin() const { return Begin(); }
    CIterator end() const { return End(); }

    uint32_t GetCount() const { return count_; }
    bool IsEmpty() const { return count_ == 0; }

private:
    CHashNode* AddNode(const Key& key, uint32_t hash, const Value& value);
    bool RemoveNode(CHashNode* node);

    CHashNode* FindNode(const Key& key, uint32_t hash) const {
        if (!buckets_)
            return nullptr;
        CHashNode* node = buckets_[bucketCount_.GetBucket(hash)];
        while (node && !node->key_.Equals(key, hash))
            node = node->next_;
        return node;
    }
    CHashNode* FindFirst(uint32_t bucket) const {
        for (; buckets_ && bucket < bucketCount_.Get(); ++bucket) {
            if (buckets_[bucket])
                return buckets_[bucket];
        }
        return nullptr;
    }
    CHashNode* FindNext(const CHashNode& node) const {
        return node.next_ ? node.next_ : FindFirst(bucketCount_.GetBucket(node.key_.hash_) + 1);
    }

    static bool SetValue(const CHashNode* node, Value& value) {
        if (node)
            value = node->value_;
        return node;
    }
    bool SetPosition(CHashNode* node, CIterator& position) const {
        if (node)
            position = CIterator(this, node);
        return node;
    }

    // The newest entry of each bucket.
    CHashNode** buckets_ = nullptr;
    CBucketCount bucketCount_;
    uint32_t count_ = 0;
};

// Short keys fold their 32-bit words. Longer ones, padded with zeros, fold lanes of 128 bits, each
// time shifting what they have up by one byte.
template <class Key, class Value, class Allocator>
uint32_t CHashTable<Key, Value, Allocator>::CHashKey::ComputeHash(const Key& key) {
    constexpr uint32_t kLaneSize = 16;
    constexpr uint32_t kSize = sizeof(Key);
    const auto* bytes = reinterpret_cast<const uint8_t*>(&key);

    if constexpr (kSize < kLaneSize) {
        static_assert(kSize % sizeof(uint32_t) == 0, "short keys are whole words");
        uint32_t words[kSize / sizeof(uint32_t)];
        std::memcpy(words, bytes, kSize);
        uint32_t hash = 0;
        for (uint32_t word : words)
            hash = (hash << 1) ^ word;
        return hash;
    } else {
        // A lane has lost all that it had after as many shifts as it has bytes, so only the last
        // lanes count.
        constexpr uint32_t kLaneCount = (kSize + kLaneSize - 1) / kLaneSize;
        constexpr uint32_t kFirstLane = kLaneCount - std::min(kLaneCount, kLaneSize);
        uint64_t low = 0, high = 0;
        const auto addLane = [&](uint32_t lane, uint32_t size) {
            uint64_t words[2] = {};
            std::memcpy(words, bytes + lane * kLaneSize, size);
            high = (high << 8 | low >> 56) ^ words[1];
            low = low << 8 ^ words[0];
        };
        for (uint32_t lane = kFirstLane; lane < kLaneCount - 1; ++lane)
            addLane(lane, kLaneSize);
        addLane(kLaneCount - 1, kSize - (kLaneCount - 1) * kLaneSize);
        const uint64_t folded = low ^ high;
        return static_cast<uint32_t>(folded ^ folded >> 32);
    }
}

template <class Key, class Value, class Allocator>
CHashTable<Key, Value, Allocator>::~CHashTable() {
    for (uint32_t bucket = 0; buckets_ && bucket < bucketCount_.Get(); ++bucket) {
        while (CHashNode* node = buckets_[bucket]) {
            buckets_[bucket] = node->next_;
            delete node;
        }
    }
    Allocator::FreeStorage(buckets_);
}

template <class Key, class Value, class Allocator>
auto CHashTable<Key, Value, Allocator>::AddNode(const Key& key, uint32_t hash, const Value& value)
    -> CHashNode* {
    if (!buckets_) {
        const uint64_t size = bucketCount_.Get() * sizeof(*buckets_);
        buckets_ = static_cast<CHashNode**>(Allocator::AllocateStorage(size));
        if (!buckets_)
            return nullptr;
        std::memset(buckets_, 0, size);
    }
    CHashNode*& newest = buckets_[bucketCount_.GetBucket(hash)];
    auto* node = new CHashNode(key, hash, value, newest);
    if (!node)
        return nullptr;
    newest = node;
    ++count_;
    return node;
}

template <class Key, class Value, class Allocator>
bool CHashTable<Key, Value, Allocator>::RemoveNode(CHashNode* node) {
    CHashNode** link = &buckets_[bucketCount_.GetBucket(node->key_.hash_)];
    while (*link != node)
        link = &(*link)->next_;
    *link = node->next_;
    delete node;
    --count_;
    return true;
}

} // namespace Ktl
