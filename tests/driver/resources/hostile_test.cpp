// Whatever the entries are given, they neither crash nor have the GPU touch what it must not.
#include "driver/resources/random_test.h"
#include "simulator/system/host.h"

namespace {

// Drives the driver's resource entries with random, often invalid arguments while allocations and
// kernel callbacks fail now and then. For each seed the test creates six resources, then runs up
// to 80 steps, each making one lock or one fill, copy or mipmap call between two picked resources.
// Results of the calls are mostly ignored, since refusing bad input is as good as obeying it. Any
// failure that a step arms is disarmed before its flush.
class HostileCalls : public RandomResourceTest {
protected:
    // Mostly near a size, else far from it.
    UINT PickNumber(UINT size) {
        // Seven times in eight the number lies within 0..size, both ends included, so empty and
        // full ranges are common.
        if (Pick(8))
            return PickOf<UINT>({0, size, Pick(size + 1), Pick(size + 1)});
        // Just past the end, around the sign bit, and near the top of UINT, where adding a width
        // or an offset wraps to a small number.
        return PickOf<UINT>({size + 1, size + 3, 0x7FFFFFFF, 0x80000000, ~0u, ~0u - size});
    }
    D3DDDIBOX PickBox(const D3DDDI_SURFACEINFO& size) {
        if (Pick(3) == 0)
            return {0, 0, size.Width, size.Height, 0, size.Depth};
        // The braces select the overload of minmax that returns values; the one for two arguments
        // would return references to dead temporaries.
        const auto [left, right] = std::minmax({PickNumber(size.Width), PickNumber(size.Width)});
        const auto [top, bottom] = std::minmax({PickNumber(size.Height), PickNumber(size.Height)});
        const auto [front, back] = std::minmax({PickNumber(size.Depth), PickNumber(size.Depth)});
        // One box in twenty has its corners swapped on all three axes, so that right - left wraps.
        return Pick(20) ? D3DDDIBOX{left, top, right, bottom, front, back}
                        : D3DDDIBOX{right, top, left, bottom, back, front};
    }
    static RECT Flat(const D3DDDIBOX& box) {
        // Values from 0x80000000 up turn negative here, ~0u into -1, so rectangles also get
        // negative coordinates.
        return {LONG(box.Left), LONG(box.Top), LONG(box.Right), LONG(box.Bottom)};
    }

    // Returns null if the driver refuses the description; the caller then draws another.
    sim::SResource* TryToCreate(D3DDDIFORMAT format) {
        constexpr UINT kTarget = Usage::RenderTarget, kTexture = Usage::Texture;
        sim::SResourceDescription d = {format, 1 + Pick(20), 1 + Pick(20)};
        d.flags = PickOf<UINT>({0, 0, kTarget, kTexture, kTexture | kTarget,
            kTexture | Usage::CubeMap, kTexture | Usage::Volume, kTexture | Usage::AutogenMipmap,
            Usage::ZBuffer, Usage::ZBuffer | kTexture, Usage::Overlay, Usage::Primary,
            Usage::VertexBuffer, Usage::IndexBuffer});
        // Buffers drop the picked format and size: they are a single row of up to 500 bytes.
        if (d.flags & (Usage::VertexBuffer | Usage::IndexBuffer))
            d = {D3DDDIFMT_VERTEXDATA, 1 + Pick(500), 1, 1, 1, d.flags};
        if (d.flags & Usage::CubeMap)
            d.height = d.width;
        if (d.flags & Usage::Volume)
            d.depth = 1 + Pick(6);
        if (d.flags & kTexture && !(d.flags & Usage::AutogenMipmap))
            d.levels = Pick(7);
        // Compares for equality, so textures never get samples. This must come before sharing or
        // lock flags are added below. At least half the picks stay at 0 samples.
        if (d.flags == kTarget || d.flags == Usage::ZBuffer)
            d.samples = Pick(2) * Pick(9);
        // The runtime keeps only those planes in system memory that it knows.
        if (!Pick(3) && (!IsAmong(format, kPlanarVideo) || IsAmong(format, "NV12 YV12")) &&
            format != FourCc("400P"))
            d.pool = D3DDDIPOOL_SYSTEMMEM;
        else
            d.flags |= PickOf<UINT>({0, 0, 0, Usage::SharedResource, Usage::NotLockable});
        Note("create", NameOf(d.format), d.width, d.height, d.depth, d.levels, d.flags, d.samples,
            int(d.pool));
        try {
            return device->CreateResource(d);
        } catch (const sim::CCallFailed&) {
            return nullptr;
        }
    }

    // The first and the last byte that it hands out must be there.
    void TouchThroughLock(sim::SResource* resource, UINT index, const D3DDDIBOX& box) {
        D3DDDIARG_LOCK lock = {};
        lock.hResource = resource->handle;
        lock.SubResourceIndex = index;
        lock.Box = box;
        lock.Flags.Value = Pick(16) | PickOf<UINT>({0, LockFlags::AreaValid, LockFlags::BoxValid});
        Note("lock", resource, index, Flat(box), lock.Flags.Value);
        if (device->Call(&Funcs::pfnLock, &lock) != S_OK)
            return;
        // Only a lock without an area or box is sure to start at the subresource's first byte,
        // which the offset below counts from. The index is checked because ExtentOf needs a real
        // one.
        if (!(lock.Flags.Value & (LockFlags::AreaValid | LockFlags::BoxValid)) &&
            index < resource->subresources.size() &&
            resource->description.format != FourCc("NULL")) {
            const sim::SExtent extent = resource->ExtentOf(index);
            // Volatile keeps the compiler from dropping the read or the write. With 1 slice, 4
            // rows, a pitch of 64 and 16 bytes per row, the last byte is at 3 * 64 + 16 - 1 = 207.
            auto* bytes = static_cast<volatile BYTE*>(lock.pSurfData);
            bytes[0] = bytes[(extent.slices - 1) * lock.SlicePitch +
                             (extent.rows - 1) * lock.Pitch + extent.rowBytes - 1];
        }
        // Every lock that succeeded is undone, touched or not, so that later steps don't find the
        // resource still locked.
        const D3DDDIARG_UNLOCK unlock = {resource->handle, index, {}};
        device->Call(&Funcs::pfnUnlock, &unlock);
    }

    void Step(sim::SResource* source, sim::SResource* destination) {
        const auto pickIndex = [&](const sim::SResource* resource) {
            // Passes the last index as the size: with 6 subresources it gives 0 to 5, or else 6, 8
            // or a huge number.
            return Pick(2) ? 0 : PickNumber(resource->subresources.size() - 1);
        };
        // Clamps the index, so that even an invalid one yields a real size to build a box from.
        const auto sizeOf = [](const sim::SResource* resource, UINT index) {
            return resource
                ->subresources[std::min<size_t>(index, resource->subresources.size() - 1)];
        };
        const UINT from = pickIndex(source), to = pickIndex(destination);
        const D3DDDIBOX a = PickBox(sizeOf(source, from));
        // Half the time both boxes are equal, which asks for a copy without scaling, though the
        // box may not fit the destination.
        const D3DDDIBOX b = Pick(2) ? a : PickBox(sizeOf(destination, to));
        const auto call = [&]<class Arguments>(const char* name,
                              DdiFunction<const Arguments*> Funcs::*entry,
                              const std::type_identity_t<Arguments>& arguments) {
            Note(name, source, from, Flat(a), destination, to, Flat(b));
            device->Call(entry, &arguments);
        };
        const HANDLE read = source->handle, written = destination->handle;
        switch (Pick(12)) {
        case 0:
            return TouchThroughLock(source, from, a);
        case 1:
            return call("fill", &Funcs::pfnColorFill, {written, to, Flat(b), 0x80402010, 0});
        case 2:
            return call("depth fill", &Funcs::pfnDepthFill, {written, to, Flat(b), 0x1234});
        case 3:
            return call("texture blit", &Funcs::pfnTexBlt,
                {written, read, Pick(7), {LONG(b.Left), LONG(b.Top)}, Flat(a)});
        case 4:
            return call(
                "volume blit", &Funcs::pfnVolBlt, {written, read, b.Left, b.Top, b.Front, a});
        case 5:
            // For a swapped box the length wraps: left 10 and right 4 give 0xFFFFFFFA.
            return call("buffer blit", &Funcs::pfnBufBlt,
                {written, read, b.Left, {a.Left, a.Right - a.Left}});
        case 6:
            return call("generate", &Funcs::pfnGenerateMipSubLevels, {written, D3DDDITEXF_LINEAR});
        // Takes 7 to 11, so five steps in twelve are general blits.
        default:
            const UINT flags = Pick(2) * Pick(64);
            Note("flags", flags);
            return call(
                "blit", &Funcs::pfnBlt, {read, from, Flat(a), written, to, Flat(b), 0, {flags}});
        }
    }
};
ON_EACH_GENERATION(HostileCalls);

TEST_P(HostileCalls, HarmNothing) {
    ForEachSeed(10, [&] {
        kernel.execution = sim::EExecution::AtOnce;
        const auto pickFormat = [&] {
            return static_cast<D3DDDIFORMAT>(PickOf(adapter->Formats()).Format);
        };
        const std::vector<D3DDDIFORMAT> formats = {pickFormat(), pickFormat(), D3DDDIFMT_A8R8G8B8};
        std::vector<sim::SResource*> resources;
        while (resources.size() < 6) {
            // Index 0 comes up two times in three, so many resources share a format.
            if (sim::SResource* resource = TryToCreate(formats[Pick(2) * Pick(3)]))
                resources.push_back(resource);
        }
        for (int step = 0; step < 80 && !HasFailure(); ++step) {
            // A quarter of the steps arm a failing allocation, another quarter failing callbacks,
            // and half run undisturbed.
            if (!Pick(4))
                sim::FailAllocation(1 + Pick(10));
            else if (!Pick(3)) {
                const UINT count = 1 + Pick(2);
                const auto callback =
                    PickOf<ECallback>({ECallback::Allocate, ECallback::Lock, ECallback::Render});
                kernel.FailCallback(1 + Pick(2), callback, E_OUTOFMEMORY, count);
            }
            // Drawn in a statement of its own, because the order in which arguments are evaluated
            // is unspecified and a seed must replay the same steps everywhere.
            sim::SResource* const destination = PickOf(resources);
            Step(PickOf(resources), destination);
            // A step may end before its armed failure strikes; left armed, it would hit the flush
            // or a later step.
            sim::StopFailingAllocations();
            kernel.StopFailingCallbacks();
            device->Flush();
        }
    });
}

} // namespace
