// Registers and flags that begin without a value.
#include "dovr3d/compiler/lir/common/init_instruction.h"

#include "dovr3d/compiler/lir/emission.h"
#include "dovr3d/compiler/lir/holder.h"

namespace Dovr3D {
namespace {

TEST(InitInstruction, DefinesRegistersWithoutCode) {
    CLIRPool pool;
    for (const uint32_t generation : {kGeneration6, kGeneration7, kGeneration7_5}) {
        for (const EInitOpcode opcode : {EInitOpcode::Registers, EInitOpcode::Flag}) {
            CVorn4InitInstruction* created;
            ASSERT_EQ(
                CVorn4InitInstruction::Create(pool, PlatformOf(generation), opcode, 2, created),
                kSuccess);
            // Declared after the pool, so the holder is gone before the pool is destroyed.
            const CHolder<CVorn4InitInstruction> instruction(created);
            const bool isFlag = opcode == EInitOpcode::Flag;
            // A flag is a single fixed destination whatever count is asked for: with 2 given, Flag
            // writes one register, while Registers writes two and fixes neither.
            EXPECT_EQ(instruction->GetFixedDestinationCount(), isFlag);
            EXPECT_EQ(instruction->WrittenRegisters().size(), isFlag ? 1u : 2u);
            EXPECT_TRUE(instruction->ReadRegisters().empty());
            CEmission emission(generation, 16);
            std::vector<SEUInstruction> code;
            // The instruction matters only for its written slots, so emission has to succeed and
            // still add nothing to code.
            EXPECT_EQ(emission.Emit(std::vector<CVorn4LIRInstruction*>{created}, code), kSuccess);
            EXPECT_TRUE(code.empty());
        }
    }
    CVorn4InitInstruction* refused;
    // The pointer starts without a value, so the null checked below has to come from Create, which
    // answers kOutOfMemory for a generation below 6.
    EXPECT_EQ(CVorn4InitInstruction::Create(
                  pool, PlatformOf(kGeneration6 - 1), EInitOpcode::Registers, 1, refused),
        kOutOfMemory);
    EXPECT_EQ(refused, nullptr);
}

} // namespace
} // namespace Dovr3D
