#include "media/hw/interface/samplers.h"

#include "media/hw/common/dndi_kernel.h"
#include "media/os/media_device.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

struct SearchSamplerState {
    uint8_t path[56];
    uint8_t lastModeCosts[4][2];
    struct {
        uint8_t modeCosts[8];
        uint8_t vectorCosts[8];
    } sets[4];
};
static_assert(sizeof(SearchSamplerState) == 128);

struct SSamplerWriter {
    bool operator()(std::monostate) const { return true; }

    bool operator()(const SPlainSampler& parameters) const {
        return Write(BytesOfRecord(EncodeSampler(generation, parameters)));
    }

    bool operator()(const SScalerSampler& parameters) const {
        const ScalerSamplerState state(
            generation, device.IsSet(EAdapterFlag::MappedSharpness), parameters);
        return Write(BytesOfRecord(state).first(state.GetSize(generation)));
    }

    bool operator()(const SDndiSampler& parameters) const {
        if (generation == Dovr3D::kGeneration7_5)
            return true;
        DndiSamplerState state = MakeDndiSampler(device, parameters.parameters);
        state.Set(state.kWalksBlocks, parameters.walksBlocks);
        state.Set(state.kLastWalkedColumn, parameters.walkedColumns - 1);
        if (generation == Dovr3D::kGeneration7)
            state.Set(Field<>{0, 14, 12}, parameters.historyOptions);
        return Write(BytesOfRecord(state));
    }

    bool operator()(const SSearchSampler* tables) const {
        if (generation < Dovr3D::kGeneration6 || !tables)
            return true;
        SearchSamplerState state;
        for (uint32_t byte = 0; byte < sizeof state.path; ++byte)
            state.path[byte] = (tables->path[2 * byte] & 0xF) | tables->path[2 * byte + 1] << 4;
        for (uint32_t set = 0; set < std::size(state.sets); ++set) {
            std::memcpy(state.sets[set].modeCosts, tables->modeCosts[set], 8);
            std::memcpy(state.lastModeCosts[set], tables->modeCosts[set] + 8, 2);
            std::memcpy(state.sets[set].vectorCosts, tables->vectorCosts[set], 8);
        }
        return Write(BytesOfRecord(state));
    }

    bool operator()(const SCustomScalerSampler& parameters) const {
        if (generation != Dovr3D::kGeneration6)
            return true;
        ScalerSamplerState state(generation);
        state.Set(state.kBypassesScaler, parameters.bypassesScaler);
        state.Set(state.kBypassesDetail, parameters.bypassesDetail);
        state.Set(Field<>{2, 15, 8}, parameters.noiseEstimate);
        state.Set(Field<>{2, 7, 4}, parameters.strongEdgeThreshold);
        state.Set(Field<>{2, 3, 0}, parameters.weakEdgeThreshold);
        state.Set(Field<>{3, 30, 28}, parameters.strongEdgeWeight);
        state.Set(Field<>{3, 26, 24}, parameters.regularWeight);
        state.Set(Field<>{3, 22, 20}, parameters.nonEdgeWeight);
        state.Set(state.kTable, heap.GetScalerOffset(parameters.scaler));
        return parameters.table &&
               heap.WriteScaler(parameters.scaler, BytesOfRecord(*parameters.table)) &&
               Write(BytesOfRecord(state));
    }

    bool Write(std::span<const std::byte> state) const {
        return heap.WriteSamplers(descriptor, sampler, state);
    }

    CStateHeap& heap;
    const CMediaDevice& device;
    uint32_t generation;
    uint32_t descriptor;
    uint32_t sampler;
};

} // namespace

HRESULT SetSamplerState(CStateHeap& heap, const CMediaDevice& device, uint32_t descriptor,
    uint32_t sampler, const SamplerParameters& parameters) {
    const SSamplerWriter writer = {heap, device, device.GetGeneration(), descriptor, sampler};
    return std::visit(writer, parameters) ? S_OK : E_FAIL;
}

} // namespace Media
