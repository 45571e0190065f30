#include "dovr3d/compiler/decomposers/stage_decomposer.h"

#include <algorithm>

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/shaders/shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

CStageDecomposer::CStageDecomposer(
    const SDecomposerSetup& setup, CShader& shader, EChannelLayout layout)
    : CVorn4ShaderDecomposer(setup), shader_(shader), layout_(layout),
      labels_(layout == EChannelLayout::Serial ? 1 : 0) {}

CStageDecomposer::~CStageDecomposer() {
    SafeRelease(translator_);
}

// ---- Translating

CLirBuilder CStageDecomposer::MakeBuilder(CVorn4LIRInstructionList& list, uint32_t& result) const {
    return {list, GetPlatformDescriptor(),
        {.width = GetSimdWidth(), .isChannelParallel = layout_ == EChannelLayout::Parallel},
        result};
}

uint32_t CStageDecomposer::DecomposeFunction(
    CShaderFunction& function, CVorn4LIRInstructionList& list) {
    function_ = &function;
    uint32_t result = kSuccess;
    const CLirBuilder b = MakeBuilder(list, result);
    if (IsMainFunction())
        DecomposeMainFunction(b);
    else
        DecomposeBody(b);
    if (Succeeded(result))
        CompleteInstructions(list);
    return result;
}

void CStageDecomposer::DecomposeMainFunction(const CLirBuilder& b) {
    EmitPrologue(b);
    DecomposeBody(b);
    if (b.HasSucceeded())
        EmitEpilogue(b);
}

void CStageDecomposer::DecomposeBody(const CLirBuilder& b) {
    const CShaderInstructionList& instructions = *function_->GetInstructions();
    for (uint32_t i = 0; b.HasSucceeded() && i < instructions.GetInstructionCount(); ++i)
        b.Report(DecomposeInstruction(i, instructions, b.GetList()));
}

uint32_t CStageDecomposer::DecomposeInstruction(
    uint32_t number, const CShaderInstructionList& instructions, CVorn4LIRInstructionList& list) {
    return translator_->DecomposeInstruction(number, instructions, list);
}

void CStageDecomposer::CompleteInstructions(CVorn4LIRInstructionList& list) const {
    for (CVorn4LIRInstruction* instruction : list) {
        instruction->AddPartialWriteSources();
        instruction->AssignSpareRegisters(GetSymbolTable());
    }
}

void CStageDecomposer::EmitCallStackSetup(const CLirBuilder& b) const {
    const auto [first, count] = GetSymbolTable().callStack;
    if (count)
        b.Function(ECommonOpcode::SETIPSTACK, 0, {first}, {Reg(first)});
}

void CStageDecomposer::KeepThreadHeader(const CLirBuilder& b) const {
    if (!GetAdapterFlags().IsSet(EAdapterFlag::KeepThreadHeader))
        return;
    if (auto* use = b.RegisterCount(1).Move(ECommonOpcode::USEREG, {}, {Reg(0)}))
        use->SetFixedRegisters(true);
}

uint32_t CStageDecomposer::CreateSpillWrite(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    return translator_->CreateSpillWrite(block, position, access);
}

uint32_t CStageDecomposer::CreateFillRead(CVorn4LIRBasicBlock& block,
    const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) {
    return translator_->CreateFillRead(block, position, access);
}

bool CStageDecomposer::IsMainFunction() const {
    return !function_ || function_ == shader_.GetMainFunction();
}

uint32_t CStageDecomposer::GetCurrentFunctionIndex() const {
    return function_ ? function_->GetNumber() : 0;
}

void CStageDecomposer::UpdateMaxIfDepth(uint32_t depth) {
    maxIfDepth_ = std::max(maxIfDepth_, depth);
}

void CStageDecomposer::UpdateMaxLoopDepth(uint32_t depth) {
    maxLoopDepth_ = std::max(maxLoopDepth_, depth);
}

// ---- Resources

const SShaderData& CStageDecomposer::GetShaderData() const {
    return shader_.GetData();
}

const CShaderResourceDecl* CStageDecomposer::FindResources(ERegisterType type) const {
    switch (type) {
    case ERegisterType::Resource:
        return &shader_.GetSharedData().resources;
    case ERegisterType::WritableResource:
        return &shader_.GetSharedData().writableResources;
    case ERegisterType::GroupMemory:
        return shader_.GetGroupMemory();
    case ERegisterType::ThreadMemory:
        return shader_.GetThreadMemory();
    default:
        return nullptr;
    }
}

EResourceDimension CStageDecomposer::GetResourceDimension(uint32_t reg, ERegisterType type) const {
    const CShaderResourceDecl* resources = FindResources(type);
    return resources ? resources->GetRecord(reg).dimension : EResourceDimension::None;
}

EResourceReturnKind CStageDecomposer::GetResourceElementKind(
    uint32_t reg, ERegisterType type) const {
    const CShaderResourceDecl* resources = FindResources(type);
    return resources ? resources->GetRecord(reg).returnKind : kNoElementKind;
}

uint32_t CStageDecomposer::GetStructureStride(uint32_t reg, ERegisterType type) const {
    const CShaderResourceDecl* resources = FindResources(type);
    return resources ? resources->GetRecord(reg).stride : kNoStride;
}

uint32_t CStageDecomposer::GetGroupMemoryOffset(uint32_t reg) const {
    const CShaderResourceDecl* memory = shader_.GetGroupMemory();
    return memory ? memory->GetRecord(reg).offset : 0;
}

bool CStageDecomposer::UsesIndexedBindings() const {
    // A kernel of a single vertex has but one index.
    constexpr uint32_t kSingleVertexWidth = 4;
    const SShaderData& data = GetShaderData();
    return GetSimdWidth() > kSingleVertexWidth &&
           (data.indexesResources || data.indexesSamplers || data.indexesConstantBuffers);
}

// ---- Inputs and outputs

uint32_t CStageDecomposer::GetInputCount() const {
    return GetShaderData().inputs.GetCount();
}

uint32_t CStageDecomposer::GetOutputCount() const {
    return GetShaderData().outputs.GetCount();
}

uint32_t CStageDecomposer::GetHighestInputIndex() const {
    return GetShaderData().inputs.GetHighestIndex();
}

uint32_t CStageDecomposer::GetHighestOutputIndex() const {
    return GetShaderData().outputs.GetHighestIndex();
}

bool CStageDecomposer::IsOutputDeclared(uint32_t reg) const {
    return GetShaderData().outputs.IsDeclared(reg);
}

bool CStageDecomposer::IsInputIndexed(uint32_t reg) const {
    return GetShaderData().inputs.GetRecord(reg).isIndexable;
}

bool CStageDecomposer::IsOutputIndexed(uint32_t reg) const {
    return GetShaderData().outputs.GetRecord(reg).isIndexable;
}

uint32_t CStageDecomposer::GetLastIndexedInput() const {
    return GetShaderData().inputs.GetIndexableRange().highest;
}

uint32_t CStageDecomposer::GetIndexedInputCount() const {
    return GetShaderData().inputs.GetIndexableRange().count;
}

} // namespace Dovr3D
