// How vertices and indices reach the GPU: from buffers, from memory, in pieces, for instances.
#include <numeric>

#include "support/driver/driver_test.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

struct SPosition {
    float x, y, z = 0.5f, w = 1;
};
struct SPoint {
    SPosition position;
    D3DCOLOR colour;
};

constexpr D3DDDI_POOL kPools[] = {D3DDDIPOOL_VIDEOMEMORY, D3DDDIPOOL_SYSTEMMEM};

// Point i is pixel i of the target, and has the colour i + 1.
class Streams : public DeviceTest {
protected:
    void SetUp() override {
        DeviceTest::SetUp();
        device->SetRenderState(D3DRS_ZENABLE, FALSE);
        device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT},
            {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR}});
    }

    static SPosition PositionOf(UINT pixel) {
        return {float(pixel % kSide), float(pixel / kSide % kSide)};
    }
    static std::vector<SPoint> Points(UINT count) {
        std::vector<SPoint> points;
        for (UINT i = 0; i < count; ++i)
            points.push_back({PositionOf(i), i + 1});
        return points;
    }
    void UseTwoStreams(D3DDECLUSAGE position = D3DDECLUSAGE_POSITIONT) {
        device->SetVertexDeclaration(
            device->CreateVertexDeclaration({{0, 0, D3DDECLTYPE_FLOAT4, 0, position, 0},
                {1, 0, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}}));
    }
    void SetStream(UINT stream, sim::SBytes data, D3DDDI_POOL pool) {
        device->SetStreamSource(stream, device->CreateVertexBuffer(data, 0, pool), 0, data.stride);
    }
    void Add() {
        device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
        device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    }

    std::vector<D3DCOLOR> All() {
        const sim::SImage image = Pixels();
        std::vector<D3DCOLOR> colours;
        for (UINT i = 0; i < kSide * kSide; ++i)
            colours.push_back(image.At(i % kSide, i / kSide));
        device->Clear(D3DCLEAR_TARGET, 0);
        return colours;
    }
    // The colours that were drawn since the last time.
    std::vector<D3DCOLOR> Drawn() {
        std::vector<D3DCOLOR> colours = All();
        std::erase(colours, 0);
        return colours;
    }
    uint64_t CountPackets() {
        device->Flush();
        return kernel.Statistics().draws;
    }
};
ON_EACH_GENERATION(Streams);

TEST_P(Streams, AreReadAlikeWhereverEachOfThemLies) {
    std::vector<SPosition> positions;
    std::vector<D3DCOLOR> colours;
    for (const SPoint& point : Points(60)) {
        positions.push_back(point.position);
        colours.push_back(point.colour);
    }
    UseTwoStreams();
    for (UINT pools = 0; pools < 16; ++pools) {
        SCOPED_TRACE(pools);
        SetStream(0, positions, kPools[pools & 1]);
        SetStream(1, colours, kPools[pools >> 1 & 1]);
        device->DrawPrimitive(D3DPT_POINTLIST, 57, 3);
        EXPECT_THAT(Drawn(), ElementsAre(58, 59, 60));

        const D3DDDI_POOL pool = kPools[pools >> 2 & 1];
        device->SetIndices(
            pools & 8
                ? device->CreateIndexBuffer(std::array<UINT, 6>{0, 11, 10, 12, 40, 10}, 0, pool)
                : device->CreateIndexBuffer(std::array<WORD, 6>{0, 11, 10, 12, 40, 10}, 0, pool));
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 5, 10, 3, 1, 3);
        EXPECT_THAT(Drawn(), ElementsAre(16, 17, 18));
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, -8, 10, 31, 3, 3);
        EXPECT_THAT(Drawn(), ElementsAre(3, 5, 33));
    }
}

TEST_P(Streams, MoveByAByteOffsetInBothDirections) {
    const std::vector<SPoint> points = Points(9);
    std::vector<BYTE> shifted(4);
    std::ranges::copy(sim::SBytes(points), std::back_inserter(shifted));
    const WORD indices[] = {9, 6, 7};
    for (const D3DDDI_POOL pool : kPools) {
        device->SetStreamSource(0, device->CreateVertexBuffer(shifted, 0, pool), 0, sizeof(SPoint));
        const D3DDDIARG_DRAWPRIMITIVE2 plain = {D3DPT_POINTLIST, 4 + sizeof(SPoint), 2};
        device->Call(&Funcs::pfnDrawPrimitive2, &plain);
        EXPECT_THAT(Drawn(), ElementsAre(2, 3));

        const D3DDDIARG_DRAWINDEXEDPRIMITIVE2 indexed = {
            D3DPT_POINTLIST, 4 - 6 * INT{sizeof(SPoint)}, 6, 2, 2, 2};
        device->Call(&Funcs::pfnDrawIndexedPrimitive2, &indexed, 2, indices, nullptr);
        EXPECT_THAT(Drawn(), ElementsAre(1, 2));
    }
}

TEST_P(Streams, WithoutAStrideGiveEveryVertexTheSame) {
    UseTwoStreams();
    for (const D3DDDI_POOL pool : kPools) {
        SetStream(0, std::array{PositionOf(0), PositionOf(1), PositionOf(2)}, pool);
        device->SetStreamSource(
            1, device->CreateVertexBuffer(std::array<D3DCOLOR, 3>{5, 6, 7}, 0, pool), 4, 0);
        device->DrawPrimitive(D3DPT_POINTLIST, 1, 2);
        EXPECT_THAT(Drawn(), ElementsAre(6, 6));
    }
}

TEST_P(Streams, ThatAreTooShortDrawNothing) {
    const std::vector<SPoint> points = Points(4);
    SetStream(0, points, D3DDDIPOOL_SYSTEMMEM);
    device->DrawPrimitive(D3DPT_POINTLIST, 2, 3);
    device->DrawPrimitive(D3DPT_POINTLIST, ~0u, 2);
    device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 0x55555556);
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 0);
    device->DrawPrimitive(D3DPRIMITIVETYPE(7), 0, 1);
    device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 4, 0, 1);
    for (const D3DDDI_POOL pool : kPools) {
        device->SetIndices(device->CreateIndexBuffer(std::array<UINT, 3>{0, 4, ~0u}, 0, pool));
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, -1, 0, 1, 0, 1);
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 4, 0, 1, 0, 1);
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 1, 3, 1);
    }
    device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 5, 0, 2);
    device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, ~0u, 0, 3);
    device->DrawIndexedPrimitiveUP(D3DPT_POINTLIST, 2, std::array<WORD, 2>{4, 5}, points);
    device->SetStreamSource(0, device->CreateVertexBuffer(points, 0, D3DDDIPOOL_SYSTEMMEM), 81, 20);
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 1);
    device->SetStreamSource(0, device->CreateVertexBuffer(points), 0, ~0u);
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 2);
    EXPECT_THAT(Drawn(), ElementsAre());

    device->DrawPrimitiveUP(D3DPT_POINTLIST, 2, points);
    EXPECT_THAT(Drawn(), ElementsAre(1, 2));
}

// Of the program's own memory, only the vertices that it names are known to be there.
TEST_P(Streams, AWildIndexTakesOnlyItsPrimitivesAlong) {
    constexpr UINT kWild = 0xFFFF;
    const auto draw = [&](D3DPRIMITIVETYPE type, std::vector<WORD> indices, sim::SBytes vertices) {
        const UINT first = type == D3DPT_TRIANGLELIST ? 3 : type == D3DPT_LINELIST ? 2 : 1;
        const UINT overlap = type >= D3DPT_TRIANGLESTRIP ? 2 : type == D3DPT_LINESTRIP;
        device->DrawIndexedPrimitiveUP(type, (indices.size() - overlap) / first, indices, vertices);
        return Drawn();
    };
    const std::vector<SPoint> points = Points(8);
    EXPECT_THAT(draw(D3DPT_POINTLIST, {kWild, 1, 2, 8, kWild, 7}, points), ElementsAre(2, 3, 8));
    EXPECT_THAT(draw(D3DPT_POINTLIST, {kWild, kWild}, points), ElementsAre());

    device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    std::vector<SPoint> corners;
    for (UINT i = 0; i <= 8; ++i)
        corners.push_back({{2.0f * i - 0.5f, i % 2 ? 15.5f : -0.5f}, 1});
    const auto countOf = [&](D3DPRIMITIVETYPE type, std::vector<WORD> indices) {
        return draw(type, indices, corners).size();
    };
    const size_t each = countOf(D3DPT_TRIANGLELIST, {0, 1, 2});
    EXPECT_GT(each, 20u);
    EXPECT_EQ(countOf(D3DPT_TRIANGLELIST, {kWild, 1, 2, 2, 3, 4, 4, 5, kWild, 6, 7, 8}), 2 * each);
    const size_t beforeAndBehind =
        countOf(D3DPT_TRIANGLESTRIP, {0, 1, 2, 3}) + countOf(D3DPT_TRIANGLESTRIP, {4, 5, 6, 7, 8});
    EXPECT_EQ(countOf(D3DPT_TRIANGLESTRIP, {0, 1, 2, 3, kWild, 4, 5, 6, 7, 8}), beforeAndBehind);
    EXPECT_EQ(countOf(D3DPT_TRIANGLEFAN, {1, 0, 2, kWild, 4, 6, kWild, 8}),
        countOf(D3DPT_TRIANGLEFAN, {1, 0, 2}) + countOf(D3DPT_TRIANGLEFAN, {1, 4, 6}));
    EXPECT_EQ(countOf(D3DPT_TRIANGLEFAN, {kWild, 0, 2, 4}), 0u);
    EXPECT_EQ(countOf(D3DPT_LINESTRIP, {0, kWild, 2, 4, kWild}), countOf(D3DPT_LINELIST, {2, 4}));
}

TEST_P(Streams, DrawThePrimitivesThatHaveAllTheirIndices) {
    for (const D3DDDI_POOL vertices : kPools) {
        SetStream(0, Points(4), vertices);
        for (const D3DDDI_POOL indices : kPools) {
            device->SetIndices(
                device->CreateIndexBuffer(std::array<WORD, 5>{0, 1, 2, 3, 1}, 0, indices));
            device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 4, 2, 1000);
            EXPECT_THAT(Drawn(), ElementsAre(2, 3, 4));
            device->DrawIndexedPrimitive(D3DPT_LINESTRIP, 0, 0, 4, 4, 1);
            EXPECT_THAT(Drawn(), ElementsAre());
        }
    }
}

TEST_P(Streams, MayBeShorterThanTheVerticesThatADrawNames) {
    for (const D3DDDI_POOL vertices : kPools) {
        SetStream(0, Points(4), vertices);
        for (const D3DDDI_POOL indices : kPools) {
            device->SetIndices(device->CreateIndexBuffer(std::array<WORD, 2>{0, 1}, 0, indices));
            device->DrawIndexedPrimitive(D3DPT_POINTLIST, 2, 0, 4, 0, 2);
            EXPECT_THAT(Drawn(), ElementsAre(3, 4));
            device->DrawIndexedPrimitive(D3DPT_POINTLIST, 1, 0, ~0u, 0, 2);
            EXPECT_THAT(Drawn(), ElementsAre(2, 3));
        }
    }
}

TEST_P(Streams, ForgetABufferThatIsDestroyed) {
    sim::SResource* buffer = device->CreateVertexBuffer(Points(2));
    device->SetStreamSource(0, buffer, 0, sizeof(SPoint));
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 1);
    device->Destroy(buffer);
    device->DrawPrimitive(D3DPT_POINTLIST, 1, 1);
    EXPECT_THAT(Drawn(), ElementsAre(1));
}

// A program draws depths with the declaration of the whole vertex, and binds the positions alone.
TEST_P(Streams, ThatNoShaderReadsNeedNotBeBound) {
    UseTwoStreams(D3DDECLUSAGE_POSITION);
    UseVertexShader(R"(vs_2_0
        dcl_position v0
        def c0, 1, 1, 1, 1
        mov oPos, v0
        mov oD0, c0)");
    for (const D3DDDI_POOL vertices : kPools) {
        SetStream(0, std::array{SPosition{-0.5f, 0.5f}, SPosition{0.5f, 0.5f}}, vertices);
        for (const D3DDDI_POOL indices : kPools) {
            device->SetIndices(device->CreateIndexBuffer(std::array<WORD, 2>{0, 1}, 0, indices));
            device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 2, 0, 2);
            EXPECT_THAT(Drawn(), ElementsAre(~0u, ~0u));
        }
        device->DrawPrimitive(D3DPT_POINTLIST, 0, 2);
        EXPECT_THAT(Drawn(), ElementsAre(~0u, ~0u));
    }
}

TEST_P(Streams, CopyOnlyTheVerticesThatSparseIndicesName) {
    const std::vector<SPoint> points = Points(100'000);
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, points);
    Drawn();
    const uint32_t allocations = kernel.Calls(sim::ECallback::Allocate);
    for (int twice = 0; twice < 2; ++twice) {
        device->DrawIndexedPrimitiveUP(
            D3DPT_POINTLIST, 4, std::array<UINT, 4>{99'999, 3u + twice, 99'999, 51'200}, points);
        EXPECT_THAT(Drawn(), ElementsAre(51'201, 4 + twice, 100'000));
    }
    // The buffer of the indices alone.
    EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations + 1);
}

// Vertices of 2 KiB: the smallest upload buffer holds 64 of them, and its rest is used up first.
struct SLargeVertex : SPoint {
    BYTE padding[2048 - sizeof(SPoint)] = {};
};

TEST_P(Streams, CutStripsAndFansWithoutAGapOrAnOverlap) {
    // Each covers the target once, with clockwise triangles or with a line that winds through it.
    std::vector<SLargeVertex> strip, fan = {{{{-0.5f, -0.5f}, 1}}}, line;
    for (UINT i = 0; i <= kSide; ++i) {
        strip.push_back({{{i - 0.5f, 15.5f}, 1}});
        strip.push_back({{{i - 0.5f, -0.5f}, 1}});
        fan.push_back({{{15.5f, i - 0.5f}, 1}});
    }
    for (UINT i = kSide; i-- > 0;)
        fan.push_back({{{i - 0.5f, 15.5f}, 1}});
    for (UINT y = 0; y < kSide; ++y) {
        line.push_back({{{y % 2 ? 15.0f : 0, float(y)}, 1}});
        line.push_back({{{y % 2 ? 0 : 15.0f, float(y)}, 1}});
    }
    std::vector<WORD> indices(strip.size());
    std::iota(indices.begin(), indices.end(), 0);

    Add();
    constexpr UINT kRounds = 7;
    for (const bool isIndexed : {false, true}) {
        for (const D3DPRIMITIVETYPE type :
            {D3DPT_TRIANGLESTRIP, D3DPT_TRIANGLEFAN, D3DPT_LINESTRIP}) {
            const bool isLine = type == D3DPT_LINESTRIP;
            const auto& vertices = isLine ? line : type == D3DPT_TRIANGLEFAN ? fan : strip;
            const UINT count = vertices.size() - (isLine ? 1 : 2);
            const uint64_t before = CountPackets();
            for (UINT round = 0; round < kRounds; ++round) {
                if (isIndexed)
                    device->DrawIndexedPrimitiveUP(type, count, indices, vertices);
                else
                    device->DrawPrimitiveUP(type, count, vertices);
            }
            // The pixel where a line is cut would be drawn twice.
            EXPECT_EQ(CountPackets() - before > kRounds, !isLine);
            EXPECT_THAT(All(), Each(kRounds)) << type << " " << isIndexed;
        }
    }
}

TEST_P(Streams, CutADrawThatNoBufferHolds) {
    std::vector<SLargeVertex> vertices;
    for (UINT i = 0; i < 40 * kSide * kSide; ++i)
        vertices.push_back({{PositionOf(i), 1}});
    Add();
    const uint64_t before = CountPackets();
    device->DrawPrimitiveUP(D3DPT_POINTLIST, vertices.size(), vertices);
    EXPECT_EQ(CountPackets() - before, 2u);
    EXPECT_THAT(All(), Each(40));
}

TEST_P(Streams, MakeDoWithASmallerBufferWhenMemoryIsShort) {
    std::vector<SLargeVertex> vertices;
    for (UINT i = 0; i < kSide * kSide; ++i)
        vertices.push_back({{PositionOf(i), 1}});
    kernel.FailCallback(1, sim::ECallback::Allocate, E_OUTOFMEMORY, 4);
    device->DrawPrimitiveUP(D3DPT_POINTLIST, vertices.size(), vertices);
    EXPECT_THAT(All(), Each(1));
}

TEST_P(Streams, GiveUpIdleBuffersWhenMemoryIsShort) {
    const std::vector<SPoint> points = Points(2);
    UseTwoStreams();
    SetStream(0, points, D3DDDIPOOL_VIDEOMEMORY);
    SetStream(1, std::array<D3DCOLOR, 2>{5, 6}, D3DDDIPOOL_SYSTEMMEM);
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 2);
    EXPECT_THAT(Drawn(), ElementsAre(5, 6));

    SetStream(0, points, D3DDDIPOOL_SYSTEMMEM);
    SetStream(1, std::array<D3DCOLOR, 2>{7, 8}, D3DDDIPOOL_VIDEOMEMORY);
    const size_t before = kernel.CountAllocations();
    kernel.FailCallback(1, sim::ECallback::Allocate, E_OUTOFMEMORY, 2);
    device->DrawPrimitive(D3DPT_POINTLIST, 0, 2);
    EXPECT_LE(kernel.CountAllocations(), before);
    EXPECT_THAT(Drawn(), ElementsAre(7, 8));
}

TEST_P(Streams, TakeNoMemoryForVerticesThatTheyDoNotHave) {
    UseTwoStreams();
    SetStream(0, Points(4), D3DDDIPOOL_SYSTEMMEM);
    SetStream(1, Points(4), D3DDDIPOOL_VIDEOMEMORY);
    for (const D3DDDI_POOL pool : kPools) {
        device->SetIndices(device->CreateIndexBuffer(std::array<UINT, 2>{0, 0xFFFFF}, 0, pool));
        const size_t before = kernel.CountAllocatedBytes();
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 0x100000, 0, 2);
        EXPECT_LT(kernel.CountAllocatedBytes(), before + 0x100000);
    }
}

TEST_P(Streams, DrawNoInstancesWithoutVertexShaders) {
    kernel.adapterBlock.SetBit(16, 6, false);
    SetUp();
    Add();
    SetStream(0, Points(1), D3DDDIPOOL_VIDEOMEMORY);
    device->SetIndices(device->CreateIndexBuffer(std::array<WORD, 2>{0, 0}));
    device->SetStreamSourceFreq(0, D3DSTREAMSOURCE_INDEXEDDATA | 3);
    device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 1, 0, 1);
    EXPECT_THAT(Drawn(), ElementsAre(1));
}

// A program may leave the count in force for what it draws next.
TEST_P(Streams, AreDrawnOnceWithoutInstanceData) {
    Add();
    device->SetStreamSourceFreq(0, D3DSTREAMSOURCE_INDEXEDDATA | 3);
    for (const D3DDDI_POOL pool : kPools) {
        SetStream(0, Points(2), pool);
        device->DrawPrimitive(D3DPT_POINTLIST, 0, 2);
        EXPECT_THAT(Drawn(), ElementsAre(1, 2));
        device->SetIndices(device->CreateIndexBuffer(std::array<WORD, 2>{0, 1}, 0, pool));
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 2, 0, 2);
        EXPECT_THAT(Drawn(), ElementsAre(1, 2));
    }
}

TEST_P(Streams, StepWithInstances) {
    UseVertexShader(R"(vs_2_0
        dcl_position v0
        dcl_color v1
        dcl_texcoord v2
        add oPos, v0, v2
        mov oD0, v1)");
    device->SetVertexDeclaration(
        device->CreateVertexDeclaration({{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITION, 0},
            {1, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_TEXCOORD, 0},
            {2, 0, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}}));
    // Two points side by side; each instance is a row lower.
    const SPosition pair[] = {{-0.5f, 0.75f}, {0.5f, 0.75f}};
    std::vector<SPosition> rows;
    for (int i = 0; i < 5; ++i)
        rows.push_back({0, i * -0.125f, 0, 0});
    device->SetIndices(device->CreateIndexBuffer(std::array<WORD, 2>{0, 1}));

    for (UINT pools = 0; pools < 8; ++pools) {
        SCOPED_TRACE(pools);
        SetStream(0, pair, kPools[pools & 1]);
        SetStream(1, rows, kPools[pools >> 1 & 1]);
        SetStream(2, std::array<D3DCOLOR, 3>{7, 8, 9}, kPools[pools >> 2]);
        device->SetStreamSourceFreq(0, D3DSTREAMSOURCE_INDEXEDDATA | 5);
        device->SetStreamSourceFreq(1, D3DSTREAMSOURCE_INSTANCEDATA | (pools & 1));
        device->SetStreamSourceFreq(2, D3DSTREAMSOURCE_INSTANCEDATA | 2);
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 2, 0, 2);
        EXPECT_THAT(Drawn(), ElementsAre(7, 7, 7, 7, 8, 8, 8, 8, 9, 9));

        // An offset moves the vertices, but not what each instance has.
        const D3DDDIARG_DRAWINDEXEDPRIMITIVE2 moved = {
            D3DPT_POINTLIST, -INT{sizeof(SPosition)}, 1, 2, 0, 2};
        const WORD indices[] = {1, 2};
        device->Call(&Funcs::pfnDrawIndexedPrimitive2, &moved, 2, indices, nullptr);
        EXPECT_THAT(Drawn(), ElementsAre(7, 7, 7, 7, 8, 8, 8, 8, 9, 9));

        // Without a count of instances they are ordinary streams.
        device->SetStreamSourceFreq(0, 1);
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 2, 0, 2);
        EXPECT_THAT(Drawn(), ElementsAre(7, 8));
    }
}

TEST_P(Streams, CutInstanceDataAtTheEndOfItsBuffer) {
    UseVertexShader(R"(vs_2_0
        dcl_position v0
        dcl_color v1
        dcl_texcoord v2
        add oPos, v0, v2
        mov oD0, v1)");
    device->SetVertexDeclaration(
        device->CreateVertexDeclaration({{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITION, 0},
            {1, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_TEXCOORD, 0},
            {2, 0, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}}));
    constexpr UINT kInstances = 39;
    std::vector<SLargeVertex> places;
    std::vector<D3DCOLOR> colours, expected;
    for (UINT i = 0; i < kInstances; ++i) {
        places.push_back({{{i % 8 * 0.125f, i / 8 * -0.125f, 0, 0}, 0}});
        colours.push_back(i + 1);
        expected.push_back(i / 5 + 1);
    }
    SetStream(0, std::array{SPosition{-0.5f, 0.75f}}, D3DDDIPOOL_VIDEOMEMORY);
    SetStream(1, places, D3DDDIPOOL_SYSTEMMEM);
    SetStream(2, colours, D3DDDIPOOL_VIDEOMEMORY);
    device->SetIndices(device->CreateIndexBuffer(std::array<WORD, 1>{0}));
    device->SetStreamSourceFreq(0, D3DSTREAMSOURCE_INDEXEDDATA | kInstances);
    device->SetStreamSourceFreq(1, D3DSTREAMSOURCE_INSTANCEDATA | 1);
    device->SetStreamSourceFreq(2, D3DSTREAMSOURCE_INSTANCEDATA | 5);
    for (int round = 0; round < 3; ++round) {
        device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, 0, 1, 0, 1);
        EXPECT_THAT(Drawn(), ElementsAreArray(expected)) << round;
    }
}

TEST_P(Streams, ShowOnlyTheFlaggedEdgesOfAClippedFan) {
    SetStream(0, std::array<SPoint, 4>{{{}, {{2, 2}, 1}, {{12, 2}, 1}, {{2, 12}, 1}}},
        D3DDDIPOOL_VIDEOMEMORY);
    const D3DDDIARG_DRAWPRIMITIVE fan = {D3DPT_TRIANGLEFAN, 1, 1};
    const UINT edges = 0b101;
    device->SetRenderState(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
    device->Call(&Funcs::pfnDrawPrimitive, &fan, &edges);
    EXPECT_THAT(
        (std::array{Pixel(7, 2), Pixel(2, 7), Pixel(7, 7), Pixel(4, 4)}), ElementsAre(1, 1, 0, 0));
    device->SetRenderState(D3DRS_FILLMODE, D3DFILL_SOLID);
    device->Call(&Funcs::pfnDrawPrimitive, &fan, &edges);
    EXPECT_EQ(Pixel(4, 4), 1u);
}

TEST_P(Streams, BringTenThousandDrawsThroughALaggingGpu) {
    kernel.execution = sim::EExecution::Lagging;
    Add();
    const uint64_t batches = kernel.Calls(sim::ECallback::Render);
    for (UINT i = 0; i < 40 * kSide * kSide; ++i) {
        // Some state with each, so that the heaps turn over too.
        device->SetRenderState(D3DRS_BLENDFACTOR, i);
        device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, std::array{SPoint{PositionOf(i), 1}});
    }
    EXPECT_THAT(All(), Each(40));
    EXPECT_GT(kernel.Calls(sim::ECallback::Render), batches + 4);
}

} // namespace
