/*
 * These tests issue queries around draws and compare the answers with what the draws must have
 * produced. With lagging execution a query passes through three stages, recorded, submitted by a
 * flush and executed by the simulated kernel's Finish, and the tests poll between them. Others
 * take the answer through QueryResult, or lock a surface that stands for a query. Adapter bits are
 * set before Reopen, so that the new device is made with them.
 */
#include "simulator/system/host.h"
#include "support/driver/driver_test.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;

class Queries : public DeviceTest {
protected:
    // S_FALSE means that the answer is not there yet. The call passes no size, so Value must have
    // room for all that the query writes.
    template <class Value>
    HRESULT Poll(HANDLE query, Value& value) {
        const D3DDDIARG_GETQUERYDATA arguments = {query, &value};
        return device->Call(&Funcs::pfnGetQueryData, &arguments);
    }
    // The array reference takes exactly four characters and the closing zero, so a code of another
    // length does not compile.
    HANDLE CreateToolQuery(const char (&type)[5]) {
        return device->CreateQuery(D3DDDIQUERYTYPE(FourCc(type)));
    }
    // Turns the exception of a failed lock into its result. After S_OK the surface stays locked
    // and the caller must unlock it; after a failure there is nothing to unlock. Without a place
    // and a size nothing is copied.
    HRESULT TryLock(sim::SResource* surface, UINT flags, void* answer = nullptr, size_t size = 0) {
        try {
            const sim::SLocked locked = device->Lock(surface, 0, flags);
            std::copy_n(locked.bytes, size, static_cast<BYTE*>(answer));
            return S_OK;
        } catch (const sim::CCallFailed& failure) {
            return failure.result;
        }
    }
};
ON_EACH_GENERATION(Queries);

// The first poll finds the event merely recorded, the second finds it submitted but not executed.
// The second turn uses the same query again, which must not give the answer of the first.
TEST_P(Queries, AnEventIsThereOnlyWhenTheGpuHasPassedIt) {
    kernel.execution = sim::EExecution::Lagging;
    const HANDLE event = device->CreateQuery(D3DDDIQUERYTYPE_EVENT);
    for (int turn = 0; turn < 2; ++turn) {
        DrawQuad();
        device->EndQuery(event);
        BOOL isThere = 0;
        EXPECT_EQ(Poll(event, isThere), S_FALSE);
        device->Flush();
        EXPECT_EQ(Poll(event, isThere), S_FALSE);
        kernel.Finish();
        EXPECT_EQ(Poll(event, isThere), S_OK);
        EXPECT_EQ(isThere, 1);
    }
}

// Programs wait in a loop that asks for no data.
TEST_P(Queries, TellWithoutAPlaceForTheAnswerWhetherItIsThere) {
    kernel.execution = sim::EExecution::Lagging;
    for (const D3DDDIQUERYTYPE type : {D3DDDIQUERYTYPE_EVENT, D3DDDIQUERYTYPE_OCCLUSION}) {
        const HANDLE query = device->CreateQuery(type);
        const D3DDDIARG_GETQUERYDATA arguments = {query, nullptr};
        device->BeginQuery(query);
        DrawQuad();
        device->EndQuery(query);
        device->Flush();
        // Asking without a place must not use up the answer, as the Poll after it still has to get
        // it.
        EXPECT_EQ(device->Call(&Funcs::pfnGetQueryData, &arguments), S_FALSE);
        kernel.Finish();
        EXPECT_EQ(device->Call(&Funcs::pfnGetQueryData, &arguments), S_OK);
        UINT answer = 0;
        EXPECT_EQ(Poll(query, answer), S_OK);
        EXPECT_EQ(answer, type == D3DDDIQUERYTYPE_EVENT ? 1 : kSide * kSide);
    }
}

// The outer query counts 60 samples of the first quad, 10 rows of the 6 columns that the nearer
// strip leaves free, and the 6 of the inner one. The copy, the clear and the draws outside the
// queries add none.
TEST_P(Queries, OcclusionCountsWhatTheProgramDrawsAndPassesTheDepthTest) {
    sim::SResource* other = device->CreateRenderTarget(kSide, kSide);
    const HANDLE outer = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
    const HANDLE inner = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
    device->SetRenderState(D3DRS_ZENABLE, 1);
    DrawQuad(0, 0.25f, {0, 0, 4, kSide});

    device->BeginQuery(outer);
    DrawQuad(0, 0.5f, {0, 0, 10, 10});
    device->Flush();
    device->Blt(target, other);
    device->BeginQuery(inner);
    // Puts the depth back to 1 in this square. Without it the next quad, at 0.75, would fail
    // behind the strip at 0.25.
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF123456, 1, 0, {{1, 1, 9, 9}});
    DrawQuad(0, 0.75f, {1, 1, 4, 3});
    device->EndQuery(inner);
    device->EndQuery(outer);
    DrawQuad(0, 0);

    EXPECT_EQ(device->QueryResult<UINT>(inner), 6u);
    EXPECT_EQ(device->QueryResult<UINT>(outer), 66u);
}

// Neighbouring queries draw 1, 2 or 3 pixels, so an answer read from the place of a neighbour
// shows up as a wrong number.
TEST_P(Queries, ManyOfThemFillSeveralBatchesAndPages) {
    std::vector<HANDLE> queries;
    for (LONG i = 0; i < 600; ++i) {
        queries.push_back(device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION));
        device->BeginQuery(queries.back());
        DrawQuad(0, 0.5f, {0, 0, 1 + i % 3, 1});
        device->EndQuery(queries.back());
    }
    EXPECT_GT(kernel.Calls(sim::ECallback::Render), 1u);
    for (UINT i = 0; i < queries.size(); ++i)
        ASSERT_EQ(device->QueryResult<UINT>(queries[i]), 1 + i % 3) << i;
}

// Draws go on, and the runtime refuses a batch now and then: at the beginning of a query, at its
// end, between the two, or before there was any other.
TEST_P(Queries, EndThoughTheirBatchIsLost) {
    // The number is that of the refused batch: 1 holds the beginnings, 2 a draw between, 3 the
    // ends, and 0 means that none is refused.
    for (const int lost : {1, 2, 3, 0}) {
        for (const bool isFirst : {true, false}) {
            Reopen();
            kernel.execution = sim::EExecution::Lagging;
            device->SetRenderState(D3DRS_ZENABLE, 0);
            if (!isFirst)
                device->Flush();
            const HANDLE event = device->CreateQuery(D3DDDIQUERYTYPE_EVENT);
            const HANDLE stamp = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMP);
            const HANDLE count = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
            const HANDLE rate = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMPDISJOINT);
            const HANDLE later = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
            // StopFailingCallbacks tells whether the failure was met, so this also proves that the
            // flush really had a batch to submit.
            const auto submit = [&](bool isLost) {
                if (isLost)
                    kernel.FailCallback(1, sim::ECallback::Render, E_OUTOFMEMORY);
                device->Call(&Funcs::pfnFlush);
                EXPECT_EQ(kernel.StopFailingCallbacks(), isLost);
            };
            device->BeginQuery(rate);
            device->BeginQuery(count);
            DrawQuad();
            submit(lost == 1);
            DrawQuad();
            submit(lost == 2);
            DrawQuad();
            // The disjoint query ends last, so that the time stamp lies within it and its answer
            // can speak for the stamp.
            for (const HANDLE query : {event, stamp, count, rate})
                device->EndQuery(query);
            submit(lost == 3);

            kernel.Finish();
            uint64_t answer = 0;
            EXPECT_EQ(Poll(event, answer), S_OK) << lost;
            EXPECT_EQ(Poll(stamp, answer), S_OK) << lost;
            BOOL isDisjoint = FALSE;
            EXPECT_EQ(Poll(rate, isDisjoint), S_OK) << lost;
            EXPECT_EQ(isDisjoint, lost != 0) << "the stamp may be an older one";
            UINT samples = 0;
            EXPECT_EQ(Poll(count, samples), S_OK) << lost;
            // With a lost batch the true count is unknown, and the largest number stands for it.
            // Otherwise three full quads count, since the depth test is off.
            EXPECT_EQ(samples, lost ? UINT_MAX : 3 * kSide * kSide) << lost;

            // The next round, and other queries, know nothing of it.
            for (const HANDLE query : {count, later}) {
                device->BeginQuery(query);
                DrawQuad();
                device->EndQuery(query);
                EXPECT_EQ(device->QueryResult<UINT>(query), kSide * kSide) << lost;
            }
        }
    }
}

TEST_P(Queries, TimeRunsForwardAtAKnownRate) {
    for (const bool hasShortStamps : {false, true}) {
        kernel.adapterBlock.SetBit(34, 14, hasShortStamps);
        Reopen();
        const HANDLE disjoint = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMPDISJOINT);
        const HANDLE frequency = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMPFREQ);
        const HANDLE before = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMP);
        const HANDLE after = device->CreateQuery(D3DDDIQUERYTYPE_TIMESTAMP);
        // The clock stands where the test puts it, so the difference does not depend on how fast
        // the test runs.
        sim::StopClock(1000);
        device->BeginQuery(disjoint);
        device->EndQuery(before);
        DrawQuad();
        sim::StopClock(2000);
        device->EndQuery(after);
        device->EndQuery(frequency);
        device->EndQuery(disjoint);

        const auto first = device->QueryResult<uint64_t>(before);
        // The subtraction is unsigned: a second stamp before the first would wrap to a huge number
        // and fail the upper bound.
        EXPECT_THAT(device->QueryResult<uint64_t>(after) - first,
            testing::AllOf(testing::Gt(0u), testing::Lt(10000u)));
        EXPECT_EQ(device->QueryResult<uint64_t>(frequency), 12'500'000u);
        EXPECT_EQ(device->QueryResult<BOOL>(disjoint), 0);
    }
}

TEST_P(Queries, TheVertexCacheAnswersWithoutBeingIssued) {
    std::array<DWORD, 4> cache{};
    EXPECT_EQ(Poll(device->CreateQuery(D3DDDIQUERYTYPE_VCACHE), cache), S_OK);
    EXPECT_THAT(cache, testing::ElementsAre(FourCc("CACH"), 1, 32, 16));
}

TEST_P(Queries, WhatIsNotOfferedIsRefused) {
    // The second is offered only to a process that may be measured.
    for (const UINT type : {13u, UINT(FourCc("KVXG")), 0u}) {
        D3DDDIARG_CREATEQUERY arguments = {D3DDDIQUERYTYPE(type), nullptr};
        EXPECT_EQ(device->Call(&Funcs::pfnCreateQuery, &arguments), E_OUTOFMEMORY) << type;
    }
    // An issue whose flags name neither the beginning nor the end.
    const D3DDDIARG_ISSUEQUERY neither = {device->CreateQuery(D3DDDIQUERYTYPE_EVENT), {0}};
    EXPECT_EQ(device->Call(&Funcs::pfnIssueQuery, &neither), E_OUTOFMEMORY);
}

TEST_P(Queries, EveryQueryOfTheToolsEndsWithinItsSize) {
    const struct {
        char type[5];
        size_t size;
    } kQueries[] = {{"KVXP", 64}, {"QMXP", 64}, {"KX01", 384}, {"KV03", 384}, {"QW02", 536},
        {"KXKI", 24}, {"KXOC", 64}, {"HLOC", 64}};
    for (const auto& [type, size] : kQueries) {
        const HANDLE query = CreateToolQuery(type);
        device->BeginQuery(query);
        DrawQuad();
        device->EndQuery(query);
        device->Flush();
        // Just as large as the listed size, because the driver is told no size and must keep to
        // it.
        std::vector<BYTE> answer(size);
        EXPECT_EQ(Poll(query, answer[0]), S_OK) << type;
    }
}

TEST_P(Queries, AToolReadsThePipelinesStatisticsThroughASurface) {
    const auto create = [&](UINT width) {
        return device->CreateResource({.format = FourCc("QMXP"),
            .width = width,
            .height = 2,
            .flags = D3DDDI_RESOURCEFLAGS::Texture});
    };
    EXPECT_THROW(create(16), sim::CCallFailed);
    sim::SResource* surface = create(32);

    DrawQuad();
    // The read-only lock begins the measurement and its unlock ends it. So the quad before it is
    // left out and two remain, with 4 vertices and 2 triangles each.
    ASSERT_EQ(TryLock(surface, D3DDDI_LOCKFLAGS::ReadOnly), S_OK);
    DrawQuad();
    DrawQuad();
    device->Unlock(surface);
    std::array<uint64_t, 8> statistics{};
    // The end is recorded but not yet submitted. The lock fails at once instead of waiting, and
    // works after the flush.
    EXPECT_EQ(TryLock(surface, 0), D3DERR_WASSTILLDRAWING);
    device->Flush();
    ASSERT_EQ(TryLock(surface, 0, &statistics, sizeof statistics), S_OK);
    device->Unlock(surface);
    EXPECT_EQ(statistics[0], 8u); // vertices
    EXPECT_EQ(statistics[1], 4u); // triangles
}

} // namespace
