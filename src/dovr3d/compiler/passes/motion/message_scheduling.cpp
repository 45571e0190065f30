#include "dovr3d/compiler/passes/motion/message_scheduling.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

bool IsSample(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::ChannelSerialSample ||
           instruction.GetKind() == EInstructionKind::ChannelParallelSample;
}

// Whether the message's answer takes long.
bool IsSlowMessage(const CVorn4LIRInstruction& instruction) {
    return IsSample(instruction) || instruction.IsDualOrImmediateBlockConstantLoad();
}

bool UsesFlags(const CVorn4LIRInstruction& instruction) {
    return instruction.GetFixedSourceCount() || instruction.GetFixedDestinationCount();
}

class CMessageScheduling {
public:
    CMessageScheduling(const SMessageSchedulingOptions& options, bool& changed)
        : options_(options), changed_(changed) {}

    uint32_t Initialize() {
        if (!definitions_.Resize(options_.registerCount) || !read_.Resize(options_.registerCount))
            return kOutOfMemory;
        std::ranges::fill(definitions_, kNotHere);
        return kSuccess;
    }

    uint32_t Schedule(CBlock& block) {
        block_ = &block;
        barrier_ = 0;
        sentRegisters_ = 0;
        read_.Clear();
        if (!ListInstructions())
            return kOutOfMemory;
        for (uint32_t place = 0; place < count_;) {
            const CVorn4LIRInstruction& instruction = Get(place);
            uint32_t next = place + 1;
            if (instruction.IsMarker()) {
                barrier_ = next;
            } else if (GoesUp(instruction)) {
                next = place + CountGroup(place);
                // The reads are noted before MoveUp puts other instructions in these places.
                NoteReads(place, next);
                MoveUp(place, next);
            } else if (instruction.GetKind() == EInstructionKind::RenderTargetWrite) {
                BringOperands(place);
            }
            NoteReads(place, next);
            place = next;
        }
        for (const CVorn4LIRInstruction* instruction : block.GetInstructions())
            Define(*instruction, kNotHere);
        return kSuccess;
    }

private:
    // A place is an instruction's number in the block, counted behind the phis.
    static constexpr uint32_t kNotHere = 0xFFFFFFFF;

    bool ListInstructions() {
        CInstructionList& instructions = block_->GetInstructions();
        if (!order_.Resize(instructions.GetCount()))
            return false;
        count_ = 0;
        for (auto position = instructions.Begin(); position != instructions.End(); ++position) {
            if (!(*position)->IsPhi())
                order_.GetElement(count_++) = position;
            Define(**position, count_);
        }
        return true;
    }

    const CVorn4LIRInstruction& Get(uint32_t place) const { return **order_.GetElement(place); }

    void NoteReads(uint32_t first, uint32_t last) {
        for (uint32_t place = first; place < last; ++place) {
            for (const uint32_t reg : Get(place).ReadRegisters())
                read_.SetBit(reg);
        }
    }

    // ---- From which place on a register holds its value

    void Define(const CVorn4LIRInstruction& instruction, uint32_t place) {
        for (const uint32_t reg : instruction.WrittenRegisters()) {
            if (definitions_.IsValidIndex(reg))
                definitions_.GetElement(reg) = place;
        }
    }
    // Answers kNotHere for a register that holds no value.
    uint32_t FindDefinition(uint32_t reg) const {
        if (!definitions_.IsValidIndex(reg) || definitions_.GetElement(reg) != kNotHere)
            return definitions_.GetElement(reg);
        return block_->live.in.IsSet(reg) || block_->live.flagsIn.IsSet(reg) ? 0 : kNotHere;
    }
    uint32_t FindDefinition(std::span<const uint32_t> registers, uint32_t place) const {
        for (const uint32_t reg : registers)
            place = std::max(place, FindDefinition(reg));
        return place;
    }

    // Puts the instructions from `first` up to `last` in front of the one at `place`, or those from
    // `place` up to `first` behind them, which is the same.
    void Rotate(uint32_t place, uint32_t first, uint32_t last) {
        CInstructionList& instructions = block_->GetInstructions();
        const CBlock::CPosition end = last < count_ ? order_.GetElement(last) : instructions.End();
        instructions.Splice(order_.GetElement(place), instructions, order_.GetElement(first), end);
        std::rotate(order_.begin() + place, order_.begin() + first, order_.begin() + last);
        for (uint32_t i = place; i < last; ++i)
            Define(Get(i), i + 1);
        changed_ = true;
    }

    // ---- What goes up

    bool GoesUp(const CVorn4LIRInstruction& instruction) {
        if (instruction.IsSplit())
            return true;
        if (sentRegisters_ >= options_.registerBudget / 2 || UsesFlags(instruction))
            return false;
        if (!IsSlowMessage(instruction))
            return instruction.IsJoin();
        sentRegisters_ += static_cast<uint32_t>(instruction.ReadRegisters().size());
        return true;
    }

    bool IsGrouped(uint32_t place) const {
        return options_.groupsSamples && Get(place).IsChannelSerialSample() &&
               Get(place).GetMessageGroup();
    }
    // How many samples belong to one instruction of the shader, from this one on.
    uint32_t CountGroup(uint32_t first) const {
        uint32_t count = 1;
        while (IsGrouped(first) && first + count < count_ &&
               Get(first + count).GetMessageGroup() == Get(first).GetMessageGroup())
            ++count;
        return count;
    }

    void MoveUp(uint32_t first, uint32_t last) {
        uint32_t place = barrier_;
        for (uint32_t i = first; i < last; ++i)
            place = FindDefinition(Get(i).ReadRegisters(), place);
        // The message must not part the samples of a group, one of whose answers it waits for.
        if (place && place < first)
            place += CountGroup(place - 1) - 1;
        if (place < first)
            Rotate(place, first, last);
    }

    // ---- What goes down

    void BringOperands(uint32_t place) {
        const CVorn4LIRInstruction& write = Get(place);
        for (uint32_t source = write.GetSourceCount(); source--;) {
            const uint32_t definition = FindDefinition(write.SourceRegisters(source), 0);
            if (definition && definition < place && GoesDown(Get(definition - 1)))
                Rotate(definition - 1, definition, place);
        }
    }

    bool GoesDown(const CVorn4LIRInstruction& instruction) const {
        // Messages that take long must stay up, and so must loads: the memory may have changed
        // below.
        constexpr SBlockContents kAllWrites = {true, true, true, true};
        const bool isMovable = instruction.IsPlainComputation() ||
                               (instruction.IsMoveImmediate() && !instruction.IsPredicated());
        return isMovable && !UsesFlags(instruction) && !instruction.IsJoin() &&
               !instruction.IsSplit() && !IsSlowMessage(instruction) &&
               instruction.CanMoveAcrossBarrier(kAllWrites) &&
               std::ranges::none_of(
                   instruction.WrittenRegisters(), [&](uint32_t reg) { return read_.IsSet(reg); });
    }

    const SMessageSchedulingOptions& options_;
    bool& changed_;

    CBlock* block_ = nullptr;
    Ktl::CDynamicArray<CBlock::CPosition, CAllocator> order_;
    uint32_t count_ = 0;
    Ktl::CDynamicArray<uint32_t, CAllocator> definitions_;
    // What the instructions before the present one read.
    CRegisterSet read_;
    // No instruction goes up beyond the last marker.
    uint32_t barrier_ = 0;
    // How many registers the messages of the block send.
    uint32_t sentRegisters_ = 0;
};

} // namespace

uint32_t ScheduleBlockInstructions(
    CVorn4LIRControlFlowGraph& graph, const SMessageSchedulingOptions& options, bool& changed) {
    CMessageScheduling scheduling(options, changed);
    uint32_t result = scheduling.Initialize();
    for (CBlock* block : graph.GetBlocks()) {
        if (Succeeded(result))
            result = scheduling.Schedule(*block);
    }
    return result;
}

} // namespace Dovr3D
