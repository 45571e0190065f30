// The sets of small numbers beside their standard counterparts, over the registers of one shader.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <set>
#include <unordered_set>
#include <vector>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/fast_mask.h"
#include "containers/sparse_set.h"

namespace {

using CBitSet = Ktl::CBitSet<Dovr3D::CAllocator>;
using CSparseSet = Ktl::CSparseSet<Dovr3D::CAllocator>;

constexpr uint32_t kRegisterCount = 1000;

std::vector<uint32_t> MakeMembers(uint32_t count) {
    std::mt19937 random(1106);
    std::vector<uint32_t> members(count);
    std::generate(members.begin(), members.end(), [&] { return random() % kRegisterCount; });
    return members;
}

// The step of liveness: out = in | (live & ~killed), and whether that changed anything.
void BitSetLiveness(benchmark::State& state) {
    CBitSet in(kRegisterCount), live(kRegisterCount), killed(kRegisterCount), out(kRegisterCount);
    for (uint32_t member : MakeMembers(100))
        live.SetBit(member);
    for (auto _ : state) {
        out = live;
        out.Subtract(killed);
        out.Union(in);
        benchmark::DoNotOptimize(out == live);
    }
}
void VectorOfBoolLiveness(benchmark::State& state) {
    std::vector<bool> in(kRegisterCount), live(kRegisterCount), killed(kRegisterCount), out;
    for (uint32_t member : MakeMembers(100))
        live[member] = true;
    for (auto _ : state) {
        out = live;
        for (uint32_t i = 0; i < kRegisterCount; ++i)
            out[i] = in[i] || (live[i] && !killed[i]);
        benchmark::DoNotOptimize(out == live);
    }
}
BENCHMARK(BitSetLiveness);
BENCHMARK(VectorOfBoolLiveness);

// Registers come in any order, and nobody knows the highest one: whatever lies past the end is
// clear, and setting it makes room.
void BitSetSingleBits(benchmark::State& state) {
    const auto members = MakeMembers(500);
    for (auto _ : state) {
        CBitSet set(kRegisterCount);
        for (uint32_t member : members) {
            if (!set.IsSet(member))
                set.SetBit(member);
        }
        benchmark::DoNotOptimize(set.GetWords());
    }
}
void VectorOfBoolSingleBits(benchmark::State& state) {
    const auto members = MakeMembers(500);
    for (auto _ : state) {
        std::vector<bool> set(kRegisterCount);
        for (uint32_t member : members) {
            if (member < set.size() && set[member])
                continue;
            if (member >= set.size())
                set.resize(member + 1);
            set[member] = true;
        }
        benchmark::DoNotOptimize(set);
    }
}
BENCHMARK(BitSetSingleBits);
BENCHMARK(VectorOfBoolSingleBits);

void BitSetWalk(benchmark::State& state) {
    CBitSet set(kRegisterCount);
    for (uint32_t member : MakeMembers(100))
        set.SetBit(member);
    for (auto _ : state) {
        uint32_t sum = 0;
        for (uint32_t member : set)
            sum += member;
        benchmark::DoNotOptimize(sum);
    }
}
void VectorOfBoolWalk(benchmark::State& state) {
    std::vector<bool> set(kRegisterCount);
    for (uint32_t member : MakeMembers(100))
        set[member] = true;
    for (auto _ : state) {
        uint32_t sum = 0;
        for (uint32_t i = 0; i < kRegisterCount; ++i) {
            if (set[i])
                sum += i;
        }
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(BitSetWalk);
BENCHMARK(VectorOfBoolWalk);

// One set serves block after block: filled, walked, half emptied, cleared.
void SparseSetReuse(benchmark::State& state) {
    const auto members = MakeMembers(100);
    CSparseSet set(kRegisterCount);
    for (auto _ : state) {
        for (uint32_t member : members)
            set.Add(member);
        uint32_t sum = 0;
        for (uint32_t member : set)
            sum += member;
        benchmark::DoNotOptimize(sum);
        for (uint32_t i = 0; i < members.size(); i += 2)
            set.Remove(members[i]);
        set.Clear();
    }
}
void UnorderedSetReuse(benchmark::State& state) {
    const auto members = MakeMembers(100);
    std::unordered_set<uint32_t> set(kRegisterCount);
    for (auto _ : state) {
        for (uint32_t member : members)
            set.insert(member);
        uint32_t sum = 0;
        for (uint32_t member : set)
            sum += member;
        benchmark::DoNotOptimize(sum);
        for (uint32_t i = 0; i < members.size(); i += 2)
            set.erase(members[i]);
        set.clear();
    }
}
BENCHMARK(SparseSetReuse);
BENCHMARK(UnorderedSetReuse);

// Constants are written in any order and uploaded in ascending order.
void FastMaskUpload(benchmark::State& state) {
    const auto members = MakeMembers(40);
    Ktl::CFastMask<1> mask(kRegisterCount);
    for (auto _ : state) {
        for (uint32_t member : members)
            mask.Set(member);
        uint32_t sum = 0;
        for (uint32_t member : mask.GetList())
            sum += member;
        benchmark::DoNotOptimize(sum);
        mask.Clear();
    }
}
void OrderedSetUpload(benchmark::State& state) {
    const auto members = MakeMembers(40);
    std::set<uint32_t> set;
    for (auto _ : state) {
        for (uint32_t member : members)
            set.insert(member);
        uint32_t sum = 0;
        for (uint32_t member : set)
            sum += member;
        benchmark::DoNotOptimize(sum);
        set.clear();
    }
}
BENCHMARK(FastMaskUpload);
BENCHMARK(OrderedSetUpload);

} // namespace
