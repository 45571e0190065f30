// The linked list, as list and as queue, beside std::list on the same work.
#include "containers/linked_list.h"

#include <benchmark/benchmark.h>

#include <list>

#include "containers/allocator.h"
#include "program_heap.h"

namespace {

using COurs = Ktl::CLinkedList<uint32_t, Dovr3D::CAllocator>;
using CStandard = std::list<uint32_t>;
using CStandardOnOurHeap = std::list<uint32_t, CProgramHeap<uint32_t>>;

void Append(COurs& list, uint32_t value) {
    benchmark::DoNotOptimize(list.AddTail(value));
}
template <class Standard>
void Append(Standard& list, uint32_t value) {
    list.push_back(value);
}
void RemoveFirst(COurs& list) {
    list.Remove(list.Begin());
}
template <class Standard>
void RemoveFirst(Standard& list) {
    list.pop_front();
}

template <class List>
void FillAndDestroy(benchmark::State& state) {
    for (auto _ : state) {
        List list;
        for (uint32_t i = 0; i < state.range(0); ++i)
            Append(list, i);
        benchmark::DoNotOptimize(list.begin());
    }
}

template <class List>
void PushAndPop(benchmark::State& state) {
    List list;
    for (uint32_t i = 0; i < 16; ++i)
        Append(list, i);
    for (auto _ : state) {
        Append(list, 1);
        RemoveFirst(list);
    }
}

template <class List>
void Walk(benchmark::State& state) {
    List list;
    for (uint32_t i = 0; i < state.range(0); ++i)
        Append(list, i);
    for (auto _ : state) {
        uint32_t sum = 0;
        for (uint32_t value : list)
            sum += value;
        benchmark::DoNotOptimize(sum);
    }
}

BENCHMARK(FillAndDestroy<COurs>)->Arg(16)->Arg(1000);
BENCHMARK(FillAndDestroy<CStandard>)->Arg(16)->Arg(1000);
BENCHMARK(FillAndDestroy<CStandardOnOurHeap>)->Arg(16)->Arg(1000);
BENCHMARK(PushAndPop<COurs>);
BENCHMARK(PushAndPop<CStandard>);
BENCHMARK(Walk<COurs>)->Arg(1000);
BENCHMARK(Walk<CStandard>)->Arg(1000);

} // namespace
