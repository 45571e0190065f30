// Writes a batch for the video engine, with its addresses told as the generation wants them: in a
// block before each command, or in the patch list.
//
//   WithAddresses<BitstreamBuffers> buffers;
//   buffers[BitstreamBuffers::kMpcRowStore] = commands.Scratch(rowStore);
//   commands.WriteAddressed(buffers);
#pragma once

#include "commands/video_engine.h"
#include "media/hw/common/hw_caps.h"
#include "media/os/command_buffer.h"

namespace Media {

// In which form an adapter takes the commands of the video engine: how long they are, and how they
// tell addresses. The constructor chooses the form that decoders use; encoders and others change
// what differs for them.
struct SVideoDialect {
    SVideoDialect(const CMediaDevice& device, const MediaHwCaps& caps);

    // Makes a command that has the length which the adapter wants, and is empty otherwise.
    V6HDL::PipeMode MakePipeMode() const;
    V6HDL::WithAddresses<V6HDL::PipeBuffers> MakePipeBuffers() const;
    // Ends a second-level batch, of whichever engine.
    bool WriteBatchEnd(V6HDL::CCommandWriter& batch) const;

    bool isVorn6;
    bool usesPatches;
    bool usesWideForms;
    // Whether the driver id of a patch entry tells that the address is written.
    bool marksWrittenPatches = true;
    bool marksSecondLevel;
    // What a second-level batch needs beyond its last word.
    uint32_t batchPadding;
    uint32_t pipeModeSize;
    uint32_t pipeBuffersSize;
    SPatchIds patchIds;
    uint32_t packedDirectVectorsPatchId = 0;
};

class CVideoCommands : public CCommandBuffer {
public:
    using SAddress = V6HDL::SAddress;

    // The dialect must outlive this object.
    CVideoCommands(CMediaDevice& device, const SVideoDialect& dialect, uint32_t slot = kVideoSlot)
        : CCommandBuffer(device, slot), dialect_(dialect), slot_(slot) {}

    const SVideoDialect& GetDialect() const { return dialect_; }

    // To be called before the header is written. Where the buffer or the patch list is too short,
    // it submits empty batches that ask for longer ones; false when three have not helped.
    bool EnsureSpace(uint32_t bytes, uint32_t patches, uint32_t tailSize, SBatchFlags flags);

    // ---- Addresses for commands. Each function puts the resource into the allocation list, or
    // fails the writer.

    SAddress Read(const MediaOsResource& resource, uint32_t offset = 0) {
        return {AddResource(resource, false), offset, false};
    }
    // For a picture that others may write before this batch or after it: the GPU waits for them,
    // and they wait for it.
    SAddress ReadPicture(const MediaOsResource& picture) {
        if (!GetDevice().WaitForResources(slot_, picture, D3d::EGpuUse::Read))
            Fail();
        return Read(picture);
    }
    SAddress Written(const MediaOsResource& resource, uint32_t offset = 0) {
        return {AddResource(resource, true), offset, true};
    }
    // The resource is listed as written; the address doesn't say so.
    SAddress Listed(const MediaOsResource& resource, uint32_t offset = 0) {
        return {AddResource(resource, true), offset, false};
    }
    // For the engine's own memory. It is listed as written; the address says so from generation 7
    // on.
    SAddress Scratch(const MediaOsResource& resource, uint32_t offset = 0) {
        return {AddResource(resource, true), offset, !dialect_.isVorn6};
    }

    // ---- Commands

    template <class Command>
    bool WriteAddressed(const V6HDL::WithAddresses<Command>& command) {
        if constexpr (requires { Command::kWideWordCount; }) {
            if (dialect_.usesWideForms) {
                uint32_t wide[Command::kWideWordCount] = {};
                if constexpr (requires { command.CompleteWideForm(wide); })
                    command.CompleteWideForm(wide);
                for (uint32_t i = 0; i < command.kLayout.count; ++i)
                    wide[GetWideAttributes<Command>(i)] |=
                        (command.words[command.kLayout.WordOf(i)] & 3) << 1;
                return WriteWideForm(
                    command.words, command.kLayout, command.addresses, wide, Command::WideWordOf);
            }
        }
        return WriteAddressed(command.words, command.kLayout, command.addresses);
    }
    bool WriteAddressed(std::span<const uint32_t> words, const V6HDL::SAddressLayout& layout,
        std::span<const SAddress> addresses);

    // In a second-level batch a flush is a plain VideoFlush.
    bool WriteFlush(bool invalidatesCaches = false);
    bool WriteJumpToBatch(const MediaOsResource& batch, uint32_t offset = 0);
    bool WriteStore(SAddress address, uint32_t value);
    bool WriteSaveRegister(uint32_t reg, SAddress address);
    // `sourceEnd` is where the copies that follow stop reading.
    bool WriteCopyBases(
        const MediaOsResource& source, uint32_t sourceEnd, const MediaOsResource& destination);
    // Copies so many bytes, rounded up to 16, with several commands where one can't count that far.
    bool WriteCopy(uint32_t size, uint32_t sourceOffset = 0, uint32_t destinationOffset = 0);

private:
    // The word of the wide form that has the address's cache control, one bit higher than the short
    // form.
    template <class Command>
    static constexpr uint32_t GetWideAttributes(uint32_t address) {
        if constexpr (requires { Command::WideAttributesOf(address); })
            return Command::WideAttributesOf(address);
        else
            return Command::WideWordOf(address) + 2;
    }
    bool WriteWideForm(std::span<const uint32_t> words, const V6HDL::SAddressLayout& layout,
        std::span<const SAddress> addresses, std::span<uint32_t> wide,
        uint32_t (*wideWordOf)(uint32_t));
    uint32_t GetPatchId(V6HDL::EAddressUse use) const;
    bool IsPatchedAsGlobal(V6HDL::EAddressUse use) const;

    const SVideoDialect& dialect_;
    const uint32_t slot_;
};

} // namespace Media
