#include "dovr3d/compiler/passes/registers/interference_builder.h"

#include <algorithm>
#include <utility>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/registers/register_moves.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kNoRegister = 0xFFFFFFFF;

// The slots of the sources that the code names, without the old contents of destinations.
std::span<const SReadSlot> GetNamedSources(const CVorn4LIRInstruction& instruction) {
    return instruction.ReadSlots().subspan(instruction.GetFixedSourceCount(),
        instruction.GetSourceCount() - instruction.GetAddedSourceCount());
}
std::span<const SReadSlot> GetNamedFlags(const CVorn4LIRInstruction& instruction) {
    return instruction.ReadSlots().first(
        instruction.GetFixedSourceCount() - instruction.GetAddedFixedSourceCount());
}
std::span<const SReadSlot> GetOldContents(const CVorn4LIRInstruction& instruction) {
    return instruction.ReadSlots().last(instruction.GetAddedSourceCount());
}
std::span<const SReadSlot> GetOldFlags(const CVorn4LIRInstruction& instruction) {
    const uint32_t count = instruction.GetAddedFixedSourceCount();
    return instruction.ReadSlots().subspan(instruction.GetFixedSourceCount() - count, count);
}

uint32_t CountKeepingDestinations(const CVorn4LIRInstruction& instruction) {
    uint32_t count = 0;
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i)
        count += !instruction.IsFixedRegisterWrittenSlot(i);
    return count;
}

bool IsNested(const CVorn4LIRBasicBlock& block) {
    return block.nesting.ifDepth || block.nesting.loopDepth;
}

} // namespace

// The register that stands for the class of one that the code names.
uint32_t CInterferenceBuilder::GetRegister(uint32_t reg) const {
    return reg < classes_.size() ? classes_[reg].GetValue() : kNoRegister;
}

CInterferenceBuilder::CLive& CInterferenceBuilder::GetLive(uint32_t reg) {
    return interference_.GetNode(reg).kind == ERegisterKind::Flag ? flags_ : general_;
}

uint32_t CInterferenceBuilder::Initialize() {
    const uint32_t count = interference_.GetRegisterCount();
    return general_.Resize(count) && flags_.Resize(count) && waiting_.Resize(count) &&
                   betweenBlocks_.Resize(count) && aroundLoop_.Resize(count) &&
                   waitingFlags_.Resize(count)
               ? kSuccess
               : kOutOfMemory;
}

// ---- Values

uint32_t CInterferenceBuilder::CollectValues(const CVorn4LIRControlFlowGraph& graph) {
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            endOfThreadCount_ += instruction->IsEndOfThread();
            uint32_t result = kSuccess;
            const auto collect = [&](const auto& slots, uint32_t fixedCount) {
                for (const auto& slot : slots) {
                    const bool isFlag = fixedCount && fixedCount--;
                    if (Succeeded(result)) {
                        result = CollectValue(isFlag ? ERegisterKind::Flag : ERegisterKind::General,
                            instruction->RegistersOf(slot));
                    }
                }
            };
            collect(instruction->ReadSlots(), instruction->GetFixedSourceCount());
            collect(instruction->WrittenSlots(), instruction->GetFixedDestinationCount());
            if (!Succeeded(result))
                return result;
            CollectPlacement(*instruction);
        }
    }
    CollectReadsOfNeighbours(graph);
    return kSuccess;
}

// Marks the registers of which instructions read even the channels that wait. A value that is
// copied into such a register counts as well: it may come to share the copy's register.
void CInterferenceBuilder::CollectReadsOfNeighbours(const CVorn4LIRControlFlowGraph& graph) {
    const auto isRead = [&](uint32_t reg) -> bool& {
        return interference_.GetNode(GetRegister(reg)).isReadByNeighbours;
    };
    const CVorn4KernelFunction* const function = graph.GetFunction();
    const bool isCalled = function && !function->IsMainProgram();
    for (uint32_t i = graph.GetBlockCount(); i--;) {
        const CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(i);
        const bool mayWait = isCalled || IsNested(block);
        const CInstructionList& instructions = block.GetInstructions();
        for (auto position = instructions.End(); position != instructions.Begin();) {
            const CVorn4LIRInstruction& instruction = **--position;
            const bool computesForAll =
                instruction.IsNoMask() &&
                (instruction.GetKind() == EInstructionKind::ChannelSerialAlu ||
                    IsMove(instruction));
            if (mayWait && (instruction.DependsOnNeighbours() || computesForAll)) {
                for (const SReadSlot& slot : GetNamedSources(instruction)) {
                    for (const uint32_t reg : instruction.RegistersOf(slot))
                        isRead(reg) = true;
                }
            }
            const auto read = instruction.ReadRegisters();
            const auto written = instruction.WrittenRegisters();
            ForEachMove(instruction, [&](const SRegisterMove& move) {
                for (uint32_t k = 0; k < move.count; ++k)
                    isRead(read[move.read + k]) |= isRead(written[move.written + k]);
            });
        }
    }
}

uint32_t CInterferenceBuilder::CollectValue(
    ERegisterKind kind, std::span<const uint32_t> registers) {
    if (registers.empty())
        return kSuccess;
    const uint32_t first = GetRegister(registers[0]);
    const bool isPayload = first < symbols_.GetFirstVirtualRegister();
    for (uint32_t i = 0; i < registers.size(); ++i) {
        const uint32_t reg = GetRegister(registers[i]);
        if (reg != first + i)
            return kInvalidRequest;
        if (!isPayload)
            continue;
        // The payload's registers have their places: each is a value of its own.
        const uint32_t result = interference_.RecordUse(kind, reg, 1);
        if (!Succeeded(result))
            return result;
        interference_.GetNode(reg).alignment = reg % 2 ? EAlignment::Odd : EAlignment::Even;
    }
    return isPayload
               ? kSuccess
               : interference_.RecordUse(kind, first, static_cast<uint32_t>(registers.size()));
}

void CInterferenceBuilder::CollectPlacement(const CVorn4LIRInstruction& instruction) {
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        const auto registers = instruction.DestinationRegisters(i);
        const uint32_t partition = instruction.GetWrittenSlotPartition(i);
        for (uint32_t k = 0; k < registers.size(); ++k) {
            CVorn4LIRInterferenceGraphNode& node = interference_.GetNode(GetRegister(registers[k]));
            const EChannelPlacement placement = GetChannelPlacement(partition, k);
            node.placement = node.placement == EChannelPlacement::None
                                 ? placement
                                 : Unite(node.placement, placement);
        }
        // Behind a header of one register the values of sixteen channels must begin even.
        const uint32_t part = partition & ~kHeaderPlacements;
        if (!registers.empty() && GetHeaderLength(partition) == 1 && part >= kHalfPlacement &&
            part < kQuarterPlacement)
            interference_.GetNode(GetRegister(registers[0])).alignment = EAlignment::Odd;
    }
    if (!pairsFlags_)
        return;
    // The second half of a dispatch of 32 channels begins with quarter 2.
    const EAlignment alignment = instruction.GetQuarter() < 2 ? EAlignment::Even : EAlignment::Odd;
    const auto align = [&](std::span<const uint32_t> registers, EAlignment place) {
        if (!registers.empty())
            interference_.GetNode(GetRegister(registers[0])).alignment = place;
    };
    // A join takes the flags of both halves.
    const bool joinsHalves = instruction.IsJoin() && instruction.GetFixedSourceCount() > 1;
    for (uint32_t i = 0; i < instruction.GetFixedSourceCount(); ++i)
        align(instruction.RegistersOf(instruction.ReadSlots()[i]),
            joinsHalves && i == 1 ? EAlignment::Odd : alignment);
    for (const SWrittenSlot& slot :
        instruction.WrittenSlots().first(instruction.GetFixedDestinationCount()))
        align(instruction.RegistersOf(slot), alignment);
}

// ---- Interference

uint32_t CInterferenceBuilder::BuildInterferenceGraph(const CVorn4LIRControlFlowGraph& graph) {
    betweenBlocks_.Clear();
    bool isInLoop = false;
    bool isNested = false;
    for (uint32_t i = 0; i < graph.GetBlockCount(); ++i) {
        const CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(i);
        if (!std::exchange(isInLoop, block.nesting.loopDepth != 0) && isInLoop)
            CollectAroundLoop(graph, i);
        if (std::exchange(isNested, IsNested(block)) != IsNested(block) || i == 0)
            CollectWaitingFlags(graph, i);
        const uint32_t result = VisitBlock(graph, block);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

const CInterferenceBuilder::CLive& CInterferenceBuilder::GetBetweenBlocks(
    const CVorn4LIRControlFlowGraph& graph) {
    if (betweenBlocks_.IsEmpty()) {
        for (const CVorn4LIRBasicBlock* block : graph.GetBlocks())
            AddRegisters(block->live.in, betweenBlocks_);
    }
    return betweenBlocks_;
}

void CInterferenceBuilder::CollectAroundLoop(
    const CVorn4LIRControlFlowGraph& graph, uint32_t firstBlock) {
    aroundLoop_.Clear();
    AddRegisters(graph.exit->live.in, aroundLoop_); // for channels that return
    for (uint32_t i = firstBlock; i < graph.GetBlockCount(); ++i) {
        const CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(i);
        AddRegisters(block.live.in, aroundLoop_);
        if (!block.nesting.loopDepth)
            break;
    }
}

void CInterferenceBuilder::CollectWaitingFlags(
    const CVorn4LIRControlFlowGraph& graph, uint32_t firstBlock) {
    waitingFlags_.Clear();
    if (!IsNested(*graph.GetBlocks().GetElement(firstBlock)))
        return;
    AddRegisters(graph.exit->live.flagsIn, waitingFlags_);
    for (uint32_t i = firstBlock; i < graph.GetBlockCount(); ++i) {
        const CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(i);
        AddRegisters(block.live.flagsIn, waitingFlags_);
        if (!IsNested(block))
            break;
    }
}

template <class Registers>
void CInterferenceBuilder::AddRegisters(const Registers& codeRegisters, CLive& set) {
    for (uint32_t codeRegister : codeRegisters) {
        if (const uint32_t reg = GetRegister(codeRegister); reg < set.GetSize())
            set.SetBit(reg);
    }
}

uint32_t CInterferenceBuilder::VisitBlock(
    const CVorn4LIRControlFlowGraph& graph, const CVorn4LIRBasicBlock& block) {
    for (CLive* set : {&general_, &flags_, &waiting_})
        set->Clear();
    knownHurt_ = 0;
    AddRegisters(block.live.out, general_);
    AddRegisters(block.live.flagsOut, flags_);
    // If nobody has found out what waiting channels keep, it may be whatever goes from block to
    // block. The dominator siblings don't tell what channels keep that have left a loop.
    bool isComplete = true;
    if (block.nesting.ifDepth && !block.live.knowsSiblings)
        isComplete = waiting_.SetBits(GetBetweenBlocks(graph));
    else
        AddRegisters(block.live.siblings, waiting_);
    if (block.nesting.loopDepth)
        isComplete &= waiting_.SetBits(aroundLoop_);
    if (!isComplete)
        return kOutOfMemory;

    const CInstructionList& instructions = block.GetInstructions();
    for (auto position = instructions.End(); position != instructions.Begin();) {
        const CVorn4LIRInstruction& instruction = **--position;
        uint32_t result = VisitInstruction(instruction);
        if (Succeeded(result) && instruction.IsCall())
            result = VisitCall(graph, instruction);
        if (!Succeeded(result))
            return result;
    }

    // The payload brings all that is alive at the kernel's entry at once.
    const CVorn4KernelFunction* const function = graph.GetFunction();
    if (&block == graph.entry && (!function || function->IsMainProgram())) {
        for (uint32_t reg : general_)
            interference_.AddInterference(reg, general_);
    }
    return kSuccess;
}

uint32_t CInterferenceBuilder::VisitInstruction(const CVorn4LIRInstruction& instruction) {
    const auto read = instruction.ReadRegisters();
    const auto written = instruction.WrittenRegisters();
    const auto writtenCount = static_cast<uint32_t>(written.size());
    if (!moved_.Resize(writtenCount))
        return kOutOfMemory;
    std::fill_n(moved_.begin(), writtenCount, kNoRegister);
    if (!CopiesPayload(instruction)) {
        ForEachMove(instruction, [&](const SRegisterMove& move) {
            for (uint32_t i = 0; i < move.count; ++i)
                moved_.GetElement(move.written + i) = GetRegister(read[move.read + i]);
        });
    }

    // A register that stays in its place is not written. All others come to life together.
    const auto forEachResult = [&](auto visit) {
        for (uint32_t i = 0; i < writtenCount; ++i) {
            if (const uint32_t reg = GetRegister(written[i]); reg != moved_.GetElement(i))
                visit(reg, i);
        }
    };
    KeepSources(instruction);
    SeparateOldContents(instruction);
    forEachResult([&](uint32_t reg, uint32_t) { GetLive(reg).SetBit(reg); });
    forEachResult([&](uint32_t reg, uint32_t i) {
        AddInterference(reg, GetLive(reg), moved_.GetElement(i));
    });
    SpareWaitingFlags(instruction);
    const uint32_t result = SpareWaitingChannels(instruction);
    // What the payload brings is there from the first instruction on, wherever its mark stands.
    const bool marksPayload = instruction.IsInit() && !instruction.GetFixedDestinationCount();
    forEachResult([&](uint32_t reg, uint32_t) {
        if (!marksPayload || reg >= symbols_.GetFirstVirtualRegister())
            GetLive(reg).ClearBit(reg);
    });
    for (uint32_t reg : read)
        GetLive(GetRegister(reg)).SetBit(GetRegister(reg));
    return result;
}

// Makes the register interfere with the others, but not with its source: when that is moved it
// holds the same value from now on and may share the register.
void CInterferenceBuilder::AddInterference(uint32_t reg, CLive& others, uint32_t source) {
    const bool isMember = others.IsSet(source);
    if (isMember)
        others.ClearBit(source);
    interference_.AddInterference(reg, others);
    if (isMember)
        others.SetBit(source);
}

// Whether the instruction copies a value of several registers that the payload brought. Such a
// value stays where it is if it is still needed; the copy may go where its readers want it.
bool CInterferenceBuilder::CopiesPayload(const CVorn4LIRInstruction& instruction) const {
    const auto read = instruction.ReadRegisters();
    return instruction.IsCopy() && read.size() > 1 && read[0] < symbols_.GetFirstVirtualRegister();
}

// Keeps the sources alive that are still read while results are written already.
void CInterferenceBuilder::KeepSources(const CVorn4LIRInstruction& instruction) {
    const auto keep = [&](std::span<const SReadSlot> slots, uint32_t exception = kNoRegister) {
        for (const SReadSlot& slot : slots) {
            const auto registers = instruction.RegistersOf(slot);
            if (registers.empty() || GetRegister(registers[0]) == exception)
                continue;
            for (uint32_t reg : registers)
                GetLive(GetRegister(reg)).SetBit(GetRegister(reg));
        }
    };
    if (IsMove(instruction)) {
        // Registers move all at once, flags one after the other.
        if (instruction.GetFixedDestinationCount())
            keep(GetNamedFlags(instruction));
        return;
    }
    if (instruction.HasSourceDestinationConflict() || HasAlignmentConflict(instruction)) {
        keep(GetNamedSources(instruction));
        keep(GetNamedFlags(instruction));
        return;
    }
    if (!instruction.ReadsUnwrittenChannel())
        return;
    // What the instruction doesn't write keeps its old contents, which are copied into the
    // destination first. That would destroy a source in the same register, unless the source is the
    // register that has the old contents.
    uint32_t exception = kNoRegister;
    const auto old = GetOldContents(instruction);
    if (!old.empty() && old[0].count && CountKeepingDestinations(instruction) == 1)
        exception = GetRegister(instruction.RegistersOf(old[0])[0]);
    keep(GetNamedSources(instruction), exception);
}

// Whether results destroy sources because two registers are computed at a time: when a result lies
// one register beside a source, or takes more than two, the first step destroys what the next one
// reads.
bool CInterferenceBuilder::HasAlignmentConflict(const CVorn4LIRInstruction& instruction) const {
    for (const SReadSlot& source : GetNamedSources(instruction)) {
        if (source.count < 2)
            continue;
        const EAlignment alignment =
            interference_.GetAlignment(GetRegister(instruction.RegistersOf(source)[0]));
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            const auto registers = instruction.DestinationRegisters(i);
            if (registers.size() < 2)
                continue;
            if (source.count > 2 || registers.size() > 2 || alignment == EAlignment::Any ||
                alignment != interference_.GetAlignment(GetRegister(registers[0])))
                return true;
        }
    }
    return false;
}

void CInterferenceBuilder::SeparateOldContents(const CVorn4LIRInstruction& instruction) {
    const auto read = instruction.ReadRegisters();
    const auto written = instruction.WrittenRegisters();
    // Old contents that aren't in the destination are copied there register by register.
    ForEachKeptValue(instruction, [&](const SRegisterMove& move) {
        for (uint32_t i = 0; i < move.count; ++i) {
            for (uint32_t k = 0; k < move.count; ++k) {
                if (i != k)
                    interference_.AddInterference(
                        GetRegister(written[move.written + i]), GetRegister(read[move.read + k]));
            }
        }
    });
    // Keeps the old contents of different destinations apart: each destination is to share a
    // register with its own.
    const auto separate = [&](std::span<const SReadSlot> slots) {
        for (size_t i = 1; i < slots.size(); ++i) {
            for (uint32_t reg : instruction.RegistersOf(slots[i])) {
                for (size_t k = 0; k < i; ++k) {
                    for (uint32_t other : instruction.RegistersOf(slots[k]))
                        interference_.AddInterference(GetRegister(reg), GetRegister(other));
                }
            }
        }
    };
    separate(GetOldContents(instruction));
    separate(GetOldFlags(instruction));
}

uint32_t CInterferenceBuilder::SpareWaitingChannels(const CVorn4LIRInstruction& instruction) {
    for (uint32_t i = 0; i < instruction.GetDestinationCount() && !waiting_.IsEmpty(); ++i) {
        const uint32_t partition = instruction.GetWrittenSlotPartition(i);
        const bool isForAllChannels = instruction.WritesAllChannels(i);
        const SWrittenSlot& slot = instruction.Destination(i);
        for (uint32_t k = 0; k < slot.count; ++k) {
            const uint32_t reg = GetRegister(instruction.RegistersOf(slot)[k]);
            const uint32_t source = moved_.GetElement(slot.offset + k);
            if (reg == source)
                continue;
            CLive* const hurt = FindHurt(
                isForAllChannels ? EChannelPlacement::Any : GetChannelPlacement(partition, k));
            if (!hurt)
                return kOutOfMemory;
            AddInterference(reg, *hurt, source);
        }
    }
    return kSuccess;
}

void CInterferenceBuilder::SpareWaitingFlags(const CVorn4LIRInstruction& instruction) {
    // A flag's old contents are brought over for all channels.
    if (waitingFlags_.IsEmpty() ||
        !(WritesFlagsOfAllChannels(instruction) || instruction.GetAddedFixedSourceCount()))
        return;
    const auto old = GetOldFlags(instruction);
    for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i) {
        const SWrittenSlot& slot = instruction.WrittenSlots()[i];
        for (uint32_t k = 0; k < slot.count; ++k) {
            const uint32_t flag = GetRegister(instruction.RegistersOf(slot)[k]);
            const uint32_t source = i < old.size() && k < old[i].count
                                        ? GetRegister(instruction.RegistersOf(old[i])[k])
                                        : moved_.GetElement(slot.offset + k);
            if (flag != source)
                AddInterference(flag, waitingFlags_, source);
        }
    }
}

// The registers of waiting channels that a write of this placement would destroy.
CInterferenceBuilder::CLive* CInterferenceBuilder::FindHurt(EChannelPlacement placement) {
    if (placement <= EChannelPlacement::Any)
        return &waiting_;
    const auto number = static_cast<uint32_t>(placement);
    CLive& hurt = hurt_[number];
    if (knownHurt_ >> number & 1)
        return &hurt;
    if (!hurt.Resize(waiting_.GetSize()))
        return nullptr;
    hurt.Clear();
    for (uint32_t reg : waiting_) {
        const CVorn4LIRInterferenceGraphNode& node = interference_.GetNode(reg);
        if (node.placement != placement || node.isReadByNeighbours)
            hurt.SetBit(reg);
    }
    knownHurt_ |= 1u << number;
    return &hurt;
}

uint32_t CInterferenceBuilder::VisitCall(
    const CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstruction& instruction) {
    const CVorn4KernelFunction* const callee = FindCalledFunction(graph, instruction);
    if (!callee)
        return kInvalidRequest;
    for (uint32_t codeRegister : callee->registers.allWritten) {
        const uint32_t reg = GetRegister(codeRegister);
        interference_.AddInterference(reg, GetLive(reg));
        interference_.AddInterference(reg, &GetLive(reg) == &general_ ? waiting_ : waitingFlags_);
    }
    AddRegisters(callee->registers.liveIn, general_);
    AddRegisters(callee->registers.liveInFlags, flags_);
    return kSuccess;
}

} // namespace Dovr3D
