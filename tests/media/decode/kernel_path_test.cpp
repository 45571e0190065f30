// The decoders of the generations that get no device. Nothing runs their batches here: the tests
// read the words.

#include <random>

#include "media/decode/mpeg2_pictures.h"
#include "media/decode/vc1/chroma_vectors.h"
#include "media/hw/common/wavefront.h"
#include "media/os/dxva_registry.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using testing::ElementsAre;
using enum EAdapterFlag;
using SWords = std::vector<uint32_t>;

class KernelDecoder : public Mpeg2Test {
protected:
    KernelDecoder() {
        SetFlag(MultiFormatEngine, false);
        kernel.adapterBlock.SetValueAt(8, 10);
        kernel.execution = sim::EExecution::Discarding;
        // In every set of kernels, kernel k begins at 64 k.
        SWords table;
        for (uint32_t set = 0; set <= CKernelTable::kPlainKernelCount; ++set)
            table.push_back(256 * set);
        for (uint32_t word = 0; word < 64 * CKernelTable::kPlainKernelCount; ++word)
            table.push_back(word % 64 * 64 + 2);
        PutSystemFile(
            CKernelTable::GetFileName(EKernelTableIndex::Vorn5_75, EKernelTableKind::Plain),
            sim::SBytes(table));
    }

    void OpenDecoder(const GUID& guid) {
        OpenAs(Dovr3D::kGeneration5_75);
        Mpeg2Test::OpenDecoder(guid);
    }

    const sim::SSubmission& Batch(size_t back = 0) const {
        return kernel.Submissions().rbegin()[back];
    }
    // From the first word that is the header.
    static SWords Find(const sim::SSubmission& batch, uint32_t header, size_t count) {
        const auto found = std::ranges::find(batch.words, header);
        return batch.words.end() - found < ptrdiff_t(count) ? SWords(count)
                                                            : SWords(found, found + count);
    }
    SWords Memory(
        const sim::SSubmission& batch, uint32_t index, size_t offset, size_t count) const {
        SWords words(count);
        std::memcpy(words.data(),
            &kernel.FindAllocation(batch.allocations.at(index).hAllocation)->Bytes()[offset],
            4 * count);
        return words;
    }
    SWords Object(const sim::SSubmission& batch, size_t index, size_t size) const {
        return Memory(batch, Find(batch, 0x18800680, 2)[1] >> 20, 4 * index * size, size);
    }
    SWords State(const sim::SSubmission& batch, size_t offset, size_t count) const {
        return Memory(batch, Find(batch, 0x61010006, 2)[1], offset, count);
    }
    uint32_t KernelOf(const sim::SSubmission& batch, size_t descriptor) const {
        return (State(batch, 96 + 16 * descriptor, 1)[0] - 2688) / 64;
    }

    static DXVA_PictureParameters Vc1Picture(uint16_t index, uint16_t forward = kNone) {
        DXVA_PictureParameters picture = Picture(index, forward);
        picture.bPicExtrapolation = 1;
        return picture;
    }
    static SBuffers Vc1Macroblocks(
        const DXVA_PictureParameters& picture, const std::vector<DXVA_MBctrl_P>& records) {
        SBuffers buffers = Macroblocks(picture, records);
        buffers[1].macroblockCount = records.size();
        buffers.emplace_back(D3DDDIFMT_DEBLOCKINGDATA, Data(128));
        return buffers;
    }

    static DXVA_PicParams_H264 AvcPicture(uint8_t index, std::vector<uint8_t> references = {}) {
        DXVA_PicParams_H264 picture{};
        picture.wFrameWidthInMbsMinus1 = kColumns - 1;
        picture.wFrameHeightInMbsMinus1 = kRows - 1;
        picture.CurrPic = {index};
        picture.wBitFields = references.empty() ? 0x9050 : 0x1050;
        picture.CurrFieldOrderCnt[0] = 10 + index;
        references.resize(16, 0xFF);
        std::memcpy(picture.RefFrameList, references.data(), 16);
        return picture;
    }
    static DXVA_Slice_H264_Long AvcSlice(uint8_t type, uint16_t first = 0) {
        DXVA_Slice_H264_Long slice{};
        slice.SliceBytesInBuffer = 40;
        slice.first_mb_in_slice = first;
        slice.BitOffsetToSliceData = 21;
        slice.slice_type = type;
        slice.disable_deblocking_filter_idc = 1;
        return slice;
    }
    static SBuffers AvcBuffers(
        const DXVA_PicParams_H264& picture, const std::vector<DXVA_Slice_H264_Long>& slices) {
        std::vector<DXVA_MBctrl_H264> records(kColumns * kRows);
        for (uint16_t address = 0; address < records.size(); ++address) {
            records[address].dwMBtype = 0x100;
            records[address].CurrMbAddr = address;
        }
        return {{D3DDDIFMT_PICTUREPARAMSDATA, picture}, {D3DDDIFMT_MACROBLOCKDATA, records},
            {D3DDDIFMT_SLICECONTROLDATA, slices}, {D3DDDIFMT_BITSTREAMDATA, Data()},
            {D3DDDIFMT_DEBLOCKINGDATA, Data(1024)}};
    }
};
INSTANTIATE_TEST_SUITE_P(, KernelDecoder, testing::Values(sim::kGeneration6));

TEST_P(KernelDecoder, RunsMpeg2SlicesAndMacroblocks) {
    SetFlag(PrefetchMediaData);
    OpenDecoder(DXVA2_ModeMPEG2_VLD);
    ASSERT_EQ(Decode(surfaces[0], Bitstream(Picture(0, 1))), S_OK);
    EXPECT_THAT(Find(Batch(), 0x70000001, 3), ElementsAre(0x70000001, 65, 0));
    EXPECT_EQ(Find(Batch(), 0x78010004, 2)[1], 0x0A000003u);
    EXPECT_THAT(Find(Batch(), 0x60010000, 4), ElementsAre(0x60010000, 0xF1, 0x60020100, 0x4CF));
    EXPECT_THAT(State(Batch(), 0, 3), ElementsAre(0, 71u << 25 | 0x171208, 0x60));
    EXPECT_THAT(State(Batch(), 112, 2), ElementsAre(2688 + 128, 0x41000000));
    EXPECT_EQ(State(Batch(), 1568, 1)[0], 0x00100008u);
    const SWords second = Object(Batch(), 1, 18);
    EXPECT_EQ(second[7], 2u) << "bytes 24 to 39 lie in two units";
    EXPECT_THAT(
        std::span(second).last(6), ElementsAre(0x71000004, 0, 16, 24, 0x00010406, 0x07000000));

    SetFlag(PrefetchMediaData, false);
    OpenDecoder(DXVA2_ModeMPEG2_MoComp);
    const std::vector<DXVA_MBctrl_P> records{
        {{5, 0x0204, 8, 0x03C0, {}}, {{}, {3, 4}}}, {{6, 0, 1 << 24, 0, {}}, {{9, 9}}}};
    ASSERT_EQ(Decode(surfaces[0], Macroblocks(Picture(0, 1, 2), records)), S_OK);
    EXPECT_THAT(Object(Batch(), 0, 12), ElementsAre(0x7100000A, 5, 512, 32, 0x02040000, 32,
                                            0x000F03C0, 0x00100010, 0, 0x00040003, 0, 0));
    EXPECT_THAT(Object(Batch(), 2, 12),
        ElementsAre(0x7100000A, 2, 0, 0, 0x02020000, 0, 0x000F0000, 0x00100030, 0, 0, 0, 0));
}

TEST_P(KernelDecoder, RunsVc1MacroblocksAndBothPasses) {
    OpenDecoder(DXVA2_ModeVC1_C);
    DXVA_PictureParameters picture = Vc1Picture(0, 1);
    picture.bBidirectionalAveragingMode = 1 << 4;
    picture.wBitstreamPCEelements = 5;
    picture.bPicDeblocked = 0x22;
    const std::vector<DXVA_MBctrl_P> records{{{4, 0x0011, 0, 0, {}}, {}},
        {{5, 0x0011, 3, 0, {}}, {}}, {{6, 0x0202, 4, 0x0040, {}}, {{-211, 7}}}};
    SBuffers returned;
    BeginFrame(surfaces[0], surfaces[1]);
    ASSERT_EQ(Execute(Vc1Macroblocks(picture, records), &returned), S_OK);

    const sim::SSubmission& main = Batch(2);
    EXPECT_THAT(State(main, 1216, 3), ElementsAre(0xFFC0FFC0, 15680 * 0x10001, 16384 * 0x10001));
    EXPECT_EQ(KernelOf(main, 2), 33u) << "the kernel that compensates";
    EXPECT_THAT(
        Find(main, 0x71020004, 6), ElementsAre(0x71020004, 0, 0x06800000, 0, 8, 0x00040004));
    const SWords smoothed = Object(main, 1, 13);
    EXPECT_THAT(std::span(smoothed).first(6),
        ElementsAre(0x7101000B, 0, 0x01000004, 12, 0x00110FC0, 0x08FC0101));
    EXPECT_EQ(Object(main, 2, 13)[6], 0x0007FF41u)
        << "pulled back to 16 pixels left of the picture";
    EXPECT_EQ(Object(main, 3, 13)[2] >> 24, 31u) << "the row is filled";

    EXPECT_EQ(Batch(1).words[3] & 0xFFFF, 0x3045u);
    EXPECT_THAT(Find(Batch(1), 0x7100000A, 9), ElementsAre(0x7100000A, 7, 0, 0, 0x00100010,
                                                   0x01000100, 0x04010104, 0x0101004C, 0x00400040));
    EXPECT_THAT(std::span(returned[3].bytes).subspan(8, 8), ElementsAre(6, 7, 8, 9, 10, 11, 1, 1));
    EXPECT_EQ(KernelOf(Batch(), Object(Batch(), 23, 12)[1]), 31u);
    EXPECT_EQ(Object(Batch(), 24, 12)[0], 0x05000000u);
    EXPECT_EQ(State(Batch(), 1224, 1)[0], 2u);
}

TEST_P(KernelDecoder, ParsesVc1SlicesOnTheBitstreamEngine) {
    OpenDecoder(kSecondPrivateVc1Guid);
    SBuffers buffers = Bitstream(Vc1Picture(0), Slices({0, 2, 2, 3}));
    ASSERT_EQ(Decode(surfaces[0], buffers), S_OK);
    EXPECT_EQ(Batch(1).node, 1u);
    EXPECT_EQ(std::ranges::count(Batch(1).words, 0x75080007u), 3);
    EXPECT_THAT(Find(Batch(1), 0x75080007, 5), ElementsAre(0x75080007, 16, 4, 6, 2 << 24));
    EXPECT_THAT(Memory(Batch(1), Find(Batch(1), 0x76000002, 2)[1] >> 16, 7 * 64, 6),
        ElementsAre(0x7101000A, 0, 0x1F000000, 0, 0x02000008, 0x103));

    buffers = Bitstream(Vc1Picture(1, 0));
    buffers.emplace_back(170, std::array<uint8_t, 12>{0, 0, 0, 4 << 2});
    ASSERT_EQ(Decode(surfaces[1], buffers), S_OK);
    EXPECT_EQ(Find(Batch(1), 0x76080003, 2)[1], 128u * 96) << "a skipped picture is copied";
    EXPECT_EQ(Find(Batch(), 0x18800680, 1)[0], 0u);
}

TEST_P(KernelDecoder, ParsesAvcSlicesOnTheBitstreamEngine) {
    SetFlag(NoAvcWeight128);
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "AVC HW Scoreboard", 1);
    OpenDecoder(kAvcVldGuid);
    for (const uint8_t index : {0, 1})
        ASSERT_EQ(Decode(surfaces[index], AvcBuffers(AvcPicture(index), {AvcSlice(2)})), S_OK);
    DXVA_PicParams_H264 picture = AvcPicture(2, {0, 0x81});
    picture.wBitFields |= 1 << 8;
    DXVA_Slice_H264_Long slice = AvcSlice(0, 6);
    slice.RefPicList[0][0] = {1};
    slice.Weights[0][0][0][0] = 128;
    slice.Weights[0][0][1][0] = 1;
    slice.disable_deblocking_filter_idc = 0;
    ASSERT_EQ(Decode(surfaces[2], AvcBuffers(picture, {slice, AvcSlice(10)})), S_OK);

    const sim::SSubmission& parsing = Batch(2);
    EXPECT_THAT(Find(parsing, 0x74000004, 6),
        ElementsAre(0x74000004, 16, 0x00040004, 0x5410, 0x30000504, 0x7101000A));
    const SWords lists = Find(parsing, 0x74020038, 11);
    EXPECT_EQ(lists[2], 0x80808042u);
    EXPECT_EQ(lists[10], 0x01000200u) << "2 stands for 128";
    EXPECT_EQ(State(Batch(1), 1280, 1)[0], 2u);
    const SWords addresses = Find(parsing, 0x74030048, 74);
    EXPECT_EQ(addresses[6 + 2] & 0xFFFFF, 512u);
    EXPECT_EQ(addresses[40 + 2], 11u);
    EXPECT_EQ(addresses[72], 12u);
    EXPECT_THAT(Find(parsing, 0x7408000E, 8),
        ElementsAre(0x7408000E, 34, 6, 0, 0x10000, 0x401A0000, 0x01020006, 0x82));
    EXPECT_EQ(std::ranges::count(parsing.words, 0x7408000Eu), 2)
        << "the good slice and the closing one";
    EXPECT_EQ(std::ranges::count(Batch(1).words, 0x71000003u), 16);
    EXPECT_EQ(Find(Batch(), 0x7100000A, 2)[1], 18u);

    EXPECT_EQ(Decode(surfaces[0], AvcBuffers(AvcPicture(0, {9}), {slice})), S_OK)
        << "after a jump, players list frames that were never decoded";
}

TEST_P(KernelDecoder, TellsAvcFieldsAndEmptyLists) {
    OpenDecoder(DXVA2_ModeH264_E);
    DXVA_PicParams_H264 field = AvcPicture(0);
    field.wBitFields = 0x51;
    field.CurrFieldOrderCnt[1] = 77;
    sim::SResource* reference = NewSurface();
    for (const uint8_t entry : {0x00, 0x80}) {
        field.CurrPic = {entry};
        ASSERT_EQ(Decode(reference, AvcBuffers(field, {AvcSlice(2)})), S_OK);
    }
    EXPECT_THAT(
        Find(Batch(1), 0x74000004, 5), ElementsAre(0x74000004, 16, 0x40004, 0x5710, 0x30000401));
    EXPECT_EQ(Find(Batch(1), 0x74030048, 74)[39] & 0xFFFFF, 512u) << "each field has a slot";

    DXVA_Slice_H264_Long slice = AvcSlice(1);
    slice.num_ref_idx_l0_active_minus1 = 255;
    slice.RefPicList[1][0] = {0x80};
    const SBuffers buffers = AvcBuffers(AvcPicture(1, {0}), {slice});
    ASSERT_EQ(Decode(surfaces[1], buffers), S_OK);
    const SWords lists = Find(Batch(1), 0x74020010, 18);
    EXPECT_THAT((std::array{lists[2], lists[10]}), ElementsAre(0x80808080, 0x80808021));
    const SWords addresses = Find(Batch(1), 0x74030048, 74);
    EXPECT_THAT(
        (std::array{addresses[6] & 0xFFFFF, addresses[7] & 0xFFFFF, addresses[40], addresses[41]}),
        ElementsAre(0, 512, 10, 77));

    DXVA_PicParams_H264 pairs = AvcPicture(1);
    pairs.wBitFields = 0x8052;
    ASSERT_EQ(Decode(surfaces[1], AvcBuffers(pairs, {AvcSlice(2, 6)})), S_OK);
    EXPECT_EQ(Find(Batch(1), 0x7408000E, 8)[6], 0x0202000Cu) << "the third of the second pairs";

    BeginFrame(surfaces[1]);
    ASSERT_EQ(Execute({buffers[0]}), S_OK);
    device->Destroy(reference);
    EXPECT_EQ(Execute({buffers[2], buffers[3]}), E_INVALIDARG);
}

TEST_P(KernelDecoder, PlacesPairsOfAvcMacroblocks) {
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "AVC HW Scoreboard", 1);
    OpenDecoder(kAvcIdctGuid);
    ASSERT_EQ(Decode(surfaces[0], AvcBuffers(AvcPicture(0), {AvcSlice(2)})), S_OK);
    DXVA_PicParams_H264 picture = AvcPicture(1, {0});
    picture.wBitFields = 0x52;
    SBuffers buffers = AvcBuffers(picture, {AvcSlice(0)});
    auto* records = reinterpret_cast<DXVA_MBctrl_H264*>(buffers[1].bytes.data());
    // The first two pairs have intra fields. The last pair has fields that move.
    for (uint32_t address = 0; address < 4; ++address) {
        records[address].dwMBtype = 0x6000;
        records[address].intra.bMbIntraStruct = 0x70; // both on the left, and above
    }
    records[15].dwMBtype = 0x4100;
    ASSERT_EQ(Decode(surfaces[1], buffers), S_OK);

    const auto wordsOf = [&](size_t index) {
        const SWords object = Object(Batch(), index, 12);
        return std::array{object[1], object[2], object[4], object[5], object[7], object[8]};
    };
    EXPECT_THAT(wordsOf(2), ElementsAre(0x30003001, 0x02200000, 0x06006016, 1, 0x13, 0));
    EXPECT_THAT(wordsOf(3), ElementsAre(0x20019001, 0x02200000, 0x07006016, 1, 0x13, 0));
    EXPECT_THAT(wordsOf(15), ElementsAre(0x30003, 0x06200000, 0x07204106, 0x103, 0, 0x80808080));
}

TEST_P(KernelDecoder, OrdersAvcMacroblocksAndResolvesTheirReferences) {
    OpenDecoder(kAvcIdctGuid);
    for (const uint8_t index : {0, 1})
        ASSERT_EQ(Decode(surfaces[index], AvcBuffers(AvcPicture(index), {AvcSlice(2)})), S_OK);
    DXVA_Slice_H264_Long slice = AvcSlice(1);
    slice.RefPicList[1][1] = {0x81};
    SBuffers buffers = AvcBuffers(AvcPicture(2, {0, 1}), {slice});
    auto& record = reinterpret_cast<DXVA_MBctrl_H264*>(buffers[1].bytes.data())[kColumns];
    record.dwMBtype = 9 << 8; // side by side: list 0, list 1
    record.inter.bRefPicSelect[1][1] = 1;
    record.wPatternCode[0] = 0x8003;
    record.bQpPrime[0] = 26;
    ASSERT_EQ(Decode(surfaces[2], buffers), S_OK);
    EXPECT_THAT(
        Object(Batch(), 3, 12), ElementsAre(0x7101000A, 0, 0x04000000, 0, 0x00400904, 0xC0010100,
                                    0x1A00, 0x0400, 0x81008100, 0x81008100, 0x00A000A0, 13 * 16));
    EXPECT_THAT(
        Find(Batch(), 0x71020004, 6), ElementsAre(0x71020004, 0, 0x10800000, 0, 0x00030003, 16));

    record.dwMBtype = 1; // of a slice that is not there
    EXPECT_EQ(Decode(surfaces[2], buffers), E_INVALIDARG);
}

TEST_P(KernelDecoder, SurvivesDamagedBuffers) {
    std::vector<DXVA_MBctrl_P> records;
    for (uint16_t address = 0; address < kColumns * kRows; ++address)
        records.push_back({{address, 0x021A, address, 0xAFC0, {1}}, {}});
    const SBuffers avc = AvcBuffers(AvcPicture(0), {AvcSlice(1), AvcSlice(0, 3)});
    const SBuffers macroblocks = Vc1Macroblocks(Vc1Picture(0, 1), records);
    const std::pair<GUID, SBuffers> cases[] = {{DXVA2_ModeMPEG2_IDCT, macroblocks},
        {DXVA2_ModeVC1_B, macroblocks}, {DXVA2_ModeVC1_C, macroblocks},
        {kSecondPrivateVc1Guid, Bitstream(Vc1Picture(0, 1))}, {kAvcMoCompGuid, avc},
        {DXVA2_ModeH264_E, avc}};
    for (const auto& [guid, good] : cases) {
        OpenDecoder(guid);
        for (const uint32_t seed : GetSeeds(60)) {
            std::mt19937 random(seed);
            SBuffers damaged = good;
            for (uint32_t changes = 1 + random() % 12; changes > 0; --changes) {
                std::vector<uint8_t>& bytes = damaged[random() % 3].bytes;
                bytes[random() % std::min<size_t>(bytes.size(), 100)] =
                    random() % 2 ? random() : random() % 4;
            }
            BeginFrame(surfaces[0], surfaces[1]);
            Execute(damaged);
            EndFrame();
            ASSERT_EQ(Decode(surfaces[0], good), S_OK)
                << "decoder " << std::hex << guid.Data1 << ", seed " << std::dec << seed;
        }
    }
}

TEST_P(KernelDecoder, IsNotMadeWithoutItsKernels) {
    OpenAs(Dovr3D::kGeneration5);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, 64, 64), E_INVALIDARG);
}

TEST(Wavefronts, TakeEachMacroblockAfterItsNeighbours) {
    std::vector<uint16_t> order(12);
    CodecHal_WavefrontOrder26(4, 3, order);
    EXPECT_THAT(order, ElementsAre(0, 1, 2, 4, 3, 5, 6, 8, 7, 9, 10, 11));
    CodecHal_WavefrontOrder45(4, 3, order);
    EXPECT_THAT(order, ElementsAre(0, 1, 4, 2, 5, 8, 3, 6, 9, 7, 10, 11));
    CodecHal_WavefrontOrderMbaff(3, 4, order);
    EXPECT_THAT(order, ElementsAre(0, 1, 2, 3, 4, 6, 5, 7, 8, 9, 10, 11));
}

TEST(Vc1ChromaVectors, ComeOfTheBlocksThatMove) {
    SVc1Vectors luma{{{-6, 7}, {100, 0}, {30, 0}, {-6, 7}}};
    EXPECT_EQ(CodecHal_Vc1ChromaMv(6, luma), (SVc1Vector{-3, 4}));
    EXPECT_EQ(CodecHal_Vc1ChromaMv(0, luma), (SVc1Vector{6, 2}));
    EXPECT_EQ(CodecHal_Vc1ChromaMv(1, luma), (SVc1Vector{15, 0}));
    EXPECT_EQ(CodecHal_Vc1ChromaMv(7, luma), SVc1Vector{});
    const SFieldChroma field = CodecHal_Vc1FieldChromaMv(9, true, true, luma);
    EXPECT_EQ(field.vector, (SVc1Vector{-2, 4}));
    EXPECT_TRUE(field.refersToBottom);
    EXPECT_EQ(luma[1].y, -2);
}

} // namespace
