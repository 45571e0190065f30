// Tells the commands where the stream has written indirect state. Every stage that draws has a
// command for each kind; the compute stage keeps its pointers in its descriptor.
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;

// An offset of 0 means that there is no such state: 0x40 sets the offset and makes it count, while
// 0 clears both fields. Real state must therefore not lie at offset 0.
template <typename Command>
void PointTo(Command& command, uint32_t offset) {
    command.Set(Command::kOffset, offset);
    command.Set(Command::kCounts, offset != 0);
}

} // namespace

// Blend, depth-stencil and colour calculator commands carry a flag beside the offset and go
// through PointTo. The viewport and depth range commands take the offset alone, and scissors are
// left to the base class.
void CVorn7StateProcessor::SetStatePointer(EStatePointer pointer, uint32_t offset) {
    SStateRecord& record = *record_;
    SVorn7Image& image = Image();
    switch (pointer) {
    case EStatePointer::Blend:
        return PointTo(record.Edit(EBlock::BlendPointer, image.blendPointer), offset);
    case EStatePointer::DepthStencil:
        return PointTo(record.Edit(EBlock::DepthStencilPointer, image.depthStencilPointer), offset);
    case EStatePointer::ColorCalculator:
        return PointTo(
            record.Edit(EBlock::ColorCalculatorPointer, image.colorCalculatorPointer), offset);
    // One record holds the clip and the set-up viewports.
    case EStatePointer::ClipViewports:
    // Both kinds write the same field, so the later call decides. The two offsets have to name the
    // same record.
    case EStatePointer::SetupViewports:
        record.Update(
            EBlock::ViewportPointers, image.viewportPointer, PointToViewports::kOffset, offset);
        return;
    case EStatePointer::DepthRanges:
        record.Update(EBlock::DepthRangePointer, image.depthRangePointer,
            PointToDepthRanges::kOffset, offset);
        return;
    case EStatePointer::Scissors:
        return CVorn6PrivateStateProcessor::SetStatePointer(pointer, offset);
    }
}

// The stage's number picks both the block and the entry in the image, so the two stay in step.
void CVorn7StateProcessor::SetSamplerStatePointer(EShaderStage stage, uint32_t offset) {
    // The compute descriptor is no block of its own, so nothing is marked as due here. The pointer
    // takes effect through the descriptor.
    if (stage == EShaderStage::Compute)
        return record_->vorn7.computeDescriptor.Set(ComputeDescriptor::kSamplers, offset);
    record_->Update(Nth(EBlock::SamplerPointers, stage),
        Image().samplerPointers[static_cast<uint32_t>(stage)], BindSamplers::kOffset, offset);
}

// The compute stage differs in the same way as for samplers, but the check of the reach applies to
// it as well.
void CVorn7StateProcessor::SetBindingTablePointer(EShaderStage stage, uint32_t offset) {
    // The reach is exclusive. An offset at or beyond it is not recorded, and the stage keeps its
    // former pointer.
    if (offset >= limits_.bindingTableReach)
        return;
    if (stage == EShaderStage::Compute)
        return record_->vorn7.computeDescriptor.Set(ComputeDescriptor::kBindingTable, offset);
    record_->Update(Nth(EBlock::BindingTablePointers, stage),
        Image().bindingTablePointers[static_cast<uint32_t>(stage)], BindSurfaces::kOffset, offset);
}

void CVorn7StateProcessor::SetPushConstantBuffer(
    EShaderStage stage, uint32_t piece, uint32_t offset, uint32_t length) {
    // Unlike the reach of binding tables, the longest length is itself allowed. A rejected call
    // changes neither field, so the start and the length of a piece stay a pair.
    if (stage == EShaderStage::Compute || piece >= kPushConstantPieceCount ||
        length > limits_.longestPushConstants)
        return;
    // The pieces of a stage share one command and one block, so changing one piece sends all of
    // them again.
    const EBlock block = Nth(EBlock::PushConstants, stage);
    PushConstants& command = Image().pushConstants[static_cast<uint32_t>(stage)];
    record_->Update(block, command, PushConstants::Start(piece), offset);
    record_->Update(block, command, PushConstants::RegisterCount(piece), length);
}

// This names where the descriptor lies. The pointers inside it are set by the methods above with
// EShaderStage::Compute.
void CVorn7StateProcessor::SetInterfaceDescriptorOffset(uint32_t offset) {
    record_->Update(EBlock::ComputeDescriptorLoad, Image().computeDescriptorLoad,
        LoadComputeDescriptors::kOffset, offset);
}

} // namespace Dovr3D
