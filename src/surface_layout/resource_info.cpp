#include "surface_layout/resource_info.h"

#include <algorithm>

#include "platform/record_layout.h"
#include "services/block_copy.h"
#include "services/build_number.h"
#include "services/program_allocator.h"
#include "surface_layout/arithmetic.h"
#include "surface_layout/auxiliary_surfaces.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/restrictions.h"
#include "surface_layout/texture_layout.h"
#include "surface_layout/validation.h"

// The layout in which the kernel-mode driver and other processes read the record.
TESK_LAYOUT(SarqResInfo, 928, (clientKind, 0), (tex.type, 4), (tex.format, 8),
    (tex.bitsPerPixel, 12), (tex.flags.placement, 16), (tex.flags.usage, 20),
    (tex.flags.alignmentRequests, 24), (tex.baseWidth, 28), (tex.baseHeight, 32), (tex.depth, 36),
    (tex.maxLod, 40), (tex.arraySize, 44), (tex.samplePattern, 48), (tex.samples, 52),
    (tex.arraySpacingSingleLod, 56), (tex.baseAlignment, 60), (tex.horizontalAlignment, 64),
    (tex.verticalAlignment, 68), (tex.lockPitch, 72), (tex.renderPitch, 76),
    (tex.allocationPitch, 80), (tex.lockSize, 84), (tex.renderSize, 88), (tex.allocationSize, 92),
    (tex.offsets.faces.columns, 96), (tex.offsets.faces.rows, 456),
    (tex.offsets.levels.lockArraySpacing, 96), (tex.offsets.levels.renderArraySpacing, 100),
    (tex.offsets.levels.columns, 104), (tex.offsets.levels.rows, 164),
    (tex.offsets.volume.slicePitch, 96), (tex.offsets.volume.rows, 100),
    (tex.offsets.volume.columns, 160), (tex.offsets.planes.arraySpacing, 96),
    (tex.offsets.planes.columns, 100), (tex.offsets.planes.rows, 116), (tex.tile.width, 816),
    (tex.tile.height, 820), (tex.tile.size, 824), (tex.layoutRecord, 832),
    (tex.stereoFirstRows, 836), (tex.stereoSecondRows, 840), (tex.stereoFrame1Offset, 844),
    (tex.stereoFrame2Offset, 848), (tex.tallBufferHeight, 852), (tex.tallBufferSize, 856),
    (tex.runtimeFormat, 864), (rotated, 872), (buildNumber, 878), (refreshRate, 880),
    (runtimeFlags, 888), (vidPnSourceId, 892), (systemMemoryBlock, 896), (systemMemory, 904),
    (systemMemorySize, 912), (ownsSystemMemory, 916), (privateData, 920));

namespace {

void CopyDescription(const SarqResCreateParams& params, SarqResInfo& info) {
    SarqTexInfo& tex = info.tex;
    tex.type = params.type;
    tex.format = params.format;
    tex.flags = params.flags;
    tex.baseWidth = params.width;
    tex.baseHeight = params.height;
    tex.depth = params.depth;
    tex.maxLod = params.maxLod;
    tex.arraySize = params.arraySize;
    tex.samplePattern = params.samplePattern;
    tex.samples = std::max(params.samples, 1u);
    tex.runtimeFormat = params.runtimeFormat;
    info.rotated = params.rotated;
    info.refreshRate = params.refreshRate;
    info.runtimeFlags = params.runtimeFlags;
    info.vidPnSourceId = params.vidPnSourceId;
}

bool LayOut(SarqResInfo& info) {
    return SarqResValidateParams(&info) && SarqTexAlloc(info.tex) == SarqStatus::Success;
}

bool AttachSystemMemory(const SarqResCreateParams& params, SarqResInfo& info) {
    if (params.systemMemory && params.systemMemorySize) {
        info.systemMemoryBlock = info.systemMemory = params.systemMemory;
        info.systemMemorySize = params.systemMemorySize;
        return true;
    }
    SarqRestrictions restrictions{};
    SarqResGetRestrictions(&info, &restrictions);
    // Both frames of a linear stereo pair must fit, and the allocation size may count only one.
    const uint64_t size = uint64_t{std::max(info.tex.allocationSize, info.tex.tallBufferSize)} +
                          restrictions.baseAlignment;
    void* block = AllocateMemory(0, size);
    if (!block)
        return false;
    info.systemMemoryBlock = block;
    info.systemMemory = reinterpret_cast<void*>(
        Sarq::RoundUp(reinterpret_cast<uintptr_t>(block), restrictions.baseAlignment));
    info.systemMemorySize = static_cast<uint32_t>(size);
    info.ownsSystemMemory = 1;
    return true;
}

bool Build(const SarqResCreateParams& params, SarqResInfo& info) {
    CopyDescription(params, info);
    info.clientKind = SarqGetGlobalContext().clientKind;
    info.tex.bitsPerPixel = SarqGetFormatBitsPerPixel(params.format);
    info.buildNumber = kDriverBuildNumber;
    if (!SarqTexSpecialCasePreProcessing(info.tex))
        return false;
    const bool inSystemMemory = params.flags.placement & SarqPlacement::kSystemMemory;
    if (!inSystemMemory && !params.layOutNow)
        return true;
    return LayOut(info) && (!inSystemMemory || AttachSystemMemory(params, info));
}

} // namespace

SarqResInfo* SarqResCreate(const SarqResCreateParams* params) {
    constexpr uint32_t kTiled = SarqPlacement::kTileX | SarqPlacement::kTileY;
    if ((params->flags.placement & SarqPlacement::kSystemMemory) &&
        (params->flags.placement & kTiled))
        return nullptr;
    if (!params->format || params->format >= SarqFormat::kCount)
        return nullptr;
    auto* info =
        static_cast<SarqResInfo*>(AllocateMemory(kAllocateZeroFilled, sizeof(SarqResInfo)));
    if (info && !Build(*params, *info)) {
        SarqResFree(info);
        return nullptr;
    }
    return info;
}

SarqResInfo* SarqResCopy(const SarqResInfo* info) {
    auto* copy = static_cast<SarqResInfo*>(AllocateMemory(0, sizeof(SarqResInfo)));
    if (!copy)
        return nullptr;
    FastMemCopy(copy, info, sizeof(SarqResInfo));
    copy->ownsSystemMemory = 0;
    return copy;
}

void SarqResFree(SarqResInfo* info) {
    if (info && info->ownsSystemMemory)
        FreeMemory(info->systemMemoryBlock);
    FreeMemory(info);
}

bool SarqResEnsureLayout(SarqResInfo* info) {
    if (info->tex.allocationSize)
        return true;
    SarqTexInfo laidOut = info->tex;
    if (!SarqResIsPossible(info) || SarqTexAlloc(laidOut) != SarqStatus::Success)
        return false;
    info->tex = laidOut;
    return true;
}

uint32_t SarqResGetAllocationSize(const SarqResInfo* info) {
    SarqTexInfo tex = info->tex;
    return SarqTexAlloc(tex) == SarqStatus::TooLarge ? 0 : tex.allocationSize;
}
