// Turns the instructions of vertex, geometry, hull and domain shaders into low-level ones that work
// on whole vectors.
//
// A stage decomposer owns a translator and hands it every instruction that is not the stage's own.
// What an opcode computes is said by its handler (handlers.h). The translator knows where operands
// lie and which blocks are open. This class serves generation 6; parallel_translator_vorn7.h
// derives that of the later ones, which have more places for operands.
//
// Operands that lie in registers are read and written in place, and values in between get fresh
// virtual registers. The staging registers of the symbol table carry only what passes between the
// translator and its stage.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_operand.h"
#include "dovr3d/compiler/translators/channel_translator.h"

namespace Dovr3D {

class CVectorTranslation;
class CVorn4ChannelParallelShaderSymbolTable;
struct SRegisterAddress;
struct SRegisterIndex;

class CVorn4ChannelParallelShaderDecomposer : public CChannelTranslator {
public:
    // Answers the translator of the stage's generation with one reference. The stage's symbol table
    // is a channel-parallel one.
    static uint32_t Create(
        CVorn4ShaderDecomposer& stage, CVorn4ChannelParallelShaderDecomposer*& out);
    using CChannelTranslator::CChannelTranslator;

    CVorn4ChannelParallelShaderSymbolTable& GetSymbols() const;

    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;

    uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override;
    uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override;

    // ---- For the handlers. Failures go into the translation's result.

    // The register that is the operand; none when its value has to be fetched and stored.
    virtual SLirOperand FindRegister(CVectorTranslation& t, const SRegisterAddress& address);
    // Fetch and Store serve the operands that have no register. What is stored is a whole vector.
    virtual SLirOperand Fetch(CVectorTranslation& t, const SRegisterAddress& address);
    virtual void Store(CVectorTranslation& t, const SRegisterAddress& address, SLirOperand value);

protected:
    // Loads a constant. `buffer` is the index of the constant buffer if the running kernel picks
    // that, else none.
    SLirOperand LoadConstant(
        CVectorTranslation& t, const SRegisterAddress& address, SLirOperand buffer);
    // The declaration of the array, of which the address must name an element.
    struct SArray {
        uint32_t size = 0;
        bool isInRegisters = false;
    };
    SArray FindArray(CVectorTranslation& t, const SRegisterAddress& address) const;

private:
    SLirOperand FetchInput(CVectorTranslation& t, const SRegisterAddress& address);
    // Where an indexed temporary or output lies in scratch memory.
    struct SScratchPlace;
    SScratchPlace FindInScratch(CVectorTranslation& t, const SRegisterAddress& address);
};

} // namespace Dovr3D
