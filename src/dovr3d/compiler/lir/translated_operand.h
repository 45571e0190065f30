// What translators may know of one operand of a shader instruction when they fill a low-level one.
//
// No caller reaches this: they write operands with CLirBuilder and CSerialEmitter.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

struct STranslatedSource {
    // The temporary that stands for the shader's register; null for a plain immediate.
    CTemporaryRegister* registerMap = nullptr;
    uint8_t swizzle = kIdentitySwizzle;
    uint32_t immediate = 0;
    // Keeps the source from becoming an immediate, even when the register is known to be constant.
    bool isRegisterOnly = false;
    bool negate = false;
    bool absolute = false;

    bool HasIdentitySwizzle() const { return swizzle == kIdentitySwizzle; }
};

struct STranslatedDestination {
    CTemporaryRegister* registerMap = nullptr;
    uint8_t writeMask = kAllChannels;
    bool saturate = false;
    // The flag; null when the instruction is not predicated.
    CTemporaryRegister* predicate = nullptr;
};

} // namespace Dovr3D
