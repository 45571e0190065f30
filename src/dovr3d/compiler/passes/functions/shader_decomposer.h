// What the compile driver needs of whoever turns a shader into low-level instructions.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/graph/basic_block.h"

namespace Dovr3D {

class CShader;
class CShaderFunction;
class CVorn4LIRInstructionList;
class IPointerLowering;

class IShaderDecomposer {
public:
    virtual ~IShaderDecomposer() = default;

    virtual uint32_t GetSimdWidth() const = 0;
    // Null for a kernel without a shader.
    virtual CShader* GetStageShader() const = 0;
    virtual bool IsChannelParallel() const = 0;
    // Whether an instruction may kill pixels.
    virtual bool UsesPixelKill() const = 0;

    virtual uint32_t DecomposeFunction(
        CShaderFunction& function, CVorn4LIRInstructionList& list) = 0;
    // Writes the instructions of a kernel whose shader has no functions.
    virtual uint32_t DecomposeDefaultKernel(CVorn4LIRInstructionList& list) = 0;

    // Null in a stage that writes no pointer macros.
    virtual IPointerLowering* GetPointerLowering() { return nullptr; }

    // A run of registers on its way to or from a slot of the thread's scratch memory.
    struct SScratchAccess {
        uint32_t slot = 0;
        uint32_t firstRegister = 0;
        uint32_t registerCount = 0;
        uint32_t simdWidth = 0;
        uint32_t flags = 0; // EInstructionFlags
        uint32_t quarter = 0;
        // A fill may load all channels, not only those that run: that is faster.
        bool ignoresMask = false;
    };
    // CreateSpillWrite and CreateFillRead put the new instruction in front of the position.
    virtual uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) = 0;
    virtual uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) = 0;
};

} // namespace Dovr3D
