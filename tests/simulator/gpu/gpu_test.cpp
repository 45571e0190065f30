// Batches written by hand, so that what is tried here owes nothing to the driver.
#include "simulator/gpu/gpu.h"

#include <gmock/gmock.h>

#include <functional>

#include "simulator/gpu/tiling.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using Words = std::vector<uint32_t>;

// Allocation 0 is left empty, so the entries start at 1. Each is an index into memory and,
// multiplied, an address.
enum EEntry : uint32_t { kHeap = 1, kVertices, kDepth, kEntries };
enum ETopology : uint32_t { kPoints = 1, kLines, kTriangles = 4, kRectangles = 15 };

// A pipeline of generation 7 without kernels. It draws depth alone, into a surface of 8 x 5.
class HandWrittenBatch : public testing::Test {
protected:
    static constexpr uint32_t kKernel = 256;
    static constexpr uint32_t kRasterizer = 0x78130005, kVertexStage = 0x78100004,
                              kClipper = 0x78120002;

    HandWrittenBatch() { Reset(); }

    void Reset() {
        memory.assign(kEntries, Words(1024));
        // Word 8 is byte 32, to which the command 0x78250000 points; the range of depths begins at
        // byte 64, named by 0x78230000.
        memory[kHeap][8 + 2] = 1 << 26;         // depth is written
        memory[kHeap][16 + 1] = sim::AsWord(1); // the range of depths
        isDepthWritten = true;
        // Sizes are stored less one: 127 for a pitch of 128 bytes, 7 and 4 for 8 x 5 pixels. A
        // word with its top bit set, such as 0xF8050001, opens a record that names the entry for
        // the command right after it, so the two must stay together.
        state = {0x69040000, 0x680B0000, 0xE1010001, kHeap | kHeap << 16, kHeap, 0x61010008, 1, 1,
            1, 1, 1, 1, 1, 1, 1, 0xF8080002, kVertices, 4096, 0, 0x78080003, 1 << 14 | 16, 0, 0, 0,
            0x78090003, 1 << 25, 0x22220000, 1 << 25, 0x11110000, 0xF8050001, kDepth, 0, 0x78050005,
            1u << 29 | 1 << 28 | 1 << 18 | 127, 0, 4 << 18 | 7 << 4, 0, 0, 0, 0x78060001, 0, 0,
            0x78250000, 32, 0x78230000, 64, 0x780E0000, 96, 0x78300000, 32, 0x78180000, 1,
            0x790D0002, 0, 0, 0, 0x79000002, 0, 4 << 16 | 7, 0, 0x78140001, 0, 0};
        for (const uint32_t idle :
            {kVertexStage, 0x78110005u, 0x781B0005u, 0x781C0002u, 0x781D0004u, 0x781E0001u,
                0x78200006u, 0x781F000Cu, 0x78150005u, kClipper, kRasterizer}) {
            state.push_back(idle);
            // The low byte counts the words beyond the second: 0x78130005 gets 5 + 1 zeros and is
            // 7 words long.
            state.resize(state.size() + (idle & 0xFF) + 1);
        }
        WordOf(kRasterizer, 2) = 1 << 29; // nothing is culled
    }

    // Takes the first word equal to the command, which has to be in state. Once its word 0 is
    // changed, a command can no longer be found by its old value.
    uint32_t& WordOf(uint32_t command, size_t word) {
        return std::ranges::find(state, command)[word];
    }

    // Answers the refusals.
    std::vector<std::string> Draw(ETopology topology, const std::vector<sim::Vector4>& vertices) {
        std::memcpy(memory[kVertices].data(), vertices.data(), 16 * vertices.size());
        sim::SBatch batch = {{sim::kBatchHeader, 0, 0, 0}, {{}}};
        batch.words.insert(batch.words.end(), state.begin(), state.end());
        batch.words.insert(
            batch.words.end(), {0x7B000005, topology, uint32_t(vertices.size()), 0, 1, 0, 0});
        // The batch points into memory itself, so what Run draws is there for Picture()
        // afterwards.
        for (uint32_t i = kHeap; i < kEntries; ++i) {
            batch.allocations.push_back({i * sim::kFirstAllocationAddress,
                {reinterpret_cast<uint8_t*>(memory[i].data()), 4 * memory[i].size()},
                i == kDepth && isDepthWritten});
        }
        sim::SStatistics statistics;
        const sim::CKernelCache::Listener nobody;
        return sim::CGpu(eu::kGeneration7, statistics, nobody).Run(batch);
    }

    // Tenths of each pixel's depth, row after row.
    std::string Picture() const {
        // Ten times the depth, rounded, picks the character: 0 a dot, 0.7 a 7, 1 a #. Depths
        // therefore have to stay between 0 and 1.
        std::string picture;
        for (uint32_t y = 0; y < 5; ++y) {
            picture += y ? " " : "";
            for (uint32_t x = 0; x < 8; ++x)
                picture += ".123456789#"[int(
                    10 * sim::AsFloat(
                             memory[kDepth][sim::TiledOffset(sim::ETiling::Y, 128, 4 * x, y) / 4]) +
                    0.5f)];
        }
        return picture;
    }

    std::vector<Words> memory;
    Words state;
    bool isDepthWritten = true;
};

TEST_F(HandWrittenBatch, EachShapeCoversItsPixels) {
    struct SCase {
        const char* what;
        ETopology topology;
        std::vector<sim::Vector4> vertices;
        const char* picture;
        std::function<void()> change = [] {};
    };
    // Two halves of a square. The diagonal passes through pixel centres such as (3.5, 1.5), which
    // go to the second triangle; centres on the edges at x = 4.5 and y = 4.5 go to neither.
    const std::vector<sim::Vector4> bothWindings = {{0.5, 0.5, 0.1, 1}, {4.5, 0.5, 0.1, 1},
        {0.5, 4.5, 0.1, 1}, {4.5, 0.5, 0.2, 1}, {0.5, 4.5, 0.2, 1}, {4.5, 4.5, 0.2, 1}};
    // The rectangle's fourth corner is (9.5, 1), and its depth grows by 0.1 a pixel. The line
    // covers 6 pixels, from depth 0.1 to 0.6. The point is 3 * 8 eighths wide, thus 3 pixels
    // around x = 2.5. The last triangle has the depth -0.5 + 0.4x: the centres 1.5, 2.5 and 3.5
    // get 0.1, 0.5 and 0.9, while 0.5 gives -0.3 and 4.5 gives 1.3, and both are cut.
    const SCase cases[] = {
        {"a shared edge is drawn once", kTriangles, bothWindings,
            "1111.... 1112.... 1122.... 1222.... ........"},
        {"clockwise is culled", kTriangles, bothWindings,
            "........ ...2.... ..22.... .222.... ........",
            [&] { WordOf(kRasterizer, 2) = 2 << 29; }},
        {"a rectangle's fourth corner", kRectangles,
            {{9.5, 3, 1, 1}, {0.5, 3, 0.1, 1}, {0.5, 1, 0.1, 1}},
            "........ 12345678 12345678 ........ ........"},
        {"a line lacks its last pixel", kLines, {{0.5, 0.5, 0.1, 1}, {6.5, 2.5, 0.7, 1}},
            "12...... ..345... .....6.. ........ ........"},
        {"a wide point", kPoints, {{2.5, 1.5, 0.5, 1}},
            ".555.... .555.... .555.... ........ ........",
            [&] { WordOf(kRasterizer, 3) = 1 << 11 | 3 * 8; }},
        {"near and far planes cut", kTriangles,
            {{0, 0, -0.5, 1}, {80, 0, 31.5, 1}, {0, 80, -0.5, 1}},
            ".159.... .159.... .159.... .159.... .159....",
            [&] { WordOf(kClipper, 2) = 1u << 31 | 1 << 27; }},
    };
    for (const SCase& c : cases) {
        Reset();
        c.change();
        EXPECT_THAT(Draw(c.topology, c.vertices), ElementsAre()) << c.what;
        EXPECT_EQ(Picture(), c.picture) << c.what;
    }
}

TEST_F(HandWrittenBatch, RefusalsNameCommandAndPlace) {
    const auto useKernel = [&] {
        const uint32_t addR40AndEnd[] = {0x00600040, 0x204077BD, 0x008D0500, 0x008D0500, 0x07600031,
            0x20000C20, 0x008D0FE0, 0x82000010};
        std::ranges::copy(addR40AndEnd, &memory[kHeap][kKernel / 4]);
        WordOf(kVertexStage, 1) = kKernel;
        WordOf(kVertexStage, 4) = 1 << 20 | 1 << 11;
        WordOf(kVertexStage, 5) = 1;
    };
    // Each spoils one thing in a state that otherwise draws. 128 words are 512 bytes, fewer than
    // one tile of 4096; 0x10000 lies past the heap's 4096 bytes. SetSampleMask is taken out by
    // zeroing its two words, word 1 first, because WordOf needs word 0 to find it.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"the depth buffer is written, but its allocation is not listed as written",
            [&] { isDepthWritten = false; }},
        {"of the depth buffer lies outside its allocation", [&] { memory[kDepth].resize(128); }},
        {"nothing points to the depth-stencil state", [&] { WordOf(0x78250000, 1) = 0; }},
        {"lies in no allocation of this batch", [&] { WordOf(0x78250000, 1) = 0x10000; }},
        {"SetSampleMask", [&] { WordOf(0x78180000, 1) = 0, WordOf(0x78180000, 0) = 0; }},
        {"the vertex kernel reads r40, but the state delivers 3 registers", useKernel},
    };
    for (const auto& [complaint, spoil] : cases) {
        Reset();
        spoil();
        // The header's 4 words take 16 bytes, then comes the state, then the primitive.
        const std::string place = "Primitive at byte " + std::to_string(16 + 4 * state.size());
        EXPECT_THAT(Draw(kRectangles, {{8, 5, 1, 1}, {0, 5, 1, 1}, {0, 0, 1, 1}}),
            ElementsAre(AllOf(HasSubstr(place), HasSubstr(complaint))));
    }
}

TEST(CommandReader, RefusesWhatIsMalformed) {
    // Places include the header's 16 bytes, so the second word after it is at byte 20. A record
    // announces its command by the same opcode with the top bit set: 0xF80A0002 goes before
    // 0x780A0001. Entry 1 has 64 bytes, and 52 + 16 is 68.
    const std::pair<const char*, Words> cases[] = {
        {"byte 20, word 7fff0000: an unknown command", {0x69040000, 0x7FFF0000, 0}},
        {"an unknown command", {0x78250000, 32}}, // of a later generation
        {"DrawRectangle has 3 words instead of 4", {0x79000001, 0, 0}},
        {"reaches beyond the buffer", {0x79000002, 0}},
        {"the buffer ends with a record", {0xF80A0002, 1, 16, 0}},
        {"not the one that the record before it names", {0xF80A0002, 1, 16, 0, 0x69040000}},
        {"entry 2 is not in the allocation list", {0xF80A0002, 2, 16, 0, 0x780A0001, 0, 0}},
        {"16 bytes at 52 lie outside entry 1", {0xF80A0002, 1, 16, 52, 0x780A0001, 0, 0}},
    };
    uint8_t bytes[64];
    for (const auto& [complaint, words] : cases) {
        sim::SBatch batch = {
            {sim::kBatchHeader, 0, 0, 0}, {{}, {sim::kFirstAllocationAddress, bytes}}};
        batch.words.insert(batch.words.end(), words.begin(), words.end());
        EXPECT_THAT([&] { sim::ReadBatch(batch, eu::kGeneration6); },
            testing::ThrowsMessage<eu::CRefusal>(HasSubstr(complaint)));
    }
}

TEST(CommandReader, ListsCommandsWithTheirAddresses) {
    // Entry 3 stands at 0x300000. The record's 16 bytes at 32 give the first address 0x300020 and
    // the last 0x30002F, which replace the command's two zeros; the zero word after them is not
    // listed.
    const Words words = {0xF80A0002, 3, 16, 32, 0x780A0001, 0, 0, 0, 0x69040000};
    EXPECT_EQ(sim::List(sim::ReadCommands(words, eu::kGeneration6).commands),
        "     0  IndexRecord              F80A0002 00000003 00000010 00000020\n"
        "    16  BindIndexBuffer          780A0001 00300020 0030002F\n"
        "    32  SelectPipeline           69040000\n");
}

TEST(PipelineState, IsTheSameHoweverItCameAbout) {
    sim::CPipelineState stepwise(eu::kGeneration6), whole(eu::kGeneration6);
    stepwise.Read(Words{0x78180000, 1, 0x78011302, 32, 64, 96});
    // The zeros for the first two pointers must not be taken over: 0x1302 has become 0x1002,
    // without the bits that mark them as changed.
    stepwise.Read(Words{0x78011002, 0, 0, 128}); // only the third pointer has changed
    whole.Read(Words{0x78011302, 32, 64, 128, 0x78180000, 1});
    EXPECT_EQ(stepwise.DifferencesFrom(whole), "");

    whole.Read(Words{0x78180000, 3});
    EXPECT_THAT(stepwise.DifferencesFrom(whole), HasSubstr("SetSampleMask"));
}

} // namespace
