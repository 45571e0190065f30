// Bytes of any format go by locks and copies between all kinds of resource that it is offered for.
#include "driver/resources/random_test.h"

namespace {

class RandomCopies : public RandomResourceTest {
protected:
    struct SModel {
        sim::SResource* resource = nullptr;
        std::vector<Bytes> contents;
    };
    // A subresource, in what is stored together.
    struct SGrid {
        SModel& model;
        UINT index;
        LONG columns, rows;

        BYTE* At(LONG x, LONG y, UINT unitSize) const {
            return &model.contents[index]
                                  [y * model.resource->ExtentOf(index).rowBytes + x * unitSize];
        }
        bool IsInSystemMemory() const { return !model.resource->systemMemory.empty(); }
    };

    void ChooseFormat() {
        do {
            format = PickOf(FormatsFor(FORMATOP_TEXTURE | FORMATOP_OFFSCREENPLAIN));
        } while (IsAmong(format, kPlanarVideo));
        const bool hasBlocks = IsAmong(format, "DXT1 DXT2 DXT3 DXT4 DXT5 ATI1 ATI2");
        unitWidth = hasBlocks ? 4 : IsAmong(format, kPackedVideo) ? 2 : 1;
        unitHeight = hasBlocks ? 4 : 1;
        unitSize = sim::SResource({format, UINT(unitWidth), 1}).ExtentOf(0).rowBytes;

        const std::pair<UINT, UINT> uses[] = {{FORMATOP_OFFSCREENPLAIN, 0},
            {FORMATOP_TEXTURE, Usage::Texture},
            {FORMATOP_CUBETEXTURE, Usage::Texture | Usage::CubeMap},
            {FORMATOP_OFFSCREEN_RENDERTARGET, Usage::RenderTarget},
            {FORMATOP_ZSTENCIL, Usage::ZBuffer}};
        kinds.clear();
        for (const auto& [operation, flags] : uses) {
            if (std::ranges::count(FormatsFor(operation), format))
                kinds.push_back(flags);
        }
    }

    void Renew(SModel& model) {
        if (model.resource)
            device->Destroy(model.resource);
        sim::SResourceDescription d = {
            format, unitWidth + Pick(Pick(4) ? 20 : 150), 1 + Pick(Pick(4) ? 12 : 70)};
        d.flags = PickOf(kinds);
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
        const UINT index = Pick(2) ? 0 : Pick(model.contents.size());
        const sim::SExtent extent = model.resource->ExtentOf(index);
        return {model, index, LONG(extent.rowBytes / unitSize), LONG(extent.rows)};
    }
    RECT ToTexels(const RECT& units) const {
        return {units.left * unitWidth, units.top * unitHeight, units.right * unitWidth,
            units.bottom * unitHeight};
    }

    void WriteArea(const SGrid& grid) {
        const RECT area = PickArea(grid.columns, grid.rows);
        Note("lock", grid.model.resource, grid.index, area);
        D3DDDIARG_LOCK lock = {};
        lock.hResource = grid.model.resource->handle;
        lock.SubResourceIndex = grid.index;
        lock.Area = ToTexels(area);
        lock.Flags.Value = LockFlags::AreaValid | (Pick(2) ? UINT{LockFlags::WriteOnly} : 0);
        ASSERT_EQ(device->Call(&Funcs::pfnLock, &lock), S_OK);
        for (LONG y = area.top; y < area.bottom; ++y) {
            const Bytes row = Noise((area.right - area.left) * unitSize);
            std::ranges::copy(
                row, static_cast<BYTE*>(lock.pSurfData) + (y - area.top) * lock.Pitch);
            std::ranges::copy(row, grid.At(area.left, y, unitSize));
        }
        device->Unlock(grid.model.resource, grid.index);
    }

    // A texel that is there, of a format that keeps all its bits.
    struct SKey {
        UINT flags = 0;
        uint32_t texel = 0;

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
        std::memcpy(&key.texel, isOfSource ? from : to, unitSize);
        return key;
    }

    void Copy(const SGrid& source, const SGrid& destination) {
        const RECT size = PickArea(
            std::min(source.columns, destination.columns), std::min(source.rows, destination.rows));
        const LONG width = size.right - size.left, height = size.bottom - size.top;
        const RECT from = PickPlace(width, height, source.columns, source.rows);
        const RECT to = PickPlace(width, height, destination.columns, destination.rows);
        const SKey key = PickKey(source.At(from.left, from.top, unitSize),
            destination.At(to.right - 1, to.bottom - 1, unitSize));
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
        SModel before = source.model;
        const SGrid old = {before, source.index, source.columns, source.rows};
        for (LONG i = 0; i < width * height; ++i) {
            const LONG x = i % width, y = i / width;
            const BYTE* texel = old.At(from.left + x, from.top + y, unitSize);
            BYTE* place = destination.At(to.left + x, to.top + y, unitSize);
            if (key.LetsPass(texel, place, unitSize))
                std::copy_n(texel, unitSize, place);
        }
    }

    void Check(const SModel& model) {
        Note("check", model.resource);
        const std::vector<Bytes> found = Contents(model.resource);
        for (size_t i = 0; i < found.size(); ++i)
            ASSERT_TRUE(found[i] == model.contents[i]) << "subresource " << i;
    }

    void Step() {
        const SGrid grid = PickGrid(), other = PickGrid();
        const UINT step = Pick(12);
        if (step == 0)
            Renew(grid.model);
        else if (step == 1)
            Check(grid.model);
        else if (step < 4 && grid.columns && !grid.IsInSystemMemory())
            WriteArea(grid);
        else if (grid.columns && other.columns &&
                 !(grid.IsInSystemMemory() && other.IsInSystemMemory()))
            Copy(grid, other);
    }

    D3DDDIFORMAT format;
    LONG unitWidth, unitHeight;
    UINT unitSize;
    std::vector<UINT> kinds;
    std::array<SModel, 4> models;
};
ON_EACH_GENERATION(RandomCopies);

TEST_P(RandomCopies, KeepEveryByte) {
    ForEachSeed(8, [&] {
        ChooseFormat();
        for (SModel& model : models)
            Renew(model = {});
        for (int step = 0; step < 30 && !HasFailure(); ++step)
            Step();
        for (const SModel& model : models)
            Check(model);
    });
}

} // namespace
