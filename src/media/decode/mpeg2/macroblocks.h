// The macroblock records of an MPEG-2 call, whichever length they have.
#pragma once

#include <array>

#include "media/decode/compressed_buffers.h"
#include "media/decode/picture.h"
#include "platform/dxva_decode.h"

namespace Media {

class CMpeg2Macroblocks {
public:
    using SVectors = std::array<uint32_t, 4>;

    CMpeg2Macroblocks(const SPicture& picture, const CRecordBuffer& buffer)
        : picture_(picture), buffer_(buffer) {}

    uint32_t GetCount() const {
        return picture_.IsIntra() ? buffer_.GetRecords<DXVA_MBctrl_I>().size()
                                  : buffer_.GetRecords<DXVA_MBctrl_P>().size();
    }
    DXVA_MBctrl_I& operator[](uint32_t index) const {
        return picture_.IsIntra() ? buffer_.GetRecords<DXVA_MBctrl_I>()[index]
                                  : buffer_.GetRecords<DXVA_MBctrl_P>()[index];
    }
    // The vectors as the hardware takes them: those of fields in a frame count the field's rows. 0
    // where the macroblock has none.
    SVectors GetVectors(uint32_t index) const;

    static uint32_t GetCoefficientBytes(const DXVA_MBctrl_I& record);

private:
    const SPicture& picture_;
    const CRecordBuffer& buffer_;
};

} // namespace Media
