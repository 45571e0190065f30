/*
 * Checks which registers coalescing merges, by comparing kernels after the merge with the expected
 * text. BuildInterference finds the registers that can be one, and ApplyClasses then writes the
 * choice into the instructions, so the two are called in this order. The first test covers copies,
 * joined and split values, partial writes and flags in kernels given as text. The second builds a
 * message by hand, to see whether its sources are computed straight in the payload.
 */
#include "dovr3d/compiler/passes/registers/copy_coalescing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {
namespace {

// Copies whose two sides become one register vanish from the text, while JOINREG and
// CHANNELSPLITREG stay even when their operands coincide. In the case with parts, r20 and r21
// become r22 and r23, the registers of the joined value, and so do r24 and r25 after the split.
// Where r22 is incremented while r20-r21 is still needed, it keeps a register of its own, but the
// unchanged r23 becomes r21.
TEST(CopyCoalescing, GivesCopiesTheRegisterOfTheirSource) {
    struct SCase {
        const char* what;
        const char* text;
        const char* coalesced;
        // Defaults apply unless a case sets its own. The last case turns copies off: the copy from
        // r20 remains, yet its result still moves to r22, since joining parts is a separate
        // choice.
        SCoalescingOptions options{};
    };
    const SCase kCases[] = {
        {"a chain of copies vanishes", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r22 = COPYREG r21
            USEREG r22)",
            R"(
            r20 = IADD r1, 1
            USEREG r20)"},
        {"a copy stays while its source changes and it is still needed", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r20 = IADD r20, 1
            USEREG r20
            USEREG r21)",
            R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r20 = IADD r20, 1
            USEREG r20
            USEREG r21)"},
        {"the payload keeps its registers", R"(
            r20 = COPYREG r2
            r21 = IADD r20, 1
            r3 = COPYREG r21
            USEREG r3)",
            R"(
            r3 = IADD r2, 1
            USEREG r3)"},
        {"parts become the registers of the whole", R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            r22-r23 = JOINREG r20, r21
            r24, r25 = CHANNELSPLITREG r22-r23
            r26 = IADD r24, r25
            USEREG r26)",
            R"(
            r22 = IADD r1, 1
            r23 = IADD r1, 2
            r22-r23 = JOINREG r22, r23
            r22, r23 = CHANNELSPLITREG r22-r23
            r26 = IADD r22, r23
            USEREG r26)"},
        {"a part that is changed while the whole is needed is one of its own", R"(
            r20-r21 = JOINREG r1, r2
            r22, r23 = CHANNELSPLITREG r20-r21
            r22 = IADD r22, 1
            USEREG r20-r21
            USEREG r22
            USEREG r23)",
            R"(
            r20-r21 = JOINREG r1, r2
            r22, r21 = CHANNELSPLITREG r20-r21
            r22 = IADD r22, 1
            USEREG r20-r21
            USEREG r22
            USEREG r21)"},
        {"a register can be only one part", R"(
            r20 = IADD r1, 1
            r22-r23 = JOINREG r20, r20
            USEREG r22-r23)",
            R"(
            r22 = IADD r1, 1
            r22-r23 = JOINREG r22, r22
            USEREG r22-r23)"},
        {"a partial write goes where the old contents are", R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            (f30) r21 = IADD r1, 2 | r20
            USEREG r21)",
            R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            (f30) r20 = IADD r1, 2 | r20
            USEREG r20)"},
        {"flags too", R"(
            f30 = ICMP_gt r1, 0
            f31 = COPYFLAG f30
            r20 = IADD r1, 1
            (f31) r20 = IADD r1, 2 | r20
            USEREG r20)",
            R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            (f30) r20 = IADD r1, 2 | r20
            USEREG r20)"},
        {"one element for all channels is no copy", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20[3]
            USEREG r21)",
            R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20[3]
            USEREG r21)"},
        {"only what is wanted", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r22-r23 = JOINREG r21, r1
            USEREG r22-r23)",
            R"(
            r20 = IADD r1, 1
            r22 = COPYREG r20
            r22-r23 = JOINREG r22, r1
            USEREG r22-r23)",
            {.coalescesCopies = false}},
    };
    for (const SCase& test : kCases) {
        SCOPED_TRACE(test.what);
        // The cases leave out the final end, so it is added here to the kernel and below to the
        // expected text.
        const lir_text::CKernel kernel(test.text + std::string("\nend"));
        CRegisterPasses passes(kernel);
        // An ASSERT, because ApplyClasses has nothing sound to apply when the build fails.
        ASSERT_EQ(passes.BuildInterference(test.options), kSuccess);
        passes.ApplyClasses();
        // The expected text goes through Normalize, so that its indentation and line breaks do not
        // count.
        EXPECT_EQ(kernel.Print(), kernel.Normalize(test.coalesced + std::string("\nend")));
    }
}

// Copies two sources behind the header of its payload.
class CMessage final : public CVorn4LIRInstruction {
public:
    CMessage(CMultiPoolAllocator& pool, bool endsThread)
        : CVorn4LIRInstruction(pool, EInstructionKind::Debug, 0, 8), endsThread_(endsThread) {}

    bool HasSideEffects() const override { return true; }
    bool IsEndOfThread() const override { return endsThread_; }
    uint32_t GetPayloadDestination() const override { return 0; }
    bool AssemblesPayload() const override { return true; }
    // Position 0 is the header, which comes from no source; position 1 is source 0 and position 2
    // is source 1. For the header readSlot means nothing, and isFound says so.
    SPayloadElement LocateInPayload(uint32_t position) const override {
        return {.isFound = position > 0, .readSlot = position - 1};
    }

protected:
    // Describes two sources of one register each and a destination of three, the header and both
    // sources. The counts are set between the two allocations: they need the operand tables, and
    // the register arrays come after them.
    uint32_t SetUpOperands() override {
        const uint32_t result =
            AllocateOperandTables({.sources = 2, .destinations = 1, .immediates = 2});
        if (!Succeeded(result))
            return result;
        SetSourceRegisterCount(0, 1);
        SetSourceRegisterCount(1, 1);
        SetDestinationRegisterCount(0, 3);
        return AllocateRegisterArrays();
    }

private:
    const bool endsThread_;
};

// The payload is r22-r24 with the header in r22, so source 0 belongs in r23 and source 1 in r24.
// An ordinary message gets its sources computed right there. One that ends the thread leaves them
// in r20 and r21.
TEST(CopyCoalescing, ComputesSourcesInThePayloadOfTheirMessage) {
    for (const bool endsThread : {false, true}) {
        const lir_text::CKernel kernel(R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            USEREG r20
            USEREG r21
            r24 = IADD r1, 3
            end
        )");
        CVorn4LIRBasicBlock& block = kernel.GetBlock(0);
        CMessage* message;
        ASSERT_EQ(CreateInstruction(message, block.GetPool(), endsThread), kSuccess);
        // Only the register numbers are filled in; their counts were fixed by SetUpOperands.
        std::ranges::copy(std::array{20, 21}, message->ReadRegisters().begin());
        std::ranges::copy(std::array{22, 23, 24}, message->WrittenRegisters().begin());
        // Position 2 is behind the two additions that compute the sources and ahead of the first
        // USEREG, so both sources are still needed after the message.
        ASSERT_EQ(
            block.InsertInstruction(block.GetInstructions().GetIterator(2), message), kSuccess);

        CRegisterPasses passes(kernel);
        ASSERT_EQ(passes.BuildInterference({}), kSuccess);
        passes.ApplyClasses();
        // Two messages cannot both leave from the last registers.
        const std::vector<uint32_t> sources(
            message->ReadRegisters().begin(), message->ReadRegisters().end());
        // Reads the sources from the message itself, which ApplyClasses has rewritten in place.
        EXPECT_EQ(sources, (endsThread ? std::vector{20u, 21u} : std::vector{23u, 24u}));
    }
}

} // namespace
} // namespace Dovr3D
