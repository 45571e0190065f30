// Sorts a ps_2_0 program into the phases of the oldest GPUs.
//
// Each phase reads its textures and then does its arithmetic, so a sample at a computed place needs
// a later phase than the computation, and there are four. A program that needs more as it stands
// often only reuses its registers: it gets one for each value, loses what nobody reads, is sorted,
// and gets its registers back.
//
// No caller reaches this: those GPUs get no device.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/dynamic_array.h"
#include "d3d9/shaders/tokens/token_scan.h"
#include "d3d9/shaders/tokens/token_stream.h"

namespace D3d {

inline constexpr uint32_t kLastGenerationWithPhases = 2;

class PSPHASEREORDER {
public:
    // `usage` is that of a stream that has passed ScanConstantUsage.
    explicit PSPHASEREORDER(const STokenUsage& usage) : usage_(usage) {}

    // False when the program doesn't fit, or memory ran out.
    bool ReorderPhases(std::span<const uint32_t> tokens, CTokenWriter& writer);

private:
    static constexpr int kPhaseCount = 4;
    static constexpr uint32_t kLoadsPerPhase = 12;
    static constexpr uint32_t kNodeLimit = 2048;
    static constexpr uint32_t kNone = UINT32_MAX;

    // A node for each instruction. A matrix product has a node for each row of the matrix.
    struct PSDEPENDENCYNODE {
        SInstruction instruction;
        // Nodes whose results are read together must share a register, and so form a group. These
        // tell the group of the result and of each source, by one of its nodes; kNone for what is
        // no temporary.
        uint32_t group = kNone;
        std::array<uint32_t, 4> sourceGroups{kNone, kNone, kNone, kNone};
        uint32_t neededComponents = 0;
        int phase = 0;
        bool dependsOnTexture = false;
        // Only on the node that stands for a group: until which place in the new order the group
        // lives, and in which register.
        uint32_t lastUse = 0;
        uint32_t reg = kNone;

        bool IsTextureInstruction() const {
            return instruction.opcode == D3DSIO_TEX || instruction.opcode == D3DSIO_TEXKILL;
        }
        bool WritesTemporary() const {
            return instruction.hasDestination && instruction.destination.file == D3DSPR_TEMP;
        }
        bool IsLive() const { return neededComponents != 0; }
    };

    bool Read(std::span<const uint32_t> tokens, CTokenWriter& writer);
    uint32_t GetComponentsRead(const SInstruction& instruction, uint32_t source) const;
    bool AnalyzePhases();

    bool OptimizeShader();
    void BuildGroups();
    uint32_t FindGroup(uint32_t node) const;
    bool Reads(const PSDEPENDENCYNODE& reader, const PSDEPENDENCYNODE& writer) const;
    bool MustFollow(const PSDEPENDENCYNODE& later, const PSDEPENDENCYNODE& earlier) const;
    bool PlaceEarly();
    void PlaceLate();
    bool AssignNewRegisters();

    template <class Visit>
    void ForEachInOrder(Visit visit);

    const STokenUsage& usage_;
    Ktl::CDynamicArray<PSDEPENDENCYNODE, CAllocator> nodes_;
};

} // namespace D3d
