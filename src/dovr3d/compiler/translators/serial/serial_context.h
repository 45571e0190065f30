// What a channel-serial translator keeps from one instruction of the shader to the next.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/registers/translator_registers.h"
#include "dovr3d/compiler/translators/block_writer.h"

namespace Dovr3D {

enum class ESerialStage : uint32_t { Pixel, Compute };

struct SSerialContext {
    // Answers for the stage.
    CVorn4ShaderDecomposer& translator;
    CVorn4ChannelSerialShaderSymbolTable& symbols;
    ESerialStage stage;
    CTranslatorRegisters registers;
    CBlockWriter blocks;
    // Messages of one group may be sent without a break.
    uint32_t lastMessageGroup = 0;
};

} // namespace Dovr3D
