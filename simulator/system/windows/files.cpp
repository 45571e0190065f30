#include "platform/files.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>

#include "platform/errors.h"
#include "platform/file_mapping.h"
#include "platform/text_files.h"
#include "simulator/system/disk.h"
#include "simulator/system/text.h"
#include "simulator/system/windows/open_handles.h"
#include "simulator/system/windows/replacement.h"
#include "simulator/system/windows/system_functions.h"

namespace {

// Calls the system with the place of a file in this process's own folder. Nothing that the driver
// does may reach the disk of the machine itself.
template <class Call, class Result>
Result WithHostPath(std::u16string_view path, Result failure, Call call) {
    std::filesystem::path hostPath;
    if (const DWORD error = sim::FindHostPath(path, hostPath); error != ERROR_SUCCESS) {
        SetLastError(error);
        return failure;
    }
    return call(reinterpret_cast<const char16_t*>(hostPath.c_str()));
}

} // namespace

// A path is longer here by the place of the machine's disk, and the system takes none of more than
// 260 characters. So long names are replaced by short ones here, except names that are too long for
// any path.
std::filesystem::path sim::FindEntry(
    const std::filesystem::path& folder, std::u16string_view name) {
    constexpr size_t kLongName = 64, kLongestName = 255;
    std::wstring entry(name.begin(), name.end());
    if (name.size() > kLongName && name.size() <= kLongestName) {
        std::ranges::transform(entry, entry.begin(), LowerCase<wchar_t>);
        entry = std::to_wstring(std::hash<std::wstring>()(entry));
    }
    return folder / entry;
}

extern "C" {

HANDLE HostCreateFileW(const char16_t* path, DWORD access, DWORD shareMode,
    const SECURITY_ATTRIBUTES* security, DWORD disposition, DWORD attributes,
    HANDLE templateFile) noexcept {
    return WithHostPath(path ? path : u"", INVALID_HANDLE_VALUE, [&](const char16_t* place) {
        return sim::KeepHandle(
            CreateFileW(place, access, shareMode, security, disposition, attributes, templateFile));
    });
}
TESK_REPLACES(CreateFileW);

HANDLE HostCreateFileA(const char* path, DWORD access, DWORD shareMode,
    const SECURITY_ATTRIBUTES* security, DWORD disposition, DWORD attributes,
    HANDLE templateFile) noexcept {
    return HostCreateFileW(sim::WideText(path ? path : "").c_str(), access, shareMode, security,
        disposition, attributes, templateFile);
}
TESK_REPLACES(CreateFileA);

BOOL HostDeleteFileW(const char16_t* path) noexcept {
    return WithHostPath(path ? path : u"", FALSE, DeleteFileW);
}
TESK_REPLACES(DeleteFileW);

BOOL HostCreateDirectoryA(const char* path, const SECURITY_ATTRIBUTES* security) noexcept {
    return WithHostPath(sim::WideText(path ? path : ""), FALSE,
        [&](const char16_t* place) { return CreateDirectoryW(place, security); });
}
TESK_REPLACES(CreateDirectoryA);

std::FILE* Host_fsopen(const char* path, const char* mode, int shareFlag) {
    const std::wstring wideMode(mode, mode + std::strlen(mode));
    return WithHostPath(sim::WideText(path ? path : ""), static_cast<std::FILE*>(nullptr),
        [&](const char16_t* place) {
            return _wfsopen(reinterpret_cast<const wchar_t*>(place), wideMode.c_str(), shareFlag);
        });
}
TESK_REPLACES(_fsopen);

HANDLE HostCreateFileMappingA(HANDLE file, const SECURITY_ATTRIBUTES* security, DWORD protection,
    DWORD sizeHigh, DWORD sizeLow, const char* name) noexcept {
    return sim::KeepHandle(CreateFileMappingA(file, security, protection, sizeHigh, sizeLow, name));
}
TESK_REPLACES(CreateFileMappingA);
}
