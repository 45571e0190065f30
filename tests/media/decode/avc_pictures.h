// AVC pictures of 4 x 4 macroblocks, for both ways of decoding them.
#pragma once

#include "media/os/dxva_registry.h"
#include "support/media/decode_test.h"

// Builds the buffers of made-up pictures, sends them to the decoder and looks at the commands that
// come out. OpenAvc must come first: it opens the decoder and makes the surfaces that pictures
// name by index.
class AvcTest : public DecodeTest {
protected:
    using SPicture = DXVA_PicParams_H264;
    using SSlice = DXVA_Slice_H264_Long;
    enum : uint8_t { kP, kB, kI };
    // Bits of wBitFields.
    enum : uint16_t {
        kField = 1,
        kMbaff = 2,
        kIsReference = 0x40,
        kWeighted = 0x100,
        kExplicitB = 0x200,
        kImplicitB = 0x400,
        kFramesOnly = 0x1000
    };
    static constexpr uint32_t kSliceBytes = 40;
    // The most for which each byte can equal its own offset.
    static constexpr uint32_t kBitstreamBytes = 256;

    bool IsSix() const { return GetParam() == sim::kGeneration6; }
    bool IsLatest() const { return GetParam() == sim::kGeneration6 + 2; }
    static void SetUserValue(const char* name, uint32_t value) {
        sim::SetRegistryValue(HKEY_CURRENT_USER, Media::kUserKeyPath, name, value);
    }

    void OpenAvc(
        bool usesCodecLayer, const GUID& guid = Media::DXVA2_ModeH264_E, bool isShort = false) {
        SetUserValue("CodecHal Disable", !usesCodecLayer);
        OpenDecoder(guid, 64, 64, isShort ? 2 : 1);
        // A second call keeps the surfaces of the first.
        while (surfaces.size() < 20)
            surfaces.push_back(NewSurface());
    }

    // Its order counts are ten times its index, and one more.
    static SPicture Picture(
        uint8_t index, std::vector<uint8_t> references = {}, uint16_t bits = 0) {
        SPicture picture{};
        picture.wFrameWidthInMbsMinus1 = picture.wFrameHeightInMbsMinus1 = 3;
        picture.CurrPic = {index};
        picture.wBitFields = 0x10 | kIsReference | bits;
        picture.StatusReportFeedbackNumber = 1000 + index;
        picture.direct_8x8_inference_flag = picture.pic_order_present_flag = 1;
        // The upper bit of an entry is a flag and not part of the index: 0x83 is surface 3 and
        // counts 30 and 31.
        picture.CurrFieldOrderCnt[0] = 10 * (index & 0x7F);
        picture.CurrFieldOrderCnt[1] = 10 * (index & 0x7F) + 1;
        references.resize(16, 0xFF);
        for (uint32_t i = 0; i < 16; ++i) {
            picture.RefFrameList[i] = {references[i]};
            if (references[i] == 0xFF)
                continue;
            picture.FrameNumList[i] = 100 + (references[i] & 0x7F);
            picture.FieldOrderCntList[i][0] = 10 * (references[i] & 0x7F);
            // Two bits for each entry, one per field: entry 2 sets 0x30.
            picture.UsedForReferenceFlags |= 3u << 2 * i;
        }
        return picture;
    }
    static SSlice Slice(uint8_t type, uint16_t first = 0, std::vector<uint8_t> list0 = {0},
        std::vector<uint8_t> list1 = {0}) {
        SSlice slice{};
        // A row of four macroblocks moves on by the 40 bytes of a slice, so slices that begin at
        // 0, 4, 8 and 12 lie back to back, and the last ends at byte 160 of 256.
        slice.BSNALunitDataLocation = 10 * first;
        slice.SliceBytesInBuffer = kSliceBytes;
        slice.first_mb_in_slice = first;
        slice.BitOffsetToSliceData = 21;
        slice.slice_type = type;
        // Neither list may be empty, as the count less one would wrap around.
        slice.num_ref_idx_l0_active_minus1 = list0.size() - 1;
        slice.num_ref_idx_l1_active_minus1 = list1.size() - 1;
        // An entry is a single byte, so the list can be copied through the first one.
        std::ranges::copy(list0, &slice.RefPicList[0][0].bPicEntry);
        std::ranges::copy(list1, &slice.RefPicList[1][0].bPicEntry);
        return slice;
    }
    // Each byte of the matrices and of the bitstream is its own offset.
    template <class Parameters, class Record = SSlice>
    static SBuffers Buffers(
        const Parameters& picture, const std::vector<Record>& slices = {Slice(kI)}) {
        std::vector<uint8_t> bytes(kBitstreamBytes);
        for (uint32_t i = 0; i < bytes.size(); ++i)
            bytes[i] = i;
        return {{D3DDDIFMT_PICTUREPARAMSDATA, picture}, {D3DDDIFMT_INVERSEQUANTIZATIONDATA, bytes},
            {D3DDDIFMT_SLICECONTROLDATA, slices}, {D3DDDIFMT_BITSTREAMDATA, bytes}};
    }
    template <class Parameters, class Record = SSlice>
    HRESULT DecodeAvc(const Parameters& picture, const std::vector<Record>& slices = {Slice(kI)}) {
        // GetIndex drops the flag, so both fields of a frame go to the same surface.
        return Decode(surfaces.at(picture.CurrPic.GetIndex()), Buffers(picture, slices));
    }

    sim::SVideoCommand First(std::string_view name) const { return Commands(name).at(0); }
    // Which of the surfaces a frame store has.
    int StoredAt(uint32_t store) const {
        // An address of none of the surfaces gives their number, 20 after OpenAvc, rather than an
        // error.
        const uint32_t address = First("PipeBuffers")[7 + store];
        return std::ranges::find(surfaces, address, [&](auto* surface) {
            return AddressOf(surface);
        }) - surfaces.begin();
    }

    std::vector<sim::SResource*> surfaces;
};
