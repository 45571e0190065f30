/*
 * Builds the commands with which the video engine packs the slices of one AVC picture. Initialize
 * makes the buffer of direct vectors, whose slots the reference store hands out for each picture.
 * Reserve adds the greatest room and number of address patches to the plan before Write emits the
 * commands, so whatever is added to Write has to be counted there too. Write expects a picture
 * that the reference store has placed, because frame stores and vector slots come from it.
 */
#include "media/encode/avc/slice_commands.h"

#include <algorithm>

#include "media/encode/avc/reference_store.h"
#include "media/encode/avc/slice_header_writer.h"
#include "media/encode/packing/packing_commands.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

// A start code is not to be escaped.
constexpr uint32_t kUnescapedBytes = 4;

// The size of the direct vectors of a frame, or of a field that is coded by itself.
uint32_t GetVectorSlotSize(const SEncoderSetup& setup) {
    // Initialize and MakeDirectMode both use this size, so the offsets of the slots stay within
    // the buffer.
    return AvcDirectMode::GetVectorBytes(
        setup.caps.IsVorn6(), setup.widthInMbs, setup.GetEvenRows());
}

// Translates one reference list into frame store numbers. The count is stored minus one, so a
// value of 2 visits entries 0, 1 and 2. An entry for which no reference is found keeps the
// command's initial value.
AvcReferences MakeReferences(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice, uint32_t list) {
    AvcReferences command(list);
    for (uint32_t i = 0; i <= slice.countsMinusOne[list]; ++i) {
        const SAvcPictureEntry entry = slice.lists[list][i];
        if (const SAvcReference* reference = picture.FindReference(entry)) {
            // The frame store is the place that the reference store keeps for this frame while a
            // decoder holds it. For packing, a reference exists only if it is held, which is why
            // held can be read here.
            command.Set(
                command.Entry(i), (entry.flag ? command.kBottomField : 0) |
                                      command.FrameStore(reference->frameStore) |
                                      (picture.common->IsField() ? command.kField : 0) |
                                      (reference->held->isLongTerm ? command.kLongTerm : 0));
        }
    }
    return command;
}

AvcWeights MakeWeights(const SAvcSliceParameters& slice, uint32_t list) {
    AvcWeights command;
    command.Set(command.kList, list);
    // The weights are copied as one block, so the slice's array must match the command's layout.
    // This check catches a change of size, though not one of order.
    static_assert(sizeof slice.weights[list] == sizeof command - 2 * sizeof(uint32_t));
    std::memcpy(
        &command.words[command.Weight(0, 0).word], slice.weights[list], sizeof slice.weights[list]);
    return command;
}

void DescribePrediction(
    AvcSlice& state, const SAvcPictureParameters& picture, const SAvcSliceParameters& slice) {
    // With implicit weights a decoder derives them from the order counts and uses a denominator of
    // 2 to the 5th. The slice's own denominators don't count then.
    constexpr uint32_t kImplicitWeights = 2;
    constexpr uint32_t kImplicitLog2Denominator = 5;
    const bool isB = slice.GetClass() == EAvcSliceClass::B;
    const bool isImplicit = isB && picture.weightedBipredIdc == kImplicitWeights;
    state.Set(state.kLumaLog2Denominator,
        isImplicit ? kImplicitLog2Denominator : slice.lumaLog2Denominator);
    state.Set(state.kChromaLog2Denominator,
        isImplicit ? kImplicitLog2Denominator : slice.chromaLog2Denominator);
    if (slice.GetClass() == EAvcSliceClass::I)
        return;
    state.Set(state.kList0Count, slice.countsMinusOne[0] + 1);
    state.Set(state.kList1Count, isB ? slice.countsMinusOne[1] + 1 : 0);
    state.Set(state.kSpatialDirect, isB && slice.spatialDirect);
    // B slices pass on the mode number, where 1 is explicit and 2 implicit. P slices know only on
    // or off.
    state.Set(state.kWeightedPrediction, isB ? picture.weightedBipredIdc : picture.isWeighted);
}

// The caller's headers go in last and without isEscaped, since they are escaped already and a
// second escaping would corrupt them.
void InsertPictureHeaders(CPackingCommands& commands, const SAvcHeaders& headers) {
    for (const SBitRun run : {headers.delimiter, headers.sequence, headers.picture})
        commands.Insert(run, {.isEscaped = true, .unescapedBytes = kUnescapedBytes});
    commands.Insert(headers.callers, {.unescapedBytes = kUnescapedBytes});
}

// Expects at least one of the two flags. The table holds the sequence's code in bytes 0 to 3 and
// the stream's in 4 to 7. If only the stream ends, first is 4 and end is 8, which gives 32 bits;
// if both end, all 64 bits go out.
void InsertEndCodes(CPackingCommands& commands, const SAvcPictureParameters& picture) {
    constexpr uint8_t kCodes[] = {0, 0, 1, 0x0A, 0, 0, 1, 0x0B};
    const uint32_t first = picture.endsSequence ? 0 : 4;
    const uint32_t end = picture.endsStream ? 8 : 4;
    commands.Insert(std::span(kCodes).subspan(first), 8 * (end - first),
        {.isLastHeader = true, .endsSlice = true});
}

} // namespace

HRESULT CAvcSliceCommands::Initialize() {
    // The second half of the buffer is for the bottom fields of frames coded as two fields;
    // MakeDirectMode finds them there.
    return context_.CreateBuffer(directVectors_,
        2 * CAvcReferenceStore::kVectorSlotCount * GetVectorSlotSize(context_.setup));
}

void CAvcSliceCommands::Reserve(const SAvcHeaders& headers, SPackingPlan& plan) {
    // For each slice, Write passes on the addresses of the direct mode command and one more for
    // the call of the macroblock records.
    constexpr uint32_t kAddressCount = AvcDirectMode::kAddresses.count + 1;
    constexpr uint32_t kSliceBytes = 2 * sizeof(AvcReferences) + 2 * sizeof(AvcWeights) +
                                     sizeof(AvcDirectMode) + sizeof(AvcSlice) +
                                     sizeof(JumpToVideoBatch) + (kAddressCount + 1) * 8 +
                                     CPackingCommands::GetInsertionSize(0);
    // Each unit in front of the slices has an insertion of its own, and so have the end codes.
    constexpr uint32_t kOtherBytes = 4 * CPackingCommands::GetInsertionSize(2);
    // The bits of the headers are counted once through headers.size. That is why each slice adds
    // only the size of an empty insertion.
    plan.commandBytes += headers.slices.size() * kSliceBytes + kOtherBytes +
                         CPackingCommands::GetInsertionSize(headers.size);
    plan.patchCount += headers.slices.size() * kAddressCount;
}

void CAvcSliceCommands::Write(CPackingCommands& commands, const SAvcEncodedPicture& picture,
    const SAvcHeaders& headers, SPackingPass pass) const {
    // The vectors are the same for the whole picture, so the command is made once and then written
    // for each slice.
    const auto directMode = MakeDirectMode(commands, picture);
    // Each slice has the same room for its records, whatever its macroblock count. With 120
    // columns and 4 rows a slice takes 480 records, so slice 2 starts 960 records after
    // codeOffset.
    const uint32_t sliceBytes =
        picture.common->size.widthInMbs * picture.sliceRows * kMacroblockCodeSize;
    for (uint32_t i = 0; i < picture.slices.size(); ++i) {
        const SAvcSliceParameters& slice = picture.slices[i];
        for (uint32_t list = 0; list < slice.GetListCount(); ++list)
            commands.Write(MakeReferences(picture, slice, list));
        if (HasExplicitWeights(*picture.parameters, slice)) {
            for (uint32_t list = 0; list < slice.GetListCount(); ++list)
                commands.Write(MakeWeights(slice, list));
        }
        commands.WriteAddressed(directMode);
        commands.Write(MakeSliceState(picture, slice, pass));
        // The picture's headers come after the first slice's state but before its slice header,
        // which puts them at the front of the picture's bits.
        if (i == 0)
            InsertPictureHeaders(commands, headers);
        commands.Insert(headers.slices[i],
            {.isLastHeader = true, .isEscaped = true, .unescapedBytes = kUnescapedBytes});
        commands.Call(picture.common->macroblockData, picture.codeOffset + i * sliceBytes);
    }
    if (InsertsEndCodes(*picture.parameters))
        InsertEndCodes(commands, *picture.parameters);
}

// Whether the encoder writes the codes that end a sequence or a stream. It does so only in the full
// mode, and leaves them to the caller in the others.
bool CAvcSliceCommands::InsertsEndCodes(const SAvcPictureParameters& picture) const {
    return context_.setup.mode == EEncodeMode::Full && (picture.endsSequence || picture.endsStream);
}

// Entries come in pairs, the top field's at the even index and the bottom field's right after it.
// Each pair gets the addresses of its vectors and its order counts.
WithAddresses<PackingDirectMode> CAvcSliceCommands::MakeDirectMode(
    CPackingCommands& commands, const SAvcEncodedPicture& picture) const {
    const uint32_t slotSize = GetVectorSlotSize(context_.setup);
    const bool isField = picture.common->IsField();
    WithAddresses<PackingDirectMode> command;
    // The wide form of the command has only the first of the two addresses: each field's vectors
    // take one half of the slot there.
    const auto set = [&](uint32_t topField, uint32_t slot, bool isOfFields,
                         const int32_t(&orderCounts)[2]) {
        // A frame coded whole has one slot for both fields. If it was coded as fields, the bottom
        // one lies kVectorSlotCount slots further on: with 17 slots, slot 3 would pair with slot
        // 20.
        const uint32_t bottomSlot = slot + isOfFields * CAvcReferenceStore::kVectorSlotCount;
        command[topField] = commands.Listed(directVectors_, slot * slotSize);
        command[topField + 1] = commands.Listed(directVectors_, bottomSlot * slotSize);
        command.Set(command.OrderCount(topField), orderCounts[0]);
        command.Set(command.OrderCount(topField + 1), orderCounts[1]);
    };
    // All entries first point to the picture's own slot with order counts of 0, so those without a
    // reference still have a valid address. The references must be set afterwards, or this would
    // overwrite them.
    for (uint32_t topField = 0; topField < command.kCurrentPicture; topField += 2)
        set(topField, picture.vectorSlot, isField, {});
    for (const SAvcReference& reference : picture.references) {
        if (reference.exists)
            set(2 * reference.frameStore, reference.vectorSlot, reference.held->isOfFields,
                reference.orderCounts);
    }
    set(command.kCurrentPicture, picture.vectorSlot, isField, picture.parameters->orderCounts);
    // A bottom field keeps only the second count, which is its own.
    if (picture.common->IsBottomField())
        command.Set(command.OrderCount(command.kCurrentPicture), 0);
    return command;
}

PackingAvcSlice CAvcSliceCommands::MakeSliceState(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice, SPackingPass pass) const {
    constexpr uint32_t kRounding = 0x2D;
    const SAvcPictureParameters& parameters = *picture.parameters;
    PackingAvcSlice state;
    state.Set(state.kType, uint32_t(slice.GetClass()));
    DescribePrediction(state, parameters, slice);
    state.Set(state.kAlphaOffset, slice.alphaOffset);
    state.Set(state.kBetaOffset, slice.betaOffset);
    // The slice header carries the same qpDelta, so the QP that the engine starts from agrees with
    // what a decoder reads.
    state.Set(state.kQp, parameters.qp + slice.qpDelta);
    state.Set(state.kCabacInitIdc, slice.cabacInitIdc);
    state.Set(state.kDisableDeblockingIdc, slice.disableDeblockingIdc);

    const uint32_t columns = picture.common->size.widthInMbs;
    // With 120 columns, a slice of 480 macroblocks from 240 on starts at column 0 of row 2, and
    // the next one at row 6. After the last slice this position lies just past the picture.
    const uint32_t next = slice.firstMacroblock + slice.macroblockCount;
    const bool isLast = next >= picture.common->GetMacroblockCount();
    state.Set(state.kColumn, slice.firstMacroblock % columns);
    state.Set(state.kRow, slice.firstMacroblock / columns);
    state.Set(state.kNextColumn, next % columns);
    state.Set(state.kNextRow, next / columns);
    state.Set(state.kId, slice.id);
    state.Set(state.kIsLast, isLast);
    // The tail is the end codes that Write inserts after the last slice, so both ask
    // InsertsEndCodes.
    state.Set(state.kHasTail, isLast && InsertsEndCodes(parameters) &&
                                  !context_.device.IsSet(EAdapterFlag::NoSecondLevelVideoBatches));

    const ERateMethod method = picture.sequence->rateMethod;
    // Only the last pass may panic, as no later one could make the picture smaller.
    state.Set(state.kPanics, context_.setup.settings.panicsOnOverflow && pass.isLast &&
                                 method != ERateMethod::Average &&
                                 method != ERateMethod::Conference);
    // True only for the slice that starts the picture, so the counter runs on across the others.
    state.Set(state.kResetsRateCounter, slice.firstMacroblock == 0);
    // The first pass has index 0 and runs without rate control even if the picture asks for it.
    state.Set(state.kControlsRate, picture.controlsRate && pass.index > 0);
    state.Set(state.kRounding, context_.setup.caps.IsVorn6() ? 0 : kRounding);
    return state;
}

} // namespace Media
