// The frame of the processor of generation 7: its members, its blocks and the defaults of a record.
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"

#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/l3_configurations.h"
#include "dovr3d/runtime/state/processor/generation7/urb_partition.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_blocks.h"
#include "dovr3d/runtime/state/streams/vorn7_state_stream.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;

// Stream output buffer 0 counts in this register, and each later buffer in the next 32-bit one:
// buffer 1 has 0x5284.
constexpr uint32_t kFirstStreamOutputOffsetRegister = 0x5280;
constexpr uint32_t kHeapCaching = 0x300;

// Either the first flag alone or the other two together select 0xE100. The half-configuration flag
// without its companion still gives 0xF100.
uint32_t GetSamplerRegister(const CAdapterFlags& adapter) {
    const bool isForAllSlices = adapter.IsSet(EAdapterFlag::SamplerRegisterForAllSlices) ||
                                (adapter.IsSet(EAdapterFlag::HalfConfiguration) &&
                                    adapter.IsSet(EAdapterFlag::HalfSamplerRegisterForAllSlices));
    return isForAllSlices ? 0xE100 : 0xF100;
}

// Serves both the save and the restore, as each command type brings its own kRegister field. The
// memory address of the move is left untouched here.
template <typename Command>
void NameRegister(V6HDL::Addressed<Command>& move, uint32_t reg) {
    move.command.Set(Command::kRegister, reg);
}

// Fills in what depends on the buffer's index alone, so that later steps need not set the index or
// the register again.
void InitializeStreamOutput(SVorn7Image& image) {
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        image.streamOutputBuffers[buffer].command.Set(BindStreamOutputBuffer::kBuffer, buffer);
        const uint32_t reg = kFirstStreamOutputOffsetRegister + buffer * sizeof(uint32_t);
        SStreamOutputOffsetCommands& offsets = image.streamOutputOffsets[buffer];
        // Both begin as a write of zero to the same register. They stay separate members because
        // each is a block of its own.
        offsets.reset = offsets.set = {reg, 0};
        NameRegister(offsets.save, reg);
        NameRegister(offsets.restore, reg);
    }
}

} // namespace

// PlaceBlocks works on the inherited blocks_ and lastSent_, so it can run only once the base class
// has been built.
CVorn7StateProcessor::CVorn7StateProcessor(CContext& context)
    : CVorn6PrivateStateProcessor(context) {
    PlaceBlocks();
}

// Ties each block to the member of the image that holds its contents. The member is handed over
// together with lastSent_, the image it lies in. A block that gets a new member in SVorn7Image
// needs a line here too.
void CVorn7StateProcessor::PlaceBlocks() {
    const SVorn7Image& image = lastSent_.vorn7;
    const auto place = [&](EBlock block, const auto& member) {
        blocks_.Place(block, lastSent_, member);
    };
    place(EBlock::TargetTiling, lastSent_.targetTiling);
    // The stall that comes with this block also parts the draws of two records, such as a clear and
    // what follows it.
    blocks_.NeverDrop(EBlock::TargetTiling);
    place(EBlock::DepthBuffer, image.depthBuffer);
    place(EBlock::StencilBuffer, image.stencilBuffer);
    place(EBlock::HierarchicalDepth, image.hierarchicalDepth);
    place(EBlock::DepthClearValue, image.depthClearValue);
    place(EBlock::HullStage, image.hullStage);
    place(EBlock::Tessellator, image.tessellator);
    place(EBlock::DomainStage, image.domainStage);
    place(EBlock::GeometryStage, image.geometryStage);
    place(EBlock::PixelTests, image.pixelTests);
    place(EBlock::PixelStage, image.pixelStage);
    place(EBlock::Urb, image.urb);
    place(EBlock::ColorCalculatorPointer, image.colorCalculatorPointer);
    place(EBlock::BlendPointer, image.blendPointer);
    place(EBlock::DepthStencilPointer, image.depthStencilPointer);
    place(EBlock::ViewportPointers, image.viewportPointer);
    place(EBlock::DepthRangePointer, image.depthRangePointer);
    // This member and the one after it are plain values, not commands. They are placed all the
    // same, so that they have blocks like the rest.
    place(EBlock::L3Configuration, image.l3);
    place(EBlock::L3Register, image.runsOptionalStages);
    place(EBlock::TopologyFilter, image.topologyFilter);
    place(EBlock::SamplerRegister, image.samplerRegister);
    place(EBlock::ComputeFrontEnd, image.computeFrontEnd);
    place(EBlock::ComputeDescriptorLoad, image.computeDescriptorLoad);
    place(EBlock::StreamOutput, image.streamOutput);
    place(EBlock::StreamOutputDeclarations, image.streamOutputDeclarations);
    // Nth counts on from the first block of a group, so the blocks of a group must follow each
    // other in the order of the arrays. Index 2, for example, pairs with the commands that
    // ForEachDrawingStage made for the pixel stage.
    for (uint32_t stage = 0; stage < kRenderStageCount; ++stage) {
        place(Nth(EBlock::PushConstantSpace, stage), image.pushSpaces[stage]);
        place(Nth(EBlock::PushConstants, stage), image.pushConstants[stage]);
        place(Nth(EBlock::SamplerPointers, stage), image.samplerPointers[stage]);
        place(Nth(EBlock::BindingTablePointers, stage), image.bindingTablePointers[stage]);
    }
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        const SStreamOutputOffsetCommands& offsets = image.streamOutputOffsets[buffer];
        place(Nth(EBlock::StreamOutputBuffer, buffer), image.streamOutputBuffers[buffer]);
        place(Nth(EBlock::StreamOutputOffsetReset, buffer), offsets.reset);
        place(Nth(EBlock::StreamOutputOffsetSave, buffer), offsets.save);
        place(Nth(EBlock::StreamOutputOffsetRestore, buffer), offsets.restore);
        place(Nth(EBlock::StreamOutputOffsetSet, buffer), offsets.set);
    }
    // These are actions, not state: saving an offset twice takes two commands, even when the
    // second equals the one sent last.
    Vorn7Blocks::kOffsetOperations.ForEach([&](EBlock block) { blocks_.NeverDrop(block); });
}

// Answers with the first failure. The stream is created only if the cache was, and stream_ becomes
// null if it was not attempted.
uint32_t CVorn7StateProcessor::CreateCacheAndStream() {
    CVorn7StateProcessorCache* cache = nullptr;
    uint32_t result = CreateObject(cache, *this);
    // Set before the stream is created, because the stream is given this processor and the cache
    // belongs to it by then.
    cache_ = cache;
    CVorn7StateProcessorStream* stream = nullptr;
    if (Succeeded(result))
        result = CreateObject(stream, *this);
    stream_ = stream;
    return result;
}

// The cast is unchecked. It holds because CreateCacheAndStream is final and stores this very type;
// call it only after that has succeeded.
CVorn7StateProcessorCache& CVorn7StateProcessor::GetVorn7Cache() const {
    return static_cast<CVorn7StateProcessorCache&>(*cache_);
}

CVorn7StateProcessorStream& CVorn7StateProcessor::GetVorn7Stream() const {
    return static_cast<CVorn7StateProcessorStream&>(*stream_);
}

// The base class goes first, since the steps below read and amend what the record already holds.
void CVorn7StateProcessor::InitializeRecord(SStateRecord& record) {
    CVorn6PrivateStateProcessor::InitializeRecord(record);
    SHardwareStateImage& image = record.image;
    // The bases lie in consecutive words, both ends included. The bits are added with OR to keep
    // what a word already has.
    for (uint32_t word = V6HDL::SetHeapBases::kSurfaceBase.word;
         word <= V6HDL::SetHeapBases::kKernelBase.word; ++word)
        image.heapBases.command.words[word] |= kHeapCaching;
    using Rasterizer = V6HDL::ConfigureRasterizer;
    // The clipper has its own cull mode and winding. With early culling on, they must agree with
    // the rasterizer's, so they are copied from there.
    image.clipper.Set(
        V6HDL::ConfigureClipper::kCullMode, image.rasterizer.Get(Rasterizer::kCullMode));
    image.clipper.Set(
        V6HDL::ConfigureClipper::kFrontWinding, image.rasterizer.Get(Rasterizer::kFrontWinding));
    image.clipper.Set(V6HDL::ConfigureClipper::kEarlyCull, true);
    image.pixelInputs.Set(V6HDL::MapPixelInputs::kRemap, true);
    record.pixelStage.lastThread = image.vorn7.pixelStage.Get(ConfigurePixelStage::kLastThread);

    // The two limits count 32-bit words: 24 and 8 of them make 128 bytes, which are then divided
    // into rows. The division drops a partial row.
    image.vorn7.l3 = {SelectRenderL3Configuration(adapter_),
        static_cast<uint32_t>(
            (limits_.hullUrbTail + limits_.geometryUrbTail) * sizeof(uint32_t) / kUrbRowSize)};
    // The value 0x80000 selects bit 3 in its upper half and clears it in the lower one; 0x80008
    // would set it.
    image.vorn7.samplerRegister = {GetSamplerRegister(adapter_), SVorn7Image::kWithoutHullStage};
    image.vorn7.computeDescriptorLoad.Set(
        LoadComputeDescriptors::kLength, ComputeDescriptor::kBytes);
    InitializeStreamOutput(image.vorn7);

    // A record starts with the render blocks. The compute blocks and the offset operations are not
    // in this set, nor is the L3 configuration, which is added by itself.
    record.activeBlocks.Add(Vorn7Blocks::kRender);
    record.activeBlocks.Add(EBlock::L3Configuration);
    // The command was filled in above for every adapter, but its block is made active here only
    // where the flag asks for it.
    if (adapter_.IsSet(EAdapterFlag::SamplerRegisterKnowsHullStage))
        record.activeBlocks.Add(EBlock::SamplerRegister);
    if (adapter_.IsSet(EAdapterFlag::StallOnOptionalStages))
        record.activeBlocks.Add(EBlock::L3Register);
}

// The base class handles its own counters first; this adds four blocks. A mask with only
// kCountHullStage turns the hull stage's counter on and the other three off.
void CVorn7StateProcessor::ApplyStatistics(uint32_t mask) {
    CVorn6PrivateStateProcessor::ApplyStatistics(mask);
    // Each command type keeps the switch in its own kStatistics field, hence the template. The
    // block and the command passed must be a pair from PlaceBlocks.
    const auto count = [&]<typename Command>(EBlock block, Command& command, EStatistics part) {
        record_->Update(block, command, Command::kStatistics, (mask & part) != 0);
    };
    count(EBlock::HullStage, Image().hullStage, kCountHullStage);
    count(EBlock::DomainStage, Image().domainStage, kCountDomainStage);
    count(EBlock::GeometryStage, Image().geometryStage, kCountGeometryStage);
    count(EBlock::StreamOutput, Image().streamOutput, kCountStreamOutput);
}

} // namespace Dovr3D
