// What binds the codec layer to its device: its share of the video engine's GPU context, and how
// that engine and the enhancement engine reach memory.
#pragma once

#include <cstdint>

#include "media/os/media_device.h"

namespace Media {

class CodecOsInterface {
public:
    explicit CodecOsInterface(CMediaDevice& device) : device_(device) {}
    CodecOsInterface(const CodecOsInterface&) = delete;
    ~CodecOsInterface();

    HRESULT Initialize();

    CMediaDevice& GetDevice() const { return device_; }
    // Whether commands of this purpose address memory through the global table; only generation 7.5
    // says so. No caller reaches this.
    bool UsesGlobalGtt(uint32_t engine, uint32_t purpose) const;

private:
    CMediaDevice& device_;
    bool hasContext_ = false;
};

} // namespace Media
