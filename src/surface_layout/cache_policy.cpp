/*
 * Answers questions of caching and mapping from a resource's flags and the adapter's global flags.
 * The GPU cache type is a small number packed into the placement word: SarqResQueryGpuCacheType
 * stores it there after asking the kernel-mode driver, and SarqResGetGpuCacheRecommendation turns
 * it into a control byte. The global table rules out direct mapping, so SarqResIsDirectlyMappable
 * asks about it first.
 */
#include "surface_layout/cache_policy.h"

#include <cstddef>

#include "services/kernel_thunks.h"
#include "surface_layout/platform_context.h"

namespace {

uint32_t GetGpuCacheType(const SarqTexInfo& tex) {
    // The shift binds tighter than the mask, so kGpuCacheMask applies to the value already moved
    // down to bit 0.
    return tex.flags.placement >> SarqPlacement::kGpuCacheShift & SarqPlacement::kGpuCacheMask;
}

constexpr uint32_t kLayoutEscapeCode = 2;

// What the kernel-mode driver is asked, and its answer.
struct SCacheTypeQuery {
    SEscapeHeader header;
    uint32_t subcommand;
    uint8_t answered;
    uint8_t reserved21[3];
    uint32_t cacheType;
    uint32_t value;
    uint32_t options1And2;
    uint32_t option6;
    uint32_t option0;
    uint32_t option4;
    uint32_t option3;
};
// The kernel-mode driver reads and writes this block by position, so a field that moves would be
// misread without any error.
static_assert(sizeof(SCacheTypeQuery) == 52);
static_assert(offsetof(SCacheTypeQuery, answered) == 20);
static_assert(offsetof(SCacheTypeQuery, option3) == 48);

} // namespace

uint8_t SarqResGetGpuCacheRecommendation(const SarqResInfo* info) {
    constexpr uint32_t kFullyCached = 3;
    const SarqTexInfo& tex = info->tex;
    const uint32_t type = GetGpuCacheType(tex);
    // From this generation on the type alone decides; the modifier and the render target flag no
    // longer count.
    if (SarqGetGlobalContext().Generation() >= Dovr3D::kGeneration7_5) {
        const bool cached = type == 3 || type == 5 || type == 6 || (type >= 11 && type <= 18);
        return cached ? 0xA0 : 0x80;
    }
    // Type 3 takes precedence over the render target flag: with the modifier it gives 0x70, while
    // a render target of another type gives 0x90.
    uint8_t control = tex.flags.placement & SarqPlacement::kGpuCacheModifier ? 0x10 : 0;
    if (type == kFullyCached)
        control |= 0x60;
    else if (tex.flags.usage & SarqUsage::kRenderTarget)
        control |= 0x80;
    return control;
}

bool SarqResIsInGlobalGtt(const SarqResInfo* info) {
    const SarqGlobalContext& context = SarqGetGlobalContext();
    const SarqTexInfo& tex = info->tex;
    return context.Has(SarqFlag::kGlobalGttForDisplay) &&
           !context.Has(SarqFlag::kDisplayOutsideGlobalGtt) &&
           (tex.type == SarqType::Kind16 || tex.type == SarqType::Primary ||
               tex.type == SarqType::Kind11 ||
               (tex.flags.usage & (SarqUsage::kFlipChain | SarqUsage::kOverlay)));
}

bool SarqResIsDirectlyMappable(const SarqResInfo* info) {
    // Comes before the test for linear placement, so even a linear resource is refused when it
    // lies in the global table.
    if (SarqResIsInGlobalGtt(info))
        return false;
    return (info->tex.flags.placement & SarqPlacement::kLinear) ||
           !SarqGetGlobalContext().Has(SarqFlag::kOnlyLinearIsMappable);
}

void SarqGetUseGlobalGtt(uint32_t kind, uint32_t purpose, uint32_t* flags) {
    if (!flags)
        return;
    const SarqGlobalContext& context = SarqGetGlobalContext();
    // kGlobalGttForAll settles the answer for every purpose; the cases below can only add to it.
    // Purposes that aren't listed depend on this flag alone, and the other bits of the word are
    // kept.
    bool use = context.Has(SarqFlag::kGlobalGttForAll);
    if (purpose == 1)
        use |= !context.Has(SarqFlag::kGlobalGttForDisplay) ||
               context.Has(SarqFlag::kDisplayOutsideGlobalGtt);
    else if (purpose == 6)
        use |= context.Has(SarqFlag::kGlobalGttForPurpose6);
    else if ((purpose == 8 || purpose == 12) && kind == 1)
        use |= context.Has(SarqFlag::kGlobalGttForKind1);
    *flags = (*flags & ~1u) | use;
}

bool SarqResQueryGpuCacheType(HANDLE device, HANDLE handle, uint32_t value, SarqResInfo* info,
    uint32_t options, SarqEscapeCallback callback) {
    // Refused before anything is sent, with the record unchanged.
    if (!device || !callback || !value)
        return false;

    SCacheTypeQuery query{};
    // The size counts what follows the header: 52 - 16 = 36 bytes.
    query.header.payloadSize = sizeof query - sizeof query.header;
    query.header.code = kLayoutEscapeCode;
    query.subcommand = 10;
    query.value = value;
    // Spreads the packed option bits over separate words. Options of 0x5E give options1And2 = 3,
    // option6 = 1, option0 = 0, option4 = 1 and option3 = 1.
    query.options1And2 = options >> 1 & 3;
    query.option6 = options >> 6 & 1;
    query.option0 = options & 1;
    query.option4 = options >> 4 & 1;
    query.option3 = options >> 3 & 1;
    const D3DDDICB_ESCAPE escape = {
        handle, {D3DDDI_ESCAPEFLAGS::HardwareAccess}, &query, sizeof(query), nullptr};
    // The answer comes back in the same block. The query began zeroed, so `answered` stays 0
    // unless the call fills it in, and the record is then left as it was.
    callback(device, &escape);
    if (!query.answered)
        return false;

    uint32_t& placement = info->tex.flags.placement;
    // The old type has to go first: an old 5 combined with a new 3 would read as 7.
    placement &= ~(SarqPlacement::kGpuCacheMask << SarqPlacement::kGpuCacheShift |
                   SarqPlacement::kGpuCacheModifier);
    // Masked before the shift, so that a type too large for the field can't spill into the
    // neighbouring flags.
    placement |= (query.cacheType & SarqPlacement::kGpuCacheMask) << SarqPlacement::kGpuCacheShift;
    // Taken from the block after the call, so a value that the driver has changed there counts,
    // not the caller's option.
    if (query.option4)
        placement |= SarqPlacement::kGpuCacheModifier;
    return true;
}
