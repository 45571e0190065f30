#include "media/vp/fmd/fmd_state.h"

namespace Media {

namespace {

SFmdStatistics LoadRegisterStatistics(FmdRegisters registers) {
    const auto counts = [&](uint32_t combed) {
        return SFmdStatistics::SCounts{combed, registers[7] - combed};
    };
    return {.combing = registers[5],
        .topWithOther = registers[3],
        .bottomWithOther = registers[4],
        .own = registers[2],
        .top = registers[0],
        .bottom = registers[1],
        .ownCombs = counts(registers[8]),
        .topCombs = counts(registers[9]),
        .bottomCombs = counts(registers[10])};
}

} // namespace

EFilmWeave VpFmdState::ProcessStatistics(
    FmdRegisters registers, EFirstField order, uint32_t width, uint32_t height) {
    analysis_.Analyze({.statistics = LoadRegisterStatistics(registers),
        .order = order,
        .isFromRegisters = true,
        .isLarge = width > 768 || height > 576});
    if (analysis_.GetCadence() == kVideo)
        return EFilmWeave::None;
    return analysis_.GetWeaves() ? EFilmWeave::First : EFilmWeave::Second;
}

} // namespace Media
