/*
 * Compiles a shader for threads of one vertex and runs it on a simulated machine. The constructor
 * prepares the shader and builds the program, which picks a code generator context by generation,
 * lays out the payload in a symbol table and lets the decomposer emit the body. Run then fills the
 * registers, executes the code and collects the outputs. Three places have to agree on the layout:
 * a header in register 0, inputs from register 1 on with four elements each, and output n in slot
 * n of scratch memory.
 */
#include "dovr3d/compiler/translators/parallel/single_vertex_kernel.h"

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/codegen/geometry_context.h"
#include "dovr3d/compiler/backend/symbols/vertex_symbol_table.h"
#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/decomposers/vector_stage_decomposer.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/vector_registers.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "support/lir_text/thread_end.h"

namespace shader_run {

using namespace Dovr3D;

namespace {

using CSymbols = CVorn4VertexShaderSymbolTable;

// One channel for each component of the vertex, so this is also the number of elements from one
// vector to the next.
constexpr uint32_t kWidth = 4;
// The compiler numbers halves of registers.
constexpr uint32_t kHalves = 2;

class CDecomposer final : public CVectorStageDecomposer {
public:
    CDecomposer(const SDecomposerSetup& setup, CShader& shader)
        : CVectorStageDecomposer(setup, shader) {}

private:
    // Defaults and the call stack are set up before the body, which may read or use them from its
    // first instruction.
    void BeginKernel(CVectorTranslation& t) override {
        EmitDefaultVectors(t, GetShaderData(), t.GetSymbols());
        EmitCallStackSetup(t);
    }
    void EndKernel(CVectorTranslation& t) override {
        // Outputs are written under their own register number, by which Run finds them again. The
        // end of the thread comes last, as nothing behind it would run.
        for (const uint32_t reg : GetShaderData().outputs.GetDeclaredIndices()) {
            t.Move(ECommonOpcode::WRITEDUALSCRATCHREG_I, {},
                {t.Header(), Reg(t.GetSymbols().outputs.Get(reg)), Int(reg)});
        }
        t.Add<lir_text::CThreadEnd>({}, {});
    }
};

} // namespace

class CSingleVertexKernel::CProgram final : public CVorn6KernelProgram {
public:
    CProgram(const SProgramTarget& target, CShader& shader)
        : CVorn6KernelProgram(target), shader_(shader) {}

    // Generation 6 borrows the context of geometry shaders, which also takes stream output
    // bindings, left empty here; later ones use the channel parallel context.
    uint32_t Initialize() {
        const SStageSetup setup = MakeStageSetup(shader_);
        return GetGeneration() == kGeneration6
                   ? CompileIn<CVorn4GeometryShaderCodeGeneratorContext>(
                         setup, SStreamOutputBindings{})
                   : CompileIn<CVorn7ChannelParallelCodeGeneratorContext>(setup);
    }

private:
    template <class Context, class... Arguments>
    uint32_t CompileIn(const Arguments&... arguments) {
        Context* context = nullptr;
        uint32_t result = Context::Create(arguments..., context);
        if (Succeeded(result))
            result = Compile(*context);
        // Reached after success and failure alike. What is needed from the context must have been
        // taken by then, as Compile does with the binding table.
        SafeRelease(context);
        return result;
    }

    uint32_t Compile(CVorn4CodeGeneratorContext& context) {
        const SKernelRequest request = {
            shader_, CVorn6VertexShaderKernelProgram::GetCompileFlags(GetGeneration())};
        context.BeginKernel(GetKernelBinary(), EKernelKind::Geometry, kWidth);
        SKernelOutcome outcome;
        // The symbol table is made first because the setup of the decomposer refers to it.
        const uint32_t result = CompileKernel<CSymbols, CDecomposer>(
            context, request, outcome, [&](CSymbols*& symbols, CDecomposer*& decomposer) {
                const uint32_t created = CreateSymbolTable(symbols);
                if (!Succeeded(created))
                    return created;
                const SProgramTarget& target = GetTarget();
                return CreateObject(decomposer,
                    SDecomposerSetup{target.adapter, target.descriptor, kWidth, *symbols}, shader_);
            });
        scratchSpaceSize_ = static_cast<uint32_t>(RoundScratchSpaceSize(outcome.scratchRegisters));
        bindingTable_ = context.GetBindingTable();
        // The kernel is finished only if the body was compiled; otherwise the first error is
        // passed on.
        return Succeeded(result) ? FinishKernel(context, request) : result;
    }

    uint32_t CreateSymbolTable(CSymbols*& out) {
        const SDeclaredRegisters declared = CountDeclaredRegisters(shader_);
        uint32_t result = CSymbols::Create(kHalves, declared, out);
        if (!Succeeded(result))
            return result;
        CSymbols& symbols = *out;
        // The order of these calls is the order of the payload: a whole register for the header,
        // then half a register for each input.
        symbols.threadHeader.Set(symbols.TakePayloadRegisters(kHalves));
        for (uint32_t reg = 0; reg < declared.inputs; ++reg)
            symbols.inputs.Set(symbols.TakePayloadRegisters(), reg);
        // An odd number of inputs ends in the middle of a register, and the other half is taken
        // too: three inputs use four halves.
        symbols.TakePayloadRegisters(declared.inputs % kHalves);
        // EndKernel writes the outputs to scratch memory, so room for them is requested beyond
        // what the shader itself needs.
        symbols.scratch.extra = declared.outputs;
        result = LayoutCallStack(shader_, kHalves, symbols);
        if (Succeeded(result))
            result = LayoutShaderVectors(shader_, GetGeneration(), symbols);
        LayoutStagingVectors(symbols);
        return result;
    }

    // Only a reference, so the shader has to outlive the program. The kernel class declares it
    // before the program and thus destroys it after.
    CShader& shader_;
};

// The shader starts empty and is filled by Prepare. If that fails there is no program, and GetCode
// stops later uses through RequireSuccess.
CSingleVertexKernel::CSingleVertexKernel(std::string_view text, const SSetup& setup)
    : CKernelFixture(setup), shader_(il_text::MakeShader<CVertexShader>("")) {
    if (!Prepare(*shader_, text))
        return;
    CProgram* program = nullptr;
    result_ = CreateObject(program, GetTarget(), *shader_);
    program_.reset(program);
}

// CProgram is only declared in the header, so the destructor stands here, where the class is
// complete.
CSingleVertexKernel::~CSingleVertexKernel() = default;

// The span points into the program's own buffer and is valid no longer than the kernel.
std::span<const uint8_t> CSingleVertexKernel::GetCode() const {
    RequireSuccess();
    CKernelProgram::CKernelStream& binary = program_->GetKernelBinary();
    return {binary.GetLinearBuffer(), binary.GetSize()};
}

std::string CSingleVertexKernel::List() const {
    return CKernelFixture::List(GetCode());
}

CRegisters CSingleVertexKernel::Run(CRegisters inputs) {
    const std::span<const uint8_t> code = GetCode();
    eu::CMachine machine(setup_.generation, kWidth);
    SetUpMachine(machine);
    for (const auto& [reg, vector] : inputs) {
        // Elements are counted on from register 1 across register borders: input 3 starts at
        // element 12, the upper half of register 2.
        for (uint32_t c = 0; c < kWidth; ++c)
            machine.SetElement(eu::R(1), reg * kWidth + c, vector.bits[c]);
    }
    Execute(
        machine, *program_, code, [](const eu::SMessage& message) { return message.endsThread; });

    CRegisters outputs;
    for (const uint32_t reg : shader_->GetData().outputs.GetDeclaredIndices()) {
        // Reading with at() throws if the kernel wrote less scratch memory than the declared
        // outputs take.
        for (uint32_t c = 0; c < kWidth; ++c)
            outputs[reg].bits[c] = memory.surfaces[eu::CDataPort::kScratch].at(reg * kWidth + c);
    }
    return outputs;
}

} // namespace shader_run
