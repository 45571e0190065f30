#include <random>

#include "support/media/pass_kernels.h"

namespace Media {
namespace {

using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint32_t>;

template <class Value>
Bytes ToBytes(const std::vector<Value>& values, size_t trailer = 0) {
    Bytes bytes(values.size() * sizeof(Value) + trailer, 0xEE);
    std::memcpy(bytes.data(), values.data(), values.size() * sizeof(Value));
    return bytes;
}

class PassKernelLoader : public MediaTest {
protected:
    enum EPiece : int32_t { kOne = 2, kTwo, kFieldPatches, kJumpPatch, kOutsidePatch, kCut, kHuge };

    PassKernelLoader() { PutKernelTables(); }

    Bytes MakeTable(std::initializer_list<VpKernelRecipe::SPiece> steps) {
        VpKernelRecipe recipes[2] = {{"kernel_that_is_longer", {}}, {"kernel", {}}};
        std::ranges::copy(steps, recipes[1].pieces);
        return MakePackedTable(
            {{}, {}, ToBytes(Words{1, 2, 3, 4}, kKernelTrailerSize),
                ToBytes(Words{~0u, 6, 7, 8}, kKernelTrailerSize),
                ToBytes(std::vector<VpKernelPatch>{{4, 8, 0x112}, {32, 32, 0xABCD}}),
                ToBytes(std::vector<VpKernelPatch>{{96, 16, 3}}),
                ToBytes(std::vector<VpKernelPatch>{{128, 1, 1}}), Bytes(100), Bytes(2000)},
            recipes);
    }

    // Empty when it is refused.
    Words Load(const Bytes& table, const VpKernelEntry& entry) {
        PutSystemFile(CKernelTable::GetFileName(index, EKernelTableKind::Packed), table);
        CPassKernelLoader loader;
        Bytes code(1024, 0xCC);
        if (!loader.Open(index, VpKernelList({&entry, 1}), 2))
            return {};
        Words words(loader.LoadVpKernel(entry, slot, code) / 4);
        std::ranges::copy_n(
            code.begin(), 4 * words.size(), reinterpret_cast<uint8_t*>(words.data()));
        return words;
    }

    EKernelTableIndex index = EKernelTableIndex::Vorn6;
    VpKernelEntry row = {.group = EKernelGroup::DndiSampler, .name = "kernel"};
    VpSlotStateBuffer slot;
};
INSTANTIATE_TEST_SUITE_P(, PassKernelLoader, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(PassKernelLoader, LinksPiecesAndJumpsBackToTheStartOfTheLoop) {
    // One instruction lies between the loop's start and the last piece, and counts twice.
    Words expected = {1, 2, 3, 4, 0xFFFFF12F, 0xABCD, 7, 8, 1, 2, 3, uint32_t(-(3 + 2))};
    expected.resize(expected.size() + kKernelTrailerSize / 4);
    EXPECT_EQ(
        Load(MakeTable({{kOne, 0}, {kTwo, kFieldPatches}, {kOne, kJumpPatch}}), row), expected);
    for (uint32_t set = 0; set < 3; ++set) {
        EXPECT_THAT(
            slot.descriptors[set].words, testing::ElementsAre(kSlotKernelOffset + 6, 0x10000000,
                                             0xC0 + 0x100 * set, 0, 0x40000, 0, 0, 0));
    }
}

TEST_P(PassKernelLoader, JumpsByBytesOnGeneration7_5) {
    index = EKernelTableIndex::Vorn7;
    const Bytes table = MakeTable({{kOne, 0}, {kTwo, 1}, {kOne, kJumpPatch}});
    const int32_t distance = Load(table, row).at(11);
    index = EKernelTableIndex::Vorn7_5;
    EXPECT_EQ(int32_t(Load(table, row).at(11)), 8 * distance);
}

TEST_P(PassKernelLoader, CopiesAWholeKernelFromThePlainTable) {
    row.loader = EKernelLoader::Whole;
    row.fileIndex = 7;
    EXPECT_EQ(Load(MakeTable({}), row), Words(16, 0x07070707));
    EXPECT_THAT(slot.descriptors[0].words,
        testing::ElementsAre(kSlotKernelOffset + 6, 0x10000000, 0xC0, 0, 0, 0, 0, 0));
    row.fileIndex = -1;
    EXPECT_EQ(Load(MakeTable({}), row), Words());
}

TEST_P(PassKernelLoader, RefusesWhatDoesNotFit) {
    EXPECT_EQ(Load(MakeTable({}), row), Words());
    for (const VpKernelRecipe::SPiece piece :
        {VpKernelRecipe::SPiece{kCut, 0}, {kHuge, 0}, {kOne, kOutsidePatch}, {kOne, 500}, {500, 0}})
        EXPECT_EQ(Load(MakeTable({piece}), row), Words()) << piece.code << " " << piece.patches;

    std::mt19937 random(24);
    const Bytes sound = MakeTable({{kOne, 0}, {kTwo, kFieldPatches}, {kOne, kJumpPatch}});
    for (uint32_t round = 0; round < 300; ++round) {
        Bytes broken = sound;
        for (uint32_t count = 0; count < 30; ++count)
            broken[random() % broken.size()] = random();
        EXPECT_LE(Load(broken, row).size(), 256u);
    }
    std::strcpy(row.name, "kern");
    EXPECT_EQ(Load(sound, row), Words());
}

} // namespace
} // namespace Media
