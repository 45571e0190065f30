#include <random>
#include <set>

#include "media/decode/avc_pictures.h"
#include "simulator/media/codecs/avc_syntax.h"
#include "support/allocation_failures.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using testing::ElementsAre;
using testing::ElementsAreArray;
using enum EAdapterFlag;
using SShortSlices = std::vector<DXVA_Slice_H264_Short>;

class Avc : public AvcTest {
protected:
    // Tries the same with the engine decoder and with the codec layer.
    void OnBothPaths(const std::function<void(bool usesCodecLayer)>& test,
        const GUID& guid = DXVA2_ModeH264_E, bool isShort = false) {
        for (const bool usesCodecLayer : {false, true}) {
            SCOPED_TRACE(usesCodecLayer ? "codec layer" : "engine decoder");
            OpenAvc(usesCodecLayer, guid, isShort);
            test(usesCodecLayer);
            DestroyDecodeDevice(decoder);
        }
    }
    std::vector<uint32_t> Words(
        std::string_view name, size_t from, size_t count, size_t which = 0) {
        const std::vector<uint32_t> words = Commands(name).at(which).words;
        return {words.begin() + from, words.begin() + from + count};
    }
    std::string Sequence() const {
        std::string text;
        for (const std::string_view name : CommandNames())
            text.append(text.empty() ? "" : " ").append(name);
        return text;
    }
};
ON_EACH_GENERATION(Avc);

TEST_P(Avc, WritesAPictureAndReportsIt) {
    OnBothPaths([&](bool isLayer) {
        SPicture picture = Picture(5, {}, 0x3080 | kWeighted | kImplicitB);
        picture.chroma_qp_index_offset = -2;
        picture.second_chroma_qp_index_offset = 3;
        picture.pic_init_qp_minus26 = -4;
        picture.entropy_coding_mode_flag = picture.deblocking_filter_control_present_flag = 1;
        picture.num_ref_idx_l0_active_minus1 = picture.log2_max_pic_order_cnt_lsb_minus4 = 2;
        picture.log2_max_frame_num_minus4 = 5;
        picture.frame_num = 9;
        SSlice slice = Slice(7);
        slice.slice_qp_delta = 6;
        slice.slice_alpha_c0_offset_div2 = -1;
        slice.slice_beta_offset_div2 = slice.cabac_init_idc = 2;
        ASSERT_EQ(DecodeAvc(picture, std::vector{slice}), S_OK);

        const std::string state = std::string(IsLatest() ? "AvcPictureIds " : "") +
                                  "AvcPicture QuantMatrix" +
                                  (IsSix() ? "" : " QuantMatrix QuantMatrix QuantMatrix") +
                                  " AvcDirectMode AvcSlice AvcSliceData VideoFlush" +
                                  (IsSix() ? " AvcSlice AvcSliceData VideoFlush" : "");
        EXPECT_EQ(Sequence(),
            isLayer ? "VideoFlush WriteMemory PipeMode VideoSurface PipeBuffers IndirectBases "
                      "BitstreamBuffers " +
                          state + " WriteMemory WriteMemory"
                    : "VideoFlush PipeMode VideoSurface WriteMemory PipeBuffers IndirectBases "
                      "BitstreamBuffers " +
                          state + " VideoFlush SaveRegister WriteMemory WriteMemory");
        EXPECT_EQ(First("PipeMode")[1], IsSix() && !isLayer ? 0x20000202u : 0x20020202u);
        const uint32_t target = AddressOf(surfaces[5]);
        EXPECT_THAT(Words("PipeBuffers", 1, 2), ElementsAre(isLayer ? 0 : target, target));
        EXPECT_EQ(StoredAt(15), 5) << "without references the target stands in";
        EXPECT_THAT(Words("AvcPicture", 1, 4),
            ElementsAre(16, IsSix() ? 0x40004 : 0x30003, IsSix() ? 0x031E1410 : 0x031E1800, 0x4BC));
        if (!IsSix()) {
            EXPECT_THAT(Words("AvcPicture", 13, 3), ElementsAre(0x000103FC, 0x02058001, 0x90000));
            EXPECT_THAT(Words("QuantMatrix", 1, 2, 3), ElementsAre(3, 0xA6A5A1A0));
        }
        EXPECT_EQ(First("QuantMatrix")[2], 0x06050100u) << "in raster order";
        EXPECT_THAT(Words("AvcDirectMode", 67, 2), ElementsAre(50, 51));
        EXPECT_THAT(Words("AvcSlice", 1, 6), ElementsAre(2, 0, 0x021C020F, 0, 0x40000, 0x80000));
        EXPECT_THAT(Words("AvcSliceData", 1, 4), ElementsAre(36, 4, 0,
                                                     IsSix()   ? 0x200C2
                                                     : isLayer ? 0x2008D
                                                               : 0x20085));
        if (IsSix()) {
            EXPECT_THAT(
                Words("AvcSlice", 4, 3, 1), ElementsAre(0x04040010, isLayer ? 0 : 0x40000, 0));
            EXPECT_EQ(Words("AvcSliceData", 4, 1, 1)[0], isLayer ? 0u : 0x80u);
        }

        ASSERT_EQ(DecodeAvc(Picture(0x86, {}, kField)), S_OK);
        const auto status = QueryStatus<DXVA_Status_H264>(3);
        EXPECT_EQ(+status[0].CurrPic.bPicEntry, 0x86);
        EXPECT_EQ(+status[0].field_pic_flag, 1);
        EXPECT_EQ(+status[1].StatusReportFeedbackNumber, 1005u);
        EXPECT_EQ(+status[1].bStatus, 0);
        EXPECT_EQ(+status[2].bBufType, 0) << "there is no third";
        EXPECT_EQ(+QueryStatus<DXVA_Status_H264>(1)[0].bBufType, 0) << "each is reported once";
    });
}

TEST_P(Avc, KeepsFrameStoresAndVectorsWhileListsNameThem) {
    OnBothPaths([&](bool) {
        ASSERT_EQ(DecodeAvc(Picture(1)), S_OK);
        const uint32_t vectorsOf1 = First("AvcDirectMode")[33];
        ASSERT_EQ(DecodeAvc(Picture(2, {1}), std::vector{Slice(kP)}), S_OK);
        const uint32_t vectorsOf2 = First("AvcDirectMode")[33];
        EXPECT_NE(vectorsOf1, vectorsOf2);

        // Picture 1 has moved to position 2 and is long-term now; it is also named twice.
        SPicture picture = Picture(3, {2, 0xFF, 0x81, 2}, kExplicitB);
        picture.wBitFields &= ~kIsReference;
        SSlice slice = Slice(kB, 0, {0, 2}, {2});
        slice.Weights[1][31][2][0] = -3;
        slice.Weights[1][31][2][1] = 7;
        slice.luma_log2_weight_denom = 6;
        slice.direct_spatial_mv_pred_flag = 1;
        ASSERT_EQ(DecodeAvc(picture, std::vector{slice}), S_OK);
        EXPECT_THAT((std::array{StoredAt(0), StoredAt(1), StoredAt(2)}), ElementsAre(1, 2, 1));
        EXPECT_THAT(Words("AvcReferences", 1, 3), ElementsAre(0, 0x80804002, 0x80808080));
        EXPECT_THAT(Words("AvcReferences", 1, 2, 1), ElementsAre(1, 0x80808040));
        EXPECT_EQ(Commands("AvcWeights").at(1)[97], 0x0007FFFDu);
        EXPECT_THAT(Words("AvcSlice", 1, 3), ElementsAre(1, 0x01020006, 0x601A0000));
        const auto direct = First("AvcDirectMode");
        EXPECT_THAT((std::array{direct[1], direct[3], direct[35], direct[37]}),
            ElementsAre(vectorsOf1, vectorsOf2, 10, 20));
        EXPECT_EQ(direct[33], direct[32]) << "nobody reads this picture's vectors";

        ASSERT_EQ(DecodeAvc(Picture(4, {2}, kImplicitB), std::vector{Slice(kB)}), S_OK);
        EXPECT_EQ(StoredAt(1), 2);
        EXPECT_EQ(First("AvcDirectMode")[33], vectorsOf1) << "free again";
        EXPECT_TRUE(Commands("AvcWeights").empty());
        EXPECT_EQ(First("AvcSlice")[2], 0x01010505u);
    });
}

TEST_P(Avc, GivesTheSeventeenthReferenceTheOldestShortTermFrameStore) {
    OpenAvc(false, kAvcVldGuid);
    for (uint8_t index = 0; index < 17; ++index)
        ASSERT_EQ(DecodeAvc(Picture(index, {uint8_t(index ? 0x80 : 0xFF)})), S_OK);
    ASSERT_EQ(DecodeAvc(Picture(17, {0x80, 16}), std::vector{Slice(kP, 0, {16, 0})}), S_OK);
    EXPECT_EQ(StoredAt(1), 16);
    EXPECT_EQ(First("AvcReferences")[2], 0x80804002u) << "the driver's own modes name indices";
    EXPECT_THAT(Words("AvcSliceData", 1, 2), ElementsAre(34, 6)) << "and skip the header";
}

TEST_P(Avc, PlacesFieldsAndPairsOfMacroblocks) {
    OnBothPaths([&](bool) {
        ASSERT_EQ(DecodeAvc(Picture(1, {}, kField)), S_OK);
        const uint32_t vectors = First("AvcDirectMode")[33];
        EXPECT_THAT(Words("AvcDirectMode", 67, 2), ElementsAre(10, 10));
        ASSERT_EQ(
            DecodeAvc(Picture(0x81, {1}, kField), std::vector{Slice(kP, 0, {0, 0x80})}), S_OK);
        EXPECT_EQ(First("AvcPicture")[3] >> 8 & 3, 3u);
        EXPECT_EQ(First("AvcDirectMode")[34], vectors);
        EXPECT_THAT(Words("AvcDirectMode", 67, 2), ElementsAre(0, 11));
        EXPECT_EQ(First("AvcReferences")[2], 0x80802120u);
        EXPECT_EQ(First("AvcSlice")[5], 0x20000u);

        ASSERT_EQ(DecodeAvc(Picture(2, {}, kMbaff), std::vector{Slice(kI), Slice(kI, 5)}), S_OK);
        EXPECT_THAT(Words("AvcSlice", 4, 3), ElementsAre(0, 0x20001, 0));
        EXPECT_THAT(Words("AvcSlice", 4, 3, 1), ElementsAre(0x0201000A, 0x40000, 0x80000));
    });
}

TEST_P(Avc, KeepsAPictureThatComesInSeveralCalls) {
    SetFlag(FillLeadingMpeg2Macroblocks);
    const auto test = [&](bool) {
        SPicture first = Picture(2, {1}, kField), second = Picture(0x82, {1, 2}, kField);
        first.direct_8x8_inference_flag = second.direct_8x8_inference_flag = 0;
        std::set<uint32_t> slots;
        for (SPicture picture : {Picture(1), first, second}) {
            SCOPED_TRACE(+picture.CurrPic.bPicEntry);
            BeginFrame(surfaces[picture.CurrPic.GetIndex()]);
            ASSERT_EQ(Execute(Buffers(picture, std::vector{Slice(kI, 1)})), S_OK);
            EXPECT_EQ(Commands("AvcSlice").size(), 2u + IsSix()) << "with one for macroblock 0";
            const uint32_t vectors = First("AvcDirectMode")[34];
            slots.insert(vectors);
            for (const uint16_t macroblock : {3, 6}) {
                kernel.videoCommands.clear();
                picture.StatusReportFeedbackNumber = macroblock;
                ASSERT_EQ(Execute(Buffers(picture, std::vector{Slice(kI, macroblock)})), S_OK);
                EXPECT_EQ(First("AvcDirectMode")[34], vectors);
                EXPECT_EQ(First("AvcSlice")[4] & 0x7FFF, macroblock) << "nothing is concealed";
                EXPECT_EQ(
                    +QueryStatus<DXVA_Status_H264>(1)[0].StatusReportFeedbackNumber, macroblock);
            }
            ASSERT_EQ(EndFrame(), S_OK);
        }
        EXPECT_EQ(slots.size(), 3u);
    };
    OnBothPaths(test);
    OnBothPaths(test, kAvcVldGuid);
}

TEST_P(Avc, PairsFieldsThatComeWithinOneFrame) {
    OnBothPaths([&](bool) {
        BeginFrame(surfaces[1]);
        for (const SPicture& field : {Picture(1, {}, kField), Picture(1, {}, kField),
                 Picture(0x81, {1}, kField), Picture(0x81, {1}, kField)})
            ASSERT_EQ(Execute(Buffers(field)), S_OK);
        const auto direct = Commands("AvcDirectMode");
        ASSERT_EQ(direct.size(), 4u);
        for (const sim::SVideoCommand& command : direct)
            EXPECT_EQ(command[34], direct[0][34]) << "both fields share a slot";
        EXPECT_THAT(Words("AvcDirectMode", 67, 2, 3), ElementsAre(0, 11));
    });
}

// After a jump within a frame the next one may begin in the same surface.
TEST_P(Avc, PairsNoFieldsOfOneParity) {
    const auto test = [&](bool) {
        for (const SPicture& field : {Picture(1, {}, kField), Picture(1, {}, kField)})
            ASSERT_EQ(DecodeAvc(field), S_OK);
        const uint32_t vectors = First("AvcDirectMode")[33];
        ASSERT_EQ(DecodeAvc(Picture(0x81, {1}, kField)), S_OK);
        EXPECT_EQ(First("AvcDirectMode")[34], vectors) << "both fields share a slot";
    };
    OnBothPaths(test);
    OnBothPaths(test, kAvcVldGuid);
}

TEST_P(Avc, LeavesOtherVectorsAloneAfterAFieldWithoutItsPartner) {
    OpenAvc(false, kAvcVldGuid);
    ASSERT_EQ(DecodeAvc(Picture(0)), S_OK);
    const uint32_t kept = First("AvcDirectMode")[33];
    ASSERT_EQ(DecodeAvc(Picture(1, {0}, kField)), S_OK);
    for (uint32_t count = 0; count < 36; ++count) {
        ASSERT_EQ(DecodeAvc(Picture(1, {0})), S_OK);
        ASSERT_NE(First("AvcDirectMode")[33], kept) << "picture " << count;
    }
}

TEST_P(Avc, ResolvesMissingReferencesAndThoseListedTwice) {
    OnBothPaths([&](bool isLayer) {
        for (const uint8_t index : {0, 1, 2})
            ASSERT_EQ(DecodeAvc(Picture(index)), S_OK);
        // Picture 1 has frame store 0. Picture 2 stands in for a lost one in store 1; it is
        // long-term itself, and has store 2.
        const SSlice slice = Slice(kP, 0, {2, 0xFF, 20, 1});
        SPicture picture = Picture(3, {1, 2, 0x82});
        picture.FieldOrderCntList[1][0] = 7;
        ASSERT_EQ(DecodeAvc(picture, std::vector{slice}), S_OK);
        EXPECT_EQ(First("AvcReferences")[2], isLayer ? 0x02000044u : 0x02008144u);
        EXPECT_THAT(Words("AvcDirectMode", 35, 5), ElementsAre(10, 0, 7, 0, 20));
    });
}

TEST_P(Avc, TakesTheFirstReferenceForAMissingOne) {
    OnBothPaths([&](bool isLayer) {
        for (const uint8_t index : {0, 1})
            ASSERT_EQ(DecodeAvc(Picture(index)), S_OK);
        ASSERT_EQ(DecodeAvc(Picture(2, {0, 1})), S_OK);
        // Both keep their frame stores.
        ASSERT_EQ(DecodeAvc(Picture(3, {1, 0}), std::vector{Slice(kP, 0, {0xFF})}), S_OK);
        EXPECT_EQ(First("AvcReferences")[2], isLayer ? 0x80808002u : 0x80808083u);
    });
}

// A second field's first reference is its own frame, as that has the newest field.
TEST_P(Avc, TakesAnotherFrameThanItsOwnForAMissingReference) {
    OnBothPaths([&](bool isLayer) {
        ASSERT_EQ(DecodeAvc(Picture(0)), S_OK);
        ASSERT_EQ(DecodeAvc(Picture(1, {0}, kField)), S_OK);
        ASSERT_EQ(
            DecodeAvc(Picture(0x81, {1, 0}, kField), std::vector{Slice(kP, 0, {0xFF})}), S_OK);
        EXPECT_EQ(First("AvcReferences")[2], isLayer ? 0x80808020u : 0x808080A1u);
    });
}

TEST_P(Avc, RemapsPictureIdsBySettingOnlyOutsideTheCodecLayer) {
    SetUserValue("AVC PICID REMAP Mode", 1);
    OnBothPaths([&](bool isLayer) {
        ASSERT_EQ(DecodeAvc(Picture(1)), S_OK);
        ASSERT_EQ(DecodeAvc(Picture(2, {0xFF, 0xFF, 1}), std::vector{Slice(kP, 0, {2})}), S_OK);
        EXPECT_EQ(First("AvcReferences")[2], isLayer || IsSix() ? 0x80808000u : 0x80808004u);
        if (IsLatest()) {
            EXPECT_EQ(First("AvcPictureIds")[1], uint32_t{isLayer});
        }
    });
}

TEST_P(Avc, MarksOnlyTheVectorsOfReferencesFromGeneration7On) {
    OpenAvc(false);
    ASSERT_EQ(DecodeAvc(Picture(1)), S_OK);
    const sim::SSubmission& batch = kernel.Submissions().rbegin()[1];
    const auto find = [&](uint32_t header) -> size_t {
        return std::ranges::find(batch.words, header) - batch.words.begin();
    };
    for (const uint32_t field : {0, 31, 32, 33}) {
        const bool isMarked = field < 32 && !IsSix();
        if (IsLatest()) {
            const auto patch = std::ranges::find(batch.patches, 4 * (find(0x71020043) + 1 + field),
                &D3DDDI_PATCHLOCATIONLIST::PatchOffset);
            ASSERT_NE(patch, batch.patches.end());
            EXPECT_EQ(patch->DriverId, isMarked ? 0x1806u : 0x1802u);
        } else {
            EXPECT_EQ(batch.words.at(find(0xF1020043) + 1 + 2 * field) >> 30, isMarked ? 3u : 2u);
        }
    }
}

TEST_P(Avc, PassesOverBadSlicesAndFillsTheStart) {
    SetFlag(FillLeadingMpeg2Macroblocks);
    SetFlag(ZeroEmptySlices);
    SetFlag(SkipCabacAlignment);
    OnBothPaths([&](bool) {
        std::vector slices(7, Slice(kI, 9));
        slices[0].wBadSliceChopping = 1;
        slices[1] = Slice(kI, 2);
        slices[1].BitOffsetToSliceData = 13;
        slices[2].BSNALunitDataLocation = kBitstreamBytes - kSliceBytes + 1;
        slices[3].BSNALunitDataLocation = -8;
        slices[4].slice_type = 10;
        slices[5].first_mb_in_slice = 16;
        slices[6].slice_type = kP;
        slices[6].num_ref_idx_l0_active_minus1 = 32;
        SPicture picture = Picture(0);
        picture.entropy_coding_mode_flag = 1;
        ASSERT_EQ(DecodeAvc(picture, slices), S_OK);
        ASSERT_EQ(Commands("AvcSlice").size(), 2u + IsSix());
        EXPECT_THAT(Words("AvcSlice", 4, 3), ElementsAre(0, 2, 0));
        EXPECT_THAT(Words("AvcSliceData", 1, 2), ElementsAre(0, 0));
        EXPECT_THAT(Words("AvcSlice", 4, 3, 1), ElementsAre(0x20002, 0x40000, 0x80000));
        EXPECT_THAT(Words("AvcSliceData", 1, 2, 1), ElementsAre(36, 24));
        EXPECT_EQ(Words("AvcSliceData", 4, 1, 1)[0] & 0xFFFF0007, IsSix() ? 0x20007u : 0x20000u);
    });
}

TEST_P(Avc, TellsFrameStoresAndViewsForShortSlices) {
    if (IsSix()) {
        EXPECT_EQ(CreateDecoder(DXVA2_ModeH264_E, 64, 64, 2), E_INVALIDARG);
        return;
    }
    const auto test = [&](bool) {
        const SShortSlices slices{{0, 40, 0}, {40, 2, 0}, {50, 30, 0}, {250, 7, 0}};
        ASSERT_EQ(DecodeAvc(Picture(1), slices), S_OK);
        SPicture picture = Picture(2, {0xFF, 0x81});
        picture.NonExistingFrameFlags = 2;
        picture.UsedForReferenceFlags = 4;
        ASSERT_EQ(DecodeAvc(picture, slices), S_OK);
        EXPECT_THAT(Words("AvcFrameStores", 1, 3), ElementsAre(0x10001, 1, 101));
        EXPECT_THAT(Words("AvcDirectMode", 35, 2), ElementsAre(10, 0));
        ASSERT_EQ(Commands("AvcNextSlice").size(), 1u);
        EXPECT_THAT(Words("AvcNextSlice", 1, 2), ElementsAre(27, 53));
        EXPECT_THAT(Words("AvcSliceData", 1, 4), ElementsAre(37, 3, 0, 0x80));
        EXPECT_THAT(Words("AvcSliceData", 1, 4, 1), ElementsAre(27, 53, 0, 0x88));

        // View 7 refers to view 0x1234 of the same instant. On generation 7 no id may be written.
        std::array<uint16_t, 52> views{7, 0, 0x00FF};
        views[5] = views[20] = 0x1234;
        views[4] = 0x56; // of no picture
        picture = Picture(3, {0xFF, 1});
        picture.CurrFieldOrderCnt[0] = 10;
        SBuffers buffers = Buffers(picture, slices);
        buffers.emplace_back(172, views);
        ASSERT_EQ(Decode(surfaces[3], buffers), S_OK);
        EXPECT_EQ(First("AvcFrameStores")[3], 101u << 16) << "stores go by position now";
        if (IsLatest()) {
            EXPECT_THAT(Words("AvcPictureIds", 1, 2), ElementsAre(0, 0x0001FFFF));
            const auto stores = First("AvcFrameStores");
            EXPECT_THAT((std::array{stores[11], stores[19], stores[23]}),
                ElementsAre(0x12340056, 0x0F0F340F, 0x0F0F0F0F));
        }
    };
    OnBothPaths(test, DXVA2_ModeH264_E, true);
}

TEST_P(Avc, DecodesSeveralViewsOnlyThroughTheCodecLayer) {
    if (IsSix())
        return;
    const auto test = [&](bool isLayer) {
        DXVA_PicParams_H264_MVC picture{};
        static_cast<DXVA_PicParams_H264_Common&>(picture) = Picture(0);
        picture.view_id[1] = picture.curr_view_id = 900;
        picture.anchor_pic_flag = 1;
        picture.num_anchor_refs_l0[1] = 2;
        picture.num_non_anchor_refs_l1[1] = 3;
        ASSERT_EQ(DecodeAvc(picture, SShortSlices{{0, 40, 0}}), S_OK);
        EXPECT_EQ(Commands("AvcSliceData").size(), size_t{isLayer});
        if (!isLayer || !IsLatest())
            return;
        EXPECT_EQ(First("AvcPicture")[16], 0x2000u + 900);

        // It refers to another view of its instant, the second picture of its list. That has the
        // first frame store.
        static_cast<DXVA_PicParams_H264_Common&>(picture) = Picture(1, {0xFF, 0});
        picture.CurrFieldOrderCnt[0] = 0;
        picture.ViewIDList[1] = picture.anchor_ref_l0[1][1] = 0x34;
        ASSERT_EQ(DecodeAvc(picture, SShortSlices{{0, 40, 0}}), S_OK);
        const auto stores = First("AvcFrameStores");
        EXPECT_THAT((std::array{stores[11], stores[19], stores[23]}),
            ElementsAre(0x340034, 0x0F0F0F34, 0x0F0F0F0F));
    };
    OnBothPaths(test, DXVA_ModeH264_VLD_Multiview_NoFGT);
}

TEST_P(Avc, DecodesTheExtraPictureBehindEachOne) {
    SetFlag(ExtraAvcPictureToo);
    SetFlag(VideoClockGating);
    OnBothPaths([&](bool isLayer) {
        ASSERT_EQ(DecodeAvc(Picture(0)), S_OK);
        ASSERT_EQ(Commands("AvcPicture").size(), 1u + (IsSix() || isLayer));
        if (!IsSix() && !isLayer)
            return;
        for (const auto& mode : Commands("PipeMode"))
            EXPECT_TRUE(mode[2] & 0x40);
        EXPECT_THAT(
            Words("AvcSlice", 1, 6, 1 + IsSix()), ElementsAre(2, 0, 0x1C0000, 0, 0x20000, 0x80000));
        const auto data = Commands("AvcSliceData").at(1 + IsSix()).data;
        ASSERT_EQ(data.size(), 373u);
        EXPECT_EQ(data[0], 0xD3);
        if (!isLayer) {
            EXPECT_THAT(Words("AvcPicture", 1, 4, 1), ElementsAre(4, 0x20002, 0x1010, 0x414));
            EXPECT_EQ(Words("AvcSlice", 4, 1, 3)[0], 0x02020004u);
        }
    });
}

TEST_P(Avc, RefusesWhatWouldLeaveItsMemory) {
    OnBothPaths([&](bool) {
        SPicture tall = Picture(0);
        tall.wFrameHeightInMbsMinus1 = 4;
        SBuffers cut = Buffers(Picture(0));
        cut[0].bytes.resize(sizeof(DXVA_PicParams_H264_Common) / 2);
        for (const SBuffers& buffers :
            {Buffers(tall), cut, Buffers(Picture(0), std::vector(17, Slice(kI)))}) {
            EXPECT_EQ(Decode(surfaces[0], buffers), E_INVALIDARG);
            EXPECT_TRUE(Commands().empty());
        }

        // A reference goes away between the parameters and the data.
        sim::SResource* reference = NewSurface();
        ASSERT_EQ(Decode(reference, Buffers(Picture(1))), S_OK);
        const SBuffers buffers = Buffers(Picture(0, {1}));
        BeginFrame(surfaces[0]);
        ASSERT_EQ(Execute({buffers[0]}), S_OK);
        device->Destroy(reference);
        EXPECT_EQ(Execute({buffers[2], buffers[3]}), E_INVALIDARG);
        EXPECT_EQ(DecodeAvc(Picture(0), std::vector(16, Slice(kB))), S_OK);
    });
}

TEST_P(Avc, DoesWithoutTheCodecLayerWhenThatCannotBeMade) {
    OpenAvc(true);
    sim::FailAllocation(1);
    const HRESULT result = CreateDecoder(DXVA2_ModeH264_E, 64, 64);
    ASSERT_TRUE(sim::StopFailingAllocations());
    ASSERT_EQ(result, S_OK);
    ASSERT_EQ(DecodeAvc(Picture(0), std::vector{Slice(kI), Slice(kI, 3)}), S_OK);
    EXPECT_EQ(Commands("AvcDirectMode").size(), 2u) << "the codec layer has one for the picture";
}

TEST_P(Avc, SendsSlicesThatNobodyCanDecode) {
    const auto decode = [&](SPicture picture, const auto& slice, std::vector<uint8_t> bitstream) {
        SBuffers buffers = Buffers(picture, std::vector{slice});
        buffers[3].bytes = std::move(bitstream);
        EXPECT_EQ(Decode(surfaces[1], buffers), S_OK);
    };
    OnBothPaths([&](bool) {
        ASSERT_EQ(DecodeAvc(Picture(0)), S_OK);
        SSlice withoutReferences = Slice(kP);
        withoutReferences.num_ref_idx_l0_active_minus1 = 255;
        decode(Picture(1, {0}), withoutReferences, std::vector<uint8_t>(kSliceBytes, 1));
        SPicture picture = Picture(1);
        picture.entropy_coding_mode_flag = 1;
        decode(picture, Slice(kI), std::vector<uint8_t>(kSliceBytes));
        SPicture ofOneRow = Picture(1);
        ofOneRow.wFrameHeightInMbsMinus1 = 0;
        decode(ofOneRow, Slice(kI), std::vector<uint8_t>(kSliceBytes, 1));
    });
    if (IsSix())
        return;
    const auto withHugeOffset = [&](bool) {
        SPicture picture = Picture(1, {}, kFramesOnly);
        picture.deblocking_filter_control_present_flag = 1;
        picture.log2_max_frame_num_minus4 = picture.log2_max_pic_order_cnt_lsb_minus4 = 12;
        sim::SAvcPictureSet set;
        set.hasDeblockingControl = false;
        sim::CBitWriter bits = sim::WriteAvcSliceHeader({}, {}, set);
        for (const uint32_t code : {0u, 0xFFFFFFFDu, 0u, 1u})
            bits.Unsigned(code);
        std::vector<uint8_t> bitstream;
        sim::AppendAvcUnit(bitstream, bits.Close());
        decode(picture, DXVA_Slice_H264_Short{1, uint32_t(bitstream.size() - 1), 0}, bitstream);
    };
    OnBothPaths(withHugeOffset, DXVA2_ModeH264_E, true);
}

// The simulator fails the test when it refuses a batch.
TEST_P(Avc, SurvivesDamagedBuffers) {
    SetFlag(FillLeadingMpeg2Macroblocks);
    SetFlag(NarrowVideoAddresses, false);
    for (const bool isShort : {false, !IsSix()}) {
        const auto test = [&](bool) {
            for (const uint32_t seed : GetSeeds(40)) {
                SCOPED_TRACE(seed);
                std::mt19937 random(seed);
                ASSERT_EQ(DecodeAvc(Picture(0), SShortSlices{{0, 40, 0}}), S_OK);
                const SPicture picture = Picture(1, {0}, random() & 0x707);
                SBuffers buffers = isShort ? Buffers(picture, SShortSlices{{0, 40, 0}, {40, 40, 0}})
                                           : Buffers(picture, std::vector{Slice(kB), Slice(kP, 3)});
                buffers.emplace_back(172, std::vector<uint8_t>(104, random()));
                for (uint32_t hits = 1 + random() % 4; hits > 0; --hits) {
                    std::vector<uint8_t>& bytes = buffers[random() % 2 * 2].bytes;
                    bytes[random() % std::min<size_t>(bytes.size(), hits % 2 ? 32 : 230)] =
                        random();
                }
                EXPECT_THAT(Decode(surfaces[1], buffers), testing::AnyOf(S_OK, E_INVALIDARG));
            }
        };
        OnBothPaths(test, DXVA2_ModeH264_E, isShort);
    }
}

TEST_P(Avc, LeavesNothingBehindWhenItsCreationFails) {
    SetFlag(ExtraAvcPicture);
    Open();
    const size_t objects = kernel.CountOpenObjects() + 1; // the context stays with the device
    for (const uint32_t isOff : {0, 1}) {
        SetUserValue("CodecHal Disable", isOff);
        WithEachAllocationFailing([&] {
            if (CreateDecoder(DXVA2_ModeH264_E, 32, 32) == S_OK)
                DestroyDecodeDevice(decoder);
            EXPECT_LE(kernel.CountOpenObjects(), objects);
        });
    }
}

} // namespace
