#include <gtest/gtest.h>

#include <algorithm>

#include "media/os/system_files.h"
#include "media/os/system_probes.h"
#include "platform/results.h"
#include "support/machine.h"

namespace Media {
namespace {

class MediaSystem : public MachineTest {};

TEST_F(MediaSystem, KnowsTheSystemByItsVersion) {
    const struct {
        DWORD major, minor;
        bool isWindows7, isWindows8;
    } kVersions[] = {{0, 0, false, false}, {5, 2, false, false}, {6, 0, false, false},
        {6, 1, true, false}, {6, 2, true, true}, {10, 0, true, true}};
    for (const auto& [major, minor, isWindows7, isWindows8] : kVersions) {
        sim::SetSystemVersion(major, minor);
        EXPECT_EQ(MediaOs_IsWindows7OrLater(), isWindows7) << major << "." << minor;
        EXPECT_EQ(MediaOs_IsWindows8OrLater(), isWindows8) << major << "." << minor;
    }
}

HRESULT SayThatItIsEnabled(BOOL* isEnabled) {
    *isEnabled = TRUE;
    return S_FALSE;
}

TEST_F(MediaSystem, AsksTheDesktopCompositorOnlyWhereItIsLoaded) {
    const auto address = reinterpret_cast<FARPROC>(SayThatItIsEnabled);
    for (const bool isLoaded : {false, true}) {
        sim::AddModule("dwmapi.dll", {{"DwmIsCompositionEnabled", address}}, isLoaded);
        BOOL isEnabled = FALSE;
        EXPECT_EQ(MediaOs_IsCompositionEnabled(isEnabled), isLoaded ? S_FALSE : S_OK);
        EXPECT_EQ(isEnabled, isLoaded);
    }
}

TEST_F(MediaSystem, ReadsBackTheFilesThatItWrites) {
    constexpr char kPath[] = R"(C:\Windows\notes.bin)";
    const std::vector<uint8_t> longer(100, 7), shorter = {1, 2, 3};
    for (const auto& bytes : {longer, shorter}) {
        ASSERT_EQ(MediaOs_WriteFile(kPath, bytes), S_OK);
        EXPECT_TRUE(std::ranges::equal(MediaOs_ReadFile(kPath), bytes));
    }
    EXPECT_EQ(MediaOs_WriteFile(R"(C:\no such folder\notes.bin)", shorter), E_FAIL);
    EXPECT_TRUE(MediaOs_ReadFile(R"(C:\Windows\none.bin)").empty());
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

} // namespace
} // namespace Media
