#include "media/hw/kernels/rule_tables.h"

#include <bit>
#include <initializer_list>

namespace Media {

namespace {

using enum ERuleOp;
using namespace Component;
using namespace RuleValue;

enum EState : int16_t {
    kBegin,
    kTakeLayer,
    kFilling,
    kLoading,
    kSampling,
    kKeying,
    kConverting,
    kBlending
};

constexpr int16_t kTarget = int16_t(EKernelLayerKind::Target);
constexpr int16_t kSlotCount = SPreparedLayers::kMostLayers;
constexpr EMediaFormat kFormatGroups[] = {EMediaFormat::AnyRgb32, EMediaFormat::AnyPackedYuv,
    EMediaFormat::AnyTwoPlanes, EMediaFormat::AnyThreePlanes, EMediaFormat::None};

class CRuleTable {
public:
    // The first `constantSlots` conversions find their coefficients among the constants.
    explicit constexpr CRuleTable(int16_t constantSlots) {
        Add(kBegin, {{AddComponent, kSetUp}, {SetState, kTakeLayer}});
        Add(kTakeLayer, {{SetSampling, kOfLayer}, {SetColourFill, kOfLayer}, {SetLumaKey, kOfLayer},
                            {SetSlot, kSlotOfLayer}, {SetBlend, kOfLayer}, {SetState, kFilling}});
        Add(kFilling, {{IfColourFill, 1}, {AddComponent, kFill}, {SetState, kLoading}});
        Add(kFilling, {{SetState, kLoading}});
        AddSourceRules();
        AddConversionRules(constantSlots);
        AddClosingRules();
    }

    constexpr std::span<const MediaKernelRule> Get() const { return {pairs_.data(), count_ + 1}; }

private:
    constexpr void Add(EState state, std::initializer_list<MediaKernelRule> pairs) {
        pairs_[count_++] = {Rule, 0};
        pairs_[count_++] = {IfState, state};
        for (const MediaKernelRule pair : pairs)
            pairs_[count_++] = pair;
    }

    constexpr void AddSourceRules() {
        Add(kLoading, {{IfLayerKind, kTarget}, {SetState, kConverting}});
        for (int16_t load = kFirstLoad; const EMediaFormat group : kFormatGroups)
            Add(kLoading,
                {{IfLayerFormat, int16_t(group)}, {AddComponent, load++}, {SetState, kSampling}});
        for (auto way = int16_t(EKernelSampling::Bilinear);
             way <= int16_t(EKernelSampling::Adaptive); ++way)
            Add(kSampling,
                {{IfSampling, way}, {AddComponent, int16_t(kSample + way)}, {SetState, kKeying}});
        Add(kSampling,
            {{AddComponent, kSample + int16_t(EKernelSampling::Bilinear)}, {SetState, kKeying}});
        Add(kKeying, {{IfLumaKey, 1}, {AddComponent, kLumaKey}, {SetState, kConverting}});
        Add(kKeying, {{SetState, kConverting}});
    }

    // A kernel can have only four patched components, so each slot is set once. Slots first appear
    // in rising order, and the second slot remembers the highest so far.
    constexpr void AddConversionRules(int16_t constantSlots) {
        constexpr auto kAllCoefficients =
            std::bit_cast<MediaKernelRule>(SKernelPatch{0, 0, sizeof(CscCoefficients)});
        Add(kConverting, {{IfSlot, kNone}, {SetState, kBlending}});
        for (int16_t slot = 0; slot < kSlotCount; ++slot) {
            const MediaKernelRule convert = {AddComponent, int16_t(kConvert + slot)};
            if (slot < constantSlots) {
                Add(kConverting, {{IfSlot, slot}, convert, {SetState, kBlending}});
                continue;
            }
            for (int16_t highest = slot; highest < kSlotCount; ++highest)
                Add(kConverting,
                    {{IfSlot, slot}, {IfSecondSlot, highest}, convert, {SetState, kBlending}});
            Add(kConverting,
                {{IfSlot, slot}, {AddComponent, int16_t(kSetCoefficients + slot)},
                    {AttachCoefficients, 1}, {Patch, 1}, kAllCoefficients, {SetSecondSlot, slot}});
        }
    }

    constexpr void AddClosingRules() {
        const auto store = [this](EMediaFormat format, int16_t component) {
            Add(kBlending,
                {{IfLayerKind, kTarget}, {IfLayerFormat, int16_t(format)},
                    {AddComponent, component}, {AddComponent, kEnd}, {SetState, kEndState}});
        };
        store(EMediaFormat::A8R8G8B8, kStoreWithAlpha);
        for (int16_t component = kFirstStore; const EMediaFormat group : kFormatGroups)
            store(group, component++);
        const int16_t opaque = int16_t(EKernelBlend::Opaque);
        for (int16_t way = opaque; way <= int16_t(EKernelBlend::FourBitAlpha); ++way) {
            Add(kBlending, {{IfBlend, way}, {AddComponent, int16_t(kBlend + way)}, {MoveToLayer, 1},
                               {SetState, kTakeLayer}});
        }
        Add(kBlending, {{AddComponent, kBlend + opaque}, {MoveToLayer, 1}, {SetState, kTakeLayer}});
    }

    std::array<MediaKernelRule, 560> pairs_{};
    size_t count_ = 0;
};

constexpr CRuleTable kRulesForOneProcAmp(CountProcAmps(EKernelLibraryMode::OneProcAmp));
constexpr CRuleTable kRulesForSeveralProcAmps(CountProcAmps(EKernelLibraryMode::SeveralProcAmps));

} // namespace

std::span<const MediaKernelRule> GetKernelRules(EKernelLibraryMode mode) {
    return (mode == EKernelLibraryMode::OneProcAmp ? kRulesForOneProcAmp : kRulesForSeveralProcAmps)
        .Get();
}

} // namespace Media
