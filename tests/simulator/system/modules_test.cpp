/*
 * Pins down how modules are loaded, found and released. Names of modules compare without case,
 * those of functions with it, and a library stays loaded until its loads are matched by as many
 * frees. The second test reads the executable's path into buffers that do and don't have room for
 * it.
 */
#include "platform/modules.h"

#include <string>

#include "platform/errors.h"
#include "support/machine.h"

namespace {

int Answer() {
    return 42;
}

using ModulesTest = MachineTest;

TEST_F(ModulesTest, FunctionsAreFoundByNameWhileTheLibraryIsLoaded) {
    sim::AddModule("Filter.dll", {{"GetAnswer", Answer}});
    EXPECT_EQ(GetModuleHandleA("filter.dll"), nullptr);
    // Neither the folder nor the missing extension keeps this from finding Filter.dll.
    const HMODULE library = LoadLibraryA(R"(D:\plugins\FILTER)");
    ASSERT_NE(library, nullptr);
    // This is a second load of the same module, while GetModuleHandleA adds none. Hence the first
    // FreeLibrary below leaves the library loaded, the second unloads it and the third fails.
    EXPECT_EQ(LoadLibraryA("filter.dll"), library);
    EXPECT_EQ(GetModuleHandleA("filter.dll"), library);
    const auto answer = reinterpret_cast<int (*)()>(GetProcAddress(library, "GetAnswer"));
    ASSERT_NE(answer, nullptr);
    EXPECT_EQ(answer(), 42);
    EXPECT_EQ(GetProcAddress(library, "getanswer"), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_PROC_NOT_FOUND);
    EXPECT_EQ(GetProcAddress(library, nullptr), nullptr);

    EXPECT_TRUE(FreeLibrary(library));
    EXPECT_EQ(GetModuleHandleA("filter.dll"), library);
    EXPECT_TRUE(FreeLibrary(library));
    EXPECT_EQ(GetModuleHandleA("filter.dll"), nullptr);
    EXPECT_FALSE(FreeLibrary(library));
    EXPECT_EQ(GetProcAddress(library, "GetAnswer"), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);

    EXPECT_EQ(LoadLibraryA("missing.dll"), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
}

TEST_F(ModulesTest, TheExecutableTellsItsPath) {
    sim::SetExecutable(R"(C:\x\DWM.EXE)");
    char path[32];
    // The path has 12 characters; the result doesn't count the terminator.
    EXPECT_EQ(GetModuleFileNameA(nullptr, path, sizeof path), 12u);
    EXPECT_STREQ(path, R"(C:\x\DWM.EXE)");
    EXPECT_NE(GetModuleHandleA("dwm.exe"), nullptr);

    // A path that just fits without its terminator is cut.
    EXPECT_EQ(GetModuleFileNameA(nullptr, path, 12), 12u);
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    // Of the 12 bytes one goes to the terminator, which leaves 11 characters of the path.
    EXPECT_STREQ(path, R"(C:\x\DWM.EX)");

    sim::SetExecutable("");
    EXPECT_EQ(GetModuleFileNameA(nullptr, path, sizeof path), 0u);
}

} // namespace
