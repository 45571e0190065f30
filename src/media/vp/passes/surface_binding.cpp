#include "media/vp/passes/surface_binding.h"

#include "commands/hardware_formats.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using namespace RenderFlag;
using enum EMediaFormat;

constexpr SPlaneView kBytes = {V6HDL::HardwareFormat::kL8Unorm, 4};
constexpr SPlaneView kHistoryInMediaForm = {7};

struct SViews {
    SPlaneView luma;
    SPlaneView chroma;

    void SelectField(bool isField, bool isBottomField) {
        luma.isField = chroma.isField = isField;
        luma.isBottomField = chroma.isBottomField = isBottomField;
    }
};

SViews GetViews(const SPlaneValues& formats, const SPlaneValues& elements) {
    return {{formats.luma, elements.luma}, {formats.chroma, elements.chroma}};
}

class CBinder {
public:
    CBinder(VpBindingBlock& block, const VpPassParams& pass, const VpKernelEntry& kernel,
        const CIntermediateSurfaces& own)
        : block_(block), pass_(pass), kernel_(kernel), own_(own) {}

    bool Bind() {
        if (pass_.Has(kAnyPolyphase))
            block_.BindSource(kTableEntry, own_.polyphaseTable, kBytes);
        if (pass_.Has(kAnyBlend) && !BindSubpicture())
            return false;
        if (!pass_.Has(kFill)) {
            if (!VpGetPlaneSurfaceFormats(pass_.source.format))
                return false;
            if (!(pass_.Has(kDndiSampler) ? BindDndiSources() : BindSource()))
                return false;
            BindReference();
        }
        return BindTargets();
    }

private:
    bool IsBottomField() const { return pass_.field.isBottomField != pass_.Has(kSecondOfFields); }

    SViews GetSourceViews(const SPlaneValues& formats) const {
        SPlaneValues elements =
            kernel_.readsBlocks ? VpGetPixelsPerElement(pass_.source.format) : SPlaneValues{1, 1};
        if (pass_.Has(kAnyPolyphase))
            elements.chroma = 1;
        if (pass_.Has(kDndiSampler))
            elements.luma = 1;
        SViews views = GetViews(formats, elements);
        views.SelectField(pass_.Has(kOneField) ? pass_.field.hasBothFields : pass_.Has(kBothFields),
            IsBottomField());
        return views;
    }

    SViews GetPlainViews() const {
        return GetSourceViews(*VpGetPlaneSurfaceFormats(pass_.source.format));
    }

    bool BindSubpicture() {
        const EMediaFormat format = pass_.subpicture->format;
        if (format != AI44 && format != IA44 && format != AYUV)
            return false;
        block_.BindBuffer(kSubpictureEntry, *pass_.subpicture,
            {GetPlainPlanes(format, Dovr3D::kGeneration6)[0].hardwareFormat});
        return true;
    }

    bool BindSource() {
        const VpPassSurface& source = pass_.source;
        if (pass_.Has(kAdaptiveScaler))
            return BindForScaler();
        SViews views = GetPlainViews();
        block_.BindSource(kSourceEntry, source, views.luma);
        if (IsPackedYuv(source.format) && pass_.Has(kAnyPolyphase)) {
            // The kernel reads luma in blocks, and samples the chroma.
            views.chroma.hardwareFormat = views.luma.hardwareFormat;
            block_.BindSource(kSourceEntry + 1, source, views.chroma);
        } else if (pass_.chromaSource.IsLive()) {
            views.SelectField(true, pass_.isChromaInBottomField);
            block_.BindSourceChroma(kSourceEntry + 1, pass_.chromaSource, views.chroma);
        } else {
            block_.BindSourceChroma(kSourceEntry + 1, source, views.chroma);
        }
        return true;
    }

    bool BindForScaler() {
        const VpPassSurface& source = pass_.source;
        const std::optional formats = VpGetMediaPlaneFormats(source.format);
        if (!formats)
            return false;
        const SViews views = GetSourceViews(*formats);
        if (source.format == NV12) {
            block_.BindAvsPlanar(kSourceEntry, source, views.luma);
        } else {
            block_.BindAvsSource(kSourceEntry, source, views.luma);
            block_.BindAvsChroma(kSourceEntry + 1, source, views.chroma);
        }
        return true;
    }

    bool BindDndiSources() {
        const std::optional format = VpGetMediaSurfaceFormat(pass_.source.format);
        if (!format)
            return false;
        const auto bind = IsPlanar(pass_.source.format) ? &VpBindingBlock::BindAvsPlanar
                                                        : &VpBindingBlock::BindAvsSource;
        (block_.*bind)(kDndiSourceEntry, pass_.source, {*format});
        (block_.*bind)(kDndiReferenceEntry, pass_.reference, {*format});
        // The sampler's denoiser leaves chroma to the kernel.
        if (pass_.Has(kSamplerDenoise))
            block_.BindSourceChroma(kSourceEntry + 1, pass_.source, GetPlainViews().chroma);
        block_.BindAvsSource(
            kDndiHistoryEntry, own_.motionHistory[own_.currentHistory], kHistoryInMediaForm);
        block_.BindTarget(kNewHistoryEntry, own_.motionHistory[1 - own_.currentHistory], kBytes);
        return true;
    }

    void BindReference() {
        if (!pass_.Has(kKernelDenoise | kMotionAdaptive | kFastDeinterlace))
            return;
        const SViews views = GetPlainViews();
        block_.BindSource(kReferenceEntry, pass_.reference, views.luma);
        if (pass_.Has(kKernelDenoise)) {
            BindUpdated(kBlockNoiseEntry, own_.blockNoise, kBytes);
            BindUpdated(kNoiseHistoryEntry, own_.noiseHistory, kBytes);
            return;
        }
        block_.BindSourceChroma(kReferenceEntry + 1, pass_.reference, views.chroma);
        if (pass_.Has(kMotionAdaptive))
            BindUpdated(kTableEntry, own_.motionHistory[0], kBytes);
        else
            BindUpdated(kFastMotionEntry, own_.fastMotion, {V6HDL::HardwareFormat::kI8Unorm, 4});
    }

    // For a surface that the kernel reads and also writes: whoever reads it next must wait for
    // that.
    void BindUpdated(uint32_t entry, const MediaOsSurface& surface, const SPlaneView& view) {
        block_.BindTarget(entry, surface, view);
    }

    bool BindTargets() {
        if (pass_.Has(kFastDeinterlace)) {
            const auto& ring = own_.fastOutputs;
            return BindTarget(kFirstFrameEntry, pass_.target) &&
                   BindTarget(kSecondFrameEntry,
                       {ring[(own_.firstFastOutput + 1) % ring.size()], pass_.target.rect});
        }
        if (!pass_.Has(kSamplerDeinterlace))
            return BindTarget(kTargetEntry, pass_.target);
        return BindTarget(kFirstFrameEntry, pass_.target) &&
               BindTarget(kSecondFrameEntry, own_.secondField) &&
               (!pass_.Has(kSamplerDenoise) || BindTarget(kTargetEntry, pass_.denoised));
    }

    bool BindTarget(uint32_t entry, const VpPassSurface& target) {
        const std::optional formats = VpGetPlaneSurfaceFormats(target.format);
        if (!formats)
            return false;
        SViews views = GetViews(*formats, VpGetPixelsPerElement(target.format));
        if (pass_.Has(kBothFields) && !pass_.Has(kOneField))
            views.SelectField(true, IsBottomField());
        block_.BindTarget(entry, target, views.luma);
        block_.BindTargetChroma(entry + 1, target, views.chroma);
        return true;
    }

    VpBindingBlock& block_;
    const VpPassParams& pass_;
    const VpKernelEntry& kernel_;
    const CIntermediateSurfaces& own_;
};

} // namespace

bool VpBindPassSurfaces(VpBindingBlock& block, const VpPassParams& pass,
    const VpKernelEntry& kernel, const CIntermediateSurfaces& own) {
    return CBinder(block, pass, kernel, own).Bind();
}

} // namespace Media
