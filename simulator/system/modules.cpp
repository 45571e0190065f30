/*
 * Answers the driver's questions about loaded modules from a list of simulated libraries and one
 * executable, without loading anything on the host. A test fills the list, and the functions of
 * the platform look modules up by name or by handle and count their users. All of it is shared
 * state under one mutex that isn't recursive, and pointers from the Find functions hold only while
 * it is locked.
 */
#include "platform/modules.h"

#include <cstring>
#include <list>
#include <mutex>
#include <string>

#include "platform/errors.h"
#include "platform/kernel_thunks.h"
#include "simulator/system/disk.h"
#include "simulator/system/host.h"
#include "simulator/system/machine.h"
#include "simulator/system/process_end.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

constexpr std::string_view kExecutable = R"(C:\Program Files\Application\application.exe)";

// A library that can be loaded, or the executable. It is loaded while it has users.
struct SModule {
    std::string path;
    std::vector<SExport> exports;
    uint32_t users;
    // Drawn once when a module is made; copies of the module keep the same handle.
    HMODULE handle = NewHandle();

    // Makes a handle that no library has had before: a handle that outlives its library must not
    // reach another one.
    static HMODULE NewHandle() {
        // Has no lock of its own: it is used while the one SProcessModules is built or under its
        // mutex. The executable gets 0x10000, the first two libraries 0x20000 and 0x30000.
        static uintptr_t last = 0;
        return reinterpret_cast<HMODULE>(last += 0x10000);
    }
};

std::string SystemPath(std::string_view name) {
    return std::string(kWindowsFolder) + R"(\System32\)" + std::string(name);
}

struct SProcessModules {
    std::mutex mutex;
    SModule executable{std::string(kExecutable), {}, 1};
    std::list<SModule> libraries = SystemLibraries();

    static std::list<SModule> SystemLibraries() {
        // With 0 users "gdi32.dll" can be loaded but isn't yet, while "ntdll.dll" is there from
        // the start.
        return {{SystemPath("gdi32.dll"), KernelThunks(), 0},
            {SystemPath("ntdll.dll"), {{"RtlDllShutdownInProgress", RtlDllShutdownInProgress}}, 1}};
    }
};

SProcessModules& Modules() {
    static auto& modules = *new SProcessModules;
    return modules;
}

std::string_view FileName(std::string_view path) {
    // Without a separator find_last_of answers npos, and npos + 1 is 0, so the whole text is the
    // name.
    return path.substr(path.find_last_of("\\/") + 1);
}

// Finds a library or the executable by its name. Answers null when none has it.
SModule* FindByName(SProcessModules& modules, std::string_view name) {
    // Folders in the name are ignored, and a name without a dot gets the extension: "gdi32" finds
    // "gdi32.dll". Libraries that nobody has loaded are found too, so callers to whom that matters
    // must look at users.
    std::string fileName(FileName(name));
    if (fileName.find('.') == fileName.npos)
        fileName += ".dll";
    if (EqualWithoutCase(FileName(modules.executable.path), fileName))
        return &modules.executable;
    for (SModule& library : modules.libraries)
        if (EqualWithoutCase(FileName(library.path), fileName))
            return &library;
    return nullptr;
}

// Finds a library by its handle. Answers null when the handle is invalid or its library isn't
// loaded any more.
SModule* FindByHandle(SProcessModules& modules, HMODULE handle) {
    // Null stands for the executable, as in the system's own functions.
    if (!handle || handle == modules.executable.handle)
        return &modules.executable;
    for (SModule& library : modules.libraries)
        if (library.handle == handle && library.users)
            return &library;
    return nullptr;
}

} // namespace

void ResetModules() {
    SProcessModules& modules = Modules();
    std::lock_guard lock(modules.mutex);
    modules.executable.path = kExecutable;
    // The new libraries get new handles, so those from before the reset are refused. The
    // executable keeps its handle.
    modules.libraries = SProcessModules::SystemLibraries();
}

void SetExecutable(std::string path) {
    SProcessModules& modules = Modules();
    std::lock_guard lock(modules.mutex);
    modules.executable.path = std::move(path);
}

void AddModule(std::string_view name, std::vector<SExport> exports, bool isLoaded) {
    // Must come before the lock, because RemoveModule takes the same mutex.
    RemoveModule(name);
    SProcessModules& modules = Modules();
    std::lock_guard lock(modules.mutex);
    modules.libraries.push_back({SystemPath(name), std::move(exports), isLoaded ? 1u : 0u});
}

void RemoveModule(std::string_view name) {
    SProcessModules& modules = Modules();
    std::lock_guard lock(modules.mutex);
    // Here the name is compared as it is, without adding an extension: "gdi32" removes nothing.
    modules.libraries.remove_if(
        [&](const SModule& library) { return EqualWithoutCase(FileName(library.path), name); });
}

} // namespace sim

HMODULE LoadLibraryA(const char* name) noexcept {
    sim::SProcessModules& modules = sim::Modules();
    std::lock_guard lock(modules.mutex);
    sim::SModule* library = name ? sim::FindByName(modules, name) : nullptr;
    if (!library) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    // Each load adds a user that FreeLibrary has to take away again.
    ++library->users;
    return library->handle;
}

BOOL FreeLibrary(HMODULE module) noexcept {
    sim::SProcessModules& modules = sim::Modules();
    std::lock_guard lock(modules.mutex);
    sim::SModule* library = module ? sim::FindByHandle(modules, module) : nullptr;
    if (!library) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return FALSE;
    }
    // The executable is never unloaded. A library without users stays in the list: its handle is
    // refused until LoadLibraryA loads it again and answers the same one.
    if (library != &modules.executable)
        --library->users;
    return TRUE;
}

FARPROC GetProcAddress(HMODULE module, const char* name) noexcept {
    // A function can be asked for by name or by number. A "name" whose address is lower than this
    // is a number, and nothing here is exported by number.
    constexpr uintptr_t kFirstName = 0x10000;
    sim::SProcessModules& modules = sim::Modules();
    std::lock_guard lock(modules.mutex);
    const sim::SModule* library = sim::FindByHandle(modules, module);
    if (!library) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    // Tested before any comparison, since comparing would read text at an address that is only a
    // number. A null name fails here too.
    if (reinterpret_cast<uintptr_t>(name) >= kFirstName)
        for (const sim::SExport& function : library->exports)
            if (function.name == name)
                return function.address;
    SetLastError(ERROR_PROC_NOT_FOUND);
    return nullptr;
}

HMODULE GetModuleHandleA(const char* name) noexcept {
    sim::SProcessModules& modules = sim::Modules();
    std::lock_guard lock(modules.mutex);
    const sim::SModule* module = name ? sim::FindByName(modules, name) : &modules.executable;
    // A library that could be loaded but isn't counts as not found. The answer adds no user.
    if (module && module->users)
        return module->handle;
    SetLastError(ERROR_MOD_NOT_FOUND);
    return nullptr;
}

DWORD GetModuleFileNameA(HMODULE module, char* buffer, DWORD size) noexcept {
    sim::SProcessModules& modules = sim::Modules();
    std::lock_guard lock(modules.mutex);
    const sim::SModule* found = sim::FindByHandle(modules, module);
    if (!found || found->path.empty()) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return 0;
    }
    if (!buffer || size == 0) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    const std::string& path = found->path;
    // Leaves room for the final zero. With a size of 10, the clean machine's executable gives
    // "C:\Progra" and a zero, and the answer is 10. A path that fits answers its length, which is
    // always less than the size, so callers can tell the two apart.
    const size_t length = std::min<size_t>(path.size(), size - 1);
    std::memcpy(buffer, path.data(), length);
    buffer[length] = '\0';
    if (length == path.size())
        return static_cast<DWORD>(length);
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return size;
}
