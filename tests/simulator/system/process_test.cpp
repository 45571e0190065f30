/*
 * Tests the services that a process gets from the platform: the last error of each thread,
 * environment variables, clocks and sleeping, debugger output and the conversion of narrow text.
 * One object uses modules, the registry and files while static objects are still being
 * constructed, and a test later reads what it found.
 */
#include "platform/process.h"

#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "platform/debugger.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/text.h"
#include "platform/timers.h"
#include "support/machine.h"

namespace {

// As the driver's own static objects: used before any other part of the program.
struct SEarlyUser {
    SEarlyUser() {
        const HMODULE module = LoadLibraryA("gdi32.dll");
        HKEY key;
        // The calls run from left to right and stop at the first surprise. With nothing set up
        // yet, the key and the file must be reported as missing.
        hasWorked = GetProcAddress(module, "D3DKMTEscape") &&
                    RegOpenKeyExA(HKEY_LOCAL_MACHINE, "Software", 0, KEY_READ, &key) ==
                        ERROR_FILE_NOT_FOUND &&
                    CreateFileW(u"C:\\x", GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr) ==
                        INVALID_HANDLE_VALUE;
    }

    // Keeps the outcome for a test to check, since no test is running yet when the constructor
    // does.
    bool hasWorked;
} const earlyUser;

using ProcessTest = MachineTest;

TEST_F(ProcessTest, ThePlatformServesStaticConstructors) {
    EXPECT_TRUE(earlyUser.hasWorked);
}

TEST_F(ProcessTest, EachThreadHasItsLastError) {
    // Nothing but this may call the system in between.
    std::atomic<int> step = 0;
    // `step` passes the turn back and forth: 7 is set here, then 8 in the other thread, then each
    // reads its own value. With one shared value the read of 7 would give 8.
    std::thread other([&] {
        while (step != 1)
            ;
        SetLastError(8);
        step = 2;
        while (step != 3)
            ;
        EXPECT_EQ(GetLastError(), 8u);
    });
    SetLastError(7);
    step = 1;
    while (step != 2)
        ;
    EXPECT_EQ(GetLastError(), 7u);
    step = 3;
    other.join();
}

TEST_F(ProcessTest, EnvironmentVariables) {
    char value[8];
    EXPECT_EQ(GetEnvironmentVariableA("SYSTEMDRIVE", value, sizeof value), 2u);
    EXPECT_STREQ(value, "C:");
    // Two bytes can't hold "C:" and its terminator, so the result is the size needed, 3, and not
    // the length, 2.
    EXPECT_EQ(GetEnvironmentVariableA("SystemDrive", value, 2), 3u);
    sim::SetEnvironment("SystemDrive", std::nullopt);
    EXPECT_EQ(GetEnvironmentVariableA("SystemDrive", value, sizeof value), 0u);
    EXPECT_EQ(GetLastError(), ERROR_ENVVAR_NOT_FOUND);
}

TEST_F(ProcessTest, AStoppedClockMovesOnlyWhenSomebodySleeps) {
    const auto count = [] {
        LARGE_INTEGER now;
        QueryPerformanceCounter(&now);
        return now.QuadPart;
    };
    LARGE_INTEGER frequency;
    QueryPerformanceFrequency(&frequency);
    sim::StopClock(1000);
    EXPECT_EQ(count(), 1000);
    Sleep(3'600'000);
    // An hour is 3600 seconds, and the stopped clock moves by exactly that many times the
    // frequency.
    EXPECT_EQ(count(), 1000 + 3600 * frequency.QuadPart);
    Sleep(0);
    EXPECT_EQ(count(), 1000 + 3600 * frequency.QuadPart);
    Sleep(1);
    // A sleep of 1 ms lasts a whole tick of 1/64 second, or 15.625 ms. The hour above is 230400
    // whole ticks, so rounding up didn't show there.
    EXPECT_EQ(count(), 1000 + 3600 * frequency.QuadPart + frequency.QuadPart / 64);

    sim::RunClock();
    const int64_t before = count();
    Sleep(2);
    // The running clock has no exact end to compare with, only a lower bound of 2 ms.
    EXPECT_GE(count() - before, 2 * frequency.QuadPart / 1000);
}

TEST_F(ProcessTest, DebuggerOutputIsKeptUntilItIsTaken) {
    OutputDebugStringA("one\n");
    OutputDebugStringA("two");
    EXPECT_EQ(sim::TakeDebuggerOutput(), (std::vector<std::string>{"one\n", "two"}));
    EXPECT_TRUE(sim::TakeDebuggerOutput().empty());
}

TEST_F(ProcessTest, NarrowTextBecomesWide) {
    char16_t wide[4] = {u'?', u'?', u'?', u'?'};
    // A length of -1 includes the terminator, so three characters count as 4. Without a buffer the
    // call only measures.
    EXPECT_EQ(MultiByteToWideChar(CP_ACP, 0, "a\x80\xE9", -1, nullptr, 0), 4);
    EXPECT_EQ(MultiByteToWideChar(CP_ACP, 0, "a\x80\xE9", -1, wide, 4), 4);
    EXPECT_EQ(std::u16string(wide), u"a\u20AC\u00E9");
    // An explicit length of 3 adds no terminator, but three characters are still too many for a
    // buffer of two.
    EXPECT_EQ(MultiByteToWideChar(CP_ACP, 0, "xyz", 3, wide, 2), 0);
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    EXPECT_EQ(MultiByteToWideChar(CP_ACP, 0, nullptr, -1, wide, 4), 0);
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
}

} // namespace
