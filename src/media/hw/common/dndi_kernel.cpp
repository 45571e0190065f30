#include "media/hw/common/dndi_kernel.h"

#include <algorithm>

#include "media/hw/common/surface_format.h"
#include "media/os/media_device.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EMediaFormat;
using V6HDL::Field;

struct SKernelChoice {
    uint16_t number;
    uint16_t workloadId;
};
// The kernels for packed formats, for NV12 and for three planes.
struct SKernelRow {
    uint32_t blockHeight;
    SKernelChoice kernels[3];
};
constexpr SKernelRow kDenoise = {8, {{155, 257}, {110, 266}, {267, 272}}};
constexpr SKernelRow kEnhance = {16, {{112, 263}, {103, 271}, {230, 277}}};
constexpr SKernelRow kDenoiseEnhance = {8, {{154, 261}, {109, 269}, {266, 275}}};
constexpr SKernelRow kFields = {4, {{150, 256}, {301, 264}, {301, 264}}};
constexpr SKernelRow kFieldsDenoise = {4, {{152, 259}, {107, 268}, {264, 274}}};
constexpr SKernelRow kFieldsEnhance = {4, {{149, 260}, {300, 265}, {300, 265}}};
constexpr SKernelRow kFieldsDenoiseEnhance = {4, {{151, 262}, {106, 270}, {263, 276}}};

const SKernelRow& ChooseRow(const SDndiWork& work) {
    if (!work.deinterlaces)
        return !work.enhances ? kDenoise : work.denoises ? kDenoiseEnhance : kEnhance;
    if (work.denoises)
        return work.enhances ? kFieldsDenoiseEnhance : kFieldsDenoise;
    return work.enhances ? kFieldsEnhance : kFields;
}

bool HasOlderKernels(uint32_t generation) {
    return generation < Dovr3D::kGeneration6;
}

// Where those constants lie that newer and older kernels have in common. The fields below are for
// the newer kernels alone.
struct SLayout {
    uint32_t bytes;
    Field<> halfHistoryPitch;
    Field<> topFieldFirst;
    Field<> sourceOrder;
    Field<> outputOrder;
};
constexpr SLayout kLayout = {192, {6, 15, 0}, {7, 7, 0}, {24, 23, 0}, {15, 23, 0}};
constexpr SLayout kOlderLayout = {128, {5, 15, 0}, {6, 31, 24}, {1, 23, 0}, {2, 23, 0}};
constexpr Field<> kQuarterHistoryHeight{6, 31, 16};
constexpr Field<> kFirstRegisterOfBlock{7, 31, 24};
constexpr uint32_t kConstantRegisters = 6;
constexpr V6HDL::Flag kEnhances{12, 0};
constexpr V6HDL::Offset kEnhancementState{12, 31, 5};

} // namespace

std::optional<SFilterKernel> SelectDndiKernel(
    uint32_t generation, EMediaFormat source, const SDndiWork& work) {
    const bool isOlder = HasOlderKernels(generation);
    const bool onlyDenoises = work.denoises && GetDndiOutputFormat(source, work) == source;
    if (isOlder && ((source != YUY2 && source != NV12) || (!work.deinterlaces && !onlyDenoises)))
        return std::nullopt;
    const SKernelRow& row =
        ChooseRow({work.deinterlaces, work.denoises, work.enhances && !isOlder});
    const SKernelChoice choice = row.kernels[IsPackedYuv(source) ? 0 : source == NV12 ? 1 : 2];
    SFilterKernel kernel = {choice.number, choice.workloadId,
        {.registerBlocks = 4,
            .bindingTableSize = isOlder ? 21u : 34u,
            .samplerGroups = 1,
            .constantLength = isOlder ? 4u : kConstantRegisters,
            .blockHeight = row.blockHeight},
        isOlder || work.enhances ? 32u : 4u};
    if (isOlder)
        kernel.parameters.threadLimit = 12;
    else if (generation == Dovr3D::kGeneration6)
        kernel.parameters.threadLimit = 30;
    return kernel;
}

EMediaFormat GetDndiOutputFormat(EMediaFormat source, const SDndiWork& work) {
    return work.deinterlaces || work.enhances ? YUY2 : source;
}

CDndiBindings::CDndiBindings(
    uint32_t generation, EMediaFormat source, const SDndiWork& work, bool hasPrevious) {
    using enum EDndiSurface;
    using enum EDndiAccess;
    const SDndiEntries& entries = HasOlderKernels(generation) ? kOlderDndiEntries : kDndiEntries;
    const bool is420 = !IsPackedYuv(source) && (source < Planar422H || source > Planar411);
    Add({Current, entries.current, Sampled});
    if (work.enhances || (work.denoises && is420))
        Add({Current, entries.currentInWords, Read});
    if (hasPrevious)
        Add({Previous, entries.previous, Sampled});
    if (work.deinterlaces) {
        Add({FirstField, entries.firstField, Written});
        Add({SecondField, entries.secondField, Written});
    }
    if (work.denoises)
        Add({Denoised, entries.denoised, Written});
    if (work.enhances && !work.deinterlaces)
        Add({Enhanced, work.denoises ? entries.enhanced : entries.denoised, Written});
    Add({History, entries.history, Sampled});
    Add({NewHistory, entries.newHistory, Written});
}

DndiConstants::DndiConstants(uint32_t generation, const SDndiConstants& values) {
    const bool isOlder = HasOlderKernels(generation);
    const SLayout& layout = isOlder ? kOlderLayout : kLayout;
    Set(layout.sourceOrder, GetPackedOrderBytes(values.source));
    Set(layout.outputOrder, GetPackedOrderBytes(values.output));
    Set(layout.topFieldFirst, values.isTopFieldFirst);
    if (values.history)
        Set(layout.halfHistoryPitch, values.history->pitch / 2);
    if (isOlder)
        return;
    Set(kFirstRegisterOfBlock, kConstantRegisters + 1);
    if (values.history)
        Set(kQuarterHistoryHeight, values.history->height / 4);
    Set(kEnhances, values.enhancementState.has_value());
    Set(kEnhancementState, values.enhancementState.value_or(0));
}

std::span<const std::byte> DndiConstants::GetBytes(uint32_t generation) const {
    const SLayout& layout = HasOlderKernels(generation) ? kOlderLayout : kLayout;
    return std::as_bytes(std::span(words)).first(layout.bytes);
}

bool ResetMotionHistory(const MediaOsSurface& history) {
    constexpr uint8_t kMoving = 0xFF;
    const CResourceLock lock(history, D3d::kLockWriteOnly);
    const std::span<uint8_t> bytes = lock.GetBytes();
    if (uint64_t{history.pitch} * history.height > bytes.size())
        return false;
    std::ranges::fill(bytes, 0);
    for (size_t row = 0; row < history.height; ++row)
        std::fill_n(&bytes[row * history.pitch], history.pitch / 2, kMoving);
    return true;
}

DndiSamplerState MakeDndiSampler(const CMediaDevice& device, const SDndiParameters& parameters) {
    const uint32_t generation = std::min(device.GetGeneration(), Dovr3D::kGeneration7);
    DndiSamplerState state(generation, parameters);
    if (generation == Dovr3D::kGeneration7 && device.IsSet(EAdapterFlag::NoPartialDeinterlace))
        state.Set(state.kWritesPartialBlocks, false);
    return state;
}

} // namespace Media
