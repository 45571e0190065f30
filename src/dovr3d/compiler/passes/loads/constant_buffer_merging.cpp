/*
 * Walks the dominator tree and lets one fetch bring the constants that several loads want from the
 * same block of constants. In each basic block a first pass lists the loads and widens the masks
 * of what they need. A second pass creates the fetches and notes where the loads' values are found
 * instead; it relies on masks that no longer grow. The entries in blocks_ work as a stack that
 * follows the walk, so that a fetch in a dominating basic block can serve a load too. The old
 * loads and their readers aren't changed here.
 */
#include "dovr3d/compiler/passes/loads/constant_buffer_merging.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/constant_place.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/dominator_walk.h"
#include "dovr3d/compiler/passes/loads/constant_index_folding.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CPosition = CBlock::CPosition;
using CMovement = CVorn4CommonDataMovementInstruction;

constexpr uint32_t kWidthOfHalfRegisters = 4;

// A load that can be merged with others.
struct SLoad {
    CPosition position;
    SConstantBufferBlockDesc constants{};
    // The registers in which readers find what the load brings: one, or those into which a split
    // cuts several.
    std::span<const uint32_t> results{};

    CMovement& GetInstruction() const { return static_cast<CMovement&>(**position); }
    // Loads without an index fill whole registers. One with an index brings the same constant to
    // both halves of a register, which count for themselves at width 4.
    uint32_t GetConstantsPerRegister() const {
        return constants.isIndirect || HasHalfRegisters() ? 1 : 2;
    }
    uint32_t GetRegistersPerConstant() const {
        return constants.isIndirect && HasHalfRegisters() ? 2 : 1;
    }

private:
    bool HasHalfRegisters() const {
        return GetInstruction().GetSimdWidth() == kWidthOfHalfRegisters;
    }
};

// Constants that one load fetches for several.
struct SConstantBlock {
    SConstantBufferBlockDesc constants;
    bool isLoaded = false;
    uint32_t firstElement = 0;
    uint32_t firstRegister = 0;

    // A load is held only as a whole: a mask of 0b0110 fits into 0b0111, but not into 0b0011.
    bool Holds(const SConstantBufferBlockDesc& load) const {
        return constants.IsSameBlock(load) && !(load.mask & ~constants.mask);
    }
};

class CConstantMerging {
public:
    CConstantMerging(CVorn4LIRControlFlowGraph& graph, const SConstantMergingOptions& options,
        CVorn4ShaderSymbolTable& symbols, CRegisterReplacements& replacements)
        : graph_(graph), options_(options), symbols_(symbols), replacements_(replacements),
          table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        // Constants that a block has loaded are there for all blocks that it dominates.
        return WalkDominatorTree(
            graph_,
            [&](CBlock& block) {
                // The count on entry marks where this basic block's own entries begin. Going back
                // to it on the way out drops them, since they don't dominate what the walk visits
                // next.
                return scopes_.Push(blockCount_) ? MergeLoads(block) : kOutOfMemory;
            },
            [&](CBlock&) { blockCount_ = scopes_.Pop(); });
    }

private:
    uint32_t MergeLoads(CBlock& block) {
        // Lists the block's loads before any is changed: the first load of a group fetches what all
        // of them need.
        loadCount_ = 0;
        for (CPosition position = block.GetInstructions().Begin();
             position != block.GetInstructions().End(); ++position) {
            SLoad load = {.position = position};
            uint32_t result = CanBeMerged(load) ? DescribeLoad(block, load) : kSuccess;
            if (Succeeded(result) && !load.results.empty())
                result = Collect(load);
            if (!Succeeded(result))
                return result;
        }
        // The list is in program order, so the first load that asks for an entry gets the fetch
        // right behind it, ahead of the other loads it serves.
        for (uint32_t i = 0; i < loadCount_; ++i) {
            const SLoad& load = loads_.GetElement(i);
            // Never null: Collect made sure of a holder, and masks have only grown since. It
            // needn't be the entry the load was collected for, as a newer one that was widened
            // later is found first.
            SConstantBlock& constants = *FindHolder(load.constants);
            uint32_t result = constants.isLoaded ? kSuccess : Fetch(block, load, constants);
            if (Succeeded(result))
                result = Replace(load, constants);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    // ---- Loads

    bool CanBeMerged(const SLoad& load) const {
        const CVorn4LIRInstruction& instruction = **load.position;
        if (!instruction.IsDualOrImmediateBlockConstantLoad() ||
            instruction.HasDynamicSurfaceIndex() || load.GetInstruction().HasDualOffsets())
            return false;
        return instruction.IsDualOrBlockConstantLoad() ? options_.mergesIndexedLoads
                                                       : options_.mergesDirectLoads;
    }

    // Leaves `load` without results when the load must stay as it is.
    uint32_t DescribeLoad(const CBlock& block, SLoad& load) const {
        const CMovement& instruction = load.GetInstruction();
        uint32_t result;
        if (instruction.IsDualOrBlockConstantLoad()) {
            const uint32_t source = instruction.HasMessageHeader();
            const SReadSlot& index = instruction.Source(source);
            // The fetch gets its index as a register number and a swizzle, nothing more. An
            // operand with a subregister or a scalar region couldn't be carried over.
            if (index.count != 1 || index.isScalar || index.isReplicatedVector || index.subRegister)
                return kSuccess;
            result = instruction.FillConstantBlockAccess(options_.indexedBlockSize,
                instruction.SourceRegisters(source)[0], index.swizzle, load.constants);
            // Folding changes the offset, so the range is worked out from it only afterwards.
            FoldConstantIndex(table_, load.constants);
            if (Succeeded(result))
                result = instruction.FillConstantRange(
                    options_.indexedBlockSize, load.constants.offset, load.constants);
        } else {
            result = instruction.FillConstantAccess(options_.directBlockSize, load.constants);
        }
        // A load that runs into the next block of constants stays as it is.
        const auto registerCount = static_cast<uint32_t>(std::popcount(load.constants.mask)) *
                                   load.GetRegistersPerConstant();
        // Both sides count registers: with an index at width 4, two constants in the mask stand
        // for four registers written.
        if (Succeeded(result) && registerCount == instruction.Destination(0).count)
            load.results = FindResults(block, load);
        return result;
    }

    // A load of one register gives its result itself. With several, the split right behind it must
    // cut exactly these registers into one part each; otherwise the span is empty and the load
    // isn't merged.
    std::span<const uint32_t> FindResults(const CBlock& block, const SLoad& load) const {
        const auto loaded = load.GetInstruction().DestinationRegisters(0);
        // Without an index the value may end up in the upper half of a merged register, which only
        // readers of single elements can follow. With an index it never does.
        if (loaded.size() == 1)
            return load.constants.isIndirect || IsReadByElement(loaded[0])
                       ? loaded
                       : std::span<const uint32_t>();
        CPosition next = load.position;
        // The neighbour has to be looked up before any fetch goes in, because Fetch places its
        // instructions between a load and its split.
        if (++next == block.GetInstructions().End() || !(*next)->IsSplit())
            return {};
        const CVorn4LIRInstruction& split = **next;
        const bool cutsAll = std::ranges::equal(split.ReadRegisters(), loaded) &&
                             split.GetDestinationCount() == loaded.size();
        return cutsAll ? split.WrittenRegisters() : std::span<const uint32_t>();
    }

    // Whoever reads a single element can as well read it from the register's upper half.
    bool IsReadByElement(uint32_t reg) const {
        for (uint32_t i = 0; i < table_.GetUseCount(reg); ++i) {
            const CVorn4LIRInstruction& reader = *table_.GetUse(reg, i);
            for (const SReadSlot& slot : reader.ReadSlots()) {
                const bool reads = std::ranges::find(reader.RegistersOf(slot), reg) !=
                                   reader.RegistersOf(slot).end();
                if (reads && !slot.isScalar && !slot.isReplicatedVector)
                    return false;
            }
        }
        return true;
    }

    // ---- Blocks of constants. The newest stand last: those of the basic block that is visited.

    SConstantBlock* FindHolder(const SConstantBufferBlockDesc& load) {
        for (uint32_t i = blockCount_; i--;) {
            if (blocks_.GetElement(i).Holds(load))
                return &blocks_.GetElement(i);
        }
        return nullptr;
    }

    // Loads are listed even when an entry already covers them, since the second pass still has to
    // redirect their readers.
    uint32_t Collect(const SLoad& load) {
        if (!loads_.SetElement(loadCount_, load))
            return kOutOfMemory;
        ++loadCount_;
        if (FindHolder(load.constants))
            return kSuccess;
        // Stops at this basic block's own entries. Those of dominating ones have been fetched with
        // the mask they had: if 0b0011 was fetched there, a load of 0b0100 gets a new entry here.
        for (uint32_t i = blockCount_; i-- > scopes_.Top();) {
            SConstantBufferBlockDesc& collected = blocks_.GetElement(i).constants;
            if (collected.IsSameBlock(load.constants)) {
                collected.mask |= load.constants.mask;
                return kSuccess;
            }
        }
        if (!blocks_.SetElement(blockCount_, {.constants = load.constants}))
            return kOutOfMemory;
        ++blockCount_;
        return kSuccess;
    }

    // ---- The load that serves the others

    uint32_t Fetch(CBlock& block, const SLoad& load, SConstantBlock& constants) {
        const uint32_t mask = constants.constants.mask;
        constants.isLoaded = true;
        constants.firstElement = static_cast<uint32_t>(std::countr_zero(mask));
        // The fetch spans gaps in the mask: 0b1010 starts at element 1 and counts 3 constants,
        // which with an index become 4. Without one, at two constants per register, 3 take (3 + 1)
        // / 2 = 2 registers.
        uint32_t count = static_cast<uint32_t>(std::bit_width(mask)) - constants.firstElement;
        // There is a message for four constants, but none for three.
        if (load.constants.isIndirect && count == 3)
            count = 4;
        const uint32_t perRegister = load.GetConstantsPerRegister();
        const uint32_t registerCount =
            (count + perRegister - 1) / perRegister * load.GetRegistersPerConstant();
        // Built from the lowest element of the whole group, which may lie in front of what this
        // load reads.
        const int32_t offset = GetConstantOffset({constants.constants.row, constants.firstElement},
            load.constants.isIndirect ? options_.indexedBlockSize : options_.directBlockSize);

        // The load that comes first may already bring all that is needed.
        if (offset == load.constants.offset && registerCount <= load.results.size()) {
            // Replace counts up from this register, so it relies on results with consecutive
            // numbers. At two constants per register a mask of 0b11 needs one register, so a first
            // load at element 0 serves as it is.
            constants.firstRegister = load.results[0];
            return kSuccess;
        }
        CMovement* fetch;
        uint32_t result = CreateFetch(load, offset, registerCount, fetch);
        if (!Succeeded(result))
            return result;
        constants.firstRegister = fetch->DestinationRegisters(0)[0];
        // Fetch and split both go in front of this same position, which puts them behind the load
        // in the order in which they depend on each other.
        CPosition behind = load.position;
        ++behind;
        result = block.InsertNewInstruction(behind, fetch);
        if (!Succeeded(result) || registerCount == 1)
            return result;

        CVorn4CommonSplitInstruction* split;
        result = CVorn4CommonSplitInstruction::Create(block.GetPool(), block.GetKernel().descriptor,
            ECommonOpcode::CHANNELSPLITREG, fetch->GetSimdWidth(),
            {.registersPerPart = 1, .registerCount = registerCount}, split);
        if (!Succeeded(result))
            return result;
        // Taken from the fetch, whose flags can differ from the load's, so that the split writes
        // the same channels.
        split->SetFlags(fetch->GetFlags());
        split->CopyWrittenToSource(*fetch, 0, 0);
        symbols_.TakeVirtualRegisters(split->WrittenRegisters());
        constants.firstRegister = split->WrittenRegisters()[0];
        return block.InsertNewInstruction(behind, split);
    }

    uint32_t CreateFetch(
        const SLoad& load, int32_t offset, uint32_t registerCount, CMovement*& out) {
        constexpr uint32_t kVector = 4;
        constexpr uint32_t kLongShader = 65536;
        const CMovement& first = load.GetInstruction();
        const bool isVector = registerCount == kVector * load.GetRegistersPerConstant();
        ECommonOpcode opcode = first.GetCommonOpcode();
        if (opcode == ECommonOpcode::LOADDUALCONSTANT_SAMPLER && isVector &&
            options_.shaderInstructionCount >= kLongShader)
            opcode = ECommonOpcode::LOADDUALCONSTANT;
        const uint32_t result = CMovement::Create(*graph_.GetKernel().pool,
            graph_.GetKernel().descriptor, opcode, first.GetSimdWidth(), registerCount, out);
        if (!Succeeded(result))
            return result;
        out->NumberWrittenRegisters(symbols_);
        symbols_.TakeVirtualRegisters(out->DestinationRegisters(0));
        // Asks the new instruction, since the changed opcode may want a header that the first load
        // doesn't have. The thread's own header is used then.
        if (out->HasMessageHeader()) {
            if (first.HasMessageHeader())
                out->CopySource(first, 0, 0);
            else
                out->SourceRegisters(0)[0] = symbols_.threadHeader.Get();
        }
        if (load.constants.isIndirect) {
            const uint32_t source = out->HasMessageHeader();
            // This register belongs to the offset with the folded constants. The other one,
            // indexRegister, may have been traced further over copies and serves for comparing.
            out->SourceRegisters(source)[0] = load.constants.loadIndexRegister;
            out->Source(source).swizzle = load.constants.indexSwizzle;
        }
        out->SetConstantBuffer(first.GetConstantBuffer());
        out->SetImmediate(0, static_cast<uint32_t>(offset));
        // With an index each vertex has constants of its own, and keeps them when it leaves a loop.
        out->SetFlags(load.constants.isIndirect ? first.GetFlags() : uint32_t{kNoMask});
        return kSuccess;
    }

    // ---- Readers

    uint32_t Replace(const SLoad& load, const SConstantBlock& constants) {
        // Counted from the fetch's first element. With firstElement 1 and two constants per
        // register, a load of 0b1000 gives 2: one register further on, lower half. A load of
        // 0b0100 gives 1: the first register, upper half.
        const uint32_t element =
            static_cast<uint32_t>(std::countr_zero(load.constants.mask)) - constants.firstElement;
        const uint32_t perRegister = load.GetConstantsPerRegister();
        uint32_t reg =
            constants.firstRegister + element / perRegister * load.GetRegistersPerConstant();
        for (const uint32_t replaced : load.results) {
            const bool isUpperHalf = element % perRegister != 0;
            // Where the first load serves its group itself, its registers would replace
            // themselves, so they get no entry.
            if (reg != replaced &&
                !replacements_.SetElement(
                    replaced, {.isReplaced = true, .isUpperHalf = isUpperHalf, .reg = reg}))
                return kOutOfMemory;
            ++reg;
        }
        return kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    const SConstantMergingOptions& options_;
    CVorn4ShaderSymbolTable& symbols_;
    CRegisterReplacements& replacements_;
    CVorn4SSAMappingTable& table_;

    // The loads of the basic block that is visited.
    Ktl::CDynamicArray<SLoad, CAllocator> loads_;
    // Tells how much of the array is valid; entries of earlier basic blocks may remain behind it.
    uint32_t loadCount_ = 0;
    Ktl::CDynamicArray<SConstantBlock, CAllocator> blocks_;
    uint32_t blockCount_ = 0;
    // How many blocks of constants there were when the walk came to each basic block.
    Ktl::CStack<uint32_t, CAllocator> scopes_;
};

} // namespace

// Returns a status, not a number of merged loads. The kernel's mapping table must exist, as it is
// dereferenced at once. After a failure, fetches may already stand in the graph and replacements
// be noted in part.
uint32_t MergeConstantBufferLoads(CVorn4LIRControlFlowGraph& graph,
    const SConstantMergingOptions& options, CVorn4ShaderSymbolTable& symbols,
    CRegisterReplacements& replacements) {
    return CConstantMerging(graph, options, symbols, replacements).Run();
}

} // namespace Dovr3D
