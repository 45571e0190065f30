// Where the kernel of a render pass finds each of its surfaces.
#pragma once

#include <cstdint>

#include "media/hw/common/dndi_kernel.h"
#include "media/vp/passes/kernel_rows.h"
#include "media/vp/passes/pass_params.h"
#include "media/vp/process/binding_block.h"
#include "media/vp/process/intermediate_surfaces.h"

namespace Media {

// Entries of the binding table. The planes of a surface follow each other.
enum EPassEntry : uint32_t {
    kSubpictureEntry = 0,
    kSourceEntry = 1,
    kReferenceEntry = 4,
    // For the sampler that denoises and deinterlaces.
    kDndiSourceEntry = kOlderDndiEntries.current,
    kDndiReferenceEntry = kOlderDndiEntries.previous,
    kDndiHistoryEntry = kOlderDndiEntries.history,
    kNewHistoryEntry = kOlderDndiEntries.newHistory,
    // The sampler's denoiser writes into the target, too.
    kTargetEntry = kOlderDndiEntries.denoised,
    kFirstFrameEntry = kOlderDndiEntries.firstField,
    kSecondFrameEntry = kOlderDndiEntries.secondField,
    kBlockNoiseEntry = 16,
    kNoiseHistoryEntry = 17,
    kFastMotionEntry = 18,
    kTableEntry = 19,
};

// False for a format that the pass can't read or write.
bool VpBindPassSurfaces(VpBindingBlock& block, const VpPassParams& pass,
    const VpKernelEntry& kernel, const CIntermediateSurfaces& own);

} // namespace Media
