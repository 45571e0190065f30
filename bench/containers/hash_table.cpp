// The hash table beside std::unordered_map, on the keys that the driver has: register numbers in a
// compiler pass, the 16-byte keys of the shader tables, the long records of value numbering.
#include "containers/hash_table.h"

#include <benchmark/benchmark.h>

#include <array>
#include <cstring>
#include <random>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "containers/allocator.h"

namespace {

struct SByteHash {
    template <class Key>
    size_t operator()(const Key& key) const {
        return std::hash<std::string_view>()({reinterpret_cast<const char*>(&key), sizeof(Key)});
    }
    size_t operator()(uint32_t key) const { return key; }
};

template <class Key>
class COurs {
public:
    explicit COurs(uint32_t size) : table_(size) {}
    void Add(const Key& key, uint32_t value) { benchmark::DoNotOptimize(table_.Add(key, value)); }
    bool Get(const Key& key, uint32_t& value) const { return table_.Get(key, value); }
    void Remove(const Key& key) {
        uint32_t value;
        table_.Remove(key, value);
    }
    uint64_t Sum() const {
        uint64_t sum = 0;
        for (const auto& entry : table_)
            sum += entry.GetValue();
        return sum;
    }

private:
    Ktl::CHashTable<Key, uint32_t, Dovr3D::CAllocator> table_;
};

template <class Key>
class CStandard {
public:
    explicit CStandard(uint32_t size) : table_(size) {}
    void Add(const Key& key, uint32_t value) { table_.emplace(key, value); }
    bool Get(const Key& key, uint32_t& value) const {
        const auto found = table_.find(key);
        if (found == table_.end())
            return false;
        value = found->second;
        return true;
    }
    void Remove(const Key& key) { table_.erase(key); }
    uint64_t Sum() const {
        uint64_t sum = 0;
        for (const auto& entry : table_)
            sum += entry.second;
        return sum;
    }

private:
    std::unordered_map<Key, uint32_t, SByteHash> table_;
};

// Twice as many keys as go into the table.
template <class Key>
std::vector<Key> MakeKeys(uint32_t count) {
    std::mt19937 random(2101);
    std::vector<Key> keys(count * 2);
    for (Key& key : keys) {
        uint32_t words[sizeof(Key) / sizeof(uint32_t)];
        for (uint32_t& word : words)
            word = random();
        std::memcpy(&key, words, sizeof(Key));
    }
    return keys;
}
template <>
std::vector<uint32_t> MakeKeys(uint32_t count) {
    std::vector<uint32_t> keys(count * 2);
    for (uint32_t i = 0; i < keys.size(); ++i)
        keys[i] = i;
    return keys;
}

// The life of a table: filled, read, emptied entry by entry.
template <template <class> class Table, class Key>
void Life(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(0));
    const std::vector<Key> keys = MakeKeys<Key>(count);
    for (auto _ : state) {
        Table<Key> table(count);
        for (uint32_t i = 0; i < count; ++i)
            table.Add(keys[i], i);
        benchmark::DoNotOptimize(table.Sum());
        for (uint32_t i = 0; i < count; ++i)
            table.Remove(keys[i]);
    }
    state.SetItemsProcessed(state.iterations() * count);
}

// Half of the keys are found.
template <template <class> class Table, class Key>
void Lookup(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(0));
    const std::vector<Key> keys = MakeKeys<Key>(count);
    Table<Key> table(count);
    for (uint32_t i = 0; i < count; ++i)
        table.Add(keys[i], i);
    for (auto _ : state) {
        for (const Key& key : keys) {
            uint32_t value = 0;
            benchmark::DoNotOptimize(table.Get(key, value));
            benchmark::DoNotOptimize(value);
        }
    }
    state.SetItemsProcessed(state.iterations() * keys.size());
}

using SShaderKey = std::array<uint64_t, 2>;
using SInstructionKey = std::array<uint32_t, 61>;

#define BENCHMARK_BOTH(work, key, count)     \
    BENCHMARK(work<COurs, key>)->Arg(count); \
    BENCHMARK(work<CStandard, key>)->Arg(count)

BENCHMARK_BOTH(Lookup, uint32_t, 50);
BENCHMARK_BOTH(Lookup, uint32_t, 6000);
BENCHMARK_BOTH(Lookup, SShaderKey, 6000);
BENCHMARK_BOTH(Lookup, SInstructionKey, 50);
BENCHMARK_BOTH(Life, uint32_t, 50);
BENCHMARK_BOTH(Life, uint32_t, 6000);
BENCHMARK_BOTH(Life, SShaderKey, 6000);
BENCHMARK_BOTH(Life, SInstructionKey, 50);

} // namespace
