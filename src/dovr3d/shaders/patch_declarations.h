// What hull and domain shaders do with the lists that describe a patch. Its registers lie in the
// URB by number, so both stages must count them alike.
#pragma once

#include <cstdint>
#include <type_traits>

#include "dovr3d/il/operand_token.h"
#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {

// The registers of one control point, and as many for the constants of a patch.
inline constexpr uint32_t kPatchRegisterCount = 32;
inline constexpr uint32_t kMostControlPoints = 32;
// If a patch has more vectors than these, the threads read them by themselves.
inline constexpr uint32_t kMostPushedPatchVectors = 128;

// Answers false when the list has no such register.
template <class List>
bool DeclareComponents(List& list, uint32_t reg, EShaderUsage usage, uint32_t mask) {
    list.Declare(reg);
    list.AddComponents(reg, mask);
    list.SetUsage(reg, mask, usage);
    return list.IsDeclared(reg);
}

template <class List>
bool DeclareIndexable(List& list, uint32_t first, uint32_t last) {
    if (last >= list.GetCapacity())
        return false;
    for (uint32_t reg = first; reg <= last; ++reg)
        list.SetIndexable(reg, true);
    return true;
}

// Whether an instruction may name the register, or reach into the list with an index.
template <class List>
bool IsReadable(const List& list, uint32_t reg, bool isIndexed) {
    return isIndexed ? list.HasIndexable() : list.IsDeclared(reg);
}

// Adds to the target the components that it lacks, and marks what an index may pick.
template <class Target, class Source>
void MergeDeclarations(Target& target, const Source& source) {
    for (uint32_t reg = 0; reg <= source.GetHighestIndex(); ++reg) {
        const auto& record = source.GetRecord(reg);
        const uint32_t missing = record.componentMask & ~target.GetRecord(reg).componentMask;
        if (source.IsDeclared(reg))
            target.Declare(reg);
        for (uint32_t component = 0; component < 4; ++component) {
            if (const uint32_t mask = missing & 1u << component) {
                DeclareComponents(target, reg, record.usages[component], mask);
                target.SetUsageIndex(reg, mask, record.usageIndices[component]);
            }
        }
        if (record.isIndexable)
            target.SetIndexable(reg, true);
    }
}

// Declares every register below the highest.
template <class List>
void FillDeclarationHoles(List& list) {
    for (uint32_t reg = 0; reg < list.GetHighestIndex(); ++reg) {
        if (list.IsDeclared(reg))
            continue;
        DeclareComponents(list, reg, EShaderUsage::Unknown, SDestinationToken::kAllComponents);
        if constexpr (std::is_same_v<List, CShaderInputDecl>)
            list.SetInterpolation(reg, EInterpolationMode::Constant);
    }
}

// How many rows of two registers the list takes in the URB. An empty one takes a row, too.
inline uint32_t CountPatchRows(const CShaderDecl& list) {
    return list.GetHighestIndex() / 2 + 1;
}

} // namespace Dovr3D
