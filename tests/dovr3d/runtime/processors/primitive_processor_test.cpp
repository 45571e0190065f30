/*
 * Checks the words that the primitive processor writes for direct, repeated and indirect draws.
 * The fixture makes its own processor and acquires a command buffer; a draw that should succeed
 * then runs through Written, which reserves the announced size, lets the draw fill it and returns
 * the words for comparison. Parameters go in through the setters first, because the draws take
 * them from the processor's state.
 */
#include "dovr3d/runtime/processors/primitive_processor.h"

#include "services/adapter_flag.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using sim::ECommand;

class PrimitiveProcessor : public PipelineTest {
protected:
    void SetUp() override {
        PipelineTest::SetUp();
        Create();
    }
    ~PrimitiveProcessor() override { SafeRelease(primitives); }

    void Create() {
        SafeRelease(primitives);
        ASSERT_EQ(CPublicPrimitiveProcessor::Create(*context, primitives), kSuccess);
        context->GetCommandTransport()->AcquireCommandBuffer();
    }

    // It must write as much as was announced.
    template <class Draw>
    Words Written(uint32_t size, Draw draw) {
        uint8_t* start = nullptr;
        EXPECT_EQ(context->GetCommandTransport()->ReserveSpace(size, start), kSuccess);
        uint8_t* cursor = start;
        EXPECT_TRUE(draw(cursor));
        EXPECT_EQ(cursor - start, size);
        context->GetCommandTransport()->ReleaseSpace();
        return {reinterpret_cast<uint32_t*>(start), reinterpret_cast<uint32_t*>(cursor)};
    }
    Words Draw() {
        return Written(
            primitives->GetDrawSize(), [&](uint8_t*& cursor) { return primitives->Draw(cursor); });
    }

    CPublicPrimitiveProcessor* primitives = nullptr;
};
ON_EACH_CONTEXT_GENERATION(PrimitiveProcessor);

TEST_P(PrimitiveProcessor, EachRepetitionBeginsWhereTheLastEnded) {
    primitives->SetVertexAccessType(EVertexAccess::Indexed);
    primitives->SetVertexAccessType(EVertexAccess{2});
    primitives->SetVertexCountPerInstance(6);
    primitives->SetStartVertexLocation(10);
    primitives->SetInstanceCount(3);
    primitives->SetStartInstanceLocation(5);
    primitives->SetBaseVertexLocation(-2u);
    const auto packet = [&](uint32_t start) {
        return IsVorn6() ? Words{0x7B009004, 6, start, 3, 5, -2u, 0}
                         : Words{0x7B000005, 0x104, 6, start, 3, 5, -2u};
    };
    // A packet has seven words on both generations, so the second begins at word 7. Its start is
    // 10 + 6 = 16, and the processor keeps the advanced start: the plain Draw that follows begins
    // at 22.
    const Words two = Written(primitives->GetDrawRepeatedSize(2),
        [&](uint8_t*& cursor) { return primitives->DrawRepeated(cursor, 2); });
    EXPECT_EQ(Words(two.begin(), two.begin() + 7), packet(10));
    EXPECT_EQ(Words(two.begin() + 7, two.end()), packet(16));
    EXPECT_EQ(Draw(), packet(22));
    EXPECT_EQ(primitives->GetLastVertexCount(), 6u);
}

TEST_P(PrimitiveProcessor, SomeAdaptersWantAFlushBehindEachDraw) {
    SafeRelease(primitives);
    device.SetFlag(EAdapterFlag::FewThreads);
    Reopen();
    Create();
    const std::vector<ECommand> kinds = KindsOf(Draw());
    EXPECT_EQ(kinds.front(), ECommand::Primitive);
    EXPECT_THAT(kinds, testing::Contains(ECommand::FlushAndWrite));
}

TEST_P(PrimitiveProcessor, AnIndirectDrawReadsItsArgumentsInsideTheirBuffer) {
    primitives->SetVertexAccessType(EVertexAccess::Indexed);
    CResource& arguments = *MakeBuffer(4096, ResourceUsage::kVertexBuffer);
    uint8_t untouched[4];
    uint8_t* end = untouched;
    // The arguments take 20 bytes, so size - 16 leaves too little room. The offset -4u would wrap
    // to 16 if 20 were added in 32 bits, and must be refused too. Neither call may move the
    // cursor.
    EXPECT_FALSE(primitives->DrawIndirect(end, arguments, arguments.size - 16));
    EXPECT_FALSE(primitives->DrawIndirect(end, arguments, -4u));
    EXPECT_EQ(end, untouched);
    if (IsVorn6())
        return;
    // size - 20 is the last offset at which all five argument words still lie in the buffer.
    const Words words = Written(primitives->GetDrawIndirectSize(), [&](uint8_t*& cursor) {
        return primitives->DrawIndirect(cursor, arguments, arguments.size - 20);
    });
    for (const uint32_t reg : {0x2430, 0x2434, 0x2438, 0x243C, 0x2440})
        EXPECT_THAT(words, testing::Contains(reg));
    EXPECT_EQ(words[words.size() - 7], 0x7B000405u);
}

} // namespace
