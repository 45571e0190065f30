#include "surface_layout/offset_query.h"

#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/mip_level.h"
#include "surface_layout/planar_layout.h"
#include "surface_layout/platform_context.h"

namespace {

constexpr uint32_t kFirstWithTileOffsets = 3; // generation code

// The pitch and array spacing as either the processor or the GPU sees them.
struct SView {
    uint64_t pitch;
    uint64_t arraySpacing;
};

bool HasLevels(const SarqTexInfo& tex) {
    return tex.type >= SarqType::Texture1D && tex.type <= SarqType::Cube;
}

bool HasElement(const SarqTexInfo& tex, uint32_t index) {
    return index < std::max(tex.arraySize, 1u);
}

// The answer for a part that there isn't.
constexpr uint64_t kNowhere = UINT64_MAX;

uint64_t GetFieldAddress(
    const SarqTexInfo& tex, const SarqOffsetRequest& request, const SView& view) {
    uint32_t entry = 0;
    if (request.arrayIndex <= 1 && request.plane == 1)
        entry = request.arrayIndex;
    else if (request.arrayIndex <= 1 && (request.plane == 2 || request.plane == 3))
        entry = 2 + request.arrayIndex;
    return tex.offsets.planes.rows[entry] * view.pitch;
}

uint64_t GetPlaneAddress(
    const SarqTexInfo& tex, const SarqOffsetRequest& request, const SView& view) {
    if (SarqHasSeparateFields(tex))
        return GetFieldAddress(tex, request, view);
    if (request.plane >= kSarqPlanes || !HasElement(tex, request.arrayIndex))
        return kNowhere;
    const auto& planes = tex.offsets.planes;
    return uint64_t{planes.arraySpacing} * request.arrayIndex +
           planes.rows[request.plane] * view.pitch + planes.columns[request.plane];
}

uint64_t GetLevelAddress(
    const SarqTexInfo& tex, uint32_t level, uint64_t element, const SView& view) {
    const auto& levels = tex.offsets.levels;
    return levels.rows[level] * view.pitch + levels.columns[level] + element * view.arraySpacing;
}

uint64_t GetSliceAddress(
    const SarqTexInfo& tex, const SarqOffsetRequest& request, const SView& view) {
    const uint32_t lod = request.mipLevel;
    if (request.slice >= std::max(tex.depth >> lod, 1u))
        return kNowhere;
    const auto& volume = tex.offsets.volume;
    const Sarq::SMipLevel level = Sarq::MeasureLevel(tex, lod, 1);
    const uint32_t slicesPerRow = 1u << lod;
    return (volume.rows[lod] + request.slice / slicesPerRow * level.rows) * view.pitch +
           volume.columns[lod] +
           Sarq::GetRowBytes(tex, request.slice % slicesPerRow * level.columns);
}

uint64_t GetFaceAddress(
    const SarqTexInfo& tex, const SarqOffsetRequest& request, const SView& view) {
    if (request.face >= kSarqFaces)
        return kNowhere;
    const uint32_t generation = SarqGetGlobalContext().Generation();
    if (generation < Dovr3D::kGeneration5_75) {
        const auto& faces = tex.offsets.faces;
        return faces.rows[request.mipLevel][request.face] * view.pitch +
               faces.columns[request.mipLevel][request.face];
    }
    // There are no arrays of cube maps before generation 6.
    const uint32_t cube = generation >= Dovr3D::kGeneration6 ? request.arrayIndex : 0;
    if (!HasElement(tex, cube))
        return kNowhere;
    return GetLevelAddress(tex, request.mipLevel, uint64_t{cube} * kSarqFaces + request.face, view);
}

uint64_t GetPartAddress(
    const SarqTexInfo& tex, const SarqOffsetRequest& request, const SView& view) {
    if (SarqFormat::IsPlanar(tex.format))
        return GetPlaneAddress(tex, request, view);
    if (!HasLevels(tex))
        return 0;
    if (request.mipLevel > tex.maxLod || request.mipLevel >= kSarqLevels)
        return kNowhere;
    if (tex.type == SarqType::Volume)
        return GetSliceAddress(tex, request, view);
    if (tex.type == SarqType::Cube)
        return GetFaceAddress(tex, request, view);
    return HasElement(tex, request.arrayIndex)
               ? GetLevelAddress(tex, request.mipLevel, request.arrayIndex, view)
               : kNowhere;
}

uint64_t SarqGetDisplayFrameOffset(const SarqTexInfo& tex, uint32_t frame) {
    if (!(tex.flags.usage & SarqUsage::kStereo))
        return 0;
    if (frame == 1)
        return tex.stereoFrame1Offset;
    return frame == 2 ? tex.stereoFrame2Offset : 0;
}

uint32_t KeepInside(const SarqTexInfo& tex, uint64_t offset) {
    const bool stereo = tex.flags.usage & SarqUsage::kStereo;
    const uint32_t size = std::max(
        {tex.lockSize, tex.renderSize, tex.allocationSize, stereo ? tex.tallBufferSize : 0});
    return offset < size ? static_cast<uint32_t>(offset) : 0;
}

uint32_t GetByteAddress(const SarqTexInfo& tex, const SarqOffsetRequest& request, bool render) {
    const auto& levels = tex.offsets.levels;
    const SView view = render ? SView{tex.renderPitch, levels.renderArraySpacing}
                              : SView{tex.lockPitch, levels.lockArraySpacing};
    const uint64_t address = GetPartAddress(tex, request, view);
    if (address == kNowhere)
        return 0;
    return KeepInside(tex, address + SarqGetDisplayFrameOffset(tex, request.frame));
}

void AnswerLock(const SarqTexInfo& tex, SarqOffsetRequest& request) {
    const bool planar = SarqFormat::IsPlanar(tex.format);
    request.lockOffset = planar || HasLevels(tex) ? GetByteAddress(tex, request, false) : 0;
    request.lockPitch = tex.lockPitch;
    if (planar && (request.plane == 2 || request.plane == 3))
        request.lockPitch /= SarqGetChromaPitchDivisor(tex.format);
    request.slicePitch =
        !planar && tex.type == SarqType::Volume ? tex.offsets.volume.slicePitch : 0;
}

void AnswerRender(const SarqTexInfo& tex, SarqOffsetRequest& request) {
    const uint64_t pitch = tex.renderPitch;
    const uint64_t address = GetByteAddress(tex, request, true);
    request.renderOffset = request.xOffset = request.yOffset = 0;
    if (!pitch)
        return;

    const bool early = SarqGetGlobalContext().Generation() < kFirstWithTileOffsets;
    const SarqTileInfo& tile = tex.tile;
    if (!tile.size || !tile.width || !tile.height) {
        const uint32_t unit = early && tex.bitsPerPixel == 8 ? 8 : 4;
        const uint64_t rest = address % unit;
        request.renderOffset = static_cast<uint32_t>(address - rest);
        request.xOffset = static_cast<uint32_t>(rest % pitch);
        request.yOffset = static_cast<uint32_t>(rest / pitch);
        return;
    }
    const uint64_t row = address / pitch;
    const uint64_t column = address % pitch;
    const uint64_t tileRow = row / tile.height * tile.height * pitch;
    request.yOffset = row % tile.height;
    if (early) {
        request.renderOffset = KeepInside(tex, tileRow);
        request.xOffset = static_cast<uint32_t>(column);
    } else {
        request.renderOffset = KeepInside(tex, tileRow + column / tile.width * tile.size);
        request.xOffset = column % tile.width;
    }
}

} // namespace

uint32_t SarqResGetOffset(const SarqResInfo* info, SarqOffsetRequest* request) {
    return SarqTexGetMipMapOffset(info->tex, *request);
}

uint32_t SarqTexGetMipMapOffset(const SarqTexInfo& tex, SarqOffsetRequest& request) {
    if (request.flags & SarqOffsetFlags::kLock)
        AnswerLock(tex, request);
    if (request.flags & SarqOffsetFlags::kRender)
        AnswerRender(tex, request);
    return 0;
}

uint32_t SarqGetMipMapByteAddress(const SarqTexInfo& tex, const SarqOffsetRequest& request) {
    return GetByteAddress(tex, request, request.flags & SarqOffsetFlags::kRender);
}
