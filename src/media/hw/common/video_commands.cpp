#include "media/hw/common/video_commands.h"

#include <algorithm>

#include "commands/memory_commands.h"
#include "media/hw/common/batch_buffer.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

SVideoDialect::SVideoDialect(const CMediaDevice& device, const MediaHwCaps& caps)
    : isVorn6(caps.IsVorn6()), usesPatches(caps.IsVorn7_5()),
      usesWideForms(usesPatches && !device.IsSet(EAdapterFlag::NarrowVideoAddresses)),
      marksSecondLevel(!device.IsSet(EAdapterFlag::NoSecondLevelVideoBatches)),
      batchPadding(GetBatchPadding(device)), pipeModeSize(caps.pipeModeSize),
      pipeBuffersSize(caps.pipeBuffersSize), patchIds(caps.patchIds) {}

PipeMode SVideoDialect::MakePipeMode() const {
    PipeMode mode;
    mode.Set(mode.kLength, pipeModeSize / 4 - 2);
    return mode;
}

WithAddresses<PipeBuffers> SVideoDialect::MakePipeBuffers() const {
    WithAddresses<PipeBuffers> buffers;
    buffers.Set(buffers.kLength, pipeBuffersSize / 4 - 2);
    return buffers;
}

bool SVideoDialect::WriteBatchEnd(CCommandWriter& batch) const {
    return batch.Write(EndBatch()) && batch.WriteZeros(batchPadding);
}

bool CVideoCommands::EnsureSpace(
    uint32_t bytes, uint32_t patches, uint32_t tailSize, SBatchFlags flags) {
    constexpr uint32_t kRounds = 3;
    const D3d::SGpuContext* context = GetDevice().GetGpuContext(slot_);
    for (uint32_t round = 0; Fits(); ++round) {
        const bool hasBytes = GetRemaining() >= bytes;
        const bool hasPatches =
            context->GetSizes().patchList - context->patchLocationsUsed >= patches;
        if (hasBytes && hasPatches)
            return true;
        if (round == kRounds)
            break;
        WriteHeader(tailSize, {.isLargePicture = flags.isLargePicture});
        Write(Idle());
        Submit({.commandBuffer = hasBytes ? 0 : bytes + D3d::SGpuContext::kSpareBytes,
            .patchList = hasPatches ? 0 : patches});
    }
    return false;
}

uint32_t CVideoCommands::GetPatchId(EAddressUse use) const {
    const SPatchIds& ids = dialect_.patchIds;
    switch (use) {
    case EAddressUse::BatchStart:
        return slot_ == D3d::kMainSlot ? ids.render.batchStart : ids.video.batchStart;
    case EAddressUse::ConditionalEnd:
        return ids.video.conditionalEnd;
    case EAddressUse::Untold:
        return 0;
    case EAddressUse::Flush:
        return ids.video.flush;
    case EAddressUse::Store:
        return ids.video.store;
    case EAddressUse::RegisterStore:
        return ids.video.registerStore;
    case EAddressUse::Copy:
        return ids.video.plain;
    case EAddressUse::PackedDirectVectors:
        return dialect_.packedDirectVectorsPatchId;
    default:
        return ids.video.buffers;
    }
}

// Whether the command must name the global table: it must name the table whose address the
// kernel-mode driver puts in.
bool CVideoCommands::IsPatchedAsGlobal(EAddressUse use) const {
    return !dialect_.usesPatches || GetPatchId(use) & SPatchIds::kGlobalTable;
}

bool CVideoCommands::WriteAddressed(std::span<const uint32_t> words, const SAddressLayout& layout,
    std::span<const SAddress> addresses) {
    if (!dialect_.usesPatches)
        Write(AddressPair::BlockHeader(words[0], layout.count));
    for (uint32_t i = 0; i < layout.count; ++i) {
        const SAddress& address = addresses[i];
        if (!dialect_.usesPatches) {
            AddressPair pair;
            pair.Set(pair.kIsUsed, address.allocation != 0);
            pair.Set(pair.kIsWritten, address.isWritten);
            pair.Set(pair.kIsBounded, layout.IsBounded(i));
            pair.Set(pair.kAllocation, address.allocation);
            pair.Set(pair.kOffset, address.offset);
            Write(pair);
        } else if (address.allocation) {
            const uint32_t word = layout.WordOf(i);
            const uint32_t place = GetOffset() + 4 * word;
            const bool isMarked = address.isWritten && dialect_.marksWrittenPatches;
            const uint32_t id =
                (GetPatchId(layout.use) & ~SPatchIds::kWritten) | isMarked * SPatchIds::kWritten;
            const uint32_t keptBits = words[word] & ~(~0u << layout.keptBits);
            AddPatchLocation(address.allocation, keptBits | address.offset, place, id);
            if (layout.IsBounded(i))
                AddPatchLocation(address.allocation, words[word + 1], place + 4, id);
        }
    }
    return WriteBytes(words.data(), words.size_bytes());
}

bool CVideoCommands::WriteWideForm(std::span<const uint32_t> words, const SAddressLayout& layout,
    std::span<const SAddress> addresses, std::span<uint32_t> wide,
    uint32_t (*wideWordOf)(uint32_t)) {
    constexpr uint32_t kBoundDistance = 3;
    wide[0] = HeaderWord(words[0] & 0xFFFF0000, wide.size());
    for (uint32_t i = 0; i < layout.count; ++i) {
        const uint32_t word = wideWordOf(i);
        if (!word)
            continue;
        if (layout.IsBounded(i))
            wide[word + kBoundDistance] = words[layout.WordOf(i) + 1];
        const SAddress& address = addresses[i];
        if (!address.allocation)
            continue;
        const uint32_t place = GetOffset() + 4 * word;
        const uint32_t id = GetPatchId(layout.use);
        const uint32_t keptBits = wide[word] & ~(~0u << layout.keptBits);
        AddPatchLocation(address.allocation, keptBits | address.offset, place, id);
        if (layout.IsBounded(i)) {
            AddPatchLocation(
                address.allocation, wide[word + kBoundDistance], place + 4 * kBoundDistance, id);
        }
    }
    return WriteBytes(wide.data(), wide.size_bytes());
}

bool CVideoCommands::WriteFlush(bool invalidatesCaches) {
    WithAddresses<VideoFlush> flush;
    flush.Set(flush.kInvalidatesCaches, invalidatesCaches);
    return WriteAddressed(flush);
}

bool CVideoCommands::WriteJumpToBatch(const MediaOsResource& batch, uint32_t offset) {
    WithAddresses<JumpToVideoBatch> jump;
    jump.Set(jump.kOwnAddressSpace, !IsPatchedAsGlobal(EAddressUse::BatchStart));
    jump.Set(jump.kSecondLevel, dialect_.marksSecondLevel);
    jump[0] = Read(batch, offset);
    return WriteAddressed(jump);
}

bool CVideoCommands::WriteStore(SAddress address, uint32_t value) {
    WithAddresses<WriteVideoWord> store;
    store.Set(store.kGlobalAddress, IsPatchedAsGlobal(EAddressUse::Store));
    store.Set(store.kValue, value);
    store[0] = address;
    return WriteAddressed(store);
}

bool CVideoCommands::WriteSaveRegister(uint32_t reg, SAddress address) {
    WithAddresses<SaveVideoRegister> save;
    save.Set(save.kGlobalAddress, IsPatchedAsGlobal(EAddressUse::RegisterStore));
    save.Set(save.kRegister, reg);
    save[0] = address;
    return WriteAddressed(save);
}

bool CVideoCommands::WriteCopyBases(
    const MediaOsResource& source, uint32_t sourceEnd, const MediaOsResource& destination) {
    WithAddresses<CopyBases> bases;
    bases[CopyBases::kSource] = ReadPicture(source);
    bases.SetBound(CopyBases::kSource, sourceEnd);
    bases[CopyBases::kDestination] = Written(destination);
    return WriteAddressed(bases);
}

bool CVideoCommands::WriteCopy(uint32_t size, uint32_t sourceOffset, uint32_t destinationOffset) {
    constexpr uint32_t kLargest = Copy::kSize.Mask() & ~0xFFFu;
    for (uint64_t done = 0; done < size; done += kLargest) {
        Copy copy;
        copy.Set(copy.kSize, (std::min<uint64_t>(size - done, kLargest) + 15) & ~15u);
        copy.Set(copy.kSourceOffset, sourceOffset + done);
        copy.Set(copy.kDestinationOffset, destinationOffset + done);
        Write(copy);
    }
    return Fits();
}

} // namespace Media
