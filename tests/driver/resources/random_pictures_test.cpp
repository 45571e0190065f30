// Everything that writes a picture, followed by everything that reads one, on all kinds of surface.
#include "driver/resources/random_test.h"

namespace {

// Operations are done twice, once by the driver on a resource and once on the plain images of an
// SModel, and Check compares the two. Where a refused call leaves contents unknown, Overwrite
// brings both together again, so that the walk can go on after a failure.
class RandomPictures : public RandomResourceTest {
protected:
    using BltFlags = D3DDDI_BLTFLAGS;

    struct SModel {
        bool Has(UINT flags) const { return resource->description.flags & flags; }
        bool IsInSystemMemory() const { return !resource->systemMemory.empty(); }

        sim::SResource* resource = nullptr;
        // One for each subresource and in the same order, so that the index of an SPart serves
        // both the driver and the model.
        std::vector<sim::SImage> images;
        // Of the levels that the runtime cannot name, once they have been generated.
        std::optional<D3DCOLOR> smallerLevels;
    };
    struct SPart {
        sim::SImage& Image() const { return model->images[index]; }

        SModel* model = nullptr;
        UINT index = 0;
    };

    // Few, so that clears repeat and keys match; the first three can be cleared to fast.
    D3DCOLOR PickColour() {
        return PickOf<D3DCOLOR>({0, 0xFFFFFFFF, 0xFF00FF00, 0x80123456, 0xFF654321});
    }
    SPart PickPart() {
        SModel& model = models[Pick(models.size())];
        return {&model, Pick(2) ? 0 : Pick(model.images.size())};
    }
    RECT PickAreaOf(const SPart& part) { return PickArea(part.Image().width, part.Image().height); }

    static bool Has(const sim::SImage& image, LONG x, LONG y) {
        return x >= 0 && y >= 0 && x < LONG(image.width) && y < LONG(image.height);
    }
    // The area may hang over the edges. Only pixels inside are visited, but the colour function
    // gets its place counted from the unclipped corner: with area.left = -3 the first visited
    // pixel has x = 0 and asks for column 3. It also gets the old pixel, which it can answer to
    // leave things as they are.
    template <class Colour>
    static void Paint(const SPart& part, const RECT& area, Colour colour) {
        sim::SImage& image = part.Image();
        for (LONG y = std::max(area.top, 0); y < std::min<LONG>(area.bottom, image.height); ++y) {
            for (LONG x = std::max(area.left, 0); x < std::min<LONG>(area.right, image.width);
                 ++x) {
                D3DCOLOR& pixel = image.pixels[y * image.width + x];
                pixel = colour(x - area.left, y - area.top, pixel);
            }
        }
    }
    static void PaintPlain(const SPart& part, const RECT& area, D3DCOLOR colour) {
        Paint(part, area, [&](LONG, LONG, D3DCOLOR) { return colour; });
    }

    void Renew(SModel& model) {
        // Without a target Step does not clear or draw, so nothing follows this pointer to images
        // that are about to be replaced.
        if (drawnInto.model == &model)
            drawnInto = {};
        if (texture == &model)
            device->SetTexture(0, nullptr), texture = nullptr;
        if (model.resource)
            Try([&] { device->Destroy(model.resource); });
        constexpr UINT kTarget = Usage::RenderTarget, kTexture = Usage::Texture;
        sim::SResourceDescription d = {
            .width = PickOf<UINT>({1, 7, 16, 35}), .height = PickOf<UINT>({1, 4, 13, 34})};
        d.flags = PickOf<UINT>(
            {0, kTarget, kTarget, kTarget | Usage::Primary, kTexture, kTexture | Usage::Dynamic,
                kTexture | Usage::Dynamic | Usage::CubeMap, kTexture | kTarget,
                kTexture | kTarget | Usage::AutogenMipmap, kTexture | kTarget | Usage::CubeMap});
        if (d.flags & Usage::CubeMap)
            d.height = d.width;
        if (d.flags & kTexture)
            d.levels = Pick(2);
        // At most one of the three is chosen: samples only for targets that are no textures,
        // system memory only for what is no target, sharing for one in five of those left.
        if (d.flags & kTarget && !(d.flags & kTexture) && Pick(2))
            d.samples = PickOf<UINT>({1, 4});
        else if (!(d.flags & kTarget) && !Pick(2))
            d.pool = D3DDDIPOOL_SYSTEMMEM;
        else if (!Pick(5))
            d.flags |= Usage::SharedResource;

        model = {};
        Note("create");
        while (!Try([&] { model.resource = device->CreateResource(d); })) {
        }
        Note("created", model.resource);
        for (const D3DDDI_SURFACEINFO& surface : model.resource->subresources) {
            model.images.push_back({surface.Width, surface.Height,
                std::vector<uint32_t>(surface.Width * surface.Height)});
        }
        // Some are drawn into as the first thing.
        if (Pick(2))
            Bind({&model, 0});
        // The images begin as zeros, which says nothing about a new resource, so both sides are
        // given known contents before anything is compared.
        for (UINT index = 0; index < model.images.size(); ++index)
            Overwrite({&model, index});
    }

    void Write(const SPart& part) {
        if (part.model->resource->description.samples)
            return;
        const UINT flags =
            part.model->Has(Usage::Dynamic) && Pick(2) ? UINT{LockFlags::Discard} : 0;
        Note("write", part.model->resource, part.index, flags);
        sim::SImage& image = part.Image();
        sim::SLocked locked;
        // A refused lock must change nothing, so the model stays as it is and a later Check would
        // show a difference.
        if (!Try([&] { locked = device->Lock(part.model->resource, part.index, flags); }))
            return;
        const auto forEachRow = [&](auto work) {
            for (UINT y = 0; y < image.height; ++y) {
                work(reinterpret_cast<D3DCOLOR*>(locked.bytes + y * locked.pitch),
                    &image.pixels[y * image.width]);
            }
        };
        // A plain lock has to show what earlier work, perhaps still queued, has drawn. After a
        // discard the old contents are undefined, so there is nothing to compare.
        if (!flags) {
            forEachRow([&](const D3DCOLOR* found, const D3DCOLOR* expected) {
                EXPECT_TRUE(std::equal(found, found + image.width, expected)) << "locked";
            });
        }
        std::ranges::generate(image.pixels, [&] { return PickColour(); });
        forEachRow([&](D3DCOLOR* found, const D3DCOLOR* expected) {
            std::copy_n(expected, image.width, found);
        });
        if (!Try([&] { device->Unlock(part.model->resource, part.index); }))
            Overwrite(part);
        // That gave up all the others.
        for (UINT i = 1; flags && !part.index && i < part.model->images.size(); ++i)
            Overwrite({part.model, i});
    }
    // Nothing is refused meanwhile.
    void Overwrite(const SPart& part) {
        // This is the way back from a failure, so it must not meet one itself. The old setting is
        // put back at the end, as the seed may go on with refusals.
        const bool metRefusals = std::exchange(meetsRefusals, false);
        const RECT whole = {0, 0, LONG(part.Image().width), LONG(part.Image().height)};
        // FillArea does nothing in system memory, so there the resource is given the model's
        // pixels; elsewhere a new colour goes into both.
        if (part.model->IsInSystemMemory())
            device->Write(part.model->resource, part.Image().pixels, part.index);
        else
            FillArea(part, whole);
        meetsRefusals = metRefusals;
    }

    void FillArea(const SPart& part, const RECT& area) {
        if (part.model->IsInSystemMemory())
            return;
        const D3DCOLOR colour = PickColour();
        Note("fill", part.model->resource, part.index, area, colour);
        if (Try([&] { return Fill(part.model->resource, area, colour, part.index); }))
            PaintPlain(part, area, colour);
        else
            Overwrite(part);
    }

    // All levels in one call, from system memory or from the first.
    void FillLevels(SModel& model) {
        if (!model.Has(Usage::Texture) || model.IsInSystemMemory())
            return;
        Note("fill levels", model.resource);
        const bool generates = model.Has(Usage::AutogenMipmap);
        sim::SResource* source = InSystemMemory(model.resource->description);
        const D3DCOLOR colour = PickColour();
        for (UINT index = 0; index < model.images.size(); ++index) {
            std::vector<uint32_t>& pixels = model.images[index].pixels;
            // Generated levels are averages of the first, and with a single colour the average is
            // that colour whatever the filter does. Otherwise each level gets its own mixture of
            // colours, so that a mixed up level shows.
            std::ranges::generate(pixels, [&] { return generates ? colour : PickColour(); });
            if (!generates)
                device->Write(source, pixels, index);
        }
        model.smallerLevels.reset();
        if (generates) {
            EXPECT_EQ(Fill(model.resource, Whole(model.resource), colour), S_OK);
        }
        const bool isFilled = Try([&] {
            generates ? device->GenerateMipSubLevels(model.resource)
                      : device->UpdateTexture(source, model.resource);
        });
        device->Destroy(source);
        // Only a generation that succeeded makes the smaller levels known, and a texture of one
        // pixel has none. The model keeps the colour through later writes to the first level,
        // until the next FillLevels or Renew.
        if (generates && isFilled && model.images[0].pixels.size() > 1)
            model.smallerLevels = colour;
        for (UINT index = 0; !isFilled && index < model.images.size(); ++index)
            Overwrite({&model, index});
    }

    void Blit(const SPart& source, const SPart& destination) {
        // A copy, as source and destination can be the same image and Paint would then read what
        // it has just written.
        const sim::SImage before = source.Image();
        const sim::SImage& after = destination.Image();
        // So many texels become so many pixels. Where the first number is odd, no pixel's middle
        // lies between two texels.
        struct SScale {
            LONG texels = 1, pixels = 1;
            // Takes the middle of the pixel, pixel + 1/2, to texels and rounds down. With 3 texels
            // for 2 pixels, pixel 0 gives 1 * 3 / 4 = 0, pixel 1 gives 3 * 3 / 4 = 2 and pixel 2
            // gives 5 * 3 / 4 = 3.
            LONG Find(LONG pixel) const { return (2 * pixel + 1) * texels / (2 * pixels); }
        };
        SScale scale =
            Pick(3) ? SScale{} : PickOf<SScale>({{1, 2}, {1, 3}, {3, 1}, {3, 2}, {5, 4}});
        // Sizes are picked in whole units of the scale, so that the ratio stays exact. At 3 to 2,
        // 16 texels and 35 pixels leave min(5, 17) = 5 units, at most 15 texels onto 10 pixels.
        // Where not even one unit fits, the scale falls back to 1 to 1.
        const auto count = [&](LONG texels, LONG pixels) {
            return std::min(texels / scale.texels, pixels / scale.pixels);
        };
        if (!count(before.width, after.width) || !count(before.height, after.height))
            scale = {};
        const RECT size =
            PickArea(count(before.width, after.width), count(before.height, after.height));
        const LONG width = size.right - size.left, height = size.bottom - size.top;
        const RECT from = PickShifted(
            PickPlace(width * scale.texels, height * scale.texels, before.width, before.height));
        const RECT to = PickShifted(
            PickPlace(width * scale.pixels, height * scale.pixels, after.width, after.height));
        const UINT flags = BltFlags::Point |
                           PickOf<UINT>({0, 0, 0, BltFlags::MirrorLeftRight, BltFlags::MirrorUpDown,
                               BltFlags::SrcColorKey, BltFlags::DstColorKey});
        const D3DCOLOR key = PickColour();
        if ((source.model->IsInSystemMemory() && destination.model->IsInSystemMemory()) ||
            (source.model == destination.model && source.index == destination.index &&
                source.model->Has(Usage::CubeMap)))
            return;

        Note("blit", source.model->resource, source.index, from, destination.model->resource,
            destination.index, to, flags, key);
        const D3DDDIARG_BLT blt = {source.model->resource->handle, source.index, from,
            destination.model->resource->handle, destination.index, to, key, {flags}};
        if (!Try([&] { return device->Call(&Funcs::pfnBlt, &blt); }))
            return Overwrite(destination);
        Paint(destination, to, [&](LONG x, LONG y, D3DCOLOR old) {
            // Mirroring counts back from the last texel of the unclipped rectangle: with from.left
            // = 2 and from.right = 6 an unscaled blit fills column 0 from texel 5. A part that
            // hangs over an edge thus does not move the axis.
            const LONG column = flags & BltFlags::MirrorLeftRight ? from.right - 1 - scale.Find(x)
                                                                  : from.left + scale.Find(x);
            const LONG row = flags & BltFlags::MirrorUpDown ? from.bottom - 1 - scale.Find(y)
                                                            : from.top + scale.Find(y);
            if (!Has(before, column, row))
                return old;
            const D3DCOLOR colour = before.At(column, row);
            // The source key leaves out texels that equal it, while the destination key writes
            // only onto pixels that equal it.
            const bool isLeftOut = (flags & BltFlags::SrcColorKey && colour == key) ||
                                   (flags & BltFlags::DstColorKey && old != key);
            return isLeftOut ? old : colour;
        });
    }

    void Bind(const SPart& part) {
        Note("bind", part.model->resource, part.index);
        if (part.model->Has(Usage::RenderTarget)) {
            Try([&] { device->SetRenderTarget(0, part.model->resource, part.index); });
            drawnInto = part;
        } else if (CanBeSampled(*part.model)) {
            UseTexture(part.model);
        }
    }
    static bool CanBeSampled(const SModel& model) {
        return model.Has(Usage::Texture) && !model.Has(Usage::CubeMap) && !model.IsInSystemMemory();
    }
    void UseTexture(SModel* model) {
        texture = model;
        device->SetTexture(0, model ? model->resource : nullptr);
    }

    void Clear() {
        std::vector<RECT> areas;
        // So many may fill a batch.
        for (UINT count = meetsRefusals ? 1 + Pick(2) * Pick(30) : 1; count; --count)
            areas.push_back(PickAreaOf(drawnInto));
        const D3DCOLOR colour = PickColour();
        Note("clear", areas.size(), areas[0], colour);
        if (!Try([&] { device->Clear(D3DCLEAR_TARGET, colour, 1, 0, areas); }))
            return Overwrite(drawnInto);
        for (const RECT& area : areas)
            PaintPlain(drawnInto, area, colour);
    }

    // What a draw writes may stay bound for reading, and one level may be made from another.
    void Draw(const SPart& other) {
        if (CanBeSampled(*other.model))
            UseTexture(other.model);
        const bool isSmaller = texture && texture->smallerLevels && texture != drawnInto.model;
        const UINT level = isSmaller ? 1 + Pick(3) : texture ? Pick(texture->images.size()) : 0;
        // A level must not be read while it is drawn into. Another level of the same texture may:
        // with level 0 as the target, level 1 can still be the source.
        const bool reads = texture && Pick(4) &&
                           !(texture == drawnInto.model &&
                               (drawnInto.index == level || texture->Has(Usage::CubeMap)));
        device->SetTextureStageState(0, D3DTSS_COLOROP, reads ? D3DTOP_SELECTARG1 : D3DTOP_DISABLE);
        RECT area = PickAreaOf(drawnInto);
        if (!reads) {
            const D3DCOLOR colour = PickColour();
            Note("draw", area, colour);
            return TryToDraw(colour, area, [&] { PaintPlain(drawnInto, area, colour); });
        }
        // The quad gets the size of the picture it reads, one pixel for each texel, so the
        // expectation needs no filtering. For generated levels it has the size of the first level,
        // all in the known colour.
        sim::SImage texels = texture->images[isSmaller ? 0 : level];
        if (isSmaller)
            std::ranges::fill(texels.pixels, *texture->smallerLevels);
        area.right = area.left + texels.width;
        area.bottom = area.top + texels.height;
        Note("draw", area, texture->resource, level);
        // Odd sizes halve to less than a half, which would count as part of the next level.
        device->SetTextureStageState(0, D3DTSS_MIPFILTER, D3DDDITEXF_POINT);
        // Level 2 of a width of 7 is 1 wide, and log2(7 / 1) = 2.81 would round to level 3; less
        // 0.5 it is 2.31 and rounds to 2. The state holds a UINT, so the float is passed as its
        // bits.
        device->SetTextureStageState(0, D3DTSS_MIPMAPLODBIAS, std::bit_cast<UINT>(-0.5f));
        device->SetTextureStageState(0, D3DTSS_MAXMIPLEVEL, level);
        TryToDraw(0, area, [&] {
            Paint(drawnInto, area, [&](LONG x, LONG y, D3DCOLOR) { return texels.At(x, y); });
        });
    }
    // Draws answer nobody: after a refusal one may be left out, but not come out wrong.
    template <class Expect>
    void TryToDraw(D3DCOLOR colour, const RECT& area, Expect paint) {
        const sim::SImage before = drawnInto.Image();
        EXPECT_TRUE(Try([&] { DrawQuad(colour, 0.5f, area); }));
        paint();
        // Either the whole draw or none of it may be found. If the target still equals the copy,
        // the model goes back to it; anything in between stays a difference for Check to report.
        if (hasMetRefusal &&
            device->ReadPixels(drawnInto.model->resource, drawnInto.index).pixels == before.pixels)
            drawnInto.Image() = before;
    }

    void LoseWork(const SPart& other) {
        // One saved image is enough, as Clear and Draw write to the current target only. Textures
        // that Draw binds meanwhile stay bound after the batch is lost.
        const sim::SImage before = drawnInto.Image();
        LoseBatch([&] {
            for (UINT count = 1 + Pick(3); count; --count)
                Pick(2) ? Clear() : Draw(other);
        });
        drawnInto.Image() = before;
    }

    void Check(const SPart& part) {
        const bool presents = !part.model->Has(Usage::Texture) && Pick(2);
        Note(presents ? "present" : "read", part.model->resource, part.index);
        sim::SImage found;
        if (!Try([&] {
                found = presents ? device->Present(part.model->resource)
                                 : device->ReadPixels(part.model->resource, part.index);
            }))
            return;
        const auto [expected, other] = std::ranges::mismatch(part.Image().pixels, found.pixels);
        const auto at = other - found.pixels.begin();
        EXPECT_TRUE(other == found.pixels.end())
            << "at " << at % found.width << "," << at / found.width << std::hex << ": " << *other
            << " for " << *expected;
    }

    void Step() {
        const SPart part = drawnInto.model && !Pick(4) ? drawnInto : PickPart();
        // Of 20 numbers, 0 renews, 1 and 2 check, 3 and 4 write, 5 and 6 fill, 7 to 10 blit and 11
        // and 12 bind. The rest clear up to 15 and draw from 16, with a batch lost now and then
        // when refusals are on.
        const UINT step = Pick(20);
        if (step == 0)
            Renew(*part.model);
        else if (step < 3)
            Check(part);
        else if (step < 5)
            Write(part);
        else if (step < 7)
            Pick(3) ? FillArea(part, PickShifted(PickAreaOf(part))) : FillLevels(*part.model);
        else if (step < 11)
            Pick(2) ? Blit(part, PickPart()) : Blit(PickPart(), part);
        else if (step < 13 || !drawnInto.model)
            Bind(part);
        else if (meetsRefusals && !Pick(6))
            LoseWork(part);
        else
            step < 16 ? Clear() : Draw(part);
    }

    // The other two members point into this array, whose elements therefore keep their places;
    // Renew replaces them where they are.
    std::array<SModel, 5> models;
    SPart drawnInto;
    SModel* texture = nullptr;
};
ON_EACH_GENERATION(RandomPictures);

TEST_P(RandomPictures, AreThoseOfAPlainModel) {
    ForEachSeed(5, [&] {
        // Targets of many sizes and sample counts follow, which one depth surface could not fit.
        device->SetDepthStencil(nullptr);
        drawnInto = {};
        texture = nullptr;
        // Emptied first, so that Renew does not hand a resource of the previous seed's device to
        // the new one.
        for (SModel& model : models)
            Renew(model = {});
        for (int step = 0; step < 60 && !HasFailure(); ++step)
            Step();
        for (SModel& model : models) {
            for (UINT index = 0; index < model.images.size() && !HasFailure(); ++index)
                Check({&model, index});
        }
    });
}

} // namespace
