// The binary tree beside std::map, as the graphics heap uses it: blocks wait under the sequence
// number of their last use, and the oldest goes first.
#include "containers/binary_tree.h"

#include <benchmark/benchmark.h>

#include <map>

#include "containers/allocator.h"

namespace {

// Numbers that rise, but not strictly in order.
uint64_t Sequence(uint64_t step) {
    return step * 16 + step * 2654435761u % 1024;
}

void OurTree(benchmark::State& state) {
    Ktl::CBinaryTree<uint64_t, void*, Dovr3D::CAllocator> tree;
    uint64_t step = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(tree.Insert(Sequence(++step), nullptr));
        uint64_t key;
        void* value;
        if (tree.GetCount() > state.range(0))
            tree.RemoveMinimum(key, value);
    }
}

void StandardMap(benchmark::State& state) {
    std::map<uint64_t, void*> tree;
    uint64_t step = 0;
    for (auto _ : state) {
        tree.emplace(Sequence(++step), nullptr);
        if (tree.size() > uint64_t(state.range(0)))
            tree.erase(tree.begin());
    }
}

// How many numbers wait. The tree isn't balanced, so a long queue makes long walks.
BENCHMARK(OurTree)->Arg(4)->Arg(64);
BENCHMARK(StandardMap)->Arg(4)->Arg(64);

} // namespace
