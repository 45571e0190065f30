// Loads, stores and atomic operations of pixel shaders, on a memory that does what the messages
// say.
#include <numeric>

#include "dovr3d/compiler/lir/channel_serial/surface_memory.h"
#include "dovr3d/compiler/translators/serial/pixel_run.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

// Gives u1 and its counter words of known values, runs a piece of shader text, and compares both
// what the pixels read into r4 and what they left in memory. CMemoryRun refills its surfaces
// before each run and answers the messages that go to them; GetWord then reads the result inside a
// Check. The two tests on generation 6 use CPixelRun directly, one with words placed in the run's
// own memory, the other with a handler that decodes the writes itself. Starting at 1000 keeps the
// words apart from pixel numbers and from untouched zeros.
constexpr uint32_t kFirstWord = 1000;
// In bytes, so an element is six words. It must agree with the 24 in the text of kStructured, or
// the memory and the shader would place elements differently.
constexpr uint32_t kElementSize = 24;

// Word n of u1 and of its counter is kFirstWord + n before each run.
class CMemoryRun : public CPixelRun {
public:
    // Both callbacks hold on to this object, so they are only good as long as it stays where it
    // is.
    CMemoryRun(const std::string& kind, const std::string& piece, const SSetup& setup)
        : CPixelRun("dcl u1, " + kind + "\n" + piece, setup), surfaces_(setup.generation) {
        beforeRun = [this, isStructured = kind.find("structured") != kind.npos](uint32_t) {
            // Filling anew for each run matters because the pieces store: a second run would
            // otherwise start from the first one's results. The same words serve the surface and
            // the counter, but each gets a copy.
            std::vector<uint32_t> words(256);
            std::iota(words.begin(), words.end(), kFirstWord);
            surfaces_.surfaces = {
                {GetProgram().GetUavBindingIndex(1), {words, isStructured ? kElementSize : 0}},
                {GetProgram().GetUavCounterBindingIndex(1), {words}}};
        };
        onMessage = [this](const eu::SMessage& message) {
            // The low byte of the descriptor is the binding index. Messages to other surfaces are
            // answered with false, which says that they were not dealt with here.
            const bool isOwn = surfaces_.surfaces.contains(message.descriptor & 0xFF);
            if (isOwn)
                surfaces_(message);
            return isOwn;
        };
    }

    uint32_t GetWord(uint32_t n) {
        return surfaces_.surfaces[GetProgram().GetUavBindingIndex(1)].words.at(n);
    }

private:
    CSurfaceMemory surfaces_;
};

constexpr const char* kRaw = "buffer, raw";
constexpr const char* kStructured = "buffer, structured, 24";

using PixelMemory = EachGeneration;
// Generation 6 is left out here and has tests of its own at the end.
INSTANTIATE_TEST_SUITE_P(Generations, PixelMemory, testing::Values(kGeneration7, kGeneration7_5));

TEST_P(PixelMemory, BuffersAreReadByByteOrByElement) {
    for (const auto& flags : {std::vector<EAdapterFlag>{}, {EAdapterFlag::SplitMemoryLoads}}) {
        // r9.y is a byte address, 8 for each pixel, hence two words. Pixel 5 reads from word 10: x
        // takes w (1013), y takes x (1010), w takes y (1011), and z is not written. The flag must
        // not change any of this.
        CMemoryRun(kRaw, "ld_raw r4.xyw, r9.y, u1.wxxy", GetSetup(flags)).Expect([](uint32_t i) {
            const uint32_t word = kFirstWord + 2 * i;
            return Ints(word + 3, word, 0, word + 1);
        });
        // Byte 8 is the element's third word and .z lies two further on, so pixel 5 reads word 6 *
        // 5 + 4.
        CMemoryRun(kStructured, "ld_structured r4.y, r9.x, 8, u1.z", GetSetup(flags))
            .Expect([](uint32_t i) { return Ints(0, kFirstWord + 6 * i + 4, 0, 0); });
    }
}

TEST_P(PixelMemory, OnlyPixelsThatAreDrawnStore) {
    // Pixels 2, 5, 8 and 15 are not covered. Pixel 3 is covered but discards itself, so both ways
    // of not being drawn are tried.
    constexpr uint32_t kCovered = 0xFFFF7EDB;
    for (const auto& [kind, store] :
        {std::pair(kRaw, "imad r1.x, r9.x, 24, 4\nstore_raw u1.xyz, r1.x, r0.wzy"),
            {kStructured, "store_structured u1.xyz, r9.x, 4, r0.wzy"}}) {
        CMemoryRun run(kind, "idiscardc_eq r9.x, 3\n" + std::string(store), GetSetup());
        run.covered = kCovered;
        run.Fill(0, [](uint32_t i) { return Ints(0, i, 2 * i, 3 * i); });
        run.Check([&](uint32_t i, SVector, SVector) {
            const bool isDrawn = kCovered >> i & 1 && i != 3;
            // All six words are looked at, so a store that is too wide is noticed. Both stores
            // begin at byte 4: pixel 4 turns words 25 to 27 into 12, 8 and 4, and words 24, 28 and
            // 29 keep their values.
            for (uint32_t k = 0; k < 6; ++k) {
                EXPECT_EQ(run.GetWord(6 * i + k),
                    isDrawn && k >= 1 && k <= 3 ? (4 - k) * i : kFirstWord + 6 * i + k);
            }
        });
    }
}

TEST_P(PixelMemory, TexelsAreReadAndWritten) {
    for (const auto& flags : {std::vector<EAdapterFlag>{}, {EAdapterFlag::KeepUndrawnTypedLoads}}) {
        CMemoryRun run("2d", "ld_typed r4, r0, u1.yxzw\nstore_typed u1, r0, r4", GetSetup(flags));
        // Rows are four texels wide. A 2d view has no use for the last two coordinates, and the
        // nines there must do no harm.
        run.Fill(0, [](uint32_t i) { return Ints(i % 4, i / 4, 9, 9); });
        run.Check([&](uint32_t i, SVector r4, SVector) {
            const uint32_t x = kFirstWord + i;
            // Channel c of texel i lies at word i + 64 * c. The swizzle swaps the first two
            // channels and the store writes them back swapped: for pixel 5, word 5 becomes 1069
            // and word 69 becomes 1005.
            EXPECT_EQ(r4, Ints(x + 64, x, x + 128, x + 192));
            for (uint32_t c = 0; c < 4; ++c)
                EXPECT_EQ(run.GetWord(i + 64 * c), r4.bits[c]);
        });
    }
}

TEST_P(PixelMemory, AtomicOperationsChangeAWordOfEveryKindOfView) {
    using U = uint32_t;
    struct SOperation {
        std::vector<std::string> opcodes;
        // For the two compare operations, value is what the old word is compared with; the new
        // word is the fixed 77.
        U (*compute)(U old, U value);
    };
    const SOperation operations[] = {
        {{"atomic_and", "fetch_and"}, [](U a, U b) { return a & b; }},
        {{"atomic_or", "fetch_or"}, [](U a, U b) { return a | b; }},
        {{"atomic_xor", "fetch_xor"}, [](U a, U b) { return a ^ b; }},
        {{"atomic_add", "fetch_add"}, [](U a, U b) { return a + b; }},
        {{"atomic_imax", "fetch_imax"}, [](U a, U b) { return U(std::max(int(a), int(b))); }},
        {{"atomic_imin", "fetch_imin"}, [](U a, U b) { return U(std::min(int(a), int(b))); }},
        {{"atomic_umax", "fetch_umax"}, [](U a, U b) { return std::max(a, b); }},
        {{"atomic_umin", "fetch_umin"}, [](U a, U b) { return std::min(a, b); }},
        {{"fetch_xchg"}, [](U, U b) { return b; }},
        {{"atomic_cmpstore", "fetch_cmpxchg"}, [](U a, U b) { return a == b ? 77 : a; }},
    };
    // Each has pixel i at word i.
    const std::pair<const char*, SVector (*)(U)> views[] = {
        {kRaw, [](U i) { return Ints(4 * i, 9, 9, 9); }},
        {kStructured, [](U i) { return Ints(i / 6, i % 6 * 4, 9, 9); }},
        {"buffer", [](U i) { return Ints(i, 9, 9, 9); }},
        {"2d", [](U i) { return Ints(i % 4, i / 4, 9, 9); }},
        {"3d", [](U i) { return Ints(i % 4, i / 4 % 4, i / 16, 9); }},
    };
    // For pixels divisible by 3 the value equals the old word, so that a comparison succeeds there
    // and fails elsewhere. Pixels 1 and 2 get negative numbers, which are huge when unsigned: for
    // pixel 1, imax keeps 1001 where umax takes the value.
    const auto getValue = [](U i) { return i % 3 ? 1500 * i - 4000 : kFirstWord + i; };
    // Since each pixel has a word to itself, the order of the pixels cannot matter. In the
    // structured view, pixel 8 goes to element 1, byte 8, which is word 6 + 2.
    for (const auto& [kind, getAddress] : views) {
        for (const SOperation& operation : operations) {
            for (const std::string& opcode : operation.opcodes) {
                const bool fetches = opcode.starts_with("fetch");
                CMemoryRun run(kind,
                    opcode + (fetches ? " r4.y," : "") + " u1, r0, r1.x" +
                        (opcode.find("cmp") != opcode.npos ? ", 77" : ""),
                    GetSetup());
                run.Fill(0, getAddress);
                run.Fill(1, [&](U i) { return Ints(getValue(i)); });
                run.Check([&](U i, SVector r4, SVector) {
                    EXPECT_EQ(run.GetWord(i), operation.compute(kFirstWord + i, getValue(i)))
                        << kind;
                    // A fetch returns the word as it was before the operation; without one, r4
                    // must stay zero.
                    EXPECT_EQ(r4, Ints(0, fetches ? kFirstWord + i : 0, 0, 0)) << kind;
                });
            }
        }
    }
}

// Counting up returns the number before the step, counting down the number after it: pixel 0 gets
// 1000 and 999. The pixels are served in their order.
TEST_P(PixelMemory, ACounterGivesEachPixelAnotherNumber) {
    CMemoryRun(kStructured, "counter_inc r4.x, u1", GetSetup()).Expect([](uint32_t i) {
        return Ints(kFirstWord + i, 0, 0, 0);
    });
    CMemoryRun(kStructured, "counter_dec r4.z, u1", GetSetup()).Expect([](uint32_t i) {
        return Ints(0, 0, kFirstWord - 1 - i, 0);
    });
}

TEST(PixelMemoryOnGeneration6, BuffersAreReadAWordAtATime) {
    CPixelRun run("dcl t1, buffer, raw\nld_raw r4.xy, r9.y, t1.wx", AsWritten(kGeneration6));
    std::vector<uint32_t>& words = run.memory.surfaces[run.GetProgram().GetResourceBindingIndex(1)];
    // The highest word read is 65, by pixel 31. The piece only loads, so one filling serves for
    // all runs.
    words.resize(128);
    std::iota(words.begin(), words.end(), kFirstWord);
    run.Expect([](uint32_t i) { return Ints(kFirstWord + 2 * i + 3, kFirstWord + 2 * i, 0, 0); });
}

TEST(PixelMemoryOnGeneration6, TexelsAreWrittenEightAtATimeUnderTheirMask) {
    CPixelRun run(
        "dcl u0, 2d\nuifc_ne r9.x, 10\nstore_typed u0, r0, r1\nendif", AsWritten(kGeneration6));
    run.Fill(0, [](uint32_t i) { return Ints(i, 100 + i, 0, 0); });
    run.Fill(1, [](uint32_t i) { return Ints(i, 2 * i, 3 * i, 4 * i); });
    CRegisters texels;
    // Without this, texels of an earlier run could stand in for ones that the present run failed
    // to write.
    run.beforeRun = [&](uint32_t) { texels.clear(); };
    run.onMessage = [&](const eu::SMessage& message) {
        constexpr uint32_t kKindOfWrite = 0x1E700, kWriteOfTexels = 0x18500;
        if ((message.descriptor & kKindOfWrite) != kWriteOfTexels)
            return false;
        for (uint32_t lane = 0; lane < 8; ++lane) {
            // The mask in the first register is tested in the loop's condition, so a lane that is
            // off writes no channel. Register 1 holds the addresses, and one register follows for
            // each channel.
            for (uint32_t c = 0; c < 4 && message.Get<uint16_t>(0, 0) >> lane & 1; ++c)
                texels[message.Get<uint32_t>(1, lane)].bits[c] = message.Get<uint32_t>(2 + c, lane);
        }
        return true;
    };
    run.Check([&](uint32_t i, SVector, SVector) {
        // An address has x in its low half and y in its high half. Pixel 10 skips the store, so
        // looking it up makes an empty entry; a message that ignored the mask would have put 10,
        // 20, 30, 40 there.
        EXPECT_EQ(texels[i | (100 + i) << 16], i == 10 ? SVector{} : run.At(i, 1));
    });
}

} // namespace
} // namespace Dovr3D
