// Follows the index of a constant load back to where it comes from, so that c[i] and c[i + 4] are
// seen to lie in the same place.
#pragma once

namespace Dovr3D {

class CVorn4SSAMappingTable;
struct SConstantBufferBlockDesc;

// Finds the register that the load's index register was copied or computed from. Constants that
// were added on the way go into the offset; the rest of the description is left as it is.
void FoldConstantIndex(const CVorn4SSAMappingTable& table, SConstantBufferBlockDesc& load);

} // namespace Dovr3D
