/*
 * Decodes AVC pictures by starting media kernels on the graphics processor, from the application's
 * macroblock records or from what the bitstream engine has parsed. Initialize writes the lasting
 * state into the state buffers, and DecodePicture rewrites the part that changes with the picture.
 * It then fills a batch with macroblock objects and writes commands that set up surfaces and state
 * and jump into that batch. Deblocking comes after a submit. State and commands share the numbers
 * of surfaces, descriptors and tables, so both sides must change together.
 */
#include "media/decode/kernel_path/avc_kernel_decoder.h"

#include "media/hw/common/wavefront.h"
#include "services/adapter_flag.h"
#include "surface_layout/resource_flags.h"

namespace Media {

using namespace V6HDL::Vorn5;
using enum EAdapterFlag;

namespace {

// Numbers of surfaces: the target has two planes, then come the luma of the references, their
// chroma, and the others below.
constexpr uint8_t kFirstReference = 2;
// This number and the next must stay clear of those in kPictureSurfaces, or their entries would
// replace a reference's plane.
constexpr uint8_t kObjectBatch = 35;
constexpr uint8_t kDeblockingData = 36;
constexpr auto kPictureSurfaces = [] {
    std::array<uint8_t, kFirstReference + 2 * kAvcFrameStoreCount> numbers{};
    for (uint8_t number = 0; number < numbers.size(); ++number)
        numbers[number] = number;
    return numbers;
}();
// The tables' places are used twice: in the descriptors that WriteLastingState makes, and in
// WriteTable when the pass runs. Both must name the same place.
constexpr uint32_t kDependencyTable = 5;
constexpr uint32_t kDeblockingTable = 6;

// Numbers of kernel descriptors. The one behind kOrderDescriptor does the same work for frames with
// macroblock pairs.
constexpr uint32_t kOrderDescriptor = 16;
// Twelve descriptors start here, 18 to 29, four for each of the three modes in Deblock.
constexpr uint32_t kDeblockingDescriptor = 18;

// Places in the state buffer.
constexpr uint32_t kSecondFrontEnd = 1152;
// WriteLastingState puts 15 words, 60 bytes, at kConstants. The values that WriteState rewrites
// for a picture lie behind them, so neither writer disturbs the other.
constexpr uint32_t kWeightConstant = CStateBuffers::kConstants + 64;
constexpr uint32_t kDependencyConstants = CStateBuffers::kConstants + 128;

} // namespace

HRESULT CAvcKernelDecoder::Initialize() {
    const bool hasResiduals = setup_.level == EDecodeLevel::MotionCompensation;
    // Nothing is allocated for such streams, so DecodePicture has to return before it touches any
    // buffer.
    if (setup_.HasSeveralViews())
        return S_OK;
    // The size is that of the objects which WriteMacroblocks puts into the batch. It is chosen by
    // level here and by setup_.type there, so the two must agree.
    if (const HRESULT result =
            InitializeKernels(hasResiduals ? AvcMoCompObject::kBytes : AvcIdctObject::kBytes);
        result < 0)
        return result;
    const auto create = [&](COwnedSurface& buffer, uint32_t size, uint32_t alignment = 0) {
        return buffer.CreateCodecBuffer(setup_.device, size, 0, alignment) >= 0;
    };
    const uint32_t macroblocks = setup_.GetMaxMacroblocks();
    // Just one of the two is allocated: order_ stays empty with the bitstream engine, and
    // WriteMacroblocks must not run then.
    bool isReady = UsesBitstreamEngine() ? slices_.Allocate(setup_) : order_.Allocate(macroblocks);
    // Failures are gathered in isReady instead of ending the loop. For 8160 macroblocks the
    // residuals of one frame take 16,711,680 bytes and the deblocking data 1,044,480.
    for (uint32_t frame = 0; frame < kFrameCount; ++frame) {
        isReady &= WriteLastingState(states_[frame]);
        if (UsesBitstreamEngine())
            isReady &= create(parsed_[frame].residuals, macroblocks * 2048) &&
                       create(parsed_[frame].deblockingData, macroblocks * 128);
    }
    if (UsesBitstreamEngine()) {
        // The row store grows with the width alone: 120 macroblocks take 23,040 bytes. A vector
        // slot depends on the height, rounded up to a multiple of four macroblocks: 68 rows give
        // 557,056 bytes.
        isReady &=
            create(rowStore_, setup_.widthInMbs * 192,
                setup_.IsSet(AlignAvcRowStore) ? SarqAlignmentRequest::k32KiB : 0) &&
            create(directVectors_, (kAvcVectorSlotCount + 1) * GetVectorSlotSize(),
                setup_.IsSet(AlignAvcDirectVectors) ? SarqAlignmentRequest::k32KiBAlternative : 0);
    }
    return isReady ? S_OK : E_INVALIDARG;
}

bool CAvcKernelDecoder::ParsePictureParameters(const CRecordBuffer& buffer) {
    const auto* parameters = buffer.GetRecord<DXVA_PicParams_H264_Common>();
    return parameters && parser_.Parse(*parameters, renderTarget_);
}

bool CAvcKernelDecoder::ParseMatrices(const CRecordBuffer& buffer) {
    return lists_.Load(buffer.GetRecord<DXVA_Qmatrix_H264>());
}

// Runs once for the state buffer of each frame, since nothing written here depends on the picture.
// WriteState later fills other places of the same buffers.
bool CAvcKernelDecoder::WriteLastingState(const MediaOsResource& buffer) const {
    SDescriptors descriptors{};
    // Descriptors 0 to 3 serve intra macroblocks: 16x16 prediction, 8x8 transform, the other
    // predicted blocks, and PCM. MakeObject picks them by these numbers, and the codec state lists
    // them as 0x3210.
    for (uint32_t i = 0; i < 4; ++i)
        descriptors[i] = Describe(1 + i, 2);
    // Descriptors 4, 5 and 6 serve inter macroblocks of plain frames, of field pictures and of
    // frames with macroblock pairs.
    for (uint32_t i = 4; i < 7; ++i)
        descriptors[i] = Describe(1 + i, setup_.IsSet(NoAvcWeight128) ? 2 : 0, 2);
    // Without the hardware scoreboard these kernels work on the object batch, which they reach
    // through the table that WriteDependencyPass writes. With the scoreboard they get no such
    // table.
    for (const uint32_t i : {0, 1}) {
        MediaDescriptor& order = descriptors[kOrderDescriptor + i];
        order =
            setup_.hasAvcHwScoreboard ? Describe(8 + i) : Describe(8 + i, 1, 0, kDependencyTable);
        if (setup_.hasAvcHwScoreboard)
            order.Set(order.kRegisterBlocks, 4);
    }
    for (uint32_t i = 0; i < 12; ++i)
        descriptors[kDeblockingDescriptor + i] = Describe(10 + i, 0, 0, kDeblockingTable);
    descriptors[AvcIdctObject::kLeading] = Describe(23);
    descriptors[AvcIdctObject::kFiller] = Describe(22);

    // Behind their table the kernels' file tells where the routines for intra prediction lie.
    const auto told = [&](uint32_t word) {
        // Word 0 holds the index from which the told words are counted. It is widened before the
        // addition so that a large value can't wrap around.
        return states_.GetKernelWord(uint64_t{states_.GetKernelWord(0)} + word);
    };
    // Words 3 and 6 give just their low byte, and the upper half is fixed here: 0x1234 as word 3
    // becomes 0xFFFC0034.
    const uint32_t constants[] = {told(1), told(2), (told(3) & 0xFF) | 0xFFFC0000, told(4), told(5),
        (told(6) & 0xFF) | 0x00010000, told(7), told(8), 0xFCFBFAF9, 0x00FFFEFD, 0x04030201,
        0x08070605, 0x18100800, 0x00020406, told(9)};
    const CResourceLock state(buffer, D3d::kLockWriteOnly);
    return Put(state, CStateBuffers::kDescriptors, descriptors) &&
           Put(state, CStateBuffers::kConstants, constants);
}

bool CAvcKernelDecoder::WriteState(std::optional<int8_t> weight128) const {
    constexpr uint32_t kNoSubstitute = 0x10000;
    constexpr uint32_t kDependencyMasks[] = {
        0x08040201, 16, 0x08000210, 0, 0x08040201, 0x08040210, 0x01000010, 0x08040200};
    const bool hasScoreboard = setup_.hasAvcHwScoreboard;
    DecodeFrontEnd frontEnd = MakeFrontEnd(
        setup_.type == ECodecType::AvcMoComp ? EFrontEndMode::AvcMoComp : EFrontEndMode::AvcIdct);
    frontEnd.Set(frontEnd.kHasCodecState, true);
    // The copy is taken before kScoreboard is set, so with the hardware scoreboard the second
    // front end differs from the first in that field alone. Moving the next line up would make
    // them equal.
    const DecodeFrontEnd second = hasScoreboard ? frontEnd : MakeFrontEnd(EFrontEndMode::Plain);
    frontEnd.Set(frontEnd.kScoreboard, true);

    // Tells what the threads are handed: residuals, and for inter pictures vectors and weights.
    const bool isWeighted =
        picture_.parameters.weighted_pred_flag() || picture_.parameters.weighted_bipred_idc();
    // The intra test comes first because an intra picture's parameters may still have a weighting
    // flag set. Any weighted_bipred_idc other than 0 counts as weighted.
    const uint32_t delivery = picture_.IsIntra() ? 0x04300000
                              : isWeighted       ? 0x07300406
                                                 : 0x05300406;
    // Tells the descriptor for each kind of macroblock: there are four for intra macroblocks, and
    // one for all others.
    const uint32_t inter = 0x11111111 * (picture_.IsField() ? 5 : picture_.IsMbaff() ? 6 : 4);
    // Each hexadecimal digit names a descriptor. For a field picture inter is 0x55555555; the
    // shift drops its upper half, and the third word becomes 0x55553210 with the four intra
    // descriptors at the bottom. These digits must match the choice in MakeObject.
    const uint32_t codec[] = {
        0, delivery, inter << 16 | 0x3210, inter, hasScoreboard ? 0x000000FFu : 0x800000FFu};

    const CResourceLock state(GetStateBuffer(), D3d::kLockWriteOnly);
    // The weight goes in as an unsigned byte, so -128 is stored as 0x80. The value for no
    // substitute, 0x10000, lies outside a byte and can't be mistaken for a weight.
    if (setup_.IsSet(NoAvcWeight128))
        Put(state, kWeightConstant, weight128 ? uint8_t(*weight128) : kNoSubstitute);
    // The condition is the one under which DecodePicture runs WriteDependencyPass, which points
    // its constants here.
    if (!hasScoreboard && UsesBitstreamEngine())
        Put(state, kDependencyConstants, kDependencyMasks);
    return Put(state, CStateBuffers::kFrontEnd, frontEnd) &&
           Put(state, CStateBuffers::kCodecState, codec) && Put(state, kSecondFrontEnd, second);
}

CKernelDecoder::SPictureStart CAvcKernelDecoder::DescribeSurfaces(
    CSurfaceTable& surfaces, const MediaOsResource& data) const {
    surfaces.SetTarget(0, picture_.target);
    // The states follow the used entries of the binding table, which are in the order of frame
    // stores.
    const uint32_t count =
        kAvcFrameStoreCount - std::ranges::count(picture_.references, SAvcPicture::kNoReference);
    // States are packed without gaps, all luma planes before all chroma planes. With three
    // references the luma gets numbers 2 to 4 and the chroma 5 to 7, since count is added to the
    // luma's number.
    uint32_t next = kFirstReference;
    // Bits 0 and 1 stand for the two planes of the target, which are present in every picture.
    uint64_t used = 3;
    for (uint32_t frameStore = 0; frameStore < kAvcFrameStoreCount; ++frameStore) {
        for (uint32_t position = 0; position < kAvcFrameStoreCount; ++position) {
            const uint32_t index = picture_.references[position];
            if (index == SAvcPicture::kNoReference ||
                parser_.GetFrame(index).frameStore != frameStore)
                continue;
            surfaces.SetPlane(next, parser_.GetFrame(index).surface, 0);
            surfaces.SetPlane(count + next++, parser_.GetFrame(index).surface, 1);
            used |= (uint64_t{1} << kAvcFrameStoreCount | 1) << (kFirstReference + position);
        }
    }
    // The number of states covers the two planes of the target and of each reference: three
    // references make 2 * (3 + 1) = 8.
    return {surfaces, {.surfaces = kPictureSurfaces, .used = used}, 0, 2 * (count + 1), data};
}

// Lets kernel threads go over the object batch that the bitstream engine has filled, in place of
// the hardware scoreboard. It must come before the jump into that batch.
void CAvcKernelDecoder::WriteDependencyPass(
    CVideoCommands& commands, const SPictureStart& start) const {
    commands.Write(Flush());
    WriteBases(commands, &start.data);
    CSurfaceTable::WriteTable(
        commands, {.offsetInUnits = kDependencyTable, .surfaces = {&kObjectBatch, 1}});
    start.surfaces.WriteStates(commands, kObjectBatch);
    commands.Write(PointToDecodeState(0, kSecondFrontEnd));
    WriteUrbPartition(commands, true);
    WriteConstants(commands, kDependencyConstants, 1024);

    const uint32_t total = picture_.GetCodedMacroblocks();
    // There are no more groups than threads, and no more than macroblocks, so no group is empty.
    const uint32_t groups = std::min(total, setup_.caps.maxThreadsMinusOne + 1);
    AvcGroupObject object;
    object.Set(object.kDescriptor, kOrderDescriptor + picture_.IsMbaff());
    for (uint32_t group = 0; group < groups; ++group) {
        // The first total % groups groups take one macroblock more, which leaves neither gap nor
        // overlap. Ten macroblocks in four groups start at 0, 3, 6 and 8 and have 3, 3, 2 and 2.
        object.Set(object.kFirst, group * (total / groups) + std::min(group, total % groups));
        object.Set(object.kCount, total / groups + (group < total % groups));
        commands.Write(object);
    }
    // Separates the pass from the picture's commands, which run the very objects that these
    // threads work on.
    commands.Write(Flush());
}

void CAvcKernelDecoder::WriteJumpToMacroblocks(CVideoCommands& commands) const {
    if (setup_.hasAvcHwScoreboard) {
        ScoreboardObject object;
        object.Set(object.kAvcLastColumn, picture_.widthInMbs - 1);
        // With macroblock pairs a row is a row of pairs: 68 macroblock rows give 34, and the last
        // is 33.
        object.Set(object.kAvcLastRow, (picture_.pictureHeightInMbs >> picture_.IsMbaff()) - 1);
        object.Set(object.kAvcMacroblocks, picture_.GetCodedMacroblocks());
        // The same object goes out twice. The first time it is no root and names a deblocking
        // descriptor; the flush and the second front end follow before it is sent as root, so
        // kIsRoot must not be set earlier.
        if (setup_.IsSet(AvcScoreboardWarmUp)) {
            object.Set(object.kDescriptor, kDeblockingDescriptor);
            commands.Write(
                object, Flush(), PointToDecodeState(CStateBuffers::kCodecState, kSecondFrontEnd));
        }
        object.Set(object.kIsRoot, true);
        object.Set(object.kDescriptor, kOrderDescriptor + picture_.IsMbaff());
        commands.Write(object);
    }
    commands.Write(JumpToBatch(commands.AddResource(batches_.Get(), false)));
}

bool CAvcKernelDecoder::WriteMacroblocks(CAvcObjects& objects) {
    // The objects follow the wavefront's order and not that of the records. The span relies on the
    // picture having no more macroblocks than order_ was allocated for.
    const std::span order(order_.data(), picture_.GetCodedMacroblocks());
    (picture_.IsMbaff() ? CodecHal_WavefrontOrderMbaff : CodecHal_WavefrontOrder26)(
        picture_.widthInMbs, picture_.pictureHeightInMbs, order);
    CBatchWriter batch(batches_.Get());
    for (const uint32_t address : order) {
        if (setup_.type == ECodecType::AvcMoComp)
            batch.Write(objects.MakeMoCompObject(address));
        else
            batch.Write(objects.MakeIdctObject(address));
    }
    if (setup_.hasAvcHwScoreboard)
        batch.Write(Flush(Flush::kScoreboard | Flush::kStateCache));
    if (setup_.IsSet(AvcModeRegister))
        batch.Write(SetAvcMode(true));
    return WriteBatchEnd(batch);
}

bool CAvcKernelDecoder::Deblock(CVideoCommands& commands, const CSurfaceTable& surfaces) const {
    // The target is in the table twice, to read and to write.
    static constexpr uint8_t kSurfaces[] = {kDeblockingData, 0, 1, 0, 1};
    // The submit closes the decoding commands. The pass starts in a new batch, so it writes bases,
    // table, states and front end again.
    if (commands.Submit() < 0 || !BeginBatch(commands))
        return false;
    commands.Write(Flush());
    WriteBases(commands, nullptr);
    // Three of the five entries are marked as used, and the three states written below follow
    // their order: deblocking data, then the target's two planes. The last two entries repeat
    // surfaces 0 and 1.
    CSurfaceTable::WriteTable(
        commands, {.offsetInUnits = kDeblockingTable, .surfaces = kSurfaces, .used = 0x7});
    surfaces.WriteStates(commands, kDeblockingData);
    surfaces.WriteStates(commands, 0, 2);
    commands.Write(PointToDecodeState(0, CStateBuffers::kPassFrontEnd));
    WriteUrbPartition(commands, true);

    // Pairs are tested first and give 2, fields give 1 and plain frames 0. The descriptors thus
    // start at 26, 22 and 18.
    const uint32_t mode = picture_.IsMbaff() ? 2 : picture_.IsField();
    AvcDeblockingObject object;
    object.Set(object.kDescriptor, kDeblockingDescriptor + 4 * mode);
    object.Set(object.kColumns, picture_.widthInMbs);
    object.Set(object.kRows, picture_.pictureHeightInMbs >> picture_.IsMbaff());
    object.Set(object.kMode, mode);
    object.Set(object.kThreadLimit, setup_.caps.maxThreadsMinusOne + 5);
    object.Set(object.kMbaff, picture_.IsMbaff());
    object.Set(object.kBottomField, picture_.IsBottomField());
    return commands.Write(object);
}

HRESULT CAvcKernelDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    // Streams of several views are accepted and not decoded.
    if (setup_.HasSeveralViews())
        return S_OK;
    // DescribeSurfaces uses the surfaces of target and references without a check of its own, so
    // this test has to come before it.
    if (!parser_.HasSurfaces())
        return E_INVALIDARG;
    const bool isParsed = UsesBitstreamEngine();
    const bool deblocks = CodecHal_DecideAvcDeblocking(setup_, picture_, buffers);
    const uint32_t macroblocks = picture_.GetCodedMacroblocks();
    CAvcObjects objects(parser_, lists_, buffers, setup_.hasAvcHwScoreboard);
    // AreValid must pass before addSliceMode and WriteMacroblocks run, as both index records and
    // slices by numbers taken from the application's data.
    if (isParsed ? !slices_.Read(setup_, picture_, buffers) : !objects.AreValid(setup_.level))
        return E_INVALIDARG;
    const auto addSliceMode = [&](uint32_t address, uint8_t* added) {
        *added = objects.GetSlice(address).disable_deblocking_filter_idc;
    };
    // The application's records grow from 48 to 64 bytes, and the added part takes the slice's
    // deblocking mode. Macroblock 1 thus moves from byte 48 to byte 64, which is the spacing that
    // the surface below counts on.
    if (deblocks && !isParsed &&
        !ExpandDeblockingData(buffers.deblocking, macroblocks, 48, 64, addSliceMode))
        return E_INVALIDARG;

    const SParsedFrame& frame = parsed_[frameIndex_];
    CSurfaceTable surfaces(picture_, true);
    SPictureStart start =
        DescribeSurfaces(surfaces, isParsed ? frame.residuals : buffers.data.resource);
    surfaces.SetRows(kObjectBatch, batches_.Get(), 64, macroblocks, true);
    surfaces.SetWords(kDeblockingData,
        isParsed ? frame.deblockingData : buffers.deblocking.resource, macroblocks * 64 / 4);
    AvcIdctObject leading;
    leading.Set(leading.kDescriptor, leading.kLeading);
    if (setup_.hasAvcHwScoreboard)
        start.leadingObject = leading.words;

    BeginWorkload(isParsed ? GetPictureCoding(buffers.slices.GetRecords<DXVA_Slice_H264_Long>())
                           : picture_.coding);
    if (!AcquireTarget(picture_, kernelSlot_))
        return E_OUTOFMEMORY;
    CVideoCommands commands = OpenKernelCommands();
    // The order of evaluation matters: the state is written, the batch is begun, and then the
    // macroblock batch is filled. The commands written afterwards use all three, and a failure
    // stops before them.
    if (!WriteState(
            setup_.IsSet(NoAvcWeight128) ? slices_.ReplaceWeight128(picture_) : std::nullopt) ||
        !BeginBatch(commands) ||
        !(isParsed ? RunBitstream(buffers.data, deblocks) : WriteMacroblocks(objects)))
        return E_OUTOFMEMORY;
    // Objects made by MakeObject already carry their dependencies; those from the bitstream engine
    // need this pass when there is no hardware scoreboard.
    if (isParsed && !setup_.hasAvcHwScoreboard)
        WriteDependencyPass(commands, start);
    WritePictureCommands(commands, start);
    // If the engine found no good slice there are no macroblocks to run. The picture is still
    // finished and submitted.
    if (!isParsed || !slices_.GetGoodSlices().empty())
        WriteJumpToMacroblocks(commands);
    if ((deblocks && !Deblock(commands, surfaces)) || FinishPicture(commands) < 0)
        return E_OUTOFMEMORY;
    // Reached just when all went well, so the parser never counts a failed picture as submitted.
    parser_.NoteSubmitted();
    return S_OK;
}

} // namespace Media
