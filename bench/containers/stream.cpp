// The stream beside a vector that grows, and the linear allocator beside the library's monotonic
// one: many small records, read as one block in the end.
#include "containers/stream.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <memory_resource>
#include <vector>

#include "containers/allocator.h"
#include "containers/linear_allocator.h"

namespace {

struct SRecord {
    uint32_t words[4];
};

constexpr SRecord kRecord = {{1, 2, 3, 4}};

void Stream(benchmark::State& state) {
    for (auto _ : state) {
        Ktl::CStream<Dovr3D::CAllocator> stream;
        for (int64_t i = 0; i < state.range(0); ++i)
            std::memcpy(stream.Reserve(sizeof(SRecord)), &kRecord, sizeof(SRecord));
        benchmark::DoNotOptimize(stream.GetLinearBuffer());
    }
}
void VectorOfBytes(benchmark::State& state) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&kRecord);
    for (auto _ : state) {
        std::vector<uint8_t> stream;
        for (int64_t i = 0; i < state.range(0); ++i)
            stream.insert(stream.end(), bytes, bytes + sizeof(SRecord));
        benchmark::DoNotOptimize(stream.data());
    }
}
BENCHMARK(Stream)->Arg(20)->Arg(200)->Arg(5000);
BENCHMARK(VectorOfBytes)->Arg(20)->Arg(200)->Arg(5000);

constexpr uint32_t kBlockSize = 4096;

void LinearAllocator(benchmark::State& state) {
    alignas(16) static uint8_t block[kBlockSize];
    Ktl::CLinearAllocator<D3d::CAllocator> allocator(reinterpret_cast<uint64_t>(block), kBlockSize);
    for (auto _ : state) {
        while (void* piece = allocator.Allocate(sizeof(SRecord)))
            benchmark::DoNotOptimize(piece);
        allocator.Clear();
    }
}
void MonotonicBuffer(benchmark::State& state) {
    alignas(16) static uint8_t block[kBlockSize];
    std::pmr::monotonic_buffer_resource allocator(block, kBlockSize);
    for (auto _ : state) {
        for (uint32_t i = 0; i < kBlockSize / sizeof(SRecord); ++i)
            benchmark::DoNotOptimize(allocator.allocate(sizeof(SRecord), 1));
        allocator.release();
    }
}
BENCHMARK(LinearAllocator);
BENCHMARK(MonotonicBuffer);

} // namespace
