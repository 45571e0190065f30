// Making and destroying devices, the results of their entries, and the batches that they submit.
#include <xmmintrin.h>

#include <cfenv>
#include <thread>

#include "support/allocation_failures.h"
#include "support/driver/driver_test.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;
using sim::ECallback;

// Holds each attempt to one rule: success gives a handle and a filled table, failure gives
// neither, and both leave no kernel object open.
class DeviceCreation : public AdapterTest {
protected:
    // And destroys the device again.
    HRESULT TryCreate(const sim::CAdapter& adapter) {
        Funcs functions = {};
        D3DDDIARG_CREATEDEVICE arguments = {};
        arguments.hDevice = kernel.DeviceHandle();
        arguments.Interface = 9;
        arguments.pCallbacks = &kernel.DeviceCallbacks();
        arguments.pDeviceFuncs = &functions;
        const HRESULT result = adapter.Functions().pfnCreateDevice(adapter.Handle(), &arguments);
        // Comes before the destruction, so that a refusal which is still due cannot hit the
        // teardown. The result tells whether a callback was really refused, which ends the loop
        // over callbacks below.
        hasFailed = kernel.StopFailingCallbacks();
        EXPECT_EQ(arguments.hDevice != nullptr, result == S_OK);
        EXPECT_EQ(functions.pfnDestroyDevice != nullptr, result == S_OK);
        if (result == S_OK) {
            EXPECT_EQ(functions.pfnDestroyDevice(arguments.hDevice), S_OK);
        }
        EXPECT_EQ(kernel.CountOpenObjects(), 0u);
        return result;
    }

    bool hasFailed = false;
};
ON_EACH_GENERATION(DeviceCreation);

TEST_P(DeviceCreation, NeedsItsArgumentsAndAGenerationWithAPipeline) {
    const sim::CAdapter adapter(kernel);
    D3DDDIARG_CREATEDEVICE arguments = {};
    EXPECT_EQ(adapter.Functions().pfnCreateDevice(adapter.Handle(), nullptr), E_INVALIDARG);
    EXPECT_EQ(adapter.Functions().pfnCreateDevice(adapter.Handle(), &arguments), E_INVALIDARG);
    EXPECT_EQ(TryCreate(adapter), S_OK);

    kernel.adapterBlock.SetValueAt(20, 7);
    // A second adapter is opened because the block has changed since the first. It still opens,
    // and it is the device's creation that fails.
    EXPECT_EQ(TryCreate(sim::CAdapter(kernel)), E_FAIL);
}

TEST_P(DeviceCreation, TakesPlaceOnAThreadOfItsOwn) {
    // The device goes before its adapter, on the same thread, and the join keeps the kernel alive
    // until both are gone.
    std::thread([&] {
        sim::CAdapter adapter(kernel);
        sim::CDevice device(adapter);
        EXPECT_EQ(device.Call(&Funcs::pfnFlush), S_OK);
    }).join();
}

TEST_P(DeviceCreation, LeavesNothingBehindWhicheverCallbackFails) {
    const sim::CAdapter adapter(kernel);
    // An allocation is tried twice.
    for (const auto& [kind, count] : {std::pair{ECallback::Any, 1}, {ECallback::Allocate, 2}}) {
        std::vector<HRESULT> results;
        do {
            // The rounds refuse the first callback, then the second, and so on, until one finishes
            // without reaching the refused callback and so must succeed. Two allocations in a row
            // are refused because a single refusal would be hidden by the second try. Rounds in
            // between may succeed too, where the driver can do without the callback.
            kernel.FailCallback(results.size() + 1, kind, E_OUTOFMEMORY, count);
            results.push_back(TryCreate(adapter));
        } while (hasFailed && !HasFailure());
        EXPECT_THAT(results, testing::Each(testing::AnyOf(S_OK, E_FAIL)));
        EXPECT_EQ(results.front(), E_FAIL);
        EXPECT_EQ(results.back(), S_OK);
    }
}

TEST_P(DeviceCreation, LeavesNothingBehindWhicheverAllocationFails) {
    if (GetParam() == sim::kGeneration7_5)
        GTEST_SKIP() << "it takes long, and the objects are those of generation 7";
    const sim::CAdapter adapter(kernel);
    HRESULT result = S_OK;
    // Each run overwrites the result, so the check after the loop sees the last one, which has to
    // succeed.
    WithEachAllocationFailing([&] {
        result = TryCreate(adapter);
        EXPECT_THAT(result, testing::AnyOf(S_OK, E_FAIL, E_OUTOFMEMORY));
    });
    EXPECT_EQ(result, S_OK);
}

TEST_P(DeviceCreation, TellsTheKernelModeDriverTheControlPanelsSetting) {
    std::vector<uint32_t> settings;
    kernel.answerEscape = [&](std::span<uint8_t> data) {
        std::array<uint32_t, 46> words;
        // The 46 words make 184 bytes. Escapes of other sizes are answered with success but not
        // recorded, so the list gets one entry for each creation.
        if (data.size() == sizeof words) {
            std::memcpy(words.data(), data.data(), sizeof words);
            EXPECT_THAT(std::span(words).first(5), testing::ElementsAre(168, 0, 6, 0, 9));
            settings.push_back(words[17]);
        }
        return S_OK;
    };
    // The value is named after the program, or "default" for programs without a usable one of
    // their own. It has to be exactly six words long, and the fifth is the setting.
    const auto choose = [](const char* name, std::vector<uint32_t> words) {
        sim::SetRegistryValue(HKEY_CURRENT_USER, R"(Software\Tavrik\Display\zunopnx\3D)", name,
            REG_BINARY, sim::SBytes(words));
    };
    sim::SetExecutable(R"(C:\Games\game.exe)");
    const sim::CAdapter adapter(kernel);
    TryCreate(adapter);
    choose("game.exe", {3, 0, 0, 0, 1, 0, 0}); // too long
    TryCreate(adapter);
    choose("default", {3, 0, 0, 6, 2, 0});
    TryCreate(adapter);
    for (const std::vector<uint32_t>& own : {std::vector<uint32_t>{3, 0, 0, 0, 1, 0},
             {3, 0, 0, 0, 3, 0}, {2, 0, 0, 0, 1, 0}, {3, 0, 0, 0, 1, 0, 0}}) {
        choose("game.exe", own);
        TryCreate(adapter);
    }
    // In Japanese the second byte of a character may look like a backslash.
    sim::SetJapanese(true);
    // Both characters end in the byte of a backslash. A search for the last such byte would take
    // ".exe" for the program's name, find no value and fall back to the default's 2 instead of 1.
    sim::SetExecutable("C:\\Games\\\x95\\\x95\\.exe");
    choose("\x95\\\x95\\.exe", {3, 0, 0, 0, 1, 0});
    TryCreate(adapter);
    // In order: no value gives 0, and so does one that is too long while there is no default; then
    // the default gives 2 and the program's own value 1. An own value of the right length with 3
    // as its setting or 2 as its first word gives 0, not the default. One of the wrong length
    // counts as absent, so the default's 2 returns.
    EXPECT_THAT(settings, testing::ElementsAre(0, 0, 2, 1, 0, 0, 2, 1));
}

class Device : public DeviceTest {};
ON_EACH_GENERATION(Device);

TEST_P(Device, AnswersAMissingDeviceAsEachEntrysGroupDoes) {
    // The table belongs to a live device, but the calls pass null for its handle. Several other
    // pointers are null as well, so an entry that read them before looking at the handle would
    // crash.
    const Funcs& f = device->Functions();
    const D3DDDIARG_SETSTREAMSOURCEUM userStream = {};
    const D3DDDIARG_SETSTREAMSOURCE stream = {};
    const D3DDDIARG_DRAWPRIMITIVE draw = {};
    const D3DDDIARG_RENDERSTATE state = {};
    EXPECT_EQ(f.pfnSetStreamSourceUm(nullptr, &userStream, &draw), S_FALSE);
    EXPECT_EQ(f.pfnSetIndicesUm(nullptr, 2, &draw), S_FALSE);
    EXPECT_EQ(f.pfnSetStreamSource(nullptr, &stream), E_FAIL);
    EXPECT_EQ(f.pfnDrawPrimitive(nullptr, &draw, nullptr), E_FAIL);
    EXPECT_EQ(f.pfnSetVertexShaderFunc(nullptr, nullptr), E_FAIL);
    EXPECT_EQ(f.pfnSetPixelShader(nullptr, nullptr), S_OK);
    EXPECT_EQ(f.pfnSetRenderState(nullptr, &state), S_OK);
    EXPECT_EQ(f.pfnSetLight(nullptr, nullptr, nullptr), S_OK);
    EXPECT_EQ(f.pfnGetInfo(nullptr, 4, nullptr, 0), E_INVALIDARG);
    EXPECT_EQ(f.pfnDestroyDevice(nullptr), E_INVALIDARG);
    EXPECT_EQ(f.pfnGetCaptureAllocationHandle, nullptr);
}

TEST_P(Device, DropsWhatIsOutOfRangeAndDrawsOn) {
    const auto setStage = [&](UINT stage, UINT state) {
        const D3DDDIARG_TEXTURESTAGESTATE arguments = {stage, state, 1};
        return device->Call(&Funcs::pfnSetTextureStageState, &arguments);
    };
    // Stages 257 to 260 are the vertex samplers, so 260 is the last stage and 34 the last state.
    // The loop tries the neighbours on both sides of the valid ranges.
    EXPECT_EQ(setStage(260, 34), S_OK);
    for (const UINT stage : {16u, 256u, 261u, ~0u}) {
        EXPECT_EQ(setStage(stage, D3DTSS_COLOROP), E_FAIL);
        EXPECT_EQ(device->Call(&Funcs::pfnSetTexture, stage, nullptr), E_FAIL);
    }
    EXPECT_EQ(setStage(0, 35), E_FAIL);
    // Scaled to an offset of four bytes in 32 bits, this number would wrap to 4, the same as state
    // 1, so the range has to be checked before any arithmetic.
    EXPECT_EQ(setStage(0, 0x80000001), E_FAIL);
    // Cut to a byte, the fourth number would be the colour write mask. Its value of 0 would then
    // hide the quad at the end.
    for (const UINT state : {0u, 230u, 256u, 0x100u + D3DRS_COLORWRITEENABLE, ~0u})
        device->SetRenderState(state, 0);
    device->SetRenderState(D3DRS_TEXTUREHANDLE, 0x1234);
    device->SetClipPlane(6, {1, 1, 1, 1});
    device->SetStreamSourceFreq(16, 5);
    device->SetStreamSource(16, device->CreateVertexBuffer(std::array{1.0f}), 0, 4);
    // Start plus count wraps to 1 here, which a check of the sum alone would let through.
    device->SetVertexShaderConstantF(~0u, {{}, {}});
    // Register 223 is the last of the 224 for pixel shaders, so the second of the two runs over
    // the end.
    device->SetPixelShaderConstantF(223, {{}, {}});
    EXPECT_EQ(device->Call(&Funcs::pfnClear, nullptr, 0, nullptr), S_OK);
    EXPECT_EQ(device->Call(&Funcs::pfnSetViewport, nullptr), S_OK);
    const D3DDDIARG_DRAWINDEXEDPRIMITIVE2 indexed = {D3DPT_TRIANGLELIST, 0, 0, 3, 0, 1};
    for (const UINT size : {0, 3}) {
        EXPECT_EQ(device->Call(&Funcs::pfnDrawIndexedPrimitive2, &indexed, size, &indexed, nullptr),
            E_INVALIDARG);
    }

    DrawQuad(0xFF204060);
    EXPECT_THAT(Pixel(5, 5), IsColour(0xFF204060));
}

TEST_P(Device, TakesAnyValueOfAnyState) {
    device->SetTexture(0, device->CreateTexture(4, 4));
    // Read as floats, three of these are NaN, infinity and minus zero. No pixel is checked: the
    // draws and flushes have to come back.
    for (const UINT value : {0u, 1u, 9u, 27u, 0x7FC00000u, 0x7F800000u, 0x80000000u, ~0u}) {
        for (UINT state = 0; state < 256; ++state)
            device->SetRenderState(state, value);
        for (UINT state = 1; state < 35; ++state)
            device->SetTextureStageState(0, state, value);
        // An ordinary viewport first lets the states reach a draw that can cover pixels. The
        // second draw uses the value for the viewport as well, and its bits as the near depth.
        device->SetViewport(0, 0, kSide, kSide);
        DrawQuad();
        device->SetViewport(value, value, value, value, std::bit_cast<float>(value), 1);
        DrawQuad();
        device->Flush();
    }
}

TEST_P(Device, ValidatesThatTheGpuCanReachItsTextures) {
    // Starts at 7 so that both answers, 1 and 0, must have been written by the driver.
    D3DDDIARG_VALIDATETEXTURESTAGESTATE answer = {7};
    EXPECT_EQ(device->Call(&Funcs::pfnValidateDevice, &answer), S_OK);
    EXPECT_EQ(answer.NumPasses, 1u);
    device->SetTexture(3, device->CreateResource({.flags = D3DDDI_RESOURCEFLAGS::Texture,
                              .pool = D3DDDIPOOL_SYSTEMMEM}));
    EXPECT_EQ(device->Call(&Funcs::pfnValidateDevice, &answer), D3DERR_UNSUPPORTEDCOLORARG);
    EXPECT_EQ(answer.NumPasses, 0u);
}

TEST_P(Device, TellsOfItsVertexCacheOnlyToDirect3D8) {
    D3DDEVINFO_VCACHE cache = {};
    EXPECT_EQ(device->Call(&Funcs::pfnGetInfo, 4, &cache, sizeof cache), E_NOTIMPL);
    // The device uses its adapter and therefore has to go before the adapter is replaced.
    device.reset();
    adapter.emplace(kernel, sim::SRuntimeVersion{.interface = 8});
    device.emplace(*adapter);
    // One byte less than the structure's 16 is refused, and nothing may be written.
    EXPECT_EQ(device->Call(&Funcs::pfnGetInfo, 4, &cache, 15), E_INVALIDARG);
    EXPECT_EQ(cache.Pattern, 0u);
    EXPECT_EQ(device->Call(&Funcs::pfnGetInfo, 4, &cache, sizeof cache), S_OK);
    EXPECT_THAT(cache, testing::FieldsAre(FourCc("CACH"), 1, 32, 16));
}

TEST_P(Device, SubmitsOnceForTwoFlushes) {
    const uint32_t before = kernel.Calls(ECallback::Render);
    device->Flush();
    device->Flush();
    // The second flush finds an empty batch and must not submit it.
    EXPECT_EQ(kernel.Calls(ECallback::Render), before + 1);
}

TEST_P(Device, LosesNoBatchAfterOneThatWasRefused) {
    // Empties the batch, so that the refused submission is the one with the clear.
    device->Flush();
    device->Clear(D3DCLEAR_TARGET, 0xFF0000FF);
    kernel.FailCallback(1, ECallback::Render, E_FAIL);
    EXPECT_EQ(device->Call(&Funcs::pfnFlush), E_FAIL);

    // The driver must not believe that the lost clear took place, or it would leave this one out
    // and the pixel outside the small quad would be wrong.
    device->Clear(D3DCLEAR_TARGET, 0xFF0000FF);
    DrawQuad(0xFF00FF00, 0.5f, {0, 0, 4, 4});
    EXPECT_THAT(Pixel(1, 1), IsColour(0xFF00FF00));
    EXPECT_THAT(Pixel(9, 9), IsColour(0xFF0000FF));
}

TEST_P(Device, ClearsAgainWhatALostBatchHadCleared) {
    sim::SResource* other = device->CreateRenderTarget(kSide, kSide);
    device->Flush();
    device->Clear(D3DCLEAR_TARGET, 0xFF2040FF);
    // With another target bound when the batch is lost, the driver has to forget the clear of a
    // target that it no longer has at hand.
    device->SetRenderTarget(0, other);
    kernel.FailCallback(1, ECallback::Render, E_FAIL);
    EXPECT_EQ(device->Call(&Funcs::pfnFlush), E_FAIL);

    device->SetRenderTarget(0, target);
    device->Clear(D3DCLEAR_TARGET, 0xFF2040FF);
    EXPECT_THAT(Pixel(9, 9), IsColour(0xFF2040FF));
}

TEST_P(Device, ComesBackWhenTheRuntimeRefusesEverything) {
    kernel.FailCallback(1, ECallback::Render, E_FAIL, ~0u);
    for (int i = 0; i < 2000; ++i)
        DrawQuad(i);
    // Makes sure that the loop led to at least one refused submission; otherwise the test would
    // show nothing.
    EXPECT_TRUE(kernel.StopFailingCallbacks());
    device->Clear(D3DCLEAR_ZBUFFER, 0);
    DrawQuad(0xFF00FF00);
    EXPECT_THAT(Pixel(1, 1), IsColour(0xFF00FF00));
}

TEST_P(Device, DrawsAgainAfterADrawWithoutMemory) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    device->Write(texture, std::array{0xFF00FF00});
    device->SetTexture(0, texture);
    device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_ADD);
    SetVertexFormat();
    // The count proves that the draw allocates at all. Next it is the kernel's allocations that
    // fail, not the program's.
    EXPECT_GT(WithEachAllocationFailing([&] { DrawQuad(0xFF0000FF, 0.5f, {0, 0, 1, 1}); }), 0u);
    kernel.FailCallback(1, ECallback::Allocate, E_OUTOFMEMORY, ~0u);
    device->DrawIndexedPrimitiveUP(
        D3DPT_POINTLIST, 1, std::array<WORD, 1>{}, std::array<SVertex, 1>{});
    EXPECT_TRUE(kernel.StopFailingCallbacks());
    DrawQuad(0xFF0000FF);
    // The green texture plus the blue vertex colour, 0xFF00FF00 and 0xFF0000FF, give 0xFF00FFFF.
    EXPECT_EQ(Pixel(5, 5), 0xFF00FFFF);
}

TEST_P(Device, AProgramMayEndWhileItsShadersAreBuilt) {
    DrawQuad();
    // In a process that is ending the other threads are gone, so the draws and the teardown must
    // not wait for one.
    sim::EndProcess();
    UsePixelShader("ps_2_0\n mov oC0, c0");
    DrawQuad();
    device.reset();
    adapter.reset();
}

TEST_P(Device, ComputesInItsOwnFloatingPointEnvironment) {
    // Returns the words of the batch that holds the fog state. A reopened device and an emptied
    // batch give both runs the same start, so only the rounding mode can make them differ.
    const auto submitFog = [&](int rounding) {
        Reopen();
        device->Flush();
        kernel.keepsSubmissions = true;
        kernel.execution = sim::EExecution::Discarding;
        std::fesetround(rounding);
        device->SetRenderState(D3DRS_ALPHATESTENABLE, TRUE);
        // As a fraction, 77 / 255 has no exact binary form, so the caller's rounding mode would
        // show in the last bit.
        device->SetRenderState(D3DRS_ALPHAREF, 77);
        // Divides by 0.
        constexpr unsigned kMasks = _MM_MASK_DIV_ZERO | _MM_MASK_INVALID;
        // With these exceptions unmasked, a division by 0 would trap unless the driver masks them
        // while it computes. The checks after the draw see that it gives the caller's mask and
        // rounding back.
        _MM_SET_EXCEPTION_MASK(_MM_GET_EXCEPTION_MASK() & ~kMasks);
        device->SetRenderState(D3DRS_FOGENABLE, TRUE);
        device->SetRenderState(D3DRS_FOGTABLEMODE, D3DFOG_LINEAR);
        device->SetRenderStateF(D3DRS_FOGEND, -3.4028e38f);
        DrawQuad();
        EXPECT_EQ(_MM_GET_EXCEPTION_MASK() & kMasks, 0u);
        _MM_SET_EXCEPTION_MASK(_MM_MASK_MASK);
        EXPECT_EQ(std::fegetround(), rounding);
        std::fesetround(FE_TONEAREST);
        device->Flush();
        return kernel.Submissions().back().words;
    };
    EXPECT_EQ(submitFog(FE_UPWARD), submitFog(FE_DOWNWARD));
}

} // namespace
