// What the denoise and deinterlace renderers of all generations do alike: begin a pass with one
// kernel, and cover the frame with its media objects.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/renderer/dndi_renderer.h"
#include "media/hw/renderer/pipeline_record.h"

namespace Media {

class CDndiPass {
public:
    // The words behind the header of one media object; the first has the block's position.
    using InlineData = std::array<uint32_t, 16>;
    using FillObject = void (*)(InlineData& data, uint32_t number);

    struct SObjects {
        uint32_t width = 0; // the size of the frame
        uint32_t height = 0;
        uint32_t bytes = 0;
        FillObject fill = nullptr;
    };

    HRESULT Create(CMediaDevice& device, uint32_t largestKernel);
    MediaPipelineRecord& GetPipeline() { return pipeline_; }

    // Takes a media state, a binding table, room for the constants and a descriptor.
    bool Begin(SMediaKernel& kernel, const SKernelParameters& parameters);
    uint32_t GetDescriptor() const { return descriptor_; }
    // Binds the whole surface with one state in the media form.
    bool BindMediaForm(const MediaOsSurface& surface, uint32_t entry);
    // Binds the planes for the data port. Fields stay together.
    bool BindPlanes(const MediaOsSurface& surface, uint32_t entry, bool isWritten);

    // Submits the pass, in as many command buffers as its objects need unless they go into a batch.
    HRESULT Run(const SObjects& objects, const VpSampleSet& samples);
    uint32_t CountObjects(const SObjects& objects) const;

private:
    struct SBatchKey {
        uint32_t width, height, bytes, blockHeight, descriptor;
        bool operator==(const SBatchKey&) const = default;
    };

    void WriteObject(V6HDL::CCommandWriter& writer, const SObjects& objects, uint32_t number) const;
    HRESULT FillBatch(const SObjects& objects, bool mayKeep);
    HRESULT RunDirectly(const SObjects& objects);

    MediaPipelineRecord pipeline_;
    CBatchBuffer batch_;
    SBatchKey batchKey_{};
    SKernelParameters parameters_;
    int32_t table_ = -1;
    int32_t descriptor_ = -1;
};

std::unique_ptr<IDndiRenderer> NewVorn5DndiRenderer(
    CMediaDevice& device, const IKernelSource& kernels);

} // namespace Media
