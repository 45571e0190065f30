// Stands in front of every device function and changes nothing: the frame in which a developer
// watches or changes any of them.
#pragma once

#include "driver/layers/device_layer.h"

namespace D3d {

class DDIHookUlt9 final : public DeviceLayer9 {
    void Install(D3DDDI_DEVICEFUNCS& functions) override;
};

} // namespace D3d
