// Rules of the peephole pass for flags: comparisons that only feed a branch, a discard or a select,
// and flags that say what another one says already. `changed` is set, never cleared.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CReplacement;
class CVorn4CSALUInstruction;
class CVorn4CSComparisonInstruction;
class CVorn4SSAMappingTable;
class CVorn6CommonFlowControlInstruction;

// Makes a branch that compares by itself where the old one tests the result of a comparison.
// Generation 6 alone has such branches.
uint32_t FoldComparisonIntoBranch(
    const CVorn6CommonFlowControlInstruction& branch, CReplacement& replacement);

// Where a flag was made by testing bits of a comparison's result, the next two functions have its
// reader read the comparison's own flag.
uint32_t FoldBranchCondition(
    CVorn6CommonFlowControlInstruction& branch, CVorn4SSAMappingTable& table, bool& changed);
uint32_t FoldSelectCondition(
    CVorn4CSALUInstruction& select, CVorn4SSAMappingTable& table, bool& changed);

// Hands the readers of the comparison's flag an older one that is equal. A discard that tests the
// result of a comparison compares by itself.
uint32_t SimplifySerialComparison(
    CVorn4CSComparisonInstruction& comparison, CVorn4SSAMappingTable& table, bool& changed);

} // namespace Dovr3D
