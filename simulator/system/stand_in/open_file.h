// Inside the stand-in: a file that the driver has open.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <memory>

#include "platform/files.h"
#include "simulator/system/handle_table.h"

namespace sim {

// The error code for what the host's own file functions left in errno.
DWORD ErrorFromErrno(int number);

// The file itself, whatever name it was opened by.
struct SFileIdentity {
    dev_t device;
    ino_t number;

    friend bool operator==(const SFileIdentity&, const SFileIdentity&) = default;
};

// Owns the host's descriptor. While it lives, others can open or delete the file only as far as its
// share mode lets them.
class COpenFile : public CKernelObject {
public:
    // Answers an error code. `existed` tells whether the file was there before.
    static DWORD Open(const std::filesystem::path& path, DWORD access, DWORD shareMode,
        DWORD disposition, std::shared_ptr<COpenFile>& file, bool& existed);
    static DWORD Delete(const std::filesystem::path& path);

    ~COpenFile() override;

    int Descriptor() const { return descriptor_; }
    const SFileIdentity& Identity() const { return identity_; }
    bool CanRead() const { return access_ & GENERIC_READ; }
    bool CanWrite() const { return access_ & (GENERIC_WRITE | FILE_APPEND_DATA); }

private:
    COpenFile(DWORD access, DWORD shareMode) : access_(access), shareMode_(shareMode) {}

    bool CanShareWith(const COpenFile& other) const;

    int descriptor_ = -1;
    SFileIdentity identity_{};
    DWORD access_;
    DWORD shareMode_;
};

// A file that is mapped, by a mapping or a view: it can neither be cut nor deleted, for that would
// take the pages from under whoever reads them. Owns a descriptor of its own, since the mapping
// outlives the file's handle.
class CMappedFile {
public:
    // Create and CreateWithoutFile answer null when the host can't open any more files.
    static std::shared_ptr<CMappedFile> Create(const COpenFile& file);
    static std::shared_ptr<CMappedFile> CreateWithoutFile(uint64_t size);
    ~CMappedFile();

    int Descriptor() const { return descriptor_; }

private:
    CMappedFile(int descriptor, const SFileIdentity& identity)
        : descriptor_(descriptor), identity_(identity) {}
    // Takes the descriptor over, and closes it in the end.
    static std::shared_ptr<CMappedFile> Add(int descriptor, const SFileIdentity& identity);

    int descriptor_;
    SFileIdentity identity_;
};

} // namespace sim
