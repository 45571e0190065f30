/*
 * Opens, shares and deletes host files under the Windows rules. One mutex guards the record of
 * files in use: the COpenFile objects that are open and the identities that are mapped. Open and
 * Delete check this record under the lock before they change a file, and the destructors take
 * their entries out. Files are compared by device and inode, so two names for one file count as
 * one.
 */
#include "simulator/system/stand_in/open_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <vector>

#include "platform/errors.h"
#include "simulator/system/disk.h"

namespace sim {

namespace {

struct SFilesInUse {
    std::mutex mutex;
    // Not owned: Open adds a pointer and the destructor takes it out, so none is left dangling.
    std::vector<const COpenFile*> open;
    // Holds one entry for each CMappedFile, so a file that is mapped twice is listed twice.
    std::vector<SFileIdentity> mapped;
};

SFilesInUse& FilesInUse() {
    // Never destroyed, because files may still be closed while the process ends.
    static auto& files = *new SFilesInUse;
    return files;
}

bool IsMapped(const SFilesInUse& files, const SFileIdentity& identity) {
    return std::ranges::find(files.mapped, identity) != files.mapped.end();
}

// Tells a missing file in an existing folder from a missing folder, as ENOENT stands for both.
DWORD MissingFileError(const std::filesystem::path& path) {
    std::error_code error;
    return std::filesystem::is_directory(path.parent_path(), error) ? ERROR_FILE_NOT_FOUND
                                                                    : ERROR_PATH_NOT_FOUND;
}

} // namespace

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

// Checks one direction only: whether this file's share mode allows the access the other has. Open
// asks both ways, so a file opened with FILE_SHARE_READ alone keeps out a writer, whatever the
// writer shares.
bool COpenFile::CanShareWith(const COpenFile& other) const {
    return (!other.CanRead() || (shareMode_ & FILE_SHARE_READ)) &&
           (!other.CanWrite() || (shareMode_ & FILE_SHARE_WRITE));
}

DWORD COpenFile::Open(const std::filesystem::path& path, DWORD access, DWORD shareMode,
    DWORD disposition, std::shared_ptr<COpenFile>& file, bool& existed) {
    if (disposition < CREATE_NEW || disposition > TRUNCATE_EXISTING)
        return ERROR_INVALID_PARAMETER;

    // Declared before the lock, so that an early return releases the lock first. The destructor
    // takes the same mutex and would otherwise deadlock.
    std::shared_ptr<COpenFile> opened(new COpenFile(access, shareMode));
    SFilesInUse& files = FilesInUse();
    // Held until the file is listed, or two threads could both pass the sharing check.
    std::lock_guard lock(files.mutex);

    struct stat status;
    existed = stat(path.c_str(), &status) == 0;
    int flags = O_CLOEXEC;
    if (existed) {
        if (!S_ISREG(status.st_mode))
            return ERROR_ACCESS_DENIED;
        if (disposition == CREATE_NEW)
            return ERROR_FILE_EXISTS;
        const SFileIdentity identity{status.st_dev, status.st_ino};
        for (const COpenFile* other : files.open)
            if (other->identity_ == identity &&
                !(other->CanShareWith(*opened) && opened->CanShareWith(*other)))
                return ERROR_SHARING_VIOLATION;
        if (disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING) {
            if (IsMapped(files, identity))
                return ERROR_USER_MAPPED_FILE;
            if (truncate(path.c_str(), 0) != 0)
                return ErrorFromErrno(errno);
        }
    } else {
        // A missing folder fails every disposition; a missing file fails only those that need it
        // to exist.
        const DWORD error = MissingFileError(path);
        if (error == ERROR_PATH_NOT_FOUND || disposition == OPEN_EXISTING ||
            disposition == TRUNCATE_EXISTING)
            return error;
        // O_EXCL makes open fail if something else has created the file since stat.
        flags |= O_CREAT | O_EXCL;
    }

    if (opened->CanWrite())
        flags |= opened->CanRead() ? O_RDWR : O_WRONLY;
    // With append access but no GENERIC_WRITE, each write goes to the end of the file, wherever
    // the position is.
    if (!(access & GENERIC_WRITE) && (access & FILE_APPEND_DATA))
        flags |= O_APPEND;
    opened->descriptor_ = open(path.c_str(), flags, 0666);
    if (opened->descriptor_ < 0 || fstat(opened->descriptor_, &status) != 0)
        return ErrorFromErrno(errno);
    opened->identity_ = {status.st_dev, status.st_ino};
    files.open.push_back(opened.get());
    file = std::move(opened);
    return ERROR_SUCCESS;
}

COpenFile::~COpenFile() {
    SFilesInUse& files = FilesInUse();
    std::lock_guard lock(files.mutex);
    // Does nothing for a file that Open gave up on before listing it.
    std::erase(files.open, this);
    if (descriptor_ >= 0)
        close(descriptor_);
}

DWORD COpenFile::Delete(const std::filesystem::path& path) {
    SFilesInUse& files = FilesInUse();
    std::lock_guard lock(files.mutex);
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        return MissingFileError(path);
    const SFileIdentity identity{status.st_dev, status.st_ino};
    // Each open handle on the file must allow its deletion.
    for (const COpenFile* other : files.open)
        if (other->identity_ == identity && !(other->shareMode_ & FILE_SHARE_DELETE))
            return ERROR_SHARING_VIOLATION;
    if (!S_ISREG(status.st_mode) || IsMapped(files, identity))
        return ERROR_ACCESS_DENIED;
    return unlink(path.c_str()) == 0 ? ERROR_SUCCESS : ErrorFromErrno(errno);
}

std::shared_ptr<CMappedFile> CMappedFile::Create(const COpenFile& file) {
    const int descriptor = fcntl(file.Descriptor(), F_DUPFD_CLOEXEC, 0);
    return descriptor < 0 ? nullptr : Add(descriptor, file.Identity());
}

std::shared_ptr<CMappedFile> CMappedFile::CreateWithoutFile(uint64_t size) {
    // This is memory with a descriptor, so a mapping without a file can be sized, mapped and
    // closed like the others.
    const int descriptor = memfd_create("mapping", MFD_CLOEXEC);
    struct stat status;
    if (descriptor < 0)
        return nullptr;
    // A larger size would turn negative as an off_t.
    if (size <= INT64_MAX && ftruncate(descriptor, static_cast<off_t>(size)) == 0 &&
        fstat(descriptor, &status) == 0)
        return Add(descriptor, {status.st_dev, status.st_ino});
    close(descriptor);
    return nullptr;
}

std::shared_ptr<CMappedFile> CMappedFile::Add(int descriptor, const SFileIdentity& identity) {
    std::shared_ptr<CMappedFile> mapped(new CMappedFile(descriptor, identity));
    SFilesInUse& files = FilesInUse();
    std::lock_guard lock(files.mutex);
    files.mapped.push_back(identity);
    return mapped;
}

CMappedFile::~CMappedFile() {
    SFilesInUse& files = FilesInUse();
    std::lock_guard lock(files.mutex);
    // Takes out one entry, not all with this identity, as others may still map the file.
    files.mapped.erase(std::ranges::find(files.mapped, identity_));
    close(descriptor_);
}

} // namespace sim
