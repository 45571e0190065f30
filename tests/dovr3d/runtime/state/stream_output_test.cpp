// Vertices are streamed into a buffer, appended to it later, and drawn from it.
#include "commands/vorn6_indirect_state.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/shaders/stream_output.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using sim::ECommand;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

class StreamOutput : public PipelineTest {
protected:
    static constexpr uint32_t kStride = 32, kSize = 1024;
    static constexpr uint32_t kAppend = CPublicStateProcessor::kAppend;

    void SetUp() override {
        PipelineTest::SetUp();
        // The coordinate, a word of nothing, and half the position.
        CStreamOutput* declaration = nullptr;
        CStreamOutput::Create(3, std::array{kStride}, 0, declaration);
        declaration->SetDeclaration(0, {0, 1, 0xF, 0});
        declaration->SetDeclaration(1, {0, SStreamOutputDeclaration::kHole, 1, 0});
        declaration->SetDeclaration(2, {0, 0, 0x3, 0});
        for (const uint32_t reg : {0, 1}) {
            const auto usage = reg ? EShaderUsage::TextureCoordinate : EShaderUsage::Position;
            declaration->AddInputElement(reg, usage, 0xF);
            declaration->AddOutputElement(reg, usage, 0xF);
        }
        const auto parsed = Parse<CGeometryShader>("");
        parsed->SetStreamOutput(declaration);
        SafeRelease(declaration);
        CGeometryShader* shader = carrier = state->CreateGeometryShader(*parsed);
        state->SetGeometryShader(
            Keep(shader, [shader, state = state] { state->DestroyGeometryShader(shader); }));

        first = MakeTarget();
        second = MakeTarget();
    }

    CSurfaceState* MakeTarget() {
        CBufferResource* buffer = nullptr;
        CreateObject(buffer,
            SResourceDescription{.allocationHandle = MakeBuffer(kSize, 0)->allocationHandle,
                .size = kSize,
                .usageFlags = ResourceUsage::kStreamOutput | ResourceUsage::kVertexBuffer},
            EResourceType::StreamOutputBuffer);
        CBufferState* view = nullptr;
        CreateObject(view, EResourceType::StreamOutputBuffer, EFormat::R32Float, 0u, kSize, buffer);
        SafeRelease(buffer);
        return Adopt(view);
    }

    void Bind(CSurfaceState* view, uint32_t offset) {
        state->SetStreamOutputTarget(view, 0);
        state->SetStreamOutputBufferOffset(0, offset);
    }

    // Answers the state before it.
    Words Draw() {
        const Words words = Emit();
        Append(Primitives().GetDrawSize(), [&](uint8_t*& cursor) { Primitives().Draw(cursor); });
        return words;
    }

    Words DrawFromStreamOutput(uint32_t expected = kSuccess) {
        Emit();
        const uint32_t size = Primitives().GetDrawFromStreamOutputSize();
        const Words words = Append(size, [&](uint8_t*& cursor) {
            EXPECT_EQ(Primitives().DrawFromStreamOutput(cursor), expected);
        });
        EXPECT_EQ(words.size() * 4, size);
        return words;
    }

    void ReadVerticesFrom(CSurfaceState* view) {
        state->SetGeometryShader(nullptr);
        state->SetStreamOutputTarget(nullptr, 0);
        state->SetVertexBufferResource(0, view->resource);
        state->SetVertexBufferStride(0, kStride);
    }

    CResource& CountersOf(const CSurfaceState* view) const {
        return *state->GetCounterStorage(*view->resource)->resource;
    }
    // Where the commands of this batch find it.
    uint32_t AddressOf(CResource& resource) const {
        return context->GetResourceManager()->ResolveResource(resource, EAccess::Read) << 20;
    }
    CPublicPrimitiveProcessor& Primitives() const { return *context->GetPrimitiveProcessor(); }

    CGeometryShader* carrier = nullptr;
    CSurfaceState* first = nullptr;
    CSurfaceState* second = nullptr;
};

class StreamOutputOf6 : public StreamOutput {
protected:
    // As the threads of the geometry kernel do, each into a counter of its own.
    void Count(const CSurfaceState* view, uint32_t thread, uint32_t vertexCount) {
        std::memcpy(&device.allocations.at(CountersOf(view).allocationHandle).bytes.at(4 * thread),
            &vertexCount, sizeof vertexCount);
    }

    // Of the declared elements: the offset in the buffer, the format, the pitch, the last vertex.
    std::vector<Words> ReadElements() {
        using Fields = V6HDL::Vorn6::SurfaceFields;
        const SBindingTable& layout =
            state->GetCache().GetProgram(EStage::Geometry)->GetBindingTable();
        std::vector<Words> elements;
        for (uint32_t element = 0; element < 2; ++element) {
            const uint32_t entry = layout.GetEntry(layout.streamOutputDeclarations, element);
            const auto surface = ReadTable(EStage::Geometry, entry + 1)[entry].value();
            elements.push_back({surface.Get(surface.kAddress) - AddressOf(*first->resource),
                surface.Get(surface.kFormat), surface.Get(Fields::kPitchLess1) + 1,
                surface.Get(Fields::kLastColumn)});
        }
        return elements;
    }
};
INSTANTIATE_TEST_SUITE_P(, StreamOutputOf6, testing::Values(kGeneration6));

class StreamOutputOf7 : public StreamOutput {};
FROM_GENERATION_7(StreamOutputOf7);

TEST_P(StreamOutputOf6, AGeometryKernelWritesEachElementThroughASurfaceOfItsOwn) {
    Bind(first, 64);
    Draw();
    const Words triangles = gpu.Get(ECommand::ConfigureGeometryStage);
    EXPECT_EQ(triangles.at(5), 59u << 25 | 1 << 8);
    EXPECT_EQ(triangles.at(6) & 0x10008000, 0x10008000u) << "on, and told its index";
    EXPECT_EQ(gpu.Get(ECommand::PartitionUrb), (Words{0x78050001, 256, 256 << 8}));
    EXPECT_THAT(
        ReadElements(), ElementsAre(Words{64, 0, kStride, 29}, Words{84, 133, kStride, 29}));

    state->SetPrimitiveTopology(EPrimitiveTopology::PointList);
    Draw();
    EXPECT_NE(gpu.Get(ECommand::ConfigureGeometryStage).at(1), triangles.at(1));

    state->SetGeometryShader(nullptr);
    Draw();
    EXPECT_EQ(gpu.Get(ECommand::ConfigureGeometryStage).at(6), 0u);
    EXPECT_EQ(gpu.Get(ECommand::PartitionUrb).at(2), 0u);
}

TEST_P(StreamOutputOf6, AppendingGoesOnWhereTheCountersSayThatTheGpuHasLeftOff) {
    Bind(first, 64);
    Draw();
    state->SetStreamOutputBufferOffset(0, kAppend);
    Flush();
    Draw();
    Bind(second, 0);
    Draw();
    Count(first, 3, 2);
    Count(first, 63, 5);

    Bind(first, kAppend);
    EXPECT_EQ(state->ValidateState(), kOutOfBatchSpace) << "the counting draw is not submitted";
    Draw();
    EXPECT_EQ(ReadElements().at(0), (Words{64 + 5 * kStride, 0, kStride, 24}));
}

TEST_P(StreamOutputOf6, TheHardwareCountsTheLastBufferAndTheDriverAnyOther) {
    Bind(first, 64);
    Draw();
    Count(first, 7, 6);
    Bind(second, 0);
    Draw();
    ReadVerticesFrom(second);
    EXPECT_EQ(DrawFromStreamOutput().at(0), 0x7B001204u);

    ReadVerticesFrom(first);
    EXPECT_EQ(DrawFromStreamOutput(kOutOfBatchSpace).at(1), 0u);
    Flush();
    state->SetVertexBufferOffset(0, kStride);
    const Words draw = DrawFromStreamOutput();
    EXPECT_EQ(draw.at(0), 0x7B001004u);
    EXPECT_EQ(draw.at(1), 2 + 6 - 1u);

    state->SetVertexBufferStride(0, 0);
    EXPECT_EQ(DrawFromStreamOutput().at(1), 0u);
    state->SetVertexBufferResource(0, vertices);
    DrawFromStreamOutput(kInvalidRequest);
}

TEST_P(StreamOutputOf7, AnOffsetIsSetOnceSavedWhenItsBufferLeavesAndRestoredWhenItComesBack) {
    Bind(first, 64);
    EXPECT_THAT(FindAll(Draw(), ECommand::SetRegister), Contains(Words{0x11000001, 0x5280, 64}));
    EXPECT_THAT(gpu.Get(ECommand::DeclareStreamOutputs),
        ElementsAre(0x79170007, 1, 3, 0x001F, 0, 0x0801, 0, 0x0003, 0));
    EXPECT_EQ(gpu.Get(ECommand::BindStreamOutputBuffer).at(1), kStride);
    EXPECT_THAT(
        gpu.Get(ECommand::ConfigureStreamOutput), ElementsAre(0x781E0001, 0x80000100, 0x20));
    Flush();
    EXPECT_THAT(Draw(), Not(Contains(0x5280u))) << "the next batch appends";

    Bind(second, 0);
    const Words leaving = Draw();
    EXPECT_THAT(FindAll(leaving, ECommand::SaveRegister),
        ElementsAre(Words{0x12000001, 0x5280, AddressOf(CountersOf(first))}));

    Bind(first, kAppend);
    EXPECT_EQ(state->ValidateState(), kOutOfBatchSpace) << "the saving command is not submitted";
    const Words back = Draw();
    EXPECT_THAT(FindAll(back, ECommand::SaveRegister),
        ElementsAre(Words{0x12000001, 0x5280, AddressOf(CountersOf(second))}));
    EXPECT_THAT(FindAll(back, ECommand::RestoreRegister),
        ElementsAre(Words{0x14800001, 0x5280, AddressOf(CountersOf(first))}));
    EXPECT_THAT(FindAll(back, ECommand::SetRegister), Not(Contains(Contains(0x5280u))));
    Flush();
    EXPECT_THAT(Draw(), Not(Contains(0x5280u)));
}

TEST_P(StreamOutputOf7, AnOffsetWaitsForTheDeclaration) {
    state->SetGeometryShader(nullptr);
    Bind(first, 64);
    EXPECT_THAT(Draw(), Not(Contains(0x5280u)));
    state->SetGeometryShader(carrier);
    EXPECT_THAT(FindAll(Draw(), ECommand::SetRegister), Contains(Words{0x11000001, 0x5280, 64}));
}

TEST_P(StreamOutputOf7, ADrawTakesItsEndFromTheSavedOffset) {
    Bind(first, 0);
    Draw();
    ReadVerticesFrom(first);
    EXPECT_THAT(FindAll(Emit(), ECommand::SaveRegister), Not(IsEmpty()));
    const Words draw = DrawFromStreamOutput();
    EXPECT_THAT(KindsOf(draw),
        ElementsAre(ECommand::FlushAndWrite, ECommand::RestoreRegister, ECommand::Primitive));
    EXPECT_THAT(FindAll(draw, ECommand::RestoreRegister),
        ElementsAre(Words{0x14800001, 0x2420, AddressOf(CountersOf(first))}));
    EXPECT_EQ(FindAll(draw, ECommand::Primitive).at(0).at(1), 0x204u);
    EXPECT_EQ(Primitives().GetLastVertexCount(), ~0u);
}

} // namespace
