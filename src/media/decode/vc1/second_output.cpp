#include "media/decode/vc1/second_output.h"

#include "commands/hardware_formats.h"
#include "media/decode/batch_ring.h"
#include "media/decode/vc1/second_output_constants.h"
#include "media/hw/common/pipeline_commands.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

constexpr uint32_t kObjectBytes = 56;
constexpr uint32_t kCommandBytes = 640;
constexpr uint32_t kPatchCount = 16;
// Entries of the binding table: luma, with the chroma behind it.
constexpr uint32_t kSource = 0;
constexpr uint32_t kDestination = 3;
// Room for ten tables puts the first surface state where the kernel's table has it.
constexpr MediaBindingTableSet::SSizes kTableSizes{.tables = 10, .slots = 6, .entries = 6};

struct SDescriptor : Record<8> {
    static constexpr Word<> kKernel{0};
    static constexpr Field<> kConstantRegisters{4, 31, 16};
};

void FlushCaches(CVideoCommands& commands) {
    constexpr SAddressLayout kLayout{EAddressUse::Flush, FlushAndWrite::kAddress.word, 1, 3};
    constexpr SAddress kNowhere;
    FlushAndWrite flush;
    InvalidateReadCaches(flush);
    flush.Set(flush.kRenderTargetCache, true);
    flush.Set(flush.kStall, true);
    flush.Set(commands.GetDialect().isVorn6 ? flush.kVorn6GlobalAddress : flush.kVorn7GlobalAddress,
        true);
    commands.WriteAddressed(flush.words, kLayout, {&kNowhere, 1});
}

ConfigureMediaFrontEnd DescribeFrontEnd(const SDecoderSetup& setup) {
    ConfigureMediaFrontEnd frontEnd;
    frontEnd.Set(frontEnd.kLastThread, std::max(setup.caps.maxThreadsMinusOne, 1u) - 1);
    frontEnd.Set(frontEnd.kUrbEntryCount, 1);
    frontEnd.Set(frontEnd.kUrbEntrySize, 1);
    frontEnd.Set(frontEnd.kConstantSpace, 1);
    frontEnd.Set(frontEnd.kScoreboard, setup.IsSet(EAdapterFlag::AlwaysUseScoreboard));
    // No thread waits for a neighbour.
    frontEnd.Set(frontEnd.kScoreboardMask, 0);
    frontEnd.Set(frontEnd.kFirstDeltas, 0);
    frontEnd.Set(frontEnd.kLastDeltas, 0);
    return frontEnd;
}

} // namespace

bool CVc1SecondOutput::Create(const SVideoDialect& dialect) {
    const uint32_t size =
        kObjectBytes * setup_.GetMaxMacroblocks() * 3 / 2 + EndBatch::kBytes + dialect.batchPadding;
    return states_.Create(setup_) && surfaces_.Create(kTableSizes) &&
           objects_.CreateCodecBuffer(setup_.device, size) >= 0;
}

bool CVc1SecondOutput::WriteState(const SMpegPicture& picture, const MediaOsResource& state) const {
    SDescriptor descriptor;
    descriptor.Set(descriptor.kKernel, CStateBuffers::kKernels);
    descriptor.Set(descriptor.kConstantRegisters, 1);
    SSecondOutputConstants constants(picture);
    constants.Set(constants.kBlockSize, 16 << 16 | 16);
    const CResourceLock lock(state, D3d::kLockWriteOnly);
    return CCommandWriter(lock.GetBytes(), CStateBuffers::kDescriptors).Write(descriptor) &&
           CCommandWriter(lock.GetBytes(), CStateBuffers::kConstants).Write(constants);
}

bool CVc1SecondOutput::PrepareObjects(const SMpegPicture& picture, const SVideoDialect& dialect) {
    const std::pair size(picture.widthInMbs, picture.heightInMbs);
    if (size == objectsSize_)
        return true;
    objectsSize_ = {};
    CBatchWriter batch(objects_);
    if (WriteMediaObjects(batch, 0, size.first, size.second) &&
        batch.WriteZeros(dialect.batchPadding))
        objectsSize_ = size;
    return batch.Fits();
}

void CVc1SecondOutput::BindPlanes(
    uint32_t entry, const MediaOsSurface& surface, uint32_t width, uint32_t height) {
    constexpr uint32_t kLumaFormat = V6HDL::HardwareFormat::kR8Unorm;
    constexpr uint32_t kChromaFormat = V6HDL::HardwareFormat::kR16Uint;
    constexpr uint32_t kTileRows = 32;
    const auto bind = [&](EPlaneKind kind, uint32_t format, uint32_t rows, uint32_t firstRow) {
        const SSurfaceDescription description{.hardwareFormat = format,
            .width = width,
            .height = std::max(rows, 1u),
            .pitch = surface.pitch,
            .tiling = ETiling::Y,
            .origin = {.y = firstRow % kTileRows / 2}};
        surfaces_.SetBindingTableEntry(0, entry++,
            surfaces_.AllocateSurfaceStateSlot(
                {.state = EncodeSurfaceState(setup_.caps.generation, description),
                    .allocation = surface.GetAllocationHandle(),
                    .offset = firstRow / kTileRows * kTileRows * surface.pitch,
                    .kind = kind,
                    .isWritten = true}));
    };
    bind(EPlaneKind::Luma, kLumaFormat, (height + 15) & ~15u, 0);
    bind(EPlaneKind::FirstChroma, kChromaFormat, height / 2, surface.height);
}

bool CVc1SecondOutput::Run(CVideoCommands& commands, const SMpegPicture& picture,
    const MediaOsSurface& decoded, uint32_t frameIndex) {
    constexpr uint32_t kTail = CStateBuffers::kTailSize;
    const SVideoDialect& dialect = commands.GetDialect();
    const MediaOsResource& state = states_[frameIndex];
    if (!WriteState(picture, state) || !PrepareObjects(picture, dialect) ||
        !commands.EnsureSpace(
            kCommandBytes + kTail, dialect.usesPatches ? kPatchCount : 0, kTail, setup_.batchFlags))
        return false;
    const MediaOsSurface& output = picture.secondOutput;
    surfaces_.Reset();
    surfaces_.AllocateBindingTable();
    BindPlanes(kSource, decoded, picture.codedWidth, picture.codedHeight);
    BindPlanes(kDestination, output, std::min(setup_.width, output.width),
        std::min(setup_.height, output.height));

    commands.WriteHeader(kTail, setup_.batchFlags);
    FlushCaches(commands);
    commands.Write(SelectMediaPipeline());
    const SMediaHeaps heaps{.general = &state, .dynamic = &state, .kernels = &state};
    if (dialect.usesPatches) {
        PatchHeapBases(commands, heaps,
            {EHeapForm::Video, setup_.caps.patchIds.render.plain, state.GetSize()});
        surfaces_.WriteIntoTail(commands, 0);
    } else {
        WriteHeapBases(commands, heaps);
        surfaces_.Stage(commands);
    }
    commands.Write(DescribeFrontEnd(setup_),
        LoadMediaConstants(CStateBuffers::kConstants, SSecondOutputConstants::kBytes),
        LoadMediaDescriptors(CStateBuffers::kDescriptors, setup_.caps.interfaceDescriptorSize));
    commands.WriteJumpToBatch(objects_);
    if (dialect.usesPatches)
        commands.WriteZeros(-commands.GetOffset() % 16);
    return commands.Submit() >= 0;
}

} // namespace Media
