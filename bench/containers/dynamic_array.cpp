// The dynamic array beside std::vector, on the same work.
#include "containers/dynamic_array.h"

#include <benchmark/benchmark.h>

#include <vector>

#include "containers/allocator.h"
#include "program_heap.h"

namespace {

using COurs = Ktl::CDynamicArray<uint32_t, Dovr3D::CAllocator>;
using CStandard = std::vector<uint32_t>;
using CStandardOnOurHeap = std::vector<uint32_t, CProgramHeap<uint32_t>>;

void Append(COurs& array, uint32_t value) {
    benchmark::DoNotOptimize(array.Append(value));
}
template <class Standard>
void Append(Standard& array, uint32_t value) {
    array.push_back(value);
}
uint32_t& At(COurs& array, uint32_t index) {
    return array.GetElement(index);
}
template <class Standard>
uint32_t& At(Standard& array, uint32_t index) {
    return array[index];
}
uint32_t GetSize(const COurs& array) {
    return array.GetSize();
}
template <class Standard>
uint32_t GetSize(const Standard& array) {
    return uint32_t(array.size());
}
void Resize(COurs& array, uint32_t size) {
    benchmark::DoNotOptimize(array.Resize(size));
}
template <class Standard>
void Resize(Standard& array, uint32_t size) {
    array.resize(size);
}

// An owner keeps its array in memory. A local one that nobody else sees would dissolve into
// registers.
template <class Array>
void LetOthersSee(Array& array) {
    auto* address = &array;
    benchmark::DoNotOptimize(address);
    benchmark::ClobberMemory();
}

template <class Array>
void FillFromEmpty(benchmark::State& state) {
    for (auto _ : state) {
        Array array;
        LetOthersSee(array);
        for (uint32_t i = 0; i < state.range(0); ++i)
            Append(array, i);
        benchmark::DoNotOptimize(array.begin());
    }
}

template <class Array>
void MakeInFullSize(benchmark::State& state) {
    for (auto _ : state) {
        Array array;
        Resize(array, uint32_t(state.range(0)));
        benchmark::DoNotOptimize(array.begin());
    }
}

template <class Array>
void ReadScattered(benchmark::State& state) {
    const auto size = uint32_t(state.range(0));
    Array array;
    for (uint32_t i = 0; i < size; ++i)
        Append(array, (i * 2654435761u) % size);
    for (auto _ : state) {
        uint32_t index = 0, sum = 0;
        for (uint32_t i = 0; i < size; ++i) {
            index = At(array, (index + i) & (size - 1));
            sum += index;
        }
        benchmark::DoNotOptimize(sum);
    }
}

template <class Array>
void WriteInOrder(benchmark::State& state) {
    Array array;
    Resize(array, uint32_t(state.range(0)));
    for (auto _ : state) {
        for (uint32_t i = 0; i < GetSize(array); ++i)
            At(array, i) += i;
        benchmark::ClobberMemory();
    }
}

BENCHMARK(FillFromEmpty<COurs>)->Arg(16)->Arg(4096);
BENCHMARK(FillFromEmpty<CStandard>)->Arg(16)->Arg(4096);
BENCHMARK(FillFromEmpty<CStandardOnOurHeap>)->Arg(16)->Arg(4096);
BENCHMARK(MakeInFullSize<COurs>)->Arg(16)->Arg(4096);
BENCHMARK(MakeInFullSize<CStandard>)->Arg(16)->Arg(4096);
BENCHMARK(MakeInFullSize<CStandardOnOurHeap>)->Arg(16)->Arg(4096);
BENCHMARK(ReadScattered<COurs>)->Arg(4096);
BENCHMARK(ReadScattered<CStandard>)->Arg(4096);
BENCHMARK(WriteInOrder<COurs>)->Arg(4096);
BENCHMARK(WriteInOrder<CStandard>)->Arg(4096);

} // namespace
