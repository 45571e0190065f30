#include "media/hw/common/surface_state.h"

#include "commands/hardware_formats.h"
#include "commands/vorn6_indirect_state.h"
#include "commands/vorn7_indirect_state.h"
#include "media/hw/common/surface_format.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;
using SurfaceFieldsOfVorn6 = V6HDL::Vorn6::SurfaceFields;
using SurfaceFieldsOfVorn7 = V6HDL::Vorn7::SurfaceFields;

// The fields of the media form. Sizes are stored less 1.
struct SMediaFields {
    Field<> width, height, pitch;
    Field<> memoryControl;
};

constexpr SMediaFields kMediaOfVorn7 = {{1, 17, 4}, {1, 31, 18}, {2, 20, 3}, {2, 25, 22}};
constexpr SMediaFields kMediaOfVorn6 = {{1, 18, 6}, {1, 31, 19}, {2, 19, 3}, {2, 23, 22}};
constexpr Flag kTiledY{2, 0};
constexpr Flag kTiled{2, 1};
constexpr Field<EChromaSiting> kSiting{1, 1, 0};
constexpr Flag kHalfChromaPitch{2, 2};
constexpr Flag kInterleavedChroma{2, 27};
constexpr Field<> kMediaFormat{2, 31, 28};
constexpr uint32_t kUWord = 3;
constexpr uint32_t kVWord = 4;

// Before generation 6 the kernel-mode driver adds the tiling, and there is no memory control.
template <class Fields>
SurfaceState EncodePlainForm(uint32_t generation, const SSurfaceDescription& surface) {
    SurfaceState state{};
    state.Set(SurfaceState::kType,
        surface.depth > 1 ? V6HDL::ESurfaceType::Volume : V6HDL::ESurfaceType::Plane);
    state.Set(SurfaceState::kFormat, surface.hardwareFormat);
    state.Set(SurfaceState::kLineStride, surface.isField);
    state.Set(SurfaceState::kLineStrideOffset, surface.isBottomField);
    state.Set(Fields::kLastColumn, surface.width - 1);
    state.Set(Fields::kLastRow, surface.height - 1);
    state.Set(Fields::kPitchLess1, surface.pitch - 1);
    state.Set(SurfaceState::kLastSlice, surface.depth - 1);
    if (generation >= Dovr3D::kGeneration6) {
        state.Set(Fields::kTiled, surface.tiling != ETiling::Linear);
        state.Set(Fields::kTiledY, surface.tiling == ETiling::Y);
        state.Set(Fields::kMemoryControl, surface.memoryControl);
        state.Set(SurfaceState::kXOffsetIn4, surface.origin.x);
        state.Set(SurfaceState::kYOffsetIn2, surface.origin.y);
    }
    return state;
}

SurfaceState EncodePlainForm(uint32_t generation, const SSurfaceDescription& surface) {
    if (generation < Dovr3D::kGeneration7)
        return EncodePlainForm<SurfaceFieldsOfVorn6>(generation, surface);
    using Fields = SurfaceFieldsOfVorn7;
    SurfaceState state = EncodePlainForm<Fields>(generation, surface);
    state.Set(Fields::kChromaRow, surface.chromaRow);
    state.Set(Fields::kPacksSlices, true);
    state.Set(Fields::kChannelSelects, Fields::kEachChannelItself);
    return state;
}

SurfaceState EncodeMediaForm(uint32_t generation, const SSurfaceDescription& surface) {
    const bool isVorn7 = generation >= Dovr3D::kGeneration7;
    const SMediaFields& fields = isVorn7 ? kMediaOfVorn7 : kMediaOfVorn6;
    SurfaceState state{};
    state.Set(fields.width, surface.width - 1);
    state.Set(fields.height, surface.height - 1);
    state.Set(fields.pitch, surface.pitch - 1);
    if (generation >= Dovr3D::kGeneration6) {
        state.Set(kTiled, surface.tiling != ETiling::Linear);
        state.Set(kTiledY, surface.tiling == ETiling::Y);
        state.Set(fields.memoryControl, surface.memoryControl);
    }
    state.Set(kSiting, surface.siting);
    state.Set(kHalfChromaPitch, surface.hasHalfChromaPitch);
    state.Set(kInterleavedChroma, surface.hasInterleavedChroma);
    state.Set(kMediaFormat, surface.hardwareFormat);
    const uint32_t highBit = isVorn7 ? 13 : 12;
    for (const auto& [word, position] : {std::pair(kUWord, surface.u), {kVWord, surface.v}}) {
        state.Set(Field<>{word, 16 + highBit, 16}, position.x);
        state.Set(Field<>{word, highBit, 0}, position.y);
    }
    return state;
}

} // namespace

std::optional<SPlanePosition> GetOriginInTile(const SPlaneOffset& plane, uint32_t elementBytes) {
    constexpr uint32_t kColumns = 4, kRows = 2;
    const uint32_t unitBytes = kColumns * elementBytes;
    if (plane.x % unitBytes || plane.y % kRows)
        return std::nullopt;
    return SPlanePosition{plane.x / unitBytes, plane.y / kRows};
}

SurfaceState EncodeSurfaceState(uint32_t generation, const SSurfaceDescription& surface) {
    return surface.isMediaForm ? EncodeMediaForm(generation, surface)
                               : EncodePlainForm(generation, surface);
}

SurfaceState EncodeBufferState(uint32_t generation, uint32_t size, uint32_t memoryControl) {
    return EncodeBufferState(generation, V6HDL::HardwareFormat::kL8Unorm, size, 1, memoryControl);
}

// The number of the last element is spread over width, height and depth.
SurfaceState EncodeBufferState(uint32_t generation, uint32_t hardwareFormat, uint32_t elementCount,
    uint32_t elementSize, uint32_t memoryControl) {
    const uint32_t heightBits = generation >= Dovr3D::kGeneration7 ? 14 : 13;
    const uint32_t last = elementCount - 1;
    SurfaceState state =
        EncodePlainForm(generation, {.hardwareFormat = hardwareFormat,
                                        .width = (last & 0x7F) + 1,
                                        .height = (last >> 7 & ((1 << heightBits) - 1)) + 1,
                                        .pitch = elementSize,
                                        .memoryControl = memoryControl,
                                        .depth = (last >> (7 + heightBits) & 0x7F) + 1});
    MarkAsBuffer(state);
    return state;
}

void MarkAsBuffer(SurfaceState& state) {
    state.Set(SurfaceState::kType, V6HDL::ESurfaceType::Buffer);
}

} // namespace Media
