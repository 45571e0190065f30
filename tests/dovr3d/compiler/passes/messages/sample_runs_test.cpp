/*
 * Writes blocks of neighbouring samples as text, lets MarkSampleRuns flag them and compares the
 * flags. Mark does all of this: it parses the text, gives the samples their message groups, runs
 * the pass and reads the flags back in block order. The groups have to be set before the pass
 * runs, as the text carries none.
 */
#include "dovr3d/compiler/passes/messages/sample_runs.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "simulator/system/host.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

struct SSample {
    uint32_t group;
    uint32_t firstResult;
};

// Which of these neighbours are flagged.
std::vector<bool> Mark(const std::vector<SSample>& samples, bool hasMemory = true) {
    std::string text;
    for (size_t i = 0; i < samples.size(); ++i) {
        text += "r" + std::to_string(samples[i].firstResult) + ", r" + std::to_string(90 + 4 * i) +
                " = SAMPLE r1, r2, r0\n";
    }
    const lir_text::CKernel kernel(text + "r20 = FADD r1, r2");
    CInstructionList& instructions = kernel.GetBlock(0).GetInstructions();
    auto position = instructions.Begin();
    for (const SSample& sample : samples)
        (*position++)->SetMessageGroup(sample.group);
    // Armed only now, since building the kernel allocates as well and would use up the failure.
    if (!hasMemory)
        sim::FailAllocation(1);
    MarkSampleRuns(kernel.GetGraph());
    sim::StopFailingAllocations();
    std::vector<bool> flags;
    for (const CVorn4LIRInstruction* instruction : instructions) {
        // The sum at the end of the block is no sample, so the answer holds flags of samples
        // alone.
        if (instruction->IsChannelSerialSample())
            flags.push_back(instruction->IsUninterrupted());
    }
    return flags;
}

TEST(SampleRuns, AreNeighboursOfOneInstructionWithDifferentResults) {
    EXPECT_THAT(Mark({{5, 20}, {5, 24}, {5, 28}}), ElementsAre(true, true, true));
    // The first sample writes r20 to r23, so a third one that begins at r23 overlaps it, and the
    // whole run is lost.
    EXPECT_THAT(Mark({{5, 20}, {5, 24}, {5, 23}}), ElementsAre(false, false, false));
    EXPECT_THAT(Mark({{5, 20}, {5, 20}}, false), ElementsAre(false, false));
    EXPECT_THAT(Mark({{5, 20}}), ElementsAre(true));
    // The sample that ends a run belongs to none.
    EXPECT_THAT(Mark({{5, 20}, {5, 24}, {6, 28}, {6, 32}, {6, 36}}),
        ElementsAre(true, true, false, true, true));
    // The others share registers, so a common run would not be flagged.
    EXPECT_THAT(Mark({{0, 20}, {0, 20}, {0, 20}}), ElementsAre(true, false, true));
}

} // namespace
} // namespace Dovr3D
