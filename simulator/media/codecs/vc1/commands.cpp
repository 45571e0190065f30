#include "simulator/media/codecs/vc1/commands.h"

#include <algorithm>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/start_codes.h"
#include "simulator/media/codecs/vc1/long_picture.h"

namespace sim::vc1 {
namespace {

SSequence ReadShortSequence(const SVideoPicture& commands, const SVideoCommand& from) {
    const CPictureSurface surface = commands.Surface();
    return {.isAdvanced = Bit(from[2], 11),
        .width = surface.Width(),
        .height = surface.Height(),
        .hasLoopFilter = Bit(commands.Need("PipeMode")[1], 9),
        .hasFastChroma = Bit(from[3], 4),
        .hasExtendedVectors = Bit(from[3], 3),
        .macroblockQuantisers = Bits(from[3], 2, 1),
        .hasVariableTransforms = Bit(from[3], 0),
        .hasOverlap = Bit(from[3], 30),
        .quantiserChoice = Bits(from[3], 15, 14),
        .hasInterpolation = Bit(from[4], 3),
        .hasPostprocessing = Bit(from[4], 7),
        .hasPulldown = Bit(from[4], 6),
        .isInterlaced = Bit(from[4], 5),
        .hasFrameCounter = Bit(from[4], 4),
        .hasSegmentedFrames = Bit(from[4], 1),
        .hasPanScan = Bit(from[3], 7),
        .hasReferenceDistance = Bit(from[3], 6),
        .hasExtendedDifferentialVectors = Bit(from[4], 0),
        .hasResolutions = Bit(from[3], 13),
        .hasSyncMarkers = Bit(from[3], 12),
        .hasRangeReduction = Bit(from[3], 11),
        .mostBFrames = Bits(from[3], 10, 8)};
}

// Takes out the bytes that hide start codes. Only the advanced profile has them.
std::vector<uint8_t> Unpack(const SSequence& sequence, std::span<const uint8_t> bytes) {
    return sequence.isAdvanced ? Unescape(bytes) : std::vector(bytes.begin(), bytes.end());
}

// Reads the picture's header. It lies before the first macroblock, behind the last start code, if
// there is one.
std::optional<SPicture> ReadHeader(const SVideoPicture& commands, const SSequence& sequence,
    const SVideoCommand& firstSlice, const SCodedField* first, bool isSecondField) {
    const uint32_t start = Bits(firstSlice[2], 28, 0), firstBit = Bits(firstSlice[4], 2, 0);
    const std::span before(
        commands.memory.From(Above(commands.Need("IndirectBases")[1], 12), "the bitstream")
            .Read(0, start + 1),
        start + 1);
    uint32_t header = 0;
    for (uint32_t at = 0; sequence.isAdvanced && at + kStartCodeBytes <= start; ++at) {
        if (before[at] == 0 && before[at + 1] == 0 && before[at + 2] == 1)
            header = at + kStartCodeBytes;
    }
    const std::vector<uint8_t> bytes = Unpack(sequence, before.subspan(header));
    CBitReader bits(bytes);
    if (isSecondField && !first)
        return std::nullopt;
    const SPicture picture = isSecondField ? ReadSecondField(bits, sequence, first->header)
                                           : ReadPicture(bits, sequence);
    const bool isWhole = bits.At() == 8 * (bytes.size() - 1) + firstBit;
    return isWhole ? std::optional(picture) : std::nullopt;
}

// Some elements of a picture's header stand in its command as well. Refuses the picture where the
// two differ.
void Compare(const SVideoCommand& command, const SSequence& sequence, const SPicture& header) {
    const EVectorMode mode = header.VectorMode(sequence);
    const bool isHalf = mode == EVectorMode::OneHalf || mode == EVectorMode::OneHalfBilinear;
    const auto check = [&](const char* what, uint32_t told, uint32_t found) {
        if (told != found)
            Refuse("the picture's ", what, " is ", found, " in the stream, not ", told);
    };
    const uint32_t structure = !header.IsField() ? 3 : header.IsBottom() ? 2 : 1;
    check("structure", Bits(command[2], 1, 0), structure);
    check("type", Bits(command[2], 5, 4), header.IsIntra() ? 1 : header.Type() == EType::B ? 2 : 0);
    if (sequence.isAdvanced)
        check("rounding", Bit(command[2], 23), header.roundsDown);
    check(
        "kind of coding", Bits(command[3], 23, 22), header.coding == ECoding::Progressive ? 1 : 2);
    if (!header.IsIntra()) {
        // For pictures that change intensity, applications don't say how half samples are made.
        const bool isBilinear = mode == EVectorMode::OneHalfBilinear && !header.Compensates();
        check("vectors", Bits(command[2], 19, 16), isBilinear << 3 | isHalf);
    }
}

std::vector<SSlice> ReadSlices(
    const SVideoPicture& commands, const SSequence& sequence, uint32_t rows) {
    std::vector<SSlice> slices;
    uint32_t nextRow = 0;
    for (const SVideoCommand* command : commands.FindAll("Vc1SliceData")) {
        const SVideoCommand& slice = *command;
        const bool isSix = commands.IsGeneration6();
        const uint32_t row = isSix ? Bits(slice[3], 31, 24) : Bits(slice[3], 23, 16);
        const uint32_t end = isSix ? Bits(slice[3], 23, 16) : Bits(slice[3], 7, 0);
        if (row != nextRow || end <= row || end > rows)
            Refuse("a slice of the rows from ", row, " to ", end, " of ", rows, " where row ",
                nextRow, " is next");
        nextRow = end;
        slices.push_back({row, Unpack(sequence, slice.data), Bits(slice[isSix ? 3 : 4], 2, 0)});
    }
    if (!slices.empty() && nextRow != rows)
        Refuse("the slices end with row ", nextRow, " of ", rows);
    return slices;
}

} // namespace

SCommandedPicture ReadCommands(const SVideoPicture& commands, const SCodedField* first) {
    SCommandedPicture read;
    const auto slices = commands.FindAll("Vc1SliceData");
    if (slices.empty())
        return read;
    if (const SVideoCommand* shortPicture = commands.Find("Vc1ShortPicture")) {
        read.sequence = ReadShortSequence(commands, *shortPicture);
        const auto header =
            ReadHeader(commands, read.sequence, *slices.front(), first, Bit((*shortPicture)[2], 3));
        if (!header)
            return read;
        Compare(*shortPicture, read.sequence, *header);
        read.field.header = *header;
        read.field.header.roundsDown = Bit((*shortPicture)[2], 23);
    } else if (!ReadLongPicture(commands, read.sequence, read.field.header)) {
        return read;
    }
    read.field.slices =
        ReadSlices(commands, read.sequence, read.sequence.Rows(read.field.header.IsField()));
    return read;
}

} // namespace sim::vc1
