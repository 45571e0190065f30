// What the translations of all shader models into the hardware layer's language share: the walk
// over the instructions, operands, the arithmetic that both stages have, and flow control.
//
// A translator lives for one translation. It fills the shader object that it is given and gives the
// constant map its registers; what registers of its stage stand for, a derived class knows.
// Whatever is wrong with the tokens ends the translation with kInvalidRequest.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <span>

#include "d3d9/shaders/constants/constant_map.h"
#include "d3d9/shaders/shader_settings.h"
#include "d3d9/shaders/tokens/token_scan.h"
#include "d3d9/shaders/tokens/token_stream.h"
#include "dovr3d/il/il_builder.h"

namespace D3d {

namespace IL = Dovr3D::IL;

struct STranslationInput {
    std::span<const uint32_t> tokens;
    const STokenUsage& usage;
    const SShaderSettings& settings;
    CConstantMap& constants;
};

class CShaderTranslator {
public:
    // Answers a result word.
    uint32_t TranslateProgram();

protected:
    CShaderTranslator(const STranslationInput& input, Dovr3D::CShader& shader, uint32_t firstFree);
    ~CShaderTranslator() = default;

    // Translates the instruction in `instruction_`.
    virtual void ConvertInstruction() = 0;
    // MapDestinationRegister and MapSourceRegister find the registers that only this stage has,
    // such as inputs and outputs. They are not asked for temporaries and constants.
    virtual IL::SOperand MapDestinationRegister(const SParameter& destination) = 0;
    virtual IL::SOperand MapSourceRegister(const SParameter& source) = 0;
    // EndMainProgram follows the last instruction of the main program, DeclareRegisters the last of
    // all.
    virtual void EndMainProgram() {}
    virtual void DeclareRegisters() = 0;

    IL::SOperand ConvertDestinationOperand(const SParameter& destination);
    IL::SOperand ConvertSourceOperand(const SParameter& source);
    IL::SOperand Destination() { return ConvertDestinationOperand(instruction_.destination); }
    IL::SOperand Source(uint32_t i) { return ConvertSourceOperand(instruction_.sources[i]); }
    // The source of an operation on one number, which takes the last component that the swizzle
    // names.
    IL::SOperand ScalarSource(uint32_t i) { return Source(i)["w"]; }

    // ConvertArithmetic and ConvertFlowControl answer false for an instruction of another kind.
    bool ConvertArithmetic();
    bool ConvertFlowControl();

    // Writes the instruction that makes the result: it takes the predicate and precision of the
    // original. Steps on the way to it go straight to `il_`.
    template <class... Operands>
    void Emit(Dovr3D::SOpcodeToken token, const Operands&... operands) {
        Append(token, std::array<IL::SOperand, sizeof...(operands)>{operands...});
    }
    void Append(Dovr3D::SOpcodeToken token, std::span<const IL::SOperand> operands);

    IL::SOperand AllocateTemporary() { return IL::Temporary(nextTemporary_++); }
    IL::SOperand GetOrAllocate(IL::SOperand& temporary);
    // A temporary for values that live within one instruction.
    IL::SOperand GetScratch();
    // Ends the translation, and answers an operand to go on with until it has ended.
    IL::SOperand Refuse();
    bool HasFailed() const { return !Dovr3D::Succeeded(il_.GetResult()); }

    const STokenUsage& usage_;
    const SShaderSettings& settings_;
    CConstantMap& constants_;
    CTokenReader reader_;
    const uint32_t version_;
    Dovr3D::CILBuilder<Dovr3D::CShader> il_;
    SInstruction instruction_;
    // The loop register aL, in x; of type Null until it is needed.
    IL::SOperand loopRegister_;
    // Whether log and rsq take the absolute value of their source.
    bool takesAbsoluteOperands_ = true;

private:
    static constexpr uint32_t kLoopDepthLimit = 4; // for loop and for rep
    static constexpr uint32_t kBlockDepthLimit = 64;
    static constexpr uint32_t kLabelCount = 2048;

    struct SLoopLevel {
        IL::SOperand counter; // each of type Null until it is needed
        IL::SOperand savedLoopRegister;
        IL::SOperand step;
    };

    IL::SOperand MapConstant(uint32_t base, uint32_t count, const SParameter& source);
    IL::SOperand MapAddress(const SParameter& parameter);
    void ConvertMatrixProduct();
    void ConvertSineCosine();

    Dovr3D::SOpcodeToken WithComparison(Dovr3D::EShaderOpcode opcode);
    void EmitTest(Dovr3D::EShaderOpcode opcode, const SParameter& condition, uint32_t label = 0);
    void EmitLabelled(Dovr3D::EShaderOpcode opcode);
    uint32_t NoteLabel(std::bitset<kLabelCount>& labels);
    void OpenBlock();
    bool CloseBlock(EOpcode opener);
    bool SkipEmptyLoop(EOpcode closer);
    void BeginLoop();
    void EndLoop();
    void BeginRepetition(SLoopLevel& level, const IL::SOperand& count);
    void LeaveMainProgram();
    bool IsFlowComplete() const;

    Dovr3D::CShader& shader_;
    uint32_t nextTemporary_;
    IL::SOperand scratch_;

    // The instruction that opened each block, innermost last.
    std::array<EOpcode, kBlockDepthLimit> blocks_{};
    uint32_t blockDepth_ = 0;
    std::array<SLoopLevel, kLoopDepthLimit> loops_;
    std::array<SLoopLevel, kLoopDepthLimit> repetitions_;
    uint32_t loopDepth_ = 0;
    uint32_t repetitionDepth_ = 0;
    std::bitset<kLabelCount> calledLabels_;
    std::bitset<kLabelCount> definedLabels_;
    bool isInMainProgram_ = true;
    // Whether the last instruction was the ret that ends a function.
    bool hasReturned_ = false;
};

} // namespace D3d
