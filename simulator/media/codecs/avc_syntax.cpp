/*
 * Turns H.264 sequence, picture and slice headers into structures and back. One set of templates
 * serves both directions: a CBitReader fills the variables it is handed, while a CBitWriter puts
 * out their values, so the order of the calls is the order of the fields in the stream. Derived
 * values are computed from the structure, passed through `bits` and stored back. Earlier fields
 * decide which later ones exist, so a slice header needs the very sequence and picture set it was
 * made with; ReadAvcPictureSetId finds the set's number beforehand. Finished units get their start
 * code in AppendAvcUnit.
 */
#include "simulator/media/codecs/avc_syntax.h"

#include <algorithm>

#include "simulator/eu/refusal.h"

namespace sim {
namespace {

// In these profiles the sequence's header goes on with colour formats, for instance.
constexpr uint32_t kHighProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128};
// Bounds the loop in CodeSteps, so that a damaged stream can't grow a list without end. A list to
// be written must be shorter than this, because its end mark takes a round of the loop, too.
constexpr uint32_t kMostSteps = 66;

// Each number is coded as its difference from the one before, beginning at 8. A result of 0 ends
// the coding, and the last number then fills the rest of the list.
template <class Bits>
void CodeMatrix(Bits& bits, std::span<uint8_t> list, bool& isDefault) {
    int32_t last = 8, next = 8;
    for (size_t i = 0; i < list.size(); ++i) {
        if (next) {
            // Differences wrap at 256 to fit eight signed bits. From 250 to 10 the difference is
            // -240, which is written as 16; the reader gets 266, and that is 10 again in a byte.
            int32_t delta = int8_t(list[i] - last);
            bits.Signed(delta);
            next = uint8_t(last + delta);
            // A 0 in the very first place doesn't mean repetition but asks for the default matrix.
            // The list itself is then filled with 8, so users have to look at this flag first.
            isDefault = i == 0 && !next;
        }
        last = list[i] = next ? next : last;
    }
}

// Reads or writes the quantisation matrices of video whose colours have half the resolution
// (4:2:0). With colours in full resolution there would be four more.
template <class Bits>
void CodeMatrices(Bits& bits, SAvcMatrices& matrices, bool has8x8) {
    // Six matrices of 4x4 come first, then two of 8x8. Those that aren't present keep what the
    // structure held.
    const uint32_t count = has8x8 ? 8 : 6;
    for (uint32_t i = 0; i < count; ++i) {
        bits.Flag(matrices.isPresent[i]);
        if (matrices.isPresent[i])
            CodeMatrix(
                bits, std::span(matrices.lists[i]).first(i < 6 ? 16 : 64), matrices.isDefault[i]);
    }
}

// Reads or writes a size or count. The header has this number less 1, or less 4.
template <class Bits>
void CodeLess(Bits& bits, uint32_t& value, uint32_t by) {
    // When reading, this difference is meaningless and gets overwritten. When writing, the value
    // must not be below `by`, or the subtraction wraps to a huge number.
    uint32_t less = value - by;
    bits.Unsigned(less);
    value = less + by;
}

template <class Bits>
void CodeQp(Bits& bits, int32_t& value, int32_t base) {
    // The structure holds the full value, the stream its distance from the base: 30 with a base of
    // 26 is written as 4. A slice header must therefore be written with the set whose initial
    // value the decoder will use.
    int32_t delta = value - base;
    bits.Signed(delta);
    value = base + delta;
}

template <class Bits>
void CodeSequence(Bits& bits, SAvcSequence& sequence) {
    bits.Fixed(sequence.profile, 8);
    bits.Fixed(sequence.constraints, 8);
    bits.Fixed(sequence.level, 8);
    bits.Unsigned(sequence.id);
    if (std::ranges::count(kHighProfiles, sequence.profile)) {
        // The structure has no place for greater bit depths or lossless coding. They are read past
        // to reach the fields behind them, and written as 0.
        uint32_t moreDepth = 0;
        bool isLossless = false;
        bits.Unsigned(sequence.chromaFormat);
        bits.Unsigned(moreDepth);
        bits.Unsigned(moreDepth);
        bits.Flag(isLossless);
        bits.Flag(sequence.hasMatrices);
        if (sequence.hasMatrices)
            CodeMatrices(bits, sequence.matrices, true);
    }
    CodeLess(bits, sequence.log2MaxFrameNum, 4);
    bits.Unsigned(sequence.orderCountType);
    if (sequence.orderCountType == 0) {
        CodeLess(bits, sequence.log2MaxOrderCount, 4);
    } else if (sequence.orderCountType == 1) {
        uint32_t count = sequence.offsetsForReferences.size();
        bits.Flag(sequence.isDeltaOrderAlwaysZero);
        bits.Signed(sequence.offsetForDisposable);
        bits.Signed(sequence.offsetToBottom);
        bits.Unsigned(count);
        // The count is cut before the list grows, so that a damaged one can't demand gigabytes.
        sequence.offsetsForReferences.resize(std::min(count, 255u));
        for (int32_t& offset : sequence.offsetsForReferences)
            bits.Signed(offset);
    }
    bits.Unsigned(sequence.referenceCount);
    bits.Flag(sequence.allowsGaps);
    // The stream counts rows in pairs if the video may have fields, but the flag that tells so
    // comes after the count. The height can thus be worked out only once both are known: 68 rows
    // become 34 units, written as 33, and a reader doubles them again at the end.
    uint32_t unitRows = sequence.heightInMbs / (sequence.hasFramesOnly ? 1 : 2);
    CodeLess(bits, sequence.widthInMbs, 1);
    CodeLess(bits, unitRows, 1);
    bits.Flag(sequence.hasFramesOnly);
    sequence.heightInMbs = unitRows * (sequence.hasFramesOnly ? 1 : 2);
    if (!sequence.hasFramesOnly)
        bits.Flag(sequence.isMbaff);
    bits.Flag(sequence.infersDirect8x8);
    // Cropping and hints follow. They concern players alone.
    uint32_t nothing = 0;
    // Two zeros tell a decoder that neither is there. A reader drops these bits and leaves
    // whatever comes after them unread.
    bits.Fixed(nothing, 2);
}

template <class Bits>
void CodePictureSet(Bits& bits, SAvcPictureSet& set) {
    bits.Unsigned(set.id);
    bits.Unsigned(set.sequence);
    bits.Flag(set.isCabac);
    bits.Flag(set.hasBottomOrder);
    CodeLess(bits, set.sliceGroups, 1);
    // With several slice groups their layout would come next, which isn't handled. All later
    // fields keep their defaults, so a caller must check `sliceGroups` before using them.
    if (set.sliceGroups > 1)
        return;
    for (uint32_t& count : set.defaultCounts)
        CodeLess(bits, count, 1);
    bits.Flag(set.isWeighted);
    bits.Fixed(set.bipredictiveWeights, 2);
    CodeQp(bits, set.initialQp, 26);
    CodeQp(bits, set.initialQs, 26);
    bits.Signed(set.chromaQpOffsets[0]);
    bits.Flag(set.hasDeblockingControl);
    bits.Flag(set.constrainsIntra);
    bits.Flag(set.hasRedundantCount);
    // The fields below are an optional tail that older streams lack. Without it both colour
    // components share one offset. A writer puts the tail out in any case.
    if constexpr (Bits::kReads) {
        if (!bits.HasMore()) {
            set.chromaQpOffsets[1] = set.chromaQpOffsets[0];
            return;
        }
    }
    bits.Flag(set.hasTransform8x8);
    bits.Flag(set.hasMatrices);
    if (set.hasMatrices)
        CodeMatrices(bits, set.matrices, set.hasTransform8x8);
    bits.Signed(set.chromaQpOffsets[1]);
}

// Reads or writes a list of steps (SStep), up to one of the kind `end`.
template <class Bits>
void CodeSteps(Bits& bits, std::vector<SAvcSliceHeader::SStep>& steps, uint32_t end,
    std::span<const uint8_t> valueCounts) {
    for (size_t i = 0; i < kMostSteps; ++i) {
        // A writer takes its steps in turn and then the end mark. A reader must start with an
        // empty list: then this is just a placeholder, overwritten at once, and the step is
        // appended below.
        SAvcSliceHeader::SStep step = i < steps.size() ? steps[i] : SAvcSliceHeader::SStep{end};
        bits.Unsigned(step.kind);
        // How many values an unknown kind has can't be told, so the list ends there as well.
        if (step.kind == end || step.kind >= valueCounts.size())
            break;
        if (valueCounts[step.kind] > 0)
            bits.Unsigned(step.value);
        if (valueCounts[step.kind] > 1)
            bits.Unsigned(step.second);
        if (Bits::kReads)
            steps.push_back(step);
    }
}

template <class Bits>
void CodeModifications(Bits& bits, SAvcSliceHeader& header) {
    constexpr uint32_t kEnd = 3;
    constexpr uint8_t kValueCounts[] = {1, 1, 1};
    for (uint32_t list = 0; list < header.ListCount(); ++list) {
        bool isModified = !header.modifications[list].empty();
        bits.Flag(isModified);
        if (isModified)
            CodeSteps(bits, header.modifications[list], kEnd, kValueCounts);
    }
}

// Reads or writes the weights of some colour components. The header says if it has none: then each
// weight is 1.
template <class Bits>
void CodeWeights(Bits& bits, std::span<SAvcSliceHeader::SWeight> components, uint32_t denominator) {
    // The remainder keeps the shift small even if the denominator is damaged. A denominator of 5
    // makes 32 stand for a weight of 1.
    const SAvcSliceHeader::SWeight one{1 << denominator % 8, 0};
    // A writer leaves the weights out if every one of them is neutral; a reader replaces this
    // guess by the stream's flag.
    bool isWeighted = std::ranges::count(components, one) != std::ssize(components);
    bits.Flag(isWeighted);
    for (SAvcSliceHeader::SWeight& component : components) {
        if (isWeighted) {
            bits.Signed(component.weight);
            bits.Signed(component.offset);
        } else {
            component = one;
        }
    }
}

template <class Bits>
void CodeMarkings(Bits& bits, SAvcSliceHeader& header) {
    // An IDR picture has two flags in place of the list of steps, so `markings` is ignored for it.
    if (header.IsIdr()) {
        bool showsNothingBefore = false;
        bits.Flag(showsNothingBefore);
        bits.Flag(header.isLongTerm);
        return;
    }
    // Indexed by the kind of step. Kind 3 has two values, the distance to a short-term frame and
    // the long-term index it gets; kind 5 has none.
    constexpr uint8_t kValueCounts[] = {0, 1, 1, 2, 1, 0, 1};
    bool isMarked = !header.markings.empty();
    bits.Flag(isMarked);
    if (isMarked)
        CodeSteps(bits, header.markings, 0, kValueCounts);
}

template <class Bits>
void CodeSliceHeader(
    Bits& bits, SAvcSliceHeader& header, const SAvcSequence& sequence, const SAvcPictureSet& set) {
    uint32_t type = uint32_t(header.type);
    bits.Unsigned(header.firstMacroblock);
    bits.Unsigned(type);
    // Types 5 to 9 mean the same as 0 to 4 and add that the whole picture has this type. That
    // promise is dropped: 7 is kept as 2.
    header.type = EAvcSlice(type % 5);
    bits.Unsigned(header.pictureSet);
    bits.Fixed(header.frameNum, sequence.log2MaxFrameNum);
    if (!sequence.hasFramesOnly) {
        bits.Flag(header.isField);
        if (header.isField)
            bits.Flag(header.isBottom);
    }
    if (header.IsIdr())
        bits.Unsigned(header.idrId);
    // A field has just its own order count, so the difference to the bottom field is for frames
    // alone.
    const bool tellsBottom = set.hasBottomOrder && !header.isField;
    if (sequence.orderCountType == 0) {
        bits.Fixed(header.orderCount, sequence.log2MaxOrderCount);
        if (tellsBottom)
            bits.Signed(header.bottomOrderDelta);
    } else if (sequence.orderCountType == 1 && !sequence.isDeltaOrderAlwaysZero) {
        bits.Signed(header.orderDeltas[0]);
        if (tellsBottom)
            bits.Signed(header.orderDeltas[1]);
    }
    if (set.hasRedundantCount)
        bits.Unsigned(header.redundantCount);
    if (header.type == EAvcSlice::B)
        bits.Flag(header.isSpatialDirect);
    if (header.ListCount()) {
        // The counts are written only where they differ from the set's. A reader that finds none
        // takes over the set's counts, so that `counts` is valid either way.
        bool hasCounts = header.counts != set.defaultCounts;
        bits.Flag(hasCounts);
        for (uint32_t list = 0; list < header.ListCount(); ++list) {
            if (hasCounts)
                CodeLess(bits, header.counts[list], 1);
            else
                header.counts[list] = set.defaultCounts[list];
            // No list has more than 32 entries, even for fields. The count sets the length of a
            // span over the weights below, which a damaged one would overrun.
            header.counts[list] = std::min<uint32_t>(header.counts[list], 32);
        }
    }
    CodeModifications(bits, header);
    if (header.HasWeights(set)) {
        const bool hasColours = sequence.chromaFormat;
        for (uint32_t& denominator : std::span(header.weightDenominators).first(1 + hasColours))
            bits.Unsigned(denominator);
        for (uint32_t list = 0; list < header.ListCount(); ++list) {
            for (auto& entry : std::span(header.weights[list]).first(header.counts[list])) {
                // Brightness has a flag of its own, while the two colours share one.
                CodeWeights(bits, std::span(entry).first(1), header.weightDenominators[0]);
                if (hasColours)
                    CodeWeights(bits, std::span(entry).subspan(1), header.weightDenominators[1]);
            }
        }
    }
    // This flag isn't among the bits coded here but in the unit's first byte, so it must be set
    // before the call, like the unit's type.
    if (header.isReference)
        CodeMarkings(bits, header);
    if (set.isCabac && header.ListCount())
        bits.Unsigned(header.cabacInit);
    CodeQp(bits, header.qp, set.initialQp);
    if (header.type == EAvcSlice::SwitchingP)
        bits.Flag(header.isForSwitching);
    if (header.type == EAvcSlice::SwitchingP || header.type == EAvcSlice::SwitchingI)
        CodeQp(bits, header.qs, set.initialQs);
    if (!set.hasDeblockingControl)
        return;
    bits.Unsigned(header.deblockingMode);
    // Mode 1 turns deblocking off, so there are no offsets to tell.
    if (header.deblockingMode != 1) {
        bits.Signed(header.alphaOffset);
        bits.Signed(header.betaOffset);
    }
}

CBitWriter BeginUnit(EAvcUnit unit, bool isReference) {
    CBitWriter bits;
    bits.Put(AvcUnitByte(unit, isReference), 8);
    return bits;
}

} // namespace

void AppendAvcUnit(std::vector<uint8_t>& stream, std::span<const uint8_t> unit) {
    // The start code is added after escaping, as it would otherwise be hidden like any such bytes
    // within the unit.
    const std::vector<uint8_t> escaped = Escape(unit);
    stream.insert(stream.end(), {0, 0, 0, 1});
    stream.insert(stream.end(), escaped.begin(), escaped.end());
}

SAvcSequence ReadAvcSequence(std::span<const uint8_t> unit) {
    // Skips the unit's first byte, which tells its type. The unit must not be empty.
    CBitReader bits(unit.subspan(1));
    SAvcSequence sequence;
    CodeSequence(bits, sequence);
    return sequence;
}

SAvcPictureSet ReadAvcPictureSet(std::span<const uint8_t> unit) {
    CBitReader bits(unit.subspan(1));
    SAvcPictureSet set;
    CodePictureSet(bits, set);
    return set;
}

uint32_t ReadAvcPictureSetId(std::span<const uint8_t> unit) {
    CBitReader bits(unit.subspan(1));
    uint32_t value;
    // The set's number is the third in a slice header, after the first macroblock and the slice's
    // type. None of the three depends on a set.
    for (uint32_t i = 0; i < 3; ++i)
        bits.Unsigned(value);
    return value;
}

SAvcSliceHeader ReadAvcSliceHeader(std::span<const uint8_t> unit, const SAvcSequence& sequence,
    const SAvcPictureSet& set, uint32_t& end) {
    CBitReader bits(unit.subspan(1));
    SAvcSliceHeader header;
    // The lower five bits are the type and the two above them the importance, of which any but 0
    // marks a reference. 0x65 gives type 5, an IDR slice, and importance 3.
    header.unit = EAvcUnit(unit[0] & 31);
    header.isReference = unit[0] >> 5 & 3;
    CodeSliceHeader(bits, header, sequence, set);
    // The slice's macroblocks begin at this bit, counted by a reader that started behind the
    // unit's first byte.
    end = bits.At();
    return header;
}

// Takes a copy, since the shared templates store values back into the structure even when they
// write.
CBitWriter WriteAvcSequence(SAvcSequence sequence) {
    CBitWriter bits = BeginUnit(EAvcUnit::SequenceSet, true);
    CodeSequence(bits, sequence);
    bits.Close();
    return bits;
}

CBitWriter WriteAvcPictureSet(SAvcPictureSet set) {
    CBitWriter bits = BeginUnit(EAvcUnit::PictureSet, true);
    CodePictureSet(bits, set);
    bits.Close();
    return bits;
}

CBitWriter WriteAvcSliceHeader(
    SAvcSliceHeader header, const SAvcSequence& sequence, const SAvcPictureSet& set) {
    // The unit stays open, unlike those of the sets: the caller still has to append the
    // macroblocks.
    CBitWriter bits = BeginUnit(header.unit, header.isReference);
    CodeSliceHeader(bits, header, sequence, set);
    return bits;
}

} // namespace sim
