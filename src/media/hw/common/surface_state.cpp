#include "media/hw/common/surface_state.h"

#include "media/hw/common/surface_format.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

enum class ESurfaceType : uint32_t { Flat = 1, Volume = 2, Buffer = 4 };

// Sizes are less 1.
struct SFields {
    Field<> width, height, pitch;
    Flag yMajor, tiled;
    Field<> memoryControl;
};

constexpr SFields kPlainOfVorn7 = {
    {2, 13, 0}, {2, 29, 16}, {3, 17, 0}, {0, 13}, {0, 14}, {5, 19, 16}};
constexpr SFields kPlainOfVorn6 = {
    {2, 18, 6}, {2, 31, 19}, {3, 19, 3}, {3, 0}, {3, 1}, {5, 17, 16}};
constexpr Field<> kPitchOfVorn5{3, 20, 3};
constexpr Field<ESurfaceType> kType{0, 31, 29};
constexpr Field<> kFormat{0, 26, 18};
constexpr Flag kIsField{0, 12};
constexpr Flag kIsBottomField{0, 11};
constexpr Field<> kDepth{3, 31, 21};
constexpr Field<> kOriginX{5, 31, 25};
constexpr Field<> kOriginY{5, 23, 20};
constexpr Field<> kChromaRow{6, 13, 0};
// Generation 7 leaves out the room for smaller levels, and reads no channel that isn't selected.
constexpr Flag kHasOneLevel{0, 10};
constexpr Field<> kChannelSelects{7, 27, 16};
constexpr uint32_t kEachChannelItself = 0x977;

constexpr SFields kMediaOfVorn7 = {
    {1, 17, 4}, {1, 31, 18}, {2, 20, 3}, {2, 0}, {2, 1}, {2, 25, 22}};
constexpr SFields kMediaOfVorn6 = {
    {1, 18, 6}, {1, 31, 19}, {2, 19, 3}, {2, 0}, {2, 1}, {2, 23, 22}};
constexpr Field<EChromaSiting> kSiting{1, 1, 0};
constexpr Flag kHalfChromaPitch{2, 2};
constexpr Flag kInterleavedChroma{2, 27};
constexpr Field<> kMediaFormat{2, 31, 28};
constexpr uint32_t kUWord = 3;
constexpr uint32_t kVWord = 4;

// Before generation 6 the kernel-mode driver adds the tiling, and there is no memory control.
SurfaceState EncodeShared(
    uint32_t generation, const SFields& fields, const SSurfaceDescription& surface) {
    const bool isVorn5 = generation < Dovr3D::kGeneration6;
    SurfaceState state;
    state.Set(fields.width, surface.width - 1);
    state.Set(fields.height, surface.height - 1);
    state.Set(isVorn5 && !surface.isMediaForm ? kPitchOfVorn5 : fields.pitch, surface.pitch - 1);
    if (!isVorn5) {
        state.Set(fields.tiled, surface.tiling != ETiling::Linear);
        state.Set(fields.yMajor, surface.tiling == ETiling::Y);
        state.Set(fields.memoryControl, surface.memoryControl);
    }
    return state;
}

SurfaceState EncodePlainForm(uint32_t generation, const SSurfaceDescription& surface) {
    const bool isVorn7 = generation >= Dovr3D::kGeneration7;
    SurfaceState state = EncodeShared(generation, isVorn7 ? kPlainOfVorn7 : kPlainOfVorn6, surface);
    state.Set(kType, surface.depth > 1 ? ESurfaceType::Volume : ESurfaceType::Flat);
    state.Set(kFormat, surface.hardwareFormat);
    state.Set(kIsField, surface.isField);
    state.Set(kIsBottomField, surface.isBottomField);
    state.Set(kDepth, surface.depth - 1);
    if (generation >= Dovr3D::kGeneration6) {
        state.Set(kOriginX, surface.origin.x);
        state.Set(kOriginY, surface.origin.y);
    }
    if (isVorn7) {
        state.Set(kChromaRow, surface.chromaRow);
        state.Set(kHasOneLevel, true);
        state.Set(kChannelSelects, kEachChannelItself);
    }
    return state;
}

SurfaceState EncodeMediaForm(uint32_t generation, const SSurfaceDescription& surface) {
    const bool isVorn7 = generation >= Dovr3D::kGeneration7;
    SurfaceState state = EncodeShared(generation, isVorn7 ? kMediaOfVorn7 : kMediaOfVorn6, surface);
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
    return EncodeBufferState(generation, kBytesHardwareFormat, size, 1, memoryControl);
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
    state.Set(kType, ESurfaceType::Buffer);
}

} // namespace Media
