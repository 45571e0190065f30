#include "dovr3d/compiler/passes/registers/spill_code.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/registers/interference_graph.h"

namespace Dovr3D {

namespace {

// Whether the slot reads the thread's header. Its elements belong to no channel, and it may be
// spilled where it is not the payload's own register.
bool IsThreadHeader(const CVorn4LIRInstruction& reader, uint32_t slot) {
    using enum EInstructionKind;
    const EInstructionKind kind = reader.GetKind();
    const bool isMessage = kind == ComputePointer || kind == DataMovement;
    return slot == reader.GetFixedSourceCount() &&
           (kind == Sync || kind == ComputeControl || (isMessage && reader.HasMessageHeader()));
}

// Writes the spill code of one instruction after the other.
class CSpillCode {
public:
    CSpillCode(const SSpillPlan& plan, const CVorn4LIRInterferenceGraph& interference,
        IShaderDecomposer& decomposer, CVorn4ShaderSymbolTable& symbols, bool isMainProgram)
        : plan_(plan), interference_(interference), decomposer_(decomposer), symbols_(symbols),
          isMainProgram_(isMainProgram) {}

    uint32_t Visit(CVorn4LIRBasicBlock& block);

private:
    using CPosition = CVorn4LIRBasicBlock::CPosition;
    using SAccess = IShaderDecomposer::SScratchAccess;

    // New instructions go in front of the position.
    uint32_t StoreResults(
        CVorn4LIRBasicBlock& block, const CPosition& position, CVorn4LIRInstruction& writer);
    uint32_t FillSources(
        CVorn4LIRBasicBlock& block, const CPosition& position, CVorn4LIRInstruction& reader);
    // An input load looks up in a table where its inputs are. The table doesn't know where a fill
    // puts an input, and cannot be filled channel by channel itself. Where either is spilled, the
    // load gets a table of its own behind its fills.
    bool LeaveStaleInputTable(CVorn4LIRInstruction& reader);
    uint32_t MakeInputTable(
        CVorn4LIRBasicBlock& block, const CPosition& position, const CVorn4LIRInstruction& load);
    // `spilled` is the first flag's old number, by which its home is found. `half` is the half of
    // the dispatch to which it belongs if the user sees both.
    uint32_t MoveFlags(CVorn4LIRBasicBlock& block, const CPosition& position, ECommonOpcode opcode,
        const CVorn4LIRInstruction& user, std::span<const uint32_t> flags, uint32_t spilled,
        uint32_t half);

    SAccess DescribeAccess(const CVorn4LIRBasicBlock& block, const CVorn4LIRInstruction& user,
        uint32_t spilled, std::span<const uint32_t> registers, EChannelPlacement placement) const;
    // Whether a fill should write all channels. In a loop its register would then have to stay away
    // from all values of channels that have left the loop; and functions may be called from a loop.
    bool MayIgnoreMask(const CVorn4LIRBasicBlock& block) const {
        return isMainProgram_ && !block.nesting.loopDepth &&
               (plan_.knowsSiblings || !block.nesting.ifDepth);
    }
    bool IsSpilled(std::span<const uint32_t> registers) const {
        return !registers.empty() && plan_.spilled.IsSet(registers[0]);
    }
    void Rename(std::span<uint32_t> registers) {
        for (uint32_t& reg : registers)
            reg = symbols_.TakeRenumberedRegister();
    }

    const SSpillPlan& plan_;
    const CVorn4LIRInterferenceGraph& interference_;
    IShaderDecomposer& decomposer_;
    CVorn4ShaderSymbolTable& symbols_;
    const bool isMainProgram_;
};

uint32_t CSpillCode::Visit(CVorn4LIRBasicBlock& block) {
    CInstructionList& instructions = block.GetInstructions();
    for (CPosition position = instructions.Begin(); position != instructions.End();) {
        CVorn4LIRInstruction& instruction = **position;
        CPosition next = position;
        ++next;
        uint32_t result = StoreResults(block, next, instruction);
        const bool needsTable = LeaveStaleInputTable(instruction);
        if (Succeeded(result))
            result = FillSources(block, position, instruction);
        if (Succeeded(result) && needsTable)
            result = MakeInputTable(block, position, instruction);
        if (!Succeeded(result))
            return result;
        position = next;
    }
    return kSuccess;
}

// ---- Stores

uint32_t CSpillCode::StoreResults(
    CVorn4LIRBasicBlock& block, const CPosition& position, CVorn4LIRInstruction& writer) {
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < writer.GetWrittenSlotCount() && Succeeded(result); ++i) {
        const bool isFlag = i < writer.GetFixedDestinationCount();
        const uint32_t destination = i - writer.GetFixedDestinationCount();
        const auto registers = writer.RegistersOf(writer.WrittenSlots()[i]);
        const auto isRead = [&](uint32_t reg) { return plan_.read.IsSet(reg); };
        if (!IsSpilled(registers) || std::ranges::none_of(registers, isRead) ||
            (!isFlag && writer.IsFixedRegisterWrittenSlot(destination)))
            continue;
        const uint32_t spilled = registers[0];
        Rename(registers);
        // An instruction that only defines registers has put nothing into them that could be
        // stored.
        if (writer.IsInit() && !isFlag && spilled >= symbols_.GetFirstVirtualRegister())
            continue;
        if (isFlag) {
            result =
                MoveFlags(block, position, ECommonOpcode::FLAGTOREG, writer, registers, spilled, 0);
        } else {
            const EChannelPlacement placement =
                GetChannelPlacement(writer.GetWrittenSlotPartition(destination), 0);
            SAccess access = DescribeAccess(block, writer, spilled, registers, placement);
            if (writer.WritesAllChannels(destination))
                access.flags |= kNoMask;
            result = decomposer_.CreateSpillWrite(block, position, access);
        }
    }
    return result;
}

// ---- Fills

uint32_t CSpillCode::FillSources(
    CVorn4LIRBasicBlock& block, const CPosition& position, CVorn4LIRInstruction& reader) {
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < reader.GetReadSlotCount() && Succeeded(result); ++i) {
        const auto registers = reader.RegistersOf(reader.ReadSlots()[i]);
        if (!IsSpilled(registers))
            continue;
        const uint32_t spilled = registers[0];
        Rename(registers);
        // Source slots of one reader that read the same spilled value share one fill.
        const auto isScalar = [](const SReadSlot& slot) {
            return slot.isScalar || slot.isReplicatedVector;
        };
        bool isReadAsScalar = isScalar(reader.ReadSlots()[i]);
        for (const SReadSlot& slot : reader.ReadSlots().subspan(i + 1)) {
            const auto others = reader.RegistersOf(slot);
            if (others.size() == registers.size() && others[0] == spilled) {
                std::ranges::copy(registers, others.begin());
                isReadAsScalar |= isScalar(slot);
            }
        }
        if (i < reader.GetFixedSourceCount()) {
            result =
                MoveFlags(block, position, ECommonOpcode::REGTOFLAG, reader, registers, spilled, i);
            continue;
        }
        SAccess access = DescribeAccess(
            block, reader, spilled, registers, interference_.GetNode(spilled).placement);
        // The fill must write all channels if the reader also looks at those that do not run.
        access.ignoresMask |= isReadAsScalar || reader.IsNoMask() || reader.DependsOnNeighbours() ||
                              IsThreadHeader(reader, i);
        result = decomposer_.CreateFillRead(block, position, access);
    }
    return result;
}

// ---- Inputs by number

enum EInputLoadSource : uint32_t { kIndex, kTable, kOffset, kFirstInput };

bool CSpillCode::LeaveStaleInputTable(CVorn4LIRInstruction& reader) {
    for (uint32_t i = kTable; reader.IsIndirectInputLoad() && i < reader.GetSourceCount(); ++i) {
        if (i != kOffset && IsSpilled(reader.SourceRegisters(i))) {
            Rename(reader.SourceRegisters(kTable));
            return true;
        }
    }
    return false;
}

uint32_t CSpillCode::MakeInputTable(
    CVorn4LIRBasicBlock& block, const CPosition& position, const CVorn4LIRInstruction& load) {
    const SDataMovementOptions options = {.inputCount = load.GetSourceCount() - kFirstInput,
        .tableRegisterCount = load.Source(kTable).count};
    CVorn4CommonDataMovementInstruction* table;
    const uint32_t result = CVorn4CommonDataMovementInstruction::CreateWithOptions(block.GetPool(),
        block.GetKernel().descriptor, ECommonOpcode::INPUTLOOKUPTABLE, load.GetSimdWidth(), options,
        table);
    if (!Succeeded(result))
        return result;
    std::ranges::copy(load.SourceRegisters(kTable), table->DestinationRegisters(0).begin());
    for (uint32_t i = 0; i < options.inputCount; ++i)
        table->SourceRegisters(i)[0] = load.SourceRegisters(kFirstInput + i)[0];
    return block.InsertInstruction(position, table);
}

// ---- Moves

auto CSpillCode::DescribeAccess(const CVorn4LIRBasicBlock& block, const CVorn4LIRInstruction& user,
    uint32_t spilled, std::span<const uint32_t> registers, EChannelPlacement placement) const
    -> SAccess {
    SAccess access = {.slot = plan_.homes.GetElement(spilled),
        .firstRegister = registers[0],
        .registerCount = static_cast<uint32_t>(registers.size()),
        .simdWidth = user.GetSimdWidth() ? user.GetSimdWidth() : decomposer_.GetSimdWidth(),
        .flags = user.GetFlags(),
        .quarter = user.GetQuarter(),
        .ignoresMask = MayIgnoreMask(block)};
    // The width of a block read counts doublewords, not channels.
    if (user.GetKind() == EInstructionKind::ComputePointer)
        access.simdWidth = std::max(access.simdWidth, 8u);
    // A single register of a value of sixteen channels holds eight of them.
    const auto quarter =
        static_cast<uint32_t>(placement) - static_cast<uint32_t>(EChannelPlacement::Quarter);
    if (access.simdWidth == 16 && registers.size() == 1) {
        access.simdWidth = 8;
        if (quarter < 4)
            access.quarter = quarter;
    }
    return access;
}

uint32_t CSpillCode::MoveFlags(CVorn4LIRBasicBlock& block, const CPosition& position,
    ECommonOpcode opcode, const CVorn4LIRInstruction& user, std::span<const uint32_t> flags,
    uint32_t spilled, uint32_t half) {
    constexpr uint32_t kLargestWidth = 16;
    const uint32_t width = std::min(decomposer_.GetSimdWidth(), kLargestWidth);
    const bool seesHalves = flags.size() > 1 || user.IsJoin();
    for (uint32_t i = 0; i < flags.size(); ++i) {
        CVorn4CommonDataMovementInstruction* move;
        uint32_t result = CVorn4CommonDataMovementInstruction::Create(block.GetPool(),
            block.GetKernel().descriptor, opcode, width, symbols_.GetRegistersPerValue(), move);
        if (!Succeeded(result))
            return result;
        const bool isStore = opcode == ECommonOpcode::FLAGTOREG;
        (isStore ? move->FixedSourceRegister(0) : move->FixedDestinationRegister(0)) = flags[i];
        uint32_t home = plan_.homes.GetElement(spilled + i);
        for (uint32_t& reg : isStore ? move->DestinationRegisters(0) : move->SourceRegisters(0))
            reg = home++;
        const bool ignoresMask = isStore && WritesFlagsOfAllChannels(user);
        move->SetFlags(user.GetFlags() | (ignoresMask ? kNoMask : 0u));
        // Flags move sixteen bits at a time, even for a user that looks at eight of them.
        move->SetQuarter(seesHalves ? 2 * (half + i) : user.GetQuarter() & 2);
        result = block.InsertInstruction(position, move);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace

uint32_t InsertSpillCode(CVorn4LIRControlFlowGraph& graph, const SSpillPlan& plan,
    const CVorn4LIRInterferenceGraph& interference, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols) {
    const CVorn4KernelFunction* const function = graph.GetFunction();
    CSpillCode spillCode(
        plan, interference, decomposer, symbols, !function || function->IsMainProgram());
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        const uint32_t result = spillCode.Visit(*block);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
