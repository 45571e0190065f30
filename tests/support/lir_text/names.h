// The words of the text form that stand for values, both ways.
#pragma once

#include <iterator>
#include <string_view>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/lir_instruction.h"

namespace lir_text {

// Pairs a word with its value, so one table can be read in either direction.
template <class Value>
struct SName {
    std::string_view text;
    Value value;
};

inline constexpr SName<Dovr3D::EInstructionFlags> kFlags[] = {
    {"nomask", Dovr3D::kNoMask}, {"pp", Dovr3D::kPartialPrecision}};

// ParseModifiers tries this table before its tests for single letters, so these words must differ
// from the other suffixes.
inline constexpr SName<Dovr3D::EComparison> kComparisons[] = {{"gt", Dovr3D::EComparison::Greater},
    {"eq", Dovr3D::EComparison::Equal}, {"ge", Dovr3D::EComparison::GreaterEqual},
    {"lt", Dovr3D::EComparison::Less}, {"ne", Dovr3D::EComparison::NotEqual},
    {"le", Dovr3D::EComparison::LessEqual}};

// Null for an unknown word.
template <class Value, size_t Count>
const SName<Value>* FindByText(const SName<Value> (&names)[Count], std::string_view text) {
    // Only the whole word matches: "ge" is found, "g" is not. The result points into the table
    // itself and lives as long as it does.
    for (const SName<Value>& name : names) {
        if (name.text == text)
            return &name;
    }
    return nullptr;
}

} // namespace lir_text
