// The shader of the geometry stage, which reads whole primitives and emits vertices.
//
// The position of an input is found by counting the declared ones below it. So the shader must
// declare every output of the stage before, even those that it does not read.
#pragma once

#include <cstdint>

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

// What is known of a geometry shader. The shader and its clones share it. Topologies are numbered
// as the state processor numbers them.
struct SGeometryShaderInfo {
    uint32_t inputPrimitive = 0;
    uint32_t outputTopology = 0;
    uint32_t maxOutputVertexCount = 0;
    // How often the shader runs for each primitive; 0 if nobody has set it.
    uint32_t instanceCount = 0;

    // Whether the shader picks the vertex of an input by an index.
    bool hasRelativeInputIndexing = false;

    // ---- Known when the shader is finalised. No caller reaches this but for emitsInFlowControl.

    bool writesPosition = false;
    // The shader writes a viewport, and its triangles share vertices.
    bool writesViewportOfStrips = false;
    // An emit or a cut stands in flow control.
    bool emitsInFlowControl = false;
    // Every vertex is emitted whenever the shader runs; at most cuts depend on a condition.
    bool hasSimpleEmits = false;
    bool hasConditionalCallsOrReturns = false;
    bool emitsInLoopsOrSwitches = false;
    // The emits that stand in conditional blocks, but not in loops or switches.
    uint32_t conditionalEmitCount = 0;

    // ---- Said by those who make the shader

    bool isGenerated = false;        // made by the driver to pass vertices on
    bool hasFixedCutPattern = false; // a cut after every third vertex
};

class CGeometryShader : public CShader {
public:
    static uint32_t Create(uint32_t level, CGeometryShader*& out) {
        return CreateObject(out, level);
    }
    explicit CGeometryShader(uint32_t level) : CShader(EShaderStage::Geometry, level) {}
    uint32_t Initialize();

    CGeometryShader* Clone() const override;

    const SGeometryShaderInfo& GetInfo() const;
    SGeometryShaderInfo& GetInfo();
    // Lets instructions read which instance they run in.
    void AllowInstanceId() { GetData().hasInstanceId = true; } // No caller reaches this.

    // The stream output is a CStreamOutput, or null. The shader's record holds one reference to it.
    void SetStreamOutput(Ktl::CObject<CAllocator>* streamOutput); // No caller reaches this.
    Ktl::CObject<CAllocator>* GetStreamOutput() const;

    void SetRelativeInputIndexing(bool on) override;
    bool HasRelativeInputIndexing() const override;

    // Calls visit(function, instruction) for all instructions that a thread may come to: functions
    // whose calls have gone, or were replaced by their code, don't count. Answers a result word.
    template <class Visit>
    uint32_t ForEachInstruction(Visit visit) const {
        const CShaderFunction* const main = GetMainFunction();
        const bool isGraphKnown = main && main->GetCallGraph().isReachable;
        CShaderInstruction instruction;
        for (const CShaderFunctionsMap* map : {&GetData().functions, &GetData().interfaceBodies}) {
            for (uint32_t i = 0; i < map->GetFunctionCount(); ++i) {
                const CShaderFunction& function = *map->GetFunction(i);
                const CShaderInstructionList* const instructions = function.GetInstructions();
                // Interface bodies run only if the call graph has a call to them.
                const bool needsCall =
                    isGraphKnown || function.GetKind() == EFunctionKind::InterfaceBody;
                if (!instructions || function.IsUnreachable() ||
                    (needsCall && !function.GetCallGraph().isReachable))
                    continue;
                for (uint32_t k = 0; k < instructions->GetInstructionCount(); ++k) {
                    const uint32_t result = instructions->GetInstruction(k, instruction);
                    if (!Succeeded(result))
                        return result;
                    visit(function, instruction);
                }
            }
        }
        return kSuccess;
    }

    void AnalyzeInstruction(const CShaderInstruction& instruction) override;
    uint32_t Finalize() override;

private:
    struct SData;
    class CEmitAnalysis;

    CGeometryShader(const CGeometryShader&) = default;
    friend CShader;

    void AnalyzeOutputs();
    uint32_t AnalyzeEmits();
};

} // namespace Dovr3D
