#include "dovr3d/compiler/passes/messages/accumulator_forwarding.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

class CAccumulatorForwarding {
public:
    explicit CAccumulatorForwarding(CBlock& block)
        : block_(block), table_(block.GetSSAMappingTable()) {}

    // Goes from the block's end to its start: the instructions behind have decided by then whether
    // they need the accumulator.
    uint32_t Run() {
        CBlock::CPosition position = block_.GetInstructions().End();
        while (position != block_.GetInstructions().Begin()) {
            --position;
            if (!FindReaders(position))
                continue;
            const uint32_t result = Connect(**position);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

private:
    // Whether additions behind the instruction read its result, nobody else does, and the
    // accumulator keeps it until the last of them.
    bool FindReaders(CBlock::CPosition position) {
        const CVorn4LIRInstruction& producer = **position;
        if (!producer.IsFusableAddOrMultiply() || !producer.Destination(0).count)
            return false;
        const auto result = producer.DestinationRegisters(0);
        const uint32_t readerCount = table_.GetUseCount(result[0]);
        const bool isNeededBehind = std::ranges::any_of(result, [&](uint32_t reg) {
            return block_.live.out.IsSet(reg) || table_.GetUseCount(reg) != readerCount;
        });
        readers_.Delete();
        if (isNeededBehind || !readerCount)
            return false;
        while (++position != block_.GetInstructions().End()) {
            CVorn4LIRInstruction& instruction = **position;
            if (table_.IsUse(result[0], &instruction)) {
                if (!CanReadAccumulator(instruction, producer) || !readers_.Append(&instruction))
                    return false;
                if (readers_.GetSize() == readerCount)
                    return true;
            }
            if (instruction.ClobbersAccumulator() || instruction.passState.writesAccumulator)
                return false;
        }
        return false;
    }

    // Whether the reader can take the result from the accumulator, as its first source. Exchanges
    // its sources, if need be.
    static bool CanReadAccumulator(
        CVorn4LIRInstruction& reader, const CVorn4LIRInstruction& producer) {
        const auto result = producer.DestinationRegisters(0);
        return reader.IsFusableAdd() && reader.GetSimdWidth() == producer.GetSimdWidth() &&
               reader.GetQuarter() == producer.GetQuarter() &&
               reader.MoveRegisterToFirstSource(result[0]) && !reader.Source(0).isScalar &&
               !reader.Source(0).isReplicatedVector &&
               std::ranges::equal(reader.SourceRegisters(0), result);
    }

    uint32_t Connect(CVorn4LIRInstruction& producer) {
        for (CVorn4LIRInstruction* reader : readers_) {
            reader->passState.sourceIsAccumulator[0] = true;
            const uint32_t result =
                reader->ChangeOperands(table_, [&] { reader->DropRegisters(reader->Source(0)); });
            if (!Succeeded(result))
                return result;
        }
        producer.passState.writesAccumulator = true;
        return producer.ChangeOperands(
            table_, [&] { producer.DropRegisters(producer.Destination(0)); });
    }

    CBlock& block_;
    CVorn4SSAMappingTable& table_;
    Ktl::CDynamicArray<CVorn4LIRInstruction*, CAllocator> readers_;
};

} // namespace

uint32_t ForwardThroughAccumulator(CVorn4LIRControlFlowGraph& graph) {
    uint32_t result = kSuccess;
    for (CBlock* block : graph.GetBlocks()) {
        if (Succeeded(result))
            result = CAccumulatorForwarding(*block).Run();
    }
    return result;
}

} // namespace Dovr3D
