// What the data movements compute, on the machine.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/common/data_movement_vorn7.h"
#include "dovr3d/compiler/lir/emission.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;

constexpr uint32_t kHeader = 1;
constexpr uint32_t kResult = 40;
constexpr uint32_t kPayload = 100;

// Makes movements whose operands are runs of registers.
class CMovements {
public:
    explicit CMovements(CEmission& emission) : emission_(emission) {}
    ~CMovements() {
        for (auto* movement : movements_)
            movement->Release();
    }

    // The sources are given without the header.
    CVorn4CommonDataMovementInstruction& Make(ECommonOpcode opcode,
        const SDataMovementOptions& options, std::vector<uint32_t> sources,
        uint32_t destination = kResult) {
        CVorn4CommonDataMovementInstruction* movement;
        EXPECT_EQ(CVorn4CommonDataMovementInstruction::CreateWithOptions(pool_,
                      emission_.GetPlatform(), opcode, emission_.GetWidth(), options, movement),
            kSuccess);
        movements_.push_back(movement);
        if (movement->HasMessageHeader())
            sources.insert(sources.begin(), kHeader);
        uint32_t source = 0;
        for (SReadSlot& slot : movement->ReadSlots()) {
            for (uint32_t i = 0; i < slot.count; ++i)
                movement->RegistersOf(slot)[i] = sources[source] + i;
            ++source;
        }
        for (SWrittenSlot& slot : movement->WrittenSlots()) {
            const bool isPayload = movement->HasPayloadDestination() && movement->IsMessage() &&
                                   &slot == &movement->WrittenSlots().back();
            for (uint32_t i = 0; i < slot.count; ++i)
                movement->RegistersOf(slot)[i] = (isPayload ? kPayload : destination) + i;
        }
        return *movement;
    }

private:
    CLIRPool pool_;
    CEmission& emission_;
    std::vector<CVorn4CommonDataMovementInstruction*> movements_;
};

// Runs each test on every generation at widths 8 and 16.
class DataMovementEmission : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {
protected:
    const uint32_t generation = std::get<0>(GetParam());
    const uint32_t width = std::get<1>(GetParam());
    // Registers of a value.
    const uint32_t count = width / 8;
    CEmission emission{generation, width};
    CMovements movements{emission};

    void Run(std::vector<CVorn4LIRInstruction*> instructions) {
        EXPECT_TRUE(emission.Run(instructions));
    }
    // The value in each channel.
    std::vector<uint32_t> Get(uint32_t reg = kResult) const {
        return emission.machine.Get<uint32_t>(eu::R(reg), width);
    }
    template <class Function>
    std::vector<uint32_t> PerChannel(Function function) const {
        std::vector<uint32_t> values(width);
        for (uint32_t channel = 0; channel < width; ++channel)
            values[channel] = function(channel);
        return values;
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, DataMovementEmission,
    testing::Combine(
        testing::Values(kGeneration6, kGeneration7, kGeneration7_5), testing::Values(8u, 16u)));

TEST_P(DataMovementEmission, LoadsScatteredConstants) {
    constexpr uint32_t kBuffer = 2;
    constexpr uint32_t kIndex = 20;
    auto& constants = emission.memory.surfaces[CEmission::kFirstConstantBuffer + kBuffer];
    for (uint32_t i = 0; i < 100; ++i)
        constants.push_back(i / 4 * 10 + i % 4);
    for (uint32_t channel = 0; channel < width; ++channel)
        emission.machine.SetElement(eu::R(kIndex), channel, 4 * (width - channel));

    auto& indexed = movements.Make(LOADSCATTEREDCONSTANT, {.registerCount = count}, {kIndex});
    indexed.SetConstantBuffer(kBuffer);
    indexed.SetConstantOffset(3);
    indexed.SetImmediate(0, 2);
    Run({&indexed});
    EXPECT_EQ(Get(), PerChannel([&](uint32_t channel) { return (width - channel + 2) * 10 + 3; }));

    if (generation != kGeneration6)
        return;
    auto& direct = movements.Make(LOADSCATTEREDCONSTANT_I, {.registerCount = count}, {});
    direct.SetConstantBuffer(kBuffer);
    direct.SetConstantOffset(1);
    direct.SetImmediate(0, 7);
    Run({&direct});
    EXPECT_THAT(Get(), testing::Each(71));
}

} // namespace
} // namespace Dovr3D
