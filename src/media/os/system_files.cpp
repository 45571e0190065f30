#include "media/os/system_files.h"

#include "platform/files.h"
#include "platform/results.h"
#include "services/bounded_text.h"

namespace Media {

CHeapBlock MediaOs_ReadFile(const char* path) {
    const HANDLE file = CreateFileA(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
        FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return {};
    DWORD sizeHigh = 0, sizeRead = 0;
    const DWORD size = GetFileSize(file, &sizeHigh);
    CHeapBlock bytes;
    if (size == INVALID_FILE_SIZE || sizeHigh || !bytes.Allocate(size) ||
        !ReadFile(file, bytes.data(), size, &sizeRead, nullptr) || sizeRead != size)
        bytes = {};
    CloseHandle(file);
    return bytes;
}

CHeapBlock MediaOs_ReadSystemFile(std::string_view name) {
    constexpr size_t kPathSize = 256;
    char directory[kPathSize];
    const UINT length = GetWindowsDirectoryA(directory, sizeof directory);
    if (length == 0 || length >= sizeof directory)
        return {};
    CBoundedText<char, kPathSize> path;
    path += std::string_view(directory, length);
    path += "\\system32\\";
    path += name;
    return path.IsWhole() ? MediaOs_ReadFile(path.Terminated()) : CHeapBlock();
}

HRESULT MediaOs_WriteFile(const char* path, std::span<const uint8_t> bytes) {
    const HANDLE file =
        CreateFileA(path, GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return E_FAIL;
    DWORD written = 0;
    const bool isWritten =
        WriteFile(file, bytes.data(), bytes.size(), &written, nullptr) && written == bytes.size();
    CloseHandle(file);
    return isWritten ? S_OK : E_FAIL;
}

} // namespace Media
