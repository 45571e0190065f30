/*
 * Turns the commands of an H.264 picture into an SAvcCodedPicture. ReadAvcPicture reads the
 * parameters first, then feeds the commands in order to CSliceReader, which remembers state
 * commands and makes a slice when slice data arrive. ReadSlice takes header and lists from
 * commands, while ParseSlice reads the header from the stream and builds the lists from the frame
 * stores. Both use Refer, which numbers the references, and AddSlice, which keeps the slices worth
 * decoding. LeaveAvcVectors files the picture under the addresses of its vectors, where
 * FindVectors looks when a later picture is read.
 */
#include "simulator/media/codecs/avc_picture.h"

#include <algorithm>
#include <utility>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/avc_direct_mode.h"
#include "simulator/media/codecs/avc_lists.h"
#include "simulator/media/codecs/zigzag.h"

namespace sim {
namespace {

constexpr uint32_t kFrameStores = CAvcDirectMode::kFrameStores;
constexpr uint32_t kListSize = 32;
// The standard's order of the coefficients in a block; quantisation matrices come in this order,
// too.
constexpr uint8_t kZigZag4x4[] = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};

SRegion FieldVectors(
    const SVideoPicture& picture, const SAvcSequence& sequence, uint32_t address, bool isBottom) {
    return GetAvcFieldVectors(
        picture, sequence.widthInMbs, sequence.heightInMbs, address, isBottom);
}

// Lists 0 to 5 are of 4x4 blocks, 6 and 7 of 8x8. The commands hold a matrix row by row, while the
// set has it in zigzag order, so position i takes the byte at order[i]: in a 4x4 list, position 2
// takes byte 4, the lowest byte of word 3.
void ReadMatrices(const SVideoPicture& picture, SAvcPictureSet& set) {
    const auto read = [&](const SVideoCommand& command, uint32_t byte, uint32_t list) {
        const std::span<const uint8_t> order =
            list < 6 ? std::span<const uint8_t>(kZigZag4x4) : std::span<const uint8_t>(kZigZag);
        for (size_t i = 0; i < order.size(); ++i) {
            const uint32_t at = byte + order[i];
            // A quantiser of 0 makes no sense, so 1 takes its place.
            set.matrices.lists[list][i] = std::max(1u, command[2 + at / 4] >> at % 4 * 8 & 0xFF);
        }
        set.matrices.isPresent[list] = true;
    };
    for (const SVideoCommand* command : picture.FindAll("QuantMatrix")) {
        set.hasMatrices = true;
        if (picture.IsGeneration6()) {
            // One command carries all eight lists: six of 16 bytes, then two of 64, at bytes 96
            // and 160.
            for (uint32_t list = 0; list < 8; ++list)
                read(*command, list < 6 ? 16 * list : 96 + 64 * (list - 6), list);
        } else if (const uint32_t kind = Bits((*command)[1], 1, 0); kind < 2) {
            for (uint32_t component = 0; component < 3; ++component)
                read(*command, 16 * component, 3 * kind + component);
        } else {
            // Kinds 2 and 3 carry one 8x8 matrix, for list 6 or 7.
            read(*command, 0, 4 + kind);
        }
    }
}

void ReadPicture(const SVideoPicture& picture, SAvcCodedPicture& coded) {
    enum : uint32_t { kFrame, kTop, kBottom = 3 };
    const SVideoCommand& command = picture.Need("AvcPicture");
    // Generation 6 gives the sizes as they are, others give them less one: a width of 120 comes as
    // 120 or as 119.
    const uint32_t minusOne = !picture.IsGeneration6();
    const uint32_t structure = Bits(command[3], 9, 8);
    coded.isField = Bit(command[4], 0);
    coded.isBottom = structure == kBottom;
    if (coded.isField != (structure != kFrame))
        Refuse("a picture that is both frame and field");

    SAvcSequence& sequence = coded.sequence;
    sequence.widthInMbs = Bits(command[2], 7, 0) + minusOne;
    sequence.heightInMbs = Bits(command[2], 23, 16) + minusOne;
    if (Bits(command[1], 15, 0) != sequence.widthInMbs * sequence.heightInMbs)
        Refuse("a picture of ", Bits(command[1], 15, 0), " macroblocks, ", sequence.widthInMbs,
            " by ", sequence.heightInMbs);
    sequence.chromaFormat = Bits(command[4], 11, 10);
    sequence.hasFramesOnly = Bit(command[4], 2);
    sequence.isMbaff = Bit(command[4], 1);
    sequence.infersDirect8x8 = Bit(command[4], 4);

    SAvcPictureSet& set = coded.set;
    set.isCabac = Bit(command[4], 7);
    set.constrainsIntra = Bit(command[4], 5);
    set.hasTransform8x8 = Bit(command[4], 3);
    set.chromaQpOffsets = {
        SignExtend(Bits(command[3], 20, 16), 5), SignExtend(Bits(command[3], 28, 24), 5)};
    ReadMatrices(picture, set);
}

// The parameter sets as the stream has them. An engine that parses slice headers needs them.
struct SOriginalSets {
    // Starts from copies, so that values for parsing headers don't reach the coded picture unless
    // ParseSlice copies them. Some fields hold a value less a base: a QP byte of 0xFE gives 26 - 2
    // = 24, and a log2 field of 0 gives 4.
    explicit SOriginalSets(const SVideoPicture& picture, const SAvcCodedPicture& coded)
        : sequence(coded.sequence), set(coded.set) {
        const SVideoCommand& command = picture.Need("AvcPicture");
        set.bipredictiveWeights = Bits(command[3], 11, 10);
        set.isWeighted = Bit(command[3], 12);
        set.initialQp = 26 + SignExtend(Bits(command[13], 7, 0), 8);
        set.defaultCounts = {Bits(command[13], 13, 8), Bits(command[13], 21, 16)};
        set.hasBottomOrder = Bit(command[14], 0);
        set.hasRedundantCount = Bit(command[14], 11);
        set.sliceGroups = Bits(command[14], 14, 12) + 1;
        set.hasDeblockingControl = Bit(command[14], 15);
        sequence.isDeltaOrderAlwaysZero = Bit(command[14], 1);
        sequence.orderCountType = Bits(command[14], 3, 2);
        sequence.log2MaxFrameNum = Bits(command[14], 23, 16) + 4;
        sequence.log2MaxOrderCount = Bits(command[14], 31, 24) + 4;
    }

    SAvcSequence sequence;
    SAvcPictureSet set;
};

// Collects what the commands say for each slice.
class CSliceReader {
public:
    CSliceReader(const SVideoPicture& picture, const CLeftData& leftData, SAvcCodedPicture& coded)
        : picture_(picture), leftData_(leftData), coded_(coded) {
        // The identities count only if bit 0 of word 1 is clear; otherwise IdentityOf falls back
        // on the store's number.
        if (const SVideoCommand* ids = picture.Find("AvcPictureIds"); ids && !Bit((*ids)[1], 0))
            ids_ = ids;
        parsesHeaders_ = !picture.IsGeneration6() && !Bit(picture.Need("PipeMode")[1], 17);
    }

    // Keeps pointers to the commands, so these must outlive the reader. State commands have to
    // precede the data they describe, and stay in force from slice to slice until another of their
    // kind, or for the same list, replaces them. AvcNextSlice is the exception: CheckOrder uses it
    // up.
    void Take(const SVideoCommand& command) {
        if (command.name == "AvcDirectMode")
            direct_ = &command;
        else if (command.name == "AvcReferences")
            lists_[Bit(command[1], 0)] = &command;
        else if (command.name == "AvcWeights")
            weights_[Bit(command[1], 0)] = &command;
        else if (command.name == "AvcSlice")
            slice_ = &command;
        else if (command.name == "AvcFrameStores")
            frameStores_ = &command;
        else if (command.name == "AvcNextSlice")
            announced_ = &command;
        else if (command.name == "AvcSliceData" && parsesHeaders_)
            ParseSlice(command);
        else if (command.name == "AvcSliceData" && !command.data.empty())
            ReadSlice(command);
    }

private:
    void AddSlice(SAvcCodedSlice& slice) {
        // Direct prediction in a B slice reads the vectors of the second list's first picture. The
        // entry has to be read before the slice is moved away below.
        if (slice.header.type == EAvcSlice::B && !slice.lists[1].empty())
            FindVectors(slice.lists[1][0]);
        while (!slice.data.empty() && !slice.data.back())
            slice.data.pop_back(); // drops the padding behind the slice
        // Damaged slices may have no macroblocks, or no pictures to refer to.
        const auto counts = std::span(slice.header.counts).first(slice.header.ListCount());
        // One list with a count of 0 drops the slice; a slice that uses no lists passes, since
        // there are no counts to look at.
        if (!slice.data.empty() && !std::ranges::count(counts, 0u))
            coded_.slices.push_back(std::move(slice));
    }

    void ParseSlice(const SVideoCommand& data) {
        if (!frameStores_ || !direct_)
            Refuse("a slice without frame stores");
        // Comes before the early returns, so that slices skipped below still take part in the
        // sequence of announcements.
        CheckOrder(data);
        const std::vector<uint8_t> unit = Unescape(data.data);
        const auto kind = EAvcUnit(unit.empty() ? 0 : unit[0] & 31);
        const SOriginalSets original(picture_, coded_);
        // Slices of other views come in units of their own kind, which no decoder here knows.
        if ((kind != EAvcUnit::Slice && kind != EAvcUnit::IdrSlice) || original.set.sliceGroups > 1)
            return;
        SAvcCodedSlice slice;
        uint32_t end;
        slice.header = ReadAvcSliceHeader(unit, original.sequence, original.set, end);
        // A header that disagrees with the picture, or leaves no data behind it, makes the slice
        // drop out without stopping the picture.
        if (slice.header.isField != coded_.isField || slice.header.isBottom != coded_.isBottom ||
            1 + end / 8 >= unit.size())
            return;
        coded_.set.isWeighted = original.set.isWeighted;
        coded_.set.bipredictiveWeights = original.set.bipredictiveWeights;
        BuildLists(slice, original.sequence);
        // `end` counts bits from behind the unit's first byte: 21 bits of header make the data
        // begin at byte 1 + 2 = 3, at bit 5.
        slice.data.assign(unit.begin() + 1 + end / 8, unit.end());
        slice.firstBit = end % 8;
        AddSlice(slice);
    }

    // Checks that slices come as announced: while the engine decodes one, it already looks at the
    // next.
    void CheckOrder(const SVideoCommand& data) {
        const uint32_t size = Bits(data[1], 23, 0), start = Bits(data[2], 28, 0);
        // Size and start have to match the announcement that came before the previous slice's
        // data. The first slice has none to match.
        if (next_ && (Bits((*next_)[1], 23, 0) != size || Bits((*next_)[2], 28, 0) != start))
            Refuse("another slice than the one that was announced");
        // Exactly one must hold: the data are marked as the last, or an announcement has come
        // since the previous data.
        if (Bit(data[4], 3) == bool(announced_))
            Refuse("the last slice and the announcement of the next don't go together");
        next_ = std::exchange(announced_, nullptr);
    }

    // Packs the used frame stores into `frames`; `stores` leads back from a place there to the
    // store's number. With stores 0 and 3 in use, an entry with frame 1 means store 3, and that is
    // what Refer needs.
    void BuildLists(SAvcCodedSlice& slice, const SAvcSequence& sequence) {
        std::vector<SAvcStoredFrame> frames;
        std::vector<uint32_t> stores;
        for (uint32_t store = 0; store < kFrameStores; ++store) {
            const uint32_t used = (*frameStores_)[2] >> 2 * store & 3;
            if (!used)
                continue;
            stores.push_back(store);
            // Two numbers share a word: store 5 has the upper half of word 5.
            frames.push_back({.frameNum = (*frameStores_)[3 + store / 2] >> store % 2 * 16 & 0xFFFF,
                .isLongTerm = Bit((*frameStores_)[1], 16 + store),
                .isNonExisting = Bit((*frameStores_)[1], store),
                .isUsed = {Bit(used, 0), Bit(used, 1)},
                .orderCounts = CAvcDirectMode(*direct_).OrderCounts(store)});
        }
        const auto lists =
            BuildAvcLists(slice.header, sequence, frames, coded_.orderCounts[coded_.isBottom]);
        for (uint32_t list = 0; list < slice.header.ListCount(); ++list) {
            for (const SAvcListEntry& entry : lists[list]) {
                const bool isLongTerm = frames[entry.frame].isLongTerm;
                slice.lists[list].push_back(
                    {Refer(stores[entry.frame], entry.isBottom, isLongTerm), entry.isBottom});
            }
        }
    }

    void ReadSlice(const SVideoCommand& data) {
        if (!slice_ || !direct_)
            Refuse("the macroblocks of a slice that nobody has described");
        SAvcCodedSlice slice;
        // The lists need the header first: its counts, and the weighting mode that it puts into
        // the coded set.
        ReadHeader(*slice_, slice.header);
        for (uint32_t list = 0; list < slice.header.ListCount(); ++list)
            ReadList(slice, list);
        slice.data = Unescape(data.data);
        // Limits the header's length to what there is, so that erase stays within the data. The
        // length is applied to the bytes that Unescape returns.
        const uint32_t headerBytes = std::min<size_t>(Bits(data[4], 31, 16), slice.data.size());
        slice.data.erase(slice.data.begin(), slice.data.begin() + headerBytes);
        slice.firstBit = Bits(data[4], 2, 0);
        // Generation 6 counts bits from the other end of the byte: 2 becomes 5.
        if (picture_.IsGeneration6())
            slice.firstBit = 7 - slice.firstBit;
        AddSlice(slice);
    }

    void ReadHeader(const SVideoCommand& command, SAvcSliceHeader& header) {
        const uint32_t type = Bits(command[1], 3, 0);
        if (type > uint32_t(EAvcSlice::I))
            Refuse("a slice of type ", type);
        header.type = EAvcSlice(type);
        // In an MBAFF frame the command counts macroblocks but the header counts pairs, so 90
        // becomes 45; fields and other frames keep the number.
        header.firstMacroblock =
            Bits(command[4], 14, 0) / (coded_.sequence.isMbaff && !coded_.isField ? 2 : 1);
        header.weightDenominators = {Bits(command[2], 2, 0), Bits(command[2], 10, 8)};
        header.counts = {Bits(command[2], 21, 16), Bits(command[2], 29, 24)};
        header.alphaOffset = SignExtend(Bits(command[3], 3, 0), 4);
        header.betaOffset = SignExtend(Bits(command[3], 11, 8), 4);
        header.qp = Bits(command[3], 21, 16);
        header.cabacInit = Bits(command[3], 25, 24);
        header.deblockingMode = Bits(command[3], 28, 27);
        header.isSpatialDirect = Bit(command[3], 29);
        // Bit 30 has two meanings: the flag of P slices, or the lower bit of the two-bit mode of B
        // slices. Other slices leave both settings as they were.
        if (header.type == EAvcSlice::P)
            coded_.set.isWeighted = Bit(command[3], 30);
        else if (header.type == EAvcSlice::B)
            coded_.set.bipredictiveWeights = Bits(command[3], 31, 30);
    }

    void ReadList(SAvcCodedSlice& slice, uint32_t list) {
        const uint32_t count = slice.header.counts[list];
        if (!lists_[list] || count > kListSize)
            Refuse(count, " entries of a list of references that has not come");
        for (uint32_t i = 0; i < count; ++i) {
            // Four entries share a word: entry 5 is in bits 15 to 8 of word 3. In its byte, bit 0
            // is the parity, bits 4 to 1 are the store and bit 6 is the long-term mark.
            const uint32_t entry = (*lists_[list])[2 + i / 4] >> i % 4 * 8 & 0xFF;
            const uint32_t store = Bits(entry, 4, 1);
            const bool isBottom = Bit(entry, 0);
            slice.lists[list].push_back({Refer(store, isBottom, Bit(entry, 6)), isBottom});
        }
        if (!slice.header.HasWeights(coded_.set))
            return;
        if (!weights_[list])
            Refuse("explicit weights that have not come");
        for (uint32_t i = 0; i < count; ++i) {
            for (uint32_t component = 0; component < 3; ++component) {
                // An entry has three words, one for each component: component 1 of entry 2 is in
                // word 9, with two signed halves.
                const uint32_t word = (*weights_[list])[2 + 3 * i + component];
                slice.header.weights[list][i][component] = {
                    SignExtend(Bits(word, 15, 0), 16), SignExtend(Bits(word, 31, 16), 16)};
            }
        }
    }

    // Answers the place of the frame among the picture's references, and adds it if it is new.
    uint32_t Refer(uint32_t store, bool isBottom, bool isLongTerm) {
        const uint32_t address = picture_.Reference(store);
        const auto counts = CAvcDirectMode(*direct_).OrderCounts(store);
        // stores_ and coded_.references grow together, so a place in one is valid in the other;
        // FindVectors relies on this to get back to the store.
        uint32_t place = std::ranges::find(stores_, store) - stores_.begin();
        if (place == stores_.size()) {
            stores_.push_back(store);
            coded_.references.push_back({IdentityOf(store), address, {}, counts, isLongTerm, {}});
        }
        SAvcReference& reference = coded_.references[place];
        // A frame names both fields. A field names the one it refers to, and a later call can add
        // the other to the same reference.
        for (const bool parity : {false, true}) {
            if (!coded_.isField || parity == isBottom) {
                reference.isNamed[parity] = true;
                reference.orderCounts[parity] = counts[parity];
            }
        }
        return place;
    }

    uint32_t IdentityOf(uint32_t store) const {
        return ids_ ? (*ids_)[2 + store / 2] >> store % 2 * 16 & 0xFFFF : store;
    }

    // Goes through the fields that the entry stands for: both for a frame, one for a field
    // picture. A field without usable vectors leaves the reference as it was.
    void FindVectors(const SAvcCodedSlice::SEntry& entry) {
        SAvcReference& reference = coded_.references[entry.reference];
        for (const bool parity : {false, true}) {
            if (coded_.isField && parity != entry.isBottom)
                continue;
            const uint32_t address =
                CAvcDirectMode(*direct_).Vectors(stores_[entry.reference], parity);
            if (!HasVectors(address, parity))
                continue;
            const SRegion region = FieldVectors(picture_, coded_.sequence, address, parity);
            reference.vectors[parity] =
                leftData_.Find<SAvcCodedPicture>(region, region.bytes.size());
        }
    }

    // Whether another picture has left its vectors at the address. A damaged stream may refer to
    // frames or fields that were never decoded, or had another size.
    bool HasVectors(uint32_t address, bool isBottom) const {
        const auto whose = [&](bool parity) {
            return leftData_.Peek<SAvcCodedPicture>(
                FieldVectors(picture_, coded_.sequence, address, parity));
        };
        // The place of the bottom field's half depends on the picture's size, so both halves are
        // looked at: if either was left by a picture of other dimensions, neither counts.
        for (const auto& left : {whose(false), whose(true)}) {
            if (left && (left->sequence.widthInMbs != coded_.sequence.widthInMbs ||
                            left->sequence.heightInMbs != coded_.sequence.heightInMbs))
                return false;
        }
        return whose(isBottom) != nullptr;
    }

    const SVideoPicture& picture_;
    const CLeftData& leftData_;
    SAvcCodedPicture& coded_;
    const SVideoCommand* ids_ = nullptr;
    bool parsesHeaders_ = false;
    const SVideoCommand* frameStores_ = nullptr;
    const SVideoCommand* announced_ = nullptr; // the next slice, if announced since the last one
    const SVideoCommand* next_ = nullptr;
    const SVideoCommand* direct_ = nullptr;
    const SVideoCommand* slice_ = nullptr;
    std::array<const SVideoCommand*, 2> lists_{};
    std::array<const SVideoCommand*, 2> weights_{};
    std::vector<uint32_t> stores_; // the frame stores of the picture's references
};

} // namespace

// The field flags, sizes and order counts have to be set before the reader starts, because it
// compares slices with them and computes addresses from them.
std::shared_ptr<SAvcCodedPicture> ReadAvcPicture(
    const SVideoPicture& picture, const CLeftData& leftData) {
    auto coded = std::make_shared<SAvcCodedPicture>();
    ReadPicture(picture, *coded);
    coded->orderCounts =
        CAvcDirectMode(picture.Need("AvcDirectMode")).OrderCounts(CAvcDirectMode::kCurrent);
    coded->address = picture.Target();
    CSliceReader reader(picture, leftData, *coded);
    for (const SVideoCommand& command : picture.commands)
        reader.Take(command);
    return coded;
}

// A frame leaves both halves of the memory, a field just its own. Both halves of a frame share one
// coded picture, whose dimensions HasVectors later compares with those of the picture that refers
// to it.
void LeaveAvcVectors(const SVideoPicture& picture, std::shared_ptr<const SAvcCodedPicture> coded,
    CLeftData& leftData) {
    const CAvcDirectMode direct(picture.Need("AvcDirectMode"));
    for (const bool parity : {false, true}) {
        if (coded->isField && parity != coded->isBottom)
            continue;
        const SRegion region = FieldVectors(
            picture, coded->sequence, direct.Vectors(CAvcDirectMode::kCurrent, parity), parity);
        leftData.Leave(region, region.bytes.size(), coded);
    }
}

} // namespace sim
