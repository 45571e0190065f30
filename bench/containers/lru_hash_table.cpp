// The cache of sampler states beside a list in order of use with a map into it.
#include "containers/lru_hash_table.h"

#include <benchmark/benchmark.h>

#include <array>
#include <list>
#include <random>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "containers/allocator.h"

namespace {

using CKey = std::array<uint32_t, 15>;

constexpr uint32_t kBucketCapacity = 4;

struct SKeyHash {
    size_t operator()(const CKey& key) const {
        return std::hash<std::string_view>()({reinterpret_cast<const char*>(&key), sizeof(key)});
    }
};

class CListAndMap {
public:
    explicit CListAndMap(uint32_t capacity) : capacity_(capacity) {}

    bool Get(const CKey& key, uint64_t& value) const {
        const auto found = places_.find(key);
        if (found == places_.end())
            return false;
        value = found->second->second;
        return true;
    }
    void Add(const CKey& key, uint64_t value) {
        const auto found = places_.find(key);
        if (found != places_.end()) {
            entries_.splice(entries_.begin(), entries_, found->second);
            return;
        }
        if (entries_.size() == capacity_) {
            places_.erase(entries_.back().first);
            entries_.pop_back();
        }
        entries_.emplace_front(key, value);
        places_.emplace(key, entries_.begin());
    }

private:
    using CEntries = std::list<std::pair<CKey, uint64_t>>;

    CEntries entries_;
    std::unordered_map<CKey, CEntries::iterator, SKeyHash> places_;
    uint32_t capacity_;
};

// Each draw looks its states up and puts them in front, or makes new ones.
template <class Cache>
void Draws(benchmark::State& state, Cache& cache) {
    std::mt19937 random(2102);
    std::vector<CKey> keys(state.range(0));
    for (CKey& key : keys) {
        for (uint32_t& word : key)
            word = random() % 4;
    }
    for (auto _ : state) {
        for (const CKey& key : keys) {
            uint64_t value = 1;
            cache.Get(key, value);
            cache.Add(key, value);
        }
    }
    state.SetItemsProcessed(state.iterations() * keys.size());
}

void LruHashTable(benchmark::State& state) {
    Ktl::CLruHashTable<CKey, uint64_t, D3d::CAllocator> cache(256, kBucketCapacity);
    Draws(state, cache);
}
void ListAndMap(benchmark::State& state) {
    CListAndMap cache(Ktl::GetPrimeSize(256) * kBucketCapacity);
    Draws(state, cache);
}
BENCHMARK(LruHashTable)->Arg(20)->Arg(2000);
BENCHMARK(ListAndMap)->Arg(20)->Arg(2000);

} // namespace
