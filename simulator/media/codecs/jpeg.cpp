// Decodes baseline JPEG. A file is made of the commands, with a scan for each of theirs.

#include <algorithm>
#include <numeric>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/jpeg_markers.h"
#include "simulator/media/codecs/picture.h"
#include "simulator/media/codecs/zigzag.h"

namespace sim {
namespace {

// The sampling factors of luma and chroma as a file has them: the horizontal one in the high half.
struct SChromaType {
    uint8_t luma;
    uint8_t chroma;
};
constexpr SChromaType kChromaTypes[] = {{0x11, 0}, {0x22, 0x11}, {0x21, 0x11}, {0x11, 0x11},
    {0x41, 0x11}, {0x12, 0x11}, {0x22, 0x12}, {0x22, 0x21}};

// For JPEG the command VideoSurface has the same form on every generation.
CPictureSurface SurfaceOf(const SVideoPicture& picture) {
    return {picture.Need("VideoSurface"), false};
}

// Writes the file. Component i has the id i + 1 and quantisation table i; luma has Huffman tables
// 0, chroma 1.
class CFileWriter {
public:
    explicit CFileWriter(const SVideoPicture& picture) {
        WriteFrame(SurfaceOf(picture), picture.Need("JpegPicture"));
        for (const SVideoCommand& command : picture.commands) {
            if (command.name == "QuantMatrix")
                WriteQuantisation(command);
            else if (command.name == "JpegHuffman")
                WriteHuffman(command);
            else if (command.name == "JpegScan")
                WriteScan(command);
        }
        file_.insert(file_.end(), {0xFF, uint8_t(EJpegMarker::ImageEnd)});
    }

    std::span<const uint8_t> GetFile() const { return file_; }

private:
    using SBytes = std::vector<uint8_t>;

    static const uint8_t* TableOf(const SVideoCommand& command) {
        return reinterpret_cast<const uint8_t*>(&command.words[2]);
    }
    void Put(EJpegMarker marker, const SBytes& segment) {
        const size_t length = segment.size() + 2;
        file_.insert(file_.end(), {0xFF, uint8_t(marker), uint8_t(length >> 8), uint8_t(length)});
        file_.insert(file_.end(), segment.begin(), segment.end());
    }

    void WriteFrame(const CPictureSurface& size, const SVideoCommand& picture) {
        const SChromaType type = kChromaTypes[Bits(picture[1], 2, 0)];
        const uint8_t count = type.chroma ? 3 : 1;
        SBytes segment{8, uint8_t(size.Height() >> 8), uint8_t(size.Height()),
            uint8_t(size.Width() >> 8), uint8_t(size.Width()), count};
        for (uint8_t i = 0; i < count; ++i)
            segment.insert(segment.end(), {uint8_t(i + 1), i ? type.chroma : type.luma, i});
        Put(EJpegMarker::Frame, segment);
    }
    void WriteQuantisation(const SVideoCommand& command) {
        SBytes segment{uint8_t(Bits(command[1], 1, 0))};
        for (const uint8_t position : kZigZag)
            segment.push_back(TableOf(command)[position]);
        Put(EJpegMarker::Quantisation, segment);
    }
    void WriteHuffman(const SVideoCommand& command) {
        for (const bool isAc : {false, true}) {
            const std::span counts(TableOf(command) + (isAc ? 24 : 0), isAc ? 16 : 12);
            const uint8_t* values = counts.data() + counts.size();
            // The counts of a damaged file may add up to more values than there are.
            const uint32_t count =
                std::min(std::accumulate(counts.begin(), counts.end(), 0u), isAc ? 162u : 12u);
            SBytes segment(17);
            segment[0] = isAc << 4 | Bit(command[1], 0);
            std::ranges::copy(counts, &segment[1]);
            segment.insert(segment.end(), values, values + count);
            Put(EJpegMarker::Huffman, segment);
        }
    }
    void WriteScan(const SVideoCommand& command) {
        Put(EJpegMarker::RestartInterval, {uint8_t(command[5] >> 8), uint8_t(command[5])});
        SBytes segment{0};
        for (uint8_t plane = 0; plane < 3; ++plane) {
            if (Bit(command[4], 27 + plane)) {
                ++segment[0];
                segment.insert(segment.end(), {uint8_t(plane + 1), uint8_t(plane ? 0x11 : 0)});
            }
        }
        if (Bit(command[4], 30) != (segment[0] > 1))
            Refuse("a scan of ", +segment[0], " planes is interleaved, or several are not");
        segment.insert(segment.end(), {0, 63, 0});
        Put(EJpegMarker::Scan, segment);
        file_.insert(file_.end(), command.data.begin(), command.data.end());
    }

    SBytes file_{0xFF, uint8_t(EJpegMarker::ImageStart)};
};

} // namespace

void DecodeJpegPicture(const SVideoPicture& picture, CLeftData&) {
    const uint32_t target = picture.Target();
    if (!picture.Find("JpegScan") || !target)
        return;
    CSoftwareDecoder decoder(ESoftwareCodec::Jpeg);
    const SPicturePlanes planes = decoder.Decode(CFileWriter(picture).GetFile());
    SurfaceOf(picture).Store(picture.memory.From(target, "the target"), planes);
}

} // namespace sim
