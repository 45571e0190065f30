// What an application puts into the compressed buffers of a decoder, and the status that it gets
// back. The records are packed and may lie at any address: copy a field out, take no reference to
// it.
#pragma once

#include <cstddef>
#include <cstdint>

#pragma pack(push, 1)

// --- MPEG-2 and VC-1

struct DXVA_PictureParameters {
    // Pictures are named by the index of their surface. A reference that the picture doesn't use
    // is 0xFFFF, which must not be taken for an index.
    uint16_t wDecodedPictureIndex;
    uint16_t wDeblockedPictureIndex;
    uint16_t wForwardRefPictureIndex;
    uint16_t wBackwardRefPictureIndex;
    // For MPEG-2, the size in macroblocks less one: 119 and 67 mean 120 by 68 macroblocks, which
    // at 16 samples each is 1920 by 1088.
    uint16_t wPicWidthInMBminus1;
    uint16_t wPicHeightInMBminus1;
    uint8_t bMacroblockWidthMinus1;
    uint8_t bMacroblockHeightMinus1;
    uint8_t bBlockWidthMinus1;
    uint8_t bBlockHeightMinus1;
    uint8_t bBPPminus1;
    // 1 is a top field, 2 a bottom field and 3 a whole frame, so the value can be tested as two
    // bits, one for each field.
    uint8_t bPicStructure;
    uint8_t bSecondField;
    // Together with bPicBackwardPrediction this gives the picture type: 1 and 0 for I, 0 and 0 for
    // P, 0 and 1 for B.
    uint8_t bPicIntra;
    uint8_t bPicBackwardPrediction;
    uint8_t bBidirectionalAveragingMode;
    uint8_t bMVprecisionAndChromaRelation;
    uint8_t bChromaFormat;
    uint8_t bPicScanFixed;
    uint8_t bPicScanMethod;
    uint8_t bPicReadbackRequests;
    uint8_t bRcontrol;
    uint8_t bPicSpatialResid8;
    uint8_t bPicOverflowBlocks;
    uint8_t bPicExtrapolation;
    uint8_t bPicDeblocked;
    uint8_t bPicDeblockConfined;
    uint8_t bPic4MVallowed;
    uint8_t bPicOBMC;
    uint8_t bPicBinPB;
    uint8_t bMV_RPS;
    uint8_t bReservedBits; // VC-1 has the picture's quantiser here
    // Four codes of 4 bits, forward horizontal on top, then forward vertical, backward horizontal
    // and backward vertical. 0x34FF has 3 and 4 forward and the unused value 15 twice.
    uint16_t wBitstreamFcodes;
    uint16_t wBitstreamPCEelements;
    uint8_t bBitstreamConcealmentNeed;
    uint8_t bBitstreamConcealmentMethod;
};

// The quantiser matrices: intra and non-intra for luma, then for chroma; each in zig-zag order.
struct DXVA_QmatrixData {
    // A flag of 0 leaves the earlier matrix of that kind in force, so the matrices have to be
    // remembered from picture to picture.
    uint8_t bNewQmatrix[4];
    uint16_t Qmatrix[4][64];
};

struct DXVA_SliceInfo {
    uint16_t wHorizontalPosition;
    uint16_t wVerticalPosition;
    // The size is in bits, but the location in the next field is in bytes from the start of the
    // bitstream buffer.
    uint32_t dwSliceBitsInBuffer;
    uint32_t dwSliceDataLocation;
    uint8_t bStartCodeBitOffset;
    uint8_t bReservedBits;
    // Counted in bits from the start of the slice. A plain MPEG-2 slice has 38 here: 32 of start
    // code, 5 of quantiser scale and 1 that ends the header.
    uint16_t wMBbitOffset;
    uint16_t wNumberMBsInSlice;
    uint16_t wQuantizerScaleCode;
    // 0 means that the buffer holds the whole slice; other values mean that its start, its end or
    // both are missing.
    uint16_t wBadSliceChopping;
};

// A macroblock of an intra picture. The records of all other macroblocks begin with the same
// fields.
struct DXVA_MBctrl_I {
    // Bits of wMBtype.
    static constexpr uint16_t kIntra = 1 << 0;
    static constexpr uint16_t kForward = 1 << 1;
    static constexpr uint16_t kBackward = 1 << 2;
    static constexpr uint16_t kFourVectors = 1 << 3;
    static constexpr uint16_t kOverlap = 1 << 4;
    static constexpr uint16_t kFieldResidual = 1 << 5;

    // As an example, a wMBtype of 0x1202 is forward predicted with motion type 2 and field selects
    // 1.
    uint32_t GetMotionType() const { return wMBtype >> 8 & 3; }
    uint32_t GetFieldSelects() const { return wMBtype >> 12; }
    // The low 24 bits count units of 4 bytes and the top 8 bits are the skip count: 0x02000010
    // gives byte offset 64 and 2 skipped macroblocks.
    uint32_t GetDataOffset() const { return 4 * (dwMB_SNL & 0xFFFFFF); }
    uint32_t GetSkipCount() const { return dwMB_SNL >> 24; }
    // Drops the low six bits of the pattern: 0xFC0 becomes 0x3F, all six blocks of a 4:2:0
    // macroblock.
    uint32_t GetCodedBlocks() const { return wPatternCode >> 6 & 0x3F; }

    uint16_t wMBaddress;
    uint16_t wMBtype;
    uint32_t dwMB_SNL;
    uint16_t wPatternCode;
    uint8_t bNumCoef[6]; // VC-1 has the blocks' transforms here
};

struct DXVA_MVvalue {
    int16_t horz;
    int16_t vert;
};

// Adds 16 bytes of vectors to the 16 bytes of the base. A reader has to step by 16 or 32 bytes, so
// it must know from the picture which record the buffer holds.
struct DXVA_MBctrl_P : DXVA_MBctrl_I {
    DXVA_MVvalue MVector[4];
};

struct DXVA_Status_VC1 {
    // Tells which picture the report is about. It has 16 bits here but 32 in the H.264 report,
    // though both records are 12 bytes long.
    uint16_t StatusReportFeedbackNumber;
    uint16_t wDecodedPictureIndex;
    uint16_t wDeblockedPictureIndex;
    uint8_t bPicStructure;
    uint8_t bBufType;
    uint8_t bStatus;
    uint8_t bReserved8Bits;
    uint16_t wNumMbsAffected;
};

// --- AVC

struct DXVA_PicEntry_H264 {
    uint32_t GetIndex() const { return bPicEntry & 0x7F; }
    // Marks a bottom field, or in the list of reference frames a long-term one.
    bool GetFlag() const { return bPicEntry >> 7; }
    // Test this before the two above: an unused entry would otherwise read as index 127 with the
    // flag set.
    bool IsUnused() const { return bPicEntry == 0xFF; }

    uint8_t bPicEntry;
};

// What the parameters of one view and of several have in common.
struct DXVA_PicParams_H264_Common {
    // These read wBitFields from the lowest bit up. 0x8050, for example, is an intra picture used
    // for reference, with a chroma_format_idc of 1, which is 4:2:0.
    bool field_pic_flag() const { return wBitFields & 1; }
    bool MbaffFrameFlag() const { return wBitFields >> 1 & 1; }
    bool residual_colour_transform_flag() const { return wBitFields >> 2 & 1; }
    bool sp_for_switch_flag() const { return wBitFields >> 3 & 1; }
    uint32_t chroma_format_idc() const { return wBitFields >> 4 & 3; }
    bool RefPicFlag() const { return wBitFields >> 6 & 1; }
    bool constrained_intra_pred_flag() const { return wBitFields >> 7 & 1; }
    bool weighted_pred_flag() const { return wBitFields >> 8 & 1; }
    uint32_t weighted_bipred_idc() const { return wBitFields >> 9 & 3; }
    bool MbsConsecutiveFlag() const { return wBitFields >> 11 & 1; }
    bool frame_mbs_only_flag() const { return wBitFields >> 12 & 1; }
    bool transform_8x8_mode_flag() const { return wBitFields >> 13 & 1; }
    bool MinLumaBipredSize8x8Flag() const { return wBitFields >> 14 & 1; }
    bool IntraPicFlag() const { return wBitFields >> 15; }

    uint16_t wFrameWidthInMbsMinus1;
    uint16_t wFrameHeightInMbsMinus1;
    DXVA_PicEntry_H264 CurrPic;
    uint8_t num_ref_frames;
    uint16_t wBitFields;
    uint8_t bit_depth_luma_minus8;
    uint8_t bit_depth_chroma_minus8;
    uint16_t Reserved16Bits;
    uint32_t StatusReportFeedbackNumber;
    DXVA_PicEntry_H264 RefFrameList[16];
    // The top field's count comes first, then the bottom field's; FieldOrderCntList has the same
    // order for each entry of RefFrameList.
    int32_t CurrFieldOrderCnt[2];
    int32_t FieldOrderCntList[16][2];
    int8_t pic_init_qs_minus26;
    int8_t chroma_qp_index_offset;
    int8_t second_chroma_qp_index_offset;
    // The fields from here on are valid only if this is set.
    uint8_t ContinuationFlag;
    int8_t pic_init_qp_minus26;
    uint8_t num_ref_idx_l0_active_minus1;
    uint8_t num_ref_idx_l1_active_minus1;
    uint8_t Reserved8BitsA;
    // Runs parallel to RefFrameList. For a long-term entry it holds the long-term frame index in
    // place of frame_num.
    uint16_t FrameNumList[16];
    // Two bits for each entry of RefFrameList, top field below bottom field: entry 3 with both
    // fields in use sets 0xC0. NonExistingFrameFlags has just one bit for each entry.
    uint32_t UsedForReferenceFlags;
    uint16_t NonExistingFrameFlags;
    uint16_t frame_num;
    uint8_t log2_max_frame_num_minus4;
    uint8_t pic_order_cnt_type;
    uint8_t log2_max_pic_order_cnt_lsb_minus4;
    uint8_t delta_pic_order_always_zero_flag;
    uint8_t direct_8x8_inference_flag;
    uint8_t entropy_coding_mode_flag;
    uint8_t pic_order_present_flag;
    uint8_t num_slice_groups_minus1;
    uint8_t slice_group_map_type;
    uint8_t deblocking_filter_control_present_flag;
    uint8_t redundant_pic_cnt_present_flag;
    uint8_t Reserved8BitsB;
    uint16_t slice_group_change_rate_minus1;
};

struct DXVA_PicParams_H264 : DXVA_PicParams_H264_Common {
    // Two entries of 4 bits share a byte, so 810 bytes cover 1620 map units, as many as 45 by 36
    // macroblocks.
    uint8_t SliceGroupMap[810];
};

struct DXVA_PicParams_H264_MVC : DXVA_PicParams_H264_Common {
    uint8_t num_views_minus1;
    uint8_t padding;
    uint16_t view_id[16];
    uint8_t num_anchor_refs_l0[16];
    // In this and the other three reference arrays the first index is the view and the second the
    // reference; the matching count tells how many are valid.
    uint16_t anchor_ref_l0[16][16];
    uint8_t num_anchor_refs_l1[16];
    uint16_t anchor_ref_l1[16][16];
    uint8_t num_non_anchor_refs_l0[16];
    uint16_t non_anchor_ref_l0[16][16];
    uint8_t num_non_anchor_refs_l1[16];
    uint16_t non_anchor_ref_l1[16][16];
    uint16_t curr_view_id;
    uint8_t anchor_pic_flag;
    uint8_t inter_view_flag;
    uint16_t ViewIDList[16];
};

struct DXVA_Qmatrix_H264 {
    uint8_t bScalingLists4x4[6][16];
    uint8_t bScalingLists8x8[2][64];
};

// These 10 bytes are also the beginning of the long record. With only them, the slice header has
// to be parsed out of the bitstream.
struct DXVA_Slice_H264_Short {
    uint32_t BSNALunitDataLocation;
    uint32_t SliceBytesInBuffer;
    uint16_t wBadSliceChopping;
};

struct DXVA_Slice_H264_Long {
    uint32_t BSNALunitDataLocation;
    uint32_t SliceBytesInBuffer;
    uint16_t wBadSliceChopping;
    uint16_t first_mb_in_slice;
    uint16_t NumMbsForSlice;
    uint16_t BitOffsetToSliceData;
    uint8_t slice_type;
    uint8_t luma_log2_weight_denom;
    uint8_t chroma_log2_weight_denom;
    uint8_t num_ref_idx_l0_active_minus1;
    uint8_t num_ref_idx_l1_active_minus1;
    // This and the next field hold half the filter offset: -3 stands for -6.
    int8_t slice_alpha_c0_offset_div2;
    int8_t slice_beta_offset_div2;
    uint8_t Reserved8Bits;
    // The index in an entry points into RefFrameList, and the flag marks a bottom field. There are
    // 32 entries because each of 16 frames can be referenced as two fields.
    DXVA_PicEntry_H264 RefPicList[2][32];
    int16_t Weights[2][32][3][2]; // by list, entry and component: weight, offset
    int8_t slice_qs_delta;
    // The slice starts with a QP of 26 + pic_init_qp_minus26 + slice_qp_delta: 2 and -4 give 24.
    int8_t slice_qp_delta;
    uint8_t redundant_pic_cnt;
    uint8_t direct_spatial_mv_pred_flag;
    uint8_t cabac_init_idc;
    uint8_t disable_deblocking_filter_idc;
    uint16_t slice_id;
};

struct DXVA_MBctrl_H264 {
    // The getters split dwMBtype: 0xA003 is an intra macroblock of slice 3 with type 0 and the 8x8
    // transform.
    uint32_t bSliceID() const { return dwMBtype & 0xFF; }
    uint32_t MbType5Bits() const { return dwMBtype >> 8 & 0x1F; }
    bool IntraMbFlag() const { return dwMBtype >> 13 & 1; }
    bool mb_field_decoding_flag() const { return dwMBtype >> 14 & 1; }
    bool transform_size_8x8_flag() const { return dwMBtype >> 15 & 1; }
    // The flags of Cr, Cb and luma, from the lowest bit up.
    uint32_t DcBlockCodedFlags() const { return dwMBtype >> 17 & 7; }
    bool HasHalfResidualUnit() const { return dwMBtype >> 23 & 1; }

    struct SIntra {
        // Sixteen modes of 4 bits, four in each number.
        uint16_t LumaIntraPredModes[4];
        uint8_t bMbIntraStruct;
        uint8_t ReservedIntra24Bits[3];
    };
    struct SInter {
        uint8_t bSubMbShapes;
        uint8_t bSubMbPredModes;
        // The vectors aren't in this record; this locates them in the separate motion vector
        // buffer.
        uint16_t wMvBuffOffset;
        uint8_t bRefPicSelect[2][4];
    };

    uint32_t dwMBtype;
    uint16_t CurrMbAddr;
    uint16_t wPatternCode[3];
    uint8_t bQpPrime[3];
    uint8_t bMBresidDataQuantity;
    uint32_t dwMBdataLocation;
    // IntraMbFlag tells which member is valid. Both are 12 bytes, so every record has 32 bytes and
    // can be reached by its index.
    union {
        SIntra intra;
        SInter inter;
    };
};

struct DXVA_Status_H264 {
    // Repeats the number from the picture parameters. Applications number from 1, since 0 marks an
    // entry without a report.
    uint32_t StatusReportFeedbackNumber;
    DXVA_PicEntry_H264 CurrPic;
    uint8_t field_pic_flag;
    uint8_t bDXVA_Func;
    uint8_t bBufType;
    uint8_t bStatus;
    uint8_t bReserved8Bits;
    uint16_t wNumMbsAffected;
};

#pragma pack(pop)
