/*
 * Works out the limits and alignments of a surface from the platform's table of restriction
 * records. A type either names its record directly or leaves the choice to the usage bits, whose
 * records are merged into one that satisfies them together. Requests for larger alignments are
 * applied last, on top of whatever was chosen. A record counts as empty while its minimum depth
 * holds a mark, and the first merge replaces an empty record as a whole. The callers provide a
 * zeroed record, because some paths leave it untouched or set nothing but the mark.
 */
#include "surface_layout/restrictions.h"

#include <algorithm>
#include <array>

#include "surface_layout/arithmetic.h"
#include "surface_layout/platform_context.h"

namespace {

namespace Record = SarqRestrictionRecord;

// Stored in `minimumDepth`. As the largest 32-bit value it also fails a depth check whose maximum
// is smaller.
constexpr uint32_t kEmptyMark = UINT32_MAX;
// Not a place in the table, whose records end below Record::kCount.
constexpr uint8_t kByUsage = UINT8_MAX;

// The restriction record of each surface type. Most of the clients' types are restricted by what
// they are used for instead.
constexpr std::array<uint8_t, kSarqTypeCount> kRecordOfType = {
    kByUsage,             // no type
    kByUsage,             // Texture1D
    kByUsage,             // Texture2D
    kByUsage,             // Volume
    kByUsage,             // Cube
    kByUsage,             // LinearBlock
    kByUsage,             // Buffer
    kByUsage,             // 7
    Record::kFlipChain,   // Primary
    Record::kFlipChain,   // 9
    Record::kFlipChain,   // 10
    Record::kDriverBlock, // 11
    Record::kDriverBlock, // 12
    Record::kDriverBlock, // 13
    Record::kDriverBlock, // 14
    Record::kDriverBlock, // 15
    Record::kLinearOnly,  // 16
    Record::kLinearOnly,  // 17
    Record::kLinearOnly,  // 18
    Record::kKind19,      // 19
    Record::kKind20,      // 20
    Record::kGeneric,     // 21
    Record::kOverlay,     // 22
    kByUsage,             // 23
    Record::kLinearOnly,  // 24
    Record::kDriverBlock, // 25
    kByUsage,             // 26
};

// Pairs a usage bit with its record; two uses may share one, as vertex and state buffers do.
struct SUsageRecord {
    uint32_t usage;
    uint8_t record;
};

// The restriction record of each use, in the order in which they are merged: the first one gives
// the maximum pitch and array size.
constexpr SUsageRecord kRecordsOfUsage[] = {
    {SarqUsage::kDepth, Record::kDepth},
    {SarqUsage::kVertexBuffer, Record::kVertexBuffer},
    {SarqUsage::kIndexBuffer, Record::kIndexBuffer},
    {SarqUsage::kFlipChain, Record::kFlipChain},
    {SarqUsage::kDecodeBuffer, Record::kDecodeBuffer},
    {SarqUsage::kStateBuffer, Record::kVertexBuffer},
    {SarqUsage::kQueryBuffer, Record::kGeneric},
    {SarqUsage::kConstantBuffer, Record::kConstantBuffer},
    {SarqUsage::kUsage11, Record::kUsage11},
    {SarqUsage::kUsage13, Record::kUsage13},
    {SarqUsage::kUsage20, Record::kUsage20},
    {SarqUsage::kText, Record::kText},
    {SarqUsage::kSeparateStencil, Record::kSeparateStencil},
    {SarqUsage::kHierarchicalDepth, Record::kHierarchicalDepth},
    {SarqUsage::kVideo, Record::kVideo},
    {SarqUsage::kUsage3, Record::kUsage3},
    {SarqUsage::kUsage31, Record::kOverlay},
};

// From this generation code on, render targets follow the texture records instead of one of their
// own.
constexpr uint32_t kFirstWithTexturedTargets = 3; // generation code
constexpr uint32_t kYuy2OverlayWidth = 640;
constexpr uint32_t kYuy2OverlayPitchAlignment = 64;

uint8_t GetTextureRecord(SarqType type) {
    switch (type) {
    case SarqType::Volume:
        return Record::kVolumeTexture;
    case SarqType::Cube:
        return Record::kCubeTexture;
    case SarqType::Buffer:
        return Record::kBufferTexture;
    default:
        return Record::kTexture;
    }
}

// Expects `chosen` to be marked empty. If no usage bit matches a rule, it is still empty on
// return.
void ChooseByUsage(const SarqTexInfo& tex, uint32_t width, SarqRestrictions& chosen) {
    const SarqGlobalContext& context = SarqGetGlobalContext();
    const uint32_t usage = tex.flags.usage;

    // A stream buffer takes the generic record alone; its other usage bits are ignored.
    if (usage & SarqUsage::kStreamBuffer) {
        SarqMergeRestrictions(chosen, context.restrictions[Record::kGeneric]);
        return;
    }
    const SarqRestrictions& texture = context.restrictions[GetTextureRecord(tex.type)];
    if (usage & SarqUsage::kTexture)
        chosen = texture;
    if (usage & (SarqUsage::kRenderTarget | SarqUsage::kMultisampleControl)) {
        // Replacing loses nothing here: `chosen` is either still empty or already this same
        // texture record.
        if (context.Generation() >= kFirstWithTexturedTargets)
            chosen = texture;
        else
            SarqMergeRestrictions(chosen, context.restrictions[Record::kEarlyRenderTarget]);
    }
    // A depth texture, for example, starts from the texture record and keeps that one's maximum
    // pitch, while the depth record can raise its minimums and lower its maximum height, width and
    // depth.
    for (const SUsageRecord& row : kRecordsOfUsage)
        if (usage & row.usage)
            SarqMergeRestrictions(chosen, context.restrictions[row.record]);
    // An overlay of RGB or packed YUV has no other use.
    if ((usage & SarqUsage::kOverlay) && SarqAreRestrictionsEmpty(chosen))
        chosen = context.restrictions[Record::kOverlay];
    // Comes after the merges, since it sets the pitch alignment outright, even below what they
    // gave.
    if ((usage & SarqUsage::kUsage31) && tex.format == SarqFormat::kYuy2 &&
        width == kYuy2OverlayWidth)
        chosen.pitchAlignment = kYuy2OverlayPitchAlignment;
}

// The steps build on each other, so their order matters: a later request rounds up what an earlier
// one left.
void RaiseAlignments(const SarqTexInfo& tex, SarqRestrictions& chosen) {
    const SarqGlobalContext& context = SarqGetGlobalContext();
    const SarqResFlags& flags = tex.flags;
    // Rounding up, rather than assigning, keeps an alignment that is already larger: 4096 becomes
    // 32768 for a 32 KiB request, but 65536 stays.
    const auto raiseBase = [&chosen](uint32_t alignment) {
        chosen.baseAlignment =
            static_cast<uint32_t>(Sarq::RoundUp(chosen.baseAlignment, alignment));
    };

    if (((flags.alignmentRequests & SarqAlignmentRequest::k32KiB) &&
            context.Has(SarqFlag::k32KiBOnRequest)) ||
        ((flags.alignmentRequests & SarqAlignmentRequest::k32KiBAlternative) &&
            context.Has(SarqFlag::k32KiBOnAlternativeRequest)))
        raiseBase(32 * 1024);
    if ((flags.alignmentRequests & SarqAlignmentRequest::k512KiB) &&
        context.Has(SarqFlag::k512KiBOnRequest))
        raiseBase(512 * 1024);
    if (tex.type == SarqType::Kind16 && context.Has(SarqFlag::k64KiBKind16))
        raiseBase(64 * 1024);
    // This assigns, so for a linear stereo surface it replaces any base alignment raised above.
    if ((flags.usage & SarqUsage::kStereo) && (flags.placement & SarqPlacement::kLinear))
        chosen.baseAlignment = chosen.pitchAlignment = 4096;
    // A pitch alignment of 64 becomes 2048, while the 4096 of linear stereo stays as it is.
    if (flags.placement & SarqPlacement::kSeparateFields)
        chosen.pitchAlignment = static_cast<uint32_t>(Sarq::RoundUp(chosen.pitchAlignment, 2048));
}

void GetRestrictions(const SarqTexInfo& tex, uint32_t width, SarqRestrictions& chosen) {
    const auto type = static_cast<uint32_t>(tex.type);
    const bool known = type < kSarqTypeCount;
    // Unknown types and those before Primary have no record of their own, so without usage bits
    // there is nothing to choose by, and the caller's record is left as it came in.
    if ((!known || tex.type < SarqType::Primary) && !tex.flags.usage)
        return;

    // Must precede the choice below, for ChooseByUsage and the merges tell by the mark whether
    // anything has been chosen yet.
    SarqMarkRestrictionsEmpty(chosen);
    uint8_t record = known ? kRecordOfType[type] : kByUsage;
    // As an overlay, this type follows the overlay record in place of its own.
    if (tex.type == SarqType::Kind20 && (tex.flags.usage & SarqUsage::kOverlay))
        record = Record::kOverlay;
    // A tiled request for a linear-only type leaves the record empty. With the caller's zeros as
    // maximums, no depth can then pass the limits.
    if (record == Record::kLinearOnly &&
        (tex.flags.placement & (SarqPlacement::kTileX | SarqPlacement::kTileY)))
        return;
    if (record == kByUsage)
        ChooseByUsage(tex, width, chosen);
    else
        chosen = SarqGetGlobalContext().restrictions[record];
    // Applies to records chosen by type as well as by usage.
    RaiseAlignments(tex, chosen);
}

} // namespace

// Touches this one field; the others keep their old values until a merge or an assignment replaces
// them.
void SarqMarkRestrictionsEmpty(SarqRestrictions& restrictions) {
    restrictions.minimumDepth = kEmptyMark;
}

bool SarqAreRestrictionsEmpty(const SarqRestrictions& restrictions) {
    return restrictions.minimumDepth == kEmptyMark;
}

// Taking the larger of two alignments satisfies both when they are powers of two: 4096 is also a
// multiple of 64.
void SarqMergeRestrictions(SarqRestrictions& merged, const SarqRestrictions& other) {
    if (SarqAreRestrictionsEmpty(merged)) {
        merged = other;
        return;
    }
    const auto keepLarger = [&](uint32_t SarqRestrictions::*field) {
        merged.*field = std::max(merged.*field, other.*field);
    };
    const auto keepSmaller = [&](uint32_t SarqRestrictions::*field) {
        merged.*field = std::min(merged.*field, other.*field);
    };
    keepLarger(&SarqRestrictions::baseAlignment);
    keepLarger(&SarqRestrictions::pitchAlignment);
    keepLarger(&SarqRestrictions::renderPitchAlignment);
    keepLarger(&SarqRestrictions::lockPitchAlignment);
    keepLarger(&SarqRestrictions::minimumPitch);
    keepLarger(&SarqRestrictions::minimumAllocation);
    keepLarger(&SarqRestrictions::minimumHeight);
    keepLarger(&SarqRestrictions::minimumWidth);
    // An empty `other` carries the largest value here, so merging it into a filled record makes
    // the result empty.
    keepLarger(&SarqRestrictions::minimumDepth);
    keepSmaller(&SarqRestrictions::maximumHeight);
    keepSmaller(&SarqRestrictions::maximumWidth);
    keepSmaller(&SarqRestrictions::maximumDepth);
    // If either record demands a power of two, the merged one does too.
    merged.powerOfTwoLockPitch |= other.powerOfTwoLockPitch;
    merged.powerOfTwoRenderPitch |= other.powerOfTwoRenderPitch;
}

void SarqResGetRestrictions(const SarqResInfo* info, SarqRestrictions* restrictions) {
    GetRestrictions(info->tex, info->tex.baseWidth, *restrictions);
}

void SarqTexGetRestrictions(const SarqTexInfo& tex, SarqRestrictions& restrictions) {
    // A width of 0 can't match the one width that ChooseByUsage looks for.
    GetRestrictions(tex, 0, restrictions);
}
