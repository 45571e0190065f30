// The runtime makes a program's calls on a thread of its own, while the program goes on to fill its
// dynamic buffers and to ask for the answers of queries.
#include <deque>

#include "driver/resources/random_test.h"
#include "simulator/runtime/worker.h"

namespace {

// Drives a device from two sides. The test body writes dynamic buffers and polls queries through
// the worker, while the device calls it queues run in their order. Put keeps the promise that
// makes this legal: an append takes a slot which no earlier write since the last discard has used,
// so a queued draw still finds its data.
class TwoThreads : public RandomResourceTest {
protected:
    // So few slots that a buffer is full after four writes and must be discarded often.
    static constexpr UINT kSlots = 4;

    struct SBuffer {
        sim::SResource* resource = nullptr;
        // Slots below this one have been written since the last discard. A start at kSlots makes
        // the first Put discard.
        UINT firstFreeSlot = 0;
    };
    struct SQuery {
        HANDLE handle = nullptr;
        UINT expectedSamples = 0;
    };

    // So many discards in each of some frames let the buffer's ring grow.
    void GrowRing(const SBuffer& buffer) {
        constexpr UINT kFrames = 18, kDiscardsInAFrame = 6;
        for (UINT discard = 0; discard < kFrames * kDiscardsInAFrame; ++discard) {
            device->Lock(buffer.resource, 0, LockFlags::Discard);
            device->Unlock(buffer.resource);
            // Presents after discards 0, 6, 12 and so on, 18 times in all for 108 discards.
            if (discard % kDiscardsInAFrame == 0)
                device->Present(target);
        }
    }

    // Answers the slot that has the value for the calls which are queued next.
    template <class Value>
    UINT Put(sim::CWorker& worker, SBuffer& buffer, const Value& value) {
        // A full buffer has no choice. Pick is asked only when there is room, and its zero then
        // makes an early discard.
        const bool discards = buffer.firstFreeSlot == kSlots || !Pick(3);
        const UINT slot = discards ? 0 : buffer.firstFreeSlot;
        const bool hasWaited =
            !worker.Write(buffer.resource, discards ? LockFlags::Discard : LockFlags::NoOverwrite,
                slot * sizeof value, std::array{value});
        Note(discards ? "discard" : "append", buffer.resource, slot, hasWaited ? "late" : "");
        buffer.firstFreeSlot = slot + 1;
        return slot;
    }
};
ON_EACH_GENERATION(TwoThreads);

TEST_P(TwoThreads, EachDrawSeesWhatWasWrittenForIt) {
    constexpr UINT kDrawsInAFrame = 8;
    ForEachSeed(3, [&] {
        SBuffer vertices = {
            device->CreateVertexBuffer(std::array<SVertex, kSlots>{}, Usage::Dynamic), kSlots};
        SBuffer indices = {
            device->CreateIndexBuffer(std::array<uint16_t, kSlots>{}, Usage::Dynamic), kSlots};
        for (const SBuffer& buffer : {vertices, indices}) {
            if (Pick(2))
                GrowRing(buffer);
        }
        SetVertexFormat();
        device->SetStreamSource(0, vertices.resource, 0, sizeof(SVertex));
        device->SetIndices(indices.resource);
        std::deque<SQuery> queries;
        // Each query covers one frame of eight points. The number of pixels must be a multiple of
        // eight, or the last frame would find no query left.
        for (UINT i = 0; i < kSide * kSide / kDrawsInAFrame; ++i)
            queries.push_back({device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION), kDrawsInAFrame});

        sim::CWorker worker(*device, kernel);
        std::deque<SQuery> asked;
        // Only the oldest query is asked, and it stays in the queue until its answer is there.
        const auto poll = [&] {
            const auto samples = worker.PollQuery<UINT>(asked.front().handle);
            if (!samples)
                return false;
            EXPECT_EQ(*samples, asked.front().expectedSamples);
            asked.pop_front();
            return true;
        };
        for (UINT pixel = 0; pixel < kSide * kSide; ++pixel) {
            if (pixel % kDrawsInAFrame == 0)
                worker.Queue([&, query = queries.front().handle] { device->BeginQuery(query); });
            // The colour carries the pixel's number, so a draw that reads another slot's vertex
            // shows in the image. With a side of 8, pixel 9 would lie at (1, 1) with colour
            // 0xFF000009.
            const SVertex point = {
                float(pixel % kSide), float(pixel / kSide), 0.5f, 1, 0xFF000000 + pixel, 0, 0, 0};
            // What is thrown away at once nobody sees.
            if (!Pick(4))
                Put(worker, vertices, SVertex{});
            const UINT vertex = Put(worker, vertices, point);
            if (Pick(3)) {
                const UINT index = Put(worker, indices, uint16_t(vertex));
                // The slots are captured by value, since the locals are gone or changed when the
                // call runs.
                worker.Queue([&, vertex, index] {
                    device->DrawIndexedPrimitive(D3DPT_POINTLIST, 0, vertex, 1, index, 1);
                });
            } else {
                worker.Queue([&, vertex] { device->DrawPrimitive(D3DPT_POINTLIST, vertex, 1); });
            }
            if (pixel % kDrawsInAFrame == kDrawsInAFrame - 1) {
                worker.EndQuery(queries.front().handle);
                asked.push_back(queries.front());
                queries.pop_front();
                worker.Queue([&] { device->Present(target); });
            }
            if (!asked.empty())
                poll();
        }
        // The queued calls must have been made before the flush, and the kernel must finish before
        // each remaining poll can be required to succeed.
        worker.Finish();
        device->Flush();
        kernel.Finish();
        while (!asked.empty())
            ASSERT_TRUE(poll());
        const sim::SImage image = Pixels();
        for (UINT pixel = 0; pixel < kSide * kSide; ++pixel)
            ASSERT_EQ(image.pixels[pixel], 0xFF000000 + pixel);
    });
}

} // namespace
