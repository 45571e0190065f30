#include "media/vp/fmd/fmd_state.h"

namespace Media {

namespace {

SFmdStatistics LoadRegisterStatistics(FmdRegisters registers) {
    const auto counts = [&](uint32_t moved) {
        return SFmdStatistics::SCounts{moved, registers[7] - moved};
    };
    return {.combing = registers[5],
        .withNext = registers[3],
        .withPrevious = registers[4],
        .own = registers[2],
        .top = registers[0],
        .bottom = registers[1],
        .all = counts(registers[8]),
        .combedWithNext = counts(registers[9]),
        .combedWithPrevious = counts(registers[10])};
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
