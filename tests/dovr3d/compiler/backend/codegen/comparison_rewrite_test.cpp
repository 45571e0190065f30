/*
 * Checks that comparison instructions whose condition was left open get the one that belongs to a
 * comparison function, directly in the bytes of a kernel. Native instructions of 16 bytes and a
 * compact one of 8 are mixed, so the rewriting has to find each start from the length of the one
 * before.
 */
#include "dovr3d/compiler/backend/codegen/comparison_rewrite.h"

#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "dovr3d/compiler/backend/eu/instruction_compaction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

TEST(RewriteComparisonConditions, FillsInTheFunctionInBothForms) {
    // cmp (8) null:f r12:f r14:f, with the open condition and with another one
    constexpr SEUInstruction kOpen = {{0x0A600010, 0x200077BC, 0x008D0180, 0x008D01C0}};
    constexpr SEUInstruction kClosed = {{0x01600010, 0x200077BC, 0x008D0180, 0x008D01C0}};
    const CBasicInstCompaction compaction(kGeneration7);
    uint64_t compact;
    ASSERT_TRUE(compaction.Compact(kOpen, compact));

    std::vector<uint8_t> kernel(3 * kNativeInstructionSize + 2 * kCompactInstructionSize);
    const auto fill = [&] {
        uint8_t* place = kernel.data();
        for (const SEUInstruction& instruction : {kOpen, kClosed}) {
            std::memcpy(place, &instruction, sizeof(instruction));
            place += sizeof(instruction);
        }
        std::memcpy(place, &compact, sizeof(compact));
        std::memcpy(place + sizeof(compact), &kOpen, sizeof(kOpen));
    };
    const auto rewrite = [&](size_t size, uint32_t limit, uint32_t function) {
        // Rewriting happens in place, so the open conditions are put back before each run.
        fill();
        RewriteComparisonConditions(std::span(kernel).first(size), limit, function);
        std::vector<uint32_t> conditions;
        // In both forms the condition is the low half of byte 3: 10 when open, 1 in the closed
        // instruction, which must stay.
        for (const size_t position : {0, 16, 32, 40})
            conditions.push_back(kernel[position + 3] & 0xF);
        return conditions;
    };
    constexpr uint32_t kConditions[] = {0, 0, 5, 1, 6, 3, 2, 4, 0, 0};
    for (uint32_t function = 0; function < std::size(kConditions); ++function) {
        const uint32_t condition = kConditions[function];
        EXPECT_THAT(
            rewrite(kernel.size(), 0, function), ElementsAre(condition, 1, condition, condition));
    }
    // A limit of 3 instructions leaves the fourth at 10, whereas 0 sets no limit. An instruction
    // cut off by the end of the span isn't touched: the last one would need 56 bytes, not 48.
    EXPECT_THAT(rewrite(kernel.size(), 3, 2), ElementsAre(5, 1, 5, 10));
    EXPECT_THAT(rewrite(48, 0, 2), ElementsAre(5, 1, 5, 10)); // half of the last one
    EXPECT_THAT(rewrite(4, 0, 2), ElementsAre(10, 1, 10, 10));
}

} // namespace
} // namespace Dovr3D
