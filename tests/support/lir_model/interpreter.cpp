/*
 * Steps through a kernel's control-flow graph for a single channel and keeps a number or nothing
 * for each component of a register. Run builds the interpreter, which fills the first registers
 * and maps the labels, then hands the main graph to Call. Call takes the instructions in order,
 * goes through Enter whenever a block begins, so that its phis get their values, and leaves
 * arithmetic, copies and USEREG to Execute. Registers, labels and counters are shared by all
 * functions, so a called function sees what its caller wrote.
 */
#include "support/lir_model/interpreter.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <stdexcept>

#include "dovr3d/compiler/lir/alu_evaluation.h"
#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/channel_parallel/comparison.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "support/lir_text/printer.h"

namespace lir_model {

using namespace Dovr3D;

namespace {

constexpr uint32_t kComponents = 4;
// Passes leave their number alone.
constexpr uint32_t kMostJumps = 2000;

// Ends the run from any depth of calls. Run catches this type alone, so an out_of_range from a
// register number beyond the kernel's count goes on to its caller.
struct SProblem : std::runtime_error {
    using runtime_error::runtime_error;
};

// Nothing for what is undefined.
using CValue = std::array<std::optional<uint32_t>, kComponents>;

struct SRegister {
    CValue value;
    uint32_t time = 0; // when it was written
};

class CInterpreter {
public:
    // inputs must hold at least one number, as their count is a divisor here. They repeat over the
    // registers, and the components of one register differ: with inputs {5, 9}, register 3 takes
    // 9, and its z component is 9 + 154 = 163.
    CInterpreter(const lir_text::CKernel& kernel, const std::vector<uint32_t>& inputs)
        : registers_(kernel.GetRegisterCount()) {
        for (uint32_t reg = 0; reg < lir_text::kFirstVirtualRegister; ++reg) {
            for (uint32_t component = 0; component < kComponents; ++component)
                registers_[reg].value[component] = inputs[reg % inputs.size()] + 77 * component;
        }
        kernel.GetFunctions().ForEachFunction([&](CVorn4KernelFunction& function) {
            FindLabels(function.GetGraph());
            return kSuccess;
        });
    }

    // Runs one function until a return, an end of thread or the end of its last block, and calls
    // itself for called functions. The position moves on before the instruction runs, so after a
    // call or a jump not taken it already stands on the following one.
    void Call(CVorn4LIRControlFlowGraph& graph) {
        SPlace place = Enter(graph, 0, nullptr);
        while (true) {
            CInstructionList& instructions = place.block->GetInstructions();
            if (place.next == instructions.End()) {
                if (place.index + 1 == graph.GetBlockCount())
                    return;
                place = Enter(graph, place.index + 1, place.block);
                continue;
            }
            CVorn4LIRInstruction& instruction = **place.next;
            ++place.next;
            if (instruction.IsEndOfThread())
                return;
            if (instruction.IsFlowControl()) {
                const auto& flow = static_cast<const CVorn4LIRFlowControlInstruction&>(instruction);
                if (IsTaken(flow))
                    place = Jump(graph, flow.GetJumpTarget(), place.block);
            } else if (instruction.IsFunction()) {
                if (static_cast<const CVorn4LIRFunctionInstruction&>(instruction).IsReturn())
                    return;
                if (instruction.IsCall())
                    Call(FindCalledFunction(graph, instruction)->GetGraph());
            } else if (!instruction.IsPhi() && !instruction.IsLabel()) {
                Execute(instruction);
            }
        }
    }

    std::vector<uint32_t> shown;

private:
    struct SPlace {
        uint32_t index = 0;
        CVorn4LIRBasicBlock* block = nullptr;
        CVorn4LIRBasicBlock::CPosition next;
    };

    // ---- The way through the code

    void FindLabels(CVorn4LIRControlFlowGraph& graph) {
        // The labels of all functions go into one map, in which a number met twice keeps the last
        // place. The graphs must stay unchanged afterwards, as the map holds positions in their
        // instruction lists.
        for (uint32_t i = 0; i < graph.GetBlockCount(); ++i) {
            CVorn4LIRBasicBlock* const block = graph.GetBlocks().GetElement(i);
            CInstructionList& instructions = block->GetInstructions();
            for (auto position = instructions.Begin(); position != instructions.End(); ++position) {
                if ((*position)->IsLabel())
                    labels_[(*position)->GetImmediate(0)] = {i, block, position};
            }
        }
    }

    SPlace Enter(CVorn4LIRControlFlowGraph& graph, uint32_t index, CVorn4LIRBasicBlock* from) {
        CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(index);
        // from is null at a function's entry, where no edge is asked for. On other ways this also
        // ensures that FindSource finds from among the predecessors.
        if (from && !block.HasPredecessor(from)) {
            throw SProblem("no edge leads from " + std::to_string(from->id) + " to " +
                           std::to_string(block.id));
        }
        // All phis read before any writes.
        std::vector<CValue> values;
        // If r1 takes r2 and r2 takes r1, writing one by one would give both the same value.
        for (CVorn4LIRInstruction* phi : block.GetPhis())
            values.push_back(Read(AsPhi(phi).Value(FindSource(AsPhi(phi), block, from))));
        size_t i = 0;
        for (CVorn4LIRInstruction* phi : block.GetPhis())
            Write(AsPhi(phi).Result(), values[i++]);
        return {index, &block, block.GetInstructions().Begin()};
    }

    // A function's entry has a value for each call: that of the present one was written last.
    uint32_t FindSource(CVorn4PhiInstruction& phi, const CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock* from) const {
        // The values of a phi stand in the order of the block's predecessors, so the place of from
        // in that list is the index of the value.
        if (from) {
            return static_cast<uint32_t>(
                std::ranges::find(block.predecessors, from) - block.predecessors.begin());
        }
        uint32_t newest = 0;
        for (uint32_t i = 1; i < phi.GetValueCount(); ++i) {
            if (registers_.at(phi.Value(i)).time > registers_.at(phi.Value(newest)).time)
                newest = i;
        }
        return newest;
    }

    SPlace Jump(CVorn4LIRControlFlowGraph& graph, uint32_t label, CVorn4LIRBasicBlock* from) {
        // Within a function, going round needs a jump, since blocks otherwise follow each other
        // with rising index. The count covers the whole run, not one function.
        if (++jumps_ > kMostJumps)
            throw SProblem("takes too long");
        const auto target = labels_.find(label);
        if (target == labels_.end())
            throw SProblem("no label " + std::to_string(label));
        SPlace place = Enter(graph, target->second.index, from);
        place.next = target->second.next;
        return place;
    }

    // Decides by the x component of the flag alone; without a flag the jump is unconditional. An
    // if and a conditional loop start jump when the condition fails, the others when it holds.
    bool IsTaken(const CVorn4LIRFlowControlInstruction& flow) const {
        if (!flow.GetJumpTargetCount())
            return false;
        if (!flow.GetFixedSourceCount())
            return true;
        const bool holds = IsSet(flow, 0);
        return flow.IsIf() || flow.IsConditionalLoopStart() ? !holds : holds;
    }
    // An undefined flag ends the run instead of counting as false. With an inverted predicate, a
    // flag of 0 is set and one of 5 is not.
    bool IsSet(const CVorn4LIRInstruction& instruction, uint32_t component) const {
        const auto flag = Read(instruction.FixedSourceRegister(0))[component];
        if (!flag)
            throw SProblem("decides by an undefined flag: " + lir_text::Print(instruction, 8));
        return (*flag != 0) != instruction.IsPredicateInverted();
    }

    // ---- Values

    CValue Read(uint32_t reg) const { return registers_.at(reg).value; }
    // time_ goes up before use, so the first write has time 1 and is newer than anything that was
    // not written yet.
    void Write(uint32_t reg, const CValue& value) { registers_.at(reg) = {value, ++time_}; }

    void Execute(CVorn4LIRInstruction& instruction) {
        const auto read = instruction.ReadRegisters();
        const auto written = instruction.WrittenRegisters();
        // An init leaves its registers undefined but counts as a write, so FindSource can take it
        // for the newest value.
        if (instruction.IsInit()) {
            for (const uint32_t reg : written)
                Write(reg, {});
        } else if (instruction.GetKind() != EInstructionKind::DataMovement) {
            Compute(instruction);
        } else if (instruction.Is(ECommonOpcode::USEREG)) {
            const CValue value = Read(read[0]);
            for (uint32_t i = 0; i < kComponents; ++i) {
                // The swizzle chooses which component is shown at each of the four places.
                // Components shown before an undefined one stay in the list.
                const auto& component = value[GetSelector(instruction.Source(0).swizzle, i)];
                if (!component)
                    throw SProblem("shows an undefined value: " + lir_text::Print(instruction, 8));
                shown.push_back(*component);
            }
        } else if (instruction.Is(ECommonOpcode::COPYREG) ||
                   instruction.Is(ECommonOpcode::COPYFLAG)) {
            // All sources are read before the first write, as the ranges may overlap: in r21-r22 =
            // COPYREG r20-r21, r22 must get the old r21, not the copy of r20.
            std::vector<CValue> values;
            for (const uint32_t reg : read)
                values.push_back(Read(reg));
            for (size_t i = 0; i < written.size(); ++i)
                Write(written[i], values[i]);
        } else {
            throw SProblem("unknown: " + lir_text::Print(instruction, 8));
        }
    }

    // Components are computed where mask and predicate allow, taken from the old value where one
    // is given and needed, and undefined elsewhere. With mask 5, x and z are computed, and y and w
    // can only come from the old value. The register is written once at the end, so a source that
    // is also the destination gives its earlier value throughout.
    void Compute(CVorn4LIRInstruction& instruction) {
        const bool writesFlag = instruction.GetFixedDestinationCount() != 0;
        const SWrittenSlot& slot = instruction.WrittenSlots()[0];
        const SReadSlot* const old =
            writesFlag ? instruction.FindFixedOldValue(0) : instruction.FindOldValue(0);
        CValue result;
        for (uint32_t component = 0; component < kComponents; ++component) {
            const bool isWritten = (slot.GetEffectiveMask() >> component & 1) &&
                                   (!instruction.IsPredicated() || IsSet(instruction, component));
            if (isWritten)
                result[component] = ComputeComponent(instruction, component);
            else if (old && old->count && (old->neededMask >> component & 1))
                result[component] = Read(instruction.RegistersOf(*old)[0])[component];
        }
        Write(instruction.RegistersOf(slot)[0], result);
    }

    // One undefined source makes the component undefined without ending the run; that happens only
    // once the value is shown or decides something.
    std::optional<uint32_t> ComputeComponent(
        const CVorn4LIRInstruction& instruction, uint32_t component) const {
        if (instruction.IsMoveImmediate())
            return instruction.GetImmediate(0);
        std::vector<uint32_t> sources;
        for (uint32_t i = 0; i < instruction.GetSourceCount() - instruction.GetAddedSourceCount();
             ++i) {
            if (instruction.IsImmediate(i)) {
                sources.push_back(instruction.GetImmediate(i));
                continue;
            }
            // The model follows one channel, so the first register of a source is enough, even if
            // the value fills several.
            const auto value = Read(instruction.SourceRegisters(
                i)[0])[GetSelector(instruction.Source(i).swizzle, component)];
            if (!value)
                return std::nullopt;
            sources.push_back(*value);
        }
        switch (instruction.GetKind()) {
        case EInstructionKind::ChannelSerialComparison:
            return Compare<CVorn4CSComparisonInstruction>(instruction, sources);
        case EInstructionKind::ChannelParallelComparison:
            return Compare<CVorn4CPComparisonInstruction>(instruction, sources);
        case EInstructionKind::ChannelSerialAlu:
            return EvaluateAlu(GetAluOperation(static_cast<EAluOpcode>(instruction.GetOpcode())),
                {.sources = sources});
        case EInstructionKind::ChannelParallelAlu:
            return EvaluateAlu(
                GetParallelOperation(static_cast<EParallelOpcode>(instruction.GetOpcode())),
                {.sources = sources});
        default:
            throw SProblem("unknown: " + lir_text::Print(instruction, 8));
        }
    }
    // Comparison must fit the kind of the instruction, which ComputeComponent has checked. Numbers
    // compare as unsigned, so 0xffffffff is not less than 0, and the answer is 1 or 0.
    template <class Comparison>
    static uint32_t Compare(
        const CVorn4LIRInstruction& instruction, const std::vector<uint32_t>& sources) {
        switch (static_cast<const Comparison&>(instruction).GetConditionalModifier()) {
        case EComparison::Less:
            return sources[0] < sources[1];
        case EComparison::GreaterEqual:
            return sources[0] >= sources[1];
        default:
            throw SProblem("unknown: " + lir_text::Print(instruction, 8));
        }
    }

    std::vector<SRegister> registers_;
    std::map<uint32_t, SPlace> labels_;
    uint32_t jumps_ = 0;
    uint32_t time_ = 0;
};

} // namespace

SRun Run(const lir_text::CKernel& kernel, const std::vector<uint32_t>& inputs) {
    CInterpreter interpreter(kernel, inputs);
    std::string problem;
    // What was shown before a problem is returned along with its text.
    try {
        interpreter.Call(kernel.GetGraph());
    } catch (const SProblem& caught) {
        problem = caught.what();
    }
    return {interpreter.shown, problem};
}

} // namespace lir_model
