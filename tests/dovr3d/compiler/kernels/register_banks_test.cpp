/*
 * Checks which bank of the register file a register gets: a small kernel is parsed from text, its
 * interference graph is built, banks are assigned into the nodes of that graph, and the bank is
 * read back for each register asked for.
 */
#include "dovr3d/compiler/kernels/register_banks.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kNone = CVorn4LIRInterferenceGraphNode::kNoBank;

std::vector<uint32_t> ChooseBanks(const char* text, uint32_t generation,
    std::initializer_list<uint32_t> registers, uint32_t simdWidth = 8) {
    const lir_text::CKernel kernel(text, {.generation = generation, .simdWidth = simdWidth});
    CRegisterPasses passes(kernel);
    EXPECT_EQ(passes.BuildInterference(), kSuccess);
    EXPECT_EQ(AssignRegisterBanks(kernel.GetFunctions(), kernel.GetSymbols(), ERegisterFile::Single,
                  passes.GetInterference()),
        kSuccess);
    std::vector<uint32_t> banks;
    for (uint32_t reg : registers)
        banks.push_back(passes.GetInterference().GetNode(reg).bank);
    return banks;
}

TEST(RegisterBanks, KeepsPartnersApart) {
    using testing::ElementsAre;
    constexpr const char* kText = R"(
        r20 = IADD r1, 1
        r21 = IADD r1, 2
        r22 = FMAD r20, r2, r20
        r22 = FMAD r20, r4, r22
        r22 = FMAD r21, r3, r22
        USEREG r22
        end
    )";
    // r20 is multiplied by r2 in bank 0 and so goes to bank 1, while r21 is multiplied by r3 in
    // bank 1 and goes to bank 0. r22 is no factor anywhere and gets no bank.
    EXPECT_THAT(
        ChooseBanks(kText, kGeneration6, {2, 3, 20, 21, 22}), ElementsAre(0, 1, 1, 0, kNone));
    // Better still the other half of the file.
    EXPECT_THAT(
        ChooseBanks(kText, kGeneration7, {2, 3, 20, 21, 22}), ElementsAre(0, 1, 2, 2, kNone));
    // The second register of a pair lies in the bank beside the first.
    EXPECT_THAT(
        ChooseBanks("r20 = FMAD r20, r4, r2\n USEREG r20\n end", kGeneration7, {20, 21}, 16),
        ElementsAre(2, 3));
}

} // namespace
} // namespace Dovr3D
