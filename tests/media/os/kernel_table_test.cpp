/*
 * Opens kernel tables from simulated system files and checks which kernels they yield and which
 * files are refused. The tables made for the tests fill a kernel with its own number, so a wrong
 * lookup shows in the bytes. Vorn7 files must carry a valid signature, while Vorn6 files are
 * accepted without one and must therefore be read with care for their bounds.
 */
#include "media/os/kernel_table.h"

#include <cstring>
#include <random>

#include "support/media/media_test.h"
#include "support/seeds.h"

namespace Media {
namespace {

using enum EKernelTableIndex;
using enum EKernelTableKind;
using testing::Each;

class KernelTable : public MediaTest {
protected:
    bool OpenFile(EKernelTableIndex index, const std::vector<uint8_t>& file) {
        PutSystemFile(CKernelTable::GetFileName(index, Plain), file);
        return table.Open(index, Plain);
    }

    CKernelTable table;
};
INSTANTIATE_TEST_SUITE_P(, KernelTable, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(KernelTable, HandsOutEachKernelAndNoOther) {
    PutKernelTables();
    for (EKernelTableIndex index : {Vorn4, Vorn6, Vorn7, Vorn7_5}) {
        ASSERT_TRUE(table.Open(index, Plain));
        EXPECT_EQ(table.GetKernel(184).size(), 64u);
        EXPECT_THAT(table.GetKernel(184), Each(184));
        EXPECT_TRUE(table.GetKernel(185).empty() && table.GetKernel(-1).empty());
        ASSERT_TRUE(table.Open(index, Packed));
        EXPECT_THAT(table.GetKernel(161), Each(161));
        EXPECT_TRUE(table.GetKernel(162).empty());
    }
    ASSERT_TRUE(OpenFile(Vorn6, MakeKernelTable(Vorn6, Plain, 100)));
    const uint32_t set[] = {3, uint32_t(-1), 7};
    // A kernel of 100 bytes takes 128, the next multiple of 64. The -1 names no kernel, so only 3
    // and 7 count at that size; the other 128 bytes come on top.
    EXPECT_EQ(table.GetKernelSetSize(set), 2 * 128u + 64 + 64);
    EXPECT_EQ(table.GetLeadingKernelsSize(17), 17 * 128u + 128 + 64);
}

TEST_P(KernelTable, RefusesWhatIsNotSignedAsItStands) {
    EXPECT_FALSE(table.Open(Vorn7, Plain)) << "missing";
    EXPECT_FALSE(OpenFile(Vorn7, MakeKernelTable(Vorn6, Plain))) << "unsigned";
    const std::vector<uint8_t> good = MakeKernelTable(Vorn7, Plain);
    std::vector<uint8_t> forged = good, longer = good, cut = good;
    forged.back() ^= 1;
    longer.push_back(0);
    cut.pop_back();
    for (const auto& file : {forged, longer, cut}) {
        // A good table is opened first each time, so the empty kernel below proves that a failed
        // Open also drops what was loaded before.
        ASSERT_TRUE(OpenFile(Vorn7, good));
        EXPECT_FALSE(OpenFile(Vorn7, file));
        EXPECT_TRUE(table.GetKernel(0).empty());
    }
}

TEST_P(KernelTable, KeepsWithinAnUnsignedFileThatLies) {
    for (uint32_t seed : GetSeeds(30)) {
        std::mt19937 random(seed);
        std::vector<uint8_t> file = MakeKernelTable(Vorn6, Plain, 8);
        for (int i = 0; i < 20; ++i)
            file[random() % 744] = random();
        file.resize(random() % file.size() + 1);
        // Damaged contents do not prevent opening; only a file shorter than the 744 bytes at its
        // start is refused.
        EXPECT_EQ(OpenFile(Vorn6, file), file.size() >= 744) << seed;
        for (uint32_t kernel = 0; kernel < CKernelTable::kPlainKernelCount; ++kernel)
            EXPECT_LE(
                std::vector(table.GetKernel(kernel).begin(), table.GetKernel(kernel).end()).size(),
                185 * 8u);
    }
}

} // namespace
} // namespace Media
