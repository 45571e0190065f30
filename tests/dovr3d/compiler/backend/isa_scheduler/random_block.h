// Random instructions without branches, all of which can run: regions, types, predicates and flags,
// accumulators, messages with their payload, and what nothing may cross.
#pragma once

#include <bitset>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "simulator/eu/instruction.h"

namespace Dovr3D {

using CBlock = std::vector<SEUInstruction>;

// Holds the promise that the compiler makes about accumulators: whoever reads one finds all of it
// written by one instruction before it in the same block, and by those that read it since.
class CAccumulatorPromise {
public:
    bool Accept(const eu::SInstruction& instruction);

private:
    using CBytes = std::bitset<64>;

    CBytes written_;
    bool isInteger_ = false;
};

bool KeepsAccumulatorPromise(std::span<const SEUInstruction> block, uint32_t generation);

class CRandomBlock {
public:
    CRandomBlock(uint32_t generation, uint32_t seed) : generation_(generation), random_(seed) {}

    CBlock Make(size_t count);

private:
    uint32_t Below(uint32_t limit) { return random_() % limit; }
    bool Chance(uint32_t percent) { return Below(100) < percent; }
    template <class Value, size_t Count>
    Value Pick(const Value (&values)[Count]) {
        return values[Below(Count)];
    }
    uint32_t PickRegister();

    SEUInstruction MakeAny();
    SEUInstruction MakeCompute();
    SEUInstruction MakeThreeSources();
    SEUInstruction MakeSend();
    SEUInstruction MakeMove(EURegisterFile toFile, uint32_t to, EUType type);
    SEUInstruction MakeSpecial();
    void SetCommon(SEUInstruction& instruction, EUOpcode opcode);
    void SetDestination(SEUInstruction& instruction, EUType type);
    void SetSource(SEUInstruction& instruction, uint32_t source, EUType type);

    const uint32_t generation_;
    std::mt19937 random_;
};

} // namespace Dovr3D
