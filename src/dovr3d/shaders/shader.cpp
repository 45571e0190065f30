/*
 * Fills the record that describes a shader while it is being made. Each declaration goes into a
 * list of the record, and input and output registers beyond their list are noted in
 * exceedsRegisterFiles. Clones hold the same record, so a declaration made through one shader is
 * seen by the others. InitializeCommon has to come first, because the other methods use the record
 * without testing it for null; Finalize then finalises the lists.
 */
#include "dovr3d/shaders/shader.h"

#include <algorithm>

#include "dovr3d/shaders/shader_hash.h"

namespace Dovr3D {

namespace {

// Marks the registers as indexable and widens the list's range. Answers how many were not marked
// before.
template <class List>
uint32_t AddIndexableRange(List& list, uint32_t first, uint32_t last) {
    uint32_t newCount = 0;
    // The callers compare last with the list's capacity beforehand; with the highest 32-bit number
    // this loop would never end.
    for (uint32_t reg = first; reg <= last; ++reg) {
        // Registers that an earlier range marked add nothing: after 2 to 5, the range 4 to 7 adds
        // 2.
        newCount += !list.GetRecord(reg).isIndexable;
        list.SetIndexable(reg, true);
    }
    SIndexableRange& range = list.GetIndexableRange();
    range.highest = std::max(range.highest, last);
    range.lowest = std::min(range.lowest, first);
    return newCount;
}

} // namespace

// The reference taken here is the one that the destructor gives back. Hash and trace mode are
// copied, so a later change in the source doesn't reach the clone.
CShader::CShader(const CShader& other)
    : CObject(other), stage_(other.stage_), level_(other.level_), data_(other.data_),
      hash_(other.hash_), kernelTraceMode_(other.kernelTraceMode_),
      isBuiltAsynchronously_(other.isBuiltAsynchronously_),
      precompiledKernel_(other.precompiledKernel_), isClone_(true) {
    data_->IncRefCount();
}

uint32_t CShader::InitializeCommon(SShaderData* data) {
    data_ = data;
    if (!data_)
        return kOutOfMemory;
    data_->IncRefCount();
    // When this fails the record stays in data_, and the destructor releases it.
    return data_->Initialize();
}

void CShader::DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    CShaderInputDecl& inputs = data_->inputs;
    data_->exceedsRegisterFiles |= reg >= inputs.GetCapacity();
    inputs.Declare(reg);
    inputs.AddComponents(reg, mask);
    inputs.SetUsage(reg, mask, usage);
}

// The count leaves out gaps between ranges: 2 to 3 and 6 to 7 give 4. A range that ends beyond the
// list marks no register and only sets the flag; one whose first is above its last is ignored.
void CShader::DeclareInputRange(uint32_t first, uint32_t last) {
    CShaderInputDecl& inputs = data_->inputs;
    if (last >= inputs.GetCapacity())
        data_->exceedsRegisterFiles = true;
    else if (first <= last)
        inputs.GetIndexableRange().count += AddIndexableRange(inputs, first, last);
}

void CShader::DeclareOutputRange(uint32_t first, uint32_t last) {
    CShaderOutputDecl& outputs = data_->outputs;
    if (last >= outputs.GetCapacity()) {
        data_->exceedsRegisterFiles = true;
    } else if (first <= last) {
        AddIndexableRange(outputs, first, last);
        // Unlike the inputs' count, this one spans the gaps: 2 to 3 and 6 to 7 give 7 - 2 + 1 = 6,
        // though 4 and 5 are not marked by it.
        SIndexableRange& range = outputs.GetIndexableRange();
        range.count = range.highest - range.lowest + 1;
    }
}

void CShader::DeclareOutput(uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask) {
    // The flag for clip and cull distances is worked out anew when the declarations are finalised;
    // the other two stay as they are set here.
    switch (usage) {
    case EShaderUsage::ClipDistance:
    case EShaderUsage::CullDistance:
        data_->writesClipOrCullDistances = true;
        break;
    case EShaderUsage::RenderTargetSlice:
        data_->writesRenderTargetSlice = true;
        break;
    case EShaderUsage::Viewport:
        data_->writesViewport = true;
        break;
    default:
        break;
    }
    CShaderOutputDecl& outputs = data_->outputs;
    data_->exceedsRegisterFiles |= reg >= outputs.GetCapacity();
    outputs.Declare(reg);
    outputs.AddComponents(reg, mask);
    outputs.SetUsage(reg, mask, usage);
    outputs.SetUsageIndex(reg, mask, usageIndex);
}

void CShader::DeclareTemporary(uint32_t index) {
    data_->temporaries.Declare(index);
}

void CShader::DeclareTemporaryCount(uint32_t count) {
    // Without this test, count - 1 would wrap round to 4294967295.
    if (count == 0)
        return;
    data_->temporaries.Declare(0);
    data_->temporaries.Declare(count - 1);
}

void CShader::DeclareIndexedTemporaryArray(uint32_t index, uint32_t size) {
    CShaderIndexedTemporaryArrayDecl& arrays = data_->indexedTemporaries;
    arrays.Declare(index);
    SIndexedTempDeclType record = arrays.GetRecord(index);
    record.size = size;
    arrays.SetRecord(index, record);
}

void CShader::SetIndexedTemporaryArrayAttribute(uint32_t index, bool isInRegisters) {
    CShaderIndexedTemporaryArrayDecl& arrays = data_->indexedTemporaries;
    SIndexedTempDeclType record = arrays.GetRecord(index);
    record.isInRegisters = isInRegisters;
    arrays.SetRecord(index, record);
}

void CShader::UndeclareIndexedTemporaryArray(uint32_t index) {
    data_->indexedTemporaries.Undeclare(index);
}

void CShader::DeclareDirectConstant(uint32_t index) {
    GetSharedData().directConstants.Declare(index);
}

void CShader::DeclareConstantBuffer(uint32_t index) {
    data_->constantBuffers.Declare(index);
}

void CShader::DeclareSampler(uint32_t index) {
    data_->samplers.Declare(index);
}

void CShader::DeclareResource(
    uint32_t index, EResourceDimension dimension, EResourceReturnKind returnKind) {
    data_->resources.Declare(index);
    data_->resources.SetRecord(index, {.dimension = dimension, .returnKind = returnKind});
}

void CShader::DeclareWritableResource(uint32_t index, EResourceDimension dimension,
    EResourceReturnKind returnKind, bool declarationFlag) {
    data_->writableResources.Declare(index);
    data_->writableResources.SetRecord(index,
        {.dimension = dimension, .returnKind = returnKind, .declarationFlag = declarationFlag});
}

void CShader::DeclareWritableRawResource(uint32_t index, bool declarationFlag) {
    DeclareWritableResource(
        index, EResourceDimension::Buffer, EResourceReturnKind::Raw, declarationFlag);
}

void CShader::DeclareWritableStructuredResource(
    uint32_t index, uint32_t stride, bool declarationFlag) {
    data_->writableResources.Declare(index);
    data_->writableResources.SetRecord(index, {.dimension = EResourceDimension::Buffer,
                                                  .returnKind = EResourceReturnKind::Structured,
                                                  .declarationFlag = declarationFlag,
                                                  .stride = stride});
}

void CShader::DeclareTraceBuffer(uint32_t index, uint32_t stride) {
    CShaderResourceDecl& buffer = data_->traceBuffer;
    // Zero needs a test of its own, since 0 % 4 is 0 as well. A stride of 6 leaves 2 and is
    // refused. The caller isn't told.
    if (buffer.GetCount() || stride == 0 || stride % sizeof(uint32_t) != 0)
        return;
    buffer.Declare(index);
    buffer.SetRecord(index, {.dimension = EResourceDimension::Buffer,
                                .returnKind = EResourceReturnKind::Structured,
                                .stride = stride});
}

void CShader::DeclareControlPointInput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    CShaderOutputDecl& inputs = data_->controlPointInputs;
    inputs.Declare(reg);
    inputs.AddComponents(reg, mask);
    inputs.SetUsage(reg, mask, usage);
    inputs.SetUsageIndex(reg, mask, 0);
}

uint32_t CShader::AppendInstruction(CShaderInstruction& instruction) {
    return data_->instructions->Append(instruction);
}

uint32_t CShader::AppendTokens(std::span<const uint8_t> tokens) {
    return data_->instructions->AppendEncoded(tokens);
}

void CShader::SetInstructions(CShaderInstructionList& instructions) {
    SafeRelease(data_->instructions);
    data_->instructions = &instructions;
}

uint32_t CShader::AddFunction(CShaderFunction* function) {
    if (!function || !function->GetInstructions())
        return kInvalidRequest;
    // Comes before the function joins a list, so that a failure leaves both lists as they were.
    const uint32_t result = function->GetInstructions()->BuildIndex();
    if (!Succeeded(result))
        return result;
    const bool isBody = function->GetKind() == EFunctionKind::InterfaceBody;
    // Interface bodies have a list of their own, so they never take number 0 of the other, where
    // GetMainFunction looks.
    return (isBody ? data_->interfaceBodies : data_->functions).AddFunction(function);
}

uint32_t CShader::CollectBodyFunctions(
    uint32_t body, std::span<CShaderFunction*> functions, uint32_t& count) const {
    count = 0;
    uint32_t result = kSuccess;
    // After a failure further calls return at once, which keeps the first error as the answer. A
    // copy gets the body it was made from as its origin.
    const auto create = [&](uint32_t number) {
        if (!Succeeded(result))
            return;
        if (count == functions.size()) {
            result = kInvalidRequest;
            return;
        }
        result = CShaderFunction::Create(EFunctionKind::InterfaceBody, number, functions[count]);
        if (Succeeded(result))
            functions[count++]->SetOrigin(body);
    };
    // With body 3, copies 8 and 9 and room for two functions, 3 and 8 are created; 9 then finds
    // count at 2, and both are released again. FinalizeDeclarations deletes the list of copies, so
    // this has to run before it.
    create(body);
    for (const SShaderData::SBodyCopy& copy : data_->bodyCopies) {
        if (copy.body == body)
            create(copy.copy);
    }
    while (!Succeeded(result) && count > 0)
        SafeRelease(functions[--count]);
    return result;
}

// The slots follow the first interfaceInstanceCount entries, and each call site takes arraySize of
// them. With arraySize 4, call site 2, interfaceInstanceCount 10, instanceBase 3 and interface 6
// of an array that begins at 5, the slot is 8 + 10 + 3 + 1 = 22. On failure slot is left
// untouched.
bool CShader::GetCallSiteSlot(uint32_t interfaceNumber, uint32_t callSite, uint32_t& slot) const {
    const SShaderData& data = GetSharedData();
    SShaderInterfaceDeclType record;
    if (!data.interfaces.GetInterface(interfaceNumber, record) || callSite >= record.callSiteCount)
        return false;
    // All interfaces of an array have the record of the first one.
    slot = record.arraySize * callSite + data.interfaceInstanceCount + record.instanceBase +
           interfaceNumber - record.number;
    return true;
}

uint32_t CShader::Finalize() {
    const uint32_t result = data_->FinalizeDeclarations();
    // The flag is in the shared record: once it is set, Clone answers null for this shader and for
    // its clones.
    if (Succeeded(result))
        data_->isFinalized = true;
    return result;
}

uint32_t CShader::ComputeHash() {
    const std::span<const uint8_t> encoded = data_->instructions->GetEncoded();
    // No bytes although there are instructions means that encoding failed. A list that is really
    // empty passes and is hashed with length 0.
    if (encoded.empty() && !data_->instructions->IsEmpty())
        return kOutOfMemory;
    hash_ =
        ComputeShaderHash(encoded.data(), static_cast<uint32_t>(encoded.size() / sizeof(uint32_t)));
    return kSuccess;
}

} // namespace Dovr3D
