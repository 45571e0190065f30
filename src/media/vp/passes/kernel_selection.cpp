/*
 * Turns a request, which is a set of work flags with a source and a target format, into rows of
 * the kernel list. CSelector tests the flags in a fixed order, settles on a group, counts an
 * offset within it and collects the flags that this kernel covers. MediaHw_SelectRenderKernel
 * looks the row up and replaces the flags in the pass by the covered ones. The chain then makes
 * the remaining flags and the output format its next request, until a pass is the last. A group's
 * offsets must match the order of its rows in the list.
 */
#include "media/vp/passes/kernel_selection.h"

#include "media/hw/common/surface_format.h"
#include "media/hw/kernels/layer_preparation.h"

namespace Media {

namespace {

using namespace RenderFlag;
using enum EMediaFormat;

// An offset that no kernel has: it keeps every sum of offsets that it is part of negative.
constexpr int32_t kNoKernel = -1000;

// Chooses a group of kernels, and counts the rows in it up to the kernel.
class CSelector {
public:
    CSelector(const VpKernelList& kernels, const VpPassRequest& request, bool scalesIntoNv12)
        : output(request.target), kernels_(kernels), source_(request.source),
          flags_(request.flags & kAnyWork), scalesIntoNv12_(scalesIntoNv12) {
        // Must come after the members are set, since it reads them and changes output and flags_.
        // A flag that it drops from flags_ stays in the request, so a later pass still gets it.
        Select();
    }

    // Each path through Select ends in a Take, so this becomes a real group. GetFirstRow relies on
    // that, as it indexes an array without a check.
    EKernelGroup group = EKernelGroup::None;
    int32_t offset = 0;
    uint32_t covered = 0;
    EMediaFormat output;
    EPassSize size = EPassSize::Target;
    bool upsamplesChroma = false;

private:
    bool Has(uint32_t anyFlag) const { return flags_ & anyFlag; }

    // The first match wins, so the order of the tests is the order of the passes: a request with
    // kMotionAdaptive and kBilinear deinterlaces first, and the scaling flag remains for the pass
    // behind it.
    void Select() {
        if (Has(kFill))
            return SelectFill();
        if (Has(kFastDeinterlace))
            return SelectFastDeinterlace();
        if (Has(kKernelDenoise))
            return SelectFilter(EKernelGroup::Denoise, kKernelDenoise);
        if (Has(kMotionAdaptive))
            return SelectMotionAdaptive();
        if (Has(kDndiSampler))
            return SelectDndi();
        if (Has(kDetail))
            return SelectFilter(EKernelGroup::Detail, kDetail);
        // With kOneField the request goes on to the bilinear kernel, which takes the field and
        // leaves the scaler to the next pass.
        if (Has(kAdaptiveScaler) && !Has(kOneField))
            return SelectAdaptiveScaler();
        if (HasThreePlanes(output))
            return SelectThreePlanes();
        SelectScaling();
    }

    void SelectScaling() {
        if (Has(kConstriction)) {
            // Blending and colour work are hidden from the selection here. They aren't covered, so
            // they come back in the next pass, which reads the constricted picture.
            flags_ &= kOneField | kStrongReduction | kConstriction;
            output = AnyPackedYuv;
            size = EPassSize::Constriction;
        }
        if (Has(kStrongReduction))
            return SelectStrongReduction();
        if (Has(kAnyPolyphase))
            return SelectPolyphase();
        if (Has(kHighQuality))
            return SelectHighQuality();
        // Only the bilinear kernels can do this work, so they run even where nothing is scaled.
        if (!Has(kBilinear | kConstriction) && Has(kOneField | kAnyBlend | kAnyProcAmp)) {
            // Set in the selector's own copy. Cover then reports kBilinear as done although the
            // request lacks it, and so the pass gets the flag.
            flags_ |= kBilinear;
            if ((IsPackedYuv(source_) || IsRgb32(source_)) && !Has(kOneField))
                covered = kPointSampling;
        }
        if (Has(kBilinear | kBothFields | kConstriction))
            return SelectBilinear();
        SelectConversion();
    }

    // ---- Steps that several groups count alike

    void Take(EKernelGroup which, uint32_t flags, int32_t first = 0) {
        // Covers just those of the flags that are asked for. The offset is overwritten, not added
        // to, so whatever a group adds must follow this call.
        group = which;
        covered |= flags_ & flags;
        offset = first;
    }

    void TakeFilter(EKernelGroup which, uint32_t flags, EMediaFormat newOutput) {
        Take(which, flags);
        output = newOutput;
        size = EPassSize::Source;
    }

    int32_t CountSource() const {
        if (HasTwoPlanes(source_))
            return source_ == NV12 ? 2 : source_ == NV11 ? 3 : source_ == P208 ? 4 : kNoKernel;
        return CountSampledSource();
    }

    // How many sources come before this one. The sampler reads all formats of two planes alike.
    int32_t CountSampledSource() const {
        return IsPackedYuv(source_)      ? 0
               : HasThreePlanes(source_) ? 1
               : HasTwoPlanes(source_)   ? 2
                                         : kNoKernel;
    }

    // Has gives a bool, so the result is 0 or 1 and can be multiplied by a distance between rows.
    int32_t Cover(uint32_t flag) {
        covered |= flags_ & flag;
        return Has(flag);
    }

    int32_t CoverBlend() { return Cover(kPaletteBlend) ? 1 : 2 * Cover(kAyuvBlend); }
    // Gives 0 to 5: the blend counts 0 to 2 and the procamp adds 3. An AYUV blend with procamp is
    // 2 + 3 = 5.
    int32_t CoverOptions() { return CoverBlend() + 3 * Cover(kProcAmp); }

    // The rows to skip for each kind of target.
    int32_t CountTarget(int32_t packed, int32_t rgb32, int32_t rgb16) {
        // A packed target leaves kToRgb uncovered, so a request that has it needs a further pass.
        if (IsPackedYuv(output))
            return packed;
        if (!IsRgb(source_))
            covered |= kToRgb;
        return IsRgb32(output) ? rgb32 : output == R5G6B5 ? rgb16 : kNoKernel;
    }

    void LeaveNv12ToNextPass() {
        // The packed output doesn't match the NV12 target, so CanWrite keeps this pass from being
        // the last, and a conversion follows.
        if (output == NV12)
            output = AnyPackedYuv;
    }

    // ---- The selection within each group

    void SelectFill() {
        Take(EKernelGroup::Fill, kFill, output == NV12 ? 1 : CountTarget(0, 2, 3));
        // Assigned, not added: this drops the kToRgb that CountTarget may have set for an RGB
        // target.
        covered = kFill | kLastPass;
    }

    void SelectFastDeinterlace() {
        TakeFilter(EKernelGroup::FastDeinterlace, kFastDeinterlace, source_);
        offset = HasThreePlanes(source_) ? 0 : source_ == NV12 ? 1 : kNoKernel;
    }

    void SelectFilter(EKernelGroup which, uint32_t flag) {
        TakeFilter(which, flag,
            HasThreePlanes(source_) || source_ == NV12 ? AnyThreePlanes : AnyPackedYuv);
        offset = CountSource();
    }

    void SelectMotionAdaptive() {
        TakeFilter(EKernelGroup::MotionAdaptive, kMotionAdaptive, AnyPackedYuv);
        offset = 6 * CountSource();
        // These kernels keep the source's size. If a scaler is still to come, blend and procamp
        // wait for it; otherwise they are done here, in one of six rows for each source. NV12 with
        // a palette blend is 6 * 2 + 1 = 13.
        if (!Has(kBilinear | kHighQuality | kAnyPolyphase))
            offset += CoverOptions();
    }

    void SelectDndi() {
        const bool deinterlaces = Has(kSamplerDeinterlace);
        TakeFilter(EKernelGroup::DndiSampler, kDndiSampler, deinterlaces ? AnyPackedYuv : source_);
        // Rows 0 and 1 deinterlace only, for packed and planar sources. Rows 2 to 6 denoise, and
        // rows 7 to 11 do both, with one row for each of the five sources. The minimum below
        // leaves kNoKernel negative.
        if (Has(kSamplerDenoise))
            offset = (deinterlaces ? 7 : 2) + CountSource();
        else
            offset = std::min(CountSampledSource(), 1);
    }

    void SelectAdaptiveScaler() {
        if (Has(kEnhancementUnit)) {
            Cover(kAdaptiveScaler);
            return SelectUpsampling(17 + 4 * CountSource());
        }
        Take(EKernelGroup::AdaptiveScaler, kAdaptiveScaler);
        LeaveNv12ToNextPass();
        // A YUV source has 18 rows, three targets with six options each, so five sources fill rows
        // 0 to 89 and RGB32 begins at 90. Its targets are only 3 apart, as the pass chain asks for
        // no procamp with RGB sources.
        offset = IsRgb32(source_) ? 90 + CountTarget(kNoKernel, 0, 3)
                                  : 18 * CountSource() + CountTarget(12, 0, 6);
        offset += CoverOptions();
    }

    // The enhancement unit takes 4:4:4 where it makes RGB.
    void SelectUpsampling(int32_t first) {
        // The group holds conversions in rows 0 to 4, bilinear scaling in rows 5 to 16 and
        // adaptive scaling from 17. In the last two a source has four rows: packed or RGB, without
        // and then with a palette blend. NV12 with a palette, scaled adaptively to RGB, is 17 + 8
        // + 2 + 1 = 28.
        Take(EKernelGroup::Enhancement, kEnhancementUnit, first + 2 * Cover(kPaletteBlend));
        LeaveNv12ToNextPass();
        upsamplesChroma = IsRgb(output);
        offset += upsamplesChroma ? 1 : IsPackedYuv(output) ? 0 : kNoKernel;
    }

    void SelectThreePlanes() {
        Take(EKernelGroup::ThreePlanes, kPaletteBlend | kProcAmp);
        // Compares the whole set of flags, so a request with both options, or with other work
        // left, finds no kernel.
        offset = flags_ == 0 ? 0 : flags_ == kPaletteBlend ? 1 : flags_ == kProcAmp ? 2 : kNoKernel;
    }

    void SelectStrongReduction() {
        Take(EKernelGroup::StrongReduction, kOneField | kStrongReduction | kConstriction);
        if (IsRgb(source_)) {
            offset = IsRgb32(output) ? 3 : 4;
        } else {
            offset = CountSampledSource();
            // These rows have no RGB target for YUV sources, so that conversion remains for the
            // next pass.
            output = AnyPackedYuv;
        }
    }

    void SelectPolyphase() {
        // The enlarging kernels follow the 3 * 18 = 54 others. Both flags together find no kernel.
        // NV12 to RGB32, enlarging with a palette blend, is 54 + 36 + 1 + 6 = 97.
        const int32_t first = !Has(kPolyphaseEnlarging) ? 0 : !Has(kPolyphase) ? 54 : kNoKernel;
        Take(EKernelGroup::Polyphase, kAnyPolyphase | kOneField, first);
        offset += 18 * CountSampledSource() + CoverOptions() + CountTarget(0, 6, 12);
    }

    void SelectHighQuality() {
        Take(EKernelGroup::HighQuality, kHighQuality | kOneField);
        // Both blends share a row here, unlike in CoverOptions, so a source has 2 * 2 * 2 = 8
        // rows.
        offset = (CountSource() <= 2 ? 8 * CountSource() : kNoKernel) + 2 * Cover(kAnyBlend) +
                 4 * Cover(kProcAmp) + CountTarget(0, 1, kNoKernel);
    }

    void SelectBilinear() {
        Cover(kOneField | (Has(kConstriction) ? kConstriction : kBilinear));
        // The picture keeps its size, so that the scaling is left to the later pass.
        if (Has(kAdaptiveScaling))
            size = EPassSize::Source;
        if (Has(kEnhancementUnit) && !Has(kAdaptiveScaler))
            return SelectUpsampling(5 + 4 * CountSampledSource());
        // While the first field is still asked for, this pass does that one; the chain then clears
        // its flag and comes here again for the second.
        if (Has(kBothFields))
            covered |= kBilinear | (Has(kFirstOfFields) ? kFirstOfFields : kSecondOfFields);
        if (IsRgb(source_))
            return Take(EKernelGroup::BilinearRgb, 0, (output == R5G6B5) + 2 * CoverBlend());

        // Each source has six sets of options. The oldest list has no row for NV12 in any.
        const int32_t targets = (kernels_.GetFirstRow(EKernelGroup::BilinearRgb) -
                                    kernels_.GetFirstRow(EKernelGroup::Bilinear)) /
                                18;
        // The number of targets comes from the distance between two groups, so the BilinearRgb
        // rows must directly follow the Bilinear ones. With 54 rows there are 3 targets, and RGB32
        // is row 1; with 72 there are 4, NV12 is row 1 and RGB32 moves to row 2.
        Take(EKernelGroup::Bilinear, 0, 6 * targets * CountSampledSource());
        // Stays at the source's plain packed row. Blend and procamp aren't covered, and so pass to
        // the scaler.
        if (Has(kAdaptiveScaler)) {
            output = AnyPackedYuv;
            return;
        }
        const int32_t options = CoverOptions();
        if (!scalesIntoNv12_ || options || targets < 4)
            LeaveNv12ToNextPass();
        offset +=
            targets * options + (output == NV12 ? 1 : CountTarget(0, targets - 2, targets - 1));
    }

    void SelectConversion() {
        if (Has(kEnhancementUnit)) {
            LeaveNv12ToNextPass();
            const bool canWrite = IsPackedYuv(output) || IsRgb(output);
            return Take(
                EKernelGroup::Enhancement, kEnhancementUnit, canWrite ? CountSource() : kNoKernel);
        }
        // Where each source's rows begin. Packed YUV and NV12 have a fourth row, which writes
        // NV12; the others have three and need a detour through packed YUV. NV12 to RGB32 is 7 + 1
        // = 8.
        constexpr int32_t kYuvRows[] = {0, 4, 7, 11, 14};
        const int32_t first = IsRgb32(source_)     ? 17
                              : source_ == R5G6B5  ? 20
                              : CountSource() >= 0 ? kYuvRows[CountSource()]
                                                   : kNoKernel;
        if (!IsPackedYuv(source_) && source_ != NV12)
            LeaveNv12ToNextPass();
        Take(EKernelGroup::Convert, 0, first + (output == NV12 ? 3 : CountTarget(0, 1, 2)));
    }

    const VpKernelList& kernels_;
    const EMediaFormat source_;
    uint32_t flags_;
    const bool scalesIntoNv12_;
};

// Formats of two planes differ in more than the order of their bytes, so they must be the same.
bool CanWrite(EMediaFormat output, EMediaFormat target) {
    return HasTwoPlanes(output) ? output == target : MediaHw_IsSameFormatGroup(output, target);
}

} // namespace

bool MediaHw_SanitizeRenderFlags(VpPassRequest& request) {
    const EMediaFormat source = request.source;
    const EMediaFormat target = request.target;
    uint32_t& flags = request.flags;
    if (target == Invalid || (source == Invalid && !request.Has(kFill)))
        return false;
    if (request.Has(kFill)) {
        flags &= ~kFill;
        return true;
    }
    // RGB can't become YUV, and a target of three planes takes nothing but its own format.
    if ((IsRgb(source) && !IsRgb(target)) || (HasThreePlanes(target) && target != source))
        return false;

    if (IsRgb(source) || IsYuv(target))
        flags &= ~kAnyToRgb;
    if (request.Has(kNeedsReference))
        flags &= ~kOneField;
    if (request.Has(kHighQuality)) {
        flags &= ~kBilinear;
        // SelectHighQuality has no rows for these sources and this target, so such a request falls
        // back to bilinear.
        if (source != NV11 && source != P208 && target != R5G6B5)
            return true;
        flags = (flags & ~kHighQuality) | kBilinear;
    }
    // A scaler that sharpens also scales, so the bilinear kernel isn't needed.
    if (request.Has(kAnyPolyphase) || (request.Has(kAdaptiveScaler) && !request.Has(kOneField)))
        flags &= ~kBilinear;
    return true;
}

bool MediaHw_SelectRenderKernel(
    const VpKernelList& kernels, VpPassRequest& pass, const SSelectionOptions& options) {
    const CSelector choice(kernels, pass, options.scalesIntoNv12);
    const int32_t row = kernels.GetFirstRow(choice.group) + choice.offset;
    const VpKernelEntry* kernel = kernels.Find(row);
    pass.kernel = 0;
    // The group is compared because an offset may run past the end of its group into the next one.
    // On failure the pass keeps its other fields, with kernel 0.
    if (!kernel || kernel->group != choice.group)
        return false;

    const uint32_t flags = choice.covered | kernel->impliedFlags;
    pass.remainingFlags = pass.flags & ~flags;
    // Even with no flag left, such a pass can't be the last, as its frame doesn't go to the
    // target. The next request then has no flags and becomes a plain conversion.
    const bool isAside = flags & kSamplerDeinterlace &&
                         (options.deinterlacesAside || options.ignoresDeinterlacedFrame);
    const bool isLast =
        pass.remainingFlags == 0 && !isAside && CanWrite(choice.output, pass.target);
    // From here on the flags say what this kernel does, no longer what is wanted.
    pass.flags = flags | (isLast ? kLastPass : 0u);
    pass.target = choice.output;
    pass.kernel = row;
    pass.size = choice.size;
    pass.upsamplesChroma = choice.upsamplesChroma;
    return true;
}

SPassChain MediaHw_SelectRenderKernelChain(
    const VpKernelList& kernels, VpPassRequest request, const SSelectionOptions& options) {
    SPassChain chain;
    for (VpPassRequest& pass : chain.passes) {
        // The target stays the final one in each request. Packed YUV scaled to NV12 takes two
        // passes: a bilinear one that covers kBilinear and writes packed YUV, then row 0 + 3 of
        // Convert with no flags left.
        pass = request;
        if (!MediaHw_SelectRenderKernel(kernels, pass, options))
            break;
        ++chain.count;
        if (pass.Has(kLastPass))
            return chain;
        // The second field needs all the work that the first has got.
        request.flags =
            pass.Has(kFirstOfFields) ? request.flags & ~kFirstOfFields : pass.remainingFlags;
        // Two passes leave the source as it is: the first field, whose sibling reads the same
        // picture, and a deinterlacer that only measures.
        if (!pass.Has(kFirstOfFields) &&
            !(pass.Has(kSamplerDeinterlace) && options.ignoresDeinterlacedFrame))
            request.source = pass.target;
    }
    return {};
}

} // namespace Media
