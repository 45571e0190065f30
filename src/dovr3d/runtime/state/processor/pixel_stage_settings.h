// How the pixel kernel is run, and what is tested before and after it. Generation 6 says this in
// one command and generation 7 in two, with other bits; each encodes the settings when a validation
// ends.
#pragma once

#include <array>
#include <cstdint>

#include "commands/shader_stages.h"

namespace Dovr3D {

struct SPixelStageSettings {
    static constexpr uint32_t kKernelCount = 3;

    // ---- Set by clients
    bool countsPixels = false;
    bool clearsDepth = false;
    bool resolvesDepth = false;
    bool resolvesHierarchy = false;
    bool stipplesLines = false;
    bool stipplesPolygons = false;
    uint32_t smoothLineRegion = 2;
    uint32_t lineEndRegion = 2;

    // ---- From the kernel program
    bool isSingleFlow = false;
    bool writesDepth = false;
    bool needsDepth = false;
    bool needsW = false;
    bool payloadHasCoverage = false;
    uint32_t xyOffsetMode = 0;
    uint32_t zwMode = 0;
    // One bit for each set of barycentric coordinates.
    uint32_t barycentricSets = 0;
    // The values of hardware fields: samplers in groups, surfaces as far as they are fetched ahead,
    // the code of the scratch size.
    uint32_t samplerGroups = 0;
    uint32_t prefetchedSurfaces = 0;
    uint32_t scratchSizeCode = 0;
    uint32_t scratchOffset = 0;
    // True also when no sampler is fetched ahead.
    bool hasSamplers = false;

    // ---- From the program and the rest of the state
    bool dispatches = true;
    bool mayDiscard = false;
    bool blendsTwoSources = false;
    bool isPerPixel = false;
    bool dispatches8 = false;
    bool dispatches16 = false;
    bool dispatches32 = false;
    uint32_t multisampleMode = 0;
    uint32_t attributeCount = 0;
    uint32_t lastThread = 0;
    std::array<uint32_t, kKernelCount> kernels{};
    std::array<uint32_t, kKernelCount> firstRegisters{};

    bool HasDepthOperation() const { return clearsDepth || resolvesDepth || resolvesHierarchy; }

    // Encodes the fields that every generation has, first those of the tests, then those of the
    // kernel.
    template <typename Command>
    void EncodeTests(Command& tests) const {
        tests.Set(Command::kStatistics, countsPixels);
        tests.Set(Command::kDepthClear, clearsDepth);
        tests.Set(Command::kDepthResolve, resolvesDepth);
        tests.Set(Command::kHierarchicalResolve, resolvesHierarchy);
        tests.Set(Command::kLineStipple, stipplesLines);
        tests.Set(Command::kPolygonStipple, stipplesPolygons);
        tests.Set(Command::kSmoothLineRegion, smoothLineRegion);
        tests.Set(Command::kLineEndRegion, lineEndRegion);
        tests.Set(Command::kNeedsDepth, needsDepth);
        tests.Set(Command::kNeedsW, needsW);
        tests.Set(Command::kZWMode, zwMode);
        tests.Set(Command::kBarycentricSets, barycentricSets);
        tests.Set(Command::kDispatch, dispatches);
        tests.Set(Command::kMayDiscard, mayDiscard);
        tests.Set(Command::kPerPixel, isPerPixel);
        tests.Set(Command::kMultisampleMode, multisampleMode);
    }
    template <typename Command>
    void EncodeKernel(Command& stage) const {
        stage.Set(Command::kSingleFlow, isSingleFlow);
        stage.Set(Command::kPayloadHasCoverage, payloadHasCoverage);
        stage.Set(Command::kXYOffsetMode, xyOffsetMode);
        stage.Set(Command::kHasSamplers, hasSamplers);
        stage.Set(Command::kSamplerGroups, samplerGroups);
        stage.Set(Command::kPrefetchedSurfaces, prefetchedSurfaces);
        stage.Set(Command::kScratchSize, scratchSizeCode);
        stage.Set(Command::kScratch, scratchOffset);
        stage.Set(Command::kTwoSourceBlend, blendsTwoSources);
        stage.Set(Command::kDispatch8, dispatches8);
        stage.Set(Command::kDispatch16, dispatches16);
        stage.Set(Command::kDispatch32, dispatches32);
        stage.Set(Command::kLastThread, lastThread);
        for (uint32_t index = 0; index < kKernelCount; ++index) {
            stage.Set(Command::kKernels[index], kernels[index]);
            stage.Set(Command::kFirstRegisters[index], firstRegisters[index]);
        }
    }
};

} // namespace Dovr3D
