#include "dovr3d/compiler/kernels/register_allocation.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/kernels/spill_candidates.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

namespace {

// Values with few neighbours are taken out of the graph until none is left, and placed in the
// opposite order: each then finds room, as only those placed before it can be in its way. When all
// that remain have too many neighbours, one of them is taken out all the same; it may be lucky.
class CAllocationAttempt {
public:
    CAllocationAttempt(CVorn4LIRInterferenceGraph& interference,
        const CVorn4ShaderSymbolTable& symbols, const SSpillCosts& costs,
        const SAllocationOptions& options, SRegisterAllocation& allocation)
        : interference_(interference), symbols_(symbols), costs_(costs), options_(options),
          allocation_(allocation), placement_(interference, options.file, allocation.assignment),
          usesBanks_(options.usesBanks) {}

    uint32_t Run(const CRegisterList& endOfThreadRegisters);

private:
    using CValues = Ktl::CSparseSet<CAllocator>;

    uint32_t Initialize();
    void BeginAnew();
    // Whether the attempt may be repeated without register banks when a value finds no place in its
    // bank. The first such value is then enough to know: there is no need to place the others.
    bool MayDropBanks() const { return usesBanks_ && options_.mayDropBanks; }
    bool LacksPlace() const { return allocation_.lacksRegisters || allocation_.wantsRename; }
    void PlaceFixedValues(const CRegisterList& endOfThreadRegisters);
    void PlaceAtTop(uint32_t head);
    uint32_t CountFreePlaces() const;

    void Classify();
    void Simplify();
    uint64_t GetSpillWeight(uint32_t head) const;
    bool HasFewNeighbours(uint32_t head) const;
    bool IsFlag(uint32_t head) const {
        return interference_.GetNode(head).kind == ERegisterKind::Flag;
    }

    void Select();
    bool PlaceGeneral(uint32_t head);
    bool PlaceFlag(uint32_t head);
    void LackPlaceFor(uint32_t head);

    // How many registers of the value live too shortly for spilling to help.
    uint32_t CountShortLived(uint32_t head) const;

    CVorn4LIRInterferenceGraph& interference_;
    const CVorn4ShaderSymbolTable& symbols_;
    const SSpillCosts& costs_;
    const SAllocationOptions& options_;
    SRegisterAllocation& allocation_;
    CRegisterPlacement placement_;

    uint32_t freePlaces_ = 0;
    CValues fixed_;
    CValues fewNeighbours_;
    CSpillCandidates manyNeighbours_;
    // The values of which some registers live too shortly for spilling to help.
    CRegisterSet mustStay_;
    // The values in the order in which they were taken out of the graph.
    CRegisterList order_;
    uint32_t orderCount_ = 0;

    bool usesBanks_;
    bool canMakeRoom_ = true;
    uint32_t firstStart_ = 0;
};

uint32_t CAllocationAttempt::Run(const CRegisterList& endOfThreadRegisters) {
    const uint32_t result = Initialize();
    if (!Succeeded(result))
        return result;
    interference_.ComputeWeightedDegrees();
    PlaceFixedValues(endOfThreadRegisters);
    freePlaces_ = CountFreePlaces();
    Classify();
    Simplify();
    Select();
    if (MayDropBanks() && LacksPlace()) {
        usesBanks_ = false;
        BeginAnew();
        PlaceFixedValues(endOfThreadRegisters);
        Select();
    }
    // Values that are spilled for lack of memory alone would stay in scratch memory for as long as
    // the program lives.
    return placement_.HasFailed() ? kOutOfMemory : kSuccess;
}

uint32_t CAllocationAttempt::Initialize() {
    const uint32_t count = interference_.GetRegisterCount();
    for (CValues* set : {&fixed_, &fewNeighbours_, &allocation_.spilled, &allocation_.renamed}) {
        set->Clear();
        if (!set->Resize(count))
            return kOutOfMemory;
    }
    if (!allocation_.assignment.Resize(count) || !order_.Resize(count) ||
        !mustStay_.Resize(count) || !manyNeighbours_.Initialize(count))
        return kOutOfMemory;
    BeginAnew();
    return placement_.Initialize(std::max(options_.budget, options_.flagCount));
}

void CAllocationAttempt::BeginAnew() {
    allocation_.spilled.Clear();
    allocation_.registersUsed = 0;
    allocation_.lacksRegisters = allocation_.lacksFlags = allocation_.wantsRename = false;
    fixed_.Clear();
    placement_.RemoveAll();
    canMakeRoom_ = true;
    firstStart_ = 0;
}

// ---- Values with places of their own

void CAllocationAttempt::PlaceFixedValues(const CRegisterList& endOfThreadRegisters) {
    const uint32_t payloadCount =
        std::min(symbols_.GetPayloadRegisterCount(), interference_.GetRegisterCount());
    for (uint32_t reg = 0; reg < payloadCount; ++reg) {
        allocation_.assignment.GetElement(reg) = reg;
        fixed_.Add(reg);
    }
    if (interference_.GetPlatformDescriptor().renderCoreGeneration == kGeneration6)
        return;
    for (uint32_t reg : endOfThreadRegisters) {
        const uint32_t head = interference_.GetNode(reg).head;
        if (interference_.IsHead(head) && !fixed_.IsMember(head))
            PlaceAtTop(head);
    }
}

void CAllocationAttempt::PlaceAtTop(uint32_t head) {
    // The hardware takes the last message of a thread from these registers.
    constexpr uint32_t kLastRegisters = 16;
    fixed_.Add(head);
    const uint32_t width = interference_.GetNode(head).width;
    for (uint32_t end = options_.budget; end >= width; --end) {
        const uint32_t start = end - width;
        if (start + kLastRegisters < options_.budget)
            break;
        if (placement_.FindRegister(head, {.limit = end, .firstStart = start}) == start) {
            placement_.Place(head, start);
            allocation_.registersUsed = options_.budget;
            return;
        }
    }
    LackPlaceFor(head);
}

// How many registers the payload leaves. Its gaps don't count: a value that takes several registers
// would not fit in there.
uint32_t CAllocationAttempt::CountFreePlaces() const {
    uint32_t used = 0;
    uint32_t end = 0;
    for (uint32_t reg = 0; reg < symbols_.GetPayloadRegisterCount(); ++reg) {
        if (interference_.GetNode(reg).kind != ERegisterKind::General)
            continue;
        ++used;
        end = reg + 1;
    }
    return options_.budget - std::min(options_.budget, end - used);
}

// ---- Taking the graph apart

bool CAllocationAttempt::HasFewNeighbours(uint32_t head) const {
    return interference_.GetEffectiveDegree(head) <=
           (IsFlag(head) ? options_.flagCount : freePlaces_);
}

void CAllocationAttempt::Classify() {
    for (uint32_t head = interference_.GetRegisterCount(); head-- > 0;) {
        if (!interference_.IsHead(head) || fixed_.IsMember(head))
            continue;
        if (CountShortLived(head))
            mustStay_.SetBit(head);
        if (HasFewNeighbours(head))
            fewNeighbours_.Add(head);
        else
            manyNeighbours_.SetWeight(head, GetSpillWeight(head));
    }
}

void CAllocationAttempt::Simplify() {
    while (!fewNeighbours_.IsEmpty() || !manyNeighbours_.IsEmpty()) {
        if (fewNeighbours_.IsEmpty()) {
            const uint32_t candidate = manyNeighbours_.GetFirst();
            manyNeighbours_.Remove(candidate);
            fewNeighbours_.Add(candidate);
            for (uint32_t i = 0; i < interference_.GetNode(candidate).width; ++i) {
                if (costs_.mustStay.GetElement(candidate + i))
                    allocation_.renamed.Add(candidate + i);
            }
        }
        const uint32_t head = fewNeighbours_.GetMember(0);
        fewNeighbours_.Remove(head);
        order_.GetElement(orderCount_++) = head;
        interference_.DecrementNeighbourDegrees(head, [&](uint32_t neighbour) {
            if (!manyNeighbours_.IsMember(neighbour))
                return;
            if (!HasFewNeighbours(neighbour)) {
                manyNeighbours_.SetWeight(neighbour, GetSpillWeight(neighbour));
                return;
            }
            manyNeighbours_.Remove(neighbour);
            fewNeighbours_.Add(neighbour);
        });
    }
}

// The value with the fewest neighbours goes first. Values that must not be spilled come last, and
// so get their places first.
uint64_t CAllocationAttempt::GetSpillWeight(uint32_t head) const {
    constexpr uint64_t kMustStay = uint64_t{1} << 32;
    return mustStay_.IsSet(head) ? kMustStay + interference_.GetEffectiveDegree(head)
                                 : interference_.GetNode(head).degree;
}

uint32_t CAllocationAttempt::CountShortLived(uint32_t head) const {
    uint32_t count = 0;
    for (uint32_t i = 0; i < interference_.GetNode(head).width; ++i)
        count += costs_.mustStay.GetElement(head + i);
    return count;
}

// ---- Places

void CAllocationAttempt::Select() {
    for (uint32_t i = orderCount_; i-- > 0 && !allocation_.wantsRename;) {
        if (MayDropBanks() && LacksPlace())
            return;
        const uint32_t head = order_.GetElement(i);
        const bool mustGo = costs_.costs.GetElement(head) < 0;
        if (!mustGo && (IsFlag(head) ? PlaceFlag(head) : PlaceGeneral(head)))
            continue;
        if (!mustGo && !IsFlag(head) && options_.allowsRename && !allocation_.renamed.IsEmpty()) {
            allocation_.wantsRename = true;
            continue;
        }
        LackPlaceFor(head);
        // A value that lives for a single use would take as much room when it came from memory.
        if (mustGo || CountShortLived(head) < interference_.GetNode(head).width)
            allocation_.spilled.Add(head);
    }
}

bool CAllocationAttempt::PlaceFlag(uint32_t head) {
    const auto start = placement_.FindRegister(head, {.limit = options_.flagCount});
    if (start)
        placement_.Place(head, *start);
    return start.has_value();
}

bool CAllocationAttempt::PlaceGeneral(uint32_t head) {
    CVorn4LIRInterferenceGraphNode& node = interference_.GetNode(head);
    const uint32_t budget = options_.budget - std::min(options_.budget, options_.sparedCount);
    CRegisterPlacement::SSearch search = {
        .limit = budget - std::min(budget, options_.reservedCount), .firstStart = firstStart_};
    // Geometry kernels of generation 6 whose values take pairs of registers: values of a single
    // register begin at an even number there, like the pairs.
    const bool computesPairs =
        interference_.GetPlatformDescriptor().renderCoreGeneration == kGeneration6 &&
        options_.stage == EShaderStage::Geometry && symbols_.GetRegistersPerValue() == 2;
    if (computesPairs && node.GetAlignment() == EAlignment::Any)
        search.bank = node.bank = 0;
    else if (usesBanks_)
        search.bank = node.bank;

    std::optional<uint32_t> start = placement_.FindRegister(head, search);
    if (start) {
        placement_.Place(head, *start);
    } else if (canMakeRoom_) {
        start = placement_.MakeRoom(head, budget, fixed_, usesBanks_);
        // The register file is full: trying to make room for each value that is left would take
        // long.
        canMakeRoom_ = start.has_value();
    }
    if (!start)
        return false;
    const uint32_t end = *start + node.width;
    allocation_.registersUsed = std::max(allocation_.registersUsed, end);
    if (options_.rotatesStart && search.limit)
        firstStart_ = end % search.limit;
    return true;
}

void CAllocationAttempt::LackPlaceFor(uint32_t head) {
    (IsFlag(head) ? allocation_.lacksFlags : allocation_.lacksRegisters) = true;
}

} // namespace

uint32_t AllocateRegisters(CVorn4LIRInterferenceGraph& interference,
    const CVorn4ShaderSymbolTable& symbols, const SSpillCosts& costs,
    const CRegisterList& endOfThreadRegisters, const SAllocationOptions& options,
    SRegisterAllocation& allocation) {
    return CAllocationAttempt(interference, symbols, costs, options, allocation)
        .Run(endOfThreadRegisters);
}

} // namespace Dovr3D
