/*
 * Switches the hardware's rounding mode for conversions that name a direction, and back to
 * nearest-even behind them. Each conversion has to stand between the two calls, because a mode
 * left set would also apply to later instructions.
 */
#include "dovr3d/compiler/translators/rounding_mode.h"

namespace Dovr3D {

void SetRoundingMode(const CLirBuilder& b, EShaderOpcode opcode) {
    using enum EShaderOpcode;
    switch (opcode) {
    case FloatToHalfTowardZero:
    case SignedToFloatTowardZero:
    case UnsignedToFloatTowardZero:
        b.Move(ECommonOpcode::SET_RTZ, {}, {});
        break;
    case FloatToHalfUp:
    case SignedToFloatUp:
    case UnsignedToFloatUp:
        b.Move(ECommonOpcode::SET_RTPI, {}, {});
        break;
    case FloatToHalfDown:
    case SignedToFloatDown:
    case UnsignedToFloatDown:
        b.Move(ECommonOpcode::SET_RTNI, {}, {});
        break;
    default:
        b.Report(kInvalidRequest);
    }
}

void RestoreRoundingMode(const CLirBuilder& b) {
    b.Move(ECommonOpcode::SET_RTNE, {}, {});
}

} // namespace Dovr3D
