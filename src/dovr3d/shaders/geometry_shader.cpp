/*
 * Gathers what the driver needs to know about a geometry shader in one record that lives in its
 * shared data. While instructions are analyzed, indexed vertex inputs are noted. Finalize then
 * derives the rest, first from the declared outputs and then from a walk over the reachable
 * instructions that tracks nesting around emits and cuts, and only afterwards finalizes the base
 * class. The output topology must be in the record before Finalize, because the viewport result
 * depends on it.
 */
#include "dovr3d/shaders/geometry_shader.h"

namespace Dovr3D {

struct CGeometryShader::SData final : SShaderData {
    explicit SData(uint32_t level)
        : SShaderData({.inputs = level < 2 ? 108u : 204u, .outputs = 32}) {}
    // Gives back the reference that SetStreamOutput took for the record.
    ~SData() override { SafeRelease(streamOutput); }

    SGeometryShaderInfo info;
    Ktl::CObject<CAllocator>* streamOutput = nullptr;
};

// Finds out whether a geometry shader always emits the same vertices and cuts. What it has learnt
// from one function counts for the next ones too.
class CGeometryShader::CEmitAnalysis {
public:
    // Starts from the best case: hasSimpleEmits is true until AddEmit withdraws it, and nothing
    // raises it again during the walk.
    explicit CEmitAnalysis(SGeometryShaderInfo& info) : info_(info) {
        info_.emitsInFlowControl = false;
        info_.hasSimpleEmits = true;
        info_.conditionalEmitCount = 0;
    }

    // Relies on the order of the opcodes: cuts and emits form one range from Cut to EmitCutStream,
    // and those from Emit on put out a vertex. Reordering the enumeration would break both tests.
    void Add(EShaderOpcode opcode) {
        using enum EShaderOpcode;
        if (IsFlowControlOpcode(opcode))
            FollowFlow(opcode);
        else if (opcode >= Cut && opcode <= EmitCutStream)
            AddEmit(opcode >= Emit);
    }

private:
    void FollowFlow(EShaderOpcode opcode) {
        using enum EShaderOpcode;
        switch (opcode) {
        case IfCompare:
        case IfSignedCompare:
        case IfUnsignedCompare:
        case If:
            ++ifDepth_;
            break;
        case Else:
            ++elseDepth_;
            break;
        case EndIf:
            EndIfBlock();
            break;
        case Loop:
        case While:
        case Do:
        case Repeat:
            ++loopDepth_;
            break;
        case EndLoop:
        case EndWhile:
        case EndDoIf:
        case EndRepeat:
            --loopDepth_;
            break;
        case Switch:
            // A switch raises ifDepth_ as well; EndSwitch takes that back through EndIfBlock.
            ++switchDepth_;
            ++ifDepth_;
            break;
        case EndSwitch:
            --switchDepth_;
            EndIfBlock();
            break;
        case CallIf:
            info_.hasConditionalCallsOrReturns = true;
            [[fallthrough]];
        case Call:
            // From here to the next return in instruction order, emits count as standing
            // elsewhere, even those that follow the call in the same function.
            isInCall_ = true;
            break;
        case Label:
            isInLabel_ = true;
            break;
        case ReturnIf:
            info_.hasConditionalCallsOrReturns = true;
            [[fallthrough]];
        case Return:
            isInCall_ = isInLabel_ = false;
            break;
        default:
            break;
        }
    }
    void EndIfBlock() {
        --ifDepth_;
        if (elseDepth_)
            --elseDepth_;
    }

    // Sorts an emit or cut by where it stands. A cut in a plain if sets emitsInFlowControl but
    // leaves hasSimpleEmits true. An emit there clears hasSimpleEmits and adds 1 to
    // conditionalEmitCount. An emit in a loop clears it too, but sets emitsInLoopsOrSwitches and
    // leaves the count alone.
    void AddEmit(bool emitsVertex) {
        const bool isElsewhere =
            elseDepth_ || switchDepth_ || loopDepth_ || isInCall_ || isInLabel_;
        if (!ifDepth_ && !isElsewhere)
            return;
        info_.emitsInFlowControl = true;
        if (isElsewhere || emitsVertex)
            info_.hasSimpleEmits = false;
        if (!emitsVertex)
            return;
        info_.conditionalEmitCount += !isElsewhere;
        info_.emitsInLoopsOrSwitches |= loopDepth_ || switchDepth_;
    }

    SGeometryShaderInfo& info_;
    int32_t ifDepth_ = 0;
    int32_t elseDepth_ = 0;
    int32_t switchDepth_ = 0;
    int32_t loopDepth_ = 0;
    bool isInCall_ = false;
    bool isInLabel_ = false;
};

// The accessors below cast the record to SData without a check, so the shader must be set up with
// exactly this type.
uint32_t CGeometryShader::Initialize() {
    return InitializeCommon(new SData(GetLevel()));
}

CGeometryShader* CGeometryShader::Clone() const {
    return CloneShader(*this);
}

const SGeometryShaderInfo& CGeometryShader::GetInfo() const {
    return static_cast<const SData&>(GetData()).info;
}

SGeometryShaderInfo& CGeometryShader::GetInfo() {
    return static_cast<SData&>(GetData()).info;
}

void CGeometryShader::SetStreamOutput(Ktl::CObject<CAllocator>* streamOutput) {
    // A clone doesn't change the record of the shader that it was made from.
    if (IsClone())
        return;
    auto& data = static_cast<SData&>(GetData());
    // The new reference is taken before the old one is released. If the same object is set again
    // and the record holds its last reference, the other order would destroy it.
    if (streamOutput)
        streamOutput->IncRefCount();
    SafeRelease(data.streamOutput);
    data.streamOutput = streamOutput;
}

// Adds no reference, so a caller that keeps the pointer beyond the record's hold on it must take
// its own.
Ktl::CObject<CAllocator>* CGeometryShader::GetStreamOutput() const {
    return static_cast<const SData&>(GetData()).streamOutput;
}

void CGeometryShader::SetRelativeInputIndexing(bool on) {
    GetInfo().hasRelativeInputIndexing = on;
}

bool CGeometryShader::HasRelativeInputIndexing() const {
    return GetInfo().hasRelativeInputIndexing;
}

// The flag is only raised here, never cleared, so one indexed vertex access is enough whatever
// follows.
void CGeometryShader::AnalyzeInstruction(const CShaderInstruction& instruction) {
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        const SSourceToken token = instruction.GetSourceOperand(slot);
        if (token.GetType() == ERegisterType::Input && token.HasSecondRelativeIndex())
            GetInfo().hasRelativeInputIndexing = true;
    }
    CShader::AnalyzeInstruction(instruction);
}

// A failed walk is answered at once, and the base class is then not finalized.
uint32_t CGeometryShader::Finalize() {
    AnalyzeOutputs();
    const uint32_t result = AnalyzeEmits();
    return Succeeded(result) ? CShader::Finalize() : result;
}

void CGeometryShader::AnalyzeOutputs() {
    SGeometryShaderInfo& info = GetInfo();
    const CShaderOutputDecl& outputs = GetData().outputs;
    bool writesViewport = false;
    info.writesPosition = false;
    for (uint32_t reg = 0; reg < outputs.GetCapacity(); ++reg) {
        if (!outputs.IsDeclared(reg))
            continue;
        // One register can carry several usages, so the position or viewport may be found in any
        // of them.
        for (EShaderUsage usage : outputs.GetRecord(reg).usages) {
            info.writesPosition |= usage == EShaderUsage::Position;
            writesViewport |= usage == EShaderUsage::Viewport;
        }
    }
    constexpr uint32_t kTriangleStrip = 12;
    constexpr uint32_t kReversedTriangleStrip = 14;
    // A viewport output with topology 12 or 14 gives true; the same output with topology 4 gives
    // false.
    info.writesViewportOfStrips =
        writesViewport &&
        (info.outputTopology == kTriangleStrip || info.outputTopology == kReversedTriangleStrip);
}

// One analysis object lasts for the whole walk, as the nesting depths must carry over from each
// instruction to the next. If the walk fails, the record keeps what was found up to then.
uint32_t CGeometryShader::AnalyzeEmits() {
    CEmitAnalysis analysis(GetInfo());
    return ForEachInstruction([&](const CShaderFunction&, const CShaderInstruction& instruction) {
        analysis.Add(instruction.GetOpcode());
    });
}

} // namespace Dovr3D
