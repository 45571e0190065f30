/*
 * Executes a batch command by command: each is first applied to the pipeline state, then those
 * that draw, flush or touch memory and registers do their work. A draw shades its distinct
 * vertices for each instance, assembles primitives, sends them through the geometry stage if that
 * is on, and rasterizes them. A refusal is an exception that Run catches around the single
 * command, so that the next one still executes. State, counters and registers outlive the batch,
 * while the caches are reset at its end.
 */
#include "simulator/gpu/gpu.h"

#include <unordered_map>

#include "simulator/gpu/geometry_stage.h"
#include "simulator/gpu/rasterizer.h"
#include "simulator/gpu/vertex_fetch.h"
#include "simulator/gpu/vertex_stage.h"

namespace sim {
namespace {

enum EFlushWrite : uint32_t { kNothing, kValue, kPassedSamples, kTime };
// The bits of the flush command that empty caches.
constexpr std::pair<uint32_t, ECache> kEmptiedCaches[] = {
    {0, ECache::Depth}, {4, ECache::Vertices}, {10, ECache::Textures}, {12, ECache::Targets}};
constexpr uint32_t kStateCache = 2;

constexpr uint32_t kFirstCounter = 0x2310;
constexpr uint32_t kTimeRegister = 0x2358;
constexpr size_t kReportBytes = 192;

uint64_t Join(uint32_t low, uint32_t high) {
    return uint64_t{high} << 32 | low;
}

void CheckPipeline(const SDrawContext& context) {
    if (Bits(context.Get(ECommand::SelectPipeline)[0], 1, 0))
        Refuse("the 3D pipeline is not selected");
    // The words below are looked up only on the other generations.
    if (context.IsSixth())
        return;
    if (Bit(context.Get(ECommand::ConfigureHullStage)[2], 31) ||
        Bit(context.Get(ECommand::ConfigureTessellator)[1], 0) ||
        Bit(context.Get(ECommand::ConfigureDomainStage)[5], 0) ||
        Bit(context.Get(ECommand::ConfigureStreamOutput)[1], 31))
        Refuse("tessellation or stream output is on");
}

} // namespace

// The listener is kept by reference, here and in the kernel cache, so the caller's object must
// outlive this one. That is also how a listener changed between batches takes effect.
CGpu::CGpu(uint32_t generation, SStatistics& statistics, const CKernelCache::Listener& onListing)
    : statistics_(statistics), onListing_(onListing), state_(generation),
      kernels_(generation, statistics, onListing) {}

std::vector<std::string> CGpu::Run(const SBatch& batch) {
    // This throws before any command has run, so an unreadable batch leaves state, counters and
    // registers as they were.
    SProgram program = ReadBatch(batch, state_.Generation());
    if (onListing_)
        onListing_("batch of " + std::to_string(4 * batch.words.size()) + " bytes:\n" +
                   List(program.commands));
    const CMemory memory(batch, program.localArea, &caches_);
    // Raised anew for each batch; a flush that names the state cache takes it back, and draws hand
    // the value on to their stages.
    mayMeetOldSurfaces_ = true;
    std::vector<std::string> refusals;
    for (const SCommand& command : program.commands) {
        // A refused command isn't undone: its words may already be part of the state.
        try {
            Execute(command, memory);
        } catch (const eu::CRefusal& refusal) {
            refusals.push_back(std::string(NameOf(command.kind)) + " at byte " +
                               std::to_string(command.offset) + ": " + refusal.what());
        }
    }
    // The kernel-mode driver flushes all caches between batches.
    caches_ = {};
    return refusals;
}

void CGpu::Execute(const SCommand& command, const CMemory& memory) {
    const std::vector<uint32_t>& w = command.words;
    // Counted before the command can be refused, so a refused one moves the time on as well.
    ++executed_;
    caches_.BeginCommand();
    state_.Apply(command);
    switch (command.kind) {
    case ECommand::Primitive:
        return Draw(command, memory);
    case ECommand::FlushAndWrite:
        return Flush(w, memory);
    case ECommand::WriteMemory:
        return memory.Store(Above(w[2], 2), Join(w[3], w[4]));
    case ECommand::SetRegister:
        registers_[Above(w[1], 2)] = w[2];
        return;
    case ECommand::SaveRegister:
        // Registers are kept under their byte address, a multiple of four. Bits moves the field
        // down by two, and the shift puts it back in place.
        return memory.Store(Above(w[2], 2), ReadRegister(Bits(w[1], 25, 2) << 2));
    case ECommand::RestoreRegister:
        registers_[Bits(w[1], 25, 2) << 2] = memory.Words<1>(Above(w[2], 2), "a saved register")[0];
        return;
    case ECommand::SaveCounterReport:
        // The report is all zeros, whatever the counters hold.
        return memory.Store(Above(w[1], 6), std::array<uint8_t, kReportBytes>{});
    case ECommand::DispatchThreadGroups:
        Refuse("compute kernels are not simulated");
    // The other commands have no effect beyond what Apply has recorded for later draws.
    default:
        return;
    }
}

void CGpu::Flush(const std::vector<uint32_t>& w, const CMemory& memory) {
    for (const auto& [bit, cache] : kEmptiedCaches) {
        if (Bit(w[1], bit))
            caches_.Empty(cache);
    }
    // A later flush without this bit must not raise the flag again, hence the &=.
    mayMeetOldSurfaces_ &= !Bit(w[1], kStateCache);
    const uint32_t write = Bits(w[1], 15, 14);
    if (write != kNothing) {
        memory.Publish(Above(w[2], 3), write == kValue           ? Join(w[3], w[4])
                                       : write == kPassedSamples ? counters_.passedSamples
                                                                 : Time());
    }
}

// The GPU's time grows with the work that it has done, so that it is the same in every run.
uint64_t CGpu::Time() const {
    return executed_ + statistics_.threads;
}

uint32_t CGpu::ReadRegister(uint32_t address) const {
    const auto counters = std::bit_cast<std::array<uint32_t, sizeof(SCounters) / 4>>(counters_);
    // The subtraction is unsigned, so an address below the first counter wraps to a huge number
    // and fails the same test as one behind the last. The layout of SCounters decides which
    // register shows what: 0x2314 reads its second word.
    if (address - kFirstCounter < sizeof counters)
        return counters[(address - kFirstCounter) / 4];
    // The time takes two registers: 0x2358 answers the lower half and 0x235C the upper.
    if (Above(address, 3) == kTimeRegister)
        return Time() >> (address == kTimeRegister ? 0 : 32);
    const auto found = registers_.find(address);
    // A register that was never set reads as 0.
    return found == registers_.end() ? 0 : found->second;
}

void CGpu::Draw(const SCommand& command, const CMemory& memory) {
    ++statistics_.draws;
    const SDraw draw = SDraw::Decode(command.words, state_.Generation());
    // An empty draw is counted, but ends before the pipeline is checked, so an unsupported setup
    // isn't refused for it.
    if (!draw.vertexCount || !draw.instanceCount)
        return;
    const SDrawContext context = {
        state_, memory, kernels_, counters_, statistics_, mayMeetOldSurfaces_};
    CheckPipeline(context);
    // All stages are built before the first vertex is fetched, so what their constructors refuse
    // stops the draw before anything is shaded.
    const CVertexFetch fetch(context, draw);
    CVertexStage vertexStage(context);
    std::optional<CGeometryStage> geometryStage;
    if (CGeometryStage::IsEnabled(context))
        geometryStage.emplace(context);
    CRasterizer rasterizer(context);

    // In each instance a vertex is shaded only once, however often the indices name it.
    std::vector<uint32_t> distinct;
    std::vector<uint32_t> places = fetch.Indices();
    std::unordered_map<uint32_t, uint32_t> placeOfIndex;
    // Replaces each index by its place in the list of distinct ones: 7, 3, 7, 9 becomes 0, 1, 0,
    // 2, with 7, 3, 9 as the list.
    for (uint32_t& place : places) {
        const auto [entry, isNew] = placeOfIndex.try_emplace(place, distinct.size());
        if (isNew)
            distinct.push_back(place);
        place = entry->second;
    }
    // Has its final size from the start, because the primitives keep pointers to its elements.
    // Each instance overwrites the vertices in place, so the primitives are assembled only once.
    std::vector<Vertex> vertices(distinct.size());
    std::vector<const Vertex*> run;
    for (const uint32_t place : places)
        run.push_back(&vertices[place]);
    const std::vector<SPrimitive> primitives = Assemble(draw.topology, run);

    for (uint32_t instance = 0; instance < draw.instanceCount; ++instance) {
        for (size_t i = 0; i < distinct.size(); ++i)
            vertices[i] = fetch.Fetch(distinct[i], instance);
        vertexStage.Shade(vertices);
        for (const SPrimitive& primitive : primitives) {
            // The pieces are drawn before Shade is called again, since that call invalidates them.
            for (const SPrimitive& piece :
                geometryStage ? geometryStage->Shade(primitive) : std::vector{primitive})
                rasterizer.Draw(piece);
        }
        if (Bit(context.Get(ECommand::CountVertexFetch)[0], 0)) {
            // Counts vertices as the indices name them, not as they are shaded: 4 in the example
            // above, not 3.
            counters_.vertices += run.size();
            counters_.primitives += primitives.size();
        }
    }
}

} // namespace sim
