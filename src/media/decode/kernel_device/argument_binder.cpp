#include "media/decode/kernel_device/argument_binder.h"

#include <algorithm>

#include "media/os/decode_device.h"

namespace Media {

namespace {

constexpr uint32_t kFirstFixedEntry = 243;
constexpr uint32_t kFixedEntryCount = std::extent_v<decltype(SKernelBinaryTrailer::fixedBuffers)>;

template <class Cache, class Bind>
std::optional<uint8_t> BindOnce(Cache& cache, uint32_t index, Bind bind) {
    if (index >= cache.size())
        return std::nullopt;
    return cache[index] ? cache[index] : cache[index] = bind();
}

} // namespace

bool CArgumentBinder::Write(
    const SKernelArgument& argument, uint32_t thread, std::span<uint8_t> payload) {
    const std::span<const uint8_t> value = argument.GetElement(thread);
    if (!argument.IsIndex()) {
        std::ranges::copy(value, &payload[argument.offset]);
        return true;
    }
    const Index index = Bind(argument.kind, value);
    return index && WriteRecord(payload.subspan(argument.offset), uint32_t{*index});
}

CArgumentBinder::Index CArgumentBinder::Bind(EKernelArgument kind, std::span<const uint8_t> value) {
    using enum EKernelArgument;
    uint32_t index = kNoKernelResource;
    ReadRecord(value, index);
    switch (kind) {
    case Sampler:
        return BindOnce(samplers_, index, [&] { return BindSampler(index); });
    case Sampler8x8State:
        return BindOnce(sampler8x8States_, index, [&] { return BindSampler8x8State(index); });
    case Buffer:
        return BindOnce(buffers_, index, [&] { return BindBuffer(index); });
    case Surface3D:
        return BindOnce(surfaces3D_, index,
            [&] { return BindSurface(resources_.FindSurface3D(index), EForm::Sampled); });
    case UserSurface2D:
        return BindOnce(userSurfaces_, index,
            [&] { return BindSurface(resources_.FindUserSurface2D(index), EForm::Sampled); });
    case Surface2D:
        return Bind2DSurface(index, EForm::Blocks);
    case Surface2DRaw:
        return Bind2DSurface(index, EForm::Sampled);
    case Surface2DPair:
        return Bind2DSurfacePair(index);
    case Nv12Group:
        return BindNv12SurfaceGroup(value);
    case Sampler8x8Surface:
        return BindSurface(resources_.FindSurface2D(index), EForm::Media, 0);
    default:
        return std::nullopt;
    }
}

CArgumentBinder::Index CArgumentBinder::BindSurface(
    const MediaOsSurface& surface, EForm form, uint32_t memoryControl) {
    const SSurfaceRequest request = {.isMediaForm = form == EForm::Media,
        .isWritten = true,
        .isInWords = form == EForm::Blocks,
        .ignoresAlpha = true,
        .extent = ESurfaceExtent::Whole,
        .memoryControl = memoryControl};
    const uint32_t first = nextEntry_;
    SSurfacePlanes planes;
    if (!surface.IsLive() || hw_.BindSurface(surface, request, table_, first, &planes) < 0 ||
        !hw_.GetDevice().WaitForResources(D3d::kMainSlot, surface, D3d::EGpuUse::ReadOrWrite))
        return std::nullopt;
    while (nextEntry_ < first + planes.count)
        hasSurface_[nextEntry_++] = true;
    return first;
}

CArgumentBinder::Index CArgumentBinder::Bind2DSurface(uint32_t index, EForm form) {
    if (index >= surfaces2D_.size())
        return std::nullopt;
    Index& entry = form == EForm::Blocks ? surfaces2D_[index].blocks : surfaces2D_[index].sampled;
    return entry ? entry : entry = BindSurface(resources_.FindSurface2D(index), form);
}

CArgumentBinder::Index CArgumentBinder::Bind2DSurfacePair(uint32_t index) {
    const Index first = Bind2DSurface(index, EForm::Blocks);
    if (!first || std::exchange(surfaces2D_[index].hasPair, true))
        return first;
    surfaces2D_[index].sampled.reset();
    return Bind2DSurface(index, EForm::Sampled) ? first : std::nullopt;
}

CArgumentBinder::Index CArgumentBinder::BindNv12SurfaceGroup(std::span<const uint8_t> value) {
    std::array<uint32_t, 3> listed;
    if (value.size() > sizeof listed)
        return std::nullopt;
    listed.fill(kNoKernelResource);
    std::memcpy(&listed, value.data(), value.size() & ~3u);
    const std::span indices(listed.begin(), std::ranges::find(listed, kNoKernelResource));
    if (indices.empty() || std::ranges::max(indices) >= surfaces2D_.size())
        return std::nullopt;

    const Index known = surfaces2D_[indices[0]].media;
    uint32_t expected = known.value_or(0);
    if (std::ranges::all_of(
            indices, [&](uint32_t index) { return surfaces2D_[index].media == expected++; }))
        return known;
    const uint32_t first = nextEntry_;
    for (const uint32_t index : indices) {
        const MediaOsSurface surface = resources_.FindSurface2D(index);
        if (surface.format != EMediaFormat::NV12 ||
            !(surfaces2D_[index].media = BindSurface(surface, EForm::Media)))
            return std::nullopt;
    }
    return first;
}

CArgumentBinder::Index CArgumentBinder::BindBuffer(uint32_t index) {
    const uint32_t entry = nextEntry_;
    if (!BindBufferAt(index, entry))
        return std::nullopt;
    hasSurface_[entry] = true;
    if (++nextEntry_ == kFirstFixedEntry)
        nextEntry_ += kFixedEntryCount;
    return entry;
}

bool CArgumentBinder::BindBufferAt(uint32_t index, uint32_t entry) {
    const MediaOsSurface buffer = resources_.FindBuffer(index);
    const int32_t slot =
        hw_.SetupBufferSurfaceState(buffer, buffer.width, true, hw_.GetDefaultMemoryControl());
    return slot >= 0 && hw_.SetBindingTableEntry(table_, entry, slot) >= 0;
}

bool CArgumentBinder::BindFixedBuffers(const SKernelBinaryTrailer& trailer) {
    for (uint32_t place = 0; place < kFixedEntryCount; ++place) {
        const uint32_t index = trailer.fixedBuffers[place];
        const uint32_t entry = kFirstFixedEntry + place;
        if (index != kNoKernelResource && (hasSurface_[entry] || !BindBufferAt(index, entry)))
            return false;
    }
    return true;
}

CArgumentBinder::Index CArgumentBinder::BindSampler(uint32_t index) {
    const SamplerParameters* sampler = resources_.FindSampler(index);
    if (!sampler || samplerCount_ >= hw_.GetLimits().samplers ||
        hw_.SetSamplerStateByKind(descriptor_, samplerCount_, *sampler) < 0)
        return std::nullopt;
    return samplerCount_++;
}

// The samplers of one descriptor have room for two such states.
CArgumentBinder::Index CArgumentBinder::BindSampler8x8State(uint32_t index) {
    const Sampler8x8State* state = resources_.FindSampler8x8State(index);
    const uint32_t sampler = sampler8x8Count_ * sizeof *state / CStateHeap::kSamplerBytes;
    if (!state || !hw_.GetStateHeap().WriteSamplers(descriptor_, sampler, *state))
        return std::nullopt;
    return sampler8x8Count_++;
}

} // namespace Media
