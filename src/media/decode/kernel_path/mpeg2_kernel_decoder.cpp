/*
 * Decodes an MPEG-2 picture by writing an object for each slice or macroblock, on which a kernel
 * then works. The parse methods store the picture and its matrices; DecodePicture writes the state
 * buffer and the opening commands, then fills the batch of objects to which those commands jump,
 * and submits. At the bitstream level the objects are slices, and the state also carries header
 * fields and matrices; at the other levels they are macroblocks. An object names its kernel by the
 * number of a descriptor, so SelectDescriptor and MakeDescriptors must agree on their order.
 */
#include "media/decode/kernel_path/mpeg2_kernel_decoder.h"

#include "media/decode/mpeg2/macroblocks.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL::Vorn5;

namespace {

// A macroblock whose record doesn't decide takes the descriptor of the macroblock before.
uint32_t SelectDescriptor(const SPicture& picture, const DXVA_MBctrl_I& record, uint32_t last) {
    const uint32_t type = record.GetMotionType();
    // Descriptor 0 is the intra one in every kind of picture.
    if (picture.IsIntra() || record.wMBtype & record.kIntra)
        return 0;
    // Type 3 is dual prime, which only P pictures have; there it passes through below as
    // descriptor 3.
    if (type == 0 || (type == 3 && picture.IsBidirectional()))
        return last;
    if (!picture.IsBidirectional() || !(record.wMBtype & record.kBackward))
        return type;
    // The type is 1 or 2 here, so backward prediction alone gives 4 or 5, and both directions give
    // 6 or 7.
    return (record.wMBtype & record.kForward ? 5 : 3) + type;
}

// The kernels of motion compensation know no macroblock without motion.
void MakeStillMacroblockForward(const SPicture& picture, DXVA_MBctrl_I& record) {
    // Bits 8 and 9 are the motion type. It becomes the one that predicts the whole picture
    // structure at once: 1 in a field, 2 in a frame.
    if (!picture.IsIntra() &&
        !(record.wMBtype & (record.kIntra | record.kForward | record.kBackward)))
        record.wMBtype =
            (record.wMBtype & ~0x300) | (picture.IsField() ? 0x100 : 0x200) | record.kForward;
}

} // namespace

HRESULT CMpeg2KernelDecoder::Initialize() {
    // The order is that of the decode levels, which count from 1 here.
    constexpr uint32_t kObjectSizes[] = {
        Mpeg2MoCompObject::kBytes, Mpeg2IdctObject::kBytes, Mpeg2SliceObject::kBytes};
    if (setup_.level == EDecodeLevel::Bitstream && !slices_.Allocate(setup_))
        return E_INVALIDARG;
    return InitializeKernels(kObjectSizes[uint32_t(setup_.level) - 1]);
}

bool CMpeg2KernelDecoder::ParsePictureParameters(const CRecordBuffer& buffer) {
    const auto* parameters = buffer.GetRecord<DXVA_PictureParameters>();
    return parameters && parser_.Parse(*parameters, renderTarget_, {}, picture_);
}

bool CMpeg2KernelDecoder::ParseMatrices(const CRecordBuffer& buffer) {
    return matrices_.Load(buffer.GetRecord<DXVA_QmatrixData>());
}

// The parser and the last picture can each refer to the surface, so both have to let go of it.
void CMpeg2KernelDecoder::ForgetSurface(const D3d::D3DRESOURCE& resource) {
    parser_.Forget(resource);
    picture_.Forget(resource);
}

CKernelDecoder::SDescriptors CMpeg2KernelDecoder::MakeDescriptors() const {
    // There is one kernel descriptor for intra macroblocks, three for forward ones and four for the
    // others. The kernels for frame pictures come before those for field pictures.
    constexpr uint32_t kCount = 8;
    const bool isBitstream = setup_.level == EDecodeLevel::Bitstream;
    // A register has 32 bytes, so 16 of them span 512. In the bitstream case descriptor 0 reads
    // from byte 0 and the others from byte 512. WriteState relies on that: it puts one matrix at
    // 352 and the other at 512 + 352 = 864, so that each kernel finds its own at the same place.
    const uint32_t constants = isBitstream                                      ? 16
                               : setup_.level == EDecodeLevel::InverseTransform ? 9
                                                                                : 0;
    SDescriptors descriptors{};
    // Frame pictures take kernels 1 to 8, field pictures 9 to 16. A P picture fills four
    // descriptors; the others stay zeroed.
    for (uint32_t i = 0; i < (picture_.IsIntra() ? 1 : picture_.IsPredicted() ? 4 : kCount); ++i)
        descriptors[i] = Describe(
            1 + picture_.IsField() * kCount + i, constants, isBitstream && i ? constants : 0);
    if (isBitstream && !picture_.IsField() && setup_.IsSet(EAdapterFlag::SwapMpeg2Descriptors)) {
        // Motion types 1 and 2 change places for forward, backward and bidirectional prediction
        // alike. Descriptors 0 and 3 have no partner.
        for (const uint32_t i : {1, 4, 6})
            std::swap(descriptors[i], descriptors[i + 1]);
        // The same eight are repeated as descriptors 8 to 15.
        std::copy_n(descriptors.begin(), kCount, descriptors.begin() + kCount);
    }
    return descriptors;
}

bool CMpeg2KernelDecoder::WriteState() const {
    const CResourceLock state(GetStateBuffer(), D3d::kLockWriteOnly);
    const bool isBitstream = setup_.level == EDecodeLevel::Bitstream;
    DecodeFrontEnd frontEnd =
        MakeFrontEnd(isBitstream                                      ? EFrontEndMode::Mpeg2Vld
                     : setup_.level == EDecodeLevel::InverseTransform ? EFrontEndMode::Mpeg2Idct
                                                                      : EFrontEndMode::Plain);
    if (isBitstream) {
        frontEnd.Set(frontEnd.kHasCodecState, setup_.IsSet(EAdapterFlag::Mpeg2FrontEndScoreboard));
        const uint32_t extension = picture_.parameters.wBitstreamPCEelements;
        Mpeg2CodecState codec;
        // The first code is in the highest digit: 0x1234 gives 1, 2, 3 and 4 for `which` from 0 to
        // 3. Set has to drop the higher bits that the shift leaves.
        for (uint32_t which = 0; which < 4; ++which)
            codec.Set(codec.FCode(which), picture_.parameters.wBitstreamFcodes >> (12 - 4 * which));
        // These are the top two bits: 0x8000 gives 2, which in MPEG-2 means a precision of 10
        // bits.
        codec.Set(codec.kIntraDcPrecision, extension >> 14);
        codec.Set(codec.kStructure, uint32_t(picture_.structure));
        codec.Set(codec.kTopFieldFirst, picture_.IsTopFieldFirst());
        codec.Set(codec.kCodingFlags, extension >> 6);
        codec.Set(codec.kCodingType, uint32_t(picture_.coding));
        // Read from the lowest digit, the map for frames is 0, 2, 1, 3, 5, 4, 7, 6. It exchanges
        // the same pairs as the swap in MakeDescriptors; the map for fields exchanges none.
        codec.Set(codec.kDescriptorMap, picture_.IsField() ? 0x76543210 : 0x67453120);
        Put(state, CStateBuffers::kCodecState, codec);
        Put(state, CStateBuffers::kConstants + 352, matrices_.values[0]);
        Put(state, CStateBuffers::kConstants + 864, matrices_.values[1]);
    }
    return Put(state, CStateBuffers::kFrontEnd, frontEnd) &&
           Put(state, CStateBuffers::kDescriptors, MakeDescriptors());
}

void CMpeg2KernelDecoder::WriteSlices(CBatchWriter& batch, uint32_t dataAllocation) const {
    for (const SMpeg2Slice& slice : slices_.GetGoodSlices()) {
        Mpeg2SliceObject object;
        object.Set(object.kDataSize, slice.size);
        object.Set(object.kDataStart, slice.start);
        // Addresses count along the rows: with 45 macroblocks in each, 95 is column 5 of row 2.
        object.Set(object.kColumn, slice.address % picture_.widthInMbs);
        object.Set(object.kRow, slice.address / picture_.widthInMbs);
        object.Set(object.kMacroblockCount, slice.macroblockCount);
        object.Set(object.kFirstBit, slice.firstBit);
        object.Set(object.kQuantiserScaleCode, slice.quantiserScaleCode);
        WritePrefetch(batch, dataAllocation, slice.start, slice.size);
        batch.Write(object);
    }
}

// The type of the object also settles the form of the data: residuals for Mpeg2MoCompObject,
// coefficients otherwise.
template <class Object>
void CMpeg2KernelDecoder::WriteMacroblocks(
    CBatchWriter& batch, const SCompressedBuffers& buffers, uint32_t dataAllocation) const {
    constexpr bool kHasResiduals = std::is_same_v<Object, Mpeg2MoCompObject>;
    const bool isIntra = picture_.IsIntra();
    const CMpeg2Macroblocks macroblocks(picture_, buffers.macroblocks);
    // One object serves all records, so a field that isn't set again keeps its value.
    // SelectDescriptor builds on that: it is handed the descriptor of the macroblock before.
    Object object;
    object.Set(object.kStructure, uint32_t(picture_.structure));
    object.Set(object.kCodingType, uint32_t(picture_.coding));
    object.Set(object.kSecondField, picture_.isSecondField);
    for (uint32_t index = 0; index < macroblocks.GetCount() && batch.Fits(); ++index) {
        for (uint32_t which = 0; const uint32_t vector : macroblocks.GetVectors(index))
            object.Set(object.Vector(which++), vector);
        // This changes the record where it lies, so it must come before the copy below, from which
        // the descriptor and the motion type are taken.
        if (kHasResiduals)
            MakeStillMacroblockForward(picture_, macroblocks[index]);
        const DXVA_MBctrl_I record = macroblocks[index];
        const uint32_t skips = isIntra ? 0 : record.GetSkipCount();
        // The residuals of an intra picture have 8 bits, others 16.
        const uint32_t size = kHasResiduals
                                  ? std::popcount(record.GetCodedBlocks()) * (isIntra ? 64 : 128)
                                  : macroblocks.GetCoefficientBytes(record);
        // A record stands for its own address and the skipped ones after it, so the last of these
        // must be in the picture, too. The offset matters only if there is data. One bad record
        // fails the whole batch.
        if (record.wMBaddress + skips >= picture_.GetMacroblockCount() ||
            (size && !buffers.data.Contains(record.GetDataOffset(), size)))
            return batch.Fail();

        object.Set(
            object.kDescriptor, SelectDescriptor(picture_, record, object.Get(object.kDescriptor)));
        object.Set(object.kDataSize, size);
        object.Set(object.kDataStart, record.GetDataOffset());
        object.Set(object.kFieldTransform, record.wMBtype & record.kFieldResidual);
        // The objects of a run differ only in their place. Coded blocks would add the same
        // residuals to each of them, so a run announces none.
        object.Set(
            object.kCodedBlocks, skips || (kHasResiduals && isIntra) ? 0 : record.GetCodedBlocks());
        if constexpr (kHasResiduals) {
            object.Set(object.kIntraPicture, isIntra);
            object.Set(object.kResidualStart, record.GetDataOffset());
        }
        if (!isIntra) {
            object.Set(object.kPrediction, record.wMBtype);
            object.Set(object.kMotionType, record.GetMotionType());
            object.Set(object.kFieldSelects, record.GetFieldSelects());
        }
        // Once for the record is enough, since the objects of a run share its data.
        WritePrefetch(batch, dataAllocation, record.GetDataOffset(), size);
        // With 45 columns, address 44 and 2 skips give column 44 of row 0, then columns 0 and 1 of
        // row 1.
        for (uint32_t address = record.wMBaddress; address <= record.wMBaddress + skips;
             ++address) {
            object.Set(object.kColumn, address % picture_.widthInMbs);
            object.Set(object.kRow, address / picture_.widthInMbs);
            batch.Write(object);
        }
    }
}

HRESULT CMpeg2KernelDecoder::DecodePicture(const SCompressedBuffers& buffers) {
    const bool isBitstream = setup_.level == EDecodeLevel::Bitstream;
    // Slices are read before anything is acquired or written, so unusable input leaves nothing to
    // undo.
    if (const HRESULT result = isBitstream ? slices_.Read(setup_, picture_, buffers) : S_OK;
        result < 0)
        return result;
    BeginWorkload(picture_.coding);
    if (!AcquireTarget(picture_, kernelSlot_))
        return E_OUTOFMEMORY;
    CVideoCommands commands = OpenKernelCommands();
    if (!WriteState() || !BeginBatch(commands))
        return E_OUTOFMEMORY;
    CSurfaceTable surfaces(picture_, states_.HasInterleavedChroma());
    WritePictureCommands(commands, DescribeMpegPicture(picture_, surfaces, buffers.data.resource));
    // The batch is filled only after this jump to it is written. That works because the GPU gets
    // the commands no earlier than in FinishPicture.
    commands.Write(JumpToBatch(commands.AddResource(batches_.Get(), false)));
    {
        const uint32_t data = commands.AddResource(buffers.data.resource, false);
        CBatchWriter batch(batches_.Get());
        if (isBitstream)
            WriteSlices(batch, data);
        else if (setup_.level == EDecodeLevel::InverseTransform)
            WriteMacroblocks<Mpeg2IdctObject>(batch, buffers, data);
        else
            WriteMacroblocks<Mpeg2MoCompObject>(batch, buffers, data);
        // The methods above return nothing, so a batch that failed in them has to be noticed here,
        // before the submission.
        if (!WriteBatchEnd(batch))
            return E_OUTOFMEMORY;
    }
    return FinishPicture(commands);
}

} // namespace Media
