// How long it takes to schedule one basic block, and what that does to the cycles it is estimated
// to take. The block resembles a pixel shader: samples, and arithmetic on what they answer. The
// column "each" is the time of one instruction.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "containers/release.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/isa_scheduler/scheduler.h"

namespace {

using namespace Dovr3D;

// Shared by the encoder and the scheduler, so the block is scheduled for the generation it was
// written for.
constexpr SPlatformDescriptor kPlatform = {.renderCoreGeneration = kGeneration7};

// Builds the same block for the same count: registers and opcodes follow from the instruction's
// index alone. Results go round through r20 to r119, so the coordinates in r2 are not among the
// registers picked for them.
std::vector<SEUInstruction> MakeBlock(size_t count) {
    constexpr uint32_t kCoordinates = 2;
    constexpr uint32_t kFirstResult = 20;
    constexpr uint32_t kResults = 100;
    constexpr uint32_t kArithmeticPerSample = 16;
    CVorn6EUInstructionEncoder_Align1* encoder;
    CVorn6EUInstructionEncoder_Align1::Create(kPlatform, encoder);
    std::vector<SEUInstruction> block;
    // Names the register picked as destination `distance` instructions ago: at index 5, distance 1
    // gives 20 + 104 % 100 = 24, the result of instruction 4. Adding kResults before subtracting
    // keeps the unsigned value from wrapping below zero. After 100 instructions the registers
    // repeat, which adds dependencies on older uses.
    const auto pickRegister = [&](uint32_t distance) {
        const auto index = static_cast<uint32_t>(block.size());
        return kFirstResult + (index + kResults - distance % kResults) % kResults;
    };
    while (block.size() < count) {
        // Indices 0, 17, 34 and so on are samples, with sixteen arithmetic instructions after
        // each.
        if (block.size() % (kArithmeticPerSample + 1) == 0) {
            constexpr uint32_t kTwoRegistersForFour = 2 << 25 | 4 << 20;
            encoder->Begin(EUOpcode::Send, 8);
            encoder->SetSharedFunctionId(EUSharedFunction::Sampler);
            encoder->SetDestination(
                EURegisterFile::General, std::min(pickRegister(0), 120u), 0, EUType::F);
            encoder->SetMessageSource(kCoordinates, EUType::F);
            encoder->SetImmediateSource(1, kTwoRegistersForFour, EUType::UD);
        } else {
            encoder->Begin(block.size() % 3 ? EUOpcode::Mul : EUOpcode::Add, 8);
            encoder->SetDestination(EURegisterFile::General, pickRegister(0), 0, EUType::F);
            // The first source is the register picked for the instruction just before, so the
            // arithmetic forms chains that limit how far it can be moved. The second reaches back
            // 0 to 22 places: index 51 reads 51 % 23 = 5 back, which is r66.
            encoder->SetSource(0, EURegisterFile::General, pickRegister(1), 0, EUType::F);
            encoder->SetSource(
                1, EURegisterFile::General, pickRegister(block.size() % 23), 0, EUType::F);
        }
        // The size of the block is the index that the choices above rest on, so exactly one
        // instruction is added per round.
        block.push_back(encoder->GetNativeInstruction());
    }
    SafeRelease(encoder);
    return block;
}

void ScheduleBlock(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(0));
    const std::vector<SEUInstruction> emitted = MakeBlock(count);
    std::vector<SEUInstruction> block = emitted;
    // The index of the last instruction, not one past it: 49 for a count of 50. A count of zero
    // would wrap around. The scheduler gets a pointer to this variable, so it must outlive the
    // scheduler.
    const uint32_t end = count - 1;
    uint32_t cyclesBefore = 0;
    uint32_t cyclesAfter = 0;
    for (auto _ : state) {
        // Each round begins with the emitted order again, not with what the round before left.
        // This copy and the scheduler's construction count in the measured time.
        std::copy(emitted.begin(), emitted.end(), block.begin());
        ISAScheduler::CScheduler scheduler(
            {.instructions = block, .blockEnds = {&end, 1}, .platform = kPlatform});
        benchmark::DoNotOptimize(scheduler.Schedule());
        // There is one block end, hence one block. The lengths are copied out because the
        // scheduler is gone at the end of the round.
        cyclesBefore = scheduler.GetBlocks()[0].emittedLength;
        cyclesAfter = scheduler.GetBlocks()[0].scheduledLength;
    }
    state.counters["each"] = benchmark::Counter(
        count, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
    state.counters["cycles before"] = cyclesBefore;
    state.counters["cycles after"] = cyclesAfter;
}
// If "each" stays level from 2,000 to 10,000, the cost is linear; if it grows fivefold, the cost
// is quadratic.
BENCHMARK(ScheduleBlock)->Arg(50)->Arg(2000)->Arg(10000);

} // namespace
