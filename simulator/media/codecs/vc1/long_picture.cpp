#include "simulator/media/codecs/vc1/long_picture.h"

#include <algorithm>

#include "simulator/gpu/bits.h"

namespace sim::vc1 {
namespace {

struct SPlace {
    uint32_t word, high, low;
};

// Where the picture command has a header element on generation 6, and where on later ones.
struct SElement {
    SPlace six, seven;
};
constexpr SElement kIsSecondField{{2, 5, 5}, {2, 3, 3}};
constexpr SElement kOverlap{{2, 22, 22}, {2, 4, 4}};
constexpr SElement kImplicitQuantiser{{2, 21, 21}, {2, 14, 14}};
constexpr SElement kScaleFactor{{4, 31, 24}, {3, 7, 0}};
constexpr SElement kQuantiser{{2, 20, 16}, {3, 12, 8}};
constexpr SElement kAlternateQuantiser{{2, 28, 24}, {3, 20, 16}};
constexpr SElement kCoding{{2, 1, 0}, {3, 25, 24}};
constexpr SElement kType{{2, 4, 2}, {3, 28, 26}};
constexpr SElement kOverlapCondition{{2, 7, 6}, {3, 30, 29}};
constexpr SElement kUniform{{2, 8, 8}, {4, 0, 0}};
constexpr SElement kHalfStep{{2, 9, 9}, {4, 1, 1}};
constexpr SElement kQuantiserUse{{2, 11, 10}, {4, 3, 2}};
constexpr SElement kQuantiserEdges{{2, 15, 12}, {4, 7, 4}};
constexpr SElement kVectorRange{{3, 13, 12}, {4, 9, 8}};
constexpr SElement kDifferentialRange{{3, 15, 14}, {4, 11, 10}};
constexpr SElement kForwardDistance{{3, 4, 0}, {4, 19, 16}};
constexpr SElement kTwoReferences{{3, 5, 5}, {4, 24, 24}};
constexpr SElement kRefersToBottom{{3, 6, 6}, {4, 25, 25}};
constexpr SElement kFastChroma{{3, 10, 10}, {4, 26, 26}};
constexpr SElement kFourVectorSwitch{{3, 11, 11}, {4, 27, 27}};
constexpr SElement kVectorMode{{3, 9, 8}, {4, 29, 28}};
constexpr SElement kPatternTable{{4, 2, 0}, {5, 2, 0}};
constexpr SElement kDcTable{{4, 3, 3}, {5, 3, 3}};
constexpr SElement kChromaAcTable{{4, 5, 4}, {5, 5, 4}};
constexpr SElement kLumaAcTable{{4, 7, 6}, {5, 7, 6}};
constexpr SElement kModeTable{{4, 10, 8}, {5, 10, 8}};
constexpr SElement kOneTransform{{4, 11, 11}, {5, 11, 11}};
constexpr SElement kTransform{{4, 13, 12}, {5, 13, 12}};
constexpr SElement kTwoVectorTable{{4, 17, 16}, {5, 17, 16}};
constexpr SElement kFourVectorTable{{4, 19, 18}, {5, 19, 18}};
constexpr SElement kVectorTable{{4, 22, 20}, {5, 22, 20}};
constexpr SElement kRawPlanes{{3, 22, 16}, {5, 30, 24}};
constexpr SElement kHasPlanes{{3, 23, 23}, {5, 31, 31}};
constexpr SElement kPlanePitch{{5, 7, 0}, {2, 31, 24}};

class CLongPicture {
public:
    CLongPicture(const SVideoPicture& commands, SSequence& sequence, SPicture& header)
        : commands_(commands), command_(commands.Need("Vc1Picture")), sequence_(sequence),
          header_(header) {}

    bool Read() {
        ReadSequence();
        if (!ReadKind())
            return false;
        ReadQuantisers();
        header_.overlapCondition = std::max(Get(kOverlapCondition), 1u) - 1;
        ReadMotion();
        header_.modeTable = Get(kModeTable);
        header_.vectorTable = Get(kVectorTable);
        header_.patternTable = Get(kPatternTable);
        header_.twoVectorTable = Get(kTwoVectorTable);
        header_.fourVectorTable = Get(kFourVectorTable);
        header_.hasOneTransform = Get(kOneTransform);
        header_.transform = Get(kTransform);
        header_.chromaAcTable = Get(kChromaAcTable);
        header_.lumaAcTable = Get(kLumaAcTable);
        header_.dcTable = Get(kDcTable);
        ReadPlanes();
        return header_.quantiserIndex &&
               (header_.Type() != EType::B || header_.fraction < kScaleFactors.size());
    }

private:
    uint32_t Get(const SElement& element) const {
        const SPlace& place = commands_.IsGeneration6() ? element.six : element.seven;
        return Bits(command_[place.word], place.high, place.low);
    }

    // Makes a sequence that allows everything that a picture's command can say.
    void ReadSequence() {
        const CPictureSurface surface = commands_.Surface();
        const bool isSix = commands_.IsGeneration6();
        sequence_.isAdvanced =
            isSix ? Bit(commands_.Need("Vc1Prediction")[1], 3) : Bit(command_[2], 0);
        sequence_.width = surface.Width();
        sequence_.height = surface.Height();
        sequence_.hasLoopFilter = Bit(commands_.Need("PipeMode")[1], 9);
        sequence_.hasFastChroma = Get(kFastChroma);
        sequence_.hasExtendedVectors = sequence_.hasVariableTransforms = true;
        sequence_.hasExtendedDifferentialVectors = true;
        sequence_.macroblockQuantisers = 1;
        sequence_.hasOverlap = Get(kOverlap);
        sequence_.quantiserChoice = !Get(kImplicitQuantiser);
        sequence_.isInterlaced = sequence_.hasPulldown = sequence_.hasReferenceDistance = true;
        sequence_.mostBFrames = 7;
    }

    // A second field may refer to the first one of its frame. Answers whether the command then says
    // that beyond its edges the first field goes on by itself, without the other's rows.
    bool KnowsFirstField() const {
        const uint32_t stores =
            commands_.Need("Vc1Prediction")[1] >> (commands_.IsGeneration6() ? 8 : 4);
        return !header_.isSecondField || header_.IsIntra() ||
               Bit(stores, header_.IsBottom() ? 0 : 2);
    }

    // Reads whether the picture is a field, which one, and its type. The application and the driver
    // each tell that, and must agree.
    bool ReadKind() {
        const uint32_t coding = Get(kCoding), type = Get(kType);
        header_.coding = ECoding(std::min(coding, 2u));
        header_.isTopFieldFirst = coding != 3;
        header_.isSecondField = Get(kIsSecondField);
        if (header_.IsField()) {
            header_.fieldTypes = type;
        } else {
            constexpr EType kTypes[] = {EType::I, EType::P, EType::B, EType::Bi, EType::Skipped};
            if (type >= std::size(kTypes))
                return false;
            header_.frameType = kTypes[type];
        }
        header_.roundsDown = commands_.IsGeneration6() ? Bit(commands_.Need("Vc1Prediction")[1], 4)
                                                       : Bit(command_[2], 13);
        const uint32_t rows = Bits(command_[1], 23, 16) + !commands_.IsGeneration6();
        return rows == sequence_.Rows(header_.IsField()) && KnowsFirstField();
    }

    void ReadQuantisers() {
        constexpr uint32_t kLongDifference = 7, kAllMacroblocks = 3;
        enum EUse { One, AtEdges, OfTwo, Any };
        header_.isUniform = Get(kUniform);
        header_.hasHalfStep = Get(kHalfStep);
        header_.quantiserIndex = Get(kQuantiser);
        // An implicitly chosen quantiser can stand at two indices: a uniform one below 9, any other
        // from 9 on.
        if (!sequence_.quantiserChoice && !header_.isUniform) {
            const uint32_t quantiser = header_.quantiserIndex;
            header_.quantiserIndex = 9;
            while (header_.quantiserIndex < 31 && header_.Quantiser(sequence_) != quantiser)
                ++header_.quantiserIndex;
        }
        const uint32_t use = Get(kQuantiserUse), edges = Get(kQuantiserEdges);
        header_.variesQuantiser = use != One;
        header_.hasTwoQuantisers = use == OfTwo;
        header_.quantiserProfile = use == AtEdges ? 0 : kAllMacroblocks;
        for (uint32_t edge = 0; use == AtEdges && edge < 4; ++edge) {
            const uint32_t two = (3u << edge) % 15;
            if (edges == two || edges == 1u << edge) {
                header_.quantiserProfile = edges == two ? 1 : 2;
                header_.quantiserEdge = edge;
            }
        }
        header_.quantiserDifference = kLongDifference;
        header_.alternateQuantiser = Get(kAlternateQuantiser);
    }

    void ReadMotion() {
        const uint32_t factor = Get(kScaleFactor);
        header_.fraction = std::ranges::find(kScaleFactors, factor) - kScaleFactors.begin();
        header_.referenceDistance = Get(kForwardDistance);
        header_.hasTwoReferences = Get(kTwoReferences);
        header_.refersToFartherField = Get(kRefersToBottom) == header_.IsBottom();
        header_.vectorRange = Get(kVectorRange);
        header_.differentialRange = Get(kDifferentialRange);
        header_.hasFourVectorSwitch = Get(kFourVectorSwitch);
        const auto mode = EVectorMode(Get(kVectorMode));
        if (header_.Type() == EType::B && header_.coding == ECoding::Progressive) {
            header_.vectorCode = mode == EVectorMode::One;
            return;
        }
        while (header_.VectorMode(sequence_) != mode && header_.vectorCode < 4)
            header_.vectorCode += header_.vectorCode == 2 && header_.Type() == EType::P ? 2 : 1;
    }

    void ReadPlanes() {
        const uint32_t raw = Get(kRawPlanes);
        for (uint32_t i = 0; i < kPlanes.size(); ++i)
            (header_.*kPlanes[i]).isRaw = !Get(kHasPlanes) || raw >> i & 1;
        if (!Get(kHasPlanes))
            return;
        const SVideoCommand& buffers = commands_.Need("BitstreamBuffers");
        const SRegion memory = commands_.memory.From(
            Above(buffers[buffers.words.size() == 10 ? 7 : 3], 6), "the bit planes");
        const uint32_t pitch = Get(kPlanePitch) + 1, columns = sequence_.Columns();
        const uint32_t rows = sequence_.Rows(header_.IsField());
        const auto planes = GetStoredPlanes(header_.Type());
        for (uint32_t i = 0; i < planes.size(); ++i) {
            if (!planes[i])
                continue;
            std::vector<bool>& bits = (header_.*planes[i]).bits;
            for (uint32_t at = 0; at < columns * rows; ++at) {
                const uint32_t column = at % columns;
                const uint8_t two = *memory.Read(at / columns * pitch + column / 2, 1);
                bits.push_back(two >> (4 * (column % 2) + i) & 1);
            }
        }
    }

    const SVideoPicture& commands_;
    const SVideoCommand& command_;
    SSequence& sequence_;
    SPicture& header_;
};

} // namespace

std::array<SPlane SPicture::*, 3> GetStoredPlanes(EType type) {
    if (type == EType::P)
        return {nullptr, &SPicture::skipped, &SPicture::fourVectors};
    if (type == EType::B)
        return {&SPicture::direct, &SPicture::skipped, &SPicture::forward};
    return {&SPicture::fieldTransforms, &SPicture::acPredictions, &SPicture::overlaps};
}

bool ReadLongPicture(const SVideoPicture& commands, SSequence& sequence, SPicture& header) {
    return CLongPicture(commands, sequence, header).Read();
}

} // namespace sim::vc1
