// Makes the objects by which kernels get the macroblocks of an AVC picture, in whatever order.
#pragma once

#include "commands/vorn5_decode.h"
#include "media/decode/avc/avc_slices.h"

namespace Media {

class CAvcObjects {
public:
    CAvcObjects(const CAvcParser& parser, const SAvcScalingLists& lists,
        const SCompressedBuffers& buffers, bool hasScoreboard);

    // Whether each macroblock has a record whose slice exists and whose place and data lie within
    // the picture and the buffer. Only then may objects be made.
    bool AreValid(EDecodeLevel level) const;
    const DXVA_Slice_H264_Long& GetSlice(uint32_t address) const {
        return slices_[records_[address].bSliceID()];
    }

    V6HDL::Vorn5::AvcMoCompObject MakeMoCompObject(uint32_t address);
    V6HDL::Vorn5::AvcIdctObject MakeIdctObject(uint32_t address);

private:
    template <class Object>
    Object MakeObject(uint32_t address);
    template <class Object>
    void DescribeIntra(Object& object, uint32_t address) const;
    template <class Object>
    void DescribeInter(Object& object, uint32_t address) const;
    uint32_t ResolveReference(uint32_t address, uint32_t list, uint32_t partition) const;

    const CAvcParser& parser_;
    const SAvcPicture& picture_;
    const SAvcScalingLists& lists_;
    const std::span<const DXVA_MBctrl_H264> records_;
    const std::span<const DXVA_Slice_H264_Long> slices_;
    const SDataBuffer& data_;
    const bool hasScoreboard_;
    // The weighting and the descriptor of a macroblock. They hold for the next ones, too, until one
    // of those changes them.
    uint32_t weighting_;
    uint32_t descriptor_ = 0;
};

} // namespace Media
