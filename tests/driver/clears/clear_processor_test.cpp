// What the clear processor offers beyond the needs of Direct3D 9, on the device's own context.
#include "dovr3d/runtime/processors/clear/clear_processor.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/temporary_view.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/private_resource.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "driver/open_adapter.h"
#include "services/adapter_flag.h"
#include "simulator/gpu/command_reader.h"
#include "support/driver/driver_test.h"

namespace Dovr3D {
namespace {

using enum ESurfaceFormat;
using testing::Each;
using Words = std::vector<uint32_t>;

// Opens a device and works on its hardware context directly. The tests make resources with the
// helpers, call the clear processor and read back either memory, through Read, or the commands
// themselves, through Record. Resources made by the helpers are released in TearDown.
class ClearProcessor : public AdapterTest {
protected:
    void SetUp() override { Open({}); }
    // Before anything is made.
    void Open(std::initializer_list<EAdapterFlag> flags) {
        // A test may call this again to get other flags. The old device goes first because it
        // lives on the adapter that is replaced next, and the flags are set before the new adapter
        // is opened. `context` and `clears` point into the device, so they are fetched anew.
        device.reset();
        for (const EAdapterFlag flag : flags)
            kernel.adapterBlock.SetBit(uint32_t(flag) / 32, uint32_t(flag) % 32);
        adapter.emplace(kernel, sim::SRuntimeVersion{}, OpenAdapter);
        device.emplace(*adapter);
        context =
            &D3d::LH_D3DDEVICE::FromHandle(device->Handle())->GetContext()->GetHardwareContext();
        clears = context->GetClearProcessor();
    }
    void TearDown() override {
        // What is still waiting in the batch may use the resources, so it is sent before they are
        // released.
        Flush();
        for (CResource*& resource : resources_)
            SafeRelease(resource);
    }

    void Flush() { EXPECT_EQ(context->GetCommandTransport()->Flush(), kSuccess); }

    CPrivate2DResource& Make(SPrivateSurfaceDescription description, uint32_t bits = 32) {
        description.bitsPerElement = bits;
        // A description without usage gets what most tests need: it can be cleared as a target and
        // read by a copy.
        if (!description.usageFlags)
            description.usageFlags = ResourceUsage::kRenderTarget | ResourceUsage::kShaderRead;
        CPrivate2DResource* surface = nullptr;
        CPrivate2DResource::Create(context->GetOwner(), description, surface);
        resources_.push_back(surface);
        return *surface;
    }
    // The driver makes only planes for itself.
    template <class Resource>
    CResource& SeeAs(const CPrivate2DResource& plane, uint32_t arraySize) {
        Resource* resource = nullptr;
        // The new resource lies over the allocation of the plane, with the same pitch and tiling.
        // What is written through one is therefore seen through the other. A cube passes an array
        // size of 1 although its plane has six slices.
        Resource::Create({.allocationHandle = plane.allocationHandle,
                             .pitch = plane.pitch,
                             .size = plane.size,
                             .tileMode = plane.tileMode,
                             .width = plane.width,
                             .height = plane.height,
                             .arraySize = arraySize,
                             .usageFlags = plane.usageFlags},
            resource);
        resources_.push_back(resource);
        return *resource;
    }
    CResource& MakeDepthBuffer(uint32_t bits = 32) {
        return Make({.width = 16,
                        .height = 16,
                        .usageFlags = ResourceUsage::kDepthBuffer | ResourceUsage::kShaderRead,
                        .tileMode = ETileMode::Y},
            bits);
    }
    CPrivateResource& MakeBuffer(uint32_t size) {
        CPrivateResource* buffer = nullptr;
        CPrivateResource::Create(context->GetOwner(), EPrivateBufferKind::ReadBack, size,
            ResourceUsage::kComputeWrite, buffer);
        resources_.push_back(buffer);
        // Zeros make it visible which words the GPU has written and which it left alone.
        std::memset(buffer->Lock(0), 0, size);
        buffer->Unlock();
        return *buffer;
    }
    Words Read(CPrivateResource& buffer, uint32_t count) {
        // The commands that fill the buffer have to be sent before it is locked.
        Flush();
        Words words(count);
        std::memcpy(words.data(), buffer.Lock(LockFlags::kReadOnly), 4 * count);
        buffer.Unlock();
        return words;
    }

    // The work goes into a batch that is thrown away.
    template <class Work>
    void Lose(Work work) {
        // Sends what came before, so that nothing but `work` is lost. The tests use it to see
        // whether the driver's notes on its surfaces go back along with the batch.
        Flush();
        work();
        (void)context->GetCommandTransport()->Flush(FlushFlags::kDiscardBatch);
    }

    // What `work` sends, in a batch of its own.
    template <class Work>
    std::vector<sim::SCommand> Record(Work work) {
        // The first flush keeps earlier commands out. Just the last submission is looked at, so
        // `work` must send something and fit into one batch.
        Flush();
        kernel.keepsSubmissions = true;
        work();
        Flush();
        const sim::SSubmission& last = kernel.Submissions().back();
        sim::SBatch batch{last.words, {}};
        // Each allocation is replaced by the same 16 MB block at one address. That is enough to
        // take the commands apart; the block must live until ReadBatch returns.
        std::vector<uint8_t> memory(1 << 24);
        batch.allocations.resize(
            last.allocations.size(), {sim::kFirstAllocationAddress, memory, true});
        return sim::ReadBatch(batch, GetParam()).commands;
    }

    CTemporaryView View(const SSlices& slices, ESurfaceFormat format) {
        // The view exists as long as the returned object. Written as *View(...) within a call it
        // ends with that statement; tests that need it longer give it a name.
        return {*context->GetStateProcessor(), slices, format};
    }

    // Through a linear surface; its rows are as long as its pitch.
    Words Read(const SSlices& slice, uint32_t side) {
        // Both sides of the copy are seen as unsigned integers of 8 bits, so the bits arrive
        // without conversion whatever the format of the slice. `side` has to be that of the level,
        // not of the whole surface. The linear copy stays allocated until TearDown.
        CPrivate2DResource& copy = Make({.width = side, .height = side});
        EXPECT_EQ(clears->CopySurface({copy, R8G8B8A8Uint},
                      {slice.resource, R8G8B8A8Uint, slice.level, slice.first}, 1),
            kSuccess);
        Flush();
        const uint8_t* bytes = copy.Lock(LockFlags::kReadOnly);
        Words texels(side * side);
        for (uint32_t row = 0; row < side; ++row)
            std::memcpy(&texels[row * side], bytes + row * copy.pitch, 4 * side);
        copy.Unlock();
        return texels;
    }

    // The driver that is linked into this program, whose insides the tests call.
    std::optional<sim::CAdapter> adapter;
    // Declared after the adapter and thus destroyed before it.
    std::optional<sim::CDevice> device;
    // Borrowed from the device, like the clear processor below; both are replaced when a test
    // opens the device again.
    CContext* context = nullptr;
    CPublicClearProcessor* clears = nullptr;

private:
    // Released once each in TearDown, which is why the helpers can hand out plain references.
    std::vector<CResource*> resources_;
};
ON_EACH_GENERATION(ClearProcessor);

TEST_P(ClearProcessor, ClearsOneLevelOfOneSliceInItsFormat) {
    CResource& surface =
        Make({.width = 16, .height = 16, .arraySize = 2, .mipLevels = 2, .tileMode = ETileMode::Y});
    // The four pairs of level and slice are cleared in different formats, so a clear that reached
    // a neighbour would spoil its value.
    const SSlices first{surface}, small{surface, 1}, second{surface, 0, 1}, last{surface, 1, 1};
    // In sRGB 0.5 becomes 0xBC, while alpha stays linear and becomes 0x80. The 2 is limited to 1
    // and gives 0xFF. With blue in the lowest byte the word is 0x80BC00FF.
    EXPECT_EQ(clears->ClearView(*View(first, B8G8R8A8Srgb), {0.5f, 0, 2, 0.5f}), kSuccess);
    // Fractions are cut off towards zero: -2.7 becomes -2, or 0xFFFE, and 300 is 0x012C.
    EXPECT_EQ(clears->ClearView(*View(small, R16G16Sint), {-2.7f, 300, 0, 0}), kSuccess);
    // A value beyond the range ends at the largest number the format holds.
    EXPECT_EQ(clears->ClearView(*View(second, R32Uint), {1e20f, 0, 0, 0}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View(last, R8G8B8A8Unorm), {0.2f, 0.2f, 0.2f, 0.2f}), kSuccess);
    // The rectangle is given as left, right, top and bottom and reaches far outside; it is cut to
    // the surface. White then goes to green and blue alone, so red and alpha keep the 0x33 that
    // 0.2 gave them.
    EXPECT_EQ(clears->ClearRenderTarget(*View(last, R8G8B8A8Unorm), {-5, 1e9f, -5, 1e9f},
                  {1, 1, 1, 1}, {.red = false, .alpha = false}),
        kSuccess);
    EXPECT_THAT(Read(first, 16), Each(0x80BC00FFu));
    EXPECT_THAT(Read(small, 8), Each(0x012CFFFEu));
    EXPECT_THAT(Read(second, 16), Each(0xFFFFFFFFu));
    EXPECT_THAT(Read(last, 8), Each(0x33FFFF33u));
}

// Generation 7 takes ten slices in one draw.
TEST_P(ClearProcessor, ClearsAndCopiesManySlicesThroughTheGeometryStage) {
    const SPrivateSurfaceDescription description{
        .width = 8, .height = 8, .arraySize = 14, .tileMode = ETileMode::Y};
    CResource &source = Make(description), &copy = Make(description);
    EXPECT_EQ(clears->ClearView(*View({source, 0, 0, 13}, R32Uint), {1, 0, 0, 0}), kSuccess);
    // First and last slice are both included, so slices 2 to 12 become 2 while 0, 1 and 13 keep 1.
    EXPECT_EQ(clears->ClearView(*View({source, 0, 2, 12}, R32Uint), {2, 0, 0, 0}), kSuccess);
    EXPECT_EQ(clears->ClearView(*View({copy, 0, 0, 13}, R32Uint), {3, 0, 0, 0}), kSuccess);
    EXPECT_EQ(
        clears->CopySurface({copy, R8G8B8A8Uint}, {source, R8G8B8A8Uint, 0, 1}, 13), kSuccess);
    // The copy starts at slice 1 of the source, so slice n of the copy holds slice n + 1: 0 and 12
    // get a 1, those between get a 2. Thirteen slices are copied, so slice 13 keeps its 3.
    for (uint32_t slice = 0; slice < 14; ++slice) {
        EXPECT_THAT(Read({source, 0, slice}, 8), Each(slice < 2 || slice == 13 ? 1u : 2u)) << slice;
        EXPECT_THAT(Read({copy, 0, slice}, 8), Each(slice == 13  ? 3u
                                                    : slice % 12 ? 2u
                                                                 : 1u))
            << slice;
    }
}

TEST_P(ClearProcessor, CopiesTheDepthAndStencilOfEachLevel) {
    const SPrivateSurfaceDescription description{.width = 64,
        .height = 64,
        .mipLevels = 3,
        .usageFlags = ResourceUsage::kDepthBuffer | ResourceUsage::kShaderRead,
        .tileMode = ETileMode::Y};
    CResource &source = Make(description), &middle = Make(description), &last = Make(description);
    for (uint32_t level = 0; level < description.mipLevels; ++level) {
        // Only while it has a view does a buffer keep its stencil apart.
        const CTemporaryView view = View({source, level}, D24S8),
                             other = View({middle, level}, D24S8);
        clears->ClearDepthStencilView(*view, {true, 1, true, 0x11});
        // The rectangle covers columns 3 to 11 and rows 2 to 8. The level thus holds two pairs of
        // values, and the place of the edge shows whether depth and stencil stay aligned.
        clears->ClearDepthStencil(*view, {3, 12, 2, 9}, {true, 0, true, 0xA5});
        EXPECT_EQ(clears->CopyDepthStencilSubresource(middle, level, 32, source), kSuccess);
        EXPECT_EQ(clears->CopyDepthStencilSubresource(last, level, 32, middle), kSuccess);
        const uint32_t side = description.width >> level;
        // The stencil is the top byte and the depth the 24 bits below: depth 1 with 0x11 is
        // 0x11FFFFFF.
        Words expected(side * side, 0x11FFFFFF);
        for (uint32_t row = 2; row < 9; ++row)
            std::fill_n(&expected[row * side + 3], 9, 0xA5000000);
        EXPECT_EQ(Read({last, level}, side), expected) << level;

        // And back, from between the depths.
        clears->ClearDepthStencilView(*view, {true, 0.5f, true, 7});
        EXPECT_EQ(clears->CopyDepthStencilSubresource(source, level, 32, last), kSuccess);
        // The source still has its view. Its stencil must be brought back between the depths
        // before Read can find both in one word.
        EXPECT_EQ(clears->ResolveDepthResource(source, EDepthOperation::ResolveDepthAndStencil),
            kSuccess);
        EXPECT_EQ(Read({source, level}, side), expected) << level;
    }
}

TEST_P(ClearProcessor, RefusesWhatLiesOutside) {
    CResource &large = Make({.width = 16, .height = 16}), &small = Make({.width = 8, .height = 8});
    const SCopySurface to{small, R8G8B8A8Unorm}, from{large, R8G8B8A8Unorm};
    // The target is 8 wide and the source 16 high, so 9 columns and 17 rows are each one too many.
    EXPECT_EQ(
        clears->StretchCopyRectangle(to, {0, 0, 9, 8}, from, {0, 0, 16, 16}), kInvalidRequest);
    EXPECT_EQ(
        clears->StretchCopyRectangle(to, {0, 0, 8, 8}, from, {0, 0, 16, 17}), kInvalidRequest);
    // Both rectangles fit here, and the resolve is refused all the same.
    EXPECT_EQ(clears->ResolveRectangle(to, {0, 0, 8, 8}, from, {0, 0, 8, 8}), kInvalidRequest);
    // Level 1 and a second slice weren't asked for when the surfaces were made. A copy of no
    // slices is refused too instead of succeeding without work.
    EXPECT_EQ(clears->CopyMipLevel(to, {large, R8G8B8A8Unorm, 1}), kInvalidRequest);
    EXPECT_EQ(clears->CopySurface(to, from, 2), kInvalidRequest);
    EXPECT_EQ(clears->CopySurface(to, from, 0), kInvalidRequest);
    // The buffers differ in size, 8 against 16.
    EXPECT_EQ(clears->CopyDepthStencilSubresource(small, 0, 32, large), kInvalidRequest);
}

TEST_P(ClearProcessor, FromGeneration7ItWritesBitsAsTheyAre) {
    CResource& surface = Make({.width = 8, .height = 8, .tileMode = ETileMode::Y});
    clears->ClearView(*View({surface}, R32Uint), {});
    // On generation 6 both calls succeed without effect, so the surface keeps the zeros of the
    // clear above.
    const bool has = GetParam() != sim::kGeneration6;
    // Each value is cut to the 8 bits of its component: 0x101 leaves 01, 0xFFFF leaves FF, and the
    // word is 0xFF038201. Nothing is limited or scaled, although the format is a normalized one.
    EXPECT_EQ(
        clears->ClearViewPackedValues(*View({surface}, R8G8B8A8Snorm), {0x101, 0x82, 3, 0xFFFF}),
        kSuccess);
    EXPECT_THAT(Read({surface}, 8), Each(has ? 0xFF038201 : 0));
    // These are the bits of a signalling NaN. Arithmetic on floats could quiet it and change a
    // bit, so the value shows that none takes place.
    EXPECT_EQ(clears->ClearViewRawValues(*View({surface}, R32Float), {0x7F800001}), kSuccess);
    EXPECT_THAT(Read({surface}, 8), Each(has ? 0x7F800001u : 0));
}

TEST_P(ClearProcessor, CopiesCubesThroughTheSampler) {
    const SPrivateSurfaceDescription faces{
        .width = 8, .height = 8, .arraySize = 6, .tileMode = ETileMode::Y};
    CResource &cube = SeeAs<CSurfaceCubeResource>(Make(faces), 1),
              &all = SeeAs<CSurfaceCubeResource>(Make(faces), 1),
              &one = Make({.width = 8, .height = 8});
    for (uint32_t face = 0; face < 6; ++face) {
        const CTemporaryView view = View({cube, 0, face}, R8G8B8A8Uint);
        // Three columns by two rows in one corner. The shape isn't symmetric, so a face that
        // arrives turned or mirrored differs from its source.
        const SClearRectangle corner{0, 3, 0, 2};
        clears->ClearView(*view, {float(face), 0, 0, 0});
        clears->ClearView(*view, {0, 1, 0, 0}, &corner);
    }
    EXPECT_EQ(clears->CopySurface({all, R8G8B8A8Unorm}, {cube, R8G8B8A8Unorm}, 6, true), kSuccess);
    for (uint32_t face = 0; face < 6; ++face) {
        EXPECT_EQ(Read({all, 0, face}, 8), Read({cube, 0, face}, 8)) << face;
        EXPECT_EQ(
            clears->CopySurface({one, R8G8B8A8Unorm}, {cube, R8G8B8A8Unorm, 0, face}, 1, true),
            kSuccess);
        EXPECT_EQ(Read({one}, 8), Read({cube, 0, face}, 8)) << face;
        // The last texel lies outside the corner and holds the number of the face. This rules out
        // that both sides are equal merely because they are empty or show the wrong face.
        EXPECT_EQ(Read({one}, 8).back(), face);
    }
}

TEST_P(ClearProcessor, CopiesEachSliceOfALine) {
    // No height is given, as the planes are to be seen as arrays of lines.
    const SPrivateSurfaceDescription rows{.width = 8, .arraySize = 3, .tileMode = ETileMode::Y};
    CPrivate2DResource &source = Make(rows), &copy = Make(rows);
    for (uint32_t slice = 0; slice < 3; ++slice)
        clears->ClearView(*View({source, 0, slice}, R32Uint), {slice + 1.0f, 0, 0, 0});
    // Source and copy are cleared and read as planes, and only the copy itself sees them as lines
    // of one dimension.
    EXPECT_EQ(clears->CopySurface({SeeAs<CSurface1DResource>(copy, 3), R32Uint},
                  {SeeAs<CSurface1DResource>(source, 3), R32Uint}, 3),
        kSuccess);
    // Element 7 is the end of the line, so the copy must have reached its full width. The rows of
    // Read below it aren't looked at.
    for (uint32_t slice = 0; slice < 3; ++slice)
        EXPECT_EQ(Read({copy, 0, slice}, 8)[7], slice + 1);
}

TEST_P(ClearProcessor, SplitsAndMergesDepthsOf64Bits) {
    CResource &source = MakeDepthBuffer(64), &apart = MakeDepthBuffer(64),
              &merged = MakeDepthBuffer(64);
    const SClearRectangle column{1, 2, 0, 16};
    // The first word is the depth, here the bits of 0.5, and the second holds the stencil. Clear
    // colours are floats, but these integers have few significant bits and pass through them
    // exactly.
    clears->ClearView(*View({source}, R32G32Uint), {0x3F000000, 0x11, 0, 0});
    // Turns column 1 into depth 0.25, whose bits are 0x3E800000, with stencil 0xA5.
    clears->ClearView(*View({source}, R32G32Uint), {0x3E800000, 0xA5, 0, 0}, &column);
    // The view keeps the stencil of `apart` away from its depths, so the first copy has to split
    // the two and the second to merge them.
    const CTemporaryView view = View({apart}, D32FloatS8X24);
    EXPECT_EQ(clears->CopyDepthStencilSubresource(apart, 0, 64, source), kSuccess);
    EXPECT_EQ(clears->CopyDepthStencilSubresource(merged, 0, 64, apart), kSuccess);
    // Each element takes two words, so the first six are the elements 0 to 2, with the changed
    // column in the middle.
    const Words words = Read({merged}, 16);
    EXPECT_EQ(Words(words.begin(), words.begin() + 6),
        (Words{0x3F000000, 0x11, 0x3E800000, 0xA5, 0x3F000000, 0x11}));
}

TEST_P(ClearProcessor, ACopyOutlastsTheReturnOfTheStencilBetweenTheDepths) {
    CResource &source = MakeDepthBuffer(), &buffer = MakeDepthBuffer();
    // The top byte 0x21 will be the stencil and 0x400000 the depth. The number is exact as a
    // float.
    clears->ClearView(*View({source}, R32Uint), {0x21400000, 0, 0, 0});
    const CTemporaryView view = View({buffer}, D24S8);
    clears->ClearDepthStencilView(*view, {true, 1, true, 7});
    // Brings the stencil back between the depths before the copy. The copy must then replace both
    // parts, and the second resolve must not put the old 7 over the new 0x21.
    clears->ResolveDepthResource(buffer, EDepthOperation::ResolveDepthAndStencil);
    const auto commands = Record(
        [&] { EXPECT_EQ(clears->CopyDepthStencilSubresource(buffer, 0, 32, source), kSuccess); });
    // Generation 6 then has no hierarchical depth to make anew; later the stencil is tiled too.
    EXPECT_EQ(std::ranges::count(commands, sim::ECommand::Primitive, &sim::SCommand::kind),
        GetParam() == sim::kGeneration6 ? 1 : 3);
    clears->ResolveDepthResource(buffer, EDepthOperation::ResolveDepthAndStencil);
    EXPECT_THAT(Read({buffer}, 16), Each(0x21400000u));
}

// Generation 6 gives the hierarchical depth up for a shader that writes depths.
TEST_P(ClearProcessor, TheStencilOutlastsTheHierarchicalDepth) {
    Open({EAdapterFlag::NoHierarchicalDepthWithDiscards,
        EAdapterFlag::HierarchicalDepthWithStencilLevels});
    CResource &source = MakeDepthBuffer(), &buffer = MakeDepthBuffer();
    const CTemporaryView view = View({buffer}, D24S8);
    clears->ClearDepthStencilView(*view, {true, 1, true, 7});
    // Writes the depths through a shader. The values in `source` don't matter, since the depths
    // are cleared to 0 further down; what counts is that the 7 in the stencil survives.
    EXPECT_EQ(clears->CopyTextureToDepth(buffer, D24S8, source, D24X8), kSuccess);
    // Stencil alone for rows 0 to 7, then depth alone for all, then stencil alone for rows 0 to 3.
    // Row 0 ends with 3, row 5 with 9 and the last row with 7, each above depth 0.
    clears->ClearDepthStencil(*view, {0, 16, 0, 8}, {false, 0, true, 9});
    clears->ClearDepthStencilView(*view, {true, 0, false, 0});
    clears->ClearDepthStencil(*view, {0, 16, 0, 4}, {false, 0, true, 3});
    clears->ResolveDepthResource(buffer, EDepthOperation::ResolveDepthAndStencil);
    const Words words = Read({buffer}, 16);
    EXPECT_EQ(
        (Words{words[0], words[16 * 5], words.back()}), (Words{3u << 24, 9u << 24, 7u << 24}));
}

TEST_P(ClearProcessor, ALostBatchHasNeitherClearedNorResolvedDepths) {
    CResource& buffer = MakeDepthBuffer();
    const CTemporaryView view = View({buffer}, D24S8);
    const auto resolve = [&] {
        clears->ResolveDepthResource(buffer, EDepthOperation::ResolveDepthAndStencil);
    };
    clears->ClearDepthStencilView(*view, {true, 1, true, 7});
    // The lost resolve must not be noted as done, or the one at the end would have nothing to do
    // and the memory would stay without the clear.
    Lose(resolve);
    // The lost clear must not leave its depth 0.5 or its stencil 9 behind in the driver. What the
    // last resolve writes is the first clear: 0x07FFFFFF is stencil 7 with depth 1.
    Lose([&] { clears->ClearDepthStencilView(*view, {true, 0.5f, true, 9}); });
    resolve();
    EXPECT_THAT(Read({buffer}, 16), Each(0x07FFFFFFu));
}

TEST_P(ClearProcessor, ACopyIntoPlainDepthsEndsItsBatch) {
    Open({EAdapterFlag::NoHierarchicalDepth});
    CResource &source = MakeDepthBuffer(), &buffer = MakeDepthBuffer();
    const uint32_t batches = kernel.Calls(sim::ECallback::Render);
    EXPECT_EQ(clears->CopyTextureToDepth(buffer, R32Float, source, R32Float), kSuccess);
    // The comparison counts as 1 on generation 6 and as 0 later, so exactly one batch more is
    // expected there and none elsewhere.
    EXPECT_EQ(kernel.Calls(sim::ECallback::Render), batches + (GetParam() == sim::kGeneration6))
        << "later there is always a hierarchical depth";
}

TEST_P(ClearProcessor, TheStallFollowsAFastDepthClearBeforeAnyOtherState) {
    constexpr uint32_t kDepthStall = 1 << 13;
    Open({EAdapterFlag::StallAfterFastDepthClear});
    const CTemporaryView view = View({MakeDepthBuffer()}, D24S8);
    const auto commands = Record([&] { clears->ClearDepthStencilView(*view, {true, 1, true, 7}); });
    // The first primitive is taken to be the clear. From there on no command may be state, and
    // among the flushes at least one must carry the stall.
    auto command = std::ranges::find(commands, sim::ECommand::Primitive, &sim::SCommand::kind);
    ASSERT_NE(command, commands.end());
    uint32_t flushed = 0;
    // Steps on before looking, so the primitive itself isn't tested.
    while (++command != commands.end()) {
        EXPECT_FALSE(command->IsState()) << sim::NameOf(command->kind);
        if (command->kind == sim::ECommand::FlushAndWrite)
            flushed |= command->words[1];
    }
    EXPECT_TRUE(flushed & kDepthStall);
}

// A suite of its own, so that its tests run on generations 7 and 7.5 while the fixture stays the
// same.
class ClearProcessorOf7 : public ClearProcessor {};
INSTANTIATE_TEST_SUITE_P(
    , ClearProcessorOf7, testing::Values(sim::kGeneration7, sim::kGeneration7_5), NameOfGeneration);

TEST_P(ClearProcessorOf7, APredicateSkipsAClearButNotTheResolveBeforeIt) {
    constexpr uint32_t kPredicated = 1 << 8;
    // The commands are just looked at here and needn't be executed.
    kernel.execution = sim::EExecution::Discarding;
    const CTemporaryView view = View({MakeDepthBuffer()}, D24S8);
    // Leaves depths that are cleared but not yet in memory. The next clear replaces the depth and
    // keeps the stencil, and has to resolve first.
    clears->ClearDepthStencilView(*view, {true, 1, true, 7});
    clears->SetPredication(true);
    Words draws;
    for (const sim::SCommand& command : Record([&] {
             clears->ClearDepthStencilView(*view, {true, 0, false, 0});
         }))
        if (command.kind == sim::ECommand::Primitive)
            draws.push_back(command.words[0] & kPredicated);
    // Two draws, the resolve without the predicate and the clear with it. The GPU decides on a
    // predicate after the driver has noted the resolve as done; were it skipped there, the earlier
    // clear would be lost.
    EXPECT_EQ(draws, (Words{0, kPredicated}));
}

TEST_P(ClearProcessorOf7, ClearsEverySliceOfEightSamples) {
    Open({EAdapterFlag::NoMultisampleControlWithSlices});
    CResource& samples =
        Make({.width = 8, .height = 8, .sampleCount = 8, .arraySize = 2, .tileMode = ETileMode::Y});
    CResource& resolved = Make({.width = 8, .height = 8});
    // One view covers both slices, and each slice is resolved and read by itself to see that the
    // clear reached it.
    const CTemporaryView both = View({samples, 0, 0, 1}, R8G8B8A8Unorm);
    for (const auto& [color, texel] :
        {std::pair{SFloat4{1, 0, 0, 1}, 0xFF0000FFu}, std::pair{SFloat4{0.2f, 0, 0, 0}, 0x33u}}) {
        EXPECT_EQ(clears->ClearView(*both, color), kSuccess);
        for (uint32_t slice = 0; slice < 2; ++slice) {
            clears->CopyMipLevel({resolved, R8G8B8A8Unorm}, {samples, R8G8B8A8Unorm, 0, slice});
            EXPECT_THAT(Read({resolved}, 8), Each(texel)) << slice;
        }
    }
    // Clears of several slices at once don't take the fast way here, even with a colour made of
    // zeros and ones.
    EXPECT_EQ(kernel.Statistics().fastClears, 0u);
}

TEST_P(ClearProcessorOf7, AFastClearReachesEveryPixelOfSeveralSamples) {
    constexpr uint32_t kSide = 13; // no whole number of blocks
    CResource& resolved = Make({.width = kSide, .height = kSide});
    for (const uint32_t count : {4, 8}) {
        CResource& samples =
            Make({.width = kSide, .height = kSide, .sampleCount = count, .tileMode = ETileMode::Y});
        const CTemporaryView view = View({samples}, R8G8B8A8Unorm);
        // The first colour has a 0.2 and needs an ordinary draw, the second has zeros and ones
        // alone and can be cleared fast. In this order the fast clear must replace contents that
        // were really drawn.
        for (const auto& [color, texel] : {std::pair{SFloat4{0.2f, 0, 0, 0}, 0x33u},
                 std::pair{SFloat4{1, 0, 0, 1}, 0xFF0000FFu}}) {
            EXPECT_EQ(clears->ClearView(*view, color), kSuccess);
            clears->CopyMipLevel({resolved, R8G8B8A8Unorm}, {samples, R8G8B8A8Unorm});
            EXPECT_THAT(Read({resolved}, kSide), Each(texel)) << count;
        }
    }
    // One fast clear for each of the two sample counts, both from the second colour.
    EXPECT_EQ(kernel.Statistics().fastClears, 2u);
}

TEST_P(ClearProcessorOf7, ALostFastClearDoesNotColourTheOneBefore) {
    CResource& samples =
        Make({.width = 8, .height = 8, .sampleCount = 4, .tileMode = ETileMode::Y});
    CResource& resolved = Make({.width = 8, .height = 8});
    const CTemporaryView view = View({samples}, R8G8B8A8Unorm);
    // Red is what the samples must still show at the end.
    clears->ClearView(*view, {1, 0, 0, 1});
    // The lost colour would do for a fast clear as well. If the driver kept it, the resolve below
    // would show it in place of red.
    Lose([&] { clears->ClearView(*view, {0, 1, 1, 0}); });
    clears->CopyMipLevel({resolved, R8G8B8A8Unorm}, {samples, R8G8B8A8Unorm});
    EXPECT_THAT(Read({resolved}, 8), Each(0xFF0000FFu));
    // The lost clear didn't reach the GPU and isn't counted.
    EXPECT_EQ(kernel.Statistics().fastClears, 1u);
}

TEST_P(ClearProcessorOf7, AFastClearReachesMemoryBeforeTheNextDraw) {
    constexpr uint32_t kRenderTargetCache = 1 << 12;
    device->SetRenderTarget(0, device->CreateRenderTarget(8, 8, D3DDDIFMT_A8R8G8B8, 4));
    device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT}});
    const float corners[][4] = {{0, 0, 0, 1}, {8, 0, 0, 1}, {0, 8, 0, 1}};
    uint32_t flushed = 0;
    // Clear and draw go into one batch, so the flush between them can't come from the end of a
    // batch.
    for (const sim::SCommand& command : Record([&] {
             device->Clear(D3DCLEAR_TARGET, 0xFF000000);
             device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners);
         })) {
        // Taking the flags and setting them to 0 makes every primitive need a flush since the one
        // before it. This covers the way into the fast clear as well as the way out of it.
        if (command.kind == sim::ECommand::Primitive)
            EXPECT_TRUE(std::exchange(flushed, 0) & kRenderTargetCache);
        else if (command.kind == sim::ECommand::FlushAndWrite)
            flushed |= command.words[1];
    }
}

// The simulator draws into no buffer.
TEST_P(ClearProcessorOf7, ClearsABufferThatIsLongerThanATargetInPieces) {
    kernel.execution = sim::EExecution::Discarding;
    // The view has five elements of 4 bytes more than the widest target and starts at byte 16. The
    // clear needs one draw for the full width and another for the remaining five, hence the count
    // of two.
    const uint32_t widest = context->GetStateProcessor()->GetCapabilities().maxTargetWidth;
    CRawBufferState* view = nullptr;
    CRawBufferState::Create(Unknown, 16, 4 * (widest + 5), &MakeBuffer(8 * widest), view);
    const auto commands =
        Record([&] { EXPECT_EQ(clears->ClearViewRawValues(*view, {1}), kSuccess); });
    EXPECT_EQ(std::ranges::count(commands, sim::ECommand::Primitive, &sim::SCommand::kind), 2);
    // The view now is as long as the buffer but still starts at byte 16, so it ends 16 bytes
    // behind the buffer.
    view->extent = 8 * widest;
    EXPECT_EQ(clears->ClearViewRawValues(*view, {1}), kInvalidRequest) << "it ends outside";
    SafeRelease(view);
}

TEST_P(ClearProcessorOf7, AFastClearOfOneSampleReachesMemoryWithItsResolve) {
    for (const ETileMode tiles : {ETileMode::X, ETileMode::Y}) {
        CResource& surface = Make({.width = 200,
            .height = 200,
            .usageFlags = ResourceUsage::kRenderTarget,
            .tileMode = tiles});
        // The auxiliary surface is attached by hand, which gives this surface of one sample a
        // place to note a fast clear.
        SAuxiliaryRecord& auxiliary = *(surface.attachments.auxiliary = new SAuxiliaryRecord);
        SetReference(
            auxiliary.surface, &Make({.width = 32, .height = 64, .tileMode = ETileMode::Y}));
        EXPECT_EQ(clears->ClearView(*View({surface}, R8G8B8A8Unorm), {0, 1, 0, 1}), kSuccess);
        EXPECT_TRUE(auxiliary.fastClear->isPending);
        // Read sees the memory as it is. Before the resolve no texel there has the clear's green,
        // since the clear is noted in the auxiliary surface alone.
        EXPECT_THAT(Read({surface}, 200), Each(testing::Ne(0xFF00FF00)));
        // A resolve that is lost must leave the clear pending, so the same call afterwards has to
        // do the work again.
        Lose([&] { EXPECT_EQ(clears->ResolveFastClear(surface), kSuccess); });
        EXPECT_EQ(clears->ResolveFastClear(surface), kSuccess);
        EXPECT_FALSE(auxiliary.fastClear->isPending);
        EXPECT_THAT(Read({surface}, 200), Each(0xFF00FF00));
    }
}

TEST_P(ClearProcessorOf7, WritesTheCounterOfAStructuredViewAndCopiesIt) {
    CPrivateResource &elements = MakeBuffer(64), &copy = MakeBuffer(16);
    CStructuredBufferResource* buffer = nullptr;
    CStructuredBufferResource::Create(
        {.allocationHandle = elements.allocationHandle, .size = 64, .stride = 16}, buffer);
    CStructuredBufferState* view = nullptr;
    CStructuredBufferState::Create(Unknown, 0, 3, true, buffer, view);
    CSurfaceState* handle = context->GetStateProcessor()->CreateSurfaceState(*view);
    // The handle is used from here on, and the view is no longer needed once it exists.
    SafeRelease(view);
    EXPECT_EQ(clears->WriteBufferCounter(*handle, 77), kSuccess);
    // The counter goes to byte 8 of the copy, which is word 2. The zeros around it show that
    // nothing else was written.
    EXPECT_EQ(clears->WriteCopyBufferValue(copy, 8, *handle), kSuccess);
    EXPECT_EQ(Read(copy, 4), (Words{0, 0, 77, 0}));
    // The handle refers to the buffer, so it is destroyed before the buffer is released.
    context->GetStateProcessor()->DestroySurfaceState(handle);
    SafeRelease(buffer);
}

} // namespace
} // namespace Dovr3D
