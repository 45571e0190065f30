#include "dovr3d/compiler/passes/messages/payload_placement.h"

#include <algorithm>

#include "containers/scattered_bit_set.h"
#include "dovr3d/compiler/backend/codegen/eu_register_allocator.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/pixel/render_target_write.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

bool IsComputation(const CVorn4LIRInstruction& instruction) {
    switch (instruction.GetKind()) {
    case EInstructionKind::ChannelSerialAlu:
    case EInstructionKind::ChannelParallelAlu:
        return true;
    case EInstructionKind::PixelAlu:
        return !instruction.Is(EPixelOpcode::SIMD_VORN6_SAMPLEINDEX);
    default:
        return instruction.IsReplicateComponent() || instruction.IsReplicateVector();
    }
}

// Whether the instruction can write its results into messages: as a whole, and without reading them
// again.
bool CanWriteMessages(const CVorn4LIRInstruction& instruction) {
    const size_t count = instruction.WrittenRegisters().size();
    if (!IsComputation(instruction) || !count ||
        count > std::size(instruction.passState.payloadRegisters) ||
        instruction.passState.payloadLength || instruction.GetFixedDestinationCount() ||
        instruction.IsPredicated() || instruction.HasPartialWrite() || instruction.IsExtendedMath())
        return false;
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        if (instruction.IsFixedRegisterWrittenSlot(i))
            return false;
    }
    return true;
}

// Whether the message can be sent values that were written into it in advance. Render-target writes
// that choose their samples read everything from registers.
bool TakesValues(const CVorn4LIRInstruction& message) {
    return message.GetKind() != EInstructionKind::RenderTargetWrite ||
           !static_cast<const CVorn6PSWriteRTInstruction&>(message).GetForm().hasOutputMask;
}

bool CanSaturate(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::ChannelSerialAlu &&
           GetAluOperation(static_cast<EAluOpcode>(instruction.GetOpcode())).resultType ==
               EUType::F;
}

// Walks each block from its end. A message chooses its registers and promises them to the values
// that it sends. Whoever computes such a value takes the promise up, unless somebody else turned
// out to need the value, too.
class CPayloadPlacement {
public:
    CPayloadPlacement(const CVorn4LIRControlFlowGraph& graph,
        const SPayloadPlacementOptions& options, CVorn4EURegisterAllocator& registers)
        : table_(*graph.GetKernel().ssa), registers_(registers),
          unit_(options.simdWidth == 4 ? 2 : 1),
          first_((options.leavesRoomForSpills ? kRegistersForSpills : 1) * unit_),
          end_(options.messageRegisterCount * unit_), registerCount_(options.registerCount) {}

    uint32_t Initialize() {
        if (first_ >= end_)
            return kInvalidRequest;
        registers_.SetLowerBound(first_);
        registers_.SetUpperBound(end_);
        return promises_.Resize(registerCount_) && taken_.Resize(end_) && receivers_.Resize(end_) &&
                       readLater_.Resize(registerCount_)
                   ? kSuccess
                   : kOutOfMemory;
    }
    ~CPayloadPlacement() { registers_.SetLowerBound(unit_); }

    uint32_t Place(CBlock& block) {
        registers_.SetWrappingCursor(first_);
        readLater_.Clear();
        if (!readLater_.SetBits(block.live.out))
            return kOutOfMemory;
        CInstructionList& instructions = block.GetInstructions();
        for (auto position = instructions.End(); position != instructions.Begin();)
            Visit(**--position);
        // Promises that nobody has taken up at the block's start are broken: their values were
        // computed in other blocks.
        BreakAllPromises();
        for (CVorn4LIRInstruction* instruction : instructions) {
            const uint32_t result = DropRegisters(*instruction);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

private:
    static constexpr uint32_t kRegistersForSpills = 4;

    // The promise of a register of a message to one of the values that the message sends.
    struct SPromise {
        CVorn4LIRInstruction* message;
        uint32_t position; // position of the value among all registers that the message reads
        uint32_t place;
        bool isSaturated;
    };

    bool IsPromised(uint32_t reg) const { return promises_.GetElement(reg).message; }
    void Break(uint32_t reg) {
        if (!IsPromised(reg))
            return;
        taken_.ClearBit(promises_.GetElement(reg).place);
        promises_.GetElement(reg) = {};
    }
    void BreakAllPromises() {
        for (const uint32_t place : taken_)
            Break(receivers_.GetElement(place));
    }

    void Visit(CVorn4LIRInstruction& instruction) {
        const SPassState& state = instruction.passState;
        const bool isMessage = state.payloadLength && !state.payloadRegisters[0];
        if (CanWriteMessages(instruction))
            KeepPromises(instruction);
        for (const uint32_t reg : instruction.WrittenRegisters()) {
            Break(reg);
            readLater_.ClearBit(reg);
        }
        // A value that is read here must stand in a register of its own.
        for (const uint32_t reg : instruction.ReadRegisters())
            Break(reg);
        if (isMessage)
            PlaceMessage(instruction);
        for (const uint32_t reg : instruction.ReadRegisters())
            readLater_.SetBit(reg);
    }

    // ---- Messages

    void PlaceMessage(CVorn4LIRInstruction& message) {
        const uint32_t length = message.passState.payloadLength;
        uint32_t& first = message.passState.payloadRegisters[0];
        if (length > end_ - first_) {
            // This message needs all message registers that there are, so nothing can be promised
            // to others.
            BreakAllPromises();
            first = unit_;
            return;
        }
        first = FindPlace(length);
        for (uint32_t i = 0; i < length && TakesValues(message); ++i) {
            const auto element = message.LocateMessageElement(i);
            if (element.isFound && CanPromise(message, element)) {
                const SReadSlot& slot = message.ReadSlots()[element.readSlot];
                const uint32_t reg = message.RegistersOf(slot)[element.index];
                promises_.GetElement(reg) = {
                    &message, slot.offset + element.index, first + i, element.isSaturated};
                taken_.SetBit(first + i);
                receivers_.GetElement(first + i) = reg;
            }
        }
    }

    bool CanPromise(const CVorn4LIRInstruction& message,
        const CVorn4LIRInstruction::SPayloadElement& element) const {
        constexpr uint32_t kPositions = 64; // as many as passState.preloadedPayload has bits
        const SReadSlot& slot = message.ReadSlots()[element.readSlot];
        if (slot.offset + element.index >= kPositions)
            return false;
        const uint32_t reg = message.RegistersOf(slot)[element.index];
        return promises_.IsValidIndex(reg) && !readLater_.IsSet(reg) &&
               std::ranges::count(message.ReadRegisters(), reg) == 1;
    }

    // Goes round the registers, so that each rests before it is written again.
    uint32_t FindPlace(uint32_t length) {
        uint32_t place = Search(registers_.GetWrappingCursor(), length);
        if (place == end_)
            place = Search(first_, length);
        if (place == end_) {
            BreakAllPromises();
            place = first_;
        }
        registers_.SetWrappingCursor(place);
        return registers_.AllocateWrapping(length);
    }
    uint32_t Search(uint32_t place, uint32_t length) const {
        place = (place + unit_ - 1) / unit_ * unit_;
        for (uint32_t free = 0; place + length <= end_ && free < length;) {
            if (!taken_.IsSet(place + free)) {
                ++free;
                continue;
            }
            place = (place + free + unit_) / unit_ * unit_;
            free = 0;
        }
        return place + length <= end_ ? place : end_;
    }

    // ---- Instructions that compute what is sent

    void KeepPromises(CVorn4LIRInstruction& instruction) {
        const auto written = instruction.WrittenRegisters();
        bool isSaturated = false;
        for (const uint32_t reg : written) {
            if (!IsPromised(reg))
                return;
            isSaturated |= promises_.GetElement(reg).isSaturated;
        }
        if (isSaturated && !CanSaturate(instruction))
            return;
        if (isSaturated)
            instruction.SetDestinationSaturate(0, true);
        for (size_t i = 0; i < written.size(); ++i) {
            const SPromise& promise = promises_.GetElement(written[i]);
            promise.message->passState.preloadedPayload |= uint64_t{1} << promise.position;
            instruction.passState.payloadRegisters[i] = promise.place;
        }
        instruction.passState.writesPayload = static_cast<uint32_t>(written.size());
    }

    uint32_t DropRegisters(CVorn4LIRInstruction& instruction) {
        if (!instruction.passState.preloadedPayload && !instruction.passState.writesPayload)
            return kSuccess;
        return instruction.ChangeOperands(table_, [&] {
            instruction.DropPreloadedRegisters();
            while (instruction.passState.writesPayload && !instruction.WrittenRegisters().empty())
                instruction.RemoveWrittenRegister(0);
        });
    }

    CVorn4SSAMappingTable& table_;
    CVorn4EURegisterAllocator& registers_;
    // How many places a register has. Four channels fill half a register: places are halves then,
    // and messages begin at whole registers.
    const uint32_t unit_;
    // Messages may take the places from `first_` up to `end_`.
    const uint32_t first_;
    const uint32_t end_;
    const uint32_t registerCount_;

    Ktl::CDynamicArray<SPromise, CAllocator> promises_;  // by register
    CRegisterSet taken_;                                 // the places of messages that are promised
    Ktl::CDynamicArray<uint32_t, CAllocator> receivers_; // by place: the register it is promised to
    // Registers that somebody needs behind the present instruction.
    Ktl::CScatteredBitSet<CAllocator> readLater_;
};

} // namespace

uint32_t PlaceMessagePayloads(CVorn4LIRControlFlowGraph& graph,
    const SPayloadPlacementOptions& options, CVorn4EURegisterAllocator& messageRegisters) {
    CPayloadPlacement placement(graph, options, messageRegisters);
    uint32_t result = placement.Initialize();
    for (CBlock* block : graph.GetBlocks()) {
        if (Succeeded(result))
            result = placement.Place(*block);
    }
    return result;
}

} // namespace Dovr3D
