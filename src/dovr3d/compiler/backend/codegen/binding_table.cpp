/*
 * Numbers the surfaces of a shader stage by laying out one kind after the other and noting where
 * each kind begins. GetShaderBindings reduces a shader to counts and flags, and each Make function
 * drives a CBindingTableWriter with them, so the order of its calls is the order of the entries. A
 * kind that a function never takes stays kAbsent, for which GetEntry answers 0.
 */
#include "dovr3d/compiler/backend/codegen/binding_table.h"

#include <algorithm>

#include "dovr3d/il/declared_extent.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "services/adapter_flag.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

namespace {

// The highest numbers that an index computed by the shader is cut to.
constexpr uint32_t kLastResource = 128;
constexpr uint32_t kLastConstantBuffer = 16;

constexpr uint32_t kVertexConstantBuffers = 16;

// Hands out the table's entries, one kind of surface after the other.
class CBindingTableWriter {
public:
    // The table's `end` doubles as the writer's cursor, so it is already the final entry count
    // when a table is returned.
    explicit CBindingTableWriter(uint32_t first) { table_.end = first; }

    // Takes `count` entries and answers the first.
    uint32_t Take(uint32_t count) {
        // A count of 0 moves nothing: the empty kind then gets the number at which the next kind
        // begins, not kAbsent.
        const uint32_t first = table_.end;
        table_.end += count;
        return first;
    }

    void TakeDeclared(const SShaderBindings& bindings) {
        table_.resources = Take(bindings.resources);
        table_.constantBuffers = Take(bindings.constantBuffers);
    }
    // Takes entries for the declared surfaces and for those that a computed index may reach.
    void TakeReachable(const SShaderBindings& bindings) {
        // With a computed index the declared count no longer matters: a shader that declares 3
        // resources but indexes them takes 129 entries, and 17 for indexed constant buffers.
        const auto reach = [](uint32_t count, bool isIndexed, uint32_t last) {
            return isIndexed ? last + 1 : count;
        };
        const uint32_t resources =
            reach(bindings.resources, bindings.indexesResources, kLastResource);
        const uint32_t constantBuffers =
            reach(bindings.constantBuffers, bindings.indexesConstantBuffers, kLastConstantBuffer);
        table_.resources = Take(resources);
        table_.constantBuffers = Take(constantBuffers);
        // The maximum keeps a count of 0 from wrapping round to UINT32_MAX; no surface and one
        // surface both give 0.
        table_.lastResource = std::max(resources, 1u) - 1;
        table_.lastConstantBuffer = std::max(constantBuffers, 1u) - 1;
    }
    void TakeWritable(const SShaderBindings& bindings) {
        // Surfaces and counters alternate, so users step by two. If the kind begins at 5, writable
        // resource 1 has entry 7 and its counter entry 8.
        table_.writableResources = Take(2 * bindings.writableResources);
        table_.counters = table_.writableResources + 1;
    }

    SBindingTable& GetTable() { return table_; }

private:
    SBindingTable table_;
};

} // namespace

// Only a pixel shader may be cast to CPixelShader, so other stages answer 0 render targets. A
// memory declaration may be null, and one that counts nothing is treated like none.
SShaderBindings GetShaderBindings(const CShader& shader) {
    const SShaderData& data = shader.GetSharedData();
    const CShaderResourceDecl* groupMemory = shader.GetGroupMemory();
    const CShaderResourceDecl* threadMemory = shader.GetThreadMemory();
    return {.resources = CountUpToHighest(data.resources),
        .constantBuffers = CountUpToHighest(data.constantBuffers),
        .writableResources = CountUpToHighest(data.writableResources),
        .renderTargets = shader.GetStage() == EShaderStage::Pixel
                             ? static_cast<const CPixelShader&>(shader).GetInfo().renderTargetCount
                             : 0,
        .traceBuffers = CountUpToHighest(data.traceBuffer),
        .indexesResources = data.indexesResources,
        .indexesConstantBuffers = data.indexesConstantBuffers,
        .hasGroupMemory = groupMemory && groupMemory->GetCount(),
        .hasThreadMemory = threadMemory && threadMemory->GetCount()};
}

SBindingTable MakePixelBindingTable(
    uint32_t generation, uint32_t first, const SShaderBindings& bindings) {
    CBindingTableWriter writer(first);
    SBindingTable& table = writer.GetTable();
    const bool isVorn6 = generation == kGeneration6;
    // On generation 6 the writable resources and the trace buffer stay kAbsent, and the limits for
    // computed indices stay 0.
    if (isVorn6) {
        writer.TakeDeclared(bindings);
    } else {
        writer.TakeReachable(bindings);
        writer.TakeWritable(bindings);
    }
    // Even a kernel without colours names a render target in its last message.
    table.renderTargets = writer.Take(std::max(bindings.renderTargets, 1u));
    if (!isVorn6)
        table.traceBuffer = writer.Take(2 * bindings.traceBuffers);
    return table;
}

SBindingTable MakeComputeBindingTable(
    uint32_t generation, uint32_t first, const SShaderBindings& bindings) {
    // This number is no entry of the binding table: in a message it stands for the memory that a
    // compute group shares.
    constexpr uint32_t kGroupMemory = 254;
    CBindingTableWriter writer(first);
    SBindingTable& table = writer.GetTable();
    writer.TakeReachable(bindings);
    writer.TakeWritable(bindings);
    if (generation == kGeneration6) {
        // Writable resources have no counters on generation 6, so the last one needs no second
        // entry.
        table.counters = SBindingTable::kAbsent;
        // With two writable resources that begin at 3, `end` goes back from 7 to 6: the resources
        // keep entries 3 and 5, and the next kind starts at 6.
        table.end -= bindings.writableResources ? 1 : 0;
        if (bindings.hasGroupMemory)
            table.groupMemory = writer.Take(1);
    } else {
        // Is set without Take, so it uses up no entry, and it is set whether or not the shader has
        // group memory.
        table.groupMemory = kGroupMemory;
        table.traceBuffer = writer.Take(2 * bindings.traceBuffers);
    }
    // The flag converts to a count of 0 or 1. Without thread memory this number is also that of
    // the scratch surface, which always takes an entry.
    table.threadMemory = writer.Take(bindings.hasThreadMemory);
    table.scratch = writer.Take(1);
    return table;
}

SBindingTable MakeVorn6VertexBindingTable(uint32_t first, const SShaderBindings& bindings) {
    CBindingTableWriter writer(first);
    SBindingTable& table = writer.GetTable();
    // The constant buffers come first and take a fixed 16 entries, so the resources begin at
    // `first` + 16 however many buffers are declared.
    table.constantBuffers = writer.Take(kVertexConstantBuffers);
    table.resources = writer.Take(bindings.resources);
    return table;
}

SBindingTable MakeVorn6GeometryBindingTable(uint32_t first, const SShaderBindings& bindings,
    const SStreamOutputBindings& streamOutput, const CAdapterFlags& adapter) {
    CBindingTableWriter writer(first);
    SBindingTable& table = writer.GetTable();
    writer.TakeDeclared(bindings);
    table.streamOutput =
        writer.Take(streamOutput.isPresent || adapter.IsSet(EAdapterFlag::AlwaysBindStreamOutput));
    table.streamOutputBuffers = writer.Take(streamOutput.buffers);
    table.streamOutputDeclarations = writer.Take(streamOutput.declarations);
    // Take hands out numbers without gaps; the spacing is applied only when GetEntry or
    // GetEntryCount is asked. Entry 0 then becomes 1, 14 becomes 15 and 15 becomes 17.
    table.isSpaced = adapter.IsSet(EAdapterFlag::SpacedBindingTable);
    return table;
}

SBindingTable MakeChannelParallelBindingTable(uint32_t first, const SShaderBindings& bindings) {
    CBindingTableWriter writer(first);
    SBindingTable& table = writer.GetTable();
    writer.TakeReachable(bindings);
    table.traceBuffer = writer.Take(2 * bindings.traceBuffers);
    return table;
}

} // namespace Dovr3D
