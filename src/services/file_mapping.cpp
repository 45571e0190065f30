/*
 * Maps a file for reading and writing and copies ranges into or out of the view. MapFileView opens
 * file, mapping and view in that order, and UnmapFileView closes them in reverse; the pointers in
 * the record tell what is still open.
 */
#include "services/file_mapping.h"

#include "platform/file_mapping.h"
#include "services/block_copy.h"

namespace {

// Closes a part of a mapped file and sets its pointer to null, so that it isn't used or closed
// again. False when it could not be closed.
template <class Resource, class Close>
bool CloseAndForget(Resource*& resource, Close close) {
    // A null resource counts as closed, so a repeated attempt passes over the parts that are done.
    if (resource && !close(resource))
        return false;
    resource = nullptr;
    return true;
}

bool HasRange(const SMappedFile& record, uint32_t size, uint32_t offset) {
    // Subtracts instead of adding offset and size, whose sum could wrap. In a view of 100 bytes,
    // offset 90 allows a size of 10 but not 11.
    return record.view && offset <= record.size && size <= record.size - offset;
}

} // namespace

bool MapFileView(const char16_t* path, uint32_t size, uint32_t shareMode, EFileCreation creation,
    SMappedFile& record) {
    record = {};
    const HANDLE file = CreateFileW(path, GENERIC_READ | GENERIC_WRITE, shareMode, nullptr,
        creation == EFileCreation::CreateAlways ? CREATE_ALWAYS : OPEN_EXISTING,
        FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return false;
    SMappedFile opened{file, nullptr, nullptr, size};
    opened.mapping = CreateFileMappingA(file, nullptr, PAGE_READWRITE, 0, size, nullptr);
    if (opened.mapping)
        opened.view = MapViewOfFile(opened.mapping, FILE_MAP_ALL_ACCESS, 0, 0, size);
    // Also catches a failed mapping, which leaves the view null.
    if (!opened.view) {
        UnmapFileView(opened);
        // Follows the closing, since an open handle can prevent deletion. CREATE_ALWAYS has
        // emptied a file that existed before, and that one is deleted too.
        if (creation == EFileCreation::CreateAlways)
            DeleteFileW(path);
        return false;
    }
    record = opened;
    return true;
}

bool UnmapFileView(SMappedFile& record) {
    // Stops at the first part that doesn't close; the parts after it stay open as well.
    if (!CloseAndForget(record.view, UnmapViewOfFile) ||
        !CloseAndForget(record.mapping, CloseHandle) || !CloseAndForget(record.file, CloseHandle))
        return false;
    record = {};
    return true;
}

bool WriteMappedFile(SMappedFile& record, const void* data, uint32_t size, uint32_t offset) {
    if (!HasRange(record, size, offset))
        return false;
    FastMemCopy(static_cast<uint8_t*>(record.view) + offset, data, size);
    return true;
}

bool ReadMappedFile(const SMappedFile& record, void* buffer, uint32_t size, uint32_t offset) {
    if (!HasRange(record, size, offset))
        return false;
    FastMemCopy(buffer, static_cast<const uint8_t*>(record.view) + offset, size);
    return true;
}
