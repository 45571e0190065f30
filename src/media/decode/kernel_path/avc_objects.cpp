/*
 * Turns the application's macroblock records into the objects that start the decoding kernels.
 * AreValid has to pass first, because the other methods index records and slices without checks.
 * MakeObject fills the fields common to both kinds of object, then hands over to DescribeIntra or
 * DescribeInter; the former reads position and dependencies back from the object, so these must be
 * set before. MakeMoCompObject and MakeIdctObject add what depends on the form of the data: the
 * coded blocks, or the quantisers and scales.
 */
#include "media/decode/kernel_path/avc_objects.h"

namespace Media {

using namespace V6HDL::Vorn5;

namespace {

// The values matter: they are stored in two bits for each partition, and L0 and L1 also serve as
// the index of the reference list.
enum EDirection : uint8_t { L0, L1, Both };

// Types of inter macroblocks: 1 to 3 have one partition; from 4 on they have two, above each other
// and then side by side.
constexpr uint32_t kFirstHalvedType = 4;
// Nine pairs of directions in two layouts make 18 types, 4 to 21, so the types with four
// partitions begin at 22.
constexpr uint32_t kQuarteredType = 22;
constexpr EDirection kHalves[][2] = {{L0, L0}, {L1, L1}, {L0, L1}, {L1, L0}, {L0, Both}, {L1, Both},
    {Both, L0}, {Both, L1}, {Both, Both}};

// Types of intra macroblocks.
constexpr uint32_t kLast16x16Type = 24;
constexpr uint32_t kPcmType = 25;
constexpr uint32_t kSwitchingType = 26;

// The directions from which a macroblock is predicted: two bits for each partition.
uint32_t GetDirections(const DXVA_MBctrl_H264& record) {
    // Type 13 is (13 - 4) / 2 = 4, the pair of L0 and Both, and gives 0 | 2 << 2 = 8. With four
    // partitions the record holds the bits ready made.
    const uint32_t type = record.MbType5Bits();
    if (type >= kQuarteredType)
        return record.inter.bSubMbPredModes;
    // Types 1, 2 and 3 give L0, L1 and Both; type 0 is treated like type 1.
    if (type < kFirstHalvedType)
        return type ? type - 1 : 0;
    const EDirection* halves = kHalves[(type - kFirstHalvedType) / 2];
    return halves[0] | halves[1] << 2;
}

uint32_t GetPartition(uint32_t type, uint32_t block) {
    // Finds the partition that covers an 8x8 block. Even types have their halves above each other,
    // so blocks 2 and 3 lie in partition 1; odd types have them side by side, so blocks 1 and 3
    // do.
    if (type >= kQuarteredType)
        return block;
    return type < kFirstHalvedType ? 0 : type % 2 ? block % 2 : block / 2;
}

// Turns the order of the lowest bits around and can spread them apart. Of four bits, 0b0001
// becomes 0b1000, and with a spacing of 4 it becomes 0x1000. Higher bits of the value are dropped.
uint32_t Reverse(uint32_t value, uint32_t bits, uint32_t spacing = 1) {
    uint32_t reversed = 0;
    for (uint32_t bit = 0; bit < bits; ++bit)
        reversed |= (value >> (bits - 1 - bit) & 1) << spacing * bit;
    return reversed;
}

uint32_t GetDataSize(const DXVA_MBctrl_H264& record, EDecodeLevel level) {
    // The result is in bytes, but the unit of the quantity depends on the level: 3 means 48 bytes
    // of residuals, or 24 bytes of coefficients and 28 with the half unit.
    if (level == EDecodeLevel::MotionCompensation)
        return 16 * record.bMBresidDataQuantity;
    return 8 * record.bMBresidDataQuantity + 4 * record.HasHalfResidualUnit();
}

// The neighbours that an intra macroblock waits for, from those that it predicts from: left, above,
// above right, above left and the lower left one of a pair.
uint32_t GetDependencies(uint32_t neighbours, bool isMbaff, bool isField, bool isBottom) {
    // The result is merged into a word that holds the column from bit 0 and the row from bit 16.
    // Its flags therefore use bits 12 to 15 and 28 to 31, and column and row must each stay below
    // 4096.
    const uint32_t lowerLeft = neighbours >> 4 & 1;
    const uint32_t ofPairAbove = isField ? (neighbours & 0xE) << 28 : 0;
    // Left and above, 0x3, give 0x3000. The lower left neighbour takes bit 28 and counts just with
    // pairs; in a field macroblock the three neighbours above also set bits 29 to 31.
    if (!isMbaff || !isBottom)
        return (neighbours & 0xF) << 12 | (isMbaff & lowerLeft) << 28 | ofPairAbove;
    // For the bottom macroblock of a pair the lower left neighbour moves to bit 12. A frame
    // macroblock keeps above and above left but drops above right: 0x1A gives 0xB000. A field
    // macroblock has its left neighbour at bit 15.
    return lowerLeft << 12 | (isField ? (neighbours & 1) << 15 : (neighbours & 0xA) << 12) |
           ofPairAbove;
}

} // namespace

CAvcObjects::CAvcObjects(const CAvcParser& parser, const SAvcScalingLists& lists,
    const SCompressedBuffers& buffers, bool hasScoreboard)
    : parser_(parser), picture_(parser.GetPicture()), lists_(lists),
      records_(buffers.macroblocks.GetRecords<DXVA_MBctrl_H264>()),
      slices_(buffers.slices.GetRecords<DXVA_Slice_H264_Long>()), data_(buffers.data),
      hasScoreboard_(hasScoreboard), weighting_(picture_.parameters.weighted_bipred_idc()) {}

bool CAvcObjects::AreValid(EDecodeLevel level) const {
    const uint32_t count = picture_.GetCodedMacroblocks();
    // The number of records is tested first, as first(count) needs that many. Pairs need an even
    // height, or the last row would have no partner.
    return records_.size() >= count && !(picture_.IsMbaff() && picture_.pictureHeightInMbs % 2) &&
           std::ranges::all_of(records_.first(count), [&](const DXVA_MBctrl_H264& record) {
               const uint32_t size = GetDataSize(record, level);
               // A macroblock without data may have any location. The location counts units of
               // four bytes and is widened before the multiplication: 0x40000000 would otherwise
               // become offset 0.
               return record.bSliceID() < slices_.size() && record.CurrMbAddr < count &&
                      (!size || data_.Contains(4 * uint64_t{record.dwMBdataLocation}, size));
           });
}

// Answers the frame store of a partition's reference. Bit 7 tells whether the frame's bottom field
// is meant.
uint32_t CAvcObjects::ResolveReference(uint32_t address, uint32_t list, uint32_t partition) const {
    const DXVA_MBctrl_H264& record = records_[address];
    const bool isFieldInFrame = !picture_.IsField() && record.mb_field_decoding_flag();
    const uint32_t index = record.inter.bRefPicSelect[list][partition];
    // In a field macroblock of a frame the index counts fields, two for each entry, so index 5
    // means entry 2. The remainder keeps the index within the list's 32 entries.
    const DXVA_PicEntry_H264 entry =
        GetSlice(address).RefPicList[list][(index >> isFieldInFrame) % 32];
    // An even index means the field of the macroblock's own parity, an odd one the opposite. Index
    // 5 in a top macroblock is thus a bottom field, and with frame store 3 the answer is 0x83.
    const bool isBottom = isFieldInFrame ? (record.CurrMbAddr ^ index) & 1 : entry.GetFlag();
    return parser_.GetReference(entry).frameStore | isBottom << 7;
}

template <class Object>
void CAvcObjects::DescribeInter(Object& object, uint32_t address) const {
    const DXVA_MBctrl_H264& record = records_[address];
    const uint32_t type = record.MbType5Bits();
    const uint32_t directions = GetDirections(record);
    object.Set(object.kSubShapes, record.inter.bSubMbShapes);
    object.Set(object.kDirections, directions);
    object.Set(object.kLumaWeightShift, GetSlice(address).luma_log2_weight_denom);
    object.Set(object.kChromaWeightShift, GetSlice(address).chroma_log2_weight_denom);
    // Types beyond 22 have no known partitions, so shape and references are left as they were.
    if (type > kQuarteredType)
        return;
    // Four partitions without smaller blocks count as 8x8 blocks like the halved types and get 4.
    // Just those with sub-shapes need 6.
    const bool hasSmallBlocks = type == kQuarteredType && record.inter.bSubMbShapes;
    object.Set(object.kPartitionShape, hasSmallBlocks             ? 6
                                       : type >= kFirstHalvedType ? 4
                                       : type                     ? 2
                                                                  : 0);
    // References are given for all four 8x8 blocks, whatever the partitions are, so a larger
    // partition repeats its own. With one direction both lists receive the reference of the list
    // in use, and the other list's index is never read.
    for (uint32_t block = 0; block < 4; ++block) {
        const uint32_t partition = GetPartition(type, block);
        const uint32_t direction = directions >> 2 * partition & 3;
        for (const uint32_t list : {0, 1})
            object.Set(object.Reference(list, block),
                ResolveReference(address, direction < Both ? direction : list, partition));
    }
}

template <class Object>
void CAvcObjects::DescribeIntra(Object& object, uint32_t address) const {
    const DXVA_MBctrl_H264& record = records_[address];
    const bool is16x16 = record.MbType5Bits() >= 1 && record.MbType5Bits() <= kLast16x16Type;
    // A 16x16 prediction has one mode in the lowest four bits; otherwise each of the four words is
    // taken whole.
    for (uint32_t block = 0; block < (is16x16 ? 1 : 4); ++block)
        object.Set(object.LumaPrediction(block),
            record.intra.LumaIntraPredModes[block] & (is16x16 ? 0xF : 0xFFFF));
    const uint32_t given = record.intra.bMbIntraStruct;
    // Brings the record's flags into the order that GetDependencies expects: left in bit 0, then
    // above, above right, above left, and lower left in bit 4. A value of 0x50 has the flags for
    // left and above and becomes 0x3.
    uint32_t neighbours = (given >> 6 & 1) | Reverse(given >> 2, 3) << 1 | (given >> 5 & 1) << 4;

    const bool isBottom = record.CurrMbAddr & 1;
    const bool isField = picture_.IsMbaff() && record.mb_field_decoding_flag();
    // Both macroblocks of a pair look at the bottom one of the pair to the left: 4 and 5 both
    // reach record 3. The tests keep the index from wrapping and from reaching into the row above.
    if (picture_.IsMbaff() && object.Get(object.kColumn) > 0 && address > isBottom) {
        const DXVA_MBctrl_H264& left = records_[address - 1 - isBottom];
        object.Set(object.kLeftIsIntraField, left.bSliceID() == record.bSliceID() &&
                                                 left.IntraMbFlag() &&
                                                 left.mb_field_decoding_flag());
    }
    if (!hasScoreboard_) {
        // Here the lower left neighbour is added although the record names no left one. The bit
        // reaches the dependencies and also kNeighbours below.
        if (!isField && !(neighbours & 1) && record.transform_size_8x8_flag() &&
            object.Get(object.kLeftIsIntraField))
            neighbours |= 1 << 4;
        // The field already holds column and row from MakeObject, so the flags are added to it and
        // must not replace it.
        object.Set(object.kDependencies,
            object.Get(object.kDependencies) |
                GetDependencies(neighbours, picture_.IsMbaff(), isField, isBottom));
    }
    object.Set(object.kNeighbours, neighbours);
    object.Set(object.kChromaPrediction, given);
}

template <class Object>
Object CAvcObjects::MakeObject(uint32_t address) {
    const DXVA_MBctrl_H264& record = records_[address];
    const DXVA_PicParams_H264_Common& parameters = picture_.parameters;
    const uint32_t type = record.MbType5Bits();
    const bool isMbaff = picture_.IsMbaff();
    const bool isFieldInFrame = isMbaff && record.mb_field_decoding_flag();
    const bool isBottom = record.CurrMbAddr & 1;
    if (GetSliceType(GetSlice(address)) == EAvcSliceType::P)
        weighting_ = parameters.weighted_pred_flag();
    // The numbers are those of the descriptors in WriteLastingState: 4 to 6 for inter macroblocks,
    // 0 to 3 for intra ones.
    if (!record.IntraMbFlag())
        descriptor_ = isMbaff ? 6 : picture_.IsField() ? 5 : 4;
    else if (type == 0 || type == kSwitchingType)
        descriptor_ = type == 0 && record.transform_size_8x8_flag() ? 1 : 2;
    else if (type <= kPcmType)
        descriptor_ = type == kPcmType ? 3 : 0;

    Object object;
    object.Set(object.kDescriptor, descriptor_);
    object.Set(object.kDataStart, 4 * record.dwMBdataLocation);
    object.Set(object.kFieldPicture, picture_.IsField());
    object.Set(object.kMbaff, isMbaff);
    object.Set(object.kChromaFormat, parameters.chroma_format_idc());
    object.Set(object.kWeightedPrediction, parameters.weighted_pred_flag());
    object.Set(object.kWeighting, weighting_);
    object.Set(object.kType, type);
    object.Set(object.kIntra, record.IntraMbFlag());
    object.Set(object.kField, isMbaff ? isFieldInFrame : picture_.IsField());
    object.Set(object.kTransform8x8, record.transform_size_8x8_flag());
    object.Set(object.kCodedDcBlocks, record.DcBlockCodedFlags());
    object.Set(object.kBottom, isFieldInFrame ? isBottom : picture_.IsBottomField());
    object.Set(object.kFieldInFrame, isFieldInFrame ? 3 : 0);
    // The kernels get the first block in the highest bit. With the 8x8 transform there are four
    // flags, spread so that each lands in a digit of its own.
    object.Set(object.kLumaPattern, record.transform_size_8x8_flag()
                                        ? Reverse(record.wPatternCode[0], 4, 4)
                                        : Reverse(record.wPatternCode[0], 16));
    object.Set(object.kBluePattern, Reverse(record.wPatternCode[1], 4));
    object.Set(object.kRedPattern, Reverse(record.wPatternCode[2], 4));

    // With pairs, a cell is a pair. At a width of 120, address 243 is the bottom one of cell 121:
    // column 1, cell row 1, frame row 3. A field macroblock is placed by its cell row, which
    // counts rows within the field.
    const uint32_t cell = record.CurrMbAddr >> isMbaff;
    const uint32_t column = cell % picture_.widthInMbs;
    const uint32_t cellRow = cell / picture_.widthInMbs;
    const uint32_t frameRow = isMbaff ? 2 * cellRow + isBottom : cellRow;
    object.Set(object.kColumn, column);
    object.Set(object.kRow, isFieldInFrame ? cellRow : frameRow);
    object.Set(object.kHasDependencies, !hasScoreboard_);
    object.Set(object.kDependencies, hasScoreboard_ ? 0 : column | frameRow << 16);
    // Has to stay behind the fields above, since DescribeIntra reads the column and extends the
    // dependencies.
    if (record.IntraMbFlag())
        DescribeIntra(object, address);
    else
        DescribeInter(object, address);
    return object;
}

AvcMoCompObject CAvcObjects::MakeMoCompObject(uint32_t address) {
    const DXVA_MBctrl_H264& record = records_[address];
    auto object = MakeObject<AvcMoCompObject>(address);
    uint32_t lumaBlocks = 0;
    // Folds the 16 flags of 4x4 blocks into one for each 8x8 block: 0xF010 becomes 0b1010. With
    // the 8x8 transform the record already has one flag for each, and its pattern is used as it
    // is.
    for (uint32_t block = 0; block < 4; ++block)
        lumaBlocks |= (record.wPatternCode[0] >> 4 * block & 0xF ? 1 : 0) << block;
    object.Set(object.kDataSize, GetDataSize(record, EDecodeLevel::MotionCompensation));
    object.Set(object.kCodedLumaBlocks,
        record.transform_size_8x8_flag() ? record.wPatternCode[0] : lumaBlocks);
    object.Set(object.kCodedBlue, record.wPatternCode[1] != 0);
    object.Set(object.kCodedRed, record.wPatternCode[2] != 0);
    return object;
}

AvcIdctObject CAvcObjects::MakeIdctObject(uint32_t address) {
    // The scales of a block's first coefficient, for each of the quantiser's six steps.
    constexpr uint32_t kLevelScales[] = {10, 11, 13, 14, 16, 18};
    const DXVA_MBctrl_H264& record = records_[address];
    auto object = MakeObject<AvcIdctObject>(address);
    object.Set(object.kDataSize, GetDataSize(record, EDecodeLevel::InverseTransform));
    // The first three 4x4 lists serve intra macroblocks, the next three inter ones, one for each
    // component. A quantiser of 28 has step 28 % 6 = 4 and scale 16; with a list entry of 16 the
    // product is 256. The quantiser itself is passed along too, as the remainder alone doesn't
    // tell its size.
    for (uint32_t component = 0; component < 3; ++component) {
        const uint32_t quantiser = record.bQpPrime[component];
        object.Set(object.Quantiser(component), quantiser);
        object.Set(object.DcScale(component),
            kLevelScales[quantiser % 6] *
                lists_.lists4x4[(record.IntraMbFlag() ? 0 : 3) + component][0]);
    }
    return object;
}

} // namespace Media
