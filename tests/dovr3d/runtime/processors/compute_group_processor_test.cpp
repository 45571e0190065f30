/*
 * Checks how compute work is started from generation 7 on, by decoding the commands written for
 * it. A test first prepares a context with a bound compute shader and emits its state, then sets
 * either group counts or a buffer that holds them, and dispatches. The expected values follow from
 * the width the kernel was compiled for, so they hold for whichever width was chosen. The
 * processor exists only in contexts made while an event trace tool listens, which the fixture
 * imitates through global state.
 */
#include "dovr3d/runtime/processors/compute_group_processor.h"

#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/adapter_flag.h"
#include "services/event_trace.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using enum sim::ECommand;
using testing::ElementsAre;

class ComputeGroupProcessor : public PipelineTest {
protected:
    // Must equal the product of the thread group size that Prepare gives the shader, 5 x 4 x 1.
    static constexpr uint32_t kGroupSize = 5 * 4;
    enum EKind { Direct, Indirect };

    // Only while a tool listens is there one. The first context of a process has found none.
    void SetUp() override {
        Open();
        eventTraceState.obstacles &= ~SEventTraceState::NoCollection;
    }
    // The trace state outlives the fixture, so the obstacle is put back for later tests.
    ~ComputeGroupProcessor() override {
        eventTraceState.obstacles |= SEventTraceState::NoCollection;
    }

    // Can be called again within a test to start afresh after adapter flags have changed. The
    // order matters: the shader is bound and the pipeline switched to compute before the state is
    // emitted, and BeginDispatch comes before the kernel is asked for its width.
    void Prepare() {
        Reopen();
        const auto parsed = Parse<CComputeShader>("dcl v0.x, threadindex \n end");
        parsed->SetThreadGroupSize(5, 4, 1);
        CComputeShader* shader = state->CreateComputeShader(*parsed);
        // The deleter holds its own copy of the state pointer, so the shader is destroyed by the
        // state that created it, even if the fixture has moved on to another context by then.
        state->SetComputeShader(
            Keep(shader, [shader, state = state] { state->DestroyComputeShader(shader); }));
        CVorn7StateProcessor::Of(*context).SetPipelineMode(EPipelineMode::Compute);
        Emit();
        groups = context->GetComputeGroupProcessor();
        ASSERT_EQ(groups->BeginDispatch(), kSuccess);
        width = CVorn7StateProcessor::Of(*context)
                    .GetVorn7Cache()
                    .GetComputeProgram()
                    ->GetDispatch()
                    .simdWidth;
        // Rounded up, since a partly filled thread is still a thread: 20 channels take 3 threads
        // of width 8, 2 of width 16 or 1 of width 32.
        threads = (kGroupSize + width - 1) / width;
    }

    // Passing ~0u as the available space yields the full size of a dispatch, which is then
    // reserved for the writer.
    Words Run(EKind kind, uint32_t expected = kSuccess) {
        return Append(groups->GetDispatchSize(~0u), [&](uint8_t*& cursor) {
            EXPECT_EQ(kind == Direct ? groups->Dispatch(cursor) : groups->DispatchIndirect(cursor),
                expected);
        });
    }

    CPublicComputeGroupProcessor* groups = nullptr;
    // Of the kernel, and so many hardware threads make a group.
    uint32_t width = 0;
    uint32_t threads = 0;
};
FROM_GENERATION_7(ComputeGroupProcessor);

TEST_P(ComputeGroupProcessor, EveryThreadOfAGroupGetsTheNumbersOfItsChannels) {
    Prepare();
    EXPECT_THAT(gpu.Get(ConfigureComputeFrontEnd),
        ElementsAre(0x70000006, 0, 0x007F0044, 0, 1983, 0, 0, 0));
    const Words descriptor =
        ReadHeap(EStatePool::Dynamic, gpu.Get(LoadComputeDescriptors).at(3), 32);
    EXPECT_EQ(descriptor[0], state->GetCache().GetKernelStartAddress(EStage::Compute));

    groups->SetThreadGroupCount(2, 3, 4);
    // Read before the dispatch, because the last write of the dispatch has to report this very
    // number.
    const uint64_t sequence = context->GetResourceManager()->GetCurrentSequence();
    const Words words = Run(Direct);
    // The space must suffice to the byte: with one byte less the size is 0, which means that the
    // dispatch does not fit.
    EXPECT_EQ(groups->GetDispatchSize(words.size() * 4), words.size() * 4);
    EXPECT_EQ(groups->GetDispatchSize(words.size() * 4 - 1), 0u);
    EXPECT_THAT(
        KindsOf(words), ElementsAre(LoadComputeConstants, FlushAndWrite, FlushAndWrite,
                            DispatchThreadGroups, FlushComputeState, YieldPoint, FlushAndWrite));
    EXPECT_EQ(FindAll(words, FlushAndWrite).back().at(3), sequence) << "it reports itself done";

    // The mask of the last thread applies to the last row of threads.
    const Words walker = FindAll(words, DispatchThreadGroups).at(0);
    // Widths 8, 16 and 32 are encoded as 0, 1 and 2, and the number of threads is stored less one.
    // All threads run with a full mask but the last, which runs the remaining channels: 20 % 8 = 4
    // gives 0xF, and width 32 gives 20 bits.
    EXPECT_THAT(walker, ElementsAre(0x71050009, 0, width / 16 << 30 | (threads - 1) << 8, 0, 2, 0,
                            3, 0, 4, ~0u, (1u << kGroupSize % width) - 1));

    const Words load = FindAll(words, LoadComputeConstants).at(0);
    // The upper half of this descriptor word counts blocks of 8 words for one thread, and the load
    // covers these for all threads.
    const uint32_t threadWords = 8 * (descriptor[4] >> 16);
    ASSERT_EQ(load.at(2), threads * threadWords * 4);
    const Words payload = ReadHeap(EStatePool::Dynamic, load.at(3), load.at(2));
    // Channels fill one thread after another. With width 8, channel 13 is found in thread 1 at
    // position 5.
    for (uint32_t channel = 0; channel < kGroupSize; ++channel)
        EXPECT_EQ(payload.at(channel / width * threadWords + channel % width), channel);
}

TEST_P(ComputeGroupProcessor, CountsComeFromABufferAndSomeAdaptersSkipAnEmptyGrid) {
    // The plain case has to come first, because the flag stays set on the device once it is given.
    for (const bool skips : {false, true}) {
        if (skips)
            device.SetFlag(EAdapterFlag::PredicateEmptyDispatches);
        Prepare();
        CResource& arguments = *MakeBuffer(4096, ResourceUsage::kVertexBuffer);
        // Three counts take 12 bytes, but only 8 are left behind this offset. The dispatch is
        // refused and writes nothing.
        groups->SetIndirectArguments(arguments, arguments.size - 8);
        EXPECT_THAT(Run(Indirect, kInvalidRequest), testing::IsEmpty());

        groups->SetIndirectArguments(arguments, 16);
        const Words words = Run(Indirect);
        // The address is put together from the resolved allocation, shifted by 20 bits, and the
        // offset 16 of the counts.
        const uint32_t counts =
            (context->GetResourceManager()->ResolveResource(arguments, EAccess::Read) << 20) + 16;
        std::vector<Words> loads{{0x14800001, 0x2500, counts}, {0x14800001, 0x2504, counts + 4},
            {0x14800001, 0x2508, counts + 8}};
        // Where empty grids are skipped, each count is loaded in turn into 0x2400 and tested ahead
        // of the regular loads, with three predicates combined into one. Register 0x2418 is
        // overwritten for this, so it is saved and finally restored from where it was saved.
        if (skips) {
            loads.insert(
                loads.begin(), {{0x14800001, 0x2400, counts}, {0x14800001, 0x2400, counts + 4},
                                   {0x14800001, 0x2400, counts + 8}});
            loads.push_back({0x14800001, 0x2418, FindAll(words, SaveRegister).at(0).at(2)});
            EXPECT_THAT(FindAll(words, CombinePredicate),
                ElementsAre(Words{0x06000092}, Words{0x06000092}, Words{0x060000D2}));
        }
        EXPECT_EQ(FindAll(words, RestoreRegister), loads);
        const Words walker = FindAll(words, DispatchThreadGroups).at(0);
        // Bit 8 makes the dispatch depend on the predicate.
        EXPECT_EQ(walker.at(0), skips ? 0x71050509u : 0x71050409u);
        EXPECT_EQ(walker.at(2), width / 16 << 30 | (threads - 1) << 8);
    }
}

} // namespace
