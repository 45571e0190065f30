// A package of standalone kernels, taken apart, with what the application has set for its filters.
// It owns their surfaces, and keeps current what the renderer sees of them.
//
// The package's layout has no alignment. Each table's offsets count from the end of their own
// entry:
//   package  u32 size, u16 version, u16 kernel version, u16, u8 n, n offsets of filters
//   filter   u32 id, u8 type, u16 selector, u8 constant bytes, u16 block width, u16 block height,
//            u8 n, n binding entries of surfaces, u8 n, n bytes, u8 n, n offsets of kernels
//   kernel   u16, u16 code size, u8 registers, u8 threads, u8 n, n samplers, u8 n, n inputs,
//            u8 n, n outputs, u8 n, n runs of constants, u8 n, u8, n bytes, the code
#pragma once

#include <memory>

#include "media/hw/renderer/standalone_renderer.h"
#include "media/vp/plugins/client_data.h"
#include "media/vp/plugins/standalone_requests.h"

namespace Media {

// The application's buffer for a message.
class CStandaloneMessage {
public:
    explicit CStandaloneMessage(const SStandaloneAnswer& answer)
        : buffer_(answer.message, answer.message ? answer.messageSize : 0) {}

    std::span<char> GetBuffer() const { return buffer_; }
    // Tell and Refuse write the message and answer the status, which for Refuse is InvalidValue.
    [[gnu::format(printf, 3, 4)]] EStandaloneStatus Tell(
        EStandaloneStatus status, const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] EStandaloneStatus Refuse(const char* format, ...) const;

private:
    std::span<char> buffer_;
};

class CStandaloneCfb final : public IStandalonePackage {
public:
    static EStandaloneStatus Parse(CMediaDevice& device, std::span<const uint8_t> package,
        CStandaloneMessage message, std::unique_ptr<CStandaloneCfb>& parsed);

    std::span<SStandaloneFilter> GetFilters() override { return views_; }
    EStandaloneStatus EnableFilter(uint32_t id, bool isEnabled, CStandaloneMessage message);
    // Takes an argument whose type and size suit its name. The status Incomplete is no failure:
    // further arguments are missing.
    EStandaloneStatus SetArgument(uint32_t id, const DpiArg& argument, CStandaloneMessage message);

private:
    struct SKernelData {
        CHeapArray<EMediaFormat> formats;
        CHeapArray<SStandaloneSampler> samplers;
        CHeapBlock constants;
    };
    struct SFilter {
        SStandaloneFilter* view = nullptr;
        uint32_t id = 0;
        uint32_t constantBytes = 0;
        bool isEnabled = false;
        bool isComplete = false;
        bool hasThreadCounts = false;
        CObjectArray<SStandaloneKernel> kernels;
        CObjectArray<SKernelData> kernelData;
        CObjectArray<SStandaloneBuffer> buffers;
        CObjectArray<COwnedSurface> surfaces;
    };

    explicit CStandaloneCfb(CMediaDevice& device) : device_(device) {}

    EStandaloneStatus ParseFilters(CStandaloneMessage message);
    // False when memory ran out.
    static bool ParseFilter(CPackageReader& reader, SFilter& filter);
    static bool ParseKernel(CPackageReader& reader, uint32_t constantBytes,
        SStandaloneKernel& kernel, SKernelData& data);

    SFilter* FindFilter(uint32_t id, CStandaloneMessage message) const;
    static EStandaloneStatus SetConstants(
        SFilter& filter, const DpiArg& argument, CStandaloneMessage message);
    static EStandaloneStatus SetThreadCounts(SFilter& filter, const DpiArg& argument);
    EStandaloneStatus SetSurface(
        SFilter& filter, const DpiArg& argument, CStandaloneMessage message);
    static EStandaloneStatus CheckCompleteness(const SFilter& filter, CStandaloneMessage message);

    CMediaDevice& device_;
    CHeapBlock bytes_; // the kernels' code lies in here
    CObjectArray<SFilter> filters_;
    CObjectArray<SStandaloneFilter> views_;
};

} // namespace Media
