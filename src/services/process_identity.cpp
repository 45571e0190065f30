/*
 * Keeps one record of the process for the instrumentation: its id, whether it may be measured, and
 * the path of its executable. InstrProcessInit clears the id and the permission, so both have to
 * be set after it, not before. The check for the compositor doesn't use the record and reads the
 * path anew.
 */
#include "services/process_identity.h"

#include <algorithm>
#include <atomic>
#include <string_view>

#include "platform/modules.h"
#include "platform/process.h"
#include "services/instrumentation_log.h"
#include "services/kernel_thunks.h"
#include "services/narrow_path.h"

namespace {

constexpr uint32_t kPathCapacity = 260;
constexpr std::string_view kCompositor = "dwm.exe";

struct SProcessIdentity {
    std::atomic<uint32_t> processId = 0;
    std::atomic<bool> isAllowed = false;
    char executable[kPathCapacity] = {};
};
constinit SProcessIdentity identity;

std::string_view ReadExecutablePath(char (&buffer)[kPathCapacity]) {
    // The view's length is what the system answers: 0 on failure, which gives an empty path, and
    // at most the capacity when the path is cut.
    return {buffer, GetModuleFileNameA(nullptr, buffer, kPathCapacity)};
}

constexpr char LowerCase(char character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A'))
                                                : character;
}

} // namespace

void InstrProcessInit() {
    identity.processId = 0;
    identity.isAllowed = false;
    ReadExecutablePath(identity.executable);
    // The name points into identity.executable, which lasts as long as the process.
    SetInstrName(GetFileName(identity.executable));
    KmtOpenPrimaryAdapter();
}

void InstrRecordProcessId() {
    identity.processId = GetCurrentProcessId();
}

uint32_t GetInstrProcessId() {
    return identity.processId;
}

void SetInstrAllowed(bool isAllowed) {
    identity.isAllowed = isAllowed;
}

bool IsInstrAllowed() {
    return identity.isAllowed;
}

// Other programs may have a path with the same end, but they don't load the compositor's libraries.
bool IsDesktopCompositor() {
    char buffer[kPathCapacity];
    std::string_view path = ReadExecutablePath(buffer);
    // Keeps the last 7 characters, the length of "dwm.exe". The minimum stops the subtraction from
    // wrapping for a shorter path, which is then kept whole and fails the comparison.
    path.remove_prefix(path.size() - std::min(path.size(), kCompositor.size()));
    return std::ranges::equal(path, kCompositor, {}, LowerCase) &&
           GetModuleHandleA("dwmredir.dll") && GetModuleHandleA("dwmcore.dll") &&
           GetModuleHandleA("dwm.exe");
}
