/*
 * Maps the machine's paths to files in a folder of the host, where each drive is a folder named by
 * its capital letter. SetFileRoot must name that folder first; until then, and again after
 * RemoveDisk, no path can be resolved. FindHostPath does the work, and HostPath, PutFile and
 * FileContent build on it. The mutex guards only the root, not the files.
 */
#include "simulator/system/stand_in/disk.h"

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <iterator>
#include <mutex>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "simulator/system/host.h"
#include "simulator/system/stand_in/code_page.h"

namespace sim {

namespace fs = std::filesystem;

namespace {

struct SDisk {
    std::mutex mutex;
    fs::path root;
};

SDisk& Disk() {
    static auto& disk = *new SDisk;
    return disk;
}

// Answers a copy, so that a path is resolved against one root throughout, even if another thread
// changes it meanwhile.
fs::path Root() {
    SDisk& disk = Disk();
    std::lock_guard lock(disk.mutex);
    return disk.root;
}

constexpr bool IsSeparator(char16_t character) {
    return character == u'\\' || character == u'/';
}

constexpr bool IsDrive(std::u16string_view path) {
    return path.size() >= 2 && path[1] == u':' && LowerCase(path[0]) >= u'a' &&
           LowerCase(path[0]) <= u'z';
}

bool IsValidName(std::u16string_view name) {
    constexpr std::u16string_view kForbidden = u"<>:\"|?*";
    return std::ranges::none_of(
        name, [&](char16_t c) { return c < u' ' || kForbidden.find(c) != kForbidden.npos; });
}

// As UTF-8. A lone surrogate gets three bytes of its own, so that different names stay different.
std::string HostName(std::u16string_view name) {
    std::string host;
    for (size_t i = 0; i < name.size(); ++i) {
        char32_t code = name[i];
        const bool pair = code >= 0xD800 && code < 0xDC00 && i + 1 < name.size() &&
                          name[i + 1] >= 0xDC00 && name[i + 1] < 0xE000;
        // A pair makes one character and uses up both units: 0xD83D 0xDE00 becomes 0x10000 +
        // 0xF400 + 0x200 = 0x1F600, written as F0 9F 98 80.
        if (pair)
            code = 0x10000 + ((code - 0xD800) << 10) + (name[++i] - 0xDC00);
        const auto continuation = [&](int shift) {
            host += static_cast<char>(0x80 | ((code >> shift) & 0x3F));
        };
        if (code < 0x80) {
            host += static_cast<char>(code);
        } else if (code < 0x800) {
            host += static_cast<char>(0xC0 | (code >> 6));
            continuation(0);
        } else if (code < 0x10000) {
            host += static_cast<char>(0xE0 | (code >> 12));
            continuation(6);
            continuation(0);
        } else {
            host += static_cast<char>(0xF0 | (code >> 18));
            continuation(12);
            continuation(6);
            continuation(0);
        }
    }
    return host;
}

// The entry of that name, in whatever case it is spelled on the host.
fs::path FindEntry(const fs::path& folder, const std::string& name) {
    std::error_code error;
    // The exact spelling wins if the host has it. Otherwise the folder is searched without regard
    // to case, and a name that isn't found comes back as it was asked for, so that new files can
    // be made. A missing folder just ends the search.
    if (fs::exists(folder / name, error))
        return folder / name;
    for (const auto& entry : fs::directory_iterator(folder, error))
        if (EqualWithoutCase(entry.path().filename().string(), name))
            return entry.path();
    return folder / name;
}

} // namespace

DWORD FindHostPath(std::u16string_view path, fs::path& hostPath) {
    const fs::path root = Root();
    if (root.empty() || path.empty())
        return ERROR_PATH_NOT_FOUND;

    // Must be tested before the network paths, because the second prefix begins with two
    // separators as well. After either prefix a drive has to follow.
    if (path.starts_with(u"\\??\\") || path.starts_with(u"\\\\?\\")) {
        path.remove_prefix(4);
        if (!IsDrive(path))
            return ERROR_PATH_NOT_FOUND;
    } else if (path.size() >= 2 && IsSeparator(path[0]) && IsSeparator(path[1])) {
        return ERROR_BAD_NETPATH;
    }
    // Paths without a drive start at C:\, whether they begin with a separator or not.
    char drive = 'C';
    if (IsDrive(path)) {
        drive = static_cast<char>(LowerCase(path[0]) - 'a' + 'A');
        path.remove_prefix(2);
    }

    std::vector<std::u16string_view> names;
    while (!path.empty()) {
        const auto end = std::ranges::find_if(path, IsSeparator);
        const std::u16string_view name(path.begin(), end);
        // Takes the separator away too, if there is one.
        path.remove_prefix(name.size() + (end != path.end()));
        if (name == u"..") {
            // At the top of the drive ".." has no effect, so a path doesn't climb out of the
            // drive's folder. For example, c:\windows\..\Temp\\a.txt leaves Temp and a.txt.
            if (!names.empty())
                names.pop_back();
        } else if (!name.empty() && name != u".") {
            if (!IsValidName(name))
                return ERROR_INVALID_NAME;
            names.push_back(name);
        }
    }

    // Written only when the whole path is valid; after an error the caller's value is unchanged.
    // Success doesn't mean that the file exists.
    hostPath = root / std::string(1, drive);
    for (const auto name : names)
        hostPath = FindEntry(hostPath, HostName(name));
    return ERROR_SUCCESS;
}

DWORD ErrorFromErrno(int number) {
    switch (number) {
    case ENOENT:
        return ERROR_FILE_NOT_FOUND;
    case ENOTDIR:
        return ERROR_PATH_NOT_FOUND;
    case EACCES:
    case EPERM:
    case EISDIR:
    case EROFS:
        return ERROR_ACCESS_DENIED;
    case EEXIST:
        return ERROR_FILE_EXISTS;
    case ENAMETOOLONG:
        return ERROR_FILENAME_EXCED_RANGE;
    case ENOMEM:
        return ERROR_NOT_ENOUGH_MEMORY;
    case ENOSPC:
    case EFBIG:
    case EDQUOT:
        return ERROR_DISK_FULL;
    default:
        return ERROR_GEN_FAILURE;
    }
}

void RemoveDisk() {
    SDisk& disk = Disk();
    std::lock_guard lock(disk.mutex);
    // Only forgets the folder; its files are left on the host.
    disk.root.clear();
}

void SetFileRoot(const std::string& folder) {
    SDisk& disk = Disk();
    {
        // The lock ends with this block, because HostPath below takes it again through Root.
        std::lock_guard lock(disk.mutex);
        disk.root = folder;
    }
    fs::create_directories(HostPath(std::string(kWindowsFolder) + R"(\System32)"));
}

std::string HostPath(std::string_view path) {
    fs::path hostPath;
    if (FindHostPath(WideText(path), hostPath) != ERROR_SUCCESS)
        return {};
    return hostPath.string();
}

bool PutFile(std::string_view path, std::string_view content) {
    const fs::path hostPath = HostPath(path);
    std::error_code error;
    // An error isn't looked at here: without its folder the file can't be opened, and the stream
    // reports that at the end. A path that can't be resolved fails in the same way.
    fs::create_directories(hostPath.parent_path(), error);
    std::ofstream file(hostPath, std::ios::binary | std::ios::trunc);
    file.write(content.data(), static_cast<std::streamsize>(content.size()));
    // Closed before the check, so that an error in writing out the last bytes counts too.
    file.close();
    return !file.fail();
}

std::optional<std::string> FileContent(std::string_view path) {
    std::ifstream file(HostPath(path), std::ios::binary);
    if (!file)
        return std::nullopt;
    return std::string(std::istreambuf_iterator<char>(file), {});
}

} // namespace sim
