// Turns the bound buffers and the vertex declaration into the commands of the vertex fetch.
#include <algorithm>
#include <bit>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {
namespace {

using V6HDL::EComponent;
using V6HDL::VertexElement;
using enum V6HDL::EComponent;

using SComponents = std::array<EComponent, 4>;

constexpr SComponents kZeros{Zero, Zero, Zero, Zero};
constexpr SComponents kMissing{Zero, Zero, Zero, One};
constexpr SVertexElement kNoSource{.format = ESurfaceFormat::R32G32B32A32Float};

// Collects the elements in the order in which they lie in a vertex of the URB.
class CLayoutBuilder {
public:
    explicit CLayoutBuilder(const SStateRecord& record) : record_(record) {}

    void AddAll() {
        const CShader* vertexShader = record_.GetVertexShader();
        const CShader* reader = vertexShader ? vertexShader : record_.GetGeometryShader();
        if (!vertexShader)
            AddHeaderAndPosition();
        const uint32_t headerCount = count;
        if (reader) {
            AddInputsOf(*reader);
        } else {
            for (uint64_t rest = record_.usedVertexElements; rest; rest &= rest - 1)
                AddDeclared(record_.vertexElements[std::countr_zero(rest)]);
        }
        if (const SVertexElement* edgeFlag = record_.FindVertexElement(EShaderUsage::EdgeFlag))
            Add(*edgeFlag, {Source, Nothing, Nothing, Nothing}, true);
        if (count == headerCount)
            Add(kNoSource, kMissing);
    }

    std::array<VertexElement, kVertexElementCount> elements;
    uint32_t count = 0;
    SVertexInputSummary summary;
    bool isValid = true;

private:
    void Add(const SVertexElement& source, SComponents components, bool isEdgeFlag = false) {
        if (count == elements.size() || source.buffer >= kVertexBufferCount ||
            source.offset >= kLargestVertexStride) {
            isValid = false;
            return;
        }
        VertexElement& element = elements[count++];
        element.Set(VertexElement::kValid, true);
        element.Set(VertexElement::kBuffer, source.buffer);
        element.Set(VertexElement::kOffset, source.offset);
        element.Set(VertexElement::kFormat, GetHardwareFormat(source.format));
        element.Set(VertexElement::kEdgeFlag, isEdgeFlag);
        for (uint32_t index = 0; index < components.size(); ++index)
            element.Set(VertexElement::Component(index), components[index]);
    }

    void AddFetched(const SVertexElement& source) {
        SComponents components = kMissing;
        const uint32_t fetched = DescribeFormat(source.format).componentCount;
        std::fill_n(components.begin(), fetched >= 1 && fetched <= 3 ? fetched : 4, Source);
        Add(source, components);
    }

    void AddDeclared(const SVertexElement& source) {
        if (source.usage == EShaderUsage::VertexHeader || source.usage == EShaderUsage::EdgeFlag)
            return;
        summary.hasPointSize |= source.usage == EShaderUsage::PointSize;
        AddFetched(source);
    }

    // Adds the header and the position as a vertex kernel would have written them.
    void AddHeaderAndPosition() {
        const SVertexElement* header = record_.FindVertexElement(EShaderUsage::VertexHeader);
        const SVertexElement* pointSize = record_.FindVertexElement(EShaderUsage::PointSize);
        const SVertexElement* position = record_.FindVertexElement(EShaderUsage::Position);
        summary = {.hasPointSize = pointSize != nullptr,

            .hasViewport = header != nullptr};

        if (pointSize)
            Add(AsFourthComponent(*pointSize), {Zero, Zero, Zero, Source});
        else if (header)
            Add(As(*header, kNoSource.format), {Source, Source, Source, Source});
        else
            Add(kNoSource, kZeros);
        if (position)
            AddFetched(*position);
        else
            Add(kNoSource, kZeros);
    }

    void AddInputsOf(const CShader& shader) {
        const CShaderInputDecl& inputs = shader.GetData().inputs;
        for (const uint32_t reg : inputs.GetDeclaredIndices()) {
            const SVertexElement& source =
                reg < kVertexElementCount ? record_.vertexElements[reg] : kNoSource;
            const uint8_t kinds = inputs.GetRecord(reg).summary;
            if (kinds & CShaderInputDecl::kInstanceId)
                Add(As(kNoSource, ESurfaceFormat::R32Uint), {InstanceIndex, Zero, Zero, Zero});
            else if (kinds & CShaderInputDecl::kVertexId)
                Add(As(kNoSource, ESurfaceFormat::R32Uint), {VertexIndex, Zero, Zero, Zero});
            else if (source.isUsed)
                AddDeclared(source);
            else
                Add(kNoSource, kMissing);
        }
    }

    static SVertexElement As(SVertexElement source, ESurfaceFormat format) {
        source.format = format;
        return source;
    }

    // The element for a single float that must land in the fourth component. Its own format has no
    // fourth component that could be stored, so the three words before it are fetched along, if
    // there are any.
    static SVertexElement AsFourthComponent(SVertexElement source) {
        constexpr uint32_t kBefore = 3 * sizeof(float);
        if (source.offset < kBefore)
            return As(source, ESurfaceFormat::R32Float);
        source.offset -= kBefore;
        return As(source, ESurfaceFormat::R32G32B32A32Float);
    }

    const SStateRecord& record_;
};

} // namespace

uint32_t CVorn6PrivateStateProcessor::BuildVertexElements() {
    SStateRecord& record = *record_;
    CLayoutBuilder layout(record);
    layout.AddAll();
    if (!layout.isValid)
        return kInvalidRequest;
    record.vertexInput = layout.summary;
    SHardwareStateImage& image = record.image;
    if (layout.count != image.vertexElementCount || layout.elements != image.vertexElements) {
        record.Edit(EBlock::VertexLayout, image.vertexElements) = layout.elements;
        image.vertexElementCount = layout.count;
    }
    return kSuccess;
}

uint32_t CVorn6PrivateStateProcessor::BuildVertexBuffers() {
    SStateRecord& record = *record_;
    // A buffer that still waits to be sent may have been replaced for another record.
    const uint64_t changed = sentInBatch_.Has(EBlock::VertexBuffers)
                                 ? record.changedVertexBuffers | record.dirtyVertexBuffers
                                 : kAllVertexBuffers;
    bool refetches = record.flush.flags & FlushFlags::kVertexCache;
    for (uint64_t rest = changed; rest; rest &= rest - 1) {
        const auto slot = static_cast<uint32_t>(std::countr_zero(rest));
        SVertexBufferBlock& block = record.image.vertexBuffers[slot];
        block = NullVertexBuffer(slot);
        const SVertexBufferBinding& binding = record.vertexBuffers[slot];
        if (binding.view ? binding.view->resource : binding.resource) {
            if (const uint32_t result = BuildVertexBuffer(slot, block); !Succeeded(result))
                return result;
            block.command.Set(V6HDL::VertexBuffer::kRefetch, std::exchange(refetches, false));
        }
        record.dirtyVertexBuffers &= ~(uint64_t{1} << slot);
        if (!sentInBatch_.Has(EBlock::VertexBuffers) || block != lastSent_.vertexBuffers[slot])
            record.Edit(EBlock::VertexBuffers, record.dirtyVertexBuffers) |= uint64_t{1} << slot;
    }
    record.changedVertexBuffers = 0;
    return kSuccess;
}

uint32_t CVorn6PrivateStateProcessor::BuildVertexBuffer(uint32_t slot, SVertexBufferBlock& block) {
    using V6HDL::VertexBuffer;
    using V6HDL::VertexRecord;
    const SVertexBufferBinding& binding = record_->vertexBuffers[slot];
    CResource& resource = binding.view ? *binding.view->resource : *binding.resource;
    uint32_t stride = binding.stride;
    uint64_t start = binding.offset;
    uint64_t end = resource.size;
    if (binding.view) {
        start += binding.view->offset;
        if (binding.view->type == EResourceType::VertexBuffer) {
            const auto& view = static_cast<const CVertexBufferState&>(*binding.view);
            stride = view.stride;
            end = stride ? std::min(end, view.offset + uint64_t{view.extent} * stride) : end;
        }
    }
    start = std::min(start, end);
    if (stride > kLargestVertexStride)
        return kInvalidRequest;
    const uint32_t allocation = GetResourceManager().ResolveResource(resource, EAccess::Read);
    if (allocation == 0)
        return kOutOfBatchSpace;
    resource.dirtyMask &= ~ResourceUsage::kVertexBuffer;

    if (context_.UsesRelocations()) {
        block.record.Set(VertexRecord::kAllocation, allocation);
        block.record.Set(VertexRecord::kSize, static_cast<uint32_t>(end - start));
        block.record.Set(VertexRecord::kStart, static_cast<uint32_t>(start));
    } else {
        block.command.Set(VertexBuffer::kStart, static_cast<uint32_t>(resource.gpuAddress + start));
        block.command.Set(
            VertexBuffer::kLastByte, static_cast<uint32_t>(resource.gpuAddress + end - 1));
    }
    block.command.Set(VertexBuffer::kAddressGiven, !isVorn6_);
    block.command.Set(VertexBuffer::kNull, end == 0);
    block.command.Set(VertexBuffer::kStride, stride);
    block.command.Set(VertexBuffer::kPerInstance, binding.isPerInstance);
    block.command.Set(VertexBuffer::kStepRate, binding.stepRate);
    return kSuccess;
}

uint32_t CVorn6PrivateStateProcessor::BuildIndexBuffer() {
    using V6HDL::BindIndexBuffer;
    using V6HDL::IndexRecord;
    const SIndexBufferBinding& binding = record_->indexBuffer;
    auto& [record, command] = record_->Edit(EBlock::IndexBuffer, record_->image.indexBuffer) = {};
    CResource* resource = binding.view ? binding.view->resource : binding.resource;
    if (!resource)
        return kSuccess;

    const ESurfaceFormat format = binding.view ? binding.view->format : binding.format;
    if (format != ESurfaceFormat::R8Uint && format != ESurfaceFormat::R16Uint &&
        format != ESurfaceFormat::R32Uint)
        return kInvalidRequest;
    const uint32_t indexBytes = GetBitsPerElement(format) / 8;
    const auto start = static_cast<uint32_t>(std::min<uint64_t>(
        uint64_t{binding.offset} + (binding.view ? binding.view->offset : 0), resource->size));
    const uint32_t allocation = GetResourceManager().ResolveResource(*resource, EAccess::Read);
    if (allocation == 0)
        return kOutOfBatchSpace;

    command.Set(
        BindIndexBuffer::kIndexSize, static_cast<V6HDL::EIndexSize>(std::countr_zero(indexBytes)));
    command.Set(BindIndexBuffer::kCutIndex, binding.cutsStrips);
    if (context_.UsesRelocations()) {
        record.Set(IndexRecord::kAllocation, allocation);
        record.Set(IndexRecord::kSize, resource->size - start);
        record.Set(IndexRecord::kStart, start);
        return kSuccess;
    }
    const auto address = static_cast<uint32_t>(resource->gpuAddress);
    command.Set(BindIndexBuffer::kStart, address + start);
    command.Set(BindIndexBuffer::kLastByte, address + resource->size - 1);
    const bool isAligned = ((address + start) | (address + resource->size)) % indexBytes == 0;
    return isAligned ? kSuccess : kInvalidRequest;
}

} // namespace Dovr3D
