#include "dovr3d/compiler/passes/simplify/reader_redirection.h"

#include <algorithm>
#include <utility>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

bool IsDominatedBy(const CVorn4LIRBasicBlock* block, const CVorn4LIRBasicBlock& dominator) {
    while (block && block != &dominator && block->immediateDominator != block)
        block = block->immediateDominator;
    return block == &dominator;
}

class CReaderRedirection {
public:
    CReaderRedirection(CVorn4LIRBasicBlock& block, CRegisterSet& written)
        : block_(block), table_(block.GetSSAMappingTable()), written_(written) {}

    uint32_t Run();

private:
    uint32_t RedirectReaders(CVorn4LIRInstruction& write);
    uint32_t Redirect(CVorn4LIRInstruction& reader, CVorn4LIRInstruction& write);
    bool RunsBehind(const CVorn4LIRInstruction& reader, const CVorn4LIRInstruction& write) const;

    CVorn4LIRBasicBlock& block_;
    CVorn4SSAMappingTable& table_;
    CRegisterSet& written_;
};

uint32_t CReaderRedirection::Run() {
    for (CVorn4LIRInstruction* instruction : block_.GetInstructions()) {
        for (const uint32_t reg : instruction->WrittenRegisters()) {
            written_.SetBit(reg);
            if (!written_.IsSet(reg))
                return kOutOfMemory;
        }
        if (const uint32_t result = RedirectReaders(*instruction); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CReaderRedirection::RedirectReaders(CVorn4LIRInstruction& write) {
    if (write.IsPredicated() || write.GetDestinationCount() != 1 ||
        write.GetAddedSourceCount() != 1)
        return kSuccess;
    const auto registers = std::as_const(write).SourceRegisters(write.GetSourceCount() - 1);
    if (registers.empty())
        return kSuccess;
    const uint32_t old = registers[0];
    // Goes from the last reader to the first, as those that are redirected leave the list.
    for (uint32_t i = table_.GetUseCount(old); i--;) {
        CVorn4LIRInstruction& reader = *table_.GetUse(old, i);
        if (&reader == &write || !RunsBehind(reader, write))
            continue;
        if (const uint32_t result = Redirect(reader, write); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

bool CReaderRedirection::RunsBehind(
    const CVorn4LIRInstruction& reader, const CVorn4LIRInstruction& write) const {
    // Phis read at the end of other blocks. A reader that ignores the mask must not read what a
    // masked write left: in channels that are switched off that has only the old value.
    return !reader.IsPhi() && reader.GetDestinationCount() == 1 &&
           !written_.IsSet(reader.DestinationRegisters(0)[0]) &&
           (write.IsNoMask() || !reader.IsNoMask()) &&
           IsDominatedBy(reader.passState.block, block_);
}

uint32_t CReaderRedirection::Redirect(CVorn4LIRInstruction& reader, CVorn4LIRInstruction& write) {
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < reader.GetSourceCount() && Succeeded(result); ++i) {
        const bool isOldValue = i + reader.GetAddedSourceCount() >= reader.GetSourceCount();
        const uint8_t components =
            isOldValue ? reader.Source(i).neededMask : GetReadComponents(reader, i);
        const auto registers = reader.SourceRegisters(i);
        // The write leaves alone all components outside its write mask. What of the mask is alive
        // is not looked at: a component that was dead must not come to life.
        SReadSlot& old = write.Source(write.GetSourceCount() - 1);
        if (!components || (components & write.Destination(0).writeMask) ||
            old.count != write.Destination(0).count ||
            !std::ranges::equal(write.RegistersOf(old), registers))
            continue;
        // Perhaps nobody behind the write has needed these components of the old value yet.
        old.neededMask |= components;
        result = ReplaceReads(reader, registers, write.DestinationRegisters(0), table_);
    }
    return result;
}

} // namespace

uint32_t RedirectReadersAfterPartialWrite(CVorn4LIRControlFlowGraph& graph, CRegisterSet& written) {
    return VisitBlocksInOrder(graph,
        [&](CVorn4LIRBasicBlock& block) { return CReaderRedirection(block, written).Run(); });
}

} // namespace Dovr3D
