// What a channel-serial translator keeps from one instruction of the shader to the next.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/registers/translator_registers.h"
#include "dovr3d/compiler/translators/block_writer.h"

namespace Dovr3D {

struct SSerialContext {
    CVorn4ShaderDecomposer& stage;
    CVorn4ChannelSerialShaderSymbolTable& symbols;
    CTranslatorRegisters registers;
    CBlockWriter& blocks;
    // The number of the last message group. Messages of one group may be sent without a break.
    uint32_t lastMessageGroup = 0;

    bool IsPixelStage() const { return stage.GetStageShader()->GetStage() == EShaderStage::Pixel; }
};

} // namespace Dovr3D
