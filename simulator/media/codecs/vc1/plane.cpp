#include "simulator/media/codecs/vc1/plane.h"

#include <algorithm>
#include <array>
#include <bit>

namespace sim::vc1 {
namespace {

enum class EMode { Pairs, Sixes, Rows, Columns, PairDifferences, SixDifferences, Raw };

EMode ReadMode(CBitReader& reader) {
    using enum EMode;
    const uint32_t first = reader.Get(2);
    if (first >= 2)
        return first == 2 ? Pairs : Sixes;
    if (first)
        return reader.Get(1) ? Columns : Rows;
    if (reader.Get(1))
        return PairDifferences;
    return reader.Get(1) ? SixDifferences : Raw;
}

struct SCode {
    uint32_t code = 0;
    uint32_t length = 0;
};

// The code of each combination of six bits, the first of which is the lowest. Codes count up or
// down among the combinations with as many ones.
constexpr std::array<SCode, 64> kSixCodes = [] {
    std::array<SCode, 64> codes;
    uint32_t one = 2, two = 0, four = 0x30E, five = 0x37;
    for (uint32_t bits = 0; bits < codes.size(); ++bits) {
        const SCode byOnes[] = {
            {1, 1}, {one, 4}, {two, 8}, {0x40 | (bits & 31), 10}, {four, 13}, {five, 9}, {7, 6}};
        const int ones = std::popcount(bits);
        codes[bits] = byOnes[ones];
        one += ones == 1;
        two += ones == 2;
        four -= ones == 4;
        five -= ones == 5;
    }
    return codes;
}();

uint32_t ReadSix(CBitReader& reader) {
    constexpr uint32_t kLongest = 13;
    SCode read;
    while (read.length < kLongest) {
        read = {read.code << 1 | reader.Get(1), read.length + 1};
        for (uint32_t bits = 0; bits < kSixCodes.size(); ++bits) {
            if (kSixCodes[bits].code == read.code && kSixCodes[bits].length == read.length)
                return bits;
        }
    }
    return 0;
}

class CPlaneReader {
public:
    CPlaneReader(CBitReader& reader, SPlane& plane, uint32_t columns, uint32_t rows)
        : reader_(reader), bits_(plane.bits), columns_(columns), rows_(rows) {}

    // Reads some rows. A row of zeros takes a single bit; so does a column below.
    void ReadRows(uint32_t firstColumn, uint32_t rows) {
        for (uint32_t row = 0; row < rows; ++row) {
            const bool isCoded = reader_.Get(1);
            for (uint32_t column = firstColumn; column < columns_; ++column)
                At(column, row) = isCoded && reader_.Get(1);
        }
    }
    void ReadColumns(uint32_t columns) {
        for (uint32_t column = 0; column < columns; ++column) {
            const bool isCoded = reader_.Get(1);
            for (uint32_t row = 0; row < rows_; ++row)
                At(column, row) = isCoded && reader_.Get(1);
        }
    }
    void ReadPairs() {
        const uint32_t count = columns_ * rows_;
        uint32_t next = count % 2;
        if (next)
            bits_[0] = reader_.Get(1);
        for (; next < count; next += 2) {
            const bool isAny = reader_.Get(1), isBoth = isAny && reader_.Get(1);
            const bool isSecond = isAny && !isBoth && reader_.Get(1);
            bits_[next] = isBoth || (isAny && !isSecond);
            bits_[next + 1] = isBoth || isSecond;
        }
    }
    // Reads blocks of two columns and three rows, or of three columns and two rows. Columns left
    // over at the left and rows left over at the top follow.
    void ReadSixes() {
        const bool isUpright = rows_ % 3 == 0 && columns_ % 3;
        const uint32_t width = isUpright ? 2 : 3, height = 6 / width;
        const uint32_t left = columns_ % width, top = rows_ % height;
        for (uint32_t row = top; row < rows_; row += height) {
            for (uint32_t column = left; column < columns_; column += width) {
                const uint32_t six = ReadSix(reader_);
                for (uint32_t i = 0; i < 6; ++i)
                    At(column + i % width, row + i / width) = six >> i & 1;
            }
        }
        ReadColumns(left);
        ReadRows(left, top);
    }
    // Makes the bits of the plane from what was read: for each bit, whether it differs from its
    // neighbours.
    void AddDifferences(bool isInverted) {
        for (uint32_t row = 0; row < rows_; ++row) {
            for (uint32_t column = 0; column < columns_; ++column) {
                const bool left = column && At(column - 1, row), above = row && At(column, row - 1);
                const bool isPredicted = column && row && left != above ? isInverted
                                         : column                       ? left
                                         : row                          ? above
                                                                        : isInverted;
                At(column, row) = At(column, row) != isPredicted;
            }
        }
    }

private:
    std::vector<bool>::reference At(uint32_t column, uint32_t row) {
        return bits_[row * columns_ + column];
    }

    CBitReader& reader_;
    std::vector<bool>& bits_;
    const uint32_t columns_;
    const uint32_t rows_;
};

} // namespace

void CodePlane(CBitReader& reader, SPlane& plane, uint32_t columns, uint32_t rows) {
    using enum EMode;
    const bool isInverted = reader.Get(1);
    const EMode mode = ReadMode(reader);
    plane.isRaw = mode == Raw;
    plane.bits.assign(columns * rows, false);
    CPlaneReader planes(reader, plane, columns, rows);
    if (mode == Pairs || mode == PairDifferences)
        planes.ReadPairs();
    else if (mode == Sixes || mode == SixDifferences)
        planes.ReadSixes();
    else if (mode == Rows)
        planes.ReadRows(0, rows);
    else if (mode == Columns)
        planes.ReadColumns(columns);
    if (mode == PairDifferences || mode == SixDifferences)
        planes.AddDifferences(isInverted);
    else if (isInverted && mode != Raw)
        plane.bits.flip();
}

void CodePlane(CBitWriter& writer, const SPlane& plane, uint32_t columns, uint32_t rows) {
    writer.Put(0, 1);
    if (plane.isRaw)
        return writer.Put(0b0000, 4);
    writer.Put(0b010, 3);
    for (uint32_t row = 0; row < rows; ++row) {
        writer.Put(!plane.bits.empty(), 1);
        for (uint32_t column = 0; column < columns && !plane.bits.empty(); ++column)
            writer.Put(plane.bits[row * columns + column], 1);
    }
}

} // namespace sim::vc1
