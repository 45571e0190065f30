// Instructions on vectors that send messages, with registers of their own, and what they send.
#pragma once

#include <array>
#include <cstring>
#include <vector>

#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"

namespace Dovr3D {

inline constexpr uint32_t kFirstVectorSource = 20;
inline constexpr uint32_t kFirstVectorResult = 80;
inline constexpr uint32_t kVectorMessageRegister = 2; // on generation 6

// Of VectorTest.
inline const auto kPlatforms =
    testing::Combine(testing::Values(kGeneration6, kGeneration7, kGeneration7_5), kWidths);
inline const auto kLaterPlatforms =
    testing::Combine(testing::Values(kGeneration7, kGeneration7_5), kWidths);

// Each operand begins even, as the register allocator has it for those that fill whole registers.
inline void NumberVectorRegisters(CVorn4LIRInstruction& instruction) {
    const auto number = [&](const auto& slots, uint32_t next) {
        for (const auto& slot : slots) {
            for (uint32_t& reg : instruction.RegistersOf(slot))
                reg = next++;
            next += next % 2;
        }
    };
    number(instruction.ReadSlots().subspan(instruction.GetFixedSourceCount()), kFirstVectorSource);
    number(instruction.WrittenSlots().subspan(instruction.GetFixedDestinationCount()),
        kFirstVectorResult);
    instruction.passState.payloadRegisters[0] = kVectorMessageRegister;
}

struct SSentVectors {
    uint32_t function = 0;
    uint32_t descriptor = 0;
    uint32_t channels = 0;
    bool endsThread = false;
    std::vector<uint32_t> payload;

    uint32_t Get(uint32_t reg, uint32_t element) const { return payload.at(8 * reg + element); }
};

// Runs the instruction and answers its messages. The answer counts up from `answer` on.
inline std::vector<SSentVectors> SendVectors(
    CVectorEmission& emission, CVorn4LIRInstruction& instruction, uint32_t answer = 0) {
    std::vector<SSentVectors> sent;
    emission.machine.SetSendHandler([&](const eu::SMessage& message) {
        SSentVectors& vectors = sent.emplace_back(SSentVectors{
            message.function, message.descriptor, message.channels, message.endsThread, {}});
        vectors.payload.resize(message.payload.size() / sizeof(uint32_t));
        std::memcpy(vectors.payload.data(), message.payload.data(), message.payload.size());
        for (uint32_t i = 0; i < message.response.size() / sizeof(uint32_t); ++i)
            message.Respond(0, i, answer + i);
    });
    EXPECT_TRUE(emission.Run(std::array{&instruction}));
    return sent;
}

} // namespace Dovr3D
