/*
 * Carries out the driver's file calls on the host's files. A path goes through FindHostPath and
 * COpenFile::Open, which checks sharing, and the open file gets a handle. Later calls look the
 * file up by that handle and work on its descriptor, so reads, writes and seeks share one file
 * position. Failures show in the return value, with the reason in the thread's last error.
 */
#include "platform/files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/errors.h"
#include "simulator/system/disk.h"
#include "simulator/system/stand_in/open_file.h"
#include "simulator/system/text.h"

using sim::COpenFile;

namespace {

// Ends a function with an error code: sets it as the thread's last error, and answers whether it
// means success.
BOOL Succeed(DWORD error) {
    // Success leaves the last error as it was; functions that report NO_ERROR set it themselves.
    if (error != ERROR_SUCCESS)
        SetLastError(error);
    return error == ERROR_SUCCESS;
}

// Sets the last error itself, so callers only have to return their own failure value.
std::shared_ptr<COpenFile> FindFile(HANDLE handle) {
    auto file = sim::Handles().Find<COpenFile>(handle);
    if (!file)
        SetLastError(ERROR_INVALID_HANDLE);
    return file;
}

HANDLE OpenFileHandle(std::u16string_view path, DWORD access, DWORD shareMode, DWORD disposition) {
    std::filesystem::path hostPath;
    std::shared_ptr<COpenFile> file;
    bool existed = false;
    DWORD error = sim::FindHostPath(path, hostPath);
    if (error == ERROR_SUCCESS)
        error = COpenFile::Open(hostPath, access, shareMode, disposition, file, existed);
    if (!Succeed(error))
        return INVALID_HANDLE_VALUE;
    // These two dispositions succeed whether or not the file exists, so the last error tells the
    // caller which it was, even on success.
    const bool mayExist = disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS;
    SetLastError(existed && mayExist ? ERROR_ALREADY_EXISTS : NO_ERROR);
    return sim::Handles().Add(std::move(file));
}

// Moves bytes until all are through, the file ends or an error comes.
template <class Transfer>
DWORD TransferAll(DWORD size, DWORD& done, Transfer transfer) {
    // The host may move fewer bytes than asked, so the rest is asked for again. With 60 bytes left
    // in the file and a size of 100, the first read gives 60 and the second 0: done is 60 and the
    // result is success. After an error, done still counts what went through before.
    for (done = 0; done < size;) {
        const ssize_t count = transfer(done, size - done);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            return sim::ErrorFromErrno(errno);
        if (count == 0)
            break;
        done += static_cast<DWORD>(count);
    }
    return ERROR_SUCCESS;
}

} // namespace

HANDLE CreateFileA(const char* path, DWORD access, DWORD shareMode, const SECURITY_ATTRIBUTES*,
    DWORD disposition, DWORD, HANDLE) noexcept {
    // A null path becomes empty text, as no string can be built from null.
    return OpenFileHandle(sim::WideText(path ? path : ""), access, shareMode, disposition);
}

HANDLE CreateFileW(const char16_t* path, DWORD access, DWORD shareMode, const SECURITY_ATTRIBUTES*,
    DWORD disposition, DWORD, HANDLE) noexcept {
    return OpenFileHandle(path ? path : u"", access, shareMode, disposition);
}

BOOL ReadFile(
    HANDLE file, void* buffer, DWORD size, DWORD* sizeRead, OVERLAPPED* overlapped) noexcept {
    if (!sizeRead || overlapped)
        return Succeed(ERROR_INVALID_PARAMETER);
    *sizeRead = 0;
    const auto openFile = FindFile(file);
    if (!openFile)
        return FALSE;
    if (!openFile->CanRead())
        return Succeed(ERROR_ACCESS_DENIED);
    // A null buffer is accepted as long as no bytes are asked for.
    if (!buffer && size)
        return Succeed(ERROR_NOACCESS);
    return Succeed(TransferAll(size, *sizeRead, [&](DWORD done, DWORD rest) {
        return read(openFile->Descriptor(), static_cast<BYTE*>(buffer) + done, rest);
    }));
}

BOOL WriteFile(HANDLE file, const void* data, DWORD size, DWORD* sizeWritten,
    OVERLAPPED* overlapped) noexcept {
    if (!sizeWritten || overlapped)
        return Succeed(ERROR_INVALID_PARAMETER);
    *sizeWritten = 0;
    const auto openFile = FindFile(file);
    if (!openFile)
        return FALSE;
    if (!openFile->CanWrite())
        return Succeed(ERROR_ACCESS_DENIED);
    if (!data && size)
        return Succeed(ERROR_NOACCESS);
    return Succeed(TransferAll(size, *sizeWritten, [&](DWORD done, DWORD rest) {
        return write(openFile->Descriptor(), static_cast<const BYTE*>(data) + done, rest);
    }));
}

DWORD SetFilePointer(HANDLE file, LONG distance, LONG* distanceHigh, DWORD method) noexcept {
    // Indexed by the method, so the order must follow FILE_BEGIN, FILE_CURRENT and FILE_END. The
    // check against FILE_END keeps the index in range.
    constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const auto openFile = FindFile(file);
    if (!openFile)
        return INVALID_SET_FILE_POINTER;
    if (method > FILE_END) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return INVALID_SET_FILE_POINTER;
    }
    // The distance is signed. If it comes in two halves, only the high one has a sign.
    const int64_t offset =
        distanceHigh ? int64_t{*distanceHigh} * (int64_t{1} << 32) + static_cast<DWORD>(distance)
                     : distance;
    // With halves of -1 and -1 the offset is -4294967296 + 4294967295 = -1, one byte back.
    const off_t position = lseek(openFile->Descriptor(), offset, kOrigins[method]);
    if (position < 0) {
        SetLastError(ERROR_NEGATIVE_SEEK);
        return INVALID_SET_FILE_POINTER;
    }
    if (distanceHigh)
        *distanceHigh = static_cast<LONG>(position >> 32);
    // The low half of a valid position can equal INVALID_SET_FILE_POINTER, and then only NO_ERROR
    // tells the caller that the call succeeded.
    SetLastError(NO_ERROR);
    return static_cast<DWORD>(position);
}

DWORD GetFileSize(HANDLE file, DWORD* sizeHigh) noexcept {
    const auto openFile = FindFile(file);
    if (!openFile)
        return INVALID_FILE_SIZE;
    struct stat status;
    if (fstat(openFile->Descriptor(), &status) != 0) {
        SetLastError(sim::ErrorFromErrno(errno));
        return INVALID_FILE_SIZE;
    }
    if (sizeHigh)
        *sizeHigh = static_cast<DWORD>(status.st_size >> 32);
    // As in SetFilePointer, this tells a size whose low half is INVALID_FILE_SIZE from a failure.
    SetLastError(NO_ERROR);
    return static_cast<DWORD>(status.st_size);
}

BOOL DeleteFileW(const char16_t* path) noexcept {
    std::filesystem::path hostPath;
    const DWORD error = sim::FindHostPath(path ? path : u"", hostPath);
    return Succeed(error == ERROR_SUCCESS ? COpenFile::Delete(hostPath) : error);
}

BOOL CreateDirectoryA(const char* path, const SECURITY_ATTRIBUTES*) noexcept {
    std::filesystem::path hostPath;
    const DWORD error = sim::FindHostPath(sim::WideText(path ? path : ""), hostPath);
    if (error != ERROR_SUCCESS)
        return Succeed(error);
    if (mkdir(hostPath.c_str(), 0777) == 0)
        return TRUE;
    // ErrorFromErrno would answer ERROR_FILE_EXISTS and ERROR_FILE_NOT_FOUND for the first two.
    // Here ENOENT means that a parent folder is missing.
    switch (errno) {
    case EEXIST:
        return Succeed(ERROR_ALREADY_EXISTS);
    case ENOENT:
        return Succeed(ERROR_PATH_NOT_FOUND);
    default:
        return Succeed(sim::ErrorFromErrno(errno));
    }
}

UINT GetWindowsDirectoryA(char* buffer, UINT size) noexcept {
    constexpr auto kLength = static_cast<UINT>(sim::kWindowsFolder.size());
    // A buffer that is too small gets nothing, and the answer is the size it needs with the
    // terminating null. On success the answer leaves the null out.
    if (!buffer || size <= kLength)
        return kLength + 1;
    std::memcpy(buffer, sim::kWindowsFolder.data(), kLength);
    buffer[kLength] = '\0';
    return kLength;
}
