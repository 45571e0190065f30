// What a test or a tool furnishes the machine with, on which the driver then runs. Narrow text is
// in the system's code page, and paths are the machine's own, such as C:\Windows.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/displays.h"
#include "platform/event_tracing.h"
#include "platform/kernel_thunks.h"
#include "platform/modules.h"
#include "platform/registry.h"
#include "platform/types.h"

#ifdef TESK_BUILDS_HOST
#define TESK_HOST __declspec(dllexport)
#elif defined(_WIN32)
#define TESK_HOST
#else
#define TESK_HOST __attribute__((visibility("default")))
#endif

namespace sim {

// Makes the machine a clean one again: an empty registry, a disk with nothing but the system's
// folder, no displays, the system's own modules, the clock running, nothing captured. Handles that
// the driver holds become invalid; its mapped views and its registration for tracing live on.
TESK_HOST void ResetMachine();

// How many handles, of any kind, the driver has not closed.
TESK_HOST size_t CountOpenHandles();

// Lets the allocation with this number (1 is the next one) fail, whatever heap it is from; those
// after it succeed again.
TESK_HOST void FailAllocation(uint32_t number);

// Ends what FailAllocation began. Answers whether the allocation was reached and did fail.
TESK_HOST bool StopFailingAllocations();

// How many blocks of memory and thread pools the driver has lost since the last call: nothing
// points to them any more. Builds with sanitizers leave that to the sanitizers and answer 0.
TESK_HOST size_t CountLostBlocks();

// --- Registry. Missing parent keys are created; the driver can only open keys that exist.
TESK_HOST void CreateRegistryKey(HKEY root, std::string_view key);
TESK_HOST void SetRegistryValue(
    HKEY root, std::string_view key, std::string_view name, DWORD value);
TESK_HOST void SetRegistryValue(
    HKEY root, std::string_view key, std::string_view name, DWORD type, std::span<const BYTE> data);
TESK_HOST void SetRegistryText(
    HKEY root, std::string_view key, std::string_view name, std::string text);

// --- Files. They lie in a folder of the host that each process has to itself and that goes with
// it. Each drive is a folder there, and C:\ is the current folder. HostPath answers where a path of
// the machine lies on the host, or an empty text if it can't lie anywhere.
TESK_HOST std::string HostPath(std::string_view path);
// Writes a whole file, making its folders on the way.
TESK_HOST bool PutFile(std::string_view path, std::string_view content);
TESK_HOST std::optional<std::string> FileContent(std::string_view path);

// --- System. A clean machine has version 6.1. After a major version of 0 the driver can't learn
// any.
TESK_HOST void SetSystemVersion(DWORD major, DWORD minor);
// Whether narrow text is in code page 932, where a character may take two bytes, and not in 1252.
// The machine's own functions go on taking each byte for a character.
TESK_HOST void SetJapanese(bool on);

// --- Process. An empty path makes the executable's name unobtainable.
TESK_HOST void SetExecutable(std::string path);
// All threads but the caller's are gone before they do anything else, and "ntdll.dll" says that the
// process ends. If the driver then waits for one of them, the test ends. ResetMachine begins
// another process.
TESK_HOST void EndProcess();
// Without a value the variable is removed.
TESK_HOST void SetEnvironment(std::string_view name, std::optional<std::string> value);

// --- Modules
struct SExport {
    template <class Result, class... Arguments>
    SExport(std::string name, Result (*function)(Arguments...))
        : name(std::move(name)), address(reinterpret_cast<FARPROC>(function)) {}

    std::string name;
    FARPROC address;
};

// Adds a library that the driver can load or, with isLoaded, one that the application has loaded
// already. It takes the place of one with the same name. A clean machine has "gdi32.dll", with the
// kernel thunks, and "ntdll.dll".
TESK_HOST void AddModule(
    std::string_view name, std::vector<SExport> exports, bool isLoaded = false);
TESK_HOST void RemoveModule(std::string_view name);

// --- Libraries of the host, such as the driver itself, that run on this machine. Both answer null
// on failure.
TESK_HOST HMODULE LoadHostLibrary(const char* path);
TESK_HOST FARPROC FindHostFunction(HMODULE library, const char* name);

// --- Displays
struct SDisplay {
    std::string name = R"(\\.\DISPLAY1)";
    std::string description = {};
    DWORD stateFlags = DISPLAY_DEVICE_ATTACHED_TO_DESKTOP | DISPLAY_DEVICE_PRIMARY_DEVICE;
    // What the kernel-mode driver does with an escape. Without it, escapes are refused.
    std::function<NTSTATUS(const D3DKMT_ESCAPE&)> answerEscape = {};
};

TESK_HOST void AddDisplay(SDisplay display);

// --- Clock. It runs by itself until StopClock stops it at a count. From then on Sleep moves it on
// at once, by whole sixty-fourths of a second as on a machine where nobody has asked for shorter
// ones.
inline constexpr int64_t kClockFrequency = 10'000'000;
TESK_HOST void StopClock(int64_t count);
TESK_HOST void RunClock();

// --- Debugger output and tracing. Both Take functions answer what came since their last call.
TESK_HOST std::vector<std::string> TakeDebuggerOutput();

struct STraceEvent {
    EVENT_TRACE_HEADER header;
    std::vector<BYTE> data;
};

// Switches a provider on or off, from any thread. When they return, so has the provider's callback.
TESK_HOST void StartTracing(const GUID& provider, BYTE level = 0, uint32_t flags = 0);
TESK_HOST void StopTracing(const GUID& provider);
TESK_HOST std::vector<STraceEvent> TakeTraceEvents();

} // namespace sim
