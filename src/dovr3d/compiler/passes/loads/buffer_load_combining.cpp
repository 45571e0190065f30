/*
 * Replaces loads of a block that read the same buffer at addresses a constant apart by one load
 * that fetches all their elements. The loads are first gathered into groups by buffer, traced base
 * address and flags; after that, each group of two or more is rewritten. The combined load goes in
 * front of the group's first load, and moves in the place of every old load collect its element
 * from the shared answer. The old destination registers are kept, so their readers need no change.
 */
#include "dovr3d/compiler/passes/loads/buffer_load_combining.h"

#include <algorithm>

#include "containers/dynamic_array.h"
#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_parallel/buffer_elements_load.h"
#include "dovr3d/compiler/lir/channel_parallel/sample.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CPosition = CBlock::CPosition;
using CCombinedLoad = CVorn4CPBufferElementsLoadInstruction;
using enum EParallelOpcode;

constexpr uint32_t kComponents = 4;

// All that must agree for loads to share a message. The constant part of the address is left out,
// as it may differ, and the flags are included because the new instructions take them over.
struct SLoadBufferBlockKey {
    uint32_t buffer = 0;
    SComponent base;
    uint32_t flags = 0;

    bool operator==(const SLoadBufferBlockKey&) const = default;
};

// The loads that one message serves, in the order of their block.
struct SLoadBufferBlock {
    SLoadBufferBlockKey key;
    uint32_t loadCount = 0;
    std::array<uint32_t, SBufferElements::kCount> offsets{};
    std::array<CPosition, SBufferElements::kCount> positions{};
};

bool IsCombinable(const CVorn4LIRInstruction& instruction) {
    // The kind is tested before the cast, so the order of the tests matters. A surface index known
    // only at run time is refused because the key holds a plain resource index.
    return instruction.IsBufferLoad() && instruction.GetSimdWidth() == CCombinedLoad::kWidth &&
           static_cast<const CVorn4CPSampleInstruction&>(instruction).ReadsBuffer() &&
           !instruction.HasDynamicSurfaceIndex() && IsPlainRegister(instruction, 0);
}

// The constant that the arithmetic adds to its first source, if that is all it does. A move adds 0.
std::optional<uint32_t> GetAddedConstant(const CVorn4LIRInstruction& alu) {
    if (alu.Is(IMOV) || alu.Is(FMOV))
        return 0;
    if (alu.Is(IADD_I) || alu.Is(UADD_I))
        return alu.GetImmediate(0);
    if (alu.Is(IADD) && alu.IsImmediate(1) && !alu.Source(1).count)
        return alu.GetImmediate(1);
    return std::nullopt;
}

// Follows the address back through the moves and the added constants of the load's block. Answers
// what is left of it, and in `offset` what was added to that.
SComponent TraceLoadAddress(
    const CBlock& block, const CVorn4LIRInstruction& load, uint32_t& offset) {
    // At each step the load's address equals `place` plus `offset`. The walk may therefore stop
    // anywhere; stopping early only means that fewer loads are found to share a base.
    SComponent place = {load.SourceRegisters(0)[0], GetSelector(load.Source(0).swizzle, 0)};
    offset = 0;
    for (uint32_t steps = 0; steps < kLongestChain; ++steps) {
        const CVorn4LIRInstruction* const writer =
            block.GetSSAMappingTable().GetInstruction(place.reg);
        if (!writer || writer->passState.block != &block)
            break;
        if (writer->IsForwardableCopy()) {
            place.reg = *GetCopiedRegister(*writer, place.reg);
            continue;
        }
        if (writer->GetKind() != EInstructionKind::ChannelParallelAlu)
            break;
        const auto component = static_cast<uint8_t>(1u << place.component);
        // A partial write leaves some components to an older value. If the wanted one is among
        // them, nothing was added to it here, and the search goes on in that older register with
        // the same component.
        if (const auto kept = GetKeptValue(*writer, component); !kept.empty()) {
            place.reg = kept[0];
            continue;
        }
        const std::optional<uint32_t> added = GetAddedConstant(*writer);
        if (!added || !IsPlainResult(*writer) || !IsPlainRegister(*writer, 0) ||
            !(writer->Destination(0).GetEffectiveMask() & component))
            break;
        // The sum wraps at 32 bits, so negative constants work too: 16 and then 0xFFFFFFFC, which
        // is -4, give 12. The swizzle may change the component: if x of the result is read from y,
        // the search goes on with component 1.
        offset += *added;
        place = {
            writer->SourceRegisters(0)[0], GetSelector(writer->Source(0).swizzle, place.component)};
    }
    return place;
}

class CBufferLoadCombining {
public:
    CBufferLoadCombining(CBlock& block, CVorn4ShaderSymbolTable& symbols)
        : block_(block), symbols_(symbols) {}

    uint32_t Run() {
        CInstructionList& instructions = block_.GetInstructions();
        // Gathering ends before anything is changed, so every address is traced through the block
        // as it was. A load belongs to one group only, so rewriting a group removes no instruction
        // whose position another group holds.
        for (CPosition position = instructions.Begin(); position != instructions.End();
             ++position) {
            if (IsCombinable(**position) && !Gather(position))
                return kOutOfMemory;
        }
        uint32_t result = kSuccess;
        for (SLoadBufferBlock& group : groups_) {
            if (Succeeded(result) && group.loadCount > 1)
                result = Combine(group);
        }
        return result;
    }

private:
    // False when memory ran out.
    bool Gather(const CPosition& position) {
        const auto& load = static_cast<const CVorn4CPSampleInstruction&>(**position);
        uint32_t offset;
        const SLoadBufferBlockKey key = {
            load.GetResourceIndex(), TraceLoadAddress(block_, load, offset), load.GetFlags()};
        // A full group is passed over, and the next load with the same key starts another one.
        SLoadBufferBlock* const group = std::ranges::find_if(groups_, [&](const auto& other) {
            return other.key == key && other.loadCount < SBufferElements::kCount;
        });
        // The places of loads not yet found repeat the first offset, so a group that stays small
        // still asks only for an address that the block reads anyway.
        if (group == groups_.end())
            return groups_.Append({key, 1, {offset, offset, offset, offset}, {position}});
        group->offsets[group->loadCount] = offset;
        group->positions[group->loadCount++] = position;
        return true;
    }

    // Inserts the instructions that `write` gives to its builder in front of the position.
    template <class Write>
    uint32_t Insert(const CPosition& position, uint32_t flags, Write write) {
        CVorn4LIRInstructionList* list;
        const uint32_t created = CVorn4LIRInstructionList::Create(block_.GetPool(), list);
        if (!Succeeded(created))
            return created;
        CLirBuilder b(*list, block_.GetKernel().descriptor,
            {.width = CCombinedLoad::kWidth, .flags = flags, .isChannelParallel = true});
        write(b);
        // Nothing more is inserted once the builder has failed, be it in `write` or at an earlier
        // insertion. The list is still released below.
        for (CVorn4LIRInstruction* instruction : *list) {
            if (!b.HasSucceeded())
                break;
            // The block's reference comes on top of that of the temporary list, which goes away at
            // the end.
            instruction->IncRefCount();
            instruction->passState.block = &block_;
            b.Report(block_.InsertNewInstruction(position, instruction));
        }
        SafeRelease(list);
        return b.GetResult();
    }

    uint32_t Combine(SLoadBufferBlock& group) {
        const SLoadBufferBlockKey& key = group.key;
        // Both sources of the new load are defined at its place: the header belongs to the first
        // load itself, and the base is what that load's own address was traced back to.
        const SLirOperand header = Regs((*group.positions[0])->SourceRegisters(1));
        const uint32_t answer = symbols_.TakeVirtualRegisters(kComponents);
        const uint32_t parts = symbols_.TakeVirtualRegisters(kComponents);
        uint32_t result = Insert(group.positions[0], key.flags, [&](const CLirBuilder& b) {
            if (auto* load = b.Add<CCombinedLoad>({Reg(answer)},
                    {Reg(key.base.reg).Component(key.base.component), header},
                    SBufferElements{key.buffer, group.offsets}))
                load->NumberWrittenRegisters(symbols_);
            // The answer is ordered by component, not by element: part i holds component i of all
            // elements, and element e stands in component e of each part.
            b.Split(ECommonOpcode::CHANNELSPLITREG,
                {Reg(parts), Reg(parts + 1), Reg(parts + 2), Reg(parts + 3)}, Reg(answer));
        });
        for (uint32_t i = 0; i < group.loadCount && Succeeded(result); ++i) {
            const uint32_t destination = (*group.positions[i])->DestinationRegisters(0)[0];
            // The place behind the load must be found before the load is removed. The removal
            // comes before the insertion, so the destination isn't defined twice. If the group's
            // next load follows directly, the moves go in front of it and its position stays
            // usable.
            CPosition behind = group.positions[i];
            ++behind;
            block_.RemoveInstruction(group.positions[i]);
            result = Insert(behind, key.flags,
                [&](const CLirBuilder& b) { CollectElement(b, destination, parts, i); });
        }
        return result;
    }

    // Moves one component of each of the parts into the destination. Each move has a result of its
    // own, which also keeps the components that the moves before it have written.
    void CollectElement(
        const CLirBuilder& b, uint32_t destination, uint32_t parts, uint32_t element) {
        uint32_t collected = symbols_.TakeVirtualRegisters();
        // This move has no mask; the later ones replace y, z and w with the masks 2, 4 and 8. For
        // element 2 all four moves read z, from `parts` to `parts + 3`.
        b.Alu(IMOV, Reg(collected), Reg(parts).Component(element));
        for (uint32_t i = 1; i < kComponents; ++i) {
            // The last move, with i = 3, writes the old load's destination, so the complete value
            // appears under the register that its readers know.
            const uint32_t next =
                i + 1 < kComponents ? symbols_.TakeVirtualRegisters() : destination;
            CVorn4LIRInstruction* const move =
                b.Alu(IMOV, Reg(next).Masked(1u << i), Reg(parts + i).Component(element));
            if (!move)
                return;
            move->AddPartialWriteSources();
            // The source for the old value exists only after AddPartialWriteSources. It is pointed
            // at the result of the move before, while `collected` advances to this one, so the
            // moves form a chain.
            move->RegistersOf(*move->FindOldValue(0))[0] = std::exchange(collected, next);
        }
    }

    CBlock& block_;
    CVorn4ShaderSymbolTable& symbols_;
    Ktl::CDynamicArray<SLoadBufferBlock, CAllocator> groups_;
};

} // namespace

// Each block gets a combiner of its own, so loads of different blocks are never joined. The first
// failure ends the pass, and blocks already rewritten stay so.
uint32_t CombineBufferLoads(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols) {
    for (CBlock* block : graph.GetBlocks()) {
        const uint32_t result = CBufferLoadCombining(*block, symbols).Run();
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
