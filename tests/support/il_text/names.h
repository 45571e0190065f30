// The words of the text form other than the opcodes, which opcode_names.h has.
#pragma once

#include <span>
#include <string_view>

#include "dovr3d/il/opcode_token.h"
#include "dovr3d/il/operand_token.h"
#include "dovr3d/il/resource_dimension.h"
#include "dovr3d/il/shader_usage.h"

namespace il_text {

// Both sides of a table entry. The text is only a view, so its characters must outlive the table;
// the literals in names.cpp do.
template <class Value>
struct SName {
    std::string_view text;
    Value value;
};

// "" for a value without a name.
template <class Value>
std::string_view FindText(std::span<const SName<Value>> names, Value value) {
    for (const SName<Value>& name : names) {
        if (name.value == value)
            return name.text;
    }
    return {};
}

// Null for an unknown word.
template <class Value>
const Value* FindValue(std::span<const SName<Value>> names, std::string_view text) {
    // The result points into the table itself, so it stays valid as long as the array behind the
    // span.
    for (const SName<Value>& name : names) {
        if (name.text == text)
            return &name.value;
    }
    return nullptr;
}

extern const std::span<const SName<Dovr3D::ERegisterType>> kRegisterTypes;
extern const std::span<const SName<Dovr3D::EComparison>> kComparisons;
extern const std::span<const SName<Dovr3D::ETestSelector>> kTestSelectors;
extern const std::span<const SName<Dovr3D::EResourceDimension>> kDimensions;
extern const std::span<const SName<Dovr3D::EResourceReturnKind>> kReturnKinds;
extern const std::span<const SName<Dovr3D::EShaderUsage>> kUsages;
extern const std::span<const SName<Dovr3D::EInterpolationMode>> kInterpolationModes;

// The position of a letter is the number of its component: `z` is 2, which is stored as 2 in a
// swizzle and as bit 2 in a write mask.
inline constexpr std::string_view kComponents = "xyzw";

} // namespace il_text
