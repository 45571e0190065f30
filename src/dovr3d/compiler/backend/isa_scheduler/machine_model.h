// How long the scheduler believes that instructions take, in cycles. Other numbers would make other
// kernels than before.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D::ISAScheduler {

struct SMachineModel {
    uint32_t issue; // how long eight channels take to issue
    // How long a reader of a result waits that must stay right behind the writer.
    uint32_t accumulatorStep;

    // How long it takes until a result can be read or written again, by the register that holds it.
    uint32_t generalResult;
    uint32_t accumulatorResult;
    uint32_t flagResult;
    uint32_t architectureResult;
    uint32_t messageResult;
    // How long the answer of a send takes, by shared function, and the least that any takes.
    std::array<uint16_t, 16> sendResults;
    uint32_t leastSendResult;

    // How long it takes until a register that was read can be written.
    uint32_t antiDependence;
    uint32_t sendAntiDependence;

    constexpr uint32_t GetSendResult(EUSharedFunction function) const {
        const uint32_t latency = sendResults[static_cast<uint32_t>(function) % sendResults.size()];
        return std::max(latency, leastSendResult);
    }
};

// The cost of an instruction that has no other price.
inline constexpr uint32_t kDefaultLatency = 2;

inline constexpr SMachineModel kVorn6Model = {
    .issue = 2,
    .accumulatorStep = 14,
    .generalResult = 14,
    .accumulatorResult = 4,
    .flagResult = 14,
    .architectureResult = 14,
    .messageResult = 2,
    .sendResults = {2, 75, 300, 200, 400, 2, 50, 50, 200, 200, 200, 200, 200, 200, 200, 2},
    .leastSendResult = 18,
    .antiDependence = 2,
    .sendAntiDependence = 36,
};
inline constexpr SMachineModel kVorn7Model = {
    .issue = 2,
    .accumulatorStep = 16,
    .generalResult = 16,
    .accumulatorResult = 4,
    .flagResult = 16,
    .architectureResult = 16,
    .messageResult = 2,
    .sendResults = {2, 75, 300, 200, 400, 2, 50, 50, 200, 60, 400, 50, 200, 200, 200, 2},
    .leastSendResult = 20,
    .antiDependence = 2,
    .sendAntiDependence = 40,
};
inline constexpr SMachineModel kVorn7_5Model = {
    .issue = 2,
    .accumulatorStep = 15,
    .generalResult = 16,
    .accumulatorResult = 4,
    .flagResult = 16,
    .architectureResult = 16,
    .messageResult = 2,
    .sendResults = {2, 75, 300, 200, 200, 2, 50, 50, 200, 200, 200, 50, 200, 200, 200, 2},
    .leastSendResult = 19,
    .antiDependence = 2,
    .sendAntiDependence = 40,
};

constexpr const SMachineModel& GetMachineModel(uint32_t generation) {
    return generation == kGeneration6   ? kVorn6Model
           : generation == kGeneration7 ? kVorn7Model
                                        : kVorn7_5Model;
}

} // namespace Dovr3D::ISAScheduler
