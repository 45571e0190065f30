// Executes what random_shader.h writes, one instruction after the other, for a single vertex or
// pixel.
#pragma once

#include <map>
#include <stdexcept>
#include <vector>

#include "dovr3d/il/block_nesting.h"
#include "support/il_text/opcode_names.h"
#include "support/il_text/parser.h"
#include "support/shader_run/kernel_fixture.h"

namespace Dovr3D {

// The text is parsed once, and each Run walks the same instructions with a register map of its
// own, so runs do not affect one another. RunBlock executes a stretch of code and hands inner
// blocks to RunConstruct, which calls RunBlock again; the exit value they return tells the outer
// levels how far to unwind.
class CILReading {
public:
    using SVector = shader_run::SVector;

    CILReading(const std::string& text, const std::vector<SVector>& constants)
        : code_(il_text::ParseProgram(text).instructions), constants_(constants) {}

    // From input 0 to output 0.
    SVector Run(const SVector& input) const {
        // Only input 0 is filled. Other registers come into being, value-initialised, when they
        // are first looked up, which is why even reads need a map that can change.
        CRegisters registers = {{{ERegisterType::Input, 0, kNoElement}, input}};
        RunBlock(registers, 0);
        return registers[{ERegisterType::Output, 0, kNoElement}];
    }

private:
    using enum EShaderOpcode;
    // Keeps a plain register apart from an array of the same number: r0 and r0[0] are different
    // keys.
    static constexpr uint32_t kNoElement = UINT32_MAX;
    // By file, number and element.
    using CRegisters = std::map<std::tuple<ERegisterType, uint32_t, uint32_t>, SVector>;
    // End means that the block ran to its closing instruction. The others travel outwards until a
    // loop, a switch or a call takes them.
    enum class EExit { End, Break, Continue, Return };

    // The index register's component is chosen by its own selector and the offset is added: with
    // r0.x = 2, cb0[r0.x + 1] gives element 3.
    static uint32_t GetElement(
        CRegisters& r, bool isPicked, SSourceToken index, bool hasOffset, uint32_t offset) {
        if (!isPicked)
            return hasOffset ? offset : kNoElement;
        return r[{index.GetType(), index.number, kNoElement}].bits[index.GetSelector(0)] +
               (hasOffset ? offset : 0);
    }
    uint32_t Read(
        CRegisters& r, const CShaderInstruction& in, uint32_t slot, uint32_t component = 0) const {
        const SSourceToken token = in.GetSourceOperand(slot);
        // An immediate whose number is 1 has a single value, which serves for any component asked
        // for.
        if (token.GetType() == ERegisterType::Immediate)
            return in.GetSourceImmediate(slot, token.number == 1 ? 0 : component);
        const uint32_t element = GetElement(r, token.HasRelativeIndex(),
            in.GetSourceRelativeIndex(slot), token.HasIndexOffset(), in.GetSourceIndexOffset(slot));
        // The constants are found by element alone, whatever the buffer's number; at() throws when
        // the element lies past the end.
        const SVector& value = token.GetType() == ERegisterType::ConstantBuffer
                                   ? constants_.at(element)
                                   : r[{token.GetType(), token.number, element}];
        return value.bits[token.GetSelector(component)];
    }
    static SVector& FindDestination(CRegisters& r, const CShaderInstruction& in) {
        const SDestinationToken token = in.GetDestinationOperand(0);
        return r[{token.GetType(), token.number,
            GetElement(r, token.HasRelativeIndex(), in.GetDestinationRelativeIndex(0),
                token.HasIndexOffset(), in.GetDestinationIndexOffset(0))}];
    }
    // All values that are compared are small.
    static bool Compare(const CShaderInstruction& in, uint32_t a, uint32_t b) {
        // The place in the table is the comparison's numeric value, so the order must not change.
        // Its bits add up: 1 is greater, 2 equal and 4 less, so 3 is greater or equal and 5 is
        // unequal.
        const bool outcomes[] = {false, a > b, a == b, a >= b, a < b, a != b, a <= b};
        return outcomes[uint32_t(in.GetOpcodeToken().GetComparison())];
    }
    bool Holds(CRegisters& r, const CShaderInstruction& in) const {
        if (HasComparisonFunction(in.GetOpcode()))
            return Compare(in, Read(r, in, 0), Read(r, in, 1));
        // An instruction without a comparison or a test always holds. For a test, both sides must
        // agree: the value 5 under _nz gives false == false, which holds.
        return !HasTestSelector(in.GetOpcode()) ||
               !Read(r, in, 0) == (in.GetOpcodeToken().GetTestSelector() == ETestSelector::Zero);
    }

    static uint32_t Compute(const CShaderInstruction& in, uint32_t a, uint32_t b, uint32_t c) {
        switch (in.GetOpcode()) {
        case Move:
            return a;
        case Not:
            return ~a;
        case SignedNegate:
            return 0 - a;
        case SignedAdd:
            return a + b;
        case SignedMultiplyAdd:
            return a * b + c;
        case And:
            return a & b;
        case ExclusiveOr:
            return a ^ b;
        case FloatToSigned:
            // The cast drops the fraction, so 2.75 becomes 2. It is defined only for values above
            // -1 and below 2 to the power of 32.
            return uint32_t(std::bit_cast<float>(a));
        case SetSignedCompare:
        case SetUnsignedCompare:
            // True becomes a word with all bits set, false becomes 0.
            return 0u - Compare(in, a, b);
        default:
            // An opcode that the generator newly writes needs a case above, or the run ends here
            // with its name.
            throw std::runtime_error(GetOpcodeName(in.GetOpcode()));
        }
    }
    void Assign(CRegisters& r, const CShaderInstruction& in) const {
        // Starting from the old value keeps the components outside the write mask. The register
        // itself is written only at the end, so mov r0.xy, r0.yx reads both old components.
        SVector result = FindDestination(r, in);
        for (uint32_t c = 0; c < 4; ++c) {
            if (in.GetDestinationOperand(0).GetWriteMask() >> c & 1)
                result.bits[c] =
                    Compute(in, Read(r, in, 0, c), Read(r, in, 1, c), Read(r, in, 2, c));
        }
        FindDestination(r, in) = result;
    }

    // The first instruction of the block that begins there, and in no inner one, that is wanted;
    // else its end.
    template <class IsWanted>
    size_t Find(size_t opener, IsWanted isWanted) const {
        // Follow counts an opener up and its closer down, so the sum falls below zero exactly at
        // the closer of the block that was entered. The search has no other bound and needs
        // balanced blocks.
        SBlockNesting nesting;
        for (size_t i = opener + 1;; ++i) {
            nesting.Follow(code_[i].GetOpcode());
            if (nesting.ifs + nesting.loops + nesting.switches < 0 ||
                (nesting.IsOutsideAll() && isWanted(code_[i])))
                return i;
        }
    }
    size_t Find(size_t opener, EShaderOpcode opcode = None) const {
        return Find(opener, [&](const CShaderInstruction& in) { return in.GetOpcode() == opcode; });
    }

    EExit RunLoop(CRegisters& r, size_t opener) const {
        const CShaderInstruction& in = code_[opener];
        uint32_t none = 0;
        const bool isCounted = in.GetOpcode() == Repeat;
        // The counter lives in the register map, so the body sees its value. The reference holds
        // while the body adds registers, because std::map does not move its elements. An open loop
        // counts in a local that nobody reads.
        uint32_t& counter =
            isCounted ? FindDestination(r, in)
                            .bits[std::countr_zero(in.GetDestinationOperand(0).GetWriteMask())]
                      : none;
        // Bound and step are read anew on each pass. An open loop has no test here and ends only
        // by a break or a return.
        for (counter = Read(r, in, 0); !isCounted || counter < Read(r, in, 1);
             counter += Read(r, in, 2)) {
            // Continue is treated like End: both go on to the step.
            if (const EExit exit = RunBlock(r, opener + 1);
                exit == EExit::Break || exit == EExit::Return)
                return exit;
        }
        return EExit::End;
    }
    EExit RunConstruct(CRegisters& r, size_t opener) const {
        const CShaderInstruction& in = code_[opener];
        if (OpensIf(in.GetOpcode())) {
            // When the condition fails, the search stops at the else of this if or, without one,
            // at its endif, and then there is nothing to run.
            const size_t first = Holds(r, in) ? opener : Find(opener, Else);
            return code_[first].GetOpcode() == EndIf ? EExit::End : RunBlock(r, first + 1);
        }
        size_t label = opener;
        if (in.GetOpcode() == Switch) {
            // The cases are searched before the default, so a default written ahead of the
            // matching case does not win. Without either, label ends at endswitch, where RunBlock
            // returns at once.
            label = Find(opener, [&](const CShaderInstruction& other) {
                return other.GetOpcode() == Case && Read(r, other, 0) == Read(r, in, 0);
            });
            label = code_[label].GetOpcode() == Case ? label : Find(opener, Default);
        }
        // Find starts behind the opener, so label still equals opener only for a loop.
        const EExit exit = label == opener ? RunLoop(r, opener) : RunBlock(r, label);
        // A loop or a switch uses up its break here. An if has returned above and passes the break
        // on, and a continue inside a switch goes on to the loop around it.
        return exit == EExit::Break ? EExit::End : exit;
    }
    EExit RunBlock(CRegisters& r, size_t i) const {
        for (;; ++i) {
            const CShaderInstruction& in = code_[i];
            const EShaderOpcode opcode = in.GetOpcode();
            if (opcode == Else || opcode == EndIf || opcode == EndSwitch || ClosesLoop(opcode))
                return EExit::End;
            if (OpensIf(opcode) || OpensLoop(opcode) || opcode == Switch) {
                if (const EExit exit = RunConstruct(r, i); exit != EExit::End)
                    return exit;
                // Moves to the closer of the construct that has just run; the loop's step then
                // passes it.
                i = Find(i);
            } else if (!IsFlowControlOpcode(opcode)) {
                // A case or default met while running is fallen through, and a jump whose
                // condition fails does nothing.
                Assign(r, in);
            } else if (opcode == Case || opcode == Default || !Holds(r, in)) {
                continue;
            } else if (opcode == Call || opcode == CallIf) {
                size_t label = 0;
                while (code_[label].GetOpcode() != Label ||
                       code_[label].GetLabelIndex() != in.GetLabelIndex())
                    ++label;
                // The exit is dropped because a return ends the called function alone. The label
                // must exist, as the search for it has no end.
                RunBlock(r, label + 1);
            } else {
                return IsBreakOpcode(opcode)      ? EExit::Break
                       : IsContinueOpcode(opcode) ? EExit::Continue
                                                  : EExit::Return;
            }
        }
    }

    const std::vector<CShaderInstruction> code_;
    const std::vector<SVector> constants_;
};

} // namespace Dovr3D
