// Writes the engine's object for every macroblock of a VC-1 call, and for those that it leaves out.
#pragma once

#include "commands/command_writer.h"
#include "commands/video_vc1_vorn7.h"
#include "media/decode/vc1/vc1_macroblocks.h"

namespace Media {

class CVc1Objects {
public:
    static constexpr uint32_t kFilterBytes = 6;

    struct SSources {
        const SMpegPicture& picture;
        const CVc1Macroblocks& macroblocks;
        uint32_t coefficientBytes;
        // A macroblock's filter data by its address; empty without in-loop deblocking.
        std::span<const uint8_t> filters;
        bool reordersSubBlocks;
    };

    // Earlier calls have decoded the macroblocks before `firstAddress`.
    CVc1Objects(const SSources& sources, uint32_t firstAddress);

    // Writes objects up to the end of the picture. An address or coefficients out of range fail the
    // batch.
    void Write(V6HDL::CCommandWriter& batch);
    // The address behind the last macroblock that the call has named.
    uint32_t GetEndOfRecords() const { return endOfRecords_; }

private:
    V6HDL::Vc1Macroblock Describe(uint32_t index) const;
    void SetMotion(V6HDL::Vc1Macroblock& object, uint32_t index) const;
    // The overlapping blocks of the macroblock that lies `distance` addresses before this one. A
    // skipped macroblock may have no record.
    uint32_t GetOverlappingBlocksBefore(uint32_t index, uint32_t distance) const;
    void SetOverlap(V6HDL::Vc1Macroblock& object, uint32_t index) const;
    void WriteNext(V6HDL::CCommandWriter& batch, V6HDL::Vc1Macroblock object);
    void WriteSkipped(
        V6HDL::CCommandWriter& batch, const V6HDL::Vc1Macroblock& model, uint32_t end);

    const SSources sources_;
    const uint32_t width_;
    const uint32_t count_;
    uint32_t next_;
    uint32_t endOfRecords_;
};

} // namespace Media
