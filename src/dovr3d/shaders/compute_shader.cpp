/*
 * Gathers what a compute shader declares and checks it before use. The Declare functions and
 * AnalyzeInstruction record into one SComputeShaderInfo, held by the shader's SData; nearly all
 * checking waits for ValidateDeclarations. That step also gives the memory blocks their offsets
 * and totals, so these mean nothing earlier. The state stream later reads the group size and the
 * component masks to build the payload of each thread.
 */
#include "dovr3d/shaders/compute_shader.h"

#include <algorithm>
#include <bit>

namespace Dovr3D {

struct CComputeShader::SData final : SShaderData {
    SData() : SShaderData({.inputs = 4}) {}

    // The base data comes first, then the two memory declarations; the first failure is returned
    // and the rest is skipped.
    uint32_t Initialize() override {
        uint32_t result = SShaderData::Initialize();
        if (Succeeded(result))
            result = info.groupMemory.Initialize();
        return Succeeded(result) ? info.threadMemory.Initialize() : result;
    }
    uint32_t FinalizeDeclarations() override {
        uint32_t result = SShaderData::FinalizeDeclarations();
        if (Succeeded(result))
            result = info.groupMemory.Finalize();
        return Succeeded(result) ? info.threadMemory.Finalize() : result;
    }

    SComputeShaderInfo info;
};

namespace {

// Smaller alignments, 0 included, are raised to this one.
constexpr uint32_t kMinimumAlignment = 4;

// Each dimension must lie between 1 and 1024, and so must their product: {32, 32, 1} gives 1024
// and passes, {32, 32, 2} gives 2048 and fails.
bool IsThreadGroupSizeValid(const std::array<uint32_t, 3>& size) {
    constexpr uint32_t kMaxThreads = 1024;
    // With each factor limited to 1024 before it is multiplied, the product stays at or below 2^30
    // and cannot overflow.
    uint64_t threads = 1;
    for (uint32_t count : size) {
        if (count == 0 || count > kMaxThreads)
            return false;
        threads *= count;
    }
    return threads <= kMaxThreads;
}

// The components that a usage has; 0 for usages that no compute shader reads.
uint32_t GetUsageComponents(EShaderUsage usage) {
    switch (usage) {
    case EShaderUsage::ThreadId:
    case EShaderUsage::ThreadGroupId:
    case EShaderUsage::ThreadIdInGroup:
        return 0x7;
    case EShaderUsage::ThreadIndexInGroup:
        return 0x1;
    default:
        return 0;
    }
}

bool AreInputsValid(const CShaderInputDecl& inputs) {
    for (uint32_t reg = 0; reg < inputs.GetCapacity(); ++reg) {
        const SShaderInputDeclType& record = inputs.GetRecord(reg);
        for (uint32_t component = 0; component < 4; ++component) {
            const bool isDeclared = record.componentMask >> component & 1;
            // Usages are kept for each component, so one register can mix them. ThreadIndexInGroup
            // has only x: declared in y, 0x1 >> 1 & 1 gives 0 and the input is refused.
            const bool exists = GetUsageComponents(record.usages[component]) >> component & 1;
            if (isDeclared && !exists)
                return false;
        }
    }
    return true;
}

// Puts the blocks one behind the other.
uint32_t LayOutMemory(CShaderResourceDecl& memory, uint32_t& totalSize) {
    constexpr uint64_t kMaxSize = 32768;
    uint64_t end = 0;
    for (uint32_t reg = 0; reg < memory.GetCapacity(); ++reg) {
        // This is a copy, so the offset takes effect only through SetRecord below.
        SShaderResourceDeclType block = memory.GetRecord(reg);
        // Blocks placed at dispatch get no offset here and count neither towards the total nor
        // towards the limit.
        if (!memory.IsDeclared(reg) || block.isPlacedAtDispatch)
            continue;
        const uint64_t alignment = std::max(block.alignment, kMinimumAlignment);
        // The rounding below works with a bit mask, which is correct only for powers of two.
        if (!std::has_single_bit(alignment))
            return kInvalidRequest;
        // Rounds up to the next multiple of the alignment: an end of 20 with alignment 8 gives 27
        // & ~7, which is 24.
        const uint64_t offset = (end + alignment - 1) & ~(alignment - 1);
        const bool isStructured = block.returnKind == EResourceReturnKind::Structured;
        // For a structured block, size counts elements: 10 elements with a stride of 12 take 120
        // bytes. A raw block's size is already in bytes. The product is taken in 64 bits so that a
        // huge declaration reaches the limit check instead of wrapping.
        end = offset + uint64_t{block.size} * (isStructured ? block.stride : 1);
        if (end > kMaxSize)
            return kInvalidRequest;
        block.offset = static_cast<uint32_t>(offset);
        memory.SetRecord(reg, block);
    }
    // Reached only if all blocks fit; on failure the caller's total is left as it was.
    totalSize = static_cast<uint32_t>(end);
    return kSuccess;
}

// The offset is left open here, and LayOutMemory fills it in when the declarations are validated.
void DeclareMemory(
    CShaderResourceDecl& memory, uint32_t reg, const SShaderResourceDeclType& block) {
    memory.Declare(reg);
    memory.SetRecord(reg, block);
}

} // namespace

uint32_t SComputeShaderInfo::CountBlocksPlacedAtDispatch(uint32_t end) const {
    uint32_t count = 0;
    // The comparison yields 0 or 1 for each block. The bound is exclusive, and its default takes
    // in every register.
    for (const uint32_t block : groupMemory.GetDeclaredIndices())
        count += block < end && groupMemory.GetRecord(block).isPlacedAtDispatch;
    return count;
}

uint32_t CComputeShader::Initialize() {
    return InitializeCommon(new SData);
}

CComputeShader* CComputeShader::Clone() const {
    return CloneShader(*this);
}

const SComputeShaderInfo& CComputeShader::GetInfo() const {
    // The cast holds because Initialize installs an SData and no other kind of data.
    return static_cast<const SData&>(GetData()).info;
}

SComputeShaderInfo& CComputeShader::GetInfo() {
    return static_cast<SData&>(GetData()).info;
}

void CComputeShader::SetThreadGroupSize(uint32_t x, uint32_t y, uint32_t z) {
    SComputeShaderInfo& info = GetInfo();
    if (info.hasThreadGroupSize || info.isThreadGroupSizeDeferred)
        return;
    info.threadGroupSize = {x, y, z};
    info.hasThreadGroupSize = true;
}

void CComputeShader::DeferThreadGroupSize() {
    // With a size already set this stores false, and SetThreadGroupSize does nothing once the flag
    // is true, so the two flags exclude each other.
    GetInfo().isThreadGroupSizeDeferred = !GetInfo().hasThreadGroupSize;
}

// Masks add up over several declarations of the same usage: x (0x1) and later z (0x4) leave 0x5.
void CComputeShader::DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    SComputeShaderInfo& info = GetInfo();
    switch (usage) {
    case EShaderUsage::ThreadId:
        info.threadIdMask |= mask;
        break;
    case EShaderUsage::ThreadGroupId:
        info.threadGroupIdMask |= mask;
        break;
    case EShaderUsage::ThreadIdInGroup:
        info.threadIdInGroupMask |= mask;
        break;
    case EShaderUsage::ThreadIndexInGroup:
        info.threadIndexInGroupMask |= mask;
        break;
    // Other usages are not refused at this point; the call still goes on to the base, and
    // AreInputsValid judges the inputs later.
    default:
        break;
    }
    CShader::DeclareInput(reg, usage, mask);
}

void CComputeShader::DeclareRawGroupMemory(uint32_t reg, uint32_t size, uint32_t alignment) {
    DeclareMemory(GetInfo().groupMemory, reg,
        {.dimension = EResourceDimension::Buffer,
            .returnKind = EResourceReturnKind::Raw,
            .size = size,
            .alignment = alignment});
}

// The element count travels in the size field, and LayOutMemory multiplies it by the stride.
void CComputeShader::DeclareStructuredGroupMemory(uint32_t reg, uint32_t stride, uint32_t count) {
    DeclareMemory(GetInfo().groupMemory, reg,
        {.dimension = EResourceDimension::Buffer,
            .returnKind = EResourceReturnKind::Structured,
            .stride = stride,
            .size = count,
            .alignment = kMinimumAlignment});
}

// No size is given, as the block takes no part in the layout. The state stream refuses to build a
// payload for a shader with more than one such block.
void CComputeShader::DeclareExternalGroupMemory(uint32_t reg, uint32_t alignment) {
    DeclareMemory(GetInfo().groupMemory, reg,
        {.dimension = EResourceDimension::Buffer,
            .returnKind = EResourceReturnKind::Raw,
            .isPlacedAtDispatch = true,
            .alignment = alignment});
}

void CComputeShader::DeclareThreadMemory(uint32_t reg, uint32_t size, uint32_t alignment) {
    DeclareMemory(GetInfo().threadMemory, reg,
        {.dimension = EResourceDimension::Buffer,
            .returnKind = EResourceReturnKind::Raw,
            .size = size,
            .alignment = alignment});
}

void CComputeShader::DeclarePointer(uint32_t reg) {
    GetInfo().pointers.Declare(reg);
}

void CComputeShader::DeclareExtraSurface(uint32_t index) {
    GetInfo().extraSurfaces.Declare(index);
}

const CShaderResourceDecl* CComputeShader::GetGroupMemory() const {
    return &GetInfo().groupMemory;
}

const CShaderResourceDecl* CComputeShader::GetThreadMemory() const {
    return &GetInfo().threadMemory;
}

bool CComputeShader::IsPointerDeclared(uint32_t reg) const {
    return GetInfo().pointers.IsDeclared(reg);
}

void CComputeShader::AnalyzeInstruction(const CShaderInstruction& instruction) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = instruction.GetOpcode();
    SComputeShaderInfo& info = GetInfo();
    // Both flags only accumulate: one matching instruction anywhere in the shader is enough, and
    // later ones cannot reset them.
    info.usesCounters |= opcode == CounterIncrement || opcode == CounterDecrement;
    // Synchronisation with an odd sub-code has the whole group wait.
    info.synchronizesThreads |=
        opcode == Synchronize && (instruction.GetOpcodeToken().GetSubCode() & 1);
    CShader::AnalyzeInstruction(instruction);
}

uint32_t CComputeShader::ValidateDeclarations() {
    SComputeShaderInfo& info = GetInfo();
    // The two kinds of memory are laid out apart, each from offset 0 and each with the full size
    // limit to itself.
    for (const auto& [memory, size] : {std::pair(&info.groupMemory, &info.groupMemorySize),
             std::pair(&info.threadMemory, &info.threadMemorySize)}) {
        const uint32_t result = LayOutMemory(*memory, *size);
        if (!Succeeded(result))
            return result;
    }
    // The group size must either be set and valid or be deferred to the dispatch; a shader that
    // did neither is refused.
    const bool isValid = AreInputsValid(GetData().inputs) && GetLevel() >= 2 &&
                         GetLevel() <= kHighestLevel &&
                         (info.hasThreadGroupSize ? IsThreadGroupSizeValid(info.threadGroupSize)
                                                  : info.isThreadGroupSizeDeferred);
    return isValid ? kSuccess : kInvalidRequest;
}

} // namespace Dovr3D
