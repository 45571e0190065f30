/*
 * Builds the graph of registers that meet in the paired sources of three-source instructions, then
 * checks the order of its registers and the partners of each. The fixture parses a text and builds
 * the graph once for the given generation, so the same code can be compared under two generations
 * that differ in how many partners count as many.
 */
#include "dovr3d/compiler/passes/registers/three_source_pairs.h"

#include <gmock/gmock.h>

#include "services/result.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class CPairs {
public:
    CPairs(const char* text, uint32_t generation) : kernel_(text, {.generation = generation}) {
        EXPECT_EQ(pairs_.Build(kernel_.GetGraph(), {.renderCoreGeneration = generation},
                      lir_text::kFirstVirtualRegister, kernel_.GetRegisterCount()),
            kSuccess);
    }
    std::vector<uint32_t> GetRegisters() const {
        return {pairs_.GetRegisters().begin(), pairs_.GetRegisters().end()};
    }
    std::vector<uint32_t> GetPartners(uint32_t reg) const {
        return {pairs_.GetPartners(reg).begin(), pairs_.GetPartners(reg).end()};
    }

private:
    lir_text::CKernel kernel_;
    CVorn4ThreeSourcePairGraph pairs_;
};

TEST(ThreeSourcePairs, PutTheRegistersWithManyPartnersFirst) {
    constexpr const char* kText = R"(
        r20 = FMAD r21, r1, r22
        r20 = FMAD r21, r23, r22
        r20 = FLERP r22, r24, r23
        r20 = FMAD r25, r25, r22
        r20 = FMAD r1, r2, r22
        r20 = FMAD r26, 1.0, r22
        r20 = FADD r26, r27
    )";
    const CPairs old(kText, kGeneration6);
    // FMAD pairs its first two sources and FLERP its last two, which gives 21-1, 21-23 and 24-23.
    // A register paired with itself, a constant, r1 with r2, and the FADD add nothing. Registers
    // 21 and 23 have two partners each and so come first.
    EXPECT_THAT(old.GetRegisters(), ElementsAre(21, 23, 1, 24)) << "two are many";
    EXPECT_THAT(old.GetPartners(21), ElementsAre(1, 23));
    EXPECT_THAT(old.GetPartners(23), ElementsAre(21, 24));
    EXPECT_THAT(old.GetPartners(1), ElementsAre(21));
    EXPECT_THAT(old.GetPartners(22), IsEmpty());
    EXPECT_THAT(CPairs(kText, kGeneration7).GetRegisters(), ElementsAre(1, 21, 23, 24))
        << "four are";
    EXPECT_THAT(CPairs("r20 = FADD r21, r22", kGeneration7).GetRegisters(), IsEmpty());
}

} // namespace
} // namespace Dovr3D
