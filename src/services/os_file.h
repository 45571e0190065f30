// A log file that is written through an object.
// No caller reaches this: it serves LogToOsFile alone.
#pragma once

#include <cstdint>

#include "services/bounded_text.h"

namespace D3d {

class OsFile {
public:
    // Answers how many bytes were taken: all or none.
    virtual uint32_t Write(const void* data, uint32_t size) = 0;
    virtual void Close() = 0;
    virtual bool IsGood() const = 0;

protected:
    // Makes the file ready to take the data; false when it can't be.
    virtual bool Open(const void* data, uint32_t size) = 0;
    virtual void Flush() = 0;

    // Protected, since nobody owns a file through this interface.
    ~OsFile() = default;
};

// A log file of the system's own kind. The driver keeps none: Open refuses, so that Write takes
// nothing and no file appears. A class that opens files provides the buffer.
class OsFileNT : public OsFile {
public:
    static constexpr uint32_t kPathCapacity = 256;

    // A path that is too long is cut.
    explicit OsFileNT(std::u16string_view path) { path_ += path; }

    uint32_t Write(const void* data, uint32_t size) override;
    void Close() override;
    bool IsGood() const override { return !hasFailed_; }

    const char16_t* GetPath() const { return path_.Terminated(); }

protected:
    bool Open(const void* data, uint32_t size) override;
    void Flush() override {}

    // A buffer with room for what Open was given. Flush empties it.
    uint8_t* buffer_ = nullptr;
    uint32_t fillCount_ = 0;
    bool isOpen_ = false;
    bool hasFailed_ = false;

private:
    CBoundedText<char16_t, kPathCapacity> path_;
};

} // namespace D3d
