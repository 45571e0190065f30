/*
 * Checks how command buffers are built, submitted, kept or dropped, and how the surfaces they
 * refer to are allocated and accessed. A CCommandBuffer writes into the context of a slot, where
 * kept commands outlive the object that wrote them, and the fixture compares what the simulated
 * kernel received word by word. The last tests cover the lifetime of a shared GPU context and the
 * contents of a reallocated surface.
 */
#include "media/os/command_buffer.h"

#include <numeric>

#include "media/os/os_interface.h"
#include "support/media/media_test.h"

namespace Media {
namespace {

using testing::ElementsAre;

class MediaBatches : public MediaTest {
protected:
    void SetUp() override {
        Open();
        // Flushed before submissions are kept, so that work left from opening the device does not
        // appear in Sent().
        device->Flush();
        kernel.keepsSubmissions = true;
        // The tests submit words that are no real commands, such as 1, 2, 3, 4, so nothing should
        // be executed.
        kernel.execution = sim::EExecution::Discarding;
        ASSERT_EQ(buffer.CreateBuffer(GetMediaDevice(), 4096), S_OK);
    }

    const std::vector<sim::SSubmission>& Sent() const { return kernel.Submissions(); }

    COwnedSurface buffer;
};
ON_EACH_GENERATION(MediaBatches);

TEST_P(MediaBatches, BeginWithTheirHeaderAndListEachAllocationOnce) {
    GetMediaDevice().workloadTag = {0x6123, 5, 0};
    CCommandBuffer commands(GetMediaDevice(), D3d::kMainSlot);
    commands.WriteHeader(4096, {.allowsMediaReset = true, .isLargePicture = true});
    // The buffer gets index 1 both times, although one use writes and the other does not. The list
    // of two entries checked below confirms that it was not added again.
    EXPECT_EQ(commands.AddResource(buffer, true), 1u);
    EXPECT_EQ(commands.AddResource(buffer, false), 1u);
    commands.WriteZeros(4);
    ASSERT_EQ(commands.Submit(), S_OK);

    ASSERT_EQ(Sent().size(), 1u);
    // The product of generation 7.5 is the one that wants the size of the tail twice.
    const bool isRepeated = GetParam() == sim::kGeneration7_5;
    // The last word joins two parts of the workload tag: 5 << 16 | 0x6123. The tail is the 4 bytes
    // of zeros written above.
    EXPECT_THAT(
        std::span(Sent()[0].words).first(4), ElementsAre(isRepeated ? 0x00110AEB : 0x00010AEB,
                                                 isRepeated ? 0x1004 : 4, 0xA000, 0x00056123));
    // Four header words and one of zeros make 5. On generation 7.5 they are filled up to 8.
    EXPECT_EQ(Sent()[0].words.size(), GetParam() == sim::kGeneration7_5 ? 8u : 5u);
    ASSERT_EQ(Sent()[0].allocations.size(), 2u);
    EXPECT_EQ(Sent()[0].allocations[1].hAllocation, buffer.GetAllocationHandle());
    EXPECT_EQ(GetMediaDevice().workloadTag.submissionCount, 1);
}

TEST_P(MediaBatches, ThatDoNotFitAreNotSentAndLeaveNothingBehind) {
    {
        CCommandBuffer commands(GetMediaDevice(), D3d::kMainSlot);
        commands.WriteHeader(2048);
        commands.AddPatchLocation(commands.AddResource(buffer, true), 0, 16);
        // One word more than there is room for. The writes report nothing here; the overflow shows
        // when Submit fails.
        commands.WriteZeros(commands.GetRemaining() + 4);
        EXPECT_EQ(commands.Submit(), E_FAIL);
        commands.WriteHeader(); // and this one is abandoned
    }
    device->Flush();
    EXPECT_TRUE(Sent().empty());

    CCommandBuffer commands(GetMediaDevice(), D3d::kMainSlot);
    commands.WriteHeader();
    ASSERT_EQ(commands.Submit(), S_OK);
    // Four words are the header alone, so neither the zeros, the patch nor the abandoned header
    // has survived in the slot.
    EXPECT_EQ(Sent()[0].words.size(), 4u);
    EXPECT_LE(Sent()[0].allocations.size(), 1u);
    EXPECT_TRUE(Sent()[0].patches.empty());
}

TEST_P(MediaBatches, GoOnWhereAnEarlierWriterKeptItsCommands) {
    CMediaDevice& media = GetMediaDevice();
    ASSERT_EQ(media.CreateGpuContext(kVideoSlot, kVideoEngine), S_OK);
    {
        CCommandBuffer first(media, kVideoSlot);
        first.WriteHeader();
        first.AddResource(buffer, false);
        ASSERT_TRUE(first.Keep());
        // Written after Keep and therefore lost when the object goes, while the header and the
        // resource stay for the next writer.
        first.Write(uint32_t{0xBAD});
    }
    {
        CCommandBuffer second(media, kVideoSlot);
        second.Write(std::array<uint32_t, 4>{1, 2, 3, 4});
        ASSERT_EQ(second.Submit(), S_OK);
    }
    EXPECT_EQ(Sent().back().node, kVideoEngine);
    // The second writer added no header, yet its words begin at index 4, behind the kept one.
    EXPECT_THAT(std::span(Sent().back().words).subspan(4), ElementsAre(1, 2, 3, 4));
    EXPECT_EQ(Sent().back().allocations.size(), 2u);
    media.DestroyGpuContext(kVideoSlot);
}

TEST_P(MediaBatches, FindTheSharedContextUntilItsLastUserHasGone) {
    for (int round = 0; round < 10; ++round) {
        MediaOsInterface staying(GetMediaDevice());
        ASSERT_EQ(staying.Initialize(), S_OK);
        // A temporary that is gone at the end of the statement. The context must outlast it,
        // because the other interface still uses it.
        ASSERT_EQ(MediaOsInterface(GetMediaDevice()).Initialize(), S_OK);
        staying.SelectGpuContext(kVeboxSlot);
        CCommandBuffer commands = staying.GetCommandBuffer();
        commands.WriteHeader();
        // Only generation 7.5 can submit to this slot; elsewhere the commands have nowhere to go.
        EXPECT_EQ(commands.Submit(), GetParam() == sim::kGeneration7_5 ? S_OK : E_FAIL);
    }
    EXPECT_EQ(GetMediaDevice().GetGpuContext(kVeboxSlot), nullptr);
}

TEST_P(MediaBatches, SurfacesKeepWhatIsWrittenAndAreMadeAnewOnlyForAnotherSize) {
    COwnedSurface surface;
    bool isNew = false;
    ASSERT_EQ(surface.Reallocate(GetMediaDevice(), EMediaFormat::A8R8G8B8, 5, 3, 0, &isNew), S_OK);
    EXPECT_TRUE(isNew);
    std::vector<uint8_t> written(5 * 3 * 4), read(written.size());
    std::iota(written.begin(), written.end(), 1);
    ASSERT_EQ(MediaOs_WriteResource(surface, 32, written), S_OK);
    ASSERT_EQ(surface.Reallocate(GetMediaDevice(), EMediaFormat::A8R8G8B8, 5, 3, 0, &isNew), S_OK);
    EXPECT_FALSE(isNew);
    ASSERT_EQ(MediaOs_ReadResource(surface, 32, read), S_OK);
    EXPECT_EQ(read, written);
    // The picture takes 5 * 3 * 4 = 60 bytes, so a span of 59 is one too short.
    EXPECT_EQ(MediaOs_ReadResource(surface, 32, std::span(read).first(59)), E_FAIL);
    EXPECT_EQ(MediaOs_FillResource(buffer, 4097, 0), E_FAIL);

    ASSERT_EQ(surface.Reallocate(GetMediaDevice(), EMediaFormat::NV12, 64, 64), S_OK);
    // In NV12 the chroma plane follows the 64 rows of luma, so it starts at row 64.
    EXPECT_EQ(surface.GetRow(surface.uPlane), 64u);
}

} // namespace
} // namespace Media
