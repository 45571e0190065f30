// Dynamic vertices and indices are rewritten in every way between draws that the GPU runs late.
#include "driver/resources/random_test.h"

namespace {

// Draws one point for each pixel of the target, each from a vertex and often an index that Put has
// just written into a small dynamic buffer, and compares the image only at the end. Put picks how
// a value gets in: a waiting lock, a blit, an append or a discard. What carries over between calls
// is firstFreeSlot, which keeps an append away from slots that queued draws may still read. A
// write that reaches an earlier draw, or misses its own, shows as a pixel of the wrong colour.
class RandomBuffers : public RandomResourceTest {
protected:
    static constexpr UINT kSlots = 8;

    struct SBuffer {
        sim::SResource* resource = nullptr;
        // Beyond this one no draw has read it since it was last discarded or waited for.
        UINT firstFreeSlot = 0;
    };

    // A refused asynchronous lock falls back to an ordinary one with the matching flag, so the
    // value gets written either way. A discarding lock may be given other memory, which hCookie
    // stands for; the rename comes after the unlock and makes that memory the buffer's.
    void WriteAsynchronously(SBuffer& buffer, UINT flags, UINT offset, sim::SBytes bytes) {
        D3DDDIARG_LOCKASYNC lock = {};
        lock.hResource = buffer.resource->handle;
        lock.Range = {offset, UINT(bytes.size())};
        lock.Flags.Value = flags | D3DDDI_LOCKASYNCFLAGS::RangeValid;
        const bool discards = flags & D3DDDI_LOCKASYNCFLAGS::Discard;
        if (device->Call(&Funcs::pfnLockAsync, &lock) != S_OK)
            return WriteLocked(
                buffer, discards ? LockFlags::Discard : LockFlags::NoOverwrite, offset, bytes);
        std::ranges::copy(bytes, static_cast<BYTE*>(lock.pSurfData));
        const D3DDDIARG_UNLOCKASYNC unlock = {lock.hResource, 0, {}};
        EXPECT_EQ(device->Call(&Funcs::pfnUnlockAsync, &unlock), S_OK);
        const D3DDDIARG_RENAME rename = {lock.hResource, 0, lock.hCookie};
        EXPECT_TRUE(!discards || device->Call(&Funcs::pfnRename, &rename) == S_OK);
    }
    void WriteLocked(SBuffer& buffer, UINT flags, UINT offset, sim::SBytes bytes) {
        // The lock covers the whole buffer, so the offset is added here: an index in slot 3 goes
        // to byte 6.
        std::ranges::copy(bytes, device->Lock(buffer.resource, 0, flags).bytes + offset);
        device->Unlock(buffer.resource);
    }
    void WriteByBlit(SBuffer& buffer, UINT offset, sim::SBytes bytes) {
        // The source holds the value alone, so the copied range starts at 0 while the offset
        // counts only in the destination.
        sim::SResource* source = device->CreateVertexBuffer(bytes, 0, D3DDDIPOOL_SYSTEMMEM);
        const D3DDDIARG_BUFFERBLT blt = {
            buffer.resource->handle, source->handle, offset, {0, UINT(bytes.size())}};
        EXPECT_EQ(device->Call(&Funcs::pfnBufBlt, &blt), S_OK);
        device->Destroy(source);
    }

    // Answers the slot that has the value now.
    template <class Value>
    UINT Put(SBuffer& buffer, const Value& value) {
        enum { kWait, kBlit, kAppend, kDiscard };
        // Waiting is rare, one in 30, as it lets the GPU catch up. Otherwise 1 + Pick(5) gives 1
        // to 5 and the cap turns 3, 4 and 5 into kDiscard, so discards are three times as likely
        // as blits or appends.
        UINT way = std::min<UINT>(Pick(30) ? 1 + Pick(5) : 0, kDiscard);
        if (way == kAppend && buffer.firstFreeSlot == kSlots)
            way = kDiscard;
        // Only an append must avoid used slots. The other ways may hit one that a queued draw
        // still reads, and the driver has to keep the old value for that draw.
        const UINT slot = way == kAppend ? buffer.firstFreeSlot : Pick(kSlots);
        const UINT offset = slot * sizeof value;
        const bool isAsynchronous = way >= kAppend && !Pick(3);
        // Another lock may be open meanwhile, and have waited for nothing.
        const UINT outer = way == kBlit ? 0
                                        : PickOf<UINT>({0, 0, LockFlags::NoOverwrite,
                                              LockFlags::ReadOnly, LockFlags::Discard});
        Note("write", buffer.resource, way, slot, isAsynchronous, outer);
        const std::array values = {value};
        if (outer)
            device->Lock(buffer.resource, 0, outer);
        if (way == kBlit)
            WriteByBlit(buffer, offset, values);
        else if (isAsynchronous)
            WriteAsynchronously(buffer,
                way == kAppend ? D3DDDI_LOCKASYNCFLAGS::NoOverwrite
                               : D3DDDI_LOCKASYNCFLAGS::Discard,
                offset, values);
        else
            WriteLocked(buffer,
                way == kWait ? 0
                             : UINT{way == kAppend ? LockFlags::NoOverwrite : LockFlags::Discard},
                offset, values);
        if (outer)
            device->Unlock(buffer.resource);
        // A blit frees nothing, so the mark can only rise: from 3, a blit to slot 5 makes it 6 and
        // one to slot 1 leaves it. After a wait or a discard it starts again just behind the slot
        // written.
        buffer.firstFreeSlot = std::max(way == kBlit ? buffer.firstFreeSlot : 0, slot + 1);
        return slot;
    }
};
ON_EACH_GENERATION(RandomBuffers);

TEST_P(RandomBuffers, EachDrawSeesWhatWasWrittenForIt) {
    ForEachSeed(2, [&] {
        SBuffer vertices = {
            device->CreateVertexBuffer(std::array<SVertex, kSlots>{}, Usage::Dynamic)};
        SBuffer indices = {
            device->CreateIndexBuffer(std::array<uint16_t, kSlots>{}, Usage::Dynamic)};
        SetVertexFormat();
        // Bound once for all draws, so a discard has to take effect without the buffer being bound
        // again.
        device->SetStreamSource(0, vertices.resource, 0, sizeof(SVertex));
        device->SetIndices(indices.resource);
        sim::SResource* shown = device->CreateRenderTarget(1, 1);
        for (UINT pixel = 0; pixel < kSide * kSide; ++pixel) {
            // The colour holds the pixel's number, so a wrong pixel also tells which draw's vertex
            // it got.
            const UINT vertex = Put(vertices, SVertex{float(pixel % kSide), float(pixel / kSide),
                                                  0.5f, 1, 0xFF000000 + pixel, 0, 0, 0});
            // Put answers the slot of the index, which is the draw's start index, while the index
            // stored there names the vertex's slot.
            if (Pick(4))
                device->DrawIndexedPrimitive(
                    D3DPT_POINTLIST, 0, vertex, 1, Put(indices, uint16_t(vertex)), 1);
            else
                device->DrawPrimitive(D3DPT_POINTLIST, vertex, 1);
            // Enough frames for the rings to grow.
            if (!Pick(8))
                Pick(8) ? void(device->Present(shown)) : device->Flush();
        }
        const sim::SImage image = Pixels();
        for (UINT pixel = 0; pixel < kSide * kSide; ++pixel)
            ASSERT_EQ(image.pixels[pixel], 0xFF000000 + pixel);
    });
}

} // namespace
