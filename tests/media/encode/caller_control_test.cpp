// The AVC kernels that the caller steers.

#include "avc_kernel_test.h"

namespace {

using namespace Media;
using namespace AvcKernel;
using enum EPictureType;
using enum EEncodeBuffer;
using testing::ElementsAre;

class CallerControl : public AvcKernelTest {
protected:
    void OpenControlled(UINT parts = 0) {
        SetFlag(EAdapterFlag::EncodeWalker);
        OpenEncoder(kAvcEncoderGuid, kSearchOnly, 64, 48, parts ? 0x80000000 | parts : 0);
        ASSERT_EQ(SetCallerControl(true), S_OK);
        MakeBuffers();
    }

    HRESULT Steer(
        const SAvcRequest& request, UINT count = 12, UINT first = 0, SBuffers further = {}) {
        SBuffers buffers = GetBuffers(request);
        buffers.emplace_back(ControlOutput, 1u);
        buffers.emplace_back(ControlInput, 1u).statedSize = 96 * count;
        buffers.back().offset = 96 * first;
        buffers.insert(buffers.end(), further.begin(), further.end());
        return Encode(EEncodeFunction::Search, request.picture.source.index, buffers);
    }
    SKernelRun Only() const {
        EXPECT_EQ(GetKernelRuns(kernel.mediaBatches).size(), 1u);
        return GetKernelRuns(kernel.mediaBatches).at(0);
    }

    const SAvcRequest intra{I, 0, 0, 0};
};
ON_EACH_GENERATION(CallerControl);

TEST_P(CallerControl, RunsOneKernelOfItsOwnBinaryWithTheCallersRecords) {
    OpenControlled();
    ASSERT_EQ(Steer(intra, 12, 0, {{ControlTables, std::vector<uint32_t>(9 * 32, 77)}}), S_OK);
    EXPECT_EQ(Only().Binary(), IsVorn6() ? 1u : 0u);
    EXPECT_THAT(Only().descriptor, ElementsAre(256, 0, 0x870, 20, 0x10000, 0, 0, 0));
    EXPECT_THAT(Only().Entries(), ElementsAre(0, 1, 2, 3, 4, 5, 10));
    EXPECT_THAT(WordsOf(Only().heap.subspan(0x860 + 1020, 8)), ElementsAre(77, 0x120FF10F));
    EXPECT_EQ(Only().Address(1), AddressOf(videoBuffers[ControlOutput], 1));
    EXPECT_EQ(Only().Command("SetHeapBases")[4], AddressOf(videoBuffers[ControlInput], 1) | 1);
    EXPECT_THAT(
        Only().objectHeads.at(3), ElementsAre(0x71000005, 0, 1 << 21 | 96, 4 * 96, 1 << 16, 15));

    ASSERT_EQ(Steer({P, 1, 1, 3, {0}}), S_OK);
    EXPECT_EQ(Only().Number(), kPFrame);
    SAvcRequest between(B, 2, 2, 1, {0, 1}, {1});
    between.picture.control = 0x44;
    between.picture.referenceOrderCounts[1][0] = 6;
    ASSERT_EQ(Steer(between), S_OK);
    EXPECT_EQ(Only().Number(), kBFrame);
    EXPECT_THAT(Only().Constants(),
        ElementsAre(0x40040203, 0x00FFFEFD, 0x04030201, 0x03000000, 0x00550800, 0x04040100, 0, 0));
    EXPECT_THAT(Only().Entries(), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 13));
    EXPECT_EQ(Only().Address(11), AddressOf(reconstructed, 1));
    for (const uint32_t entry : {0, 1, 2, 8, 9}) {
        EXPECT_EQ(Only().surfaces.at(entry).words[3], IsVorn6() ? 0u : 3u)
            << "the size of an element of entry " << entry << ", less one";
    }
    between.slice.spatialDirect = false;
    ASSERT_EQ(Steer(between, 6), S_OK);
    EXPECT_EQ(Only().Number(), kTemporalBFrame);
    EXPECT_EQ(Only().Blocks(), (SBlocks{{0, 0}, {1, 0}, {2, 0}, {0, 1}, {3, 0}, {1, 1}}));

    sequence.frameMacroblocksOnly = false;
    ASSERT_EQ(Steer(Field(intra, false), 8), S_OK);
    ASSERT_EQ(Steer(Field({P, 0, 0, 0, {0}}, true), 8), S_OK);
    EXPECT_EQ(Only().Address(8), Only().Address(2) - 4096) << "the upper field's vectors";
}

TEST_P(CallerControl, TakesAPictureInParts) {
    OpenControlled(2);
    // The second picture is cut elsewhere, and the third as the first.
    for (const UINT firstCount : {4, 8, 4, 4}) {
        ASSERT_EQ(Bind(videoBuffers[ControlInput], ControlInput), S_OK);
        ASSERT_EQ(Steer(intra, firstCount), S_OK);
        EXPECT_EQ(Only().objects.size(), firstCount);
        ASSERT_EQ(Steer(intra, 12 - firstCount, firstCount), S_OK);
        EXPECT_EQ(Only().objects.size(), 12 - firstCount);
        EXPECT_EQ(Only().Blocks().front(), std::pair(0u, firstCount / 4));
        EXPECT_EQ(Only().objectHeads.back()[3], 11u * 96);
    }
    EXPECT_EQ(Steer(intra, 4), E_INVALIDARG) << "a third part";
    ASSERT_EQ(Bind(videoBuffers[ControlInput], ControlInput), S_OK);
    for (const auto& [count, first] : {std::pair(8u, 8u), {4u, 2u}, {4u, 0x2000000u}, {0u, 0u}}) {
        EXPECT_EQ(Steer(intra, count, first), E_INVALIDARG) << count << " from " << first;
        EXPECT_TRUE(Submissions().empty());
    }
}

TEST_P(CallerControl, RefusesMoreRecordsThanThePictureOrTheBufferHas) {
    // The objects of such a picture end right before the end of a page.
    sequence = AvcSequence(1024, 544);
    OpenEncoder(kAvcEncoderGuid, kSearchOnly, 1024, 544);
    ASSERT_EQ(SetCallerControl(true), S_OK);
    MakeBuffers();
    EXPECT_EQ(Steer(intra, 2177), E_INVALIDARG);
    EXPECT_EQ(Steer(intra, 2176), S_OK);
    const sim::SResourceDescription small = {.format = D3DDDIFMT_P8,
        .width = 96,
        .height = 12,
        .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
        .chainLength = 2};
    for (const EEncodeBuffer role : {ControlInput, ControlOutput}) {
        ASSERT_EQ(Bind(device->CreateResource(small), role), S_OK);
        EXPECT_EQ(Steer(intra, 2176), E_INVALIDARG);
        ASSERT_EQ(Bind(videoBuffers[role], role), S_OK);
    }
}

TEST_P(CallerControl, LeavesTheUsualKernelsWhenItsOwnCanNotBeHad) {
    OpenAvc(kSearchOnly);
    for (const auto& [kind, calls] :
        {std::pair(sim::ECallback::Allocate, 3u), {sim::ECallback::Lock, 4u}}) {
        for (uint32_t number = 1; number <= calls; ++number) {
            kernel.FailCallback(number, kind, E_OUTOFMEMORY, 2);
            EXPECT_EQ(SetCallerControl(true), E_OUTOFMEMORY);
            kernel.StopFailingCallbacks();
            EXPECT_THAT(Search(intra), ElementsAre(kScaleFrame, kIFrame));
            EXPECT_GT(Run(kIFrame).Binary(), 1u);
        }
    }
}

} // namespace
