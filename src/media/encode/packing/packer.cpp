#include "media/encode/packing/packer.h"

#include <algorithm>

#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

// No less than what a pass takes beside the codec's commands.
constexpr uint32_t kFrameBytes = 1024;
constexpr uint32_t kFramePatches = 48;

// Places in the rate control's statistics.
constexpr uint32_t kStatisticsSize = 0;
constexpr uint32_t kStatisticsImageStatus = 16;

} // namespace

CPacker::CPacker(CEncodeContext& context)
    : context_(context), setup_(context.setup), dialect_(context.device, setup_.caps),
      registers_(dialect_.isVorn6 ? kVorn6PackingRegisters : kPackingRegisters) {
    dialect_.marksWrittenPatches = false;
    // Patch entries name the packer's buffers by the plain id. Only the narrow form of the direct
    // vectors' command has the id that decoders use for buffers.
    auto& ids = dialect_.patchIds.video;
    dialect_.packedDirectVectorsPatchId = dialect_.usesWideForms ? ids.plain : ids.buffers;
    ids.buffers = ids.plain;
    if (!dialect_.isVorn6) {
        dialect_.pipeModeSize = sizeof(PipeMode);
        dialect_.pipeBuffersSize = sizeof(PipeBuffers);
    }
}

HRESULT CPacker::Initialize() {
    const auto create = [&](COwnedSurface& buffer, uint32_t size) {
        return context_.CreateBuffer(buffer, size) >= 0;
    };
    const uint32_t columns = setup_.widthInMbs;
    bool isMade = (!setup_.IsAvc() || create(intraRowStore_, 64 * columns)) &&
                  create(deblockingRowStore_, 256 * columns) &&
                  create(bitstreamRowStore_, 128 * columns) && create(imageStatus_, 64);
    for (COwnedSurface& buffer : macroblockStatus_)
        isMade = isMade && create(buffer, 16 * columns * setup_.GetEvenRows());
    return isMade ? S_OK : E_OUTOFMEMORY;
}

HRESULT CPacker::MakeRoom(const SEncodePicture& picture) {
    const SPackingPlan& plan = picture.packing;
    context_.SetWorkloadTag(EEncodeStage::Packing, picture.type);
    CPackingCommands commands(context_, dialect_);
    return commands.EnsureSpace(plan.commandBytes + kFrameBytes,
               dialect_.usesPatches ? plan.patchCount + kFramePatches : 0, 0, {})
               ? S_OK
               : E_OUTOFMEMORY;
}

HRESULT CPacker::Pack(IEncodeCodec& codec, const SEncodePicture& picture) {
    const uint32_t lastPass = picture.packing.extraPasses;
    context_.device.workloadTag.submissionCount = 0;
    CPackingCommands commands(context_, dialect_);
    for (uint32_t pass = 0; pass <= lastPass; ++pass) {
        context_.BeginBatch(commands, EEncodeStage::Packing, picture.type);
        WritePass(commands, codec, picture, {pass, pass > 0 && pass == lastPass});
        if (commands.Submit() < 0)
            return E_OUTOFMEMORY;
    }
    statusTurn_ = (statusTurn_ + 1) % macroblockStatus_.size();
    return S_OK;
}

HRESULT CPacker::SubmitTag(const SEncodePicture& picture) {
    CPackingCommands commands(context_, dialect_);
    context_.BeginBatch(commands, EEncodeStage::Packing, picture.type);
    const CEncodeStatusRing& status = context_.status;
    commands.FlushAndStore(
        commands.Listed(status.GetBuffer(), status.GetTagOffset(picture.function)),
        status.GetTag());
    return commands.Submit() < 0 ? E_OUTOFMEMORY : S_OK;
}

void CPacker::WritePass(CPackingCommands& commands, IEncodeCodec& codec,
    const SEncodePicture& picture, SPackingPass pass) const {
    // Without a second level, a pass never comes back from its macroblocks, so the next pass stores
    // how it went.
    const bool returns = dialect_.marksSecondLevel;
    if (pass.index > 0) {
        if (!returns) {
            WriteImageStatus(commands);
            commands.Flush();
        }
        commands.EndUnlessSet(commands.Listed(imageStatus_));
    }
    const SAddress progress =
        InStatusRecord(commands, offsetof(SEncodeStatusRecord, packingProgress));
    commands.Flush();
    commands.Store(progress, SEncodeStatusRecord::kBegun);

    WritePipeMode(commands, picture, pass);
    const MediaOsSurface& source = picture.source;
    commands.Write(VideoSurface(dialect_.isVorn6, picture.size.GetWidth(), picture.size.GetHeight(),
        source.pitch, source.GetRow(source.uPlane)));
    WritePipeBuffers(commands, picture);
    WriteStreamBuffers(commands, picture);
    codec.WritePictureState(commands, picture, pass);
    codec.WriteSlices(commands, picture, pass);

    if (picture.packing.rateStatistics.IsLive())
        WriteRateStatistics(commands, picture.packing, pass);
    commands.Store(progress, SEncodeStatusRecord::kFinished);
    WritePassStatus(commands);
    if (returns && pass.index < picture.packing.extraPasses)
        WriteImageStatus(commands);
}

void CPacker::WritePipeMode(
    CPackingCommands& commands, const SEncodePicture& picture, SPackingPass pass) const {
    PipeMode mode = dialect_.MakePipeMode();
    mode.Set(mode.kCodec, setup_.IsAvc() ? EVideoCodec::Avc : EVideoCodec::Mpeg2);
    mode.Set(mode.kEncodes, true);
    mode.Set(mode.kWritesBeforeDeblocking, !picture.packing.deblocks);
    mode.Set(mode.kWritesAfterDeblocking, picture.packing.deblocks);
    mode.Set(mode.kStreamsOut, !pass.isLast);
    mode.Set(mode.kLongFormat, setup_.IsAvc());
    mode.Set(mode.kWithoutOutputLink, true);
    mode.Set(mode.kVorn6ClockGating, context_.device.IsSet(EAdapterFlag::VideoClockGating));
    mode.Set(mode.kReportsErrors, true);
    commands.Write(mode);
}

void CPacker::WritePipeBuffers(CPackingCommands& commands, const SEncodePicture& picture) const {
    WithAddresses<PipeBuffers> buffers;
    buffers.Set(buffers.kLength, dialect_.pipeBuffersSize / 4 - 2);
    buffers[PipeBuffers::kBeforeDeblocking] = buffers[PipeBuffers::kAfterDeblocking] =
        commands.Written(picture.reconstructed, picture.reconstructed.yPlane.offset);
    buffers[PipeBuffers::kOriginalPicture] =
        commands.Read(picture.source, picture.source.yPlane.offset);
    buffers[PipeBuffers::kStreamOut] = buffers[PipeBuffers::kMacroblockStatus] =
        commands.Listed(macroblockStatus_[statusTurn_]);
    if (setup_.IsAvc())
        buffers[PipeBuffers::kIntraRowStore] = commands.Scratch(intraRowStore_);
    buffers[PipeBuffers::kDeblockingRowStore] = commands.Written(deblockingRowStore_);
    for (uint32_t address = PipeBuffers::kReferences;
         const MediaOsSurface& reference : picture.packing.references) {
        if (reference.IsLive())
            buffers[address] = commands.Read(reference, reference.yPlane.offset);
        ++address;
    }
    commands.WriteAddressed(buffers);
}

void CPacker::WriteStreamBuffers(CPackingCommands& commands, const SEncodePicture& picture) const {
    WithAddresses<PackingIndirectBases> bases;
    bases[IndirectBases::kVectors] =
        commands.Read(picture.macroblockData, picture.packing.vectorOffset);
    bases.SetBound(IndirectBases::kVectors, setup_.GetMacroblockDataSize());
    bases[IndirectBases::kEncodedBitstream] = commands.Written(picture.bitstream);
    bases.SetBound(IndirectBases::kEncodedBitstream, picture.bitstream.GetSize());
    commands.WriteAddressed(bases);

    WithAddresses<PackingBitstreamBuffers> buffers;
    buffers[BitstreamBuffers::kMpcRowStore] = commands.Scratch(bitstreamRowStore_);
    commands.WriteAddressed(buffers);
}

void CPacker::WriteRateStatistics(
    CPackingCommands& commands, const SPackingPlan& plan, SPackingPass pass) const {
    const auto at = [&](uint32_t offset) { return commands.Listed(plan.rateStatistics, offset); };
    commands.Flush();
    commands.Store(at(plan.passCountOffset), pass.index + 1);
    commands.Store(
        InStatusRecord(commands, offsetof(SEncodeStatusRecord, passCount)), pass.index + 1);
    commands.SaveRegister(registers_.bitstreamSize, at(kStatisticsSize));
    commands.SaveRegister(registers_.imageStatus, at(kStatisticsImageStatus + 4 * pass.index));
}

void CPacker::WritePassStatus(CPackingCommands& commands) const {
    const auto save = [&](uint32_t reg, uint32_t member) {
        commands.SaveRegister(reg, InStatusRecord(commands, member));
    };
    commands.Flush();
    save(registers_.bitstreamSize, offsetof(SEncodeStatusRecord, bitstreamSize));
    save(registers_.syntaxBitCount, offsetof(SEncodeStatusRecord, syntaxBitCount));
    save(registers_.imageStatusMask, offsetof(SEncodeStatusRecord, imageStatusMask));
    save(registers_.imageStatus, offsetof(SEncodeStatusRecord, imageStatus));
}

void CPacker::WriteImageStatus(CPackingCommands& commands) const {
    commands.Flush();
    commands.SaveRegister(registers_.imageStatusMask, commands.Listed(imageStatus_, 0));
    commands.SaveRegister(registers_.imageStatus, commands.Listed(imageStatus_, 4));
}

SAddress CPacker::InStatusRecord(CPackingCommands& commands, uint32_t member) const {
    return commands.Listed(context_.status.GetBuffer(), context_.status.GetOffset(member));
}

} // namespace Media
