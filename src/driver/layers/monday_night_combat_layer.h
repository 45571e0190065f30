// The game's vertex shaders count on the arithmetic of older hardware: logarithms and roots of
// negative numbers, and infinities that vanish in a product with 0.
#pragma once

#include "driver/layers/device_layer.h"

namespace D3d {

class MondayNightCombatLayer9 final : public DeviceLayer9 {
    void Install(D3DDDI_DEVICEFUNCS& functions) override;
    HRESULT SetVertexShaderFunc(HANDLE shader);
};

} // namespace D3d
