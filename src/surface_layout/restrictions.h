// What the hardware asks of a surface, by its type and use.
#pragma once

#include <cstdint>

#include "surface_layout/resource_info.h"

struct SarqRestrictions {
    uint32_t baseAlignment;
    uint32_t pitchAlignment; // of a linear surface
    uint32_t renderPitchAlignment;
    uint32_t lockPitchAlignment;
    uint32_t minimumPitch;
    uint32_t maximumPitch;
    uint32_t minimumAllocation;
    uint32_t minimumHeight;
    uint32_t minimumWidth;
    uint32_t minimumDepth;
    uint32_t maximumHeight;
    uint32_t maximumWidth;
    uint32_t maximumDepth;
    uint32_t maximumArraySize;
    uint8_t powerOfTwoLockPitch;
    uint8_t powerOfTwoRenderPitch;
};
static_assert(sizeof(SarqRestrictions) == 60);

// Places in the platform's table of restriction records. Those named after a usage bit hold for
// every surface that carries it.
namespace SarqRestrictionRecord {
inline constexpr uint8_t kVertexBuffer = 0;
inline constexpr uint8_t kIndexBuffer = 1;
inline constexpr uint8_t kConstantBuffer = 2;
inline constexpr uint8_t kUsage3 = 3;
inline constexpr uint8_t kTexture = 4;
inline constexpr uint8_t kVolumeTexture = 5;
inline constexpr uint8_t kCubeTexture = 6;
inline constexpr uint8_t kBufferTexture = 7;
inline constexpr uint8_t kEarlyRenderTarget = 8;
inline constexpr uint8_t kDepth = 9;
inline constexpr uint8_t kSeparateStencil = 10;
inline constexpr uint8_t kHierarchicalDepth = 11;
inline constexpr uint8_t kUsage11 = 12;
inline constexpr uint8_t kVideo = 13;
inline constexpr uint8_t kUsage13 = 14;
inline constexpr uint8_t kDecodeBuffer = 15;
inline constexpr uint8_t kOverlay = 16;
inline constexpr uint8_t kKind19 = 17;
inline constexpr uint8_t kFlipChain = 18;
inline constexpr uint8_t kKind20 = 19;
inline constexpr uint8_t kUsage20 = 20;
inline constexpr uint8_t kText = 21;
inline constexpr uint8_t kLinearOnly = 22;
inline constexpr uint8_t kDriverBlock = 23;
inline constexpr uint8_t kGeneric = 24;
inline constexpr uint8_t kCount = 25;
} // namespace SarqRestrictionRecord

// An empty record allows nothing; merging into it takes over the other one.
void SarqMarkRestrictionsEmpty(SarqRestrictions& restrictions);
bool SarqAreRestrictionsEmpty(const SarqRestrictions& restrictions);
// Leaves in `merged` what satisfies both records; its maximum pitch and array size stay as they
// are.
void SarqMergeRestrictions(SarqRestrictions& merged, const SarqRestrictions& other);

// SarqResGetRestrictions and SarqTexGetRestrictions write into a record of zeros. For a resource
// without type and use it stays so.
void SarqResGetRestrictions(const SarqResInfo* info, SarqRestrictions* restrictions);
// For a description about to be laid out: rules that look at the width don't apply.
void SarqTexGetRestrictions(const SarqTexInfo& tex, SarqRestrictions& restrictions);
