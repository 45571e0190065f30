#include "media/encode/avc/kernels/kernel_plan.h"

#include <algorithm>

#include "media/encode/avc/kernels/cost_tables.h"
#include "media/encode/kernels/scaling.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using namespace AvcKernel;

struct SKernelRole {
    uint32_t samplers; // for most kernels a search table
    SBindingTablePlace table;
    uint32_t constantSize;
};

SKernelRole GetRole(const MediaHwCaps& caps, uint32_t kernel) {
    using EncodeHeap::SearchTable;
    const SAvcConstantRanges constants(caps);
    switch (kernel) {
    case kWithoutSearch:
        return {0, AvcTable::kMacroblocks, constants.macroblocks.size};
    case kMotionOfP:
        return {SearchTable(1), AvcTable::kMotion, constants.motion.size};
    case kMotionOfB:
        return {SearchTable(2), AvcTable::kMotion, constants.motion.size};
    case kScaleFrame:
    case kScaleFields:
        return {EncodeHeap::kSamplers, AvcTable::kScaling,
            CScaler::kConstantRegisters * kKernelRegisterSize};
    case kRateStart:
    case kRateReset:
        return {SearchTable(0), AvcTable::kRateStart, constants.rateStart.size};
    case kIntraPass:
        if (!caps.IsVorn6())
            return {SearchTable(0), AvcTable::kMacroblocks, constants.macroblocks.size};
        [[fallthrough]];
    case kRateUpdate:
        return {SearchTable(0), AvcTable::kRateUpdate, constants.rateUpdate.size};
    case kCopyHeap:
        return {SearchTable(0), AvcTable::kCopyHeap, 0};
    default:
        const uint32_t type = std::min(kernel % kOfEachStructure, 2u);
        return {SearchTable(kernel / kOfEachMode * 3 + type), AvcTable::kMacroblocks,
            constants.macroblocks.size};
    }
}

EncodeDescriptor DescribeKernel(const CKernelStage& stage, uint32_t kernel) {
    const SKernelRole role = GetRole(stage.GetCaps(), kernel);
    const bool prefetchesSamplers = !stage.GetCaps().IsVorn7_5() && kernel != kWithoutSearch;
    EncodeDescriptor descriptor;
    descriptor.Set(descriptor.kKernel, stage.binary.GetOffset(kernel));
    descriptor.Set(descriptor.kSamplers, role.samplers);
    descriptor.Set(descriptor.kSamplerGroups, prefetchesSamplers ? 4 : 0);
    descriptor.Set(descriptor.kBindingTable, role.table.offset);
    descriptor.Set(descriptor.kConstantLength, role.constantSize / kKernelRegisterSize);
    return descriptor;
}

} // namespace

SAvcConstantRanges::SAvcConstantRanges(const MediaHwCaps& caps)
    : macroblocks{EncodeHeap::kMacroblockConstants, caps.IsVorn7_5() ? 160u : 96u},
      intraPass{EncodeHeap::kMacroblockConstants, 160}, motion{EncodeHeap::kMotionConstants,
                                                            caps.IsVorn7_5() ? 128u : 32u},
      rateStart{EncodeHeap::kRateStartConstants, 96}, rateUpdate{EncodeHeap::kRateUpdateConstants,
                                                          caps.IsVorn6() ? 768u : 64u} {}

bool InitAvcKernelStates(const CKernelStage& stage) {
    return stage.heaps.WriteEach([&](const CHeapAccess& heap) {
        for (uint32_t kernel = 0; kernel < kCount; ++kernel)
            heap.PutDescriptor(kernel, DescribeKernel(stage, kernel));
        LoadCostTables(heap);
        heap.PutSamplers(stage.GetCaps().IsVorn6());
    });
}

V6HDL::ConfigureMediaFrontEnd MakeAvcFrontEnd(const CKernelStage& stage) {
    constexpr uint32_t kEntryCount = 16;
    constexpr uint32_t kConstantSpace = 43;
    constexpr uint32_t kDescriptorSpace = 32;
    constexpr uint32_t kLimitedEntrySize = 480;
    uint32_t entrySize =
        (stage.GetCaps().urbSize - kConstantSpace - kDescriptorSpace) / kEntryCount;
    if (stage.GetDevice().IsSet(EAdapterFlag::FullConfiguration) &&
        stage.GetDevice().IsSet(EAdapterFlag::LimitEncodeUrbEntries))
        entrySize = std::min(entrySize, kLimitedEntrySize);
    return stage.MakeFrontEnd({kEntryCount, entrySize, kConstantSpace});
}

} // namespace Media
