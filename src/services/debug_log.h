// The masked debug log. Each component prints through a function of its own, which lets a message
// pass when a debugging tool has switched on the component and one of the message's levels. The
// text goes to the debugger or to the file "tesk.log"; nothing reads it back.
//
// Any thread may print. No file stays open between two messages.
//
// Only OpenAdapter prints: why it fails.
#pragma once

#include <atomic>
#include <cstdint>

// The levels of a message, the most urgent one first. A message also passes when only a level below
// its own is switched on.
inline constexpr uint32_t kDebugUrgent = 0x1;
inline constexpr uint32_t kDebugNormal = 0x2;
inline constexpr uint32_t kDebugDetail = 0x4;

// The components that share the log with other drivers of the adapter. Their numbers are bits of
// SDebugSettings::enabledComponents and places in its level masks.
enum class EDebugComponent : uint32_t {
    UserModeDriver = 1,
    SurfaceLayout = 3,
    D3d = 4,
    Video = 5,
    HardwareLayer = 11,
};

// Switches of the log. A debugging tool finds the block in the process's memory and fills it, while
// any thread may print.
struct SDebugSettings {
    static constexpr uint32_t kComponentCount = 13;

    uint32_t word0;
    uint32_t size; // of this block
    uint32_t word2;
    uint32_t toFile;
    uint32_t enabledComponents;
    uint32_t levelMasks[kComponentCount];
    uint32_t words18[8];
};
static_assert(sizeof(SDebugSettings) == 104);

// The switches in force. Null until an adapter was opened; every message passes till then. Whoever
// wants more printed during one call may raise a mask and put it back.
extern std::atomic<SDebugSettings*> debugSettings;

// Every OpenAdapter begins with a silent log.
void ResetDebugSettings();

[[gnu::format(printf, 2, 3)]] void DebugPrintUmd(uint32_t level, const char* format, ...);
// For the other components. No caller reaches this.
[[gnu::format(printf, 2, 3)]] void DebugPrintSarq(uint32_t level, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void DebugPrintD3d(uint32_t level, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void DebugPrintDxva(uint32_t level, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void DebugPrintDovr3D(uint32_t level, const char* format, ...);

// Writes the prefix, a blank and the message, whatever the masks say.
void DebugOutput(const char* prefix, const char* message);

// Appends to a file, made when there is none. A bare name lies in the process's current folder.
// No caller reaches this.
[[gnu::format(printf, 2, 3)]] void LogToFile(const char* fileName, const char* format, ...);

// Hands up to 255 characters to the log file object "orbin.log", which takes none (see OsFileNT).
// No caller reaches this.
[[gnu::format(printf, 1, 2)]] void LogToOsFile(const char* format, ...);
