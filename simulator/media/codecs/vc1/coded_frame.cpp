#include "simulator/media/codecs/vc1/coded_frame.h"

namespace sim::vc1 {
namespace {

constexpr uint32_t kAddressBits = 9;

void AppendBits(CBitWriter& bits, const SSlice& slice) {
    if (!slice.bytes.empty())
        bits.Append(slice.GetBits(), 8 * slice.bytes.size() - slice.firstBit);
}

// Answers the code for the types of a frame's two fields. They are both intra or predicted
// pictures, or both lie between references.
uint32_t JoinTypes(
    const std::optional<SCodedField>& first, const std::optional<SCodedField>& second) {
    const auto isBetween = [](const auto& field) { return field && field->header.IsBetween(); };
    if (isBetween(first) || isBetween(second)) {
        const auto isIntra = [](const auto& field) { return !field || field->header.IsIntra(); };
        return 4 | isIntra(first) << 1 | isIntra(second);
    }
    const auto isPredicted = [](const auto& field) { return field && !field->header.IsIntra(); };
    return isPredicted(first) << 1 | isPredicted(second);
}

void AppendPicture(std::vector<uint8_t>& stream, const SSequence& sequence, SPicture header,
    const std::vector<SSlice>& slices) {
    CBitWriter bits;
    WritePicture(bits, sequence, header);
    if (!slices.empty())
        AppendBits(bits, slices.front());
    if (!sequence.isAdvanced) {
        stream = bits.Close();
        return;
    }
    AppendUnit(stream, header.isSecondField ? EUnit::Field : EUnit::Frame, bits.Close());
    const uint32_t rowsBefore = header.isSecondField ? sequence.Rows(true) : 0;
    for (size_t i = 1; i < slices.size(); ++i) {
        bits = {};
        bits.Put(rowsBefore + slices[i].row, kAddressBits);
        bits.Put(false, 1); // no header
        AppendBits(bits, slices[i]);
        AppendUnit(stream, EUnit::Slice, bits.Close());
    }
}

} // namespace

std::vector<uint8_t> WriteFrame(const SCodedFrame& frame) {
    std::vector<uint8_t> stream;
    if (frame.first && !frame.first->header.IsField()) {
        AppendPicture(stream, frame.sequence, frame.first->header, frame.first->slices);
        return stream;
    }
    const uint32_t types = JoinTypes(frame.first, frame.second);
    for (const bool isSecond : {false, true}) {
        const std::optional<SCodedField>& field = isSecond ? frame.second : frame.first;
        const std::optional<SCodedField>& other = isSecond ? frame.first : frame.second;
        SPicture header;
        if (field)
            header = field->header;
        else if (other)
            static_cast<SFrameElements&>(header) = other->header;
        header.fieldTypes = types;
        header.isSecondField = isSecond;
        AppendPicture(
            stream, frame.sequence, header, field ? field->slices : std::vector<SSlice>{});
    }
    return stream;
}

std::vector<uint8_t> WriteEmptyFrame(const SSequence& sequence, ECoding coding, EType type) {
    SCodedFrame frame;
    frame.sequence = sequence;
    SPicture& header = frame.first.emplace().header;
    header.coding = coding;
    header.frameType = type;
    return WriteFrame(frame);
}

} // namespace sim::vc1
