// Follows what an instruction reads back to where it was computed, in code in SSA form.
//
// Values of single channels come through copies alone. Those of vectors also come through moves
// and past writes of other components; each component is followed by itself.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_operand.h"

namespace Dovr3D {

class CVorn4SSAMappingTable;

// From which register `copy` brings the value that it writes to `reg`. None when it replicates an
// element.
std::optional<uint32_t> GetCopiedRegister(const CVorn4LIRInstruction& copy, uint32_t reg);

// The register in which the value was before it was copied, as far as that can be followed.
uint32_t FindCopySource(const CVorn4SSAMappingTable& table, uint32_t reg);

// The instruction that has computed the value of `registers`, as its destination 0. Copies for the
// same quarter of the dispatch are skipped. Null when the registers come from several instructions.
CVorn4LIRInstruction* SkipCopies(
    const CVorn4SSAMappingTable& table, std::span<const uint32_t> registers, uint32_t quarter);
// The instruction that has computed a flag, as its fixed destination 0. Copies are skipped in the
// same way.
CVorn4LIRInstruction* SkipFlagCopies(
    const CVorn4SSAMappingTable& table, uint32_t flag, uint32_t quarter);

// How many writes back a vector is followed. Long code that changes one component after another
// would otherwise take a time that grows with its square.
inline constexpr uint32_t kLongestChain = 64;

struct SComponent {
    uint32_t reg = 0;
    uint32_t component = 0;
    bool operator==(const SComponent&) const = default;
};
// Where the component was computed. None when the register does not have the component any more,
// and when it was too many writes ago.
std::optional<SComponent> FindOrigin(
    const CVorn4SSAMappingTable& table, SComponent component, uint32_t quarter);

// A write may change only some components of a vector and keep the others. This answers the
// registers with the vector's old value; none when the write changes one of `components` or keeps
// nothing.
std::span<const uint32_t> GetKeptValue(const CVorn4LIRInstruction& write, uint8_t components);

struct SDefinition {
    CVorn4LIRInstruction* producer = nullptr; // writes the value as its destination 0
    // Which component of the result each component of the reader gets.
    uint8_t swizzle = kIdentitySwizzle;
    // All components of the result that are read.
    uint8_t components = kAllChannels;

    // Whether the reader needs all that the producer computes.
    bool IsWhole() const { return components == producer->Destination(0).GetEffectiveMask(); }
};
// What the source of an arithmetic instruction reads for these components of the result. The
// producer is null when several instructions have computed them.
SDefinition TraceSourceDefinition(const CVorn4SSAMappingTable& table,
    const CVorn4LIRInstruction& reader, uint32_t source, uint8_t components);

// The components of the results for which an instruction reads its sources. An instruction that
// makes one value of several components reads those that it takes together.
uint8_t GetResultComponents(const CVorn4LIRInstruction& instruction);
// The components that the source reads; all of them when they can't be told apart.
uint8_t GetReadComponents(const CVorn4LIRInstruction& reader, uint32_t source);

// The value that the source has everywhere: an immediate, or what a move wrote. None for a source
// with modifiers and for vectors of different values.
std::optional<uint32_t> GetConstantSource(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& reader, uint32_t source);

// ---- Swizzles

constexpr bool IsReplicated(uint32_t swizzle) {
    return swizzle == ReplicateComponent(GetSelector(swizzle, 0));
}

// What the swizzle selects for the components of the mask.
constexpr uint8_t SelectComponents(uint32_t swizzle, uint8_t mask) {
    uint8_t selected = 0;
    for (uint32_t i = 0; i < 4; ++i)
        selected |= (mask >> i & 1) << GetSelector(swizzle, i);
    return selected;
}
// Reads through one swizzle what another one has read. The components that are not in the mask
// don't matter and are chosen so that the swizzle is simple.
uint8_t ComposeSwizzles(uint32_t outer, uint32_t inner, uint8_t mask);
uint8_t SimplifySwizzle(uint32_t swizzle, uint8_t mask);

} // namespace Dovr3D
