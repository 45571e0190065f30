/*
 * Finds the recipe for a kernel by running the rules as a state machine over the prepared layers.
 * Starting in state 0 at the bottom layer, each step takes the rules of the current state and
 * applies the first whose conditions all hold. Its actions add components and patches to the
 * recipe, move to a neighbouring layer, or change the fields that later conditions test. The
 * search succeeds when it reaches the end state; it never goes back on a rule, so the order within
 * the index decides.
 */
#include "media/hw/kernels/rule_search.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "media/hw/common/surface_format.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using enum ERuleOp;
using namespace RuleValue;

// Ends the search when rules lead round in a circle without reaching the end state.
constexpr uint32_t kMostSteps = 4096;

// Answers -1 when no source is adaptive, 2 when all are, and 1 for a mixture. The last layer is
// left out as the target, so there must be at least one layer; a target alone gives -1.
int32_t SummarizeAdaptiveLayers(std::span<const MediaKernelLayer> layers) {
    const std::span sources = layers.first(layers.size() - 1);
    const size_t count = std::ranges::count_if(sources,
        [](const MediaKernelLayer& layer) { return layer.sampling >= EKernelSampling::Adaptive; });
    return count == 0 ? -1 : count == sources.size() ? 2 : 1;
}

class CSearch {
public:
    // Before generation 7 the summary is replaced by 0, a value that SummarizeAdaptiveLayers
    // itself never answers, so rules can tell these generations apart.
    CSearch(const SPreparedLayers& prepared, uint32_t generation, SKernelRecipe& recipe)
        : prepared_(prepared), recipe_(recipe), space_(prepared.internalSpace),
          adaptiveLayers_(generation >= Dovr3D::kGeneration7
                              ? SummarizeAdaptiveLayers(prepared.GetLayers())
                              : 0) {
        // The first set starts with a blend of 0, unlike the second, which starts unset. A rule
        // that tests for 0 thus holds before any SetBlend.
        first_.blend = 0;
    }

    bool Run(const CRuleIndex& index) {
        for (uint32_t step = 0; step < kMostSteps && state_ != kEndState; ++step) {
            const std::span<const SIndexedRule> rules = index.GetRules(state_);
            const auto rule = std::ranges::find_if(rules, [this](const SIndexedRule& candidate) {
                return std::ranges::all_of(
                    candidate.conditions, [this](auto pair) { return Holds(pair); });
            });
            // No matching rule, or an action that fails, ends the whole search. The recipe may be
            // partly filled by then and is of no use.
            if (rule == rules.end() || !Apply(*rule))
                return false;
        }
        // False here means that the steps ran out.
        return state_ == kEndState;
    }

private:
    // What the rules remember of a layer.
    struct SFields {
        int32_t format = kNone;
        int32_t sampling = kUnset;
        int32_t lumaKey = 0;
        int32_t mark = kUnset;
        int32_t slot = kNone;
        int32_t blend = kUnset;
    };

    const MediaKernelLayer& GetLayer() const { return prepared_.layers[layer_]; }
    // Turns the layer's index into the conversion list into the slot number that the rules work
    // with; the two can differ.
    int32_t GetSlotOfLayer() const {
        return GetLayer().conversion < 0 ? kNone
                                         : prepared_.conversions[GetLayer().conversion].slot;
    }

    // The conditions on kind, format and index of a layer look at the current one. The others test
    // what earlier actions have stored, so their outcome depends on the rules applied before.
    bool Holds(MediaKernelRule pair) const {
        const int32_t value = pair.operand;
        const auto isOrIsSet = [value](int32_t field) {
            // kAny holds for whatever value was stored, but not for a field that is still unset.
            return field == value || (value == kAny && field != kUnset);
        };
        const auto isSlot = [value](int32_t slot) {
            // kAnySlot asks only that there is a conversion, whichever slot it has.
            return slot == value || (value == kAnySlot && slot != kNone);
        };
        switch (pair.op) {
        // clang-format off
        case IfColourSpace:    return MediaHw_MatchColorSpace(space_, value);
        case IfLayerKind:      return int32_t(GetLayer().kind) == value;
        case IfLayerFormat:    return MediaHw_MatchFormat(GetLayer().format, GetLayer().colourSpace, value);
        case IfState:          return state_ == value;
        case IfAdaptiveLayers: return adaptiveLayers_ == value;
        // The remembered format is judged in the space that the rules have set, not in that of the
        // layer it came from.
        case IfFormat:         return MediaHw_MatchFormat(EMediaFormat{first_.format}, space_, value);
        case IfSampling:       return isOrIsSet(first_.sampling);
        case IfColourFill:     return colourFill_ == value;
        case IfLumaKey:        return first_.lumaKey == value;
        case IfMark:           return isOrIsSet(first_.mark);
        case IfSlot:           return isSlot(first_.slot);
        case IfBlend:          return isOrIsSet(first_.blend);
        case IfSecondFormat:   return MediaHw_MatchFormat(EMediaFormat{second_.format}, space_, value);
        case IfSecondSampling: return isOrIsSet(second_.sampling);
        case IfSecondLumaKey:  return second_.lumaKey == value;
        // For the second mark, kNone has a further meaning: it also holds when both marks are
        // equal.
        case IfSecondMark:     return isOrIsSet(second_.mark) || (value == kNone && second_.mark == first_.mark);
        case IfSecondSlot:     return isSlot(second_.slot);
        case IfSecondBlend:    return isOrIsSet(second_.blend);
        case IfLayerIndex:     return int32_t(layer_) == value;
        case IfCounter:        return counter_ == value;
        // An operation that isn't a condition fails, so its rule can never be chosen.
        default:               return false;
            // clang-format on
        }
    }

    bool Apply(const SIndexedRule& rule) {
        for (std::span<const MediaKernelRule> rest = rule.actions; !rest.empty();) {
            const MediaKernelRule pair = rest[0];
            // The operand of Patch is the number of pairs behind it that are data rather than
            // actions. With an operand of 2, the next action is the third pair after the Patch, so
            // the table must hold at least that many pairs.
            const std::span data = rest.subspan(1, pair.op == Patch ? pair.operand : 0);
            if (!Act(pair, data, rule.precedence == rule.kSecondary))
                return false;
            rest = rest.subspan(1 + data.size());
        }
        return true;
    }

    bool Act(MediaKernelRule pair, std::span<const MediaKernelRule> data, bool isSecondary) {
        switch (pair.op) {
        case AddComponent:
            if (recipe_.componentCount == recipe_.components.size())
                return false;
            recipe_.components[recipe_.componentCount++] = {pair.operand, isSecondary};
            return true;
        case MoveToLayer:
            // Only -1 moves down; any other operand moves up by one. Moving down from layer 0
            // wraps the unsigned index, so the comparison below catches both ends, and GetLayer
            // isn't reached with a bad index because the search stops.
            layer_ += pair.operand == -1 ? -1 : 1;
            return layer_ < prepared_.layerCount;
        case AttachCoefficients:
            // The operand picks the first or second set of fields, whose slot names the
            // conversion. If no conversion has that slot, Attach gets null and the search fails.
            return (pair.operand == 1 || pair.operand == 2) &&
                   Attach(prepared_.FindConversion((pair.operand == 1 ? first_ : second_).slot));
        case Patch:
            return AddPatches(data);
        default:
            return SetField(pair);
        }
    }

    bool SetField(MediaKernelRule pair) {
        const MediaKernelLayer& layer = GetLayer();
        // An operand equal to the marker stands for the current layer's own value, and any other
        // is stored as it is. SetSampling with kOfLayer on a bilinear layer stores 2. Since the
        // layer is read at this moment, a MoveToLayer earlier in the same rule changes the result.
        const auto take = [&](int16_t marker, auto own) -> int32_t {
            return pair.operand == marker ? int32_t(own) : pair.operand;
        };
        switch (pair.op) {
        // clang-format off
        case SetColourSpace:    space_ = EColourSpace(take(kSpaceOfLayer, layer.colourSpace)); break;
        case SetState:          state_ = pair.operand; break;
        case SetCounter:        counter_ = pair.operand; break;
        case SetColourFill:     colourFill_ = take(kOfLayer, layer.fillsColour); break;
        case SetFormat:         first_.format = take(kFormatOfLayer, layer.format); break;
        case SetSampling:       first_.sampling = take(kOfLayer, layer.sampling); break;
        case SetLumaKey:        first_.lumaKey = take(kOfLayer, layer.hasLumaKey); break;
        // Marks have no counterpart in a layer, so the operand is stored unchanged.
        case SetMark:           first_.mark = pair.operand; break;
        case SetSlot:           first_.slot = take(kSlotOfLayer, GetSlotOfLayer()); break;
        case SetBlend:          first_.blend = take(kOfLayer, layer.blend); break;
        case SetSecondFormat:   second_.format = take(kFormatOfLayer, layer.format); break;
        case SetSecondSampling: second_.sampling = take(kOfLayer, layer.sampling); break;
        case SetSecondLumaKey:  second_.lumaKey = take(kOfLayer, layer.hasLumaKey); break;
        case SetSecondMark:     second_.mark = pair.operand; break;
        case SetSecondSlot:     second_.slot = take(kSlotOfLayer, GetSlotOfLayer()); break;
        case SetSecondBlend:    second_.blend = take(kOfLayer, layer.blend); break;
        default:                return false;
            // clang-format on
        }
        return true;
    }

    // The patches of the component that was added last. Null where it has none, and none may be
    // made or there is no room.
    MediaKernelPatchRecord* GetPatchRecord(bool makesOne) {
        if (recipe_.componentCount == 0)
            return nullptr;
        // A reference, so that the index of a new record is also written into the component, where
        // the linker looks for it.
        int8_t& index = recipe_.components[recipe_.componentCount - 1].patchRecord;
        if (index < 0 && makesOne && recipe_.patchRecordCount < recipe_.patchRecords.size())
            index = recipe_.patchRecordCount++;
        return index < 0 ? nullptr : &recipe_.patchRecords[index];
    }

    // Appends the coefficients behind those that the record already holds. The linker counts a
    // patch's source from the start of this data, so the order of the attachments decides which
    // bytes a patch copies.
    bool Attach(const MediaCscEntry* conversion) {
        MediaKernelPatchRecord* record = GetPatchRecord(true);
        if (!conversion || !record ||
            record->dataSize + sizeof(CscCoefficients) > record->data.size())
            return false;
        std::memcpy(
            &record->data[record->dataSize], &conversion->coefficients, sizeof(CscCoefficients));
        record->dataSize += sizeof(CscCoefficients);
        return true;
    }

    bool AddPatches(std::span<const MediaKernelRule> items) {
        // Makes no record of its own: a Patch fails unless coefficients were attached to the same
        // component before.
        MediaKernelPatchRecord* record = GetPatchRecord(false);
        if (!record || record->patchCount + items.size() > record->patches.size())
            return false;
        for (const MediaKernelRule item : items)
            record->patches[record->patchCount++] = std::bit_cast<SKernelPatch>(item);
        return true;
    }

    const SPreparedLayers& prepared_;
    SKernelRecipe& recipe_;
    // Starts as the space chosen for blending, but rules can replace it, which changes how
    // remembered formats are matched.
    EColourSpace space_;
    const int32_t adaptiveLayers_;
    int32_t state_ = 0;
    uint32_t layer_ = 0;
    int32_t counter_ = 0;
    int32_t colourFill_ = 0;
    SFields first_;
    SFields second_;
};

} // namespace

// The named selectors stand for groups of spaces, and any other number must equal the space
// exactly.
bool MediaHw_MatchColorSpace(EColourSpace space, int32_t selector) {
    constexpr int32_t kInvalidSpace = -5;
    switch (selector) {
    case kAnyRgbSpace:
        return IsRgbSpace(space);
    case kAnyYuvSpace:
        return IsYuvSpace(space);
    case kLumaSpace:
        return space == EColourSpace::Luma;
    case kAny:
        return int32_t(space) != kInvalidSpace;
    default:
        return int32_t(space) == selector;
    }
}

// A palette has no fixed side: it matches as RGB or as packed YUV depending on the space passed
// in. The selector None works the other way round from its name and takes every format but kNone.
bool MediaHw_MatchFormat(EMediaFormat format, EColourSpace space, int32_t selector) {
    constexpr EMediaFormat kOtherPackedYuv{11};
    if (selector == kAnyPalette)
        return IsPaletted(format);
    switch (EMediaFormat{selector}) {
    case EMediaFormat::AnyRgb32:
        return IsRgb(format) || (IsPaletted(format) && IsRgbSpace(space));
    case EMediaFormat::AnyRgb:
        return IsRgb32(format);
    case EMediaFormat::AnyPackedYuv:
        return IsPackedYuv(format) || format == kOtherPackedYuv ||
               (IsPaletted(format) && IsYuvSpace(space));
    case EMediaFormat::AnyTwoPlanes:
        return HasTwoPlanes(format);
    case EMediaFormat::AnyThreePlanes:
        return HasThreePlanes(format);
    case EMediaFormat::None:
        return int32_t(format) != kNone;
    default:
        return int32_t(format) == selector;
    }
}

bool MediaHw_SearchKernelRules(const CRuleIndex& rules, const SPreparedLayers& layers,
    uint32_t generation, SKernelRecipe& recipe) {
    // The test for layers must come first, because the constructor of CSearch may leave out the
    // last one without checking. The recipe is only added to, so the caller must pass a fresh one.
    return layers.layerCount > 0 && CSearch(layers, generation, recipe).Run(rules);
}

} // namespace Media
