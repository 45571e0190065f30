/*
 * Write asks Open for room, appends the data to the buffer and flushes at once; as Open refuses
 * here, Write answers 0 and copies nothing.
 */
#include "services/os_file.h"

#include "services/block_copy.h"

namespace D3d {

uint32_t OsFileNT::Write(const void* data, uint32_t size) {
    if (!Open(data, size))
        return 0;
    FastMemCopy(buffer_ + fillCount_, data, size);
    fillCount_ += size;
    Flush();
    return size;
}

void OsFileNT::Close() {
    if (isOpen_)
        Flush();
}

bool OsFileNT::Open(const void*, uint32_t) {
    isOpen_ = false;
    return false;
}

} // namespace D3d
