/*
 * Takes a text through the compiler's front end and keeps the resulting functions for tests to
 * work on. SState parses the text, gives it a CShader when it has more than one function, and
 * hands the compiler a CTextDecomposer, which translates the statements when the compiler asks for
 * a function. A mistake found there is stored and thrown once the compiler has returned. The
 * CKernel constructor then completes the graphs with phi lists and a symbol table, which spill
 * code needs, so spilling works only after it.
 */
#include "support/lir_text/kernel.h"

#include <algorithm>
#include <exception>
#include <map>
#include <numeric>
#include <span>
#include <stdexcept>

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "support/lir_text/printer.h"
#include "support/lir_text/statement.h"
#include "support/lir_text/translator.h"

namespace lir_text {

using namespace Dovr3D;

namespace {

// Turns a failed result word into an exception that names the call, for steps without which there
// is no kernel to test.
void Require(uint32_t result, const char* what) {
    if (!Succeeded(result))
        throw std::runtime_error(std::string(what) + " answers " + std::to_string(result));
}

// Three registers from 20 on become 20, 21 and 22.
void FillInOrder(std::span<uint32_t> registers, uint32_t first) {
    std::iota(registers.begin(), registers.end(), first);
}

// Has the text where others have a shader.
class CTextDecomposer final : public IShaderDecomposer {
public:
    CTextDecomposer(std::vector<SFunction> functions, const SSetup& setup)
        : functions_(std::move(functions)), target_{.descriptor = {.renderCoreGeneration =
                                                                       setup.generation},
                                                .simdWidth = setup.simdWidth,
                                                .isChannelParallel = setup.isChannelParallel} {}

    const std::vector<SFunction>& GetFunctions() const { return functions_; }
    const SPlatformDescriptor& GetPlatformDescriptor() const { return target_.descriptor; }
    void SetShader(CShader* shader) { shader_ = shader; }
    // Spill code takes registers from there.
    void SetSymbols(CVorn4ShaderSymbolTable* symbols) { symbols_ = symbols; }
    // A mistake in the text must not fly through the compiler, which knows no exceptions.
    void RethrowMistake() const {
        // Does nothing when no translation has failed, so it can be called after every
        // compilation.
        if (mistake_)
            std::rethrow_exception(mistake_);
    }

    uint32_t GetSimdWidth() const override { return target_.simdWidth; }
    CShader* GetStageShader() const override { return shader_; }
    bool IsChannelParallel() const override { return target_.isChannelParallel; }
    bool UsesPixelKill() const override { return false; }

    uint32_t DecomposeFunction(CShaderFunction& function, CVorn4LIRInstructionList& list) override {
        // The number alone is not enough, since a function and a body may both be number 5. The
        // shader was made from these same functions by CreateShader, and the search relies on that
        // to find a match.
        const auto kind = function.IsMainFunction() ? SFunction::EKind::Main
                          : function.GetKind() == EFunctionKind::InterfaceBody
                              ? SFunction::EKind::InterfaceBody
                              : SFunction::EKind::Subroutine;
        const auto text = std::ranges::find_if(functions_, [&](const SFunction& candidate) {
            return candidate.kind == kind && candidate.number == function.GetNumber();
        });
        return Translate(*text, list);
    }
    uint32_t DecomposeDefaultKernel(CVorn4LIRInstructionList& list) override {
        // The main program stands first in the list, and it is the one translated when the
        // compiler asks for no particular function.
        return Translate(functions_[0], list);
    }

    // Source 1 holds the registers to be saved; CreateAccess has already filled source 0 and the
    // slot. The instruction enters the block only once it is complete.
    uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override {
        CVorn4LIRInstruction* spill;
        const uint32_t result =
            CreateAccess(block, ECommonOpcode::WRITEBLOCKSCRATCHREG_SPILL_I, access, spill);
        if (!Succeeded(result))
            return result;
        FillInOrder(spill->SourceRegisters(1), access.firstRegister);
        spill->SetFlags(access.flags);
        spill->SetQuarter(access.quarter);
        return block.InsertInstruction(position, spill);
    }
    uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) override {
        CVorn4LIRInstruction* fill;
        // An access that ignores the mask becomes a block read, any other a scattered read.
        const uint32_t result = CreateAccess(block,
            access.ignoresMask ? ECommonOpcode::READBLOCKSCRATCHREG_FILL_I
                               : ECommonOpcode::READSCATTEREDSCRATCHREG_FILL_I,
            access, fill);
        if (!Succeeded(result))
            return result;
        FillInOrder(fill->DestinationRegisters(0), access.firstRegister);
        // The block read also gets the no-mask flag and quarter 0, so that neither the channel
        // mask nor the quarter of the access limits what is restored.
        fill->SetFlags(access.flags | (access.ignoresMask ? kNoMask : 0u));
        fill->SetQuarter(access.ignoresMask ? 0 : access.quarter);
        return block.InsertInstruction(position, fill);
    }

private:
    // The part that spills and fills share. It leaves the data registers, flags and quarter to the
    // caller, as well as the insertion into the block.
    uint32_t CreateAccess(CVorn4LIRBasicBlock& block, ECommonOpcode opcode,
        const SScratchAccess& access, CVorn4LIRInstruction*& out) {
        CVorn4CommonDataMovementInstruction* movement;
        const uint32_t result = CVorn4CommonDataMovementInstruction::Create(block.GetPool(),
            target_.descriptor, opcode, access.simdWidth, access.registerCount, movement);
        out = movement;
        if (!Succeeded(result))
            return result;
        std::ranges::fill(movement->SourceRegisters(0), kThreadHeader);
        movement->SetImmediate(0, access.slot);
        // Needs the table from SetSymbols. It runs before CreateFillRead sets destination 0, so
        // the registers that the access asks for are the ones that stay there.
        movement->RenameWrittenRegisters(*symbols_);
        return kSuccess;
    }

    uint32_t Translate(const SFunction& function, CVorn4LIRInstructionList& list) {
        try {
            // Each function gets a new translator, but the call targets and the next label belong
            // to the decomposer and last from one function to the next.
            return CTranslator(target_, list, callTargets_, nextLabel_).Translate(function);
        } catch (...) {
            // The exception stops here and the compiler sees an ordinary failure; RethrowMistake
            // brings back the real cause later.
            mistake_ = std::current_exception();
            return kInvalidRequest;
        }
    }

    std::vector<SFunction> functions_;
    const STarget target_;
    // Neither the shader nor the symbols are released here: SState owns them.
    CShader* shader_ = nullptr;
    CVorn4ShaderSymbolTable* symbols_ = nullptr;
    CTranslator::CCallTargets callTargets_;
    uint32_t nextLabel_ = kFirstOwnLabel;
    std::exception_ptr mistake_;
};

// The functions of the text and their calls as a shader has them.
CShader* CreateShader(const std::vector<SFunction>& functions) {
    // Works in two passes, first all functions and then their calls, so that a call may name a
    // function that stands further down in the text.
    CPixelShader* shader;
    Require(CPixelShader::Create(CShader::kHighestLevel, shader), "CPixelShader::Create");
    // The flag in the key keeps body 5 and function 5 apart. The main program is left out, as no
    // call can name it.
    std::map<std::pair<bool, uint32_t>, CShaderFunction*> byNumber;
    std::vector<CShaderFunction*> created;
    for (const SFunction& text : functions) {
        const bool isBody = text.kind == SFunction::EKind::InterfaceBody;
        const EFunctionKind kind = text.kind == SFunction::EKind::Main ? EFunctionKind::Main
                                   : isBody ? EFunctionKind::InterfaceBody
                                            : EFunctionKind::Subroutine;
        CShaderFunction* function;
        Require(CShaderFunction::Create(kind, text.number, function), "CShaderFunction::Create");
        Require(shader->AddFunction(function), "CShader::AddFunction");
        created.push_back(function);
        if (kind != EFunctionKind::Main)
            byNumber[{isBody, text.number}] = function;
        // Gives up only the reference from Create. The pointers in created and byNumber are used
        // further on, so they live by the reference that the shader holds.
        SafeRelease(function);
    }
    for (size_t i = 0; i < functions.size(); ++i) {
        for (const SStatement& statement : functions[i].statements) {
            const bool isInterfaceCall = statement.word == "fcall";
            if (statement.word != "call" && !isInterfaceCall)
                continue;
            // Source 0 of fcall is the register that chooses, so its bodies start at 1: fcall r20,
            // 5, 6 refers to bodies 5 and 6. For call 3 the loop starts at 0 and finds function 3.
            for (size_t k = isInterfaceCall; k < statement.sources.size(); ++k) {
                // A number that no function has adds no reference here.
                const auto callee = byNumber.find({isInterfaceCall, statement.sources[k].value});
                if (callee == byNumber.end())
                    continue;
                Require(
                    CShaderFunction::AddFunctionReference(callee->second, created[i]->GetCallees()),
                    "CShaderFunction::AddFunctionReference");
                // Only a direct call counts as a call site; fcall adds 0.
                callee->second->GetCallGraph().callSiteCount += !isInterfaceCall;
            }
        }
    }
    // Starts from the main program, which must be first in the text, and has to wait until all
    // references are entered.
    created[0]->ComputeCallDepths();
    return shader;
}

uint32_t FindLastRegister(const CVorn4LIRControlFlowGraph& graph) {
    // Starting here gives a graph that uses payload registers alone the result 16, never less.
    // Reads are searched as well as writes, since a text may read a register that it never writes.
    uint32_t last = kFirstVirtualRegister;
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            for (const uint32_t reg : instruction->ReadRegisters())
                last = std::max(last, reg);
            for (const uint32_t reg : instruction->WrittenRegisters())
                last = std::max(last, reg);
        }
    }
    return last;
}

} // namespace

// Holds all that a kernel owns. The decomposer is initialized from the parsed text first, because
// the constructor body makes the shader from its functions.
struct CKernel::SState {
    SState(std::string_view text, const SSetup& setup)
        : setup(setup), decomposer(ParseText(text), setup) {
        // With the main program alone there is no shader, and both the compiler and the decomposer
        // get a null pointer.
        if (decomposer.GetFunctions().size() > 1)
            shader = CreateShader(decomposer.GetFunctions());
        decomposer.SetShader(shader);
    }
    // Runs also when the CKernel constructor throws after making the state, so what exists by then
    // is still released. The function list goes before the shader it was made from.
    ~SState() {
        SafeRelease(functions);
        SafeRelease(shader);
        SafeRelease(symbols);
    }

    // The parameter hides the member of the same name, which lets CompileAgain fill a list of its
    // own and leave the kernel's list alone.
    uint32_t Compile(CVorn4KernelFunctionList*& functions) {
        const uint32_t result = CVorn4KernelFunctionList::Create(
            decomposer.GetPlatformDescriptor(), shader, setup.flags, decomposer, functions);
        // Comes before the result is returned, so a mistake in the text is reported as such and
        // not as the compiler's refusal.
        decomposer.RethrowMistake();
        return result;
    }

    template <class Visit>
    void ForEachGraph(Visit visit) {
        // The list may have empty places, which are skipped.
        for (CVorn4KernelFunction* function : functions->GetFunctions()) {
            if (function)
                visit(function->GetGraph());
        }
    }

    SSetup setup;
    CTextDecomposer decomposer;
    CShader* shader = nullptr;
    CVorn4KernelFunctionList* functions = nullptr;
    CVorn4PixelShaderSymbolTable* symbols = nullptr;
};

CKernel::CKernel(std::string_view text, const SSetup& setup)
    : state_(std::make_unique<SState>(text, setup)) {
    Require(state_->Compile(state_->functions), "CVorn4KernelFunctionList::Create");
    uint32_t lastRegister = 0;
    state_->ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
        lastRegister = std::max(lastRegister, FindLastRegister(graph));
        for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                // The translated phis stand among the instructions; here each is also entered in
                // its block's own list of phis.
                if (instruction->IsPhi())
                    Require(block->GetPhis().AddTail(instruction), "CLinkedList::AddTail");
            }
        }
    });
    Require(CVorn4PixelShaderSymbolTable::Create(setup.simdWidth > 16 ? 2 : 1,
                GetRegistersPerValue(setup.simdWidth), {}, state_->symbols),
        "CVorn4PixelShaderSymbolTable::Create");
    // The decomposer has no symbol table until now, because the table is made only after the
    // compilation has succeeded.
    state_->decomposer.SetSymbols(state_->symbols);
    state_->symbols->TakePayloadRegisters(kFirstVirtualRegister);
    // Takes every number up to the highest one in use, gaps included. If r25 is the highest, 25 +
    // 1 - 16 = 10 registers are taken, r16 to r25, and registers made later don't collide with
    // those of the text.
    state_->symbols->TakeVirtualRegisters(lastRegister + 1 - kFirstVirtualRegister);
}

CKernel::~CKernel() = default;

// Makes no CKernel, so a refusal comes back as a value. A mistake in the text still throws, from
// the parser or from Compile.
uint32_t CKernel::TryCreate(std::string_view text, const SSetup& setup) {
    SState state(text, setup);
    return state.Compile(state.functions);
}

uint32_t CKernel::CompileAgain() const {
    CVorn4KernelFunctionList* functions;
    const uint32_t result = state_->Compile(functions);
    SafeRelease(functions);
    return result;
}

CVorn4KernelFunctionList& CKernel::GetFunctions() const {
    return *state_->functions;
}
CVorn4LIRControlFlowGraph& CKernel::GetGraph() const {
    return state_->functions->GetMainFunction()->GetGraph();
}
CVorn4LIRControlFlowGraph& CKernel::GetGraph(uint32_t number) const {
    // Kernel functions are asked by their id first and subroutines only after that, so if both
    // know the number the first one wins.
    CVorn4KernelFunction* function = state_->functions->GetKernelFunctionById(number);
    if (!function)
        function = state_->functions->GetSubroutine(number);
    if (!function)
        throw std::runtime_error("no function " + std::to_string(number));
    return function->GetGraph();
}
CVorn4LIRBasicBlock& CKernel::GetBlock(uint32_t index) const {
    // The index counts the blocks of the main program only.
    if (!GetGraph().GetBlocks().IsValidIndex(index))
        throw std::runtime_error("no block " + std::to_string(index));
    return *GetGraph().GetBlocks().GetElement(index);
}
CVorn4SSAMappingTable& CKernel::GetSSAMappingTable() const {
    return state_->functions->GetSSAMappingTable();
}
CVorn4ShaderSymbolTable& CKernel::GetSymbols() const {
    return *state_->symbols;
}
uint32_t CKernel::GetRegisterCount() const {
    // Payload registers come first in the numbering and virtual ones follow, so the sum is also
    // the first number beyond both.
    return state_->symbols->GetPayloadRegisterCount() + state_->symbols->GetVirtualRegisterCount();
}
IShaderDecomposer& CKernel::GetDecomposer() const {
    return state_->decomposer;
}

void CKernel::EnterSSAForm() {
    // One table serves the graphs of all functions, so a register may be written once in the whole
    // text, not once in each function.
    CVorn4SSAMappingTable& table = GetSSAMappingTable();
    // Clearing first drops what an earlier call entered, so a second call starts afresh.
    table.Clear();
    table.SetActive(true);
    state_->ForEachGraph([&](CVorn4LIRControlFlowGraph& graph) {
        for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions())
                Require(instruction->AddToSSAMappingTable(table), "AddToSSAMappingTable");
        }
    });
}

std::string CKernel::Print() const {
    // Prints the main program only; functions and bodies are left out.
    return lir_text::Print(GetGraph(), state_->setup.simdWidth);
}
std::string CKernel::PrintBlocks() const {
    return lir_text::PrintBlocks(GetGraph(), state_->setup.simdWidth);
}
std::string CKernel::Normalize(std::string_view text) const {
    // Builds a whole new kernel with the same setup, so the expected text goes through the same
    // translation and printing, and a mistake in it throws.
    return CKernel(text, state_->setup).Print();
}

} // namespace lir_text
