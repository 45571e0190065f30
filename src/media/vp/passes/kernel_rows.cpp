#include "media/vp/passes/kernel_rows.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "media/vp/passes/render_flags.h"

namespace Media {

namespace {

using enum EKernelGroup;
using Names = std::initializer_list<std::string_view>;

// A kernel's name tells source, work, options and target. With this in place of a part the row has
// no kernel.
constexpr std::string_view kMissing = "-";

constexpr std::string_view kSources[] = {"PA", "PL3", "NV12", "NV11", "P208"};
constexpr std::string_view kSampledSources[] = {"PA", "PL3", "PL2"};
constexpr std::string_view kProcAmps[] = {"", "Procamp"};

// The rows of a group stand in the order in which the selection counts them.
class CListBuilder {
public:
    constexpr explicit CListBuilder(EKernelTableIndex index) : index_(index) {
        constexpr uint32_t kLastThreads[] = {31, 49, 71, 59};
        lastThread_ = kLastThreads[uint32_t(index)];
        Add({kMissing});
        if (index <= EKernelTableIndex::Vorn5)
            AddGroupsOfVorn5();
        else
            AddGroupsOfVorn6();
    }

    std::array<VpKernelEntry, 271> rows{};
    uint32_t count = 0;

private:
    constexpr bool IsVorn4() const { return index_ == EKernelTableIndex::Vorn4; }
    constexpr bool IsVorn6() const { return index_ == EKernelTableIndex::Vorn6; }
    static constexpr std::string_view If(bool exists, std::string_view part) {
        return exists ? part : kMissing;
    }
    constexpr std::array<std::string_view, 3> GetBlends() const {
        return {"", "Blending", If(!IsVorn4() && !IsVorn6(), "AYUVBlending")};
    }

    // Sets the model that rows are copied from, until the next Begin.
    constexpr VpKernelEntry& Begin(EKernelGroup group, bool readsBlocks) {
        return model_ = {.group = group, .readsBlocks = readsBlocks, .lastThread = lastThread_};
    }

    constexpr VpKernelEntry& Add(Names parts) {
        VpKernelEntry& row = rows[count++];
        if (std::ranges::count(parts, kMissing))
            return row;
        row = model_;
        row.id = count - 1;
        std::ranges::fill(row.name, 0);
        char* end = row.name;
        for (const std::string_view part : parts) {
            if (end != row.name && !part.empty())
                *end++ = '_';
            end = std::ranges::copy(part, end).out;
        }
        return row;
    }

    constexpr void AddGroupsOfVorn5() {
        AddMotionAdaptive();
        AddFilter(Denoise, "Denoise");
        AddFilter(Detail, "Detail");
        if (IsVorn4())
            AddHighQuality();
        AddBilinear();
        AddPlanar();
        AddConversions();
        AddFilmMode();
        if (IsVorn4())
            return;
        AddStrongReduction();
        AddPolyphase();
        Begin(FastDeinterlace, true).blockHeight = 16;
        Add({"PL3_FastDI_PL3"});
        Add({"NV12_FastDI_NV12"});
    }

    constexpr void AddGroupsOfVorn6() {
        AddBilinear();
        AddPlanar();
        Begin(TwoPlanes, true);
        Add({If(IsVorn6(), "NV12_Blending_NV12")});
        Add({"NV12_Procamp_NV12"});
        AddConversions();
        AddDndi();
        AddAdaptiveScaler();
        if (IsVorn6())
            AddEnhancement();
    }

    constexpr void AddMotionAdaptive() {
        Begin(MotionAdaptive, true);
        for (const auto source : kSources) {
            for (const auto procAmp : kProcAmps) {
                for (const auto blend : GetBlends())
                    Add({IsVorn4() && !blend.empty() ? "PA" : source, "MODEAST", blend, procAmp,
                        "PA"});
            }
        }
    }

    constexpr void AddFilter(EKernelGroup group, std::string_view work) {
        Begin(group, true);
        for (const auto source : kSources)
            Add({source, work, source == "PL3" || source == "NV12" ? "PL3" : "PA"});
    }

    constexpr void AddHighQuality() {
        VpKernelEntry& model = Begin(HighQuality, true);
        model.lastThread = 0;
        model.blockWidth = 8;
        model.blockHeight = 1;
        model.blocksDown = 65535;
        model.bandHeight = 0;
        for (const auto source : Names{"PA", "PL3", "NV12"}) {
            for (const auto procAmp : kProcAmps) {
                for (const auto blend : Names{"", "Blending"}) {
                    Add({source, "HQScaling", blend, procAmp, "PA"});
                    Add({source, "HQScaling", blend, procAmp, "RGB"});
                }
            }
        }
    }

    constexpr void AddBilinearTargets(
        std::string_view source, std::string_view blend, std::string_view procAmp) {
        const bool hasNv12 =
            blend.empty() && procAmp.empty() &&
            (IsVorn6() || (index_ == EKernelTableIndex::Vorn5_75 && source == "PL2"));
        Add({source, "Scaling", blend, procAmp, "PA"});
        if (!IsVorn4())
            Add({source, "Scaling", If(hasNv12, "NV12")});
        Add({source, "Scaling", blend, procAmp, "RGB"});
        Add({source, "Scaling", blend, procAmp, "RGB16"});
    }

    constexpr void AddBilinear() {
        Begin(Bilinear, false);
        for (const auto source : kSampledSources) {
            for (const auto procAmp : kProcAmps) {
                for (const auto blend : GetBlends())
                    AddBilinearTargets(source, blend, procAmp);
            }
        }
        Begin(BilinearRgb, false);
        for (const auto blend : GetBlends()) {
            if (IsVorn4() && blend == kMissing)
                break;
            Add({"RGB_Scaling", blend, "RGB"});
            Add({"RGB_Scaling", blend, "RGB16"});
        }
    }

    constexpr void AddPlanar() {
        Begin(ThreePlanes, true).impliedFlags = RenderFlag::kPlanarToPlanar;
        for (const auto work : Names{"Blending", "Blending", "Procamp"})
            Add({"PL3", work, "PL3"});
    }

    // Where there is no kernel that only copies, the bilinear kernel picks single samples.
    constexpr void AddSampledCopy(std::string_view name) {
        VpKernelEntry& row = Add({name});
        row.impliedFlags = RenderFlag::kBilinear | RenderFlag::kPointSampling;
        row.readsBlocks = false;
    }

    constexpr void AddConversions() {
        Begin(Convert, true);
        for (const auto source : kSources) {
            if (source == "PA")
                AddSampledCopy("PA_Scaling_PA");
            else
                Add({source, "PA"});
            Add({source, "RGB"});
            Add({source, "RGB16"});
            if (source == "PA" || source == "NV12")
                Add({source, If(IsVorn6(), "NV12")});
        }
        for (uint32_t depth = 0; depth < 2; ++depth) {
            Add({kMissing});
            AddSampledCopy("RGB_Scaling_RGB");
            AddSampledCopy("RGB_Scaling_RGB16");
        }
        Begin(Fill, true);
        Add({"Colorfill_PA"});
        Add({If(IsVorn6(), "Colorfill_NV12")});
        Add({"Colorfill_RGB"});
        Add({"Colorfill_PA"}).impliedFlags = RenderFlag::kFill565;
    }

    constexpr void AddFilmMode() {
        Begin(FilmMode, true).blockHeight = 16;
        Add({"PA_FMD"});
        Add({"PL_FMD"});
        Begin(FieldCopy, true);
        for (const auto source : kSources)
            Add({source, "FieldCopy_PA"});
    }

    constexpr void AddStrongReduction() {
        Begin(StrongReduction, false);
        for (const auto source : kSampledSources)
            Add({source, "Scaling_0X_0_34X_PA"});
        Add({"RGB_Scaling_0X_0_34X_RGB"});
        Add({"RGB_Scaling_0X_0_34X_RGB16"});
    }

    constexpr void AddWithOptions(std::string_view source, std::string_view work, Names targets) {
        for (const auto target : targets) {
            for (const auto procAmp : kProcAmps) {
                for (const auto blend : GetBlends())
                    Add({source, work, blend, procAmp, target});
            }
        }
    }

    constexpr void AddPolyphase() {
        Begin(Polyphase, true);
        for (const auto work : Names{"PolyScaling_0_85X_1_5X", "PolyScaling_1_5X_Up"}) {
            for (const auto source : kSampledSources)
                AddWithOptions(source, work, {"PA", "RGB", "RGB16"});
        }
    }

    constexpr void AddDndi() {
        VpKernelEntry& model = Begin(DndiSampler, true);
        model.blockHeight = 4;
        model.lastThread = 11;
        Add({"PA_DI_PA"});
        Add({"PL_DI_PA"});
        for (const auto source : kSources)
            Add({source, "DN", source});
        for (const auto source : kSources)
            Add({source, "DNDI_PA"});
    }

    constexpr void AddAdaptiveScaler() {
        Begin(AdaptiveScaler, false).inlineRegisters = 2;
        for (const auto source : kSources)
            AddWithOptions(source, "AVS_IEF", {"RGB", "RGB16", "PA"});
        for (const auto target : Names{"RGB", "RGB16"}) {
            for (const auto blend : Names{"", "Blending", If(!IsVorn6(), "Blending")})
                Add({"RGB_AVS_IEF", blend, target});
        }
    }

    constexpr void AddUpsampling(std::span<const std::string_view> sources, std::string_view work) {
        for (const auto source : sources) {
            for (const auto blend : Names{"", "Blending"}) {
                Add({source, work, blend, "422CP"});
                Add({source, work, blend, "444CP"});
            }
        }
    }

    constexpr void AddEnhancement() {
        Begin(Enhancement, true).inlineRegisters = 2;
        for (const auto source : kSources)
            Add({source, "422CP"});
        model_.readsBlocks = false;
        AddUpsampling(kSampledSources, "Scaling");
        AddUpsampling(kSources, "AVS_IEF");
    }

    EKernelTableIndex index_;
    uint32_t lastThread_ = 0;
    VpKernelEntry model_;
};

constexpr CListBuilder kLists[] = {CListBuilder(EKernelTableIndex::Vorn4),
    CListBuilder(EKernelTableIndex::Vorn5), CListBuilder(EKernelTableIndex::Vorn5_75),
    CListBuilder(EKernelTableIndex::Vorn6)};
static_assert(kLists[0].count == 160 && kLists[1].count == 271);
static_assert(kLists[2].count == 219 && kLists[3].count == 256);

} // namespace

VpKernelList::VpKernelList(std::span<const VpKernelEntry> entries) : rows(entries) {
    for (int32_t row = int32_t(rows.size()) - 1; row > 0; --row) {
        if (rows[row].IsValid())
            firstRows[uint32_t(rows[row].group)] = row;
    }
}

VpKernelList MediaOs_GetKernelList(EKernelTableIndex index) {
    const CListBuilder& list = kLists[uint32_t(std::min(index, EKernelTableIndex::Vorn6))];
    return VpKernelList(std::span(list.rows).first(list.count));
}

} // namespace Media
