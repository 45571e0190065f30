// Whatever is described, on every generation: no two parts of a surface overlap, all lie inside it,
// and what is larger than a surface can be is refused.

#include <algorithm>
#include <random>
#include <sstream>
#include <vector>

#include "surface_layout/layout_fixture.h"
#include "surface_layout/offset_query.h"
#include "surface_layout/resource_info_accessors.h"

namespace {

// 2 GiB. A description whose bare pixels need more than this must be refused.
constexpr uint64_t kLargestSurface = uint64_t{1} << 31;
// Each part is compared with each other one, so the cost grows with the square: 150 parts make
// 11175 pairs.
constexpr uint64_t kMaxPartsCompared = 150;

// All members have the same type, so a swapped order in an initializer would compile unnoticed.
// The comparison lets CollectParts sort names and drop repeated ones.
struct SPartName {
    uint32_t element;
    uint32_t lod;
    uint32_t slice;
    uint32_t face;

    auto operator<=>(const SPartName&) const = default;
};

// Bytes and rows that the pixels of one part take, without any rounding that the layout adds.
struct SExtent {
    uint64_t rowBytes;
    uint64_t rows;
};

// A rectangle in the surface, with columns in bytes from the start of a row, not in pixels.
struct SPart {
    uint64_t column;
    uint64_t row;
    SExtent extent;
};

// The quotient rounded up, not the multiple: Ceil(5, 4) is 2. The divisor must not be 0.
uint64_t Ceil(uint64_t value, uint64_t divisor) {
    return (value + divisor - 1) / divisor;
}

// Draws descriptions from one random sequence. Each draw moves that sequence on, so a Pick added
// or removed anywhere changes all cases after it, even with the same seed.
class CDescriptionMaker {
public:
    explicit CDescriptionMaker(uint32_t seed) : random_(seed) {}

    // Draws the common fields first, then lets one of eight choices override what its kind of
    // surface needs. Choices 6 and 7 both end in the default, so a quarter of the cases are plain
    // 2D textures. Combinations that can't be laid out may come up too, and the test skips those
    // that are refused.
    SarqResCreateParams Make() {
        SarqResCreateParams params{};
        params.layOutNow = 1;
        // The range includes planar formats, which the test for parts leaves out.
        params.format = Pick(1, 95);
        params.flags.placement = Pick(1, 7);
        params.flags.usage = SarqUsage::kTexture;
        // Size(15) goes up to 32768 and Size(11) up to 2048. The upper limit is itself a random
        // power of two, which keeps small sizes frequent.
        params.width = Size(15);
        params.height = Size(15);
        params.depth = 1;
        // Two times in three there is no real array, with 0 and 1 both drawn because both mean a
        // single element.
        params.arraySize = Pick(0, 2) ? Pick(0, 1) : Size(11);
        // Drawn without regard to the size, so there may be more levels than it takes to reach a
        // single pixel.
        params.maxLod = Pick(0, 1) ? Pick(0, 15) : 0;
        params.samples = 1;
        switch (Pick(0, 7)) {
        case 0:
            params.type = SarqType::Texture1D;
            params.height = 1;
            break;
        case 1:
            params.type = SarqType::Cube;
            params.height = params.width;
            break;
        case 2:
            params.type = SarqType::Volume;
            params.depth = Size(11);
            params.arraySize = 1;
            break;
        case 3:
            params.type = SarqType::Texture2D;
            params.flags.usage = SarqUsage::kDepth;
            params.flags.placement &= ~SarqPlacement::kTileX;
            // Includes 0 and counts that are no power of two.
            params.samples = Pick(0, 8);
            break;
        case 4:
            params.type = Pick(0, 3) ? SarqType::Texture2D : SarqType::Cube;
            params.flags.usage = SarqUsage::kSeparateStencil;
            params.format = SarqFormat::kPlain8;
            params.samples = Pick(0, 1) ? 1 : 4 * Pick(1, 2);
            break;
        case 5:
            params.type = SarqType::Texture2D;
            params.flags.usage = SarqUsage::kRenderTarget;
            params.samples = 4 * Pick(1, 2);
            // AddPart places the further samples directly below the first, which would not hold
            // with more levels in between.
            params.maxLod = 0;
            break;
        default:
            params.type = SarqType::Texture2D;
            break;
        }
        return params;
    }

    // Both ends are included. Public because the tests draw from the same sequence for choices of
    // their own.
    uint32_t Pick(uint32_t first, uint32_t last) {
        return std::uniform_int_distribution<uint32_t>(first, last)(random_);
    }

private:
    // Small sizes as often as large ones.
    uint32_t Size(uint32_t maxBits) { return Pick(1, 2u << Pick(0, maxBits - 1)); }

    std::mt19937 random_;
};

// Works out from the description alone how much room the pixels need. It never asks the layout
// code and adds no alignment, so it gives lower bounds that hold whatever the layout rounds up.
class CSurfaceModel {
public:
    CSurfaceModel(const SarqResCreateParams& params, uint32_t generation)
        : params_(params), generation_(generation) {}

    bool IsPlanar() const { return SarqFormat::IsPlanar(params_.format); }
    // From generation 7 on, samples of colour surfaces are stored as separate images. Otherwise
    // they are interleaved, and LevelExtent enlarges the level instead. Each user of the model
    // must count samples in just one of these ways.
    bool AreSamplesApart() const {
        return generation_ >= Dovr3D::kGeneration7 &&
               !(params_.flags.usage & (SarqUsage::kDepth | SarqUsage::kSeparateStencil));
    }
    uint32_t Samples() const { return std::max(params_.samples, 1u); }
    uint32_t Elements() const { return std::max(params_.arraySize, 1u); }
    uint32_t Faces() const { return params_.type == SarqType::Cube ? 6 : 1; }
    // Depth halves with each level but never drops below 1: a depth of 5 gives 5, 2 and 1 slices.
    // Cubes and arrays are counted by Faces and Elements.
    uint32_t Slices(uint32_t lod) const {
        return params_.type == SarqType::Volume ? std::max(params_.depth >> lod, 1u) : 1;
    }

    // The order of the steps matters. Compressed and packed formats return early, and stencil is
    // folded only after its samples have enlarged the level.
    SExtent LevelExtent(uint32_t lod) const {
        uint64_t width = std::max(params_.width >> lod, 1u);
        uint64_t height = std::max(params_.height >> lod, 1u);
        const uint64_t bytes = SarqGetFormatBitsPerPixel(params_.format) / 8;
        // Here the bytes are those of a whole block. A level of 10 x 10 pixels in 4 x 4 blocks
        // takes 3 blocks across and 3 rows.
        if (SarqFormat::IsBlockCompressed(params_.format))
            return {Ceil(width, params_.format == SarqFormat::kWideBlocks ? 8 : 4) * bytes,
                Ceil(height, 4)};
        // Two pixels share their chroma, so an odd width is rounded up: 5 pixels take the room of
        // 6.
        if (SarqFormat::IsPackedYuv(params_.format))
            return {Ceil(width, 2) * 2 * bytes, height};
        // Pixels are grouped in pairs both ways before they are multiplied. A level of 5 x 5
        // becomes 12 x 12 with 4 samples and 24 x 12 with 8.
        if (Samples() > 1 && !AreSamplesApart()) {
            width = Ceil(width, 2) * Samples();
            height = Ceil(height, 2) * 4;
        }
        // Two rows of stencil share one row of the surface, which is twice as wide in return: 5 x
        // 5 with one sample takes 10 bytes in 3 rows.
        if (params_.flags.usage & SarqUsage::kSeparateStencil)
            return {2 * width, Ceil(height, 2)};
        return {width * bytes, height};
    }

    // The least that a surface can take, so a total above the limit proves that it must be
    // refused, while one below proves nothing. The sum needs 64 bits: 32768 x 32768 pixels of 4
    // bytes are already 2^32.
    uint64_t TotalBytes() const {
        uint64_t bytes = 0;
        for (uint32_t lod = 0; lod <= params_.maxLod; ++lod) {
            const SExtent extent = LevelExtent(lod);
            bytes += extent.rowBytes * extent.rows * Slices(lod);
        }
        // Interleaved samples are already part of LevelExtent and would be counted twice here.
        return bytes * Elements() * Faces() * (AreSamplesApart() ? Samples() : 1);
    }

private:
    // Not a copy, so the description must outlive the model.
    const SarqResCreateParams& params_;
    uint32_t generation_;
};

// The columns and rows of chroma for those of luma.
SExtent ChromaExtent(uint32_t format, uint64_t width, uint64_t height) {
    // Widths come back in bytes, one for each chroma value, and odd sizes round up: 5 x 5 gives 3
    // x 3 in the default case.
    switch (format) {
    case 26: // a quarter both ways
        return {Ceil(width, 4), Ceil(height, 4)};
    case 27:
        return {Ceil(width, 4), height};
    case 28:
    case 30:
        return {width, Ceil(height, 2)};
    case 29:
        return {Ceil(width, 2), height};
    case 31:
        return {width, height};
    // Both chroma values lie side by side in one plane, hence the factor of 2. It is applied after
    // rounding, so that a pair is never split: a width of 5 gives 2 * 2 = 4 bytes here.
    case 32: // interleaved from here on
        return {2 * Ceil(width, 4), height};
    case 33:
        return {2 * Ceil(width, 2), Ceil(height, 2)};
    case 34:
        return {2 * Ceil(width, 2), height};
    default:
        return {Ceil(width, 2), Ceil(height, 2)};
    }
}

// Goes into the trace of a failure. It names the fields that the random cases vary, so that a
// single case can be built again by hand.
std::string Describe(const SarqResCreateParams& p, uint32_t generation) {
    std::ostringstream text;
    text << "generation code " << generation << ", type " << static_cast<uint32_t>(p.type)
         << ", format " << p.format << ", placement " << p.flags.placement << ", usage "
         << p.flags.usage << ", " << p.width << " x " << p.height << " x " << p.depth << ", array "
         << p.arraySize << ", max LOD " << p.maxLod << ", samples " << p.samples;
    return text.str();
}

class LayoutPropertyTest : public LayoutTest {
protected:
    static uint64_t LockOffset(const SarqResInfo* info, const SPartName& name) {
        SarqOffsetRequest request{};
        request.flags = SarqOffsetFlags::kLock;
        request.arrayIndex = name.element;
        request.mipLevel = name.lod;
        request.slice = name.slice;
        request.face = name.face;
        EXPECT_EQ(SarqResGetOffset(info, &request), 0u);
        return request.lockOffset;
    }

    // Turns the offset of a part back into a place: with a pitch of 1024, offset 262656 is row
    // 256, column 512. The pitch must be that of the same record.
    void AddPart(const SarqResInfo* info, const SPartName& name, const CSurfaceModel& model) {
        const uint64_t pitch = SarqResGetPitch(info);
        const uint64_t offset = LockOffset(info, name);
        SPart part = {offset % pitch, offset / pitch, model.LevelExtent(name.lod)};
        // The query knows no samples, so it gives the place of the first one. The others follow
        // below it, each after the rows rounded up to the vertical alignment: 5 rows with an
        // alignment of 4 put the next sample 8 rows down.
        const uint32_t samples = model.AreSamplesApart() ? model.Samples() : 1;
        for (uint32_t sample = 0; sample < samples; ++sample) {
            parts_.push_back(part);
            part.row += Ceil(part.extent.rows, SarqResGetVAlign(info)) * SarqResGetVAlign(info);
        }
    }

    // All parts, or a random choice when there are too many to compare each with each.
    void CollectParts(
        const SarqResInfo* info, const CSurfaceModel& model, CDescriptionMaker& random) {
        // The vector is kept from case to case, and parts of an earlier surface would seem to
        // collide with this one.
        parts_.clear();
        uint64_t count = 0;
        for (uint32_t lod = 0; lod <= SarqResGetMaxLod(info); ++lod)
            count += uint64_t{model.Elements()} * model.Faces() * model.Slices(lod);
        if (count <= kMaxPartsCompared) {
            for (uint32_t lod = 0; lod <= SarqResGetMaxLod(info); ++lod)
                for (uint32_t element = 0; element < model.Elements(); ++element)
                    for (uint32_t face = 0; face < model.Faces(); ++face)
                        for (uint32_t slice = 0; slice < model.Slices(lod); ++slice)
                            AddPart(info, {element, lod, slice, face}, model);
            return;
        }
        std::vector<SPartName> chosen;
        for (uint64_t i = 0; i < kMaxPartsCompared; ++i) {
            const uint32_t lod = random.Pick(0, SarqResGetMaxLod(info));
            // Neighbours are the ones that collide.
            const uint32_t element = std::min(model.Elements() - 1, random.Pick(0, 3));
            // Numbers beyond the end become the last slice, so small surfaces still yield valid
            // names.
            const uint32_t slice = std::min(model.Slices(lod) - 1, random.Pick(0, 20));
            chosen.push_back({element, lod, slice, random.Pick(0, model.Faces() - 1)});
        }
        // The last part of the last level and of level 0 are added in any case, since they are the
        // likeliest to stick out of the surface.
        const uint32_t lastLod = SarqResGetMaxLod(info);
        chosen.push_back(
            {model.Elements() - 1, lastLod, model.Slices(lastLod) - 1, model.Faces() - 1});
        chosen.push_back({model.Elements() - 1, 0, model.Slices(0) - 1, model.Faces() - 1});
        // std::unique drops only neighbours, hence the sorting. A name left in twice would be
        // reported as a part that overlaps itself.
        std::sort(chosen.begin(), chosen.end());
        chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
        for (const SPartName& name : chosen)
            AddPart(info, name, model);
    }

    // An ASSERT leaves just this function, so the caller has to ask HasFatalFailure. The bounds
    // come first, as a part that runs past the pitch would continue in the next row and make the
    // comparison of rectangles meaningless.
    void CheckParts(const SarqResInfo* info) {
        const uint64_t pitch = SarqResGetPitch(info);
        const uint64_t rows = info->tex.lockSize / pitch;
        for (const SPart& part : parts_) {
            ASSERT_LE(part.column + part.extent.rowBytes, pitch) << "row " << part.row;
            ASSERT_LE(part.row + part.extent.rows, rows) << "column " << part.column;
        }
        for (size_t i = 0; i < parts_.size(); ++i) {
            // With j below i each pair is looked at once and no part meets itself.
            for (size_t j = 0; j < i; ++j) {
                const SPart& a = parts_[i];
                const SPart& b = parts_[j];
                // Rectangles are apart if one ends before the other begins, in rows or in columns.
                // Touching is allowed: rows 0 to 3 and a part that begins at row 4 pass.
                const bool apart = a.row + a.extent.rows <= b.row ||
                                   b.row + b.extent.rows <= a.row ||
                                   a.column + a.extent.rowBytes <= b.column ||
                                   b.column + b.extent.rowBytes <= a.column;
                ASSERT_TRUE(apart) << "parts at (" << a.column << ", " << a.row << ") and ("
                                   << b.column << ", " << b.row << ")";
            }
        }
    }

    std::vector<SPart> parts_;
};

TEST_F(LayoutPropertyTest, PartsNeverOverlapAndLieInside) {
    constexpr uint32_t kSeed = 20110301;
    constexpr uint32_t kCasesPerGeneration = 12000;
    CDescriptionMaker random(kSeed);
    for (const uint32_t generation : kGenerations) {
        SetUpPlatform(generation);
        uint32_t laidOut = 0;
        uint32_t tooLarge = 0;
        for (uint32_t i = 0; i < kCasesPerGeneration; ++i) {
            const SarqResCreateParams params = random.Make();
            const CSurfaceModel model(params, generation);
            if (model.IsPlanar())
                continue;
            SCOPED_TRACE(Describe(params, generation));
            const CRecord record = Create(params);
            // A refusal is demanded only here. Below the limit it is accepted, because alignment
            // or rules that the model doesn't know may rule a description out.
            if (model.TotalBytes() > kLargestSurface) {
                ASSERT_EQ(record, nullptr);
                ++tooLarge;
            }
            if (!record)
                continue;
            ++laidOut;
            CollectParts(record.get(), model, random);
            CheckParts(record.get());
            // Stops at the first bad surface rather than repeating the failure for thousands of
            // others.
            if (HasFatalFailure())
                return;
        }
        // Guards against a test that passes because nearly everything was refused: more than 1200
        // of the 12000 cases must be laid out and more than 120 must be too large.
        EXPECT_GT(laidOut, kCasesPerGeneration / 10) << generation;
        EXPECT_GT(tooLarge, kCasesPerGeneration / 100) << generation;
    }
}

// Chroma has a pitch of its own, so that its rows are compared one by one.
TEST_F(LayoutPropertyTest, PlanesNeverOverlapAndLieInside) {
    constexpr uint32_t kSeed = 4;
    constexpr uint32_t kCasesPerGeneration = 1500;
    CDescriptionMaker random(kSeed);
    for (const uint32_t generation : kGenerations) {
        SetUpPlatform(generation);
        uint32_t laidOut = 0;
        for (uint32_t i = 0; i < kCasesPerGeneration; ++i) {
            SarqResCreateParams params = Texture(random.Pick(1, 700), random.Pick(1, 300));
            params.flags.usage = SarqUsage::kVideo;
            params.flags.placement = random.Pick(1, 7);
            params.format = random.Pick(SarqFormat::kImc1, SarqFormat::kP208);
            params.arraySize = random.Pick(1, 3);
            // The last draw happens only if the first two conditions hold, so the generations see
            // different sequences.
            const bool separateFields = generation >= Dovr3D::kGeneration6 &&
                                        params.format == SarqFormat::kNv12 && random.Pick(0, 1);
            if (separateFields) {
                params.flags.placement |= SarqPlacement::kSeparateFields;
                // The two fields are addressed as array elements, and the loop below must visit
                // both.
                params.arraySize = 2;
            }
            SCOPED_TRACE(Describe(params, generation));
            const CRecord record = Create(params);
            if (!record) {
                // Before generation 7, formats 27 to 31 may be refused. Any other refusal is a
                // failure.
                ASSERT_TRUE(generation < Dovr3D::kGeneration7 && params.format >= 27 &&
                            params.format <= 31);
                continue;
            }
            ++laidOut;

            // These formats have luma and a single plane of chroma, the others two planes of
            // chroma.
            const bool interleaved = params.format >= 32;
            std::vector<std::pair<uint64_t, uint64_t>> rows;
            for (uint32_t element = 0; element < params.arraySize; ++element) {
                for (uint32_t plane = 1; plane <= (interleaved ? 2u : 3u); ++plane) {
                    const SExtent extent =
                        plane == 1 ? SExtent{params.width, params.height}
                                   : ChromaExtent(params.format, params.width, params.height);
                    SarqOffsetRequest request{};
                    request.flags = SarqOffsetFlags::kLock;
                    request.arrayIndex = element;
                    request.plane = plane;
                    SarqResGetOffset(record.get(), &request);
                    for (uint64_t row = 0; row < extent.rows; ++row) {
                        // Each row becomes a range of bytes whose end is exclusive. With differing
                        // pitches there is no common grid in which planes could be compared as
                        // rectangles.
                        const uint64_t start = request.lockOffset + row * request.lockPitch;
                        rows.emplace_back(start, start + extent.rowBytes);
                    }
                }
            }
            // Once sorted by start, it is enough to compare neighbours: if each range ends before
            // the next begins, no two overlap. The last one then also has the highest end, so it
            // alone is held against the size.
            std::sort(rows.begin(), rows.end());
            for (size_t row = 1; row < rows.size(); ++row)
                ASSERT_LE(rows[row - 1].second, rows[row].first);
            ASSERT_LE(rows.back().second, SarqResGetSize(record.get()));
            ASSERT_LE(rows.back().second, record->tex.allocationSize);
        }
        EXPECT_GT(laidOut, kCasesPerGeneration / 2) << generation;
    }
}

} // namespace
