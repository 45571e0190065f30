#include "media/decode/engine/engine_decoder.h"

#include "dovr3d/base/rounding.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

// The longest form of what every picture has: header, pipe, status and padding.
constexpr uint32_t kCommonBytes = 1024;
constexpr uint32_t kCommonPatches = 74;

EVideoCodec GetCodec(ECodecStandard standard) {
    return standard == ECodecStandard::Mpeg2 ? EVideoCodec::Mpeg2
           : standard == ECodecStandard::Vc1 ? EVideoCodec::Vc1
                                             : EVideoCodec::Avc;
}

// Where a row of a column lies in Y tiles: 32 rows of 128 bytes, in columns of 16.
uint32_t GetTiledOffset(uint32_t row, uint32_t column, uint32_t pitch) {
    return (row / 32 * pitch + column) * 32 + row % 32 * 16;
}

} // namespace

HRESULT CEngineDecoder::Initialize() {
    if (const HRESULT result = UseGpuContext(kVideoSlot, kVideoEngine); result < 0)
        return result;
    CMediaDevice& device = setup_.device;
    // The parser of VC-1 wants room for each macroblock of the picture.
    const uint32_t vc1Bytes =
        setup_.type == ECodecType::Vc1Vld ? setup_.GetMaxMacroblocks() * 64 : 0;
    if (deblockingRowStore_.CreateCodecBuffer(device, setup_.GetMaxMacroblocks() * 384) < 0 ||
        mpcRowStore_.CreateCodecBuffer(device, std::max(setup_.widthInMbs * 128, vc1Bytes)) < 0 ||
        (setup_.reportsStatus && !statusRing_.Allocate(device)))
        return E_INVALIDARG;
    return CreateSemaphores(
        setup_.type == ECodecType::Vc1Vld || (setup_.standard == ECodecStandard::Mpeg2 &&
                                                 setup_.IsSet(EAdapterFlag::PartialMpeg2Pictures)));
}

void CEngineDecoder::GetDecodeStatus(std::span<uint8_t> entries) {
    statusRing_.Query(entries, dialect_.isVorn6);
}

bool CEngineDecoder::BeginPicture(
    CVideoCommands& commands, const SPicture& picture, uint32_t bytes, uint32_t patches) {
    BeginWorkload(picture.coding);
    return OpenPictureBatch(commands, picture, bytes, patches);
}

bool CEngineDecoder::OpenPictureBatch(
    CVideoCommands& commands, const SPicture& picture, uint32_t bytes, uint32_t patches) {
    if (!commands.EnsureSpace(bytes + kCommonBytes,
            dialect_.usesPatches ? patches + kCommonPatches : 0, 0, setup_.batchFlags))
        return false;
    return AcquireTarget(picture, kVideoSlot) && commands.WriteHeader(0, setup_.batchFlags);
}

CEngineDecoder::SPipeCommands CEngineDecoder::DescribePipe(CVideoCommands& commands,
    const SPicture& picture, const SDataBuffer& data, const MediaOsSurface& target) const {
    using enum EDecodeBuffer;
    const bool isBitstream = setup_.level == EDecodeLevel::Bitstream;
    SPipeCommands pipe{dialect_.MakePipeMode(),
        {dialect_.isVorn6, picture.codedWidth, picture.codedHeight, target.pitch, target.height},
        dialect_.MakePipeBuffers(), {}};

    PipeMode& mode = pipe.mode;
    mode.Set(mode.kCodec, GetCodec(setup_.standard));
    mode.Set(
        picture.hasInLoopDeblocking ? mode.kWritesAfterDeblocking : mode.kWritesBeforeDeblocking,
        true);
    mode.Set(mode.kInverseTransformOnly, !isBitstream);
    mode.Set(mode.kLongFormat, !dialect_.isVorn6 && !setup_.usesShortSlices);
    mode.SetOutputLink({});
    mode.Set(
        mode.kVorn6ClockGating, dialect_.isVorn6 && setup_.IsSet(EAdapterFlag::VideoClockGating));
    mode.Set(mode.kReportsErrors, true);

    pipe.buffers[PipeBuffers::kBeforeDeblocking] = commands.Written(target);
    if (picture.hasInLoopDeblocking)
        pipe.buffers[PipeBuffers::kAfterDeblocking] = commands.Written(target);
    pipe.buffers[PipeBuffers::kDeblockingRowStore] = commands.Written(deblockingRowStore_);
    for (uint32_t address = 0; address < PipeBuffers::kAddresses.count; ++address) {
        const EDecodeBuffer kind = address == PipeBuffers::kMacroblockStatus
                                       ? MacroblockStatus
                                       : std::min(EDecodeBuffer{address}, ReferencePicture);
        pipe.buffers.SetCacheControl(address, setup_.GetCacheControl(kind));
    }

    const uint32_t base = isBitstream ? IndirectBases::kBitstream : IndirectBases::kCoefficients;
    pipe.bases[base] = commands.Read(data.resource);
    pipe.bases.SetBound(base, data.size);
    pipe.bases.SetCacheControl(IndirectBases::kBitstream, setup_.GetCacheControl(Bitstream));
    pipe.bases.SetCacheControl(IndirectBases::kVectors, setup_.GetCacheControl(Vectors));
    pipe.bases.SetCacheControl(IndirectBases::kCoefficients, setup_.GetCacheControl(Coefficients));
    pipe.bases.SetCacheControl(
        IndirectBases::kEncodedBitstream, setup_.GetCacheControl(EncodedBitstream));
    return pipe;
}

WithAddresses<BitstreamBuffers> CEngineDecoder::DescribeBitstreamBuffers(
    CVideoCommands& commands) const {
    using enum EDecodeBuffer;
    WithAddresses<BitstreamBuffers> buffers;
    buffers[buffers.kMpcRowStore] = commands.Scratch(mpcRowStore_);
    buffers.SetCacheControl(buffers.kMpcRowStore, setup_.GetCacheControl(MpcRowStore));
    buffers.SetCacheControl(buffers.kMprRowStore, setup_.GetCacheControl(MprRowStore));
    buffers.SetCacheControl(buffers.kBitplanes, setup_.GetCacheControl(Bitplanes));
    return buffers;
}

void CEngineDecoder::WritePipe(CVideoCommands& commands, const SPipeCommands& pipe) const {
    commands.WriteFlush(true);
    commands.Write(pipe.mode, pipe.surface);
    statusRing_.WriteStart(commands);
    commands.WriteAddressed(pipe.buffers);
    commands.WriteAddressed(pipe.bases);
}

HRESULT CEngineDecoder::FinishPicture(CVideoCommands& commands, const SDecodeStatus& status) {
    statusRing_.WriteEnd(commands, status);
    return SubmitPicture(commands);
}

HRESULT CEngineDecoder::SubmitPicture(CVideoCommands& commands) {
    if (commands.Submit() < 0)
        return E_OUTOFMEMORY;
    // The picture has been submitted, so a fence that can't be is no failure: the next picture's
    // fence tells of this one, too.
    statusRing_.SubmitFence(commands, setup_.batchFlags);
    return S_OK;
}

void CEngineDecoder::CopyBuffer(CVideoCommands& commands, const MediaOsResource& source,
    const MediaOsResource& destination, uint32_t size) {
    if (size > std::min(source.GetSize(), destination.GetSize()))
        commands.Fail();
    commands.WriteFlush();
    commands.WriteCopyBases(source, size, destination);
    commands.WriteCopy(size);
    commands.WriteFlush();
}

bool CEngineDecoder::CopyFieldSurface(CVideoCommands& commands, const MediaOsSurface& source,
    const MediaOsSurface& destination, uint32_t height) {
    const uint32_t pitch = source.pitch;
    const uint32_t rows = Dovr3D::AlignUp(height, 16);
    // The chroma's first sixteen rows share their tiles with the luma, and go column by column.
    const uint32_t restSize = (rows / 2 + 15) / 32 * 32 * pitch;
    const uint32_t sourceRest = (source.height + 16) * pitch;
    const uint32_t destinationRest = (destination.height + 16) * pitch;
    if (!HasOddHeight(source) || !HasOddHeight(destination) || destination.pitch != pitch ||
        sourceRest + restSize > source.GetSize() ||
        destinationRest + restSize > destination.GetSize() ||
        !commands.EnsureSpace(pitch / 16 * Copy::kBytes + kCommonBytes, 0, 0, setup_.batchFlags))
        return false;

    TagExtraWork(EExtraWork::FieldCopy);
    commands.WriteHeader(0, setup_.batchFlags);
    commands.WriteFlush();
    commands.WriteCopyBases(source, sourceRest + restSize, destination);
    commands.WriteCopy(Dovr3D::AlignUp(rows, 32) * pitch);
    for (uint32_t column = 0; column < pitch; column += 16) {
        commands.WriteCopy(16 * 16, GetTiledOffset(source.height, column, pitch),
            GetTiledOffset(destination.height, column, pitch));
    }
    commands.WriteCopy(restSize, sourceRest, destinationRest);
    commands.WriteFlush();
    return commands.Submit() >= 0;
}

} // namespace Media
