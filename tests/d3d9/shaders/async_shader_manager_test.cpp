/*
 * Shows that a vertex shader built by the asynchronous manager can be bound whether its build was
 * waited for or abandoned, and that its kernel has a cache entry in the first case alone. Each
 * round stores the code, submits the shader, settles the submission and binds it, in that order.
 */
#include "d3d9/shaders/async_shader_manager.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/shaders/vertex/vertex_shader.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"
#include "support/driver/driver_test.h"
#include "support/shader_text/assemble.h"

namespace D3d {
namespace {

using AsyncShaders = DeviceTest;
ON_EACH_GENERATION(AsyncShaders);

// The cache of kernels belongs to the device's thread.
TEST_P(AsyncShaders, TheCacheLearnsOfAVertexShaderWhenItIsWaitedFor) {
    LH_D3DCONTEXT& context = *LH_D3DDEVICE::FromHandle(device->Handle())->GetContext();
    const std::vector<UINT> tokens =
        shader_text::Assemble("vs_2_0\n dcl_position v0\n mov oPos, v0");
    CConstantArray constants(Dovr3D::EShaderStage::Vertex);
    // One manager serves both rounds; the test owns it and deletes it once both shaders have left
    // their scope.
    AsyncShaderMgr* manager = AsyncShaderMgr::Create({.buildsVertexShaders = true});
    ASSERT_TRUE(manager);
    for (const bool isAwaited : {false, true}) {
        CD3dVertexShader shader(
            {context.GetShaders().GetSettings(), &context.GetHardwareContext(), constants},
            tokens[0], 0);
        ASSERT_TRUE(shader.StoreShaderFunction(tokens));
        ASSERT_TRUE(manager->Submit(shader));
        ASSERT_TRUE(isAwaited ? AsyncShaderMgr::Wait(shader) : AsyncShaderMgr::Abandon(shader));
        ASSERT_TRUE(shader.Bind(0));
        const Dovr3D::SStateRecord& record = *context.GetStateProcessor().GetCurrentRecord();
        // The bound shader is read from the current state record, so Bind must come first.
        EXPECT_EQ(record.Stage(Dovr3D::EShaderStage::Vertex).shader->GetCacheEntry() != nullptr,
            isAwaited);
    }
    delete manager;
}

} // namespace
} // namespace D3d
