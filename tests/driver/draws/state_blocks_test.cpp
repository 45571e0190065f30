/*
 * Drives the driver's state sets through recording, creating, capturing, executing and deleting,
 * and judges them by the pixels drawn afterwards. Most tests change states after a block was made,
 * execute it and draw, so that a state the block holds shows its old value and any other its new
 * one. The rest cover handles that name no block, allocations that fail, and shaders, which blocks
 * hold for Direct3D 8 but not for 9. Begin and end have to enclose the states to be recorded; in
 * between, states go to the block and not to the device.
 */
#include "support/allocation_failures.h"
#include "support/driver/driver_test.h"

namespace {

constexpr D3DCOLOR kWhite = 0xFFFFFFFF;

class StateBlocks : public DeviceTest {
protected:
    // Answers the block's handle.
    uintptr_t Do(D3DHAL_STATESETOP operation, uintptr_t handle = 1, UINT type = 0) {
        // The driver may write a handle of its own into the request, so the answer is read back
        // from there.
        D3DDDIARG_STATESET request = {
            operation, D3DSTATEBLOCKTYPE(type), reinterpret_cast<HANDLE>(handle)};
        // Operations on handles without a block are expected to succeed too.
        EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnStateSet, &request), S_OK);
        return reinterpret_cast<uintptr_t>(request.hStateSet);
    }
    D3DCOLOR Draw() {
        DrawQuad(kWhite);
        return Pixel(5, 5);
    }
};
ON_EACH_GENERATION(StateBlocks);

TEST_P(StateBlocks, RecordStatesWithoutSettingThem) {
    Do(D3DHAL_STATESETBEGIN);
    // The later of two values for one state is the one to be kept.
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 1);
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 0xFF000002);
    // No such state exists; recording it must do no harm to the block.
    device->SetRenderState(0x7FFFFFFF, 0);
    device->SetTextureStageState(0, D3DTSS_COLORARG1, D3DTA_TFACTOR);
    Do(D3DHAL_STATESETEND);
    // Still white, since the recorded texture factor has not become the colour argument.
    EXPECT_EQ(Draw(), kWhite);
    Do(D3DHAL_STATESETEXECUTE);
    EXPECT_EQ(Draw(), 0xFF000002);

    // A capture takes new values, and no new states.
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 0xFF000003);
    // Not in the block, so the capture must not add it. If it did, executing would forbid all
    // writes and leave the pixel of the draw before.
    device->SetRenderState(D3DRS_COLORWRITEENABLE, 0);
    Do(D3DHAL_STATESETCAPTURE);
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 4);
    device->SetRenderState(D3DRS_COLORWRITEENABLE, 0xF);
    Do(D3DHAL_STATESETEXECUTE);
    EXPECT_EQ(Draw(), 0xFF000003);
}

// A handle of 0 asks the driver to choose one. The blocks are executed in another order than they
// were made, so handles that got mixed up would show.
TEST_P(StateBlocks, GetAHandleWhereTheRuntimeHasChosenNone) {
    device->SetTextureStageState(0, D3DTSS_COLORARG1, D3DTA_TFACTOR);
    const auto record = [&](D3DCOLOR factor) {
        const uintptr_t handle = Do(D3DHAL_STATESETBEGIN, 0);
        device->SetRenderState(D3DRS_TEXTUREFACTOR, factor);
        Do(D3DHAL_STATESETEND);
        return handle;
    };
    const uintptr_t first = record(0xFF000001);
    const uintptr_t second = record(0xFF000002);
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 0xFF000003);
    const uintptr_t whole = Do(D3DHAL_STATESETCREATE, 0, D3DSBT_ALL);
    for (const auto& [handle, factor] :
        {std::pair{first, 0xFF000001}, {whole, 0xFF000003}, {second, 0xFF000002}}) {
        Do(D3DHAL_STATESETEXECUTE, handle);
        EXPECT_EQ(Draw(), factor);
    }
}

// The handles tried are 0, one whose block was to be of a type that does not exist, and one
// deleted while it was still being recorded.
TEST_P(StateBlocks, IgnoreHandlesWithoutABlock) {
    Do(D3DHAL_STATESETEND);
    Do(D3DHAL_STATESETCREATE, 2, 7);
    Do(D3DHAL_STATESETBEGIN, 3);
    Do(D3DHAL_STATESETDELETE, 3);
    // Takes effect only if the deletion has also ended the recording. The white quad then leaves
    // nothing but its blue.
    device->SetRenderState(D3DRS_COLORWRITEENABLE, D3DCOLORWRITEENABLE_BLUE);
    for (const uintptr_t handle : {0, 2, 3}) {
        for (const auto operation :
            {D3DHAL_STATESETEXECUTE, D3DHAL_STATESETCAPTURE, D3DHAL_STATESETDELETE})
            Do(operation, handle);
    }
    EXPECT_EQ(Draw(), 0xFFu);
}

// The vertex shader's constant supplies red and the pixel shader's green; the write mask governs
// alpha, and the viewport whether the right half is drawn. Each kind of block brings back its own
// share: pixel state gives green and alpha, vertex state red, and neither of them the viewport.
TEST_P(StateBlocks, HoldTheStatesOfTheirKind) {
    UseVertexShader("vs_2_0\n dcl_position v0\n mov oPos, v0\n mov oD0, c7");
    UsePixelShader("ps_2_0\n dcl v0\n add r0, v0, c223\n mov oC0, r0");
    const auto set = [&](bool isCaptured) {
        device->SetVertexShaderConstantF(7, {{float(isCaptured), 0, 0, 0}});
        device->SetPixelShaderConstantF(223, {{0, float(isCaptured), 0, 1}});
        device->SetRenderState(D3DRS_COLORWRITEENABLE, isCaptured ? 0xF : 0x7);
        device->SetViewport(0, 0, isCaptured ? kSide : 8, kSide);
    };
    const struct {
        D3DSTATEBLOCKTYPE type;
        D3DCOLOR left, right;
    } kCases[] = {{D3DSBT_ALL, 0xFFFFFF00, 0xFFFFFF00}, {D3DSBT_PIXELSTATE, 0xFF00FF00, 0},
        {D3DSBT_VERTEXSTATE, 0x00FF0000, 0}};
    for (const auto& [type, left, right] : kCases) {
        set(true);
        // Done while the viewport still spans the whole target, which the clear is confined to.
        device->Clear(D3DCLEAR_TARGET, 0);
        Do(D3DHAL_STATESETCREATE, 1, type);
        set(false);
        Do(D3DHAL_STATESETEXECUTE);
        DrawClipSpaceQuad();
        EXPECT_EQ(Pixel(3, 3), left) << type;
        EXPECT_EQ(Pixel(12, 3), right) << type;
    }
}

TEST_P(StateBlocks, AreRefusedWhenAStateFindsNoMemory) {
    const auto call = [&](D3DHAL_STATESETOP operation, HANDLE& handle) {
        D3DDDIARG_STATESET request = {operation, D3DSBT_ALL, handle};
        const HRESULT result = device->Call(&D3DDDI_DEVICEFUNCS::pfnStateSet, &request);
        handle = request.hStateSet;
        return result;
    };
    // Setting a state returns nothing here, so a failure in between has to be reported by the end
    // of the recording.
    const auto record = [&](HANDLE& handle) {
        if (const HRESULT result = call(D3DHAL_STATESETBEGIN, handle); result != S_OK)
            return result;
        device->SetRenderState(D3DRS_TEXTUREFACTOR, kWhite);
        device->SetTextureStageState(0, D3DTSS_COLORARG1, D3DTA_TFACTOR);
        return call(D3DHAL_STATESETEND, handle);
    };
    const auto create = [&](HANDLE& handle) {
        const HRESULT result = call(D3DHAL_STATESETCREATE, handle);
        // A refused block must not leave a handle behind.
        EXPECT_EQ(handle != nullptr, result == S_OK);
        return result;
    };
    const auto expectRefusals = [](auto makeBlock) {
        std::vector<HRESULT> results;
        WithEachAllocationFailing([&] {
            HANDLE handle = nullptr;
            results.push_back(makeBlock(handle));
        });
        // The last attempt succeeds. Those before it must all report the lack of memory, and there
        // has to be at least one, or nothing was tested.
        EXPECT_EQ(results.back(), S_OK);
        results.pop_back();
        EXPECT_THAT(results,
            testing::AllOf(testing::Not(testing::IsEmpty()), testing::Each(E_OUTOFMEMORY)));
    };
    expectRefusals(create);
    expectRefusals(record);
}

// The block has to save what the application set, 8 in c0 and 0 in c1. Then 8 * 0.0625 gives half
// red. A c0 clamped to 1 for the ps_1_1 shader would give 0x10, and saving that shader's own c1
// would give white.
TEST_P(StateBlocks, HoldTheApplicationsConstantsAndNotTheShaders) {
    device->SetPixelShaderConstantF(0, {{8, 0, 0, 0}});
    UsePixelShader("ps_1_1\n def c1, 1, 1, 1, 1\n mul r0, c0, c1");
    // Brings the shader's own c1 into use before the block is made.
    Draw();
    Do(D3DHAL_STATESETCREATE, 1, D3DSBT_PIXELSTATE);
    device->SetPixelShaderConstantF(0, {{}, {0, 0, 1, 0}});
    UsePixelShader("ps_2_0\n def c2, 0.0625, 0, 0, 0\n mov r0, c0\n mul r0, r0, c2\n"
                   "add r0, r0, c1\n mov oC0, r0");
    Do(D3DHAL_STATESETEXECUTE);
    EXPECT_THAT(Draw() & 0xFFFFFF, IsColour(0x800000));
}

TEST_P(StateBlocks, HoldShadersForDirect3D8WhileTheyExist) {
    for (const UINT interface : {9, 8}) {
        // The device goes first, as it was made from the adapter that is replaced next.
        device.reset();
        adapter.emplace(kernel, sim::SRuntimeVersion{.interface = interface});
        device.emplace(*adapter);
        device->SetRenderTarget(0, target = device->CreateRenderTarget(kSide, kSide));
        const HANDLE red = UsePixelShader("ps_1_1\n def c0, 1, 0, 0, 1\n mov r0, c0");
        Do(D3DHAL_STATESETCREATE, 1, D3DSBT_ALL);
        const HANDLE blue = UsePixelShader("ps_1_1\n def c0, 0, 0, 1, 1\n mov r0, c0");
        Do(D3DHAL_STATESETEXECUTE);
        // Only with Direct3D 8 does the block bring back the shader that was set when it was
        // created.
        EXPECT_EQ(Draw(), interface == 8 ? 0xFFFF0000 : 0xFF0000FF);

        device->SetPixelShader(blue);
        device->DeletePixelShader(red);
        // The block still refers to the deleted shader, which must not return; the current one
        // stays.
        Do(D3DHAL_STATESETEXECUTE);
        EXPECT_EQ(Draw(), 0xFF0000FF);

        // So is having none, which brings the texture stages back.
        device->SetPixelShader(nullptr);
        Do(D3DHAL_STATESETCREATE, 2, D3DSBT_ALL);
        device->SetPixelShader(blue);
        Do(D3DHAL_STATESETEXECUTE, 2);
        EXPECT_EQ(Draw(), interface == 8 ? kWhite : 0xFF0000FF);
    }
}

} // namespace
