// What the bound programs ask of the URB, and the commands that give it to them.
#include <algorithm>

#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/l3_configurations.h"
#include "dovr3d/runtime/state/processor/generation7/urb_partition.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;

constexpr uint32_t kElementSize = 16;
// The unit in which programs count their URB entries, in bytes.
constexpr uint32_t kUnitSize = 32;

constexpr uint32_t CountRows(uint32_t bytes) {
    // Rounds up: 65 bytes take two rows, and 0 bytes take none.
    return (bytes + kUrbRowSize - 1) / kUrbRowSize;
}

// An entry of the URB holds a vertex as it is fetched, and then as the kernel has written it.
uint32_t GetVertexEntryBytes(const CVorn6KernelProgram* program, uint32_t elementCount) {
    // The larger of both uses decides. Five elements take 80 bytes, so a kernel output of two
    // units, 64 bytes, does not shrink the entry. Without a program just the elements count.
    return std::max(
        program ? program->GetOutputEntryLength() * kUnitSize : 0, elementCount * kElementSize);
}

// A patch lies behind a header.
uint32_t GetHullEntryBytes(const CHullKernelProgram& program) {
    const SHullDispatch& patch = program.GetDispatch();
    // One unit of header, then the patch constants, then the control points. With constants of 2
    // units and four points of 3 units each, that makes 15 units, or 480 bytes.
    return kUnitSize * (1 + patch.patchConstantLength +
                           program.GetOutputEntryLength() * patch.outputControlPointCount);
}

uint32_t GetGeometryEntryBytes(
    const CGeometryKernelProgram& program, const CGeometryShader& shader) {
    const SGeometryDispatch& output = program.GetDispatch();
    // The largest vertex among the streams is taken for the whole output. Two rows fill a unit, so
    // five vertices of 3 rows take 15 rows, rounded up to 8 units behind the control data.
    const uint32_t rows =
        std::ranges::max(output.outputVertexSizes) * shader.GetInfo().maxOutputVertexCount;
    return kUnitSize * (output.controlDataSize + (rows + 1) / 2);
}

} // namespace

// Collects the entry sizes of the four stages, has PartitionUrb divide the space and writes the
// result into the image. The L3 row and the programs must be chosen before, as the URB size and
// the entries come from them. Fails if an entry is too large or the parts do not fit.
uint32_t CVorn7StateProcessor::BuildUrbAllocation() {
    SStateRecord& record = *record_;
    SVorn7Image& image = Image();
    const CVorn7StateProcessorCache& cache = GetVorn7Cache();
    const CHullKernelProgram* hull = cache.GetHullProgram();
    const CDomainKernelProgram* domain = cache.GetDomainProgram();
    const CGeometryKernelProgram* geometry = cache.GetGeometryProgram();

    SUrbRequest request{.urbSize = GetUrbSize(image.l3.row, adapter_), .stages = {}};
    bool fits = true;
    const auto ask = [&](EUrbStage stage, const SUrbLimits& limits, bool isPresent,
                         uint32_t bytes) {
        // An absent stage asks for 0 bytes and so gets the least entry size. That size must be at
        // least one row, because the command stores the rows less one.
        const uint32_t rows = std::max(CountRows(bytes), limits.entrySize.least);
        fits &= rows <= limits.entrySize.greatest;
        request.stages[stage] = {isPresent, rows, limits.entries.least, limits.entries.greatest};
    };
    ask(kVertexUrb, limits_.vertexUrb, true,
        GetVertexEntryBytes(cache.GetVertexProgram(), record.image.vertexElementCount));
    ask(kHullUrb, limits_.hullUrb, hull, hull ? GetHullEntryBytes(*hull) : 0);
    ask(kDomainUrb, limits_.domainUrb, domain,
        domain ? domain->GetOutputEntryLength() * kUnitSize : 0);
    ask(kGeometryUrb, limits_.geometryUrb, geometry,
        geometry ? GetGeometryEntryBytes(*geometry, *record.GetGeometryShader()) : 0);
    if (!fits)
        return kInvalidRequest;
    // The tails are placed before the division, which has to keep their rows free of entries.
    request.tailRows = PlaceUrbTails(request.urbSize / kUrbRowSize,
        hull && hull->GetDispatch().needsUrbTail, geometry && geometry->GetDispatch().needsUrbTail);

    const auto parts = PartitionUrb(request);
    record.dirty.Add(EBlock::Urb);
    for (uint32_t stage = 0; stage < kUrbStageCount; ++stage) {
        const auto [entryCount, start] = parts[stage];
        const uint32_t rows = request.stages[stage].entrySize;
        // PartitionUrb can raise a stage to its least entry count and so push parts past the end.
        // For example, 64 entries of two rows from block 14 end at byte 122880, which fits in 128
        // KiB. A stage without entries takes no space and is not checked.
        if (entryCount != 0 &&
            start * kUrbBlockSize + entryCount * rows * kUrbRowSize > request.urbSize)
            return kInvalidRequest;
        image.urb[stage].Set(ReserveUrb::kStart, start);
        image.urb[stage].Set(ReserveUrb::kEntrySizeLess1, rows - 1);
        image.urb[stage].Set(ReserveUrb::kEntryCount, entryCount);
    }
    AllocatePushConstants();
    return kSuccess;
}

// Puts the tail of the geometry stage at the very end of the URB and that of the hull stage just
// before it. Of 2048 rows, with tails of 16 and 32 rows, the geometry tail starts at row 2032 and
// the hull tail at row 2000. Returns the rows of both together.
uint32_t CVorn7StateProcessor::PlaceUrbTails(uint32_t urbRows, bool forHull, bool forGeometry) {
    SVorn7Image& image = Image();
    const uint32_t geometryRows = forGeometry ? CountRows(4 * limits_.geometryUrbTail) : 0;
    const uint32_t tailRows = geometryRows + (forHull ? CountRows(4 * limits_.hullUrbTail) : 0);
    record_->Update(EBlock::HullStage, image.hullStage, ConfigureHullStage::kUrbTailRow,
        forHull ? urbRows - tailRows : 0);
    record_->Update(EBlock::GeometryStage, image.geometryStage, ConfigureGeometryStage::kUrbTailRow,
        forGeometry ? urbRows - geometryRows : 0);
    // The L3 block is edited just when the size of the tails has changed.
    if (image.l3.urbTailRows != tailRows)
        record_->Edit(EBlock::L3Configuration, image.l3).urbTailRows = tailRows;
    return tailRows;
}

void CVorn7StateProcessor::AllocatePushConstants() {
    // The vertex stage counts even without a shader. This keeps the stage count at 1 or more,
    // which GetPushSpace needs for its table.
    const auto getsSpace = [&](uint32_t stage) {
        return stage == static_cast<uint32_t>(EShaderStage::Vertex) ||
               record_->stages[stage].shader;
    };
    uint32_t stageCount = 0;
    for (uint32_t stage = 0; stage < kRenderStageCount; ++stage)
        stageCount += getsSpace(stage);
    // A second pass, because the room of the first stage already depends on the full count.
    // `position` advances for stages with room alone, so an absent stage leaves no hole; its own
    // start and size become zero.
    for (uint32_t stage = 0, position = 0; stage < kRenderStageCount; ++stage) {
        const SPushSpace space =
            getsSpace(stage) ? GetPushSpace(stageCount, position++) : SPushSpace{};
        const EBlock block = Nth(EBlock::PushConstantSpace, stage);
        record_->Update(block, Image().pushSpaces[stage], ReservePushSpace::kStart, space.start);
        record_->Update(block, Image().pushSpaces[stage], ReservePushSpace::kSize, space.size);
    }
}

} // namespace Dovr3D
