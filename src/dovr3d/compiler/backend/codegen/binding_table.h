// In which order a stage's binding table lists the surfaces of a shader. The kernel asks for a
// surface by its entry, and whoever fills the table puts it there: both take the entries from here.
#pragma once

#include <cstdint>

#include "dovr3d/base/adapter_access.h"

namespace Dovr3D {

class CShader;

// What a shader binds. The counts reach up to the highest index that is declared.
struct SShaderBindings {
    uint32_t resources = 0;
    uint32_t constantBuffers = 0;
    uint32_t writableResources = 0;
    uint32_t renderTargets = 0;
    uint32_t traceBuffers = 0;
    // Whether the shader computes indices, which may reach any resource, or any constant buffer.
    bool indexesResources = false;
    bool indexesConstantBuffers = false;
    bool hasGroupMemory = false;
    bool hasThreadMemory = false;
};
// Answers what a shader binds. It must be finalised.
SShaderBindings GetShaderBindings(const CShader& shader);

// What a geometry shader of generation 6 streams out.
struct SStreamOutputBindings {
    bool isPresent = false;
    uint32_t buffers = 0;
    uint32_t declarations = 0;
};

struct SBindingTable {
    // Stands in place of the first entry of a kind that a stage doesn't have.
    static constexpr uint32_t kAbsent = UINT32_MAX;

    // Answers 0 for a kind that is absent.
    uint32_t GetEntry(uint32_t first, uint32_t index) const {
        return first == kAbsent ? 0 : Space(first + index);
    }
    uint32_t GetEntryCount() const { return Space(end); }

    uint32_t resources = kAbsent;
    uint32_t constantBuffers = kAbsent;
    // The entry of each writable resource is followed by that of its counter.
    uint32_t writableResources = kAbsent;
    uint32_t counters = kAbsent;
    uint32_t renderTargets = kAbsent;
    // The trace buffer's entry is followed by that of its counter.
    uint32_t traceBuffer = kAbsent;
    uint32_t groupMemory = kAbsent;
    uint32_t threadMemory = kAbsent;
    uint32_t scratch = kAbsent;
    uint32_t streamOutput = kAbsent;
    uint32_t streamOutputBuffers = kAbsent;
    uint32_t streamOutputDeclarations = kAbsent;
    uint32_t end = 0;

    // The last resource and constant buffer that a computed index may reach.
    uint32_t lastResource = 0;
    uint32_t lastConstantBuffer = 0;
    // Whether entries 0, 16, 32 and so on stay empty.
    bool isSpaced = false;

private:
    uint32_t Space(uint32_t entry) const { return isSpaced ? entry + entry / 15 + 1 : entry; }
};

// Make the table of a stage, whose own entries begin at `first`.
SBindingTable MakePixelBindingTable(
    uint32_t generation, uint32_t first, const SShaderBindings& bindings);
SBindingTable MakeComputeBindingTable(
    uint32_t generation, uint32_t first, const SShaderBindings& bindings);
SBindingTable MakeVorn6VertexBindingTable(uint32_t first, const SShaderBindings& bindings);
SBindingTable MakeVorn6GeometryBindingTable(uint32_t first, const SShaderBindings& bindings,
    const SStreamOutputBindings& streamOutput, const CAdapterFlags& adapter);
// Serves vertex, hull, domain and geometry shaders from generation 7 on.
SBindingTable MakeChannelParallelBindingTable(uint32_t first, const SShaderBindings& bindings);

} // namespace Dovr3D
