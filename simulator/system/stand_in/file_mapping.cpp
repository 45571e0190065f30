/*
 * Gives the driver memory-mapped files on top of the host's mmap. CreateFileMappingA checks the
 * file, grows it if need be and puts a mapping in the handle table; MapViewOfFile finds that
 * mapping by its handle and maps a part of it; UnmapViewOfFile finds the view by its address.
 * Mapping and view share ownership of the CMappedFile, so either one alone keeps the file marked
 * as mapped. The inner functions answer error codes, which the exported ones turn into the last
 * error.
 */
#include "platform/file_mapping.h"

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <mutex>

#include "platform/errors.h"
#include "simulator/system/disk.h"
#include "simulator/system/stand_in/open_file.h"

namespace sim {

namespace {

// Offsets must be multiples of 64 KiB, which is stricter than mmap: 0x11000 fits a host page of 4
// KiB but is refused.
constexpr uint64_t kAllocationGranularity = 0x10000;

class CFileMapping : public CKernelObject {
public:
    CFileMapping(std::shared_ptr<CMappedFile> file, uint64_t size, bool writable)
        : file(std::move(file)), size(size), writable(writable) {}

    const std::shared_ptr<CMappedFile> file;
    const uint64_t size;
    const bool writable;
};

struct SView {
    std::shared_ptr<CMappedFile> file;
    // munmap needs the length, and UnmapViewOfFile is given only the address.
    uint64_t size;
};

// The mapped views of files. They stay when the machine is reset, because the driver may still read
// through its pointers.
struct SViews {
    std::mutex mutex;
    std::map<const void*, SView> views;
};

// Never destroyed, so that views can still be unmapped while the process ends.
SViews& Views() {
    static auto& views = *new SViews;
    return views;
}

// Makes the mapping for a driver that hasn't noticed that its file could not be opened.
DWORD CreateMappingWithoutFile(uint64_t size, std::shared_ptr<CFileMapping>& mapping) {
    if (size == 0)
        return ERROR_INVALID_PARAMETER;
    auto memory = CMappedFile::CreateWithoutFile(size);
    if (!memory)
        return ERROR_NOT_ENOUGH_MEMORY;
    mapping = std::make_shared<CFileMapping>(std::move(memory), size, true);
    return ERROR_SUCCESS;
}

DWORD CreateMapping(
    HANDLE handle, DWORD protection, uint64_t size, std::shared_ptr<CFileMapping>& mapping) {
    if (handle == INVALID_HANDLE_VALUE)
        return CreateMappingWithoutFile(size, mapping);
    const auto file = Handles().Find<COpenFile>(handle);
    if (!file)
        return ERROR_INVALID_HANDLE;
    if (protection != PAGE_READONLY && protection != PAGE_READWRITE)
        return ERROR_INVALID_PARAMETER;
    const bool writable = protection == PAGE_READWRITE;
    // Even a writable mapping needs read access, because its views are mapped with PROT_READ too.
    if (!file->CanRead() || (writable && !file->CanWrite()))
        return ERROR_ACCESS_DENIED;

    struct stat status;
    if (fstat(file->Descriptor(), &status) != 0)
        return ErrorFromErrno(errno);
    const auto fileSize = static_cast<uint64_t>(status.st_size);
    if (size == 0)
        size = fileSize;
    if (size == 0)
        return ERROR_FILE_INVALID;
    // A writable mapping grows its file: with 4,096 bytes on disk and a size of 10,000, ftruncate
    // extends the file to 10,000 bytes. A read-only one can't.
    if (size > fileSize) {
        if (!writable)
            return ERROR_NOT_ENOUGH_MEMORY;
        if (size > INT64_MAX)
            return ERROR_DISK_FULL;
        if (ftruncate(file->Descriptor(), static_cast<off_t>(size)) != 0)
            return ErrorFromErrno(errno);
    }
    auto mappedFile = CMappedFile::Create(*file);
    if (!mappedFile)
        return ERROR_NOT_ENOUGH_MEMORY;
    mapping = std::make_shared<CFileMapping>(std::move(mappedFile), size, writable);
    return ERROR_SUCCESS;
}

DWORD MapView(HANDLE handle, DWORD access, uint64_t offset, uint64_t size, void*& view) {
    const auto mapping = Handles().Find<CFileMapping>(handle);
    if (!mapping)
        return ERROR_INVALID_HANDLE;
    if (!(access & (FILE_MAP_READ | FILE_MAP_WRITE)))
        return ERROR_INVALID_PARAMETER;
    const bool writable = access & FILE_MAP_WRITE;
    if (writable && !mapping->writable)
        return ERROR_ACCESS_DENIED;
    if (offset % kAllocationGranularity != 0)
        return ERROR_MAPPED_ALIGNMENT;
    // The subtraction can't wrap, since the offset is below the mapping's size by then, whereas
    // offset + size could. In a mapping of 0x30000 bytes, offset 0x20000 leaves at most 0x10000.
    if (offset >= mapping->size || size > mapping->size - offset)
        return ERROR_ACCESS_DENIED;
    if (size == 0)
        size = mapping->size - offset;

    void* address = mmap(nullptr, size, writable ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED,
        mapping->file->Descriptor(), static_cast<off_t>(offset));
    if (address == MAP_FAILED)
        return ERROR_NOT_ENOUGH_MEMORY;
    SViews& views = Views();
    std::lock_guard lock(views.mutex);
    views.views.emplace(address, SView{mapping->file, size});
    view = address;
    return ERROR_SUCCESS;
}

// Widens the high half before the shift, as a 32-bit value can't be shifted by 32: Join(1, 0x10)
// is 0x100000010.
constexpr uint64_t Join(DWORD high, DWORD low) {
    return uint64_t{high} << 32 | low;
}

} // namespace

} // namespace sim

HANDLE CreateFileMappingA(HANDLE file, const SECURITY_ATTRIBUTES*, DWORD protection, DWORD sizeHigh,
    DWORD sizeLow, const char* name) noexcept {
    std::shared_ptr<sim::CFileMapping> mapping;
    const DWORD error =
        name ? ERROR_NOT_SUPPORTED
             : sim::CreateMapping(file, protection, sim::Join(sizeHigh, sizeLow), mapping);
    // Set on success too, so an earlier error doesn't linger; MapViewOfFile sets it only on
    // failure.
    SetLastError(error);
    return error == ERROR_SUCCESS ? sim::Handles().Add(std::move(mapping)) : nullptr;
}

void* MapViewOfFile(
    HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size) noexcept {
    void* view = nullptr;
    const DWORD error = sim::MapView(mapping, access, sim::Join(offsetHigh, offsetLow), size, view);
    if (error != ERROR_SUCCESS)
        SetLastError(error);
    return view;
}

BOOL UnmapViewOfFile(const void* view) noexcept {
    sim::SViews& views = sim::Views();
    std::unique_lock lock(views.mutex);
    // The entry goes before the pages do. After munmap the host may give the same address to
    // another thread's view, whose emplace would fail against a stale entry. The extracted entry
    // also holds the file until munmap is done.
    const auto entry = views.views.extract(view);
    lock.unlock();
    if (entry.empty()) {
        SetLastError(ERROR_INVALID_ADDRESS);
        return FALSE;
    }
    munmap(const_cast<void*>(view), entry.mapped().size);
    return TRUE;
}
