/*
 * Sends private escapes through the callback of a runtime and through the kernel adapter, and
 * checks when that adapter exists and which process counts as the desktop compositor.
 * EscapeCallback notes what it gets in the global runtime, whereas escapes by the kernel adapter
 * end up in the fixture's records, so the test can tell which way was taken.
 */
#include "services/kernel_thunks.h"

#include "platform/results.h"
#include "services/instrumentation_driver.h"
#include "services/process_identity.h"

namespace {

using KernelThunksTest = InstrumentationTest;

// What the runtime's callback was given last.
struct SRuntime {
    HRESULT result = S_OK;
    HANDLE adapter = nullptr;
    D3DDDICB_ESCAPE escape{};
} runtime;

HRESULT EscapeCallback(HANDLE adapter, const D3DDDICB_ESCAPE* escape) {
    runtime.adapter = adapter;
    runtime.escape = *escape;
    return runtime.result;
}

TEST_F(KernelThunksTest, AnEscapeGoesThroughTheRuntimeOrTheKernelAdapter) {
    struct {
        uint32_t words[18];
    } record{};
    const SEscapeRoute route{&record, &runtime, EscapeCallback, 0xFFFFFFFF, 0};
    EXPECT_TRUE(SendPrivateEscape(6, sizeof record, &record, route));
    EXPECT_EQ(runtime.adapter, &runtime);
    EXPECT_EQ(runtime.escape.hDevice, &record);
    EXPECT_EQ(runtime.escape.Flags.Value, 1u);
    EXPECT_EQ(runtime.escape.pPrivateDriverData, &record);
    EXPECT_EQ(runtime.escape.PrivateDriverDataSize, 72u);
    EXPECT_EQ(runtime.escape.hContext, nullptr);
    // The size in the header leaves out the header itself: 72 - 16.
    EXPECT_EQ(record.words[0], 56u);
    EXPECT_EQ(record.words[2], 6u);
    // S_FALSE would pass SUCCEEDED, yet the escape counts as failed.
    runtime.result = S_FALSE;
    EXPECT_FALSE(SendPrivateEscape(6, sizeof record, &record, route));
    EXPECT_TRUE(records.empty());

    // Without a runtime adapter the callback isn't used, although it is given: the escape takes
    // the kernel adapter, as it does without a route.
    const SEscapeRoute withoutAdapter{&record, nullptr, EscapeCallback, 0, 0};
    EXPECT_TRUE(SendPrivateEscape(12, sizeof record, &record, withoutAdapter));
    EXPECT_TRUE(SendPrivateEscape(12, sizeof record, &record));
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[1].GetWord(0), 56u);
    EXPECT_EQ(records[1].GetWord(8), 12u);
    status = STATUS_INVALID_PARAMETER;
    EXPECT_FALSE(SendPrivateEscape(12, sizeof record, &record));

    // The header alone has 16 bytes, so a record of 15 can't hold it.
    EXPECT_FALSE(SendPrivateEscape(12, 15, &record));
    EXPECT_FALSE(SendPrivateEscape(12, sizeof record, nullptr));
}

TEST_F(KernelThunksTest, WithoutAPrimaryDisplayThereIsNoAdapter) {
    EXPECT_TRUE(HasKernelAdapter());
    EXPECT_EQ(KmtCloseAdapter(), STATUS_SUCCESS);
    // Closing again, with no adapter left, succeeds as well.
    EXPECT_EQ(KmtCloseAdapter(), STATUS_SUCCESS);
    sim::RemoveModule("gdi32.dll");
    KmtOpenPrimaryAdapter();
    EXPECT_FALSE(HasKernelAdapter());

    sim::ResetMachine();
    // This display is attached but lacks the primary flag, so no adapter is opened for it.
    sim::AddDisplay({.stateFlags = DISPLAY_DEVICE_ATTACHED_TO_DESKTOP});
    KmtOpenPrimaryAdapter();
    EXPECT_FALSE(HasKernelAdapter());
    uint32_t record[18] = {};
    EXPECT_FALSE(SendPrivateEscape(12, sizeof record, record));

    sim::AddDisplay({.name = R"(\\.\DISPLAY2)"});
    KmtOpenPrimaryAdapter();
    EXPECT_TRUE(HasKernelAdapter());
}

TEST_F(KernelThunksTest, TheCompositorIsKnownByItsNameAndLibraries) {
    struct {
        const char* executable;
        bool isCompositor;
    } const cases[] = {
        {R"(C:\x\DWM.EXE)", true},
        {R"(C:\x\mydwm.exe)", false}, // "dwm.exe" isn't loaded under that name
        {R"(C:\x\game.exe)", false},
        {"", false},
    };
    for (const auto& c : cases) {
        sim::SetExecutable(c.executable);
        // The round before has added this library; if it stayed, the first check below would
        // already find both.
        sim::RemoveModule("dwmcore.dll");
        sim::AddModule("dwmredir.dll", {}, true);
        EXPECT_FALSE(IsDesktopCompositor());
        sim::AddModule("dwmcore.dll", {}, true);
        EXPECT_EQ(IsDesktopCompositor(), c.isCompositor) << c.executable;
    }
    // The path that failed in the table passes once a module named dwm.exe is loaded.
    sim::SetExecutable(R"(C:\x\mydwm.exe)");
    sim::AddModule("dwm.exe", {}, true);
    EXPECT_TRUE(IsDesktopCompositor());
}

} // namespace
