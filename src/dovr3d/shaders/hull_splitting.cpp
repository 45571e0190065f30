// Brings the phases of a hull shader into the form in which each becomes a kernel.

#include <algorithm>

#include "dovr3d/shaders/hull_shader.h"

namespace Dovr3D {

namespace {

using CPhases = SHullShaderInfo::CPhases;

constexpr uint32_t kMostThreads = 16;

// Merges phases of one kind: first where that costs no time, because a longer phase runs beside
// them anyway, then until there are no more phases than threads.
class CPhaseMerger {
public:
    CPhaseMerger(CPhases& phases, bool isSingleInstance)
        : phases_(phases), limit_(isSingleInstance ? 1 : kMostThreads) {}

    uint32_t Run() {
        for (const auto pass : {&CPhaseMerger::MergeSharingOutputs, &CPhaseMerger::MergeSmall}) {
            if (limit_ > 1)
                (this->*pass)(false);
            (this->*pass)(true);
        }
        return result_;
    }

private:
    // A phase with fewer instructions isn't worth a thread of its own.
    static constexpr uint32_t kShortPhase = 16;
    static constexpr uint32_t kNone = UINT32_MAX;

    CPatchConstantShader& At(uint32_t i) const { return *phases_.GetElement(i); }
    uint32_t GetLength(uint32_t i) const { return At(i).GetProgram().length; }
    bool AreTooMany() const { return phases_.GetSize() > limit_; }

    bool ShareOutputs(uint32_t i, uint32_t j) const {
        for (uint32_t reg = 0; reg < kPatchRegisterCount; ++reg) {
            if (At(i).GetData().outputs.IsDeclared(reg) && At(j).GetData().outputs.IsDeclared(reg))
                return true;
        }
        return false;
    }

    // Puts the merged phase into the place of the first; the phases behind the second move up.
    bool Merge(uint32_t first, uint32_t second) {
        CPatchConstantShader* merged = nullptr;
        if (Succeeded(result_))
            result_ = At(first).MergeWith(At(second), merged);
        if (!Succeeded(result_))
            return false;
        SafeRelease(phases_.GetElement(first));
        SafeRelease(phases_.GetElement(second));
        phases_.GetElement(first) = merged;
        std::shift_left(phases_.begin() + second, phases_.end(), 1);
        (void)phases_.Resize(phases_.GetSize() - 1); // That takes no memory.
        return true;
    }

    void MergeSharingOutputs(bool isForced) {
        uint32_t longest = 0;
        for (uint32_t i = 0; i < phases_.GetSize(); ++i)
            longest = std::max(longest, GetLength(i));
        for (uint32_t i = 0; i < phases_.GetSize(); ++i) {
            for (uint32_t j = i + 1; At(i).IsMergeable() && j < phases_.GetSize();) {
                const bool isWanted =
                    At(j).IsMergeable() && ShareOutputs(i, j) &&
                    (GetLength(i) + GetLength(j) < longest || (isForced && AreTooMany()));
                if (!isWanted || !Merge(i, j))
                    ++j;
            }
        }
    }

    // The first of the shortest phases that can be merged, or kNone.
    uint32_t FindShortest(uint32_t except) const {
        uint32_t shortest = kNone;
        for (uint32_t i = 0; i < phases_.GetSize(); ++i) {
            if (i != except && At(i).IsMergeable() &&
                (shortest == kNone || GetLength(i) < GetLength(shortest)))
                shortest = i;
        }
        return shortest;
    }

    void MergeSmall(bool isForced) {
        for (;;) {
            const uint32_t first = FindShortest(kNone), second = FindShortest(first);
            if (second == kNone)
                return;
            uint32_t longest = 0;
            for (uint32_t i = 0; i < phases_.GetSize(); ++i)
                longest = std::max(longest, At(i).IsMergeable() ? GetLength(i) : 0);
            const bool isWanted = isForced ? AreTooMany()
                                           : GetLength(first) + GetLength(second) < longest ||
                                                 GetLength(first) < kShortPhase;
            if (!isWanted || !Merge(first, second))
                return;
        }
    }

    CPhases& phases_;
    const uint32_t limit_;
    uint32_t result_ = kSuccess;
};

// Numbers the instances of all phases, and answers how many there are.
uint32_t NumberInstances(const CPhases& phases) {
    uint64_t next = 0;
    for (CPatchConstantShader* phase : phases) {
        phase->GetInfo().firstInstance = static_cast<uint32_t>(next);
        next = std::min<uint64_t>(next + phase->GetInfo().instanceCount, UINT32_MAX);
    }
    return static_cast<uint32_t>(next);
}

} // namespace

uint32_t CHullShader::Split() {
    SHullShaderInfo& info = EditInfo();
    // Encoded instructions that were appended to the hull shader itself belong to no phase.
    if (info.isSplit || info.exceedsRegisterFiles || !IsEmpty() ||
        std::max(info.inputPatchSize, info.outputPatchSize) > kMostControlPoints)
        return kInvalidRequest;
    uint32_t result = ProvideControlPointPhase();
    info.currentPhase = nullptr;
    // Whether a single thread does all the work is decided here, by the length of the programs:
    // from now on they grow.
    info.isSingleInstance = IsSingleInstance();
    info.isSplit = true;

    if (Succeeded(result))
        result = UnrollInstances();
    for (CPhases* phases : {&info.forkPhases, &info.joinPhases}) {
        if (Succeeded(result))
            result = CPhaseMerger(*phases, info.isSingleInstance).Run();
        info.maxPhaseInstances = std::max(info.maxPhaseInstances, NumberInstances(*phases));
    }
    CompleteDeclarations();
    return Succeeded(result) ? ClosePrograms() : result;
}

uint32_t CHullShader::ProvideControlPointPhase() {
    SHullShaderInfo& info = EditInfo();
    // A control point has at least what any phase reads of it.
    info.ForEachPhase([&](const CHullMiniShader& phase) {
        MergeDeclarations(info.controlPointInputs, phase.GetData().inputs);
        return kSuccess;
    });
    const bool wasBegun = info.controlPointPhase;
    if (wasBegun && !info.controlPointPhase->IsEmpty())
        return kSuccess;
    SafeRelease(info.controlPointPhase);
    return info.outputPatchSize && (!wasBegun || info.controlPointInputs.GetCount())
               ? BuildPassThroughControlPointPhase()
               : kSuccess;
}

uint32_t CHullShader::UnrollInstances() {
    const SHullShaderInfo& info = GetInfo();
    for (const CPhases* phases : {&info.forkPhases, &info.joinPhases}) {
        const bool areTooMany = info.isSingleInstance || NumberInstances(*phases) > kMostThreads;
        for (CPatchConstantShader* phase : *phases) {
            const bool isWanted = phase->GetInfo().wantsUnrolling ||
                                  (areTooMany && phase->GetInfo().instanceCount != 1);
            if (const uint32_t result =
                    isWanted && phase->CanBeUnrolled() ? phase->Unroll() : kSuccess;
                !Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

// The output patch has room for all that any phase writes, and registers lie where their numbers
// say.
void CHullShader::CompleteDeclarations() {
    SHullShaderInfo& info = EditInfo();
    FillDeclarationHoles(info.controlPointInputs);
    if (CControlPointShader* phase = info.controlPointPhase) {
        FillDeclarationHoles(phase->GetData().outputs);
        MergeDeclarations(info.controlPointOutputs, phase->GetData().outputs);
        MergeDeclarations(info.patchConstantOutputs, phase->GetInfo().tessellationFactorOutputs);
    }
    info.ForEachPhase([&](CHullMiniShader& phase) {
        FillDeclarationHoles(phase.GetData().inputs);
        if (phase.GetKind() != EHullPhase::ControlPoint)
            MergeDeclarations(info.patchConstantOutputs, phase.GetData().outputs);
        return kSuccess;
    });
}

uint32_t CHullShader::ClosePrograms() {
    const SHullShaderInfo& info = GetInfo();
    return info.ForEachPhase([&](CHullMiniShader& phase) {
        uint32_t result = kSuccess;
        if (phase.GetProgram().callsSubroutines) {
            phase.DeclareTemporaryCount(info.maxTemporaryCount);
            result = phase.AppendInstructions(*info.subroutines);
        }
        return Succeeded(result) ? phase.AppendOpcode(EShaderOpcode::EndProgram) : result;
    });
}

// The state processor sees only the hull shader, and not its phases.
uint32_t CHullShader::FinalizeFromPhases() {
    SHullShaderInfo& info = EditInfo();
    info.ForEachPhase([&](const CHullMiniShader& phase) {
        const SShaderData& data = phase.GetData();
        info.indexesResources |= data.indexesResources;
        info.indexesSamplers |= data.indexesSamplers;
        info.indexesConstantBuffers |= data.indexesConstantBuffers;
        info.loadsRawMemory |= data.loadsRawMemory;
        for (const auto samplers : {&SShaderData::cubeSamplers, &SShaderData::flatSamplers,
                 &SShaderData::comparingSamplers, &SShaderData::plainSamplers,
                 &SShaderData::lodSamplers})
            info.*samplers |= data.*samplers;
        return kSuccess;
    });
    return Finalize();
}

} // namespace Dovr3D
