/*
 * Compiles the system routine for one generation and checks its scratch space and the exact
 * messages it sends. The fixture's constructor makes the program, then keeps a view of its binary
 * and a listing made from that view. `CountMessages` walks the binary and tallies send
 * descriptors. The tests compare the tally with a full list, so a message too many, too few or of
 * another kind fails them.
 */
#include <gmock/gmock.h>

#include "dovr3d/compiler/kernels/programs/system_routine/system_routine_program.h"
#include "support/shader_run/kernel_fixture.h"

namespace shader_run {
namespace {

using namespace Dovr3D;

class CRoutine : public CKernelFixture {
public:
    explicit CRoutine(uint32_t generation) : CKernelFixture({generation}) {
        CVorn6SystemInstructionKernelProgram* made;
        result_ = CVorn6SystemInstructionKernelProgram::Create(GetTarget(), made);
        program.reset(made);
        RequireSuccess();
        CKernelProgram::CKernelStream& binary = program->GetKernelBinary();
        // Points into the stream that `program` owns, so it is valid only while the program lives.
        code = {binary.GetLinearBuffer(), binary.GetSize()};
        listing = List(code);
    }

    // How often each descriptor is sent.
    std::map<uint32_t, uint32_t> CountMessages() const {
        constexpr uint8_t kSend = 49;
        std::map<uint32_t, uint32_t> counts;
        // Instructions take 16 bytes each. The low seven bits of the first byte are the opcode,
        // and a send has its descriptor in the last four bytes.
        for (size_t at = 0; at < code.size(); at += 16) {
            uint32_t descriptor;
            std::memcpy(&descriptor, &code[at + 12], sizeof descriptor);
            if ((code[at] & 0x7F) == kSend)
                ++counts[descriptor];
        }
        return counts;
    }

    CProgramPtr<CVorn6SystemInstructionKernelProgram> program;
    std::span<const uint8_t> code;
    std::string listing;
};

using testing::Pair;
using testing::UnorderedElementsAre;

TEST(SystemRoutine, Generation6SavesFillsAndRestores) {
    const CRoutine routine(kGeneration6);
    EXPECT_EQ(routine.program->GetScratchSpaceSize(), 21536u);
    // Terms of a sum share one descriptor: 5 + 32 + 127 means 164 sends.
    EXPECT_THAT(
        routine.CountMessages(), UnorderedElementsAre(Pair(0x0A090400, 5 + 32 + 127),
                                     Pair(0x0A1B0400, 1), Pair(0x06090300, 2), Pair(0x04090200, 10),
                                     Pair(0x02480400, 6 + 32), Pair(0x02180200, 3)));
    EXPECT_THAT(routine.listing, testing::HasSubstr("wait"));
}

TEST(SystemRoutine, Generation7SavesFillsAndRestores) {
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        const CRoutine routine(generation);
        EXPECT_EQ(routine.program->GetScratchSpaceSize(), 266560u);
        EXPECT_THAT(routine.CountMessages(),
            UnorderedElementsAre(Pair(0x0A0A0400, 1 + 31 + 2048), Pair(0x060A0300, 1),
                Pair(0x040A0200, 9), Pair(0x02480400, 32), Pair(0x02280300, 1),
                Pair(0x02180200, 5)));
        EXPECT_THAT(routine.listing, testing::HasSubstr("wait"));
    }
}

} // namespace
} // namespace shader_run
