// Judges the frames of random VC-1 streams (vc1_stream.h): a frame serves when every decoder must
// make the same picture of it.
//
// Random bits may lead the software decoder to what other pictures have left in its memory, and it
// goes on without complaint. So it decodes the frame several times, each time behind other
// pictures, and the frame has to look the same.
#pragma once

#include "support/media/vc1_stream.h"

namespace sim {
class CSoftwareDecoder;
}

class CVc1Trial {
public:
    // Both outlast the trial. The stream has the frames that come before this one.
    CVc1Trial(const SVc1Stream& stream, SVc1Frame& frame) : stream_(stream), frame_(frame) {}

    // Whether the frame serves. Then it has its pixels.
    bool Run();

private:
    using Pixels = std::vector<uint8_t>;
    using Bytes = std::span<const uint8_t>;
    struct SDecoded {
        Pixels pixels;
        bool isDamaged;
    };

    // With this frame at its end.
    std::vector<Bytes> GetWholeStream() const;
    sim::CSoftwareDecoder OpenDecoder() const;
    SDecoded DecodeLast(const std::vector<Bytes>& frames) const;
    void SendReferences(sim::CSoftwareDecoder& decoder) const;

    bool LooksTheSameBehindOthers() const;
    bool HasIndependentFields() const;
    bool ShowsField(Bytes frame, const sim::vc1::SFrameElements& field) const;
    bool NeedsOnlyItsReferences() const;
    bool ShowsSecondFieldAlone() const;

    Bytes GetFirstField() const;
    Bytes GetSecondField() const;

    const SVc1Stream& stream_;
    SVc1Frame& frame_;
};
