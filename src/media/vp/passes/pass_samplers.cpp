#include "media/vp/passes/pass_state.h"

#include "media/hw/common/dndi_kernel.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using namespace RenderFlag;
using V6HDL::Record;

constexpr uint32_t kSubpictureSampler = 0;
constexpr uint32_t kSourceSampler = 1;
constexpr uint32_t kMostPlanes = 3;

constexpr Record<16> kUnusedScaler = {{0xA0000000}};
constexpr Record<8> kUnusedDndi = {{0, 0x4000}};
constexpr uint32_t kDndiEntryCount = 4;

// Each kind of sampler is numbered in states of its own size.
template <class State>
void Put(VpSamplerSet& set, uint32_t number, const State& state) {
    set.Set(SPlace<State>{uint32_t(number * sizeof state)}, state);
}

// A scaler takes the place of four plain samplers. Not every generation fills it.
void PutScaler(VpSamplerSet& set, uint32_t number, uint32_t generation, const Record<16>& state) {
    std::memcpy(&set.bytes[number * sizeof state], &state, ScalerSamplerState::GetSize(generation));
}

SamplerState MakeSampler(uint32_t generation, bool filters) {
    return MakePassSampler(generation, filters ? ESamplerFilter::Linear : ESamplerFilter::Nearest);
}

SamplerState MakeUnusedSampler(uint32_t generation) {
    SamplerState state = MakeSampler(generation, false);
    state.Set(SamplerState::kIsOff, true);
    return state;
}

// The second and the third set of samplers weave the fields of a film.
void WriteDndi(VpPassState& state, const SPassStateInputs& inputs) {
    const VpPassParams& pass = inputs.pass;
    const VpPassContext& context = inputs.context;
    SDndiParameters parameters = {.luma = inputs.noise,
        .denoises = pass.Has(kSamplerDenoise),
        .deinterlaces = pass.Has(kSamplerDeinterlace),
        .isTopFieldFirst = !pass.field.isBottomFieldFirst};
    parameters.isProgressive =
        parameters.denoises && context.modes.used.deinterlaceMode == EDeinterlaceMode::None;
    if (!context.IsAdvanced())
        parameters.luma.lowTemporalDifference = parameters.luma.temporalDifference = 0;
    for (uint32_t set = 0; set < state.samplers.size(); ++set) {
        parameters.weave = EFilmWeave{set};
        Put(state.samplers[set], 0, MakeDndiSampler(context.engine.GetDevice(), parameters));
        for (uint32_t number = 1; number < kDndiEntryCount; ++number)
            Put(state.samplers[set], number, kUnusedDndi);
    }
}

void WriteScaler(VpPassState& state, const SPassStateInputs& inputs, CScalerTables& taps) {
    const VpPassParams& pass = inputs.pass;
    const EMediaFormat format = pass.source.format;
    // Even at its own size the scaler is needed where chroma must be widened.
    const bool keepsChroma =
        IsPackedYuv(format) ? IsPackedYuv(pass.target.format) : format != EMediaFormat::NV12;
    const uint32_t generation = inputs.context.engine.GetCaps().generation;
    ScalerSamplerState luma(generation, inputs.context.IsSet(EAdapterFlag::MappedSharpness),
        {.isFiltered = pass.IsScaled() || !keepsChroma,
            .sharpness = pass.Has(kSharpness) ? pass.detailStrength : 0});
    ScalerSamplerState chroma(generation);
    for (ScalerSamplerState* state : {&luma, &chroma})
        state->Set(state->kTable, kSlotScalerOffset);

    VpSamplerSet& set = state.samplers[0];
    PutScaler(set, kSourceSampler, generation, luma);
    const uint32_t planes = HasThreePlanes(format)                                 ? 3
                            : HasTwoPlanes(format) && format != EMediaFormat::NV12 ? 2
                                                                                   : 1;
    for (uint32_t plane = 1; plane < kMostPlanes; ++plane) {
        if (plane < planes)
            PutScaler(set, kSourceSampler + plane, generation, chroma);
        else if (!IsPlanar(format))
            PutScaler(set, kSourceSampler + plane, generation, kUnusedScaler);
    }

    AvsState table;
    taps.UpdateScalerState(table, format,
        float(GetWidth(pass.target.rect)) / GetWidth(pass.source.rect),
        float(GetHeight(pass.target.rect)) / GetHeight(pass.source.rect), {});
    state.scalerTable.Set(SPlace<AvsState>{0}, table);
}

void WritePlain(VpSamplerSet& set, const VpPassParams& pass, uint32_t generation) {
    SamplerState luma = MakeUnusedSampler(generation);
    SamplerState chroma = luma;
    if (!IsPlanar(pass.source.format)) {
        if (pass.Has(kAnyBilinear | kAnyPolyphase))
            luma = MakeSampler(generation, !pass.Has(kPointSampling));
    } else if (pass.Has(kAnyBilinear | kAnyPolyphase)) {
        chroma = MakeSampler(generation, true);
        if (pass.Has(kAnyBilinear))
            luma = MakeSampler(generation, pass.IsScaled() || pass.Has(kOneField));
    }
    for (uint32_t plane = 0; plane < kMostPlanes; ++plane)
        Put(set, kSourceSampler + plane, plane == 0 ? luma : chroma);
}

} // namespace

void VpWritePassSamplers(VpPassState& state, const SPassStateInputs& inputs, CScalerTables& taps) {
    const VpPassParams& pass = inputs.pass;
    const uint32_t generation = inputs.context.engine.GetCaps().generation;
    if (pass.Has(kDndiSampler))
        return WriteDndi(state, inputs);
    if (pass.Has(kAdaptiveScaler))
        WriteScaler(state, inputs, taps);
    else
        WritePlain(state.samplers[0], pass, generation);
    Put(state.samplers[0], kSubpictureSampler,
        pass.Has(kAnyBlend) ? MakeSampler(generation, pass.IsSubpictureScaled())
                            : MakeUnusedSampler(generation));
}

} // namespace Media
