#include <algorithm>

#include "surface_layout/platform_context.h"

namespace {

constexpr uint32_t kKiB = 1024;
constexpr uint32_t kNoLimit = UINT32_MAX;
constexpr uint32_t kFarLimit = 1u << 27;

// The generation codes at which the limits of overlays change.
constexpr uint32_t kLastWithPowerOfTwoOverlay = 3;
constexpr uint32_t kFirstWithWideOverlay = 5;

constexpr SarqRestrictions kGenericRecord = {
    .baseAlignment = 4096,
    .pitchAlignment = 1,
    .renderPitchAlignment = 1,
    .lockPitchAlignment = 1,
    .minimumPitch = 1,
    .maximumPitch = kFarLimit,
    .minimumAllocation = 4096,
    .minimumHeight = 1,
    .minimumWidth = 1,
    .minimumDepth = 0,
    .maximumHeight = kFarLimit,
    .maximumWidth = kFarLimit,
    .maximumDepth = 2048,
    .maximumArraySize = 2048,
    .powerOfTwoLockPitch = 0,
    .powerOfTwoRenderPitch = 0,
};

void SetPitchAlignments(SarqRestrictions& record, uint32_t alignment) {
    record.pitchAlignment = alignment;
    record.renderPitchAlignment = alignment;
    record.lockPitchAlignment = alignment;
}

SarqRestrictions GenericWithPitch(uint32_t alignmentAndMinimum) {
    SarqRestrictions record = kGenericRecord;
    SetPitchAlignments(record, alignmentAndMinimum);
    record.minimumPitch = alignmentAndMinimum;
    return record;
}

void SetPowerOfTwoPitches(SarqRestrictions& record) {
    record.powerOfTwoLockPitch = 1;
    record.powerOfTwoRenderPitch = 1;
}

// Chooses one of three values by the generation.
template <class T>
T ByGeneration(uint32_t generation, T earlier, T six, T seven) {
    if (generation >= Dovr3D::kGeneration7)
        return seven;
    return generation == Dovr3D::kGeneration6 ? six : earlier;
}

void FillTextureRecords(SarqGlobalContext& context) {
    const uint32_t generation = context.Generation();
    auto& records = context.restrictions;

    SarqRestrictions texture = GenericWithPitch(32);
    texture.maximumPitch = ByGeneration(generation, 128, 128, 256) * kKiB;
    if (generation >= Dovr3D::kGeneration7 && context.Has(SarqFlag::kSmallTexturePitch))
        texture.maximumPitch = 128 * kKiB;
    texture.maximumHeight = texture.maximumWidth = ByGeneration(generation, 8192, 8192, 16384);
    texture.maximumDepth = kNoLimit;
    texture.maximumArraySize = ByGeneration(generation, 2048, 512, 2048);

    SarqRestrictions& volume = records[SarqRestrictionRecord::kVolumeTexture] = texture;
    volume.maximumHeight = volume.maximumWidth = volume.maximumDepth = 2048;
    volume.maximumArraySize = kNoLimit;

    SarqRestrictions& cube = records[SarqRestrictionRecord::kCubeTexture] = texture;
    cube.maximumDepth = 1;
    cube.maximumArraySize = ByGeneration(generation, 1, 85, 341);

    SarqRestrictions& buffer = records[SarqRestrictionRecord::kBufferTexture] =
        GenericWithPitch(32);
    buffer.maximumPitch = buffer.maximumWidth = buffer.maximumArraySize =
        ByGeneration(generation, kFarLimit, 1u << 31, 1u << 31);
    buffer.minimumHeight = 0;
    buffer.maximumHeight = 1;
    buffer.maximumDepth = kNoLimit;

    if (generation >= Dovr3D::kGeneration6 && context.Has(SarqFlag::k64ByteTexturePitch))
        SetPitchAlignments(texture, 64);
    records[SarqRestrictionRecord::kTexture] = texture;
    records[SarqRestrictionRecord::kVideo] = texture;
}

void FillDepthRecords(SarqGlobalContext& context) {
    SarqRestrictions depth = GenericWithPitch(64);
    depth.maximumPitch = 128 * kKiB;
    depth.maximumHeight = depth.maximumWidth =
        ByGeneration(context.Generation(), 8192, 8192, 16384);
    context.restrictions[SarqRestrictionRecord::kDepth] = depth;

    SetPitchAlignments(depth, 128);
    depth.minimumPitch = 128;
    context.restrictions[SarqRestrictionRecord::kSeparateStencil] = depth;
    context.restrictions[SarqRestrictionRecord::kHierarchicalDepth] = depth;
}

void FillDisplayRecords(SarqGlobalContext& context) {
    const uint32_t generation = context.Generation();
    auto& records = context.restrictions;

    SarqRestrictions& overlay = records[SarqRestrictionRecord::kOverlay] = GenericWithPitch(512);
    const bool early = generation < kFirstWithWideOverlay;
    overlay.maximumPitch = early ? 8192 : 16384;
    overlay.maximumHeight = early ? 1440 : 4096;
    overlay.maximumWidth = early ? 1920 : 4096;
    overlay.maximumDepth = overlay.maximumArraySize = 1;
    if (generation <= kLastWithPowerOfTwoOverlay)
        SetPowerOfTwoPitches(overlay);

    SarqRestrictions& kind19 = records[SarqRestrictionRecord::kKind19] = kGenericRecord;
    kind19.minimumPitch = 640;
    kind19.maximumPitch = 8192;
    kind19.minimumHeight = 200;
    kind19.minimumWidth = 320;
    kind19.maximumHeight = 1536;
    kind19.maximumWidth = 2048;
    kind19.maximumDepth = kind19.maximumArraySize = 1;

    SarqRestrictions flipChain = GenericWithPitch(64);
    flipChain.baseAlignment = 256 * kKiB;
    flipChain.maximumPitch = ByGeneration(generation, 16384, 32768, 32768);
    flipChain.maximumHeight = flipChain.maximumWidth = ByGeneration(generation, 4096, 8192, 16384);
    flipChain.maximumDepth = 1;
    if (generation < Dovr3D::kGeneration6 && context.Has(SarqFlag::kPowerOfTwoFlipChainPitch))
        SetPowerOfTwoPitches(flipChain);
    records[SarqRestrictionRecord::kFlipChain] = flipChain;
    records[SarqRestrictionRecord::kKind20] = flipChain;
}

void FillOtherRecords(SarqGlobalContext& context) {
    auto& records = context.restrictions;

    SarqRestrictions& usage3 = records[SarqRestrictionRecord::kUsage3] = {};
    if (context.Generation() >= Dovr3D::kGeneration7) {
        usage3 = kGenericRecord;
        usage3.baseAlignment = 8192;
    }

    records[SarqRestrictionRecord::kEarlyRenderTarget] = {};
    records[SarqRestrictionRecord::kDecodeBuffer] = GenericWithPitch(32);

    SarqRestrictions& linear = records[SarqRestrictionRecord::kLinearOnly];
    linear.maximumHeight = linear.maximumDepth = linear.maximumArraySize = 1;

    SarqRestrictions& block = records[SarqRestrictionRecord::kDriverBlock];
    if (context.Has(SarqFlag::k16KiBDriverBlocks))
        block.baseAlignment = 16 * kKiB;
    block.minimumAllocation = 1;
    block.maximumPitch = block.maximumHeight = block.maximumWidth = block.maximumDepth = kNoLimit;
    block.maximumArraySize = 1;
}

constexpr SarqMipAlignments kEarlierAlignments = {{4, 4}, {4, 2}, {8, 4}, {8, 4}, {4, 2}, {4, 2}};
constexpr SarqMipAlignments kVorn6Alignments = {{4, 4}, {4, 4}, {8, 4}, {8, 4}, {4, 2}, {4, 4}};
constexpr SarqMipAlignments kVorn7Alignments = {{4, 4}, {4, 4}, {8, 4}, {8, 8}, {4, 2}, {4, 4}};

} // namespace

void SarqPlatformInit(SarqGlobalContext& context) {
    const uint32_t generation = context.Generation();

    context.restrictions.fill(kGenericRecord);
    FillTextureRecords(context);
    FillDepthRecords(context);
    FillDisplayRecords(context);
    FillOtherRecords(context);

    context.alignments =
        ByGeneration(generation, kEarlierAlignments, kVorn6Alignments, kVorn7Alignments);
    if (generation == Dovr3D::kGeneration6 && context.Has(SarqFlag::kTwoRows))
        context.alignments.other.vertical = 2;

    const uint32_t tileWord3 = ByGeneration(generation, 128, 128, 256) * kKiB;
    context.tileX = {512, 8, 4096, tileWord3};
    context.tileY = {128, 32, 4096, tileWord3};
    context.largestLod = ByGeneration(generation, 13, 13, 14);
    context.formats = SarqMakeFormatTable(generation);
}
