/*
 * Asks for surfaces that differ in a few fields from a plain 256 x 256 texture, and checks which
 * generations accept them. Check runs each case on each generation: it sets up the platform,
 * applies the change, and compares whether a record came back with whether the generation code has
 * reached the case's first one. The last test instead demands that large buffers succeed on each
 * generation.
 */
#include "surface_layout/validation.h"

#include <functional>

#include "surface_layout/layout_fixture.h"

namespace {

struct SDescriptionCase {
    const char* name;
    std::function<void(SarqResCreateParams&)> change;
    // The first generation code that accepts the description; 0 accepts always, kNever never.
    uint32_t from;
};

constexpr uint32_t kAlways = 0;
// Lies above the generation codes, so the comparison in Check doesn't hold for any of them.
constexpr uint32_t kNever = UINT32_MAX;

class ValidationTest : public LayoutTest {
protected:
    template <size_t Count>
    static void Check(const SDescriptionCase (&cases)[Count]) {
        for (const uint32_t generation : kGenerations) {
            SetUpPlatform(generation);
            for (const SDescriptionCase& row : cases) {
                SarqResCreateParams params = Texture(256, 256);
                row.change(params);
                // Rests on codes that rise with the hardware and on support that is kept once
                // gained. A description accepted only by old generations can't be written as a
                // case.
                EXPECT_EQ(Create(params) != nullptr, generation >= row.from)
                    << row.name << ", generation code " << generation;
            }
        }
    }
};

// The array size counts cubes, not faces: 341 cubes are 2046 faces and 342 are 2052, on either
// side of 2048.
void MakeCube(SarqResCreateParams& params, uint32_t width, uint32_t height, uint32_t cubes) {
    params.type = SarqType::Cube;
    params.width = width;
    params.height = height;
    params.arraySize = cubes;
}

// Replaces the use by that of a render target, so a case that wants another one has to set it
// after this call.
void MakeMultisampled(SarqResCreateParams& params, uint32_t samples, uint32_t format) {
    params.flags.usage = SarqUsage::kRenderTarget;
    params.samples = samples;
    params.format = format;
}

TEST_F(ValidationTest, PlatformDecidesWhatItHolds) {
    using Params = SarqResCreateParams;
    // The limit on levels belongs to the generation, not to the size of the texture: LOD 14 is
    // accepted from generation 7 on, although 256 x 256 pixels are down to one at level 8.
    static const SDescriptionCase kCases[] = {
        {"plain texture", [](Params&) {}, kAlways},
        {"no format", [](Params& p) { p.format = SarqFormat::kNone; }, kNever},
        {"format without pixels", [](Params& p) { p.format = SarqFormat::kWithoutPixels; }, kNever},
        {"format past the table", [](Params& p) { p.format = SarqFormat::kCount; }, kNever},
        {"format of generation 7", [](Params& p) { p.format = SarqFormat::kPlanar411; },
            Dovr3D::kGeneration7},
        {"no tiling asked for", [](Params& p) { p.flags.placement = 0; }, kNever},
        {"no use", [](Params& p) { p.flags.usage = 0; }, kNever},
        {"aperture and local memory",
            [](Params& p) {
                // Added to the tilings that the texture already asks for, so it is the pair of
                // memories that gets refused.
                p.flags.placement |= SarqPlacement::kAperture | SarqPlacement::kLocalMemory;
            },
            kNever},
        {"presentable", [](Params& p) { p.flags.usage |= SarqUsage::kPresentable; }, kAlways},
        {"plain size presented",
            [](Params& p) {
                // The use is that of the case before, which is accepted, so the refusal comes from
                // the format alone.
                p.flags.usage |= SarqUsage::kPresentable;
                p.format = SarqFormat::kPlain32;
            },
            kNever},
        {"stereo", [](Params& p) { p.flags.usage |= SarqUsage::kStereo; }, Dovr3D::kGeneration6},
        {"primary without flip chain", [](Params& p) { p.type = SarqType::Primary; }, kNever},
        {"primary",
            [](Params& p) {
                p.type = SarqType::Primary;
                p.flags.usage = SarqUsage::kFlipChain;
            },
            kAlways},
        {"overlay in a flip chain",
            [](Params& p) { p.flags.usage |= SarqUsage::kFlipChain | SarqUsage::kOverlay; },
            kNever},
        {"X-tiled depth",
            [](Params& p) {
                // Replaces the whole placement, so X is the only tiling on offer and there is no
                // other to fall back on.
                p.flags = {SarqPlacement::kTileX, SarqUsage::kDepth, 0};
            },
            kNever},
        {"separate fields of another format",
            [](Params& p) { p.flags.placement |= SarqPlacement::kSeparateFields; }, kNever},
        {"tiled block of type 16",
            [](Params& p) {
                p.type = SarqType::Kind16;
                p.height = 1;
            },
            kNever},
        {"type without layout", [](Params& p) { p.type = SarqType::Kind7; }, kNever},
        {"empty", [](Params& p) { p.height = 0; }, kNever},
        {"8192 wide", [](Params& p) { p.width = 8192; }, kAlways},
        {"16384 x 16384", [](Params& p) { p.width = p.height = 16384; }, Dovr3D::kGeneration7},
        {"16385 wide", [](Params& p) { p.width = 16385; }, kNever},
        {"LOD 14", [](Params& p) { p.maxLod = 14; }, Dovr3D::kGeneration7},
        {"LOD 15", [](Params& p) { p.maxLod = 15; }, kNever},
        {"one cube", [](Params& p) { MakeCube(p, 256, 256, 1); }, kAlways},
        {"cube that is none", [](Params& p) { MakeCube(p, 256, 128, 1); }, kNever},
        {"85 cubes", [](Params& p) { MakeCube(p, 16, 16, 85); }, Dovr3D::kGeneration6},
        {"341 cubes", [](Params& p) { MakeCube(p, 16, 16, 341); }, Dovr3D::kGeneration7},
        {"342 cubes", [](Params& p) { MakeCube(p, 16, 16, 342); }, kNever},
        {"2 samples", [](Params& p) { MakeMultisampled(p, 2, 53); }, kNever},
        {"4 samples", [](Params& p) { MakeMultisampled(p, 4, 53); }, Dovr3D::kGeneration6},
        {"4 samples of 128 bits", [](Params& p) { MakeMultisampled(p, 4, 42); },
            Dovr3D::kGeneration7},
        {"8 samples of 64 bits", [](Params& p) { MakeMultisampled(p, 8, 45); },
            Dovr3D::kGeneration7},
        {"8 samples of 128 bits", [](Params& p) { MakeMultisampled(p, 8, 42); }, kNever},
        {"samples of a texture",
            [](Params& p) {
                MakeMultisampled(p, 4, 53);
                p.flags.usage = SarqUsage::kTexture;
            },
            kNever},
        {"samples with levels",
            [](Params& p) {
                // Four samples of this format are accepted from generation 6 on, so the second
                // level is what gets refused.
                MakeMultisampled(p, 4, 53);
                p.maxLod = 1;
            },
            kNever},
        {"multisample control",
            [](Params& p) {
                p.flags.usage = SarqUsage::kMultisampleControl;
                p.samples = 4;
            },
            Dovr3D::kGeneration7},
        {"two rows of a buffer",
            [](Params& p) {
                p.type = SarqType::Buffer;
                p.height = 2;
            },
            kNever},
        {"more than 2 GiB",
            [](Params& p) {
                // One slice takes 8192 * 8192 * 16 bytes, which is 1 GiB, so three exceed the
                // limit of 2 GiB although 8192 is an accepted width.
                p.width = p.height = 8192;
                p.format = SarqFormat::kR32G32B32A32Float;
                p.arraySize = 3;
            },
            kNever},
    };
    Check(kCases);
}

// What the hardware layer asks for itself must be possible wherever it runs.
TEST_F(ValidationTest, BuffersOfEveryUseAreHeld) {
    for (const uint32_t generation : kGenerations) {
        SetUpPlatform(generation);
        for (uint32_t usage : {SarqUsage::kVertexBuffer, SarqUsage::kIndexBuffer,
                 SarqUsage::kConstantBuffer, SarqUsage::kTexture, SarqUsage::kDecodeBuffer,
                 SarqUsage::kStreamBuffer, SarqUsage::kStateBuffer, SarqUsage::kQueryBuffer}) {
            // The whole megabyte lies in a single row and so becomes the pitch. A use with a
            // smaller limit on its pitch would be refused, as depth is beyond 128 KiB.
            SarqResCreateParams params = Texture(1 << 20, 1);
            params.type =
                usage == SarqUsage::kStreamBuffer ? SarqType::LinearBlock : SarqType::Buffer;
            params.format = SarqFormat::kPlain8;
            params.flags = {SarqPlacement::kLinear | SarqPlacement::kAperture, usage, 0};
            const CRecord record = Create(params);
            ASSERT_NE(record, nullptr) << usage << ", generation code " << generation;
            // 1 MiB is 256 whole pages, so the size must come out exact, with no row or page
            // added.
            EXPECT_EQ(record->tex.allocationSize, 1u << 20);
        }
    }
}

} // namespace
