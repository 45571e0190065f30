#include "support/media/vc1_trial.h"

#include <algorithm>

#include "simulator/media/codecs/start_codes.h"
#include "simulator/media/codecs/vc1/coded_frame.h"
#include "simulator/media/software_decoder.h"

using namespace sim;
using namespace sim::vc1;

namespace {

std::vector<uint8_t> CopyPixels(const SPicturePlanes& picture) {
    std::vector<uint8_t> pixels;
    const auto& planes = picture.planes;
    for (uint32_t y = 0; y < planes[0].height; ++y)
        pixels.insert(pixels.end(), planes[0].Row(y), planes[0].Row(y) + planes[0].width);
    for (uint32_t y = 0; y < planes[1].height; ++y) {
        for (uint32_t x = 0; x < planes[1].width; ++x)
            pixels.insert(pixels.end(), {planes[1].Row(y)[x], planes[2].Row(y)[x]});
    }
    return pixels;
}

void PutPixels(const SPicturePlanes& picture, const std::vector<uint8_t>& pixels) {
    const auto& planes = picture.planes;
    const uint8_t* from = pixels.data();
    for (uint32_t y = 0; y < planes[0].height; ++y, from += planes[0].width)
        std::copy_n(from, planes[0].width, planes[0].Row(y));
    for (uint32_t y = 0; y < planes[1].height; ++y) {
        for (uint32_t x = 0; x < planes[1].width; ++x) {
            planes[1].Row(y)[x] = *from++;
            planes[2].Row(y)[x] = *from++;
        }
    }
}

// The end of a frame's first field, and the beginning of its second.
size_t FindSecondField(std::span<const uint8_t> frame) {
    constexpr uint8_t kField[] = {0, 0, 1, uint8_t(EUnit::Field)};
    return std::ranges::search(frame, kField).begin() - frame.begin();
}

} // namespace

bool CVc1Trial::Run() {
    SDecoded decoded = DecodeLast(GetWholeStream());
    if (decoded.isDamaged)
        return false;
    frame_.pixels = std::move(decoded.pixels);
    return LooksTheSameBehindOthers() && (!frame_.elements.IsField() || HasIndependentFields()) &&
           (!frame_.elements.IsBetween() || NeedsOnlyItsReferences());
}

std::vector<CVc1Trial::Bytes> CVc1Trial::GetWholeStream() const {
    std::vector<Bytes> frames;
    for (const SVc1Frame& earlier : stream_.frames)
        frames.push_back(earlier.bytes);
    frames.push_back(frame_.bytes);
    return frames;
}

CSoftwareDecoder CVc1Trial::OpenDecoder() const {
    const SSequence& sequence = stream_.sequence;
    return CSoftwareDecoder(sequence.isAdvanced ? ESoftwareCodec::Vc1 : ESoftwareCodec::Wmv3,
        WriteSequence(sequence), sequence.width, sequence.height);
}

CVc1Trial::SDecoded CVc1Trial::DecodeLast(const std::vector<Bytes>& frames) const {
    CSoftwareDecoder decoder = OpenDecoder();
    SPicturePlanes planes;
    for (const Bytes frame : frames)
        planes = decoder.Decode(frame);
    if (planes.planes.empty())
        return {{}, true};
    return {CopyPixels(planes), decoder.HasFoundDamage()};
}

bool CVc1Trial::LooksTheSameBehindOthers() const {
    const Pixels empty = WriteEmptyFrame(stream_.sequence, ECoding::Progressive);
    SFrameElements second = frame_.elements;
    second.isSecondField = true;
    // A BI frame is only decoded behind two references.
    if (frame_.elements.IsIntra() && second.IsIntra())
        return DecodeLast({empty, empty, frame_.bytes}).pixels == frame_.pixels;
    std::vector<Bytes> frames = GetWholeStream();
    frames.insert(frames.begin(), 2, frame_.bytes);
    return DecodeLast(frames).pixels == frame_.pixels;
}

// An intra field looks the same without the macroblocks of the other field, and without earlier
// pictures.
bool CVc1Trial::HasIndependentFields() const {
    const Bytes first = GetFirstField();
    const Bytes second = GetSecondField();
    const std::vector<uint8_t> firstBytes = Unescape(first.subspan(kStartCodeBytes));
    const std::vector<uint8_t> secondBytes = Unescape(second.subspan(kStartCodeBytes));
    CBitReader firstBits(firstBytes), secondBits(secondBytes);
    const SPicture firstHeader = ReadPicture(firstBits, stream_.sequence);
    const SPicture secondHeader = ReadSecondField(secondBits, stream_.sequence, firstHeader);
    const auto cut = [](EUnit unit, const std::vector<uint8_t>& bytes, const CBitReader& bits) {
        std::vector<uint8_t> header;
        AppendUnit(header, unit, std::span(bytes).first((bits.At() + 7) / 8));
        return header;
    };
    std::vector<uint8_t> firstAlone(first.begin(), first.end());
    std::ranges::copy(cut(EUnit::Field, secondBytes, secondBits), std::back_inserter(firstAlone));
    std::vector<uint8_t> secondAlone = cut(EUnit::Frame, firstBytes, firstBits);
    std::ranges::copy(second, std::back_inserter(secondAlone));
    return (!firstHeader.IsIntra() || ShowsField(firstAlone, firstHeader)) &&
           (!secondHeader.IsIntra() || ShowsField(secondAlone, secondHeader));
}

// Whether this frame, behind empty ones, has the field as the judged frame has it.
bool CVc1Trial::ShowsField(Bytes frame, const SFrameElements& field) const {
    const std::vector<uint8_t> empty = WriteEmptyFrame(stream_.sequence, ECoding::InterlacedFrame);
    const Pixels pixels = DecodeLast({empty, empty, frame}).pixels;
    const uint32_t pitch = stream_.sequence.width;
    for (size_t at = field.IsBottom() * pitch; at < pixels.size(); at += 2 * pitch) {
        if (!std::equal(&pixels[at], &pixels[at] + pitch, &frame_.pixels[at]))
            return false;
    }
    return !pixels.empty();
}

// Behind a damaged macroblock of a B picture the decoder uses what the last picture or field has
// left there. So the frame and its second field each come behind other ones, too.
bool CVc1Trial::NeedsOnlyItsReferences() const {
    CSoftwareDecoder decoder = OpenDecoder();
    SendReferences(decoder);
    for (int i = 0; i < 2; ++i) {
        if (CopyPixels(decoder.Decode(frame_.bytes)) != frame_.pixels)
            return false;
    }
    return !frame_.elements.IsField() || ShowsSecondFieldAlone();
}

// The last two, with the pixels that they have in the stream.
void CVc1Trial::SendReferences(CSoftwareDecoder& decoder) const {
    std::vector<const SVc1Frame*> references;
    for (const SVc1Frame& earlier : stream_.frames) {
        if (!earlier.elements.IsBetween())
            references.push_back(&earlier);
    }
    decoder.Decode(WriteEmptyFrame(stream_.sequence, ECoding::Progressive));
    // In the main profile predicted frames take turns at rounding up and down. One more of them
    // has the references round as they do in the stream.
    if (!stream_.sequence.isAdvanced && !references.back()->elements.roundsDown &&
        references.end()[-2]->elements.Type() == EType::P)
        decoder.Decode(WriteEmptyFrame(stream_.sequence, ECoding::Progressive, EType::P));
    for (const SVc1Frame* reference : std::span(references).last(2))
        PutPixels(decoder.Decode(reference->bytes), reference->pixels);
}

// Decodes the second field behind an empty first one, which has the right pixels all the same.
bool CVc1Trial::ShowsSecondFieldAlone() const {
    const std::vector<uint8_t> firstBytes = Unescape(GetFirstField().subspan(kStartCodeBytes));
    CBitReader firstBits(firstBytes);
    SCodedFrame alone;
    alone.sequence = stream_.sequence;
    SPicture& header = alone.second.emplace().header;
    header = ReadPicture(firstBits, stream_.sequence);
    header.isSecondField = true;
    std::vector<uint8_t> bytes = WriteFrame(alone);
    bytes.resize(FindSecondField(bytes));
    std::ranges::copy(GetSecondField(), std::back_inserter(bytes));

    Pixels firstPixels = frame_.pixels;
    const uint32_t pitch = stream_.sequence.width;
    for (size_t at = header.IsBottom() * pitch; at < firstPixels.size(); at += 2 * pitch)
        std::fill_n(&firstPixels[at], pitch, 0);
    CSoftwareDecoder decoder = OpenDecoder();
    SendReferences(decoder);
    return CopyPixels(decoder.Decode(bytes, [&](const SPicturePlanes& planes) {
        PutPixels(planes, firstPixels);
    })) == frame_.pixels;
}

CVc1Trial::Bytes CVc1Trial::GetFirstField() const {
    return Bytes(frame_.bytes).first(FindSecondField(frame_.bytes));
}

CVc1Trial::Bytes CVc1Trial::GetSecondField() const {
    return Bytes(frame_.bytes).subspan(FindSecondField(frame_.bytes));
}
