// What a shader consists of beside its object: its declarations, its instructions and what its
// analysis found out about them.
//
// A shader and its clones share one record and count it; the last of them frees it. All of it is
// filled by the shader's own operations and by the compiler, and read by the kernel programs and
// the state processor.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/il/constant_buffer_map.h"
#include "dovr3d/il/instruction_list.h"
#include "dovr3d/il/shader_declarations.h"
#include "dovr3d/il/shader_functions_map.h"

namespace Dovr3D {

// How many registers a stage has of each kind. A list with room for none takes no declaration and
// answers that nothing is declared.
struct SRegisterFileSizes {
    uint32_t inputs = 0;
    uint32_t outputs = 0;
    uint32_t controlPoints = 0;
};

struct SShaderData : Ktl::CObject<CAllocator> {
    static constexpr uint32_t kIndexedTemporaryArrayCount = 4096;
    static constexpr uint32_t kResourceCount = 128;
    static constexpr uint32_t kWritableResourceCount = 8;
    static constexpr uint32_t kSamplerCount = 16;
    static constexpr uint32_t kDirectConstantCount = CShaderConstantBufferMap::kSlotCount;
    static constexpr uint32_t kConstantBufferCount = 16;
    static constexpr uint32_t kInterfaceCount = 253;
    static constexpr uint32_t kFunctionTableCount = 128;
    static constexpr uint32_t kFunctionBodyCount = 512;

    explicit SShaderData(const SRegisterFileSizes& sizes)
        : inputs(sizes.inputs), outputs(sizes.outputs), controlPointInputs(sizes.controlPoints),
          controlPointOutputs(sizes.controlPoints) {}
    ~SShaderData() override { SafeRelease(instructions); }

    // Makes the lists. A derived record makes lists of its own after these.
    virtual uint32_t Initialize();
    // Closes the lists; only reading follows.
    virtual uint32_t FinalizeDeclarations();

    // The lists that every stage has.
    std::array<CShaderDecl*, 15> GetLists();

    // ---- Declarations

    CShaderInputDecl inputs;
    CShaderOutputDecl outputs;
    CShaderDecl temporaries;
    CShaderIndexedTemporaryArrayDecl indexedTemporaries{kIndexedTemporaryArrayCount};
    CShaderResourceDecl resources{kResourceCount};
    CShaderResourceDecl writableResources{kWritableResourceCount};
    // The one buffer into which an instrumented shader writes its trace.
    CShaderResourceDecl traceBuffer{1};
    CShaderFiniteDecl samplers{kSamplerCount};
    CShaderFiniteDecl directConstants{kDirectConstantCount};
    CShaderFiniteDecl constantBuffers{kConstantBufferCount};
    // For hull shaders: the registers of one control point.
    CShaderOutputDecl controlPointInputs;
    CShaderOutputDecl controlPointOutputs;
    CShaderFunctionBodyDecl functionBodies{kFunctionBodyCount};
    CShaderFunctionTableDecl functionTables{kFunctionTableCount};
    CShaderInterfaceDecl interfaces{kInterfaceCount};

    // ---- Instructions

    // The instructions as the shader was written. The compiler cuts them into functions and works
    // on those.
    CShaderInstructionList* instructions = nullptr;
    // The main program, the subroutines and what the compiler adds to them.
    CShaderFunctionsMap functions;
    // The functions that interface calls choose from.
    CShaderFunctionsMap interfaceBodies;
    // Bodies that are compiled more than once, each time under a number of its own.
    struct SBodyCopy {
        uint32_t body;
        uint32_t copy;
    };
    Ktl::CDynamicArray<SBodyCopy, CAllocator> bodyCopies;

    // Where the values of the direct constants come from.
    CShaderConstantBufferMap constantBufferMap;
    // What the interfaces are bound to, if that is known before the shader runs: the values of the
    // instances' data, then their function tables.
    Ktl::CDynamicArray<uint32_t, CAllocator> interfaceInstances;
    uint32_t interfaceInstanceCount = 0;

    // ---- What the declarations say

    bool isFinalized = false;
    // Whether an input or output was declared that the stage doesn't have. The shader is invalid
    // then.
    bool exceedsRegisterFiles = false;
    bool readsPrimitiveId = false;
    bool writesClipOrCullDistances = false;
    bool writesRenderTargetSlice = false;
    bool writesViewport = false;
    // These tell whether register files exist that only some shaders of a stage have.
    bool allowsDebugValues = false;
    bool hasInstanceId = false; // for a geometry shader that runs several times for a primitive

    // ---- What the instructions do. Nothing clears these: each analysis adds to them.

    bool hasFlowControl = false; // other than returns
    bool hasPredicatedInstructions = false;
    bool callsFunctions = false;
    bool isInsideLabel = false;
    int32_t ifNesting = 0;
    int32_t loopNesting = 0;
    bool loadsRawMemory = false;
    // Whether an index picks registers of these files while the shader runs.
    bool indexesTemporaries = false;
    bool indexesResources = false;
    bool indexesSamplers = false;
    bool indexesConstantBuffers = false;
    // A fixed index picks temporaries of an array.
    bool usesTemporaryArrays = false;
    // One bit for each sampler.
    uint16_t cubeSamplers = 0;      // which sample cubes
    uint16_t flatSamplers = 0;      // which sample any other texture
    uint16_t comparingSamplers = 0; // which compare with a reference value
    uint16_t plainSamplers = 0;     // which sample without comparing
    uint16_t lodSamplers = 0;       // whose level of detail the shader changes

    // ---- What others leave here

    // Set by the compiler: behind each of the first `discardCount` discards, the kernel ends early
    // if all its pixels have been killed.
    bool hasEarlyDiscardHint = false;
    uint32_t discardCount = 0;
    bool forbidsPredication = false;
    // Interface calls stand in code that counts how deep they are nested.
    bool isCallDepthGuarded = false;
    // The direct constant that tells how much room is left in a buffer to which the shader appends.
    bool hasCapacityConstant = false;
    uint32_t capacityConstant = 0;
    // True until the compiler finds that no instruction reads a constant buffer.
    bool readsConstantBuffers = true;
    // Set by the state-processor cache: the samplers without mip levels when the first kernel was
    // made.
    uint16_t samplersWithoutMips = 0;
};

} // namespace Dovr3D
