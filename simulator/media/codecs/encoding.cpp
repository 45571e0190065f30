#include "simulator/media/codecs/encoding.h"

#include <algorithm>

#include "simulator/gpu/bits.h"
#include "simulator/gpu/tiling.h"
#include "simulator/media/codecs/avc_direct_mode.h"

namespace sim {
namespace {

constexpr uint32_t kAvc = 2;
constexpr uint32_t kPage = 4096;
constexpr uint32_t kFrameStores = CAvcDirectMode::kFrameStores;
constexpr uint32_t kLinesMark = 64;

struct SEncodedPicture : SCodedPicture {
    uint32_t source = 0;
    // The pictures that have made the top and bottom lines of each frame store; null for one that
    // no slice names.
    std::array<std::array<const SEncodedPicture*, 2>, kFrameStores> references{};
};

// The buffer's bound must lie within its memory, because nobody knows beforehand how large a
// picture gets.
void CheckBitstreamBuffer(const SVideoPicture& picture) {
    const SVideoCommand& bases = picture.Need("IndirectBases");
    const bool isWide = bases.words.size() == 26;
    const uint32_t start = Above(bases[isWide ? 21 : 9], 6);
    const uint32_t end = Above(bases[isWide ? 24 : 10], 12);
    const SRegion buffer = picture.memory.From(start, "the bitstream");
    if (end <= start || end - start > RoundUp(buffer.bytes.size(), kPage))
        Refuse("a bitstream that may grow beyond its buffer of ", buffer.bytes.size(), " bytes");
}

// Checks and leaves the data of an AVC picture.
class CEncodedAvc {
public:
    CEncodedAvc(const SVideoPicture& picture, CLeftData& leftData)
        : picture_(picture), leftData_(leftData) {
        const SVideoCommand& state = picture.Need("AvcPicture");
        const uint32_t minusOne = !picture.IsGeneration6();
        columns_ = Bits(state[2], 7, 0) + minusOne;
        evenRows_ = RoundUp(Bits(state[2], 23, 16) + minusOne, 2);
        isField_ = Bit(state[4], 0);
        isBottom_ = Bits(state[3], 9, 8) == 3;
        readsStatus_ = Bit(state[4], 15);
    }

    void Run(const std::shared_ptr<SEncodedPicture>& encoded) {
        if (readsStatus_) {
            const SRegion status = MacroblockStatus(picture_.Buffers().ReadStatus());
            if (leftData_.Find<SEncodedPicture>(status, status.bytes.size())->source !=
                encoded->source)
                Refuse("a later pass that goes by another picture's macroblocks");
        }
        if (Bit(picture_.Need("PipeMode")[1], 10)) {
            const SRegion status = MacroblockStatus(picture_.Buffers().WrittenStatus());
            leftData_.Leave(status, status.bytes.size(), encoded);
        }
        // The picture's own vectors and lines are marked first, because the engine writes them
        // while it reads those of others.
        const CAvcDirectMode direct(picture_.Need("AvcDirectMode"));
        for (const bool isBottom : {false, true}) {
            if (!isField_ || isBottom == isBottom_) {
                const SRegion vectors = Vectors(direct, CAvcDirectMode::kCurrent, isBottom);
                leftData_.Leave(vectors, vectors.bytes.size(), encoded);
                leftData_.Leave(Lines(picture_.Target(), isBottom), kLinesMark, encoded);
            }
        }
        for (const SVideoCommand& command : picture_.commands) {
            if (command.name == "AvcDirectMode")
                direct_ = &command;
            else if (command.name == "AvcReferences")
                lists_[Bit(command[1], 0)] = &command;
            else if (command.name == "AvcSlice")
                CheckSlice(command, *encoded);
        }
    }

private:
    // Answers the memory with the status of each macroblock, sixteen bytes each.
    SRegion MacroblockStatus(uint32_t address) const {
        const uint32_t rows = isField_ ? evenRows_ / 2 : evenRows_;
        return picture_.memory.From(address, "the macroblocks' status").First(16 * columns_ * rows);
    }

    // Answers the place that stands for a field's reconstructed lines. Pixels are not made, so the
    // surface has room for a mark of each field.
    SRegion Lines(uint32_t surface, bool isBottom) const {
        return picture_.memory.From(surface + isBottom * kLinesMark, "the reconstructed lines");
    }

    SRegion Vectors(const CAvcDirectMode& direct, uint32_t store, bool isBottom) const {
        return GetAvcFieldVectors(
            picture_, columns_, evenRows_, direct.Vectors(store, isBottom), isBottom);
    }

    void CheckSlice(const SVideoCommand& slice, SEncodedPicture& encoded) const {
        const uint32_t counts[] = {Bits(slice[2], 21, 16), Bits(slice[2], 29, 24)};
        for (uint32_t list = 0; list < 2; ++list) {
            for (uint32_t i = 0; i < counts[list]; ++i)
                CheckReference(Entry(list, i), encoded);
        }
        if (counts[1])
            CheckColocated(Entry(1, 0), encoded);
    }

    uint32_t Entry(uint32_t list, uint32_t place) const {
        if (!lists_[list] || !direct_)
            Refuse("a slice whose references have not come");
        return (*lists_[list])[2 + place / 4] >> place % 4 * 8 & 0xFF;
    }

    void CheckReference(uint32_t entry, SEncodedPicture& encoded) const {
        if (Bit(entry, 7))
            return;
        if (Bit(entry, 5) != isField_)
            Refuse("a reference of a ", isField_ ? "field" : "frame", " that says the contrary");
        const uint32_t store = Bits(entry, 4, 1);
        for (const bool isBottom : {false, true}) {
            if (!isField_ || isBottom == Bit(entry, 0)) {
                const SRegion lines = Lines(picture_.Reference(store), isBottom);
                encoded.references[store][isBottom] =
                    leftData_.Find<SEncodedPicture>(lines, kLinesMark).get();
            }
        }
    }

    // Checks the picture whose vectors direct prediction follows. Its vectors name references by
    // their frame stores, so those frames must still be in the same stores.
    void CheckColocated(uint32_t entry, const SEncodedPicture& encoded) const {
        const uint32_t store = Bits(entry, 4, 1);
        for (const bool isBottom : {false, true}) {
            if (isField_ && isBottom != Bit(entry, 0))
                continue;
            const SRegion vectors = Vectors(CAvcDirectMode(*direct_), store, isBottom);
            const auto left = leftData_.Find<SEncodedPicture>(vectors, vectors.bytes.size());
            if (left.get() != encoded.references[store][isBottom])
                Refuse("the direct vectors of another picture than the reference");
            for (uint32_t was = 0; was < kFrameStores; ++was) {
                for (uint32_t is = 0; is < kFrameStores; ++is) {
                    if (was != is && IsSameFrame(left->references[was], encoded.references[is]))
                        Refuse("a reference in frame store ", is, " that was in ", was);
                }
            }
        }
    }

    using SFrame = std::array<const SEncodedPicture*, 2>;
    static bool IsSameFrame(const SFrame& one, const SFrame& other) {
        return (one[0] && one[0] == other[0]) || (one[1] && one[1] == other[1]);
    }

    const SVideoPicture& picture_;
    CLeftData& leftData_;
    uint32_t columns_ = 0;
    uint32_t evenRows_ = 0;
    bool isField_ = false;
    bool isBottom_ = false;
    bool readsStatus_ = false;
    const SVideoCommand* direct_ = nullptr;
    std::array<const SVideoCommand*, 2> lists_{};
};

} // namespace

void EncodePicture(const SVideoPicture& picture, CLeftData& leftData) {
    CheckBitstreamBuffer(picture);
    if (Bits(picture.Need("PipeMode")[1], 1, 0) != kAvc)
        return;
    const auto encoded = std::make_shared<SEncodedPicture>();
    encoded->source = picture.Buffers().PictureToEncode();
    CEncodedAvc(picture, leftData).Run(encoded);
}

} // namespace sim
