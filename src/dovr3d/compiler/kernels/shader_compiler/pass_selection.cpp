/*
 * Decides which passes are worth running by one walk over all functions of the shader.
 * SOpcodeCensus notes which opcodes occur and counts early discards, while MayPropagate looks at
 * operands for the one question that opcodes can't answer. SelectPasses then combines both with
 * the option flags. The answer describes the shader as it is at the time of the call; passes that
 * run later don't update it.
 */
#include "dovr3d/compiler/kernels/shader_compiler/pass_selection.h"

#include <bitset>

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"
#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

struct SOpcodeCensus {
    std::bitset<kShaderOpcodeSpace> present;
    uint32_t earlyDiscards = 0;

    void Add(const CShaderInstructionList& list) {
        constexpr uint32_t kShortestRest = 11;
        for (uint32_t i = 0; i < list.GetInstructionCount(); ++i) {
            const EShaderOpcode opcode = list.GetOpcode(i);
            present[static_cast<uint32_t>(opcode)] = true;
            // Relies on the discards being neighbours in the enumeration. At least 11 instructions
            // must follow in the same list: among 20, a discard at index 8 counts, as 19 < 20, but
            // one at index 9 does not.
            earlyDiscards += opcode >= DiscardCompare && opcode <= DiscardVectorCompare &&
                             i + kShortestRest < list.GetInstructionCount();
        }
    }
    template <class... Opcodes>
    bool HasAny(Opcodes... opcodes) const {
        return (present[static_cast<uint32_t>(opcodes)] || ...);
    }
};

// Whether the instruction has an index register, or writes a value that propagation may carry on to
// an index register or a condition.
bool MayPropagate(const CShaderInstruction& instruction) {
    // Becomes true with a temporary among the destinations and stays so only while all sources are
    // immediates. An instruction that writes no temporary is thus of interest only for a relative
    // index.
    bool isConstant = false;
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        const SDestinationToken token = instruction.GetDestinationOperand(slot);
        if (token.HasRelativeIndex())
            return true;
        isConstant |= IsTemporary(token);
    }
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        const SSourceToken token = instruction.GetSourceOperand(slot);
        if (token.HasRelativeIndex() || token.HasSecondRelativeIndex())
            return true;
        isConstant &= token.GetType() == ERegisterType::Immediate;
    }
    return isConstant;
}

} // namespace

uint32_t SelectPasses(
    const CShader& shader, const SShaderCompileOptions& options, SPassSelection& out) {
    using O = SShaderCompileOptions;
    const auto allows = [&](O::EPassFlags pass) { return (options.passFlags & pass) != 0; };
    SOpcodeCensus census;
    bool mayPropagate = false;
    const uint32_t result = ForEachFunction(shader, [&](const CShaderFunction& function) {
        census.Add(*function.GetInstructions());
        // The filter stops asking for instructions once one has qualified. It must, because the
        // visitor overwrites mayPropagate and a later instruction would set it back to false.
        return ForEachInstruction(
            function,
            [&](EShaderOpcode) { return !mayPropagate && allows(O::kPropagateConstantIndices); },
            [&](const CShaderInstruction& instruction) {
                mayPropagate = MayPropagate(instruction);
                return kSuccess;
            });
    });

    const bool hasCalls = census.HasAny(Call, CallIf, InterfaceCall);
    // A store in any function takes the hint away from the whole shader, since the census doesn't
    // tell functions apart.
    const bool hintsDiscards =
        allows(O::kHintEarlyDiscards) && !census.HasAny(StoreTyped, StoreRaw, StoreStructured);
    // Conditional calls and returns are handled whatever the options say; the other passes need a
    // flag, or for predication a limit other than zero. hasCalls ignores the options as well,
    // because call graph and depth limit are needed even if nothing is inlined.
    out = {.lowersConditionalCalls = census.HasAny(CallIf),
        .unrollsLoops = allows(O::kUnrollLoops) && census.HasAny(Loop, Repeat),
        .propagatesIndices = mayPropagate,
        .simplifiesConditionals =
            allows(O::kSimplifyConditionals) &&
            census.HasAny(IfCompare, IfSignedCompare, IfUnsignedCompare, If, CallIf, Switch),
        .lowersSingleCaseSwitches = allows(O::kLowerSingleCaseSwitches) && census.HasAny(Switch),
        .predicatesBranches = options.predicationLimit && census.HasAny(If),
        .structuresReturns = census.HasAny(Return, ReturnIf, FunctionReturn, FunctionReturnIf),
        .lowersSwitches = allows(O::kLowerSwitches) && census.HasAny(Switch),
        .hasCalls = hasCalls,
        .inlinesFunctions = allows(O::kInlineFunctions) && hasCalls,
        .earlyDiscardCount = hintsDiscards ? census.earlyDiscards : 0};
    // After a failed walk the selection holds only what was seen until then, so callers must check
    // the result before they use it.
    return result;
}

} // namespace Dovr3D
