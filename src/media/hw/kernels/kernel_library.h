// The kernel file of a generation, and the compositing kernels that are linked from it.
//
// Each renderer has its own. A state heap keeps pointers to the kernels that it has loaded: reset
// its kernels if it is used after the library has gone.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "media/hw/kernels/component_table.h"
#include "media/hw/kernels/kernel_cache.h"
#include "media/hw/kernels/layer_preparation.h"
#include "media/hw/kernels/rules.h"

namespace Media {

// The name of a hardware context's kernel file in the system directory. Empty for a generation that
// has none.
std::string_view GetKernelFileName(uint32_t generation);

class MediaKernelLibrary : public CMediaObject {
public:
    // Makes the library of a file that LoadKernelFile has unwrapped. From generation 6 on there is
    // only one mode. Null for a broken file, one whose kernels have other numbers, a generation
    // outside 5 to 7.5, and when memory ran out.
    static std::unique_ptr<MediaKernelLibrary> Load(CHeapBlock file, uint32_t generation,
        EKernelLibraryMode mode = EKernelLibraryMode::OneProcAmp);

    // Replaces the built-in rules; to be called before the first kernel is linked. The two tables
    // and the components stay the caller's. After a failure no search succeeds.
    bool SetRules(std::span<const MediaKernelRule> primary,
        std::span<const MediaKernelRule> secondary = {},
        const CComponentTable* secondaryComponents = nullptr);
    // The table stays the caller's, too.
    void SetProcAmpTable(std::span<const MediaProcAmpParams> table) { procAmps_ = table; }

    CComponentTable& GetComponents() { return components_; }

    // The kernel for these layers, from the cache, or searched for and linked; null when that
    // fails. Its coefficients are those of the ProcAmp table as it stands.
    MediaKernelEntry* GetKernel(std::span<const MediaKernelLayer> layers);

private:
    MediaKernelLibrary(uint32_t generation, EKernelLibraryMode mode)
        : generation_(generation), mode_(mode) {}

    MediaKernelEntry* Link(std::span<const MediaKernelLayer> layers);
    bool RefreshProcAmps(MediaKernelEntry& kernel) const;
    const MediaProcAmpParams* FindProcAmp(const MediaCscEntry& conversion) const;
    void BuildCoefficients(MediaCscEntry& conversion) const;

    const uint32_t generation_;
    const EKernelLibraryMode mode_;
    CComponentTable components_;
    const CComponentTable* secondaryComponents_ = nullptr;
    CRuleIndex rules_;
    std::span<const MediaProcAmpParams> procAmps_;
    CKernelCache cache_;
    std::array<uint8_t, CKernelCache::kBlockBytes> buildBuffer_;
};

} // namespace Media
