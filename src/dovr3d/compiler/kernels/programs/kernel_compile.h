// The way from a finalised shader to the code of one kernel, which is the same in every stage.
#pragma once

#include <cstdint>

#include "containers/release.h"
#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/translators/shader_decomposer.h"
#include "services/event_trace.h"
#include "services/float_environment.h"
#include "services/metrics/metrics_files.h"

namespace Dovr3D {

class CVorn4CodeGeneratorContext;

// Surrounds all that a program compiles: tells the metrics and the event trace, and keeps the
// caller's rounding away.
class CProgramBuildScope {
public:
    CProgramBuildScope(EMetricsTimer timer, ETraceEvent event);
    ~CProgramBuildScope();

private:
    const EMetricsTimer timer_;
    const CTraceScope trace_;
    const CDefaultFloatEnvironment floatingPoint_;
};

// How many registers each file of the shader needs: one more than its highest index.
SDeclaredRegisters CountDeclaredRegisters(const CShader& shader);
// Gives the shader's arrays their scratch memory, so many registers an element. Answers 2 when they
// are larger than any kernel's.
uint32_t LayoutIndexedArrays(
    const CShader& shader, uint32_t elementSize, CVorn4ShaderSymbolTable& symbols);

struct SKernelRequest {
    CShader& shader;
    SKernelCompileFlags flags;
    // Whether there is no narrower kernel to fall back on. Values then go to memory until the rest
    // fits.
    bool mustFinish = true;
    // All channels of a pixel or compute thread; 0 in the other stages.
    uint32_t dispatchWidth = 0;
    // Whether to leave out the passes that may take too many registers.
    bool isRebuilt = false;
    // How many of the compiler's registers the kernel may use; 0 for as many as the hardware has.
    uint32_t registerCeiling = 0;
};

struct SKernelOutcome {
    // False is no failure, but nothing was emitted then. It is never false for a kernel that must
    // finish.
    bool fits = false;
    bool isRebuilt = false;
    // The kernel is a single basic block.
    bool isStraightLine = false;
    uint32_t scratchRegisters = 0;
    uint32_t registersUsed = 0;
    // How many values were alive at once, before any was moved to memory.
    uint32_t firstBudget = 0;
    // The register that a barrier of a compute kernel keeps free; 0 for none.
    uint32_t barrierRegister = 0;
};

// Translates and optimises once, and emits into the context's kernel if it fits. Sets
// `wantsRebuild` when a fresh attempt as a rebuilt kernel may do better.
uint32_t AttemptKernel(CVorn4CodeGeneratorContext& context, const SKernelRequest& request,
    CVorn4ShaderDecomposer& decomposer, SKernelOutcome& outcome, bool& wantsRebuild);

// `create(symbols, decomposer)` makes a new symbol table and a new decomposer for each attempt, and
// answers a result word.
template <class Symbols, class Decomposer, class Create>
uint32_t CompileKernel(CVorn4CodeGeneratorContext& context, SKernelRequest request,
    SKernelOutcome& outcome, Create create) {
    for (;; request.isRebuilt = true) {
        Symbols* symbols = nullptr;
        Decomposer* decomposer = nullptr;
        bool wantsRebuild = false;
        uint32_t result = create(symbols, decomposer);
        if (Succeeded(result))
            result = AttemptKernel(context, request, *decomposer, outcome, wantsRebuild);
        SafeRelease(decomposer);
        SafeRelease(symbols);
        if (!wantsRebuild)
            return result;
    }
}

// What became of one width among several. A kernel for more channels is only an offer: whatever
// hinders it, the narrower one serves. A lack of memory is reported all the same, for it passes,
// and would otherwise leave a slower program for good.
constexpr uint32_t FinishOffer(uint32_t result, bool mustFinish) {
    return mustFinish || result == kOutOfMemory ? result : kSuccess;
}

// Does what follows the emission: labels, dependency hints, scheduling and compaction.
// `cycleRatio`, if given, tells how good the schedule became.
uint32_t FinishKernel(CVorn4CodeGeneratorContext& context, const SKernelRequest& request,
    uint32_t* cycleRatio = nullptr);
// Like FinishKernel but without compaction, for code that becomes part of a longer kernel.
uint32_t ScheduleKernel(CVorn4CodeGeneratorContext& context, const SKernelRequest& request,
    uint32_t* cycleRatio = nullptr);
// To be called once, when all kernels of the shader are finished.
uint32_t FinishFunctionTables(const CVorn4CodeGeneratorContext& context, const CShader& shader);

} // namespace Dovr3D
