/*
 * Carries out a blt as a chain of up to four render passes. GetFlags turns the blt and the modes
 * into work flags, the kernel selection splits these into passes, and VpRenderBlt renders them in
 * order. A pass that doesn't write the target goes through LeadIntoNextPass, which gives it a
 * surface from TakeOutput and makes the result, or what stands in for it, the source of the next.
 * Choices that differ from the wish of the client are written back to context_.modes.used. Fills
 * and copies skip the chain and must succeed with one kernel.
 */
#include "media/vp/passes/pass_chain.h"

#include <algorithm>

#include "media/hw/kernels/layer_preparation.h"
#include "media/vp/passes/kernel_selection.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using namespace RenderFlag;
using enum EMediaFormat;

// Kernels with one of these flags take the whole frame, whatever part of it is shown.
constexpr uint32_t kWholeFrameWork = kSamplerDenoise | kNeedsReference;
// The only work that is done for a constricted blt.
constexpr uint32_t kConstrictedWork = kOneField | kAnyBilinear | kBothFields | kAnyBlend | kToRgb;

// The smallest factor by which each scaler can multiply a size.
constexpr float kLeastBilinear = 0.34f;
constexpr float kLeastHighQuality = 0.62f;
constexpr float kLeastPolyphase = 0.85f;
// No lower limit of the scaler's ability, but the point from which it is preferred to kPolyphase.
constexpr float kLeastPolyphaseEnlarging = 1.5f;
// Compared with the vertical factor alone.
constexpr float kLeastAdaptive = 0.0625f;

struct SScale {
    // A single field has half the rows of a surface that holds both, so its vertical factor
    // doubles: 480 rows shown on 480 give 2, not 1.
    SScale(const VpProcessBlt& blt, uint32_t flags)
        : x(float(GetWidth(blt.target.rect)) / GetWidth(blt.source.rect)),
          y(float(GetHeight(blt.target.rect)) / GetHeight(blt.source.rect) *
              (flags & kOneField && blt.field.hasBothFields ? 2 : 1)) {}

    float GetLeast() const { return std::min(x, y); }

    float x;
    float y;
};

// A reduction from 1920 to 640 is 0.333, just below the limit, and takes the strong kernel on the
// hardware tested here.
uint32_t GetBilinearFlag(const VpPassContext& context, const SScale& scale) {
    return context.engine.GetCaps().IsVorn5() && scale.GetLeast() < kLeastBilinear
               ? kStrongReduction
               : kBilinear;
}

// The flag of the best scaler for this blt; 0 when only the bilinear one can do it.
uint32_t GetAdvancedFlag(
    const VpPassContext& context, EMediaFormat source, const SScale& scale, uint32_t flags) {
    // The order is one of preference: high quality, then polyphase, then adaptive. A reduction to
    // 0.7 takes the high quality scaler where there is one; without it, 0.7 is too small for
    // polyphase and the adaptive scaler is left.
    const bool hasHighQuality = context.HasHighQuality();
    const bool isAdaptive = context.IsSet(EAdapterFlag::AdaptiveScaler) && scale.y > kLeastAdaptive;
    if (!IsYuv(source))
        return isAdaptive && IsRgb32(source) && !(flags & kOneField) ? kAdaptiveScaling : 0u;
    const bool onlyDoublesField = flags & kOneField && scale.x == 1 && scale.y == 2;
    // Bilinear is enough to fill in the missing rows. NV11 and P208 have no high quality kernel,
    // and don't try the other scalers on such hardware either.
    if (onlyDoublesField || (hasHighQuality && (source == NV11 || source == P208)))
        return 0;
    if (hasHighQuality && scale.GetLeast() > kLeastHighQuality)
        return kHighQuality;
    if (context.HasPolyphase() && scale.GetLeast() >= kLeastPolyphase) {
        // Behind the fast deinterlacer the polyphase scaler isn't used, nor is the adaptive one
        // tried.
        if (flags & kFastDeinterlace)
            return 0;
        return scale.GetLeast() < kLeastPolyphaseEnlarging ? kPolyphase : kPolyphaseEnlarging;
    }
    return isAdaptive ? kAdaptiveScaling : 0u;
}

// Invalid makes MediaHw_SanitizeRenderFlags refuse the request, so the blt ends with E_FAIL before
// anything is rendered.
EMediaFormat GetPassFormat(EMediaFormat format) {
    return VpGetPlaneSurfaceFormats(format) && format != YVU9 ? format : Invalid;
}

SIZE GetSize(const RECT& rect) {
    return {LONG(GetWidth(rect)), LONG(GetHeight(rect))};
}

// The last rows of a decoder's surface for 1080 lines are no picture.
SIZE GetFrameSize(const VpPassSurface& source) {
    const bool isPadded = source.height == 1088 && source.rect.bottom == 1080;
    return {LONG(source.width), isPadded ? source.rect.bottom : LONG(source.height)};
}

void Move(RECT& rect, int32_t x, int32_t y) {
    rect = {rect.left + x, rect.top + y, rect.right + x, rect.bottom + y};
}

const VpPassSurface& GetReference(const VpProcessBlt& blt, const VpPassRequest& request) {
    // The later field lies between this frame and the next, so the next one is the neighbour to
    // compare with.
    if (request.Has(kMotionAdaptive) && blt.field.ShowsLaterField())
        return blt.next;
    // The source stands in for a previous frame that isn't live, but not where the kernel needs a
    // reference.
    return blt.previous.IsLive() || request.Has(kNeedsReference) ? blt.previous : blt.source;
}

} // namespace

// ---- What the kernels must do

uint32_t CPassChain::GetDenoiseFlag() const {
    // The kernel goes first where both could denoise.
    return context_.DenoisesByKernel()                    ? kKernelDenoise
           : context_.IsSet(EAdapterFlag::SamplerDenoise) ? kSamplerDenoise
                                                          : 0u;
}

uint32_t CPassChain::GetDeinterlaceFlags(const VpProcessBlt& blt) const {
    const EDeinterlacer deinterlacer = context_.GetDeinterlacer(blt);
    uint32_t flags = deinterlacer == EDeinterlacer::Sampler ? kSamplerDeinterlace : 0u;
    // Where a client wants statistics, the sampler measures progressive frames, too.
    if (!blt.field.isInterlaced)
        return flags;
    if (deinterlacer == EDeinterlacer::MotionAdaptive)
        flags = kMotionAdaptive;
    else if (deinterlacer == EDeinterlacer::Fast)
        flags = kFastDeinterlace;
    if (context_.modes.scalesByFields)
        flags |= kBothFields;
    // With no deinterlacer and no scaling by fields, an interlaced frame is shown from one field.
    // GetScalingFlags then has to fill in its missing rows.
    return flags ? flags : kOneField;
}

uint32_t CPassChain::GetScalingFlags(const VpProcessBlt& blt, uint32_t flags) {
    // A reference that works both ways: it comes in as the wish for advanced scaling and goes out
    // as whether it is really used.
    bool& isAdvanced = context_.modes.used.usesAdvancedScaling;
    const SIZE source = GetSize(blt.source.rect);
    const SIZE target = GetSize(blt.target.rect);
    // Equal sizes need no scaler, except where a single field or the fast deinterlacer's output is
    // to be brought to full height.
    if (source.cx == target.cx && source.cy == target.cy &&
        !(flags & (kFastDeinterlace | kOneField))) {
        isAdvanced = false;
        return 0;
    }
    const SScale scale(blt, flags);
    const uint32_t advanced =
        isAdvanced ? GetAdvancedFlag(context_, blt.source.format, scale, flags) : 0;
    isAdvanced = advanced;
    return advanced ? advanced : GetBilinearFlag(context_, scale);
}

uint32_t CPassChain::GetColourFlags(const VpProcessBlt& blt) const {
    if (!IsYuv(blt.source.format))
        return 0;
    // The conversion is asked for whatever the target is. MediaHw_SanitizeRenderFlags removes it
    // again for YUV targets.
    if (!blt.enhances)
        return kToRgb | (blt.procAmp ? kProcAmp : 0u);
    const MediaSettings& settings = context_.GetSettings();
    // Three features rely on the detection of skin, so each of them brings kDetectSkin along.
    return kUnitToRgb | (blt.procAmp ? kUnitProcAmp : 0u) |
           (settings.EnableSTE ? kDetectSkin | kEnhanceSkin : 0u) |
           (blt.adaptsContrast ? kDetectSkin | kAdaptiveContrast : 0u) |
           (settings.EnableTCC ? kDetectSkin | kColourControl : 0u);
}

uint32_t CPassChain::GetFlags(const VpProcessBlt& blt) {
    // Comes first because the scaling depends on it: kOneField doubles the vertical factor, and
    // kFastDeinterlace rules some scalers out.
    uint32_t flags = GetDeinterlaceFlags(blt);
    if (blt.denoises)
        flags |= GetDenoiseFlag();
    if (blt.detailStrength && context_.SharpensByKernel())
        flags |= kDetail;
    else if (blt.detailStrength && context_.IsSet(EAdapterFlag::ScalerSharpness))
        flags |= kSharpness;
    flags |= GetScalingFlags(blt, flags) | GetColourFlags(blt);
    if (blt.subpicture)
        flags |= blt.subpicture->format == AYUV ? kAyuvBlend : kPaletteBlend;
    if (!blt.constriction)
        return flags;

    flags |= kConstriction | kBilinear | GetBilinearFlag(context_, SScale(blt, flags));
    // A constricted blt can't use a reference, so its deinterlacer gives way to a single field,
    // and the mode in use is reported as Bob.
    if (flags & kNeedsReference && blt.field.isInterlaced) {
        context_.modes.used.deinterlaceMode = EDeinterlaceMode::Bob;
        flags |= kOneField;
    }
    // The mask drops denoising, sharpening and procamp, which GetFlags may have added above.
    return flags & kConstrictedWork;
}

// ---- From one pass to the next

// Where a pass that is not the last one writes. The surface is dead when memory ran out.
MediaOsSurface CPassChain::TakeOutput(
    const VpPassParams& pass, const VpProcessBlt& blt, const SIZE& size) {
    CIntermediateSurfaces& own = context_.surfaces;
    // The outputs are used in turn. A frame made ahead goes one place further, so that it doesn't
    // overwrite the current one; the remainder wraps the index around.
    if (pass.Has(kFastDeinterlace))
        return own.fastOutputs[(own.firstFastOutput + context_.modes.isMadeAhead) %
                               own.fastOutputs.size()];
    if (pass.Has(kAnyDenoise) && !pass.Has(kSamplerDeinterlace))
        return pass.denoised;
    if (pass.Has(kDetail) && context_.GetDeinterlacer(blt) != EDeinterlacer::MotionAdaptive &&
        MediaHw_IsSameFormatGroup(own.detailOutput.format, pass.request.target))
        return own.detailOutput;

    // No pass may write the surface that it reads.
    const MediaOsResource& source = pass.source;
    // A pass that keeps the source's size prefers the second surface, and one that scales to the
    // target prefers the first. Deinterlacing into the second and scaling from there into the
    // first thus reads and writes different surfaces.
    const bool takesFirst =
        source == own.second || (pass.request.size == EPassSize::Target && source != own.first);
    COwnedSurface& output = takesFirst ? own.first : own.second;
    own.Reserve(output, size.cx, size.cy);
    return output;
}

bool CPassChain::LeadIntoNextPass(
    VpPassParams& pass, const VpProcessBlt& blt, VpPassSurface& next) {
    const bool isWholeFrame = pass.Has(kWholeFrameWork);
    // Whole-frame work comes first, as its kernel ignores the rectangle; the other sizes follow
    // what the selection chose.
    const SIZE size = isWholeFrame                             ? GetFrameSize(pass.source)
                      : pass.request.size == EPassSize::Source ? GetSize(pass.source.rect)
                      : pass.request.size == EPassSize::Target ? GetSize(blt.target.rect)
                                                               : *blt.constriction;
    pass.target = {TakeOutput(pass, blt, size), {0, 0, size.cx, size.cy}};
    next = pass.target;
    if (isWholeFrame) {
        // The next pass still shows only the original part of the frame, so its rectangle must be
        // saved before the source's is widened to the whole frame.
        next.rect = pass.source.rect;
        pass.source.rect = pass.reference.rect = pass.target.rect;
    }
    // The sampler makes two frames, and the later field is in the second. Without advanced
    // processing its frame isn't used at all, so the next pass reads the denoised surface or the
    // source itself.
    if (pass.Has(kSamplerDeinterlace) && context_.IsAdvanced() && blt.field.ShowsLaterField())
        next = {context_.surfaces.secondField, next.rect};
    else if (pass.Has(kSamplerDeinterlace) && !context_.IsAdvanced())
        next = {pass.Has(kSamplerDenoise) ? pass.denoised : pass.source, next.rect};
    if (pass.subpicture) {
        // The subpicture is placed relative to the target, but this pass draws elsewhere. With the
        // target at 100 and the new rectangle at 0, a left edge of 150 becomes 50.
        Move(pass.subpicture->destination, next.rect.left - blt.target.rect.left,
            next.rect.top - blt.target.rect.top);
    }
    return pass.target.IsLive();
}

HRESULT CPassChain::VpRenderBlt(const VpProcessBlt& blt, const MediaOsSurface& denoised) {
    const VpBltModes& modes = context_.modes;
    VpPassRequest request = {
        GetPassFormat(blt.source.format), GetPassFormat(blt.target.format), GetFlags(blt)};
    if (!MediaHw_SanitizeRenderFlags(request))
        return E_FAIL;
    // The frame is deinterlaced aside when the picture moves or changes its size, or when the
    // later field is shown, since the target can then not take the first frame directly.
    const SPassChain chain = MediaHw_SelectRenderKernelChain(context_.engine.GetKernels(), request,
        {.scalesIntoNv12 = modes.scalesByFields || modes.isFast,
            .deinterlacesAside = blt.source.rect != blt.target.rect || blt.field.ShowsLaterField(),
            .ignoresDeinterlacedFrame = modes.needsStatistics && !context_.IsAdvanced()});
    if (chain.count == 0)
        return E_FAIL;
    // Set before the passes are rendered, and not for AYUV, whose blend uses another flag.
    if (blt.subpicture && blt.subpicture->format != AYUV)
        context_.engine.palette = blt.subpicture->palette;

    const MediaSettings& settings = context_.GetSettings();
    // LeadIntoNextPass replaces this after each pass that isn't the last, so it names what the
    // next pass reads.
    VpPassSurface source = blt.source;
    for (uint32_t index = 0; index < chain.count; ++index) {
        const VpPassRequest& step = chain.passes[index];
        // A first pass with a reference has a slot of its own; the others get one for their place
        // in the chain.
        VpPassParams pass = {.request = step,
            .slot = index == 0 && step.Has(kNeedsReference) ? uint32_t{kDeinterlaceSlot}
                                                            : kChainSlot + index,
            .target = blt.target,
            .source = source,
            .field = blt.field,
            .reference = GetReference(blt, step),
            .denoised = denoised,
            .subpicture = blt.subpicture,
            .procAmp = blt.procAmp.value_or(MediaProcAmpParams()),
            .detailStrength = blt.detailStrength,
            .isBt709 = blt.isBt709};
        // Behind the fast deinterlacer the chroma comes from a neighbouring frame and the opposite
        // field: from the next frame if this one is made ahead, else from the previous one.
        if (index > 0 && chain.passes[index - 1].Has(kFastDeinterlace)) {
            pass.chromaSource = modes.isMadeAhead ? blt.next : blt.previous;
            pass.isChromaInBottomField = !blt.field.isBottomField;
        }
        // The first of two fields goes straight to the target, too, and leaves the source
        // unchanged for the second.
        if (step.Has(kLastPass | kFirstOfFields))
            AlignToChroma(pass.source.rect, blt.source.format);
        else if (!LeadIntoNextPass(pass, blt, source))
            return E_OUTOFMEMORY;
        // The uneven stretch is for YUV only, and for the pass that brings the picture to the
        // target's size. An earlier one must not bend it as well.
        if (modes.stretches && step.Has(kSampledScaling) && step.size == EPassSize::Target &&
            IsYuv(blt.source.format) && IsWorthStretching(pass.source.rect, pass.target.rect))
            pass.stretch = {
                settings.NLASVerticalCrop, settings.NLASHLinearRegion, settings.NLASNonLinearCrop};
        if (const HRESULT result = pass_.VpRenderPass(pass); result < 0)
            return result;
    }
    return S_OK;
}

HRESULT CPassChain::VpRenderColorFill(
    const VpPassSurface& target, uint32_t colour, uint32_t border) {
    // A fill reads nothing, so it has no source format. Each border has its own slot.
    VpPassParams pass = {.request = {None, GetPassFormat(target.format), kFill},
        .slot = kBorderSlot + border,
        .target = target,
        .fillColour = colour};
    return MediaHw_SelectRenderKernel(context_.engine.GetKernels(), pass.request)
               ? pass_.VpRenderPass(pass)
               : E_FAIL;
}

HRESULT CPassChain::VpRenderCopy(
    const MediaOsSurface& source, const MediaOsSurface& reference, const MediaOsSurface& target) {
    VpPassParams pass = {
        .request = {GetPassFormat(source.format), GetPassFormat(target.format), GetDenoiseFlag()},
        .slot = kCopySlot,
        .target = target,
        .source = source,
        .reference = reference};
    // The order matters: the selection sets kLastPass, which is tested after it. A copy that would
    // need a second pass fails, because no chain follows here.
    return MediaHw_SelectRenderKernel(context_.engine.GetKernels(), pass.request) &&
                   pass.Has(kLastPass)
               ? pass_.VpRenderPass(pass)
               : E_FAIL;
}

} // namespace Media
