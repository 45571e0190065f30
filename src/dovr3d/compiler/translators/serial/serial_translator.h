// Turns the instructions of pixel and compute shaders into low-level ones: one for each component
// of a result and each row of the dispatch, which is the channels that one instruction serves.
//
// A stage decomposer owns a translator and hands it every instruction that is not the stage's own.
// For its own instructions a stage may borrow the translator's ways to the operands: they lead
// through the staging registers of the symbol table.
//
// One class serves all generations. What an opcode becomes is up to its handler
// (serial_handlers.h), which asks for the generation where that matters.
//
// The symbol table needs its pool and its spare registers on every generation.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/translators/channel_translator.h"
#include "dovr3d/compiler/translators/serial/serial_context.h"

namespace Dovr3D {

class CVorn4ChannelSerialShaderDecomposer final : public CChannelTranslator {
public:
    // Answers a translator with one reference. The stage's symbol table is a channel-serial one.
    static uint32_t Create(
        CVorn4ShaderDecomposer& stage, CVorn4ChannelSerialShaderDecomposer*& out);
    explicit CVorn4ChannelSerialShaderDecomposer(CVorn4ShaderDecomposer& stage);

    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;

    uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override;
    uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override;

    // ---- Operands, for all channels of the dispatch. Modifiers and saturation are left to the
    // caller.

    // Loads what the swizzle selects for the component into sources(source, component).
    uint32_t LoadSourceOperand(const CShaderInstruction& instruction, uint32_t source,
        uint32_t component, CVorn4LIRInstructionList& list);
    // Loads what the destination holds now into results(destination, component).
    // No caller reaches this.
    uint32_t LoadDestinationOperand(const CShaderInstruction& instruction, uint32_t destination,
        uint32_t component, CVorn4LIRInstructionList& list);
    // Loads what the predicate's swizzle selects for the component into flags(flag); never
    // inverted.
    uint32_t LoadPredicateFlag(const CShaderInstruction& instruction, uint32_t flag,
        uint32_t component, CVorn4LIRInstructionList& list);
    // Loads the flag of a source that names the predicate register into flags(source); never
    // inverted.
    uint32_t LoadSourceFlag(const CShaderInstruction& instruction, uint32_t source,
        uint32_t component, CVorn4LIRInstructionList& list);
    // Stores results(destination, staged) into a component of the destination, whatever the
    // predicate says. The predicate register takes flags(0).
    uint32_t StoreDestination(const CShaderInstruction& instruction, uint32_t destination,
        uint32_t staged, uint32_t component, CVorn4LIRInstructionList& list);

    // ---- Blocks

    // Whether no if and no loop of the shader is open.
    bool IsOutsideAllBlocks() const { return context_.blocks.IsOutsideAllBlocks(); }
    // Opens an if on flags(0). An if for all channels is entered by all or by none: when the flag
    // is set in each.
    uint32_t EmitIfOnFlag(bool isInverted, bool isForAllChannels, CVorn4LIRInstructionList& list);
    uint32_t EmitEndIf(CVorn4LIRInstructionList& list);

private:
    // Has `emit` write code for each row of channels.
    template <class Emit>
    uint32_t EmitInRows(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list, Emit emit);
    uint32_t LoadFlag(const CShaderInstruction& instruction, SSourceToken token, uint32_t flag,
        uint32_t component, CVorn4LIRInstructionList& list);
    uint32_t InsertScratchAccess(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, ECommonOpcode opcode,
        const SScratchAccess& access);

    SSerialContext context_;
};

} // namespace Dovr3D
