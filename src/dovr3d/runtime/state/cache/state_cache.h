// Entries by key: each is made at its first lookup and has its copy in state memory whenever a
// lookup hands it out.
//
// The cache holds the one reference to each entry; what it hands out is valid until the entry is
// removed. Keys are hashed and compared as plain words. Nothing limits the number of entries.
//
// The cache also remembers the keys for which no entry could be made, and refuses them from then
// on: to compile a long shader in vain at each of its draws would bring an application to a halt.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "containers/release.h"
#include "services/result.h"

namespace Dovr3D {

// Data derives CPrivateStateCacheData and is made by Data::Create(owner, key, out).
template <class Key, class Data>
class CStateCache {
public:
    using Owner = typename Data::Owner;

    // The capacity only chooses the number of buckets.
    CStateCache(uint32_t capacity, Owner& owner) : owner_(owner), table_(capacity) {}
    ~CStateCache() {
        RemoveMatching([](const Key&) { return true; });
    }
    CStateCache(const CStateCache&) = delete;
    CStateCache& operator=(const CStateCache&) = delete;

    // On failure `entry` is null. An entry that could not be uploaded stays and is tried again.
    uint32_t GetOrCreate(const Key& key, Data*& entry) {
        uint32_t result = Insert(key, entry);
        if (Succeeded(result))
            result = Use(*entry);
        if (!Succeeded(result))
            entry = nullptr;
        return result;
    }

    // Makes the entry ahead of its first use, which then uploads it.
    uint32_t Insert(const Key& key, Data*& entry) {
        const typename CTable::CHashKey hashKey(key);
        if (table_.Get(hashKey, entry))
            return entry ? kSuccess : kInvalidRequest;
        const uint32_t result = Data::Create(owner_, key, entry);
        const bool isLasting = Succeeded(result) || result == kInvalidRequest;
        if (!isLasting || table_.Add(hashKey, entry))
            return result;
        SafeRelease(entry);
        return kOutOfMemory;
    }

    // Uploads an entry that was found otherwise than by its key, and notes its use.
    uint32_t Use(Data& entry) {
        const uint32_t result = entry.IsEvicted() ? entry.Upload() : kSuccess;
        if (Succeeded(result))
            entry.SetLastUseStamp(++useCounter_);
        return result;
    }

    // Files an entry whose contents now belong to another key. An entry that had this key stays,
    // hidden behind it. False, with nothing changed, when memory ran out.
    bool Rekey(Data& entry, const Key& key) {
        auto old = table_.Begin();
        while (old != table_.End() && old.GetValue() != &entry)
            ++old;
        return old != table_.End() && table_.Add(key, &entry) && table_.Remove(old);
    }

    template <class Predicate>
    void RemoveMatching(Predicate matches) {
        for (auto next = table_.Begin(); next != table_.End();) {
            auto position = next;
            ++next;
            if (matches(position.GetKey())) {
                Data* entry = position.GetValue();
                table_.Remove(position);
                SafeRelease(entry);
            }
        }
    }

    // Takes the state memory from all entries but those of the last lookups, as many as half the
    // entries. True when there was any such entry.
    bool Trim() {
        const uint64_t threshold = useCounter_ - GetCount() / 2;
        bool hasEvicted = false;
        for (const auto& node : table_) {
            Data* const entry = node.GetValue();
            if (entry && entry->GetLastUseStamp() < threshold && !entry->IsEvicted()) {
                entry->Evict();
                hasEvicted = true;
            }
        }
        return hasEvicted;
    }

    uint32_t GetCount() const { return table_.GetCount(); }

private:
    using CTable = Ktl::CHashTable<Key, Data*, CAllocator>;

    Owner& owner_;
    CTable table_;
    uint64_t useCounter_ = 0;
};

} // namespace Dovr3D
