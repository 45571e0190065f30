// Bytes of any format go by locks and copies between all kinds of resource that it is offered for.
#include <list>

#include "driver/resources/random_test.h"

namespace {

// Runs random locks, copies and checks on four resources and repeats each on plain byte arrays,
// which must stay equal to what the driver keeps. Step picks the work; Lock leaves parts open in
// the locks list, Unlock fills them with noise on both sides, and Copy does a blit and then the
// same by hand. ChooseFormat must come first, since places are counted in units of the format,
// such as a block of 4 by 4 texels, and become texels only for the driver. Open locks are closed
// before a copy, a check or a renewal touches what they hold.
class RandomCopies : public RandomResourceTest {
protected:
    struct SModel {
        sim::SResource* resource = nullptr;
        // One array for each subresource, laid out with the rowBytes that ExtentOf gives.
        std::vector<Bytes> contents;
    };
    // A subresource, in what is stored together.
    struct SGrid {
        // The address of the model tells whether two grids belong to the same resource, so this
        // has to refer to an element of models and not to a copy, save for the old contents in
        // Copy.
        SModel& model;
        UINT index;
        LONG columns, rows;

        // Counts in units: with 32 bytes a row and units of 8, the unit at (1, 2) starts at byte
        // 72. Nothing checks the range, so callers stay within columns and rows.
        BYTE* At(LONG x, LONG y, UINT unitSize) const {
            return &model.contents[index]
                                  [y * model.resource->ExtentOf(index).rowBytes + x * unitSize];
        }
        bool IsInSystemMemory() const { return !model.resource->systemMemory.empty(); }
        bool Has(LONG x, LONG y) const { return x >= 0 && y >= 0 && x < columns && y < rows; }
        // An odd column lies beside the grid.
        bool IsWhole(UINT unitSize) const {
            // A row of 10 bytes with units of 4 has two columns and two bytes left over, which no
            // area can name.
            return model.resource->ExtentOf(index).rowBytes % unitSize == 0;
        }
    };
    // A part that the program holds, and writes before it gives it back.
    struct SLock {
        // Right and bottom edges are exclusive, so parts that only touch, such as columns 0 to 4
        // and 4 to 8, don't meet.
        bool Meets(const SGrid& other, const RECT& r) const {
            return &grid.model == &other.model && grid.index == other.index &&
                   r.left < area.right && area.left < r.right && r.top < area.bottom &&
                   area.top < r.bottom;
        }

        SGrid grid;
        RECT area;
        // Kept as the driver filled it in: ForEachRow needs its pointer and pitch, and Unlock
        // needs its flags.
        D3DDDIARG_LOCK arguments;
    };

    void ChooseFormat() {
        // Planar formats are drawn again, because no single unit repeats through all their rows.
        do {
            format = PickOf(FormatsFor(FORMATOP_TEXTURE | FORMATOP_OFFSCREENPLAIN));
        } while (IsAmong(format, kPlanarVideo));
        const bool hasBlocks = IsAmong(format, "DXT1 DXT2 DXT3 DXT4 DXT5 ATI1 ATI2");
        unitWidth = hasBlocks ? 4 : IsAmong(format, kPackedVideo) ? 2 : 1;
        unitHeight = hasBlocks ? 4 : 1;
        // Measured as the row of a resource one unit wide, so it agrees with the rowBytes that
        // columns are counted from. A DXT1 block gives 8.
        unitSize = sim::SResource({format, UINT(unitWidth), 1}).ExtentOf(0).rowBytes;

        const std::pair<UINT, UINT> uses[] = {{FORMATOP_OFFSCREENPLAIN, 0},
            {FORMATOP_TEXTURE, Usage::Texture},
            {FORMATOP_CUBETEXTURE, Usage::Texture | Usage::CubeMap},
            {FORMATOP_OFFSCREEN_RENDERTARGET, Usage::RenderTarget},
            {FORMATOP_ZSTENCIL, Usage::ZBuffer}};
        kinds.clear();
        // Renew picks from these alone, so it asks for no use that the format isn't offered for.
        for (const auto& [operation, flags] : uses) {
            if (std::ranges::count(FormatsFor(operation), format))
                kinds.push_back(flags);
        }
    }

    void Renew(SModel& model) {
        // Has to come before the resource is destroyed, as open locks still refer to it and their
        // memory is written on unlocking.
        UnlockAllOf(model);
        if (model.resource)
            device->Destroy(model.resource);
        // At least one unit wide, and mostly small: with blocks, three in four are 4 to 23 texels
        // wide and the rest reach 153.
        sim::SResourceDescription d = {
            format, unitWidth + Pick(Pick(4) ? 20 : 150), 1 + Pick(Pick(4) ? 12 : 70)};
        d.flags = PickOf(kinds);
        // The faces of a cube are square, so this replaces both sizes.
        if (d.flags & Usage::CubeMap)
            d.width = d.height = 1 + Pick(40);
        if (d.flags & Usage::Texture)
            d.levels = Pick(2);
        if (!(d.flags & (Usage::RenderTarget | Usage::ZBuffer)) && !Pick(3))
            d.pool = D3DDDIPOOL_SYSTEMMEM;
        else if (!Pick(4))
            d.flags |= Usage::SharedResource;
        Note("create", NameOf(format), d.width, d.height, d.levels, d.flags, int(d.pool));
        model.resource = device->CreateResource(d);
        model.contents = FillWithNoise(model.resource);
    }

    SGrid PickGrid() {
        SModel& model = models[Pick(models.size())];
        // The first subresource is taken more than half the time, since a discard there can give
        // up all the others.
        const UINT index = Pick(2) ? 0 : Pick(model.contents.size());
        const sim::SExtent extent = model.resource->ExtentOf(index);
        return {model, index, LONG(extent.rowBytes / unitSize), LONG(extent.rows)};
    }
    // Block edges may pass the edge of the level: two columns of blocks end at texel 8 even if the
    // level is only 5 wide.
    RECT ToTexels(const RECT& units) const {
        return {units.left * unitWidth, units.top * unitHeight, units.right * unitWidth,
            units.bottom * unitHeight};
    }

    // Several at once, as long as they don't overlap.
    void Lock(const SGrid& grid) {
        const RECT area = PickArea(grid.columns, grid.rows);
        if (std::ranges::any_of(locks, [&](const SLock& lock) { return lock.Meets(grid, area); }))
            return;
        const UINT way = PickOf<UINT>({0, LockFlags::ReadOnly, LockFlags::WriteOnly,
            LockFlags::Discard, LockFlags::DoNotWait});
        // Without AreaValid the lock takes in the odd column as well, which Unlock wouldn't
        // rewrite. So it is left out only if the area is everything there is.
        const bool isWhole =
            area == RECT{0, 0, grid.columns, grid.rows} && grid.IsWhole(unitSize) && Pick(2);
        const bool isRefused = !Pick(6);
        Note("lock", grid.model.resource, grid.index, area, way, isWhole, isRefused);
        D3DDDIARG_LOCK lock = {};
        lock.hResource = grid.model.resource->handle;
        lock.SubResourceIndex = grid.index;
        lock.Area = ToTexels(area);
        lock.Flags.Value = way | (isWhole ? 0 : UINT{LockFlags::AreaValid});
        const sim::EExecution execution = kernel.execution;
        if (isRefused) {
            // Behind an open lock the driver then watches the GPU, which must go on by itself.
            kernel.Finish();
            kernel.execution = sim::EExecution::AtOnce;
            kernel.FailCallback(1, ECallback::Lock, E_FAIL);
        }
        const HRESULT result = device->Call(&Funcs::pfnLock, &lock);
        // Called after every lock, refused or not, so that a failure the driver never ran into
        // can't hit a later call.
        const bool hasFailed = kernel.StopFailingCallbacks();
        kernel.execution = execution;
        // Only the failed callback or a DoNotWait lock on a busy resource excuses a refusal.
        // Nothing enters the list then, so nothing gets unlocked later.
        if (result != S_OK) {
            Note("refused");
            EXPECT_TRUE(
                hasFailed || (way == LockFlags::DoNotWait && result == D3DERR_WASSTILLDRAWING));
            return;
        }
        // With the first subresource a program gives up them all, unless it still holds one.
        const bool isAlone = std::ranges::none_of(
            locks, [&](const SLock& other) { return &other.grid.model == &grid.model; });
        // Added only after isAlone is known, or the lock would find itself in the list.
        locks.push_back({grid, area, lock});
        // The other subresources now hold nothing known, so they get new noise on both sides. The
        // first gets its own in Unlock. After other discards the model still expects the bytes
        // outside the area to stay.
        if (way == LockFlags::Discard && isAlone && !grid.index &&
            area == RECT{0, 0, grid.columns, grid.rows}) {
            for (UINT i = 1; i < grid.model.contents.size(); ++i)
                device->Write(grid.model.resource,
                    grid.model.contents[i] = Noise(grid.model.contents[i].size()), i);
        }
        // Memory locked this way needn't show the old contents, so there is nothing to compare.
        if (way & (LockFlags::WriteOnly | LockFlags::Discard))
            return;
        ForEachRow(locks.back(), [&](BYTE* locked, BYTE* expected, size_t size) {
            EXPECT_TRUE(std::equal(locked, locked + size, expected));
        });
    }
    void Unlock(std::list<SLock>::iterator lock) {
        const SGrid& grid = lock->grid;
        Note("unlock", grid.model.resource, grid.index, lock->area);
        // Each lock that isn't read-only is rewritten in full. This makes the contents known again
        // after WriteOnly and Discard, which promised nothing.
        if (!(lock->arguments.Flags.Value & LockFlags::ReadOnly)) {
            ForEachRow(*lock, [&](BYTE* locked, BYTE* expected, size_t size) {
                std::ranges::copy(Noise(size), expected);
                std::copy_n(expected, size, locked);
            });
        }
        device->Unlock(grid.model.resource, grid.index);
        // Must be last, because grid refers into the element that goes away here.
        locks.erase(lock);
    }
    template <class Work>
    void ForEachRow(const SLock& lock, Work work) {
        // The locked pointer stands at the area's corner, but the model counts from the
        // subresource's. For an area with top 3, row 5 is two pitches into the lock and still row
        // 5 of the model.
        for (LONG y = lock.area.top; y < lock.area.bottom; ++y) {
            work(static_cast<BYTE*>(lock.arguments.pSurfData) +
                     (y - lock.area.top) * lock.arguments.Pitch,
                lock.grid.At(lock.area.left, y, unitSize),
                (lock.area.right - lock.area.left) * unitSize);
        }
    }
    template <class Predicate>
    void UnlockIf(Predicate isMeant) {
        for (auto lock = locks.begin(); lock != locks.end();) {
            // Taken beforehand, because Unlock erases the element. In a list the other iterators
            // stay valid.
            const auto next = std::next(lock);
            if (isMeant(lock->grid))
                Unlock(lock);
            lock = next;
        }
    }
    void UnlockAllOf(const SModel& model) {
        UnlockIf([&](const SGrid& grid) { return &grid.model == &model; });
    }

    // A texel that is there, of a format that keeps all its bits.
    struct SKey {
        UINT flags = 0;
        uint32_t texel = 0;

        // A source key holds back texels equal to it, while a destination key lets through only
        // where the old texel equals it. If the source texel matches its key, memcmp gives 0, the
        // comparison is true == false, and nothing is copied.
        bool LetsPass(const BYTE* from, const BYTE* to, UINT unitSize) const {
            const bool isOfSource = flags & D3DDDI_BLTFLAGS::SrcColorKey;
            return !flags ||
                   isOfSource == (std::memcmp(isOfSource ? from : to, &texel, unitSize) != 0);
        }
    };
    SKey PickKey(const BYTE* from, const BYTE* to) {
        constexpr D3DDDIFORMAT kFormats[] = {D3DDDIFMT_A8R8G8B8, D3DDDIFMT_R5G6B5,
            D3DDDIFMT_A1R5G5B5, D3DDDIFMT_A4R4G4B4, D3DDDIFMT_L8, D3DDDIFMT_A8L8, D3DDDIFMT_A4L4};
        SKey key;
        if (!std::ranges::count(kFormats, format) || Pick(2))
            return key;
        const bool isOfSource = Pick(2);
        key.flags = isOfSource ? D3DDDI_BLTFLAGS::SrcColorKey : D3DDDI_BLTFLAGS::DstColorKey;
        // Taken from a texel that exists, so the key has something to match. The formats above
        // have at most 4 bytes a texel, and the bytes a smaller one leaves stay zero.
        std::memcpy(&key.texel, isOfSource ? from : to, unitSize);
        return key;
    }

    void Copy(const SGrid& source, const SGrid& destination) {
        // Sized by the smaller grid in each direction, so the part fits in both and nothing is
        // stretched.
        const RECT size = PickArea(
            std::min(source.columns, destination.columns), std::min(source.rows, destination.rows));
        const LONG width = size.right - size.left, height = size.bottom - size.top;
        RECT from = PickPlace(width, height, source.columns, source.rows);
        RECT to = PickPlace(width, height, destination.columns, destination.rows);
        // Comes before the key is picked, since unlocking puts new noise into the contents that
        // the key is read from. Locks on other subresources stay open.
        UnlockIf([&](const SGrid& grid) {
            return (&grid.model == &source.model && grid.index == source.index) ||
                   (&grid.model == &destination.model && grid.index == destination.index);
        });
        // Read while both places still lie within their grids; once shifted, their corners may be
        // outside the arrays.
        const SKey key = PickKey(source.At(from.left, from.top, unitSize),
            destination.At(to.right - 1, to.bottom - 1, unitSize));
        // Shifted parts may hang over an edge and get clipped. With an odd column the driver would
        // clip further out than the grid does, so they stay inside there.
        if (source.IsWhole(unitSize) && destination.IsWhole(unitSize)) {
            from = PickShifted(from);
            to = PickShifted(to);
        }
        Note("copy", source.model.resource, source.index, from, destination.model.resource,
            destination.index, to, key.flags, key.texel);
        const D3DDDIARG_BLT blt = {source.model.resource->handle, source.index, ToTexels(from),
            destination.model.resource->handle, destination.index, ToTexels(to), key.texel,
            {key.flags}};
        const HRESULT result = device->Call(&Funcs::pfnBlt, &blt);
        // Neither faces nor what has a name for a format can be scrolled.
        if (result == E_INVALIDARG && &source.model == &destination.model &&
            source.index == destination.index &&
            ((format > 0xFF && unitHeight == 1) ||
                source.model.resource->description.flags & Usage::CubeMap))
            return;
        ASSERT_EQ(result, S_OK);
        // Source and destination may be the same subresource and overlap. Reading from a copy
        // keeps a texel that was just written from being copied on, as when a picture moves right
        // by one.
        SModel before = source.model;
        const SGrid old = {before, source.index, source.columns, source.rows};
        for (LONG i = 0; i < width * height; ++i) {
            const LONG x = i % width, y = i / width;
            // Clipped in pairs: if from.left is -1, the first column of the destination part stays
            // as it was, and the others don't move up.
            if (!source.Has(from.left + x, from.top + y) ||
                !destination.Has(to.left + x, to.top + y))
                continue;
            const BYTE* texel = old.At(from.left + x, from.top + y, unitSize);
            BYTE* place = destination.At(to.left + x, to.top + y, unitSize);
            if (key.LetsPass(texel, place, unitSize))
                std::copy_n(texel, unitSize, place);
        }
    }

    void Check(const SModel& model) {
        // Closing the locks may write noise to both sides, so it comes before the contents are
        // read back.
        UnlockAllOf(model);
        Note("check", model.resource);
        const std::vector<Bytes> found = Contents(model.resource);
        for (size_t i = 0; i < found.size(); ++i)
            ASSERT_TRUE(found[i] == model.contents[i]) << "subresource " << i;
    }

    // Of 16 numbers, 0 renews, 1 checks, 2 to 5 lock, 6 and 7 unlock and the rest copy. One whose
    // condition fails goes on to the next: 3 on a resource in system memory unlocks something, or
    // copies if no lock is open. A small level can have no whole unit, and then offers no area to
    // pick.
    void Step() {
        const SGrid grid = PickGrid(), other = PickGrid();
        const UINT step = Pick(16);
        if (step == 0)
            Renew(grid.model);
        else if (step == 1)
            Check(grid.model);
        else if (step < 6 && grid.columns && !grid.IsInSystemMemory())
            Lock(grid);
        else if (step < 8 && !locks.empty())
            Unlock(std::next(locks.begin(), Pick(locks.size())));
        else if (grid.columns && other.columns &&
                 !(grid.IsInSystemMemory() && other.IsInSystemMemory()))
            Copy(grid, other);
    }

    D3DDDIFORMAT format;
    LONG unitWidth, unitHeight;
    UINT unitSize;
    std::vector<UINT> kinds;
    std::array<SModel, 4> models;
    // A list, because SGrid holds a reference and can't be assigned, which erasing from a vector
    // needs.
    std::list<SLock> locks;
};
ON_EACH_GENERATION(RandomCopies);

TEST_P(RandomCopies, KeepEveryByte) {
    ForEachSeed(8, [&] {
        ChooseFormat();
        // Emptied first, so Renew doesn't destroy a resource left from the seed before.
        for (SModel& model : models)
            Renew(model = {});
        for (int step = 0; step < 30 && !HasFailure(); ++step)
            Step();
        for (const SModel& model : models)
            Check(model);
    });
}

} // namespace
