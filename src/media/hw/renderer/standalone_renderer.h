// Runs the kernels that a client brings in a package of its own, on generation 5.75.
//
// Video processing parses the package and checks what the client sets in it; the renderer owns it
// from then on, and has the heap, the batch and the output surfaces.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "media/hw/renderer/pipeline_record.h"
#include "media/hw/renderer/renderer_surface.h"

namespace Media {

struct SStandaloneSampler {
    uint8_t index = 0;
    uint8_t minFilter = 0;
    uint8_t magFilter = 0;
    std::array<uint8_t, 3> addressing{};
};

struct SStandaloneBuffer {
    MediaOsResource resource;
    D3DDDIFORMAT type = D3DDDIFMT_UNKNOWN; // one of the two formats of 32-bit RGB
    uint32_t width = 0;
    uint32_t rows = 0;
    uint32_t depth = 1;
    uint32_t pitch = 0;
    int32_t entry = -1; // its entry in the binding table
};

struct SStandaloneKernel {
    SMediaKernel kernel; // the renderer numbers it
    std::span<const EMediaFormat> formats;
    uint32_t registerCount = 0;
    uint32_t threadCount = 0;
    uint32_t columns = 0;
    uint32_t rows = 0;
    uint32_t stepX = 0;
    uint32_t stepY = 0;
    uint32_t sourceEntry = 0;
    uint32_t outputEntry = 0;
    std::span<const SStandaloneSampler> samplers;
    std::span<const std::byte> constants;
};

struct SStandaloneFilter {
    uint16_t selector = 0; // 0 for a filter that Execute may run: it takes the first that is ready
    std::span<SStandaloneKernel> kernels;
    std::span<const SStandaloneBuffer> buffers;
    bool isReady = true; // switched on, and with all its arguments
    bool needsMediaObjects = true;
};

class IStandalonePackage : public CMediaObject {
public:
    virtual ~IStandalonePackage() = default;
    virtual std::span<SStandaloneFilter> GetFilters() = 0;
};

enum class EStandaloneResult : uint32_t { Done = 0, Failed = 1, InvalidValue = 4 };

class CStandaloneRenderer : public CMediaObject {
public:
    static constexpr uint32_t kMostThreads = 72;

    HRESULT Create(CMediaDevice& device);

    // After a failure `message` tells the client the reason.
    EStandaloneResult AddCfb(std::unique_ptr<IStandalonePackage> package, std::span<char> message);
    // The package, for a client that enables a filter or sets an argument. Null, with a message,
    // before AddCfb.
    IStandalonePackage* GetCfbForFilters(std::span<char> message) const;
    // No caller reaches this.
    IStandalonePackage* GetCfbForArguments(std::span<char> message) const;

    // `output` is the sample with the result in its place.
    HRESULT Execute(const VpSurface& sample, uint32_t filterFlags, VpSurface& output);

private:
    HRESULT Run(SStandaloneFilter& filter, SStandaloneKernel& kernel, const VpSurface& sample,
        const VpSurface& target);
    bool BindBuffers(const SStandaloneFilter& filter, uint32_t table);
    bool WriteSamplers(const SStandaloneKernel& kernel, uint32_t descriptor);
    HRESULT WriteMediaObjects(const SStandaloneKernel& kernel, uint32_t descriptor);

    std::unique_ptr<IStandalonePackage> package_;
    MediaPipelineRecord pipeline_;
    CBatchBuffer batch_;
    const SStandaloneKernel* batchKernel_ = nullptr;
    std::array<COwnedSurface, 2> outputs_; // for YUY2, and for all else
};

} // namespace Media
