#include "simulator/system/disk.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <mutex>
#include <string>
#include <utility>

#include "platform/errors.h"
#include "platform/process.h"
#include "simulator/system/host.h"
#include "simulator/system/machine.h"
#include "simulator/system/text.h"

namespace sim {

namespace fs = std::filesystem;

namespace {

// The simulated disk. Each new machine has another folder within that of the process, because the
// driver may still hold files of the machine before.
struct SDisk {
    std::mutex mutex;
    fs::path folderOfProcess;
    fs::path root; // empty until somebody needs it
    uint32_t machines = 0;
};

SDisk& Disk() {
    static auto& disk = *new SDisk;
    return disk;
}

void RemoveFolderOfProcess() {
    std::error_code ignored;
    fs::remove_all(Disk().folderOfProcess, ignored);
}

// Makes the folder in which this process keeps its disks. Answers an empty path when the host has
// no place for it.
fs::path MakeFolderOfProcess() {
    constexpr int kMostLeftByOthers = 1000;
    const std::string name = "tesk64-" + std::to_string(GetCurrentProcessId());
    std::error_code error;
    for (int number = 0; number < kMostLeftByOthers; ++number) {
        const fs::path folder =
            fs::temp_directory_path(error) / (name + '-' + std::to_string(number));
        if (fs::create_directory(folder, error)) {
            std::atexit(RemoveFolderOfProcess);
            return folder;
        }
    }
    return {};
}

fs::path Root() {
    SDisk& disk = Disk();
    std::lock_guard lock(disk.mutex);
    if (disk.folderOfProcess.empty())
        disk.folderOfProcess = MakeFolderOfProcess();
    if (disk.root.empty() && !disk.folderOfProcess.empty()) {
        const fs::path root = disk.folderOfProcess / std::to_string(++disk.machines);
        std::error_code error;
        if (fs::create_directories(root / "C" / "Windows" / "System32", error))
            disk.root = root;
    }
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
    constexpr std::u16string_view kForbidden = u"<>:\"/|?*";
    const auto isForbidden = [&](char16_t c) {
        return c < u' ' || kForbidden.find(c) != kForbidden.npos;
    };
    return !name.empty() && name != u"." && name != u".." &&
           std::ranges::none_of(name, isForbidden);
}

// What the system does with any path but one that it is told to take as it is.
std::u16string TidyUp(std::u16string_view path) {
    std::u16string tidy;
    while (!path.empty()) {
        const auto end = std::ranges::find_if(path, IsSeparator);
        const std::u16string_view name(path.begin(), end);
        path.remove_prefix(name.size() + (end != path.end()));
        if (name == u"..")
            tidy.resize(std::min(tidy.rfind(u'\\'), tidy.size()));
        else if (!name.empty() && name != u".")
            tidy.append(u"\\").append(name);
    }
    return tidy;
}

} // namespace

DWORD FindHostPath(std::u16string_view path, fs::path& hostPath) {
    const fs::path root = Root();
    if (root.empty() || path.empty())
        return ERROR_PATH_NOT_FOUND;

    const bool isAsItIs = path.starts_with(u"\\??\\") || path.starts_with(u"\\\\?\\");
    if (isAsItIs) {
        path.remove_prefix(4);
        if (!IsDrive(path))
            return ERROR_PATH_NOT_FOUND;
    } else if (path.size() >= 2 && IsSeparator(path[0]) && IsSeparator(path[1])) {
        return ERROR_BAD_NETPATH;
    }
    char drive = 'C';
    if (IsDrive(path)) {
        drive = static_cast<char>(LowerCase(path[0]) - 'a' + 'A');
        path.remove_prefix(2);
    }

    const std::u16string names = isAsItIs ? std::u16string(path) : TidyUp(path);
    hostPath = root / std::string(1, drive);
    for (std::u16string_view rest = names; !rest.empty();) {
        const std::u16string_view name = rest.substr(1, rest.find(u'\\', 1) - 1);
        if (rest[0] != u'\\' || !IsValidName(name))
            return ERROR_INVALID_NAME;
        hostPath = FindEntry(hostPath, name);
        rest.remove_prefix(1 + name.size());
    }
    return ERROR_SUCCESS;
}

void RemoveDisk() {
    SDisk& disk = Disk();
    std::lock_guard lock(disk.mutex);
    std::error_code ignored;
    fs::remove_all(std::exchange(disk.root, {}), ignored);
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
    fs::create_directories(hostPath.parent_path(), error);
    std::ofstream file(hostPath, std::ios::binary | std::ios::trunc);
    file.write(content.data(), static_cast<std::streamsize>(content.size()));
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
