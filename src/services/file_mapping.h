// Files mapped into memory, as the driver shares them with a performance tool.
#pragma once

#include <cstdint>

#include "platform/files.h"

// Owns what it names; all members are null when the file is closed. UnmapFileView closes it, the
// destructor doesn't.
struct SMappedFile {
    HANDLE file = nullptr;
    HANDLE mapping = nullptr;
    void* view = nullptr;
    uint32_t size = 0;
};

enum class EFileCreation : uint32_t { OpenExisting, CreateAlways };

// Maps `size` bytes for reading and writing; a shorter file grows. On failure nothing stays open,
// the record is closed, and a file that was made for it is deleted again.
bool MapFileView(const char16_t* path, uint32_t size, uint32_t shareMode, EFileCreation creation,
    SMappedFile& record);

// Closes what is open. False when a part of it could not be closed; the record then keeps that part
// alone, for another try.
bool UnmapFileView(SMappedFile& record);

// WriteMappedFile and ReadMappedFile copy nothing and answer false without a view, or when the
// range doesn't lie inside it. No caller reaches this.
bool WriteMappedFile(SMappedFile& record, const void* data, uint32_t size, uint32_t offset);
// No caller reaches this.
bool ReadMappedFile(const SMappedFile& record, void* buffer, uint32_t size, uint32_t offset);
