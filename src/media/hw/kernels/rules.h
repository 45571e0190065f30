// The language in which a table says which components a composition needs.
//
// A rule is a header, the state that it belongs to, conditions and at least one action. A search
// begins in state 0 at the first layer, applies the first rule of its state whose conditions hold,
// and ends in state 23. Its fields remember what earlier rules have seen, for two layers at a time.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/os/media_heap.h"

namespace Media {

enum class ERuleOp : uint16_t {
    IfColourSpace,
    IfLayerKind,
    IfLayerFormat,
    IfState,
    IfAdaptiveLayers, // -1 for none of the sources, 1 for some, 2 for all; 0 before generation 7
    IfFormat,
    IfSampling,
    IfColourFill,
    IfLumaKey,
    IfMark,
    IfSlot,
    IfBlend,
    IfSecondFormat,
    IfSecondSampling,
    IfSecondLumaKey,
    IfSecondMark,
    IfSecondSlot,
    IfSecondBlend,
    IfLayerIndex,
    IfCounter,
    ConditionData = 0x100, // the operand says how many items follow

    SetColourSpace = 0x200,
    SetState,
    SetFormat,
    SetSampling,
    SetColourFill,
    SetLumaKey,
    SetMark,
    SetSlot,
    SetBlend,
    SetSecondFormat,
    SetSecondSampling,
    SetSecondLumaKey,
    SetSecondMark,
    SetSecondSlot,
    SetSecondBlend,
    AddComponent,
    MoveToLayer,        // to the layer before when the operand is -1, else to the next
    AttachCoefficients, // to the last component: 1 for those of the slot, 2 of the second slot
    SetCounter,
    Patch = 0x300, // the operand says how many SKernelPatch follow

    End = 0xFFFE,
    Rule = 0xFFFF, // the operand is its precedence
};

struct MediaKernelRule {
    ERuleOp op = ERuleOp::End;
    int16_t operand = 0;
};

// Copies some bytes of the coefficients that are attached to a component into that component's
// code.
struct SKernelPatch {
    uint16_t destination = 0;
    uint8_t source = 0;
    uint8_t length = 0;
};
static_assert(sizeof(MediaKernelRule) == 4 && sizeof(SKernelPatch) == 4);

// Operands of conditions and actions that have a meaning of their own.
namespace RuleValue {
inline constexpr int16_t kEndState = 23;
inline constexpr int16_t kAny = 0;
inline constexpr int16_t kUnset = -2;
inline constexpr int16_t kNone = -1;
inline constexpr int16_t kAnySlot = -2;
inline constexpr int16_t kAnyRgbSpace = -3;
inline constexpr int16_t kAnyYuvSpace = -2;
inline constexpr int16_t kLumaSpace = -1;
inline constexpr int16_t kAnyPalette = -2;
// In actions these stand for what the current layer has.
inline constexpr int16_t kOfLayer = -1;
inline constexpr int16_t kSlotOfLayer = -3;
inline constexpr int16_t kSpaceOfLayer = -4;
inline constexpr int16_t kFormatOfLayer = -8;
} // namespace RuleValue

struct SIndexedRule {
    // Rules of this precedence take their components from the secondary table.
    static constexpr uint8_t kSecondary = 1;

    std::span<const MediaKernelRule> conditions;
    std::span<const MediaKernelRule> actions;
    uint8_t precedence = 0;
};

// The rules of each state, in the order in which they are tried. The index points into the tables.
class CRuleIndex {
public:
    // False, and without any rule, for a malformed table or when memory ran out.
    bool Build(
        std::span<const MediaKernelRule> primary, std::span<const MediaKernelRule> secondary = {});
    std::span<const SIndexedRule> GetRules(uint32_t state) const;

private:
    // The index keeps the rules of each state together, as a run. The states beyond the last share
    // a run.
    static constexpr uint32_t kRunCount = RuleValue::kEndState + 2;
    // Each run has the rules of precedence 255 first, then those between, then those of 0.
    static constexpr uint32_t kRankCount = 3;

    template <class Visit>
    static bool ForEachRule(std::span<const MediaKernelRule> table, bool isSecondary, Visit visit);

    CHeapArray<SIndexedRule> rules_;
    std::array<uint32_t, kRunCount * kRankCount + 1> starts_{};
};

} // namespace Media
