// The rule of the peephole pass that joins two partial writes of a vector: the same operation for
// some of its components, then for others.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4CPALUInstruction;
class CVorn4SSAMappingTable;

// Lets the write's only reader do the write's work, too. The write is then out of the mapping
// table, and the caller removes it.
uint32_t MergePartialWrites(
    CVorn4CPALUInstruction& write, CVorn4SSAMappingTable& table, bool& merged);

} // namespace Dovr3D
