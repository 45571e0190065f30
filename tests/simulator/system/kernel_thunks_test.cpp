/*
 * Follows the route from a display to its driver through the simulated gdi32.dll: find the primary
 * display, make a device context for it, open an adapter from that context, send an escape and
 * close the adapter. Each step feeds the next, so their order matters. The second test tries the
 * route with no display added, then removes the library.
 */
#include "platform/kernel_thunks.h"

#include <cstring>

#include "platform/displays.h"
#include "platform/modules.h"
#include "support/machine.h"

namespace {

class KernelThunksTest : public MachineTest {
protected:
    template <class Function>
    static Function Find(const char* name) {
        return reinterpret_cast<Function>(GetProcAddress(LoadLibraryA("gdi32.dll"), name));
    }

    // These pointers are looked up while the fixture is constructed, so they are ready before a
    // test's body adds displays or removes the library.
    const PFND3DKMT_OPENADAPTERFROMHDC open_ =
        Find<PFND3DKMT_OPENADAPTERFROMHDC>("D3DKMTOpenAdapterFromHdc");
    const PFND3DKMT_ESCAPE escape_ = Find<PFND3DKMT_ESCAPE>("D3DKMTEscape");
    const PFND3DKMT_CLOSEADAPTER close_ = Find<PFND3DKMT_CLOSEADAPTER>("D3DKMTCloseAdapter");
};

// The sum shows that both fields reached the driver: a size of 4 and a flag value of 1 give the 5
// that the test expects.
NTSTATUS AddFlagToSize(const D3DKMT_ESCAPE& escape) {
    const uint32_t reply = escape.PrivateDriverDataSize + escape.Flags.Value;
    std::memcpy(escape.pPrivateDriverData, &reply, sizeof reply);
    return STATUS_SUCCESS;
}

TEST_F(KernelThunksTest, EscapesReachTheDriverOfThePrimaryDisplay) {
    sim::AddDisplay({.stateFlags = 0});
    sim::AddDisplay({.name = R"(\\.\DISPLAY2)", .answerEscape = AddFlagToSize});

    DISPLAY_DEVICEA display{};
    display.cb = sizeof display;
    DWORD index = 0;
    // The first display has no state flags, so the loop passes index 0 and stops at 1.
    while (EnumDisplayDevicesA(nullptr, index, &display, 0) &&
           !(display.StateFlags & DISPLAY_DEVICE_PRIMARY_DEVICE))
        ++index;
    ASSERT_EQ(index, 1u);
    EXPECT_FALSE(EnumDisplayDevicesA(nullptr, 2, &display, 0));

    const HDC context = CreateDCA(display.DeviceName, nullptr, nullptr, nullptr);
    ASSERT_NE(context, nullptr);
    D3DKMT_OPENADAPTERFROMHDC opening{};
    opening.hDc = context;
    EXPECT_EQ(open_(&opening), STATUS_SUCCESS);
    ASSERT_NE(opening.hAdapter, 0u);
    EXPECT_TRUE(DeleteDC(context));
    EXPECT_FALSE(DeleteDC(context));
    // A deleted context opens nothing, but the handle from the first call must survive in
    // `opening`, because the escape below uses it.
    EXPECT_LT(open_(&opening), 0);

    uint32_t data = 0;
    D3DKMT_ESCAPE escape{};
    escape.hAdapter = opening.hAdapter;
    escape.Flags.Value = D3DDDI_ESCAPEFLAGS::HardwareAccess;
    escape.pPrivateDriverData = &data;
    escape.PrivateDriverDataSize = sizeof data;
    EXPECT_EQ(escape_(&escape), STATUS_SUCCESS);
    EXPECT_EQ(data, 5u);

    const D3DKMT_CLOSEADAPTER closing{opening.hAdapter};
    EXPECT_EQ(close_(&closing), STATUS_SUCCESS);
    EXPECT_LT(close_(&closing), 0);
    // The same escape succeeded above; only the closed adapter makes it fail now.
    EXPECT_LT(escape_(&escape), 0);
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

TEST_F(KernelThunksTest, WithoutADisplayOrALibraryThereIsNoAdapter) {
    DISPLAY_DEVICEA display{};
    display.cb = sizeof display;
    EXPECT_FALSE(EnumDisplayDevicesA(nullptr, 0, &display, 0));
    EXPECT_EQ(CreateDCA("DISPLAY", nullptr, nullptr, nullptr), nullptr);
    D3DKMT_OPENADAPTERFROMHDC opening{};
    EXPECT_LT(open_(&opening), 0);
    EXPECT_EQ(opening.hAdapter, 0u);

    sim::RemoveModule("gdi32.dll");
    EXPECT_EQ(LoadLibraryA("gdi32.dll"), nullptr);
}

} // namespace
