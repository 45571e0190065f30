#include "driver/layers/monday_night_combat_layer.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/entries/entry_guard.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/shaders/vertex/vertex_shader.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {

void MondayNightCombatLayer9::Install(D3DDDI_DEVICEFUNCS& functions) {
    FindContext(device_)->GetShaders().GetSettings().takesAbsoluteOperands = true;
    functions.pfnSetVertexShaderFunc = Entry<&MondayNightCombatLayer9::SetVertexShaderFunc>;
}

HRESULT MondayNightCombatLayer9::SetVertexShaderFunc(HANDLE shader) {
    FindContext(device_)->GetStateProcessor().SetVertexShaderBelowModel3(
        !shader || static_cast<CD3dVertexShader*>(shader)->GetVersion() < D3DVS_VERSION(3, 0));
    return saved_.pfnSetVertexShaderFunc(device_, shader);
}

} // namespace D3d
