// What the translators of both families share: the stage that they ask, and the open blocks.
//
// A translator turns the instructions of a shader into low-level ones. It knows the arithmetic, and
// asks its stage for all that depends on that. The stage makes it, owns it and hands it every
// instruction that is not the stage's own.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/translators/block_writer.h"

namespace Dovr3D {

class CChannelTranslator : public Ktl::CObject<CAllocator> {
public:
    using SScratchAccess = IShaderDecomposer::SScratchAccess;
    using EScratchArea = CVorn4ShaderDecomposer::EScratchArea;

    // The stage outlives its translator.
    explicit CChannelTranslator(CVorn4ShaderDecomposer& stage) : stage_(stage), blocks_(stage) {}
    uint32_t Initialize() { return kSuccess; }

    CVorn4ShaderDecomposer& GetStage() const { return stage_; }
    CBlockWriter& GetBlocks() { return blocks_; }

    // Answers 2 for an opcode that is a stage's own, or that the generation lacks.
    virtual uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) = 0;

    // CreateSpillWrite and CreateFillRead put their new instruction in front of the position.
    virtual uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) = 0;
    virtual uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) = 0;

protected:
    CVorn4ShaderDecomposer& stage_;
    CBlockWriter blocks_;
};

} // namespace Dovr3D
