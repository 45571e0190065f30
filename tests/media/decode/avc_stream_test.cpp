// A real encoder's stream is cut into a decoder's buffers as a player would do it. The commands
// must say what the encoder was asked for, and address each slice's macroblocks to the bit.
#include <bit>
#include <cstdint>
#include <deque>

#include <x264.h>

#include "media/decode/avc_pictures.h"

namespace {

constexpr int kSide = 64, kQp = 31, kAlpha = -2, kBeta = 3, kChromaOffset = 4, kReferences = 2;

struct SUnit {
    std::vector<uint8_t> bytes; // behind a start code of three bytes
    int firstMacroblock;
};
struct SCodedPicture {
    int type;
    int displayOrder;
    std::vector<SUnit> units;
};

std::vector<SCodedPicture> Encode() {
    x264_param_t wishes;
    x264_param_default(&wishes);
    wishes.i_width = wishes.i_height = kSide;
    wishes.i_log_level = X264_LOG_NONE;
    wishes.i_threads = wishes.i_bframe = 1;
    wishes.i_slice_count = 2;
    wishes.i_frame_reference = kReferences;
    wishes.i_bframe_adaptive = wishes.i_scenecut_threshold = wishes.i_bframe_pyramid = 0;
    wishes.analyse.i_weighted_pred = wishes.analyse.b_psy = 0;
    wishes.analyse.i_chroma_qp_offset = kChromaOffset;
    wishes.i_deblocking_filter_alphac0 = kAlpha;
    wishes.i_deblocking_filter_beta = kBeta;
    wishes.rc.i_rc_method = X264_RC_CQP;
    wishes.rc.i_qp_constant = kQp;
    wishes.rc.f_ip_factor = wishes.rc.f_pb_factor = 1;
    x264_t* encoder = x264_encoder_open(&wishes);
    x264_picture_t in, out;
    x264_picture_alloc(&in, X264_CSP_I420, kSide, kSide);
    std::vector<SCodedPicture> pictures;
    for (int time = 0; time < 7 || x264_encoder_delayed_frames(encoder); ++time) {
        for (int i = 0; i < kSide * kSide * 3 / 2; ++i)
            in.img.plane[0][i] = (i % kSide + time) * (i / kSide) / 5;
        in.i_pts = time;
        x264_nal_t* units;
        int count;
        if (x264_encoder_encode(encoder, &units, &count, time < 7 ? &in : nullptr, &out) <= 0)
            continue;
        pictures.push_back({out.i_type, int(out.i_pts), {}});
        for (const x264_nal_t& unit : std::span(units, count)) {
            pictures.back().units.push_back(
                {{unit.p_payload + unit.b_long_startcode, unit.p_payload + unit.i_payload},
                    unit.i_first_mb});
        }
    }
    x264_picture_clean(&in);
    x264_encoder_close(encoder);
    return pictures;
}

// Headers this short have no emulation prevention bytes.
struct SBits {
    uint32_t Get(uint32_t count = 1) {
        uint32_t value = 0;
        for (; count > 0; --count, ++at)
            value = value << 1 | (bytes.at(4 + at / 8) >> (7 - at % 8) & 1);
        return value;
    }
    uint32_t Unsigned() {
        uint32_t zeros = 0;
        while (!Get())
            ++zeros;
        return (1 << zeros) - 1 + Get(zeros);
    }
    int32_t Signed() {
        const int32_t code = Unsigned();
        return code % 2 ? (code + 1) / 2 : -code / 2;
    }

    const std::vector<uint8_t>& bytes;
    uint32_t at = 0;
};

// Each reads as much of the syntax as this encoder uses with these wishes.
class AvcStream : public AvcTest {
protected:
    void ReadSequence(SBits bits) {
        ASSERT_EQ(bits.Get(24) >> 16, 100u);
        bits.Unsigned();
        set_.wBitFields = bits.Unsigned() << 4;
        ASSERT_EQ(bits.Get(4), 0xCu) << "eight bits, no matrices";
        set_.log2_max_frame_num_minus4 = bits.Unsigned();
        ASSERT_EQ(bits.Unsigned(), 0u);
        set_.log2_max_pic_order_cnt_lsb_minus4 = bits.Unsigned();
        set_.num_ref_frames = bits.Unsigned();
        bits.Get();
        set_.wFrameWidthInMbsMinus1 = bits.Unsigned();
        set_.wFrameHeightInMbsMinus1 = bits.Unsigned();
        set_.wBitFields |= bits.Get() << 12;
        set_.direct_8x8_inference_flag = bits.Get();
    }
    void ReadPictureSet(SBits bits) {
        bits.Get(2);
        set_.entropy_coding_mode_flag = bits.Get();
        set_.pic_order_present_flag = bits.Get();
        bits.Unsigned();
        set_.num_ref_idx_l0_active_minus1 = bits.Unsigned();
        set_.num_ref_idx_l1_active_minus1 = bits.Unsigned();
        set_.wBitFields |= bits.Get() << 8;
        set_.wBitFields |= bits.Get(2) << 9;
        set_.pic_init_qp_minus26 = bits.Signed();
        bits.Signed();
        set_.chroma_qp_index_offset = bits.Signed();
        set_.deblocking_filter_control_present_flag = bits.Get();
        bits.Get(2);
        set_.wBitFields |= bits.Get() << 13;
        bits.Get();
        set_.second_chroma_qp_index_offset = bits.Signed();
    }
    SSlice ReadSlice(SBits bits, SPicture& picture) const {
        const bool isIdr = (bits.bytes[3] & 31) == NAL_SLICE_IDR, isReference = bits.bytes[3] >> 5;
        SSlice slice{};
        slice.SliceBytesInBuffer = bits.bytes.size();
        slice.first_mb_in_slice = bits.Unsigned();
        const uint32_t type = (slice.slice_type = bits.Unsigned()) % 5;
        bits.Unsigned();
        picture.frame_num = bits.Get(4 + set_.log2_max_frame_num_minus4);
        if (isIdr)
            bits.Unsigned();
        picture.CurrFieldOrderCnt[0] = bits.Get(4 + set_.log2_max_pic_order_cnt_lsb_minus4);
        picture.wBitFields |= isReference * kIsReference;
        slice.direct_spatial_mv_pred_flag = type == kB && bits.Get();
        const bool hasCounts = type != kI && bits.Get();
        slice.num_ref_idx_l0_active_minus1 =
            hasCounts ? bits.Unsigned() : set_.num_ref_idx_l0_active_minus1;
        slice.num_ref_idx_l1_active_minus1 = hasCounts && type == kB ? bits.Unsigned() : 0;
        EXPECT_EQ(bits.Get((type != kI) + (type == kB) + isIdr + isReference), 0u)
            << "no reordering";
        slice.cabac_init_idc = type != kI ? bits.Unsigned() : 0;
        slice.slice_qp_delta = bits.Signed();
        slice.disable_deblocking_filter_idc = bits.Unsigned();
        slice.slice_alpha_c0_offset_div2 = bits.Signed();
        slice.slice_beta_offset_div2 = bits.Signed();
        slice.BitOffsetToSliceData = bits.at;
        // The newest reference is first, and follows a B picture.
        slice.RefPicList[0][0] = {type == kB};
        slice.RefPicList[0][1] = {type != kB};
        return slice;
    }

    // Into the surface of its place on the screen.
    void Play(const SCodedPicture& coded, std::vector<SUnit>& sliceUnits) {
        std::vector<uint8_t> bitstream;
        std::vector<SSlice> slices;
        SPicture picture = set_;
        for (const SUnit& unit : coded.units) {
            const uint32_t kind = unit.bytes[3] & 31;
            if (kind == NAL_SPS || kind == NAL_PPS) {
                kind == NAL_SPS ? ReadSequence({unit.bytes}) : ReadPictureSet({unit.bytes});
                picture = set_;
            } else if (kind <= NAL_SLICE_IDR) {
                slices.push_back(ReadSlice({unit.bytes}, picture));
                slices.back().BSNALunitDataLocation = bitstream.size();
                bitstream.insert(bitstream.end(), unit.bytes.begin(), unit.bytes.end());
                sliceUnits.push_back(unit);
            }
        }
        picture.CurrPic = {uint8_t(coded.displayOrder)};
        for (uint32_t i = 0; i < 16; ++i)
            picture.RefFrameList[i] = {i < references_.size() ? references_[i] : uint8_t(0xFF)};
        picture.UsedForReferenceFlags = (1 << 2 * references_.size()) - 1;
        ASSERT_EQ(Decode(surfaces[coded.displayOrder],
                      {{D3DDDIFMT_PICTUREPARAMSDATA, picture}, {D3DDDIFMT_SLICECONTROLDATA, slices},
                          {D3DDDIFMT_BITSTREAMDATA, bitstream}}),
            S_OK);
        if (picture.RefPicFlag()) {
            references_.push_front(coded.displayOrder);
            references_.resize(std::min<size_t>(references_.size(), set_.num_ref_frames));
        }
    }

    SPicture set_{};
    std::deque<uint8_t> references_;
};
ON_EACH_GENERATION(AvcStream);

TEST_P(AvcStream, TellsTheEngineWhatWasEncoded) {
    const std::vector<SCodedPicture> stream = Encode();
    ASSERT_EQ(stream.size(), 7u);
    for (const bool usesCodecLayer : {false, true}) {
        OpenAvc(usesCodecLayer);
        references_.clear();
        for (const SCodedPicture& coded : stream) {
            SCOPED_TRACE(coded.displayOrder);
            std::vector<SUnit> units;
            ASSERT_NO_FATAL_FAILURE(Play(coded, units));
            const uint32_t type = IS_X264_TYPE_I(coded.type)   ? kI
                                  : IS_X264_TYPE_B(coded.type) ? kB
                                                               : kP;
            EXPECT_EQ(First("AvcPicture")[3] & 0x1F1F0000, kChromaOffset * 0x01010000u);
            EXPECT_EQ(First("AvcPicture")[4], type == kB ? 0x4DCu : 0x49Cu);
            const auto direct = First("AvcDirectMode");
            EXPECT_EQ(direct[67], 2u * coded.displayOrder);

            // The first entry of each list is the nearest reference on its side.
            for (const auto& list : Commands("AvcReferences")) {
                const int nearest = coded.displayOrder + (type == kP ? -2 : list[1] ? 1 : -1);
                const uint32_t store = list[2] >> 1 & 15;
                EXPECT_EQ(StoredAt(store), nearest);
                EXPECT_EQ(direct[35 + 2 * store], 2u * nearest);
            }
            ASSERT_EQ(units.size(), 2u);
            for (uint32_t i = 0; i < units.size(); ++i) {
                const auto slice = Commands("AvcSlice").at(i),
                           data = Commands("AvcSliceData").at(i);
                EXPECT_EQ(slice[1], type);
                EXPECT_EQ(slice[3] & 0x3F0F0F, uint32_t(kQp << 16 | kBeta << 8 | (kAlpha & 15)));
                EXPECT_EQ(int(slice[4] & 0x7FFF), units[i].firstMacroblock);
                EXPECT_TRUE(std::ranges::equal(data.data, std::span(units[i].bytes).subspan(4)));
                // Ones fill the byte in which the header ends.
                const uint32_t bit = IsSix() ? 7 - data[4] % 8 : data[4] % 8;
                EXPECT_GE(std::countr_one(data.data.at(data[4] >> 16)), int(8 - bit) % 8);
            }
        }
    }
}

} // namespace
