// How long it takes to lay out a 2D texture of nine levels, alone and with its record, and to find
// one of its levels.

#include <benchmark/benchmark.h>

#include "surface_layout/offset_query.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/resource_info.h"
#include "surface_layout/texture_layout.h"

namespace {

// Also sets up the global context for that generation as a side effect, so it has to run before
// SarqResCreate gets the parameters.
SarqResCreateParams DescribeTexture(uint32_t generation) {
    Dovr3D::SPlatformDescriptor platform{};
    platform.renderCoreGeneration = generation;
    SarqCreateGlobalContext(platform, {}, {}, 2);

    SarqResCreateParams params{};
    params.type = SarqType::Texture2D;
    params.format = 53;
    params.flags = {SarqPlacement::kTileY, SarqUsage::kTexture, 0};
    params.width = 256;
    params.height = 256;
    params.depth = 1;
    // The index of the last level: 256 >> 8 is 1, so levels 0 to 8 run from 256 texels down to a
    // single one.
    params.maxLod = 8;
    params.arraySize = 1;
    return params;
}

void LayOut(benchmark::State& state) {
    const SarqResCreateParams params = DescribeTexture(static_cast<uint32_t>(state.range(0)));
    SarqResInfo* info = SarqResCreate(&params);
    for (auto _ : state) {
        // A fresh copy for each pass, so that what one layout leaves behind can't change the next.
        // The copy is part of the time measured.
        SarqTexInfo tex = info->tex;
        benchmark::DoNotOptimize(SarqTexAlloc(tex));
        benchmark::DoNotOptimize(tex);
    }
    SarqResFree(info);
}
BENCHMARK(LayOut)->Arg(Dovr3D::kGeneration6)->Arg(Dovr3D::kGeneration7);

void CreateAndFree(benchmark::State& state) {
    SarqResCreateParams params = DescribeTexture(Dovr3D::kGeneration7);
    // Creation and release are inside the loop here, whereas LayOut keeps them outside.
    params.layOutNow = 1;
    for (auto _ : state) {
        SarqResInfo* info = SarqResCreate(&params);
        benchmark::DoNotOptimize(info);
        SarqResFree(info);
    }
}
BENCHMARK(CreateAndFree);

void FindLevel(benchmark::State& state) {
    SarqResCreateParams params = DescribeTexture(Dovr3D::kGeneration7);
    params.layOutNow = 1;
    SarqResInfo* info = SarqResCreate(&params);
    SarqOffsetRequest request{};
    request.flags = SarqOffsetFlags::kLock | SarqOffsetFlags::kRender;
    // Level 5 is 256 >> 5, or 8 texels wide. One resource and one request serve all the passes.
    request.mipLevel = 5;
    for (auto _ : state) {
        SarqResGetOffset(info, &request);
        benchmark::DoNotOptimize(request);
    }
    SarqResFree(info);
}
BENCHMARK(FindLevel);

} // namespace
