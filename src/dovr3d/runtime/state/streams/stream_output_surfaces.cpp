// On generation 6 the geometry kernel writes stream output itself, through a surface for each
// element that is declared.
#include <array>
#include <bit>

#include "commands/vorn6_indirect_state.h"
#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"
#include "dovr3d/shaders/stream_output.h"

namespace Dovr3D {
namespace {

using V6HDL::SurfaceState;

// Only the low four bits count: a mask of 1011 in binary gives 3 components, and GetSize then
// answers 12 bytes.
uint32_t CountComponents(const SStreamOutputDeclaration& element) {
    return std::popcount(element.componentMask & 0xF);
}

uint32_t GetSize(const SStreamOutputDeclaration& element) {
    return CountComponents(element) * sizeof(float);
}

} // namespace

// Fills two separate ranges of the table: first a surface for each declared element, then a view
// of each used buffer. In both, position counts only what takes an entry, so the order here must
// be that of the program's table layout.
uint32_t CVorn6StateProcessorStream::BindStreamOutput(const SStageBindings& bindings) {
    const SStreamOutputState& output = owner_.GetRecord().streamOutput;
    if (!output.declaration)
        return kSuccess;
    const SBindingTable& layout = bindings.program.GetBindingTable();
    const bool isPacked = output.declaration->IsSingleBuffer(true);

    // When packed, an element lies behind those before it in its buffer, and its pitch is the
    // buffer's stride: elements of 4 and 2 components begin at 0 and 16, and the next at 24.
    // Otherwise each begins at 0 with its own size as the pitch.
    std::array<uint32_t, kStreamOutputBufferCount> offsets{};
    uint32_t position = 0;
    for (const SStreamOutputDeclaration& element : output.declaration->GetDeclarations()) {
        // A hole takes no table entry, yet when packed its size still moves the elements behind
        // it.
        if (element.reg != SStreamOutputDeclaration::kHole) {
            const uint32_t result = BindStreamOutputElement(bindings.table,
                layout.GetEntry(layout.streamOutputDeclarations, position++), element,
                offsets[element.buffer],
                isPacked ? output.declaration->GetBufferStride(element.buffer) : GetSize(element));
            if (!Succeeded(result))
                return result;
        }
        if (isPacked)
            offsets[element.buffer] += GetSize(element);
    }

    uint32_t result = kSuccess;
    position = 0;
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount && Succeeded(result); ++buffer) {
        if (output.declaration->IsBufferUsed(buffer)) {
            result =
                BindView(bindings.table, layout.GetEntry(layout.streamOutputBuffers, position++),
                    output.targets[buffer], EUse::ShaderWritten);
        }
    }
    return result;
}

uint32_t CVorn6StateProcessorStream::BindStreamOutputElement(const SBindingTableSpace& table,
    uint32_t entry, const SStreamOutputDeclaration& element, uint32_t offset, uint32_t pitch) {
    using enum ESurfaceFormat;
    constexpr ESurfaceFormat kFormats[] = {
        R32Float, R32G32Float, R32G32B32Float, R32G32B32A32Float};
    CBufferResource* buffer =
        GetViewedBuffer(owner_.GetRecord().streamOutput.targets[element.buffer]);
    // Added in 64 bits, so that a large offset cannot wrap around and pass the test against the
    // buffer's size.
    const uint64_t start = buffer ? uint64_t{buffer->streamOutput.offset} + offset : 0;
    // Beyond this point the first element fits into the buffer, the pitch can divide and there is
    // at least one component to choose a format by.
    if (!buffer || pitch == 0 || GetSize(element) == 0 || start + GetSize(element) > buffer->size)
        return BindNullSurface(table, entry);
    const uint32_t allocation =
        owner_.GetContext().GetResourceManager()->ResolveResource(*buffer, EAccess::Write);
    // The answer 0 is passed on as a full batch.
    if (allocation == 0)
        return kOutOfBatchSpace;

    // Starting from the null surface leaves every field that is not set below at a defined value.
    V6HDL::EncodedSurface surface = nullSurface_;
    surface.header.Set(V6HDL::StagedSurface::kAllocation, allocation);
    surface.header.Set(V6HDL::StagedSurface::kOffsetInAllocation, static_cast<uint32_t>(start));
    surface.header.Set(V6HDL::StagedSurface::kWritten, true);
    surface.state.Set(SurfaceState::kType, V6HDL::ESurfaceType::Buffer);
    surface.state.Set(
        SurfaceState::kFormat, GetHardwareFormat(kFormats[CountComponents(element) - 1]));
    surface.state.Set(SurfaceState::kAddress, static_cast<uint32_t>(buffer->gpuAddress + start));
    surface.state.Set(V6HDL::Vorn6::SurfaceFields::kTiled, false);
    surface.state.Set(V6HDL::Vorn6::SurfaceFields::kPitchLess1, pitch - 1);
    // With 100 bytes, a start of 16, an element of 8 and a pitch of 24, this is 76 / 24 = 3.
    // Element 3 begins at 88 and ends at 96; another would pass the end.
    SetLastElement(
        surface.state, static_cast<uint32_t>(buffer->size - start - GetSize(element)) / pitch);
    // What is noted about this write is dropped with the call, so no later binding can reuse the
    // surface.
    CSurfaceState::SWrittenSurface nowhere;
    return BindSurface(table, entry, surface, nowhere);
}

} // namespace Dovr3D
