#include "dovr3d/compiler/passes/simplify/copy_widening.h"

#include <algorithm>
#include <utility>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"

namespace Dovr3D {

namespace {

class CCopyWidening {
public:
    CCopyWidening(const CKernelFunctions& functions, ECopyWidening widening, uint32_t simdWidth)
        : functions_(functions), widening_(widening), simdWidth_(simdWidth) {}

    uint32_t Run(uint32_t registerCount);

private:
    void RecordReadWidths(const CVorn4LIRInstruction& instruction);
    void PropagatePhiWidths(CVorn4LIRBasicBlock& block);
    uint32_t WidenCopies(CVorn4LIRBasicBlock& block);
    struct SGroup {
        uint32_t count = 0;
        uint32_t simdWidth = 0;
    };
    // Finds single copies, from the position on, that together copy what is read as a group.
    // Answers an empty group when one of them is missing.
    SGroup FindGroup(CVorn4LIRBasicBlock& block, CVorn4LIRBasicBlock::CPosition position) const;
    // Puts one copy in the place of the group that begins at the position, which goes behind it.
    uint32_t WidenGroup(
        CVorn4LIRBasicBlock& block, const SGroup& group, CVorn4LIRBasicBlock::CPosition& position);

    void Raise(uint32_t reg, uint32_t width);

    // Calls visit(block, whether its copies may be widened) against the order of the code, in which
    // widths go from results to sources: without loops they get all the way in one walk.
    template <class Visit>
    void ForEachBlock(Visit visit) const {
        for (CVorn4KernelFunction* function : functions_) {
            if (!function)
                continue;
            const CVorn4LIRControlFlowGraph& graph = function->GetGraph();
            for (uint32_t i = graph.GetBlockCount(); i-- > 0;) {
                CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(i);
                visit(block, widening_ == ECopyWidening::All ||
                                 (!function->IsMainProgram() && &block == graph.exit));
            }
        }
    }

    const CKernelFunctions& functions_;
    const ECopyWidening widening_;
    const uint32_t simdWidth_;
    // For each register how many registers the widest source has that reads it.
    Ktl::CDynamicArray<uint8_t, CAllocator> widths_;
    bool hasChanged_ = false;
    bool hasFailed_ = false;
};

uint32_t CCopyWidening::Run(uint32_t registerCount) {
    if (registerCount && !widths_.Resize(registerCount))
        return kOutOfMemory;
    ForEachBlock([&](CVorn4LIRBasicBlock& block, bool) {
        for (const CVorn4LIRInstruction* instruction : block.GetInstructions())
            RecordReadWidths(*instruction);
    });

    uint32_t result = kSuccess;
    do {
        do {
            hasChanged_ = false;
            ForEachBlock([&](CVorn4LIRBasicBlock& block, bool) { PropagatePhiWidths(block); });
        } while (hasChanged_);
        ForEachBlock([&](CVorn4LIRBasicBlock& block, bool isCandidate) {
            if (isCandidate && Succeeded(result))
                result = WidenCopies(block);
            PropagatePhiWidths(block);
        });
    } while (hasChanged_ && Succeeded(result));
    return hasFailed_ ? kOutOfMemory : result;
}

void CCopyWidening::Raise(uint32_t reg, uint32_t width) {
    const auto newWidth = static_cast<uint8_t>(std::min(width, 0xFFu));
    if (widths_.GetElement(reg) >= newWidth)
        return;
    hasFailed_ |= !widths_.SetElement(reg, newWidth);
    hasChanged_ |= !hasFailed_;
}

void CCopyWidening::RecordReadWidths(const CVorn4LIRInstruction& instruction) {
    for (const SReadSlot& slot : instruction.ReadSlots()) {
        for (const uint32_t reg : instruction.RegistersOf(slot))
            Raise(reg, slot.count);
    }
}

void CCopyWidening::PropagatePhiWidths(CVorn4LIRBasicBlock& block) {
    for (const CVorn4LIRInstruction* phi : block.GetPhis()) {
        const uint32_t width = widths_.GetElement(phi->WrittenRegisters()[0]);
        for (const uint32_t reg : phi->ReadRegisters())
            Raise(reg, width);
    }
}

bool IsSingleCopy(const CVorn4LIRInstruction& instruction) {
    return instruction.IsCopy() && instruction.Is(ECommonOpcode::COPYREG) &&
           !instruction.passState.isDead && instruction.Destination(0).count == 1 &&
           instruction.Source(0).count == 1 && !instruction.Source(0).isScalar &&
           !instruction.Source(0).isReplicatedVector;
}

// Whether the copy of register `index` continues what the first one began.
bool Continues(
    const CVorn4LIRInstruction& copy, const CVorn4LIRInstruction& first, uint32_t index) {
    return IsSingleCopy(copy) && copy.GetSimdWidth() == first.GetSimdWidth() &&
           copy.GetFlags() == first.GetFlags() &&
           copy.DestinationRegisters(0)[0] == first.DestinationRegisters(0)[0] + index &&
           copy.SourceRegisters(0)[0] == first.SourceRegisters(0)[0] + index;
}

CCopyWidening::SGroup CCopyWidening::FindGroup(
    CVorn4LIRBasicBlock& block, CVorn4LIRBasicBlock::CPosition position) const {
    const CVorn4LIRInstruction& first = **position;
    if (!IsSingleCopy(first))
        return {};
    SGroup group = {.count = widths_.GetElement(first.DestinationRegisters(0)[0]),
        .simdWidth = first.GetSimdWidth()};
    for (uint32_t i = 1; i < group.count; ++i) {
        if (++position == block.GetInstructions().End() || !Continues(**position, first, i))
            return {};
        const CVorn4LIRInstruction& copy = **position;
        // A value of sixteen channels has its upper half in every other register.
        const bool isUpper = !first.IsUpperHalf() && copy.GetQuarter() == first.GetQuarter() + 1;
        if (i == 1 && isUpper)
            group.simdWidth = simdWidth_;
        const bool isUpperPlace = group.simdWidth != first.GetSimdWidth() && i % 2;
        if (isUpperPlace ? !isUpper : !CoverSameChannels(copy, first))
            return {};
    }
    return group.count > 1 ? group : SGroup();
}

uint32_t CCopyWidening::WidenCopies(CVorn4LIRBasicBlock& block) {
    CInstructionList& instructions = block.GetInstructions();
    // A widened copy reads a group itself, so the copies that wrote its sources come next.
    for (bool hasWidened = true; std::exchange(hasWidened, false);) {
        for (auto position = instructions.Begin(); position != instructions.End();) {
            const SGroup group = FindGroup(block, position);
            if (!group.count) {
                ++position;
                continue;
            }
            const uint32_t result = WidenGroup(block, group, position);
            if (!Succeeded(result))
                return result;
            hasWidened = true;
        }
    }
    return kSuccess;
}

uint32_t CCopyWidening::WidenGroup(
    CVorn4LIRBasicBlock& block, const SGroup& group, CVorn4LIRBasicBlock::CPosition& position) {
    const CVorn4LIRInstruction& first = **position;
    const uint32_t source = first.SourceRegisters(0)[0];
    CVorn4LIRInstruction* copy;
    const uint32_t result = block.InsertCopy(CVorn4LIRBasicBlock::ECopy::Register, group.simdWidth,
        group.count, first.DestinationRegisters(0)[0], source, position, copy);
    if (!Succeeded(result))
        return result;
    CopyPassState(first, *copy);
    for (uint32_t i = 0; i < group.count; ++i) {
        auto single = position++;
        block.RemoveInstruction(single);
        Raise(source + i, group.count);
    }
    return kSuccess;
}

} // namespace

uint32_t WidenCopies(const CKernelFunctions& functions, ECopyWidening widening,
    uint32_t registerCount, uint32_t simdWidth) {
    return CCopyWidening(functions, widening, simdWidth).Run(registerCount);
}

} // namespace Dovr3D
