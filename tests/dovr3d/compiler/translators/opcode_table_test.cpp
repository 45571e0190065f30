// No opcode escapes the translators' tests unnoticed.
#include <gtest/gtest.h>

#include <algorithm>

#include "support/il_meaning/meanings.h"
#include "support/il_text/opcode_names.h"

namespace Dovr3D {
namespace {

using enum EShaderOpcode;

struct SRun {
    EShaderOpcode first;
    EShaderOpcode last;
};

// What is no function of its sources alone, or has more operands than the table knows.
constexpr SRun kWithTestsOfTheirOwn[] = {
    {DerivativeX, DerivativeY},
    {IfCompare, FunctionReturnIf},
    {Load, EvaluateCentroid},
    {Synchronize, EndProgram},
};
// No translator takes them.
constexpr SRun kRefused[] = {{None, None}, {MatrixProduct3x2, MatrixProduct4x4}};

TEST(OpcodeMeanings, EveryOpcodeHasOneOrATestOfItsOwn) {
    for (uint32_t number = 0; number < kShaderOpcodeCount; ++number) {
        const EShaderOpcode opcode{number};
        const auto holds = [&](const SRun& run) {
            return run.first <= opcode && opcode <= run.last;
        };
        EXPECT_EQ(
            std::ranges::count(il_meaning::GetMeanings(), opcode, &il_meaning::SMeaning::opcode) +
                std::ranges::count_if(kWithTestsOfTheirOwn, holds) +
                std::ranges::count_if(kRefused, holds),
            1)
            << GetOpcodeName(opcode);
    }
}

} // namespace
} // namespace Dovr3D
