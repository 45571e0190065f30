/*
 * Turns requests for a pass into chains of kernels and compares the kernels' names with what was
 * asked for. `Select` takes the kernel table of a generation, has the request sanitised unless it
 * is a fill, selects a chain and looks up the name of each pass. The first test holds a table of
 * requests with the chains they should give, including those that give none. The second builds
 * requests from combinations of flags and checks the formats between the passes and at the end of
 * the chain.
 */
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "media/vp/passes/kernel_selection.h"

namespace Media {
namespace {

using namespace RenderFlag;
using enum EMediaFormat;
using enum EKernelTableIndex;
using Names = std::vector<std::string>;

// The request is taken by value because sanitising rewrites its flags. An empty result stands both
// for a request that was refused there and for one without a chain, so a test can't tell the two
// apart.
Names Select(
    EKernelTableIndex index, VpPassRequest request, const SSelectionOptions& options = {}) {
    const VpKernelList kernels = MediaOs_GetKernelList(index);
    Names names;
    if (!request.Has(kFill) && !MediaHw_SanitizeRenderFlags(request))
        return names;
    const SPassChain chain = MediaHw_SelectRenderKernelChain(kernels, request, options);
    for (uint32_t pass = 0; pass < chain.count; ++pass)
        names.push_back(kernels.rows[chain.passes[pass].kernel].name);
    return names;
}

TEST(KernelSelection, FindsTheKernelsWhoseNamesSayWhatWasAsked) {
    // The names stand in the order in which the passes run, and an empty list expects no chain.
    // The last case is one pass too long: fast deinterlacing with strong reduction already takes
    // three, as a case above shows, and denoising and detail add one each, which makes five.
    const struct {
        EKernelTableIndex list;
        VpPassRequest request;
        Names kernels;
    } kCases[] = {
        {Vorn6, {None, NV12, kFill}, {"Colorfill_NV12"}},
        {Vorn6, {None, X8R8G8B8, kFill}, {"Colorfill_RGB"}},
        {Vorn6, {NV12, A8R8G8B8, 0}, {"NV12_RGB"}},
        {Vorn6, {YV12, NV12, kToRgb}, {"PL3_PA", "PA_NV12"}},
        {Vorn6, {P208, R5G6B5, kToRgb}, {"P208_RGB16"}},
        {Vorn6, {R5G6B5, X8R8G8B8, 0}, {"RGB_Scaling_RGB"}},
        {Vorn6, {X8R8G8B8, R5G6B5, kBilinear | kPaletteBlend}, {"RGB_Scaling_Blending_RGB16"}},
        {Vorn6, {UYVY, YUY2, kProcAmp}, {"PA_Scaling_Procamp_PA"}},
        {Vorn6, {NV11, X8R8G8B8, kBilinear | kPaletteBlend | kProcAmp | kToRgb},
            {"PL2_Scaling_Blending_Procamp_RGB"}},
        {Vorn6, {NV12, NV12, kBilinear}, {"PL2_Scaling_PA", "PA_NV12"}},
        {Vorn6, {I420, I420, kProcAmp}, {"PL3_Procamp_PL3"}},
        {Vorn6, {NV12, X8R8G8B8, kAdaptiveScaling | kOneField | kToRgb},
            {"PL2_Scaling_PA", "PA_AVS_IEF_RGB"}},
        {Vorn6, {NV12, R5G6B5, kSharpness | kBilinear | kProcAmp | kToRgb},
            {"NV12_AVS_IEF_Procamp_RGB16"}},
        {Vorn6, {A8R8G8B8, R5G6B5, kAdaptiveScaling}, {"RGB_AVS_IEF_RGB16"}},
        {Vorn6, {YV12, YUY2, kSamplerDenoise | kSamplerDeinterlace | kOneField}, {"PL3_DNDI_PA"}},
        {Vorn6, {NV12, X8R8G8B8, kSamplerDeinterlace | kBilinear | kUnitToRgb},
            {"PL_DI_PA", "PA_Scaling_444CP"}},
        {Vorn6, {P208, YUY2, kAdaptiveScaling | kPaletteBlend | kColourControl},
            {"P208_AVS_IEF_Blending_422CP"}},
        {Vorn6, {NV12, NV12, kAdaptiveContrast}, {"NV12_422CP", "PA_NV12"}},
        {Vorn6, {NV12, X8R8G8B8, kConstriction | kBilinear | kToRgb},
            {"PL2_Scaling_PA", "PA_Scaling_RGB"}},
        {Vorn6, {YUY2, YUY2, kBothFields | kBilinear | kProcAmp},
            {"PA_Scaling_Procamp_PA", "PA_Scaling_Procamp_PA"}},
        {Vorn5_75, {YUY2, X8R8G8B8, kAyuvBlend | kToRgb}, {"PA_Scaling_AYUVBlending_RGB"}},
        {Vorn5, {NV12, YUY2, kMotionAdaptive | kPaletteBlend | kProcAmp},
            {"NV12_MODEAST_Blending_Procamp_PA"}},
        {Vorn5, {NV12, X8R8G8B8, kKernelDenoise | kDetail | kPolyphaseEnlarging | kToRgb},
            {"NV12_Denoise_PL3", "PL3_Detail_PL3", "PL3_PolyScaling_1_5X_Up_RGB"}},
        {Vorn5, {YV12, X8R8G8B8, kFastDeinterlace | kStrongReduction | kToRgb},
            {"PL3_FastDI_PL3", "PL3_Scaling_0X_0_34X_PA", "PA_RGB"}},
        {Vorn4, {NV12, X8R8G8B8, kHighQuality | kProcAmp | kToRgb}, {"NV12_HQScaling_Procamp_RGB"}},
        {Vorn4, {NV12, R5G6B5, kHighQuality | kPaletteBlend | kToRgb},
            {"PL2_Scaling_Blending_RGB16"}},

        // No such row, no such group, no such conversion, and more than four passes.
        {Vorn6, {YUY2, X8R8G8B8, kAyuvBlend}, {}},
        {Vorn4, {X8R8G8B8, X8R8G8B8, kAyuvBlend}, {}},
        {Vorn6, {YUY2, YUY2, kMotionAdaptive}, {}},
        {Vorn6, {X8R8G8B8, YUY2, 0}, {}},
        {Vorn6, {NV12, YV12, 0}, {}},
        {Vorn6, {Invalid, YUY2, 0}, {}},
        {Vorn5,
            {YV12, X8R8G8B8,
                kFastDeinterlace | kKernelDenoise | kDetail | kStrongReduction | kToRgb},
            {}},
    };
    // The distance from the start of the array gives the index of the failing case.
    for (const auto& test : kCases)
        EXPECT_EQ(Select(test.list, test.request), test.kernels) << "case " << &test - kCases;
    // The same request takes two passes in the table above, through "PL2_Scaling_PA". The option
    // allows the kernel that writes NV12 directly.
    EXPECT_EQ(Select(Vorn6, {NV12, NV12, kBilinear}, {.scalesIntoNv12 = true}),
        Names{"PL2_Scaling_NV12"});
}

// Whatever is selected, the next pass can read what this one writes.
TEST(KernelSelection, NeverLeavesRgbOrAnotherFormatThanItsNameSays) {
    // Nine flags make 512 combinations, and with four sources and three targets 6144 requests.
    constexpr uint32_t kFlags[] = {kSamplerDenoise, kOneField, kSamplerDeinterlace, kBilinear,
        kAdaptiveScaling, kSharpness, kPaletteBlend, kProcAmp, kColourControl};
    const VpKernelList kernels = MediaOs_GetKernelList(Vorn6);
    for (const EMediaFormat source : {YUY2, NV12, YV12, NV11}) {
        // The text beside the target holds the accepted endings. The last two letters of the final
        // kernel's name must occur in it: "PA_Scaling_422CP" ends in "CP" and suits YUY2, whereas
        // a name that ends in "RGB16" gives "16" and is wrong for X8R8G8B8.
        for (const auto& [target, ending] :
            {std::pair(YUY2, "PA|422CP"), {NV12, "NV12"}, {X8R8G8B8, "RGB|CP"}}) {
            for (uint32_t choice = 0; choice < 1u << std::size(kFlags); ++choice) {
                VpPassRequest request = {source, target, 0};
                // Bit n of `choice` switches on flag n: 5 asks for `kSamplerDenoise` and
                // `kSamplerDeinterlace`.
                for (uint32_t bit = 0; bit < std::size(kFlags); ++bit)
                    request.flags |= choice >> bit & 1 ? kFlags[bit] : 0;
                // Colour control is tried without `kProcAmp` and with its own conversion flag. One
                // of the two conversions is requested for YUV targets as well, where the chain
                // must not end in RGB because of it.
                if (request.Has(kColourControl))
                    request.flags = (request.flags & ~kProcAmp) | kUnitToRgb;
                else
                    request.flags |= kToRgb;
                // This may change the flags, so the messages below show them as the selection saw
                // them.
                ASSERT_TRUE(MediaHw_SanitizeRenderFlags(request));
                const SPassChain chain = MediaHw_SelectRenderKernelChain(kernels, request);
                // Also guards the index `count - 1` below, which would wrap for an empty chain.
                ASSERT_GT(chain.count, 0u) << std::hex << request.flags;
                const std::string_view last =
                    kernels.rows[chain.passes[chain.count - 1].kernel].name;
                ASSERT_NE(std::string_view(ending).find(last.substr(last.size() - 2)), last.npos)
                    << last;
                // Leaves out the last pass, which may write X8R8G8B8 when that is the target.
                for (uint32_t pass = 0; pass + 1 < chain.count; ++pass)
                    ASSERT_NE(chain.passes[pass].target, X8R8G8B8) << std::hex << request.flags;
            }
        }
    }
}

} // namespace
} // namespace Media
