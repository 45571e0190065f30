// What the kernels that denoise, deinterlace and enhance a frame expect, whoever runs them. The
// sampler does most of the work; they fetch its results, and add the chroma.
//
// Generation 5.75 has older kernels, with shorter constants and other places for their surfaces.
// The render passes of a video-process device run kernels of that kind on every generation.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "commands/field.h"
#include "media/hw/common/denoise_state.h"
#include "media/hw/common/media_kernel.h"
#include "media/os/os_resource.h"
#include "services/platform_descriptor.h"

namespace Media {

// Stands in place of a generation for the render passes of a video-process device.
inline constexpr uint32_t kOlderDndiKernels = Dovr3D::kGeneration5_75;

struct SDndiWork {
    bool operator==(const SDndiWork&) const = default;

    bool deinterlaces = false;
    bool denoises = false;
    bool enhances = false;
};

// The kernel of the kernel file that does this work; nothing where there is none. Each media object
// brings the position of its block, and then a word of ones.
std::optional<SFilterKernel> SelectDndiKernel(
    uint32_t generation, EMediaFormat source, const SDndiWork& work);
// Which format the result has.
EMediaFormat GetDndiOutputFormat(EMediaFormat source, const SDndiWork& work);

// Entries of the binding table. The planes of a surface follow each other.
struct SDndiEntries {
    uint32_t currentInWords, denoised, current, previous, firstField, secondField, history,
        newHistory, enhanced;
};
inline constexpr SDndiEntries kDndiEntries = {0, 24, 3, 4, 27, 30, 5, 33, 27};
inline constexpr SDndiEntries kOlderDndiEntries = {1, 7, 4, 5, 10, 13, 6, 20, 0};

enum class EDndiSurface {
    Current,
    Previous,
    FirstField,
    SecondField,
    Denoised,
    Enhanced,
    History,
    NewHistory
};

// A sampled surface has one state in the media form. One that is read or written goes through the
// data port, which takes each plane in words.
enum class EDndiAccess { Sampled, Read, Written };

struct SDndiBinding {
    EDndiSurface surface;
    uint32_t entry;
    EDndiAccess access;
};

class CDndiBindings {
public:
    CDndiBindings(
        uint32_t generation, EMediaFormat source, const SDndiWork& work, bool hasPrevious);

    const SDndiBinding* begin() const { return bindings_.data(); }
    const SDndiBinding* end() const { return bindings_.data() + count_; }

private:
    void Add(const SDndiBinding& binding) { bindings_[count_++] = binding; }

    std::array<SDndiBinding, 9> bindings_{};
    uint32_t count_ = 0;
};

struct SDndiConstants {
    EMediaFormat source = EMediaFormat::None;
    EMediaFormat output = EMediaFormat::None;
    // The motion history. Null for a kernel that keeps none.
    const MediaOsSurface* history = nullptr;
    bool isTopFieldFirst = false;
    // Where the heap has the enhancement's state, if there is any.
    std::optional<uint32_t> enhancementState{};
};

// What the kernels read before their blocks. The tuning that belongs into the other words is not
// known here: they are 0.
struct DndiConstants : V6HDL::Record<48> {
    DndiConstants(uint32_t generation, const SDndiConstants& values);

    // As many bytes as the generation's kernels read.
    std::span<const std::byte> GetBytes(uint32_t generation) const;
};

// Fills a new motion history: each row has two halves, of which the first tells the kernels that
// all has moved. False when the history can't be written.
bool ResetMotionHistory(const MediaOsSurface& history);

// The sampler's state as the adapter wants it.
DndiSamplerState MakeDndiSampler(const CMediaDevice& device, const SDndiParameters& parameters);

} // namespace Media
