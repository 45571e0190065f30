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

bool VpFmdState::RecordTimes(SFmdTimes times) {
    const bool follows = times_.current < 1 || times_.current == times.preceding;
    times_ = times;
    if (!follows)
        ResetHistory();
    return follows;
}

uint32_t VpFmdState::ProcessStatistics(
    FmdRegisters registers, EFirstField order, SFmdTimes times, uint32_t width, uint32_t height) {
    if (!RecordTimes(times))
        return 0;
    analysis_.Analyze({.statistics = LoadRegisterStatistics(registers),
        .order = order,
        .isFromRegisters = true,
        .isLarge = width > 768 || height > 576});
    if (analysis_.GetCadence() == kVideo)
        return 0;
    return analysis_.GetWeaves() ? 1 : 2;
}

} // namespace Media
