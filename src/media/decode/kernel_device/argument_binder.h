// Turns the arguments of one kernel into the bytes that the kernel reads. A resource that they name
// gets its states and its place in the kernel's binding table or among its samplers, once for each
// form.
#pragma once

#include <array>
#include <bitset>
#include <optional>
#include <span>

#include "media/decode/kernel_device/kernel_binary.h"
#include "media/decode/kernel_device/resources.h"
#include "media/hw/interface/hw_interface.h"

namespace Media {

class CArgumentBinder {
public:
    static constexpr uint32_t kEntryCount = 256;

    CArgumentBinder(MediaHwInterface& hw, const CKernelResources& resources, uint32_t table,
        uint32_t descriptor)
        : hw_(hw), resources_(resources), table_(table), descriptor_(descriptor) {}

    // `payload` is the data that the argument was laid out in. False when the argument can't be
    // bound.
    bool Write(const SKernelArgument& argument, uint32_t thread, std::span<uint8_t> payload);
    // To be called after all arguments.
    bool BindFixedBuffers(const SKernelBinaryTrailer& trailer);

private:
    enum class EForm { Blocks, Sampled, Media };
    using Index = std::optional<uint8_t>;
    template <size_t count>
    using Cache = std::array<Index, count>;

    struct SSurface2DBindings {
        Index blocks, sampled, media;
        bool hasPair = false;
    };

    Index Bind(EKernelArgument kind, std::span<const uint8_t> value);
    Index BindSurface(const MediaOsSurface& surface, EForm form, uint32_t memoryControl);
    Index BindSurface(const MediaOsSurface& surface, EForm form) {
        return BindSurface(surface, form, hw_.GetDefaultMemoryControl());
    }
    Index Bind2DSurface(uint32_t index, EForm form);
    Index Bind2DSurfacePair(uint32_t index);
    Index BindNv12SurfaceGroup(std::span<const uint8_t> value);
    Index BindBuffer(uint32_t index);
    bool BindBufferAt(uint32_t index, uint32_t entry);
    Index BindSampler(uint32_t index);
    Index BindSampler8x8State(uint32_t index);

    MediaHwInterface& hw_;
    const CKernelResources& resources_;
    const uint32_t table_;
    const uint32_t descriptor_;
    uint32_t nextEntry_ = 0;
    uint32_t samplerCount_ = 0;
    uint32_t sampler8x8Count_ = 0;
    std::bitset<kEntryCount> hasSurface_;

    std::array<SSurface2DBindings, kKernelLimits.surfaces2D> surfaces2D_;
    Cache<kKernelLimits.userSurfaces2D> userSurfaces_;
    Cache<kKernelLimits.surfaces3D> surfaces3D_;
    Cache<kKernelLimits.buffers> buffers_;
    Cache<kKernelLimits.samplers> samplers_;
    Cache<CKernelResources::kSampler8x8Count> sampler8x8States_;
};

} // namespace Media
