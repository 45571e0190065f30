/*
 * Reorders a straight-line program so that it fits into four phases of texture instructions
 * followed by arithmetic. Read turns the tokens into nodes_, which all later steps share and
 * annotate. AnalyzePhases first tries the registers as they are; if that takes too many phases,
 * OptimizeShader separates the values, places them anew and assigns registers. The nodes
 * themselves never move: ForEachInOrder yields the new order from their phases, and ReorderPhases
 * writes them out that way. Nothing clears nodes_, so an object serves for one program.
 */
#include "d3d9/shaders/pixel/phase_reorder.h"

#include <algorithm>

namespace D3d {

namespace {

using Dovr3D::IL::Mask;

// For each component of a temporary, the last phase in which something happened to it.
class CLastPhases {
public:
    // Gives -1 when nothing happened to the components of the mask. With the phases {0, 2, -1,
    // -1}, the mask xy gives 2 and the mask z gives -1.
    int Get(uint32_t mask) const {
        int latest = -1;
        for (uint32_t i = 0; i < 4; ++i)
            latest = mask >> i & 1 ? std::max(latest, phases_[i]) : latest;
        return latest;
    }
    void Raise(uint32_t mask, int phase) {
        for (uint32_t i = 0; i < 4; ++i)
            phases_[i] = mask >> i & 1 ? std::max(phases_[i], phase) : phases_[i];
    }

private:
    std::array<int, 4> phases_{-1, -1, -1, -1};
};

} // namespace

bool PSPHASEREORDER::ReorderPhases(std::span<const uint32_t> tokens, CTokenWriter& writer) {
    // Read has already sent declarations to the writer when a later step fails, so after false the
    // writer's content is of no use.
    if (!Read(tokens, writer) || (!AnalyzePhases() && !OptimizeShader()))
        return false;
    ForEachInOrder([&](PSDEPENDENCYNODE& node) {
        SInstruction instruction = node.instruction;
        // Undoes what Read did to texkill, whose token form has the tested register in the place
        // of the destination.
        if (instruction.opcode == D3DSIO_TEXKILL) {
            instruction.destination = instruction.sources[0];
            instruction.sourceCount = 0;
        }
        writer.Write(instruction);
    });
    return true;
}

// Within a phase, texture instructions come first, and each block keeps the order of the source.
// The arithmetic of a phase can therefore use the loads of the same phase, but a load can't use
// its arithmetic. Dead nodes are left out.
template <class Visit>
void PSPHASEREORDER::ForEachInOrder(Visit visit) {
    for (int phase = 0; phase < kPhaseCount; ++phase) {
        for (bool isTextureBlock : {true, false}) {
            for (PSDEPENDENCYNODE& node : nodes_) {
                if (node.IsLive() && node.phase == phase &&
                    node.IsTextureInstruction() == isTextureBlock)
                    visit(node);
            }
        }
    }
}

// Declarations and definitions go first, and so straight to the writer.
bool PSPHASEREORDER::Read(std::span<const uint32_t> tokens, CTokenWriter& writer) {
    CTokenReader reader(tokens);
    for (SInstruction instruction; reader.Read(instruction);) {
        // The later steps take the order of the tokens for the order of execution and each write
        // as certain. Flow control or a predicate would break that, so such programs are refused.
        if (!instruction.hasDestination || instruction.isPredicated)
            return false;
        if (instruction.opcode == D3DSIO_DCL || instruction.opcode == D3DSIO_DEF) {
            writer.Write(instruction);
            continue;
        }
        // Texkill reads the register that its token names as the destination. As a source it
        // counts as a read; left as it was, it would look like a write of a temporary that nobody
        // reads, and BuildGroups would drop it.
        if (instruction.opcode == D3DSIO_TEXKILL) {
            instruction.sources[instruction.sourceCount++] = instruction.destination;
            instruction.hasDestination = false;
        }
        // Splits a matrix product into dot products, one for each row. With three rows of four
        // columns from c4 on, these are a dp4 with c4 into x, one with c5 into y and one with c6
        // into z. Other instructions must come back as one row without columns, or they would get
        // no node.
        const SMatrixShape shape = GetMatrixShape(instruction.opcode);
        for (uint32_t row = 0; row < shape.rows; ++row) {
            PSDEPENDENCYNODE node{.instruction = instruction, .neededComponents = kAllComponents};
            if (shape.columns) {
                node.instruction.opcode = shape.columns == 4 ? D3DSIO_DP4 : D3DSIO_DP3;
                node.instruction.destination.mask = 1u << row;
                node.instruction.sources[1].number += row;
            }
            // The limit also bounds the passes that compare nodes in pairs: 2048 nodes make about
            // two million pairs.
            if (nodes_.GetSize() == kNodeLimit || !nodes_.Append(node))
                return false;
        }
    }
    return !reader.IsMalformed();
}

// Answers no components for a source that is no temporary.
uint32_t PSPHASEREORDER::GetComponentsRead(const SInstruction& instruction, uint32_t source) const {
    if (source >= instruction.sourceCount || instruction.sources[source].file != D3DSPR_TEMP)
        return 0;
    if (instruction.opcode == D3DSIO_TEXKILL || instruction.opcode == D3DSIO_SINCOS)
        return ComponentsReadBySwizzle(kAllComponents, instruction.sources[source].swizzle);
    if (instruction.opcode != D3DSIO_TEX)
        return instruction.GetComponentsRead(source);
    // A flat texture needs two coordinates and the others three. Controls mark a projected or
    // biased load, which takes w as well, so a projected load from a 2D texture reads x, y and w
    // before the swizzle is applied.
    const bool isFlat = usage_.dimensions[instruction.sources[1].number % kSamplerCount] ==
                        Dovr3D::EResourceDimension::Texture2D;
    return ComponentsReadBySwizzle(
        Mask(isFlat ? "xy" : "xyz") | (instruction.controls ? Mask("w") : 0),
        instruction.sources[source].swizzle);
}

// Finds the phases with the registers as they are. Answers false when there are too many.
bool PSPHASEREORDER::AnalyzePhases() {
    // These track registers, not values, so reusing a register costs a phase. After texld r0, t0
    // in phase 0, texld r0, t1 lands in phase 1 though it needs nothing from the first.
    // OptimizeShader removes such false dependencies.
    std::array<CLastPhases, kTemporaryCount> written, read;
    int outputPhase = 0;
    for (PSDEPENDENCYNODE& node : nodes_) {
        const SInstruction& instruction = node.instruction;
        const SParameter& result = instruction.destination;
        int latest = -1;
        for (uint32_t i = 0; i < instruction.sourceCount; ++i) {
            if (const uint32_t mask = GetComponentsRead(instruction, i)) {
                const uint32_t reg = instruction.sources[i].number;
                latest = std::max(latest, written[reg].Get(mask));
                if (!node.IsTextureInstruction())
                    latest = std::max(latest, read[reg].Get(mask));
            }
        }
        if (node.WritesTemporary()) {
            latest = std::max({latest, written[result.number].Get(result.mask),
                read[result.number].Get(result.mask)});
        }
        // A texture instruction must come a phase after what it depends on, while arithmetic can
        // share the phase. Without dependencies, latest is -1 and both get phase 0. A mov to r0 in
        // phase 0 puts texld r1, r0 in phase 1, and a mul that reads r1 stays in phase 1 too.
        node.phase = node.IsTextureInstruction() ? latest + 1 : std::max(latest, 0);
        // Writes of the outputs keep their order.
        if (instruction.hasDestination && !node.WritesTemporary())
            node.phase = outputPhase = std::max(node.phase, outputPhase);

        for (uint32_t i = 0; i < instruction.sourceCount; ++i) {
            if (const uint32_t mask = GetComponentsRead(instruction, i))
                read[instruction.sources[i].number].Raise(mask, node.phase);
        }
        if (node.WritesTemporary())
            written[result.number].Raise(result.mask, node.phase);
    }
    return std::ranges::all_of(
        nodes_, [](const PSDEPENDENCYNODE& node) { return node.phase < kPhaseCount; });
}

// The order is fixed: placing compares the groups and the trimmed masks from BuildGroups,
// PlaceLate starts from the phases of PlaceEarly, and how long a register is held is known only
// once the phases are final. The phases left by AnalyzePhases are overwritten.
bool PSPHASEREORDER::OptimizeShader() {
    BuildGroups();
    if (!PlaceEarly())
        return false;
    PlaceLate();
    return AssignNewRegisters();
}

// Follows the links to the node that names itself, which stands for the whole group. kNone passes
// through unchanged.
uint32_t PSPHASEREORDER::FindGroup(uint32_t node) const {
    while (node != kNone && nodes_.GetElement(node).group != node)
        node = nodes_.GetElement(node).group;
    return node;
}

// Goes from the end to the start: what the outputs and discards need is live, and so are its
// sources.
void PSPHASEREORDER::BuildGroups() {
    const std::span<PSDEPENDENCYNODE> nodes(nodes_);
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (nodes[i].WritesTemporary()) {
            nodes[i].group = i;
            nodes[i].neededComponents = 0;
        }
    }
    for (uint32_t reader = nodes.size(); reader-- > 0;) {
        PSDEPENDENCYNODE& node = nodes[reader];
        SInstruction& instruction = node.instruction;
        // All readers of a node stand after it and have been visited by now, so its
        // neededComponents is final. Nodes that write no temporary still have all components
        // needed from Read and are where liveness begins.
        if (!node.IsLive())
            continue;
        // Trimming comes before the sources are looked at, so that unneeded components don't keep
        // their own sources alive. If only x of a mul is needed, it reads only one component of
        // each source. Loads keep their full mask, as ps_2_0 demands.
        if (node.WritesTemporary() && !node.IsTextureInstruction())
            instruction.destination.mask = node.neededComponents;
        for (uint32_t i = 0; i < instruction.sourceCount; ++i) {
            uint32_t missing = GetComponentsRead(instruction, i);
            // Searches backwards for the nearest writer of each missing component. If r0.xy is
            // written, then r0.z, and a dp3 reads r0, the writer of z is found first and leaves xy
            // missing; the writer of xy is found next, and both join one group, since one source
            // can name only one register.
            for (uint32_t writer = reader; missing && writer-- > 0;) {
                const SParameter& result = nodes[writer].instruction.destination;
                if (!nodes[writer].WritesTemporary() ||
                    !IsSameRegister(result, instruction.sources[i]) || !(result.mask & missing))
                    continue;
                nodes[writer].neededComponents |= result.mask & missing;
                missing &= ~result.mask;
                if (node.sourceGroups[i] != kNone)
                    nodes[FindGroup(node.sourceGroups[i])].group = FindGroup(writer);
                node.sourceGroups[i] = writer;
            }
        }
    }
    // Replaces links by the final representatives, so that Reads and MustFollow can compare groups
    // with a plain equality.
    for (PSDEPENDENCYNODE& node : nodes) {
        node.group = FindGroup(node.group);
        for (uint32_t& group : node.sourceGroups)
            group = FindGroup(group);
    }
}

// Whether one instruction reads components of the group that the other writes, in whichever order
// they stand.
bool PSPHASEREORDER::Reads(const PSDEPENDENCYNODE& reader, const PSDEPENDENCYNODE& writer) const {
    for (uint32_t i = 0; writer.group != kNone && i < reader.sourceGroups.size(); ++i) {
        if (reader.sourceGroups[i] == writer.group &&
            (GetComponentsRead(reader.instruction, i) & writer.instruction.destination.mask))
            return true;
    }
    return false;
}

// Expects the two nodes in the order of the source. Temporaries clash only within a group, so two
// values that merely shared a register are free to pass each other. Outputs have no group, and two
// writes of the same output component keep their order.
bool PSPHASEREORDER::MustFollow(
    const PSDEPENDENCYNODE& later, const PSDEPENDENCYNODE& earlier) const {
    const SInstruction &a = later.instruction, &b = earlier.instruction;
    const bool overwrites = a.hasDestination && b.hasDestination && later.group == earlier.group &&
                            IsSameRegister(a.destination, b.destination) &&
                            (a.destination.mask & b.destination.mask);
    return later.IsLive() && earlier.IsLive() &&
           (overwrites || Reads(later, earlier) || Reads(earlier, later));
}

bool PSPHASEREORDER::PlaceEarly() {
    const std::span<PSDEPENDENCYNODE> nodes(nodes_);
    std::array<uint32_t, kPhaseCount> loads{};
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        PSDEPENDENCYNODE& node = nodes[i];
        node.phase = 0;
        node.dependsOnTexture = node.IsTextureInstruction();
        for (const PSDEPENDENCYNODE& earlier : nodes.first(i)) {
            if (MustFollow(node, earlier)) {
                // Adds 1 only for a texture instruction, as arithmetic can stand in the same phase
                // as what it follows. The earlier nodes already have their early phase, so one
                // pass is enough.
                node.phase = std::max(node.phase, earlier.phase + node.IsTextureInstruction());
                node.dependsOnTexture |= earlier.dependsOnTexture;
            }
        }
        if (node.IsLive() && node.instruction.opcode == D3DSIO_TEX) {
            // Of thirteen independent loads, the first twelve find counts from 0 to 11 and stay in
            // phase 0; the thirteenth finds 12 and moves to phase 1. Running past the last phase
            // makes the program fail below.
            while (node.phase < kPhaseCount && loads[node.phase]++ >= kLoadsPerPhase)
                ++node.phase;
        }
        if (node.phase >= kPhaseCount)
            return false;
    }
    return true;
}

// Moves instructions that need no texture to their readers: they hold no register until then.
void PSPHASEREORDER::PlaceLate() {
    const std::span<PSDEPENDENCYNODE> nodes(nodes_);
    // Goes backwards, so that the nodes that must follow this one have their final phases. A value
    // read by a load in phase 2 and by arithmetic in phase 3 ends in phase 1. The result can't
    // fall below 0, because PlaceEarly put dependent loads at least one phase later.
    for (uint32_t i = nodes.size(); i-- > 0;) {
        PSDEPENDENCYNODE& node = nodes[i];
        if (node.dependsOnTexture || !node.WritesTemporary())
            continue;
        node.phase = kPhaseCount - 1;
        for (const PSDEPENDENCYNODE& later : nodes.subspan(i + 1)) {
            if (MustFollow(later, node))
                node.phase = std::min(node.phase, later.phase - later.IsTextureInstruction());
        }
    }
}

bool PSPHASEREORDER::AssignNewRegisters() {
    const std::span<PSDEPENDENCYNODE> nodes(nodes_);
    uint32_t clock = 0;
    // The clock only grows, so the last assignment leaves the place of the group's final read.
    ForEachInOrder([&](PSDEPENDENCYNODE& node) {
        ++clock;
        for (uint32_t group : node.sourceGroups) {
            if (group != kNone)
                nodes[group].lastUse = clock;
        }
    });

    std::array<uint32_t, kTemporaryCount> busyUntil{};
    bool fits = true;
    clock = 0;
    ForEachInOrder([&](PSDEPENDENCYNODE& node) {
        ++clock;
        for (uint32_t i = 0; i < node.sourceGroups.size(); ++i) {
            if (node.sourceGroups[i] != kNone)
                node.instruction.sources[i].number = nodes[node.sourceGroups[i]].reg;
        }
        if (node.group == kNone)
            return;
        PSDEPENDENCYNODE& group = nodes[node.group];
        if (group.reg == kNone) {
            // The clock starts at 1, so a zero marks a register as free from the outset. The
            // comparison is strict: a value last read at 5 frees its register at 6, not for the
            // result of instruction 5 itself.
            auto* free =
                std::ranges::find_if(busyUntil, [&](uint32_t until) { return until < clock; });
            fits &= free != busyUntil.end();
            // After a failure, register 0 only keeps the index valid for the rest of the walk; the
            // result is thrown away.
            group.reg = fits ? free - busyUntil.begin() : 0;
            busyUntil[group.reg] = group.lastUse;
        }
        node.instruction.destination.number = group.reg;
    });
    return fits;
}

} // namespace D3d
