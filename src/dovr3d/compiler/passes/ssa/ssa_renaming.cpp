#include "dovr3d/compiler/passes/ssa/ssa_renaming.h"

#include <algorithm>

#include "containers/stack.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/init_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/graph/dominator_walk.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "dovr3d/compiler/passes/ssa/value_channels.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

constexpr uint32_t kNoName = CVorn4KernelFunction::kNoRegister;

// The names that hold where a walk down the dominator tree has come to. What a block changes is
// undone when the walk leaves it.
class CNames {
public:
    uint32_t Initialize(uint32_t registerCount) {
        if (!names_.Resize(registerCount))
            return kOutOfMemory;
        std::fill(names_.begin(), names_.end(), kNoName);
        return kSuccess;
    }
    uint32_t GetRegisterCount() const { return names_.GetSize(); }

    bool IsKnown(uint32_t reg) const {
        return names_.IsValidIndex(reg) && names_.GetElement(reg) != kNoName;
    }
    // Answers `otherwise` for a register that has no value here.
    uint32_t Get(uint32_t reg, uint32_t otherwise = 0) const {
        return IsKnown(reg) ? names_.GetElement(reg) : otherwise;
    }
    // False when memory ran out.
    bool Set(uint32_t reg, uint32_t name) {
        if (!names_.IsValidIndex(reg))
            return true;
        if (!changes_.SetElement(changeCount_, {reg, names_.GetElement(reg)}))
            return false;
        ++changeCount_;
        names_.GetElement(reg) = name;
        return true;
    }

    // False when memory ran out.
    bool OpenScope() { return scopes_.Push(changeCount_); }
    void CloseScope() {
        for (const uint32_t first = scopes_.Pop(); changeCount_ > first;) {
            const SChange& change = changes_.GetElement(--changeCount_);
            names_.GetElement(change.reg) = change.name;
        }
    }

private:
    struct SChange {
        uint32_t reg;
        uint32_t name;
    };

    Ktl::CArray<uint32_t, CAllocator> names_;
    Ktl::CDynamicArray<SChange, CAllocator> changes_;
    uint32_t changeCount_ = 0;
    // How many changes there were when each scope began.
    Ktl::CStack<uint32_t, CAllocator> scopes_;
};

bool KeepsReturnAddress(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::Function &&
           (instruction.IsCall() || instruction.Is(ECommonOpcode::RET));
}

class CSSARenaming {
public:
    CSSARenaming(CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth,
        const CValueChannels& channels, CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), simdWidth_(simdWidth), channels_(channels), symbols_(symbols),
          table_(*graph.GetKernel().ssa) {}

    uint32_t Run(uint32_t registerCount) {
        uint32_t result = names_.Initialize(registerCount);
        if (Succeeded(result))
            result = NameExits();
        if (!Succeeded(result))
            return result;
        // A register that comes into the function with a value keeps its number.
        for (const CBlock::CLiveSet* alive :
            {&graph_.entry->live.in, &graph_.entry->live.flagsIn}) {
            for (const uint32_t reg : *alive) {
                if (!names_.Set(reg, reg))
                    return kOutOfMemory;
            }
        }
        return WalkDominatorTree(
            graph_,
            [&](CBlock& block) { return names_.OpenScope() ? RenameBlock(block) : kOutOfMemory; },
            [&](CBlock&) { names_.CloseScope(); });
    }

private:
    // Marks the writes that leave the function's results behind. The driver has put a copy of each
    // in front of the last instruction.
    uint32_t NameExits() {
        const CVorn4KernelFunction* const function = graph_.GetFunction();
        exitNames_ =
            function && function->GetCallSiteCount() ? function->GetRegisterMap() : nullptr;
        if (!exitNames_)
            return kSuccess;
        CRegisterSet unnamed(names_.GetRegisterCount());
        if (unnamed.GetSize() != names_.GetRegisterCount())
            return kOutOfMemory;
        for (uint32_t reg = 0; reg < names_.GetRegisterCount(); ++reg) {
            if (GetExitName(reg) != kNoName)
                unnamed.SetBit(reg);
        }
        CInstructionList& instructions = graph_.exit->GetInstructions();
        for (CBlock::CPosition position = instructions.End(); position != instructions.Begin();) {
            CVorn4LIRInstruction& instruction = **--position;
            const auto written = instruction.WrittenRegisters();
            for (size_t i = 0; i < written.size(); ++i) {
                if (!unnamed.IsSet(written[i]))
                    continue;
                unnamed.ClearBit(written[i]);
                instruction.WrittenRegisterFlags()[i] = true;
            }
        }
        return unnamed.IsEmpty() ? kSuccess : kInvalidRequest;
    }
    uint32_t GetExitName(uint32_t reg) const {
        return exitNames_ && exitNames_->IsValidIndex(reg) ? exitNames_->GetElement(reg) : kNoName;
    }

    uint32_t RenameBlock(CBlock& block) {
        CInstructionList& instructions = block.GetInstructions();
        for (CBlock::CPosition position = instructions.Begin(); position != instructions.End();
             position = NextInstruction(block, position)) {
            uint32_t result = kSuccess;
            if ((*position)->IsCall())
                result = RenameCall(block, position);
            else if (!Rename(**position))
                result = kOutOfMemory;
            if (!Succeeded(result))
                return result;
        }
        for (CBlock* successor : block.successors) {
            if (!FillPhis(block, *successor))
                return kOutOfMemory;
        }
        block.ForgetRegisters();
        return kSuccess;
    }

    bool FillPhis(const CBlock& block, CBlock& successor) {
        const auto& predecessors = successor.predecessors;
        const auto index = static_cast<uint32_t>(
            std::find(predecessors.begin(), predecessors.end(), &block) - predecessors.begin());
        for (CVorn4LIRInstruction* instruction : successor.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            phi.Value(index) = names_.Get(phi.GetKey());
            if (!Succeeded(table_.AddUse(phi.Value(index), &phi)))
                return false;
        }
        return true;
    }

    // ---- Renaming one instruction. The functions answer false when memory ran out.

    bool Rename(CVorn4LIRInstruction& instruction) {
        const bool isFixed = instruction.HasFixedRegisters();
        // A call leaves the return address in the very register that it names; a copy that was made
        // before would not have it.
        if (!instruction.IsPhi() && !KeepsReturnAddress(instruction)) {
            for (uint32_t& reg : instruction.ReadRegisters())
                reg = names_.Get(reg, isFixed ? reg : 0);
        }
        if (isFixed)
            return Keep(instruction);
        const auto marks = instruction.WrittenRegisterFlags();
        if (instruction.IsForwardableCopy() && std::ranges::find(marks, true) == marks.end())
            return Forward(instruction);
        if (!instruction.IsPhi() && !EnterReads(instruction))
            return false;
        // Value numbering counts on it that an instruction's results have numbers in a row, those
        // of flags behind the others.
        const uint32_t flagCount = CountFixedRegisters(instruction);
        const auto count = static_cast<uint32_t>(marks.size());
        for (uint32_t i = 0; i < count; ++i) {
            if (!NameResult(instruction, (i + flagCount) % count))
                return false;
        }
        return true;
    }
    static uint32_t CountFixedRegisters(const CVorn4LIRInstruction& instruction) {
        uint32_t count = 0;
        for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i)
            count += instruction.WrittenSlots()[i].count;
        return count;
    }

    bool NameResult(CVorn4LIRInstruction& instruction, uint32_t position) {
        uint32_t& reg = instruction.WrittenRegisters()[position];
        uint8_t& isExit = instruction.WrittenRegisterFlags()[position];
        const uint32_t name = isExit ? GetExitName(reg) : symbols_.TakeVirtualRegisters();
        isExit = false;
        if (!names_.Set(reg, name))
            return false;
        reg = name;
        return Succeeded(table_.SetInstruction(name, &instruction));
    }

    bool Forward(CVorn4LIRInstruction& copy) {
        copy.passState.isDead = true;
        const auto read = copy.ReadRegisters();
        const auto written = copy.WrittenRegisters();
        for (size_t i = 0; i < read.size(); ++i) {
            if (!names_.Set(written[i], read[i]))
                return false;
        }
        return true;
    }

    // Leaves the results in the registers that the instruction names: its readers find them there.
    bool Keep(CVorn4LIRInstruction& instruction) {
        for (const uint32_t reg : instruction.WrittenRegisters()) {
            if (!names_.Set(reg, reg) || !Succeeded(table_.SetInstruction(reg, &instruction)))
                return false;
        }
        return EnterReads(instruction);
    }

    bool EnterReads(CVorn4LIRInstruction& instruction) {
        return std::ranges::all_of(instruction.ReadRegisters(),
            [&](uint32_t reg) { return Succeeded(table_.AddUse(reg, &instruction)); });
    }

    // ---- Calls

    // The registers under which functions hand values to each other are written again by each call,
    // so the caller keeps none of them in use. The position moves on to the last instruction that
    // belongs to the call.
    uint32_t RenameCall(CBlock& block, CBlock::CPosition& position) {
        CVorn4KernelFunction* const callee = FindCalledFunction(graph_, **position);
        if (!callee || !callee->GetRegisterMap())
            return kInvalidRequest;
        if (!Rename(**position))
            return kOutOfMemory;
        uint32_t result = HandIn(block, position, *callee);
        CBlock::CPosition next = position;
        ++next;
        if (Succeeded(result))
            result = TakeOver(block, next, *callee->GetRegisterMap());
        position = --next;
        return result;
    }

    uint32_t HandIn(CBlock& block, const CBlock::CPosition& call, CVorn4KernelFunction& callee) {
        const uint32_t callSite = callee.callSiteCursor++;
        for (CVorn4LIRInstruction* instruction : callee.GetGraph().entry->GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            if (callSite >= phi.GetValueCount())
                return kInvalidRequest;
            const uint32_t value = symbols_.TakeVirtualRegisters();
            const uint32_t result =
                names_.IsKnown(phi.GetKey())
                    ? InsertFixedCopy(block, call, phi.IsFlagPhi(), value, names_.Get(phi.GetKey()))
                    : InsertZero(block, call, phi.IsFlagPhi(), value);
            if (!Succeeded(result))
                return result;
            channels_.Apply(phi.GetKey(), *table_.GetInstruction(value));
            // The phi's values for later calls are the same for now: some of these calls may stand
            // in code that was left out.
            for (uint32_t i = callSite; i < phi.GetValueCount(); ++i)
                phi.Value(i) = value;
            if (!Succeeded(table_.AddUse(value, &phi)))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    uint32_t TakeOver(CBlock& block, const CBlock::CPosition& behindCall,
        const CVorn4KernelFunction::CRegisterMap& exitNames) {
        const CRegisterSet& flags = graph_.GetFunction()->GetOwner().registerMarks;
        for (uint32_t reg = 0; reg < exitNames.GetSize(); ++reg) {
            const uint32_t exitName = exitNames.GetElement(reg);
            if (exitName == kNoName)
                continue;
            const uint32_t name = symbols_.TakeVirtualRegisters();
            const uint32_t result =
                InsertFixedCopy(block, behindCall, flags.IsSet(reg), name, exitName);
            if (!Succeeded(result))
                return result;
            channels_.Apply(reg, *table_.GetInstruction(name));
            if (!names_.Set(reg, name))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    uint32_t InsertFixedCopy(CBlock& block, const CBlock::CPosition& position, bool isFlag,
        uint32_t destination, uint32_t source) {
        const CBlock::ECopy kind = isFlag ? CBlock::ECopy::Flag : CBlock::ECopy::Register;
        CVorn4LIRInstruction* copy;
        const uint32_t result = block.InsertCopy(
            kind, CBlock::GetCopyWidth(kind, simdWidth_), 1, destination, source, position, copy);
        if (!Succeeded(result))
            return result;
        static_cast<CVorn4CommonDataMovementInstruction*>(copy)->SetFixedRegisters(true);
        return EnterReads(*copy) && Succeeded(table_.SetInstruction(destination, copy))
                   ? kSuccess
                   : kOutOfMemory;
    }

    // Hands in 0 for a register that the caller never wrote.
    uint32_t InsertZero(
        CBlock& block, const CBlock::CPosition& position, bool isFlag, uint32_t reg) {
        CVorn4LIRInstruction* instruction;
        uint32_t result;
        if (isFlag) {
            CVorn4InitInstruction* init;
            result = CVorn4InitInstruction::Create(
                block.GetPool(), block.GetKernel().descriptor, EInitOpcode::Flag, 1, init);
            instruction = init;
        } else {
            CVorn4CSALUInstruction* move;
            result = CVorn4CSALUInstruction::Create(block.GetPool(), block.GetKernel().descriptor,
                EAluOpcode::MOV_I, CBlock::GetCopyWidth(CBlock::ECopy::Register, simdWidth_), 1,
                false, move);
            if (move)
                move->SetSourceImmediate(0, 0);
            instruction = move;
        }
        if (!Succeeded(result))
            return result;
        instruction->WrittenRegisters()[0] = reg;
        result = block.InsertInstruction(position, instruction);
        return Succeeded(result) ? table_.SetInstruction(reg, instruction) : result;
    }

    CVorn4LIRControlFlowGraph& graph_;
    const uint32_t simdWidth_;
    const CValueChannels& channels_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4SSAMappingTable& table_;
    CNames names_;
    // The name of each old register at the function's exit; null for a function that nobody calls.
    const CVorn4KernelFunction::CRegisterMap* exitNames_ = nullptr;
};

} // namespace

uint32_t RenameRegisters(CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth,
    uint32_t registerCount, const CValueChannels& channels, CVorn4ShaderSymbolTable& symbols) {
    return CSSARenaming(graph, simdWidth, channels, symbols).Run(registerCount);
}

} // namespace Dovr3D
