/*
 * Keeps sets of declared register indices and, for some register files, a record about each index.
 * The finite lists hold a flag for each index up to a capacity, and the record setters check only
 * that capacity, not the flag. Initialize must come first, because a list without flags has room
 * for nothing. Finalize comes last: it derives summaries from the records, lists the indices in
 * ascending order and cuts the storage. Interface and function table records hold pointers into
 * blocks that belong to their list.
 */
#include "dovr3d/il/shader_declarations.h"

#include <algorithm>
#include <bit>

namespace Dovr3D {

// The starting bounds, 0 and UINT32_MAX, let the first index set both. Declaring 3 and then 7
// makes the base class count five indices, 3 to 7.
void CShaderDecl::Declare(uint32_t index) {
    highest_ = std::max(highest_, index);
    lowest_ = std::min(lowest_, index);
}

// An empty list has a highest index of 0, so a minimum of 0 gives 1, just as when only index 0 is
// declared.
uint32_t CShaderDecl::GetNextIndex(uint32_t minimum) const {
    return std::max(highest_, minimum) + 1;
}

// A capacity of 0 allocates nothing. Without flags the list then refuses every index, even if it
// is growable.
uint32_t CShaderFiniteDecl::Initialize() {
    return capacity_ == 0 || flags_.Resize(capacity_) ? kSuccess : kOutOfMemory;
}

void CShaderFiniteDecl::Declare(uint32_t index) {
    if (growth_ == EGrowth::Growable)
        Grow(index);
    // Also catches a Grow that failed. A repeated index must not raise the count, because Finalize
    // sizes its list by it.
    if (!HasRoomFor(index) || IsDeclared(index))
        return;
    flags_.GetElement(index) = 1;
    ++count_;
    CShaderDecl::Declare(index);
}

void CShaderFiniteDecl::Undeclare(uint32_t index) {
    if (!IsDeclared(index))
        return;
    flags_.GetElement(index) = 0;
    --count_;
    if (count_ == 0) {
        highest_ = 0;
        lowest_ = capacity_;
        return;
    }
    // At least one flag is still set between the bounds, so both loops end. Taking 9 out of 2, 5
    // and 9 moves the highest index down to 5.
    while (!IsDeclared(highest_))
        --highest_;
    while (!IsDeclared(lowest_))
        ++lowest_;
}

uint32_t CShaderFiniteDecl::Finalize() {
    if (count_ == 0) {
        flags_.Delete();
        return kSuccess;
    }
    if (!declaredIndices_.Resize(count_))
        return kOutOfMemory;
    uint32_t position = 0;
    for (uint32_t index = lowest_; index <= highest_; ++index) {
        if (IsDeclared(index))
            declaredIndices_.GetElement(position++) = index;
    }
    // The capacity bounds the queries even where the storage stays larger. With 3 and 7 declared
    // out of 32, it becomes 8.
    capacity_ = highest_ + 1;
    // If this fails, the flags merely take more room than they need.
    (void)flags_.ResizeExact(capacity_);
    return kSuccess;
}

bool CShaderFiniteDecl::Grow(uint32_t index) {
    if (!flags_.GetSize())
        return false;
    if (index < capacity_)
        return true;
    // Rounds up to the power of two above the index: 5 gives 8, and 8 gives 16. From 2^31 on the
    // result doesn't fit 32 bits, hence the 64-bit arithmetic and the refusal.
    const uint64_t capacity = uint64_t{1} << std::bit_width(index);
    if (capacity > UINT32_MAX || !flags_.Resize(static_cast<uint32_t>(capacity)))
        return false;
    capacity_ = static_cast<uint32_t>(capacity);
    return true;
}

// Only finds the index; the caller has to declare it. When 0 to 7 are all taken in a growable list
// of capacity 8, it grows to 16 and the answer is 8.
bool CShaderFiniteDecl::FindFreeIndex(uint32_t start, uint32_t& out) {
    for (uint32_t index = start; index < capacity_; ++index) {
        if (!IsDeclared(index)) {
            out = index;
            return true;
        }
    }
    const uint32_t capacity = capacity_;
    if (growth_ == EGrowth::Fixed || !Grow(capacity))
        return false;
    out = capacity;
    return true;
}

template <class Record>
uint32_t CShaderRegisterDecl<Record>::Finalize() {
    const std::span<const EShaderUsage> usages = GetSummarisedUsages();
    // Has to run before the base class finalises, which cuts the capacity and, in an empty list,
    // drops the flags that SetRecord needs.
    for (uint32_t index = 0; index < this->GetCapacity(); ++index) {
        Record record = this->GetRecord(index);
        record.summary = 0;
        for (size_t bit = 0; bit < usages.size(); ++bit) {
            // One matching component is enough. An input with VertexId, third in its list, in any
            // component gets bit 2, which is kVertexId, 0x4.
            if (std::ranges::find(record.usages, usages[bit]) != std::end(record.usages))
                record.summary |= 1 << bit;
        }
        this->SetRecord(index, record);
    }
    return CShaderRecordDecl<Record>::Finalize();
}

// Masks accumulate over calls: 0x3 and then 0x4 give 0x7. Like the setters below, it changes a
// copy and writes it back; for an index without room the copy is an empty record, which SetRecord
// refuses.
template <class Record>
void CShaderRegisterDecl<Record>::AddComponents(uint32_t index, uint32_t mask) {
    Record record = this->GetRecord(index);
    record.componentMask |= mask & 0xF;
    this->SetRecord(index, record);
}

template <class Record>
void CShaderRegisterDecl<Record>::SetUsage(uint32_t index, uint32_t mask, EShaderUsage usage) {
    Record record = this->GetRecord(index);
    for (uint32_t component = 0; component < 4; ++component) {
        if (mask >> component & 1)
            record.usages[component] = usage;
    }
    this->SetRecord(index, record);
}

template <class Record>
void CShaderRegisterDecl<Record>::SetUsageIndex(
    uint32_t index, uint32_t mask, uint32_t usageIndex) {
    Record record = this->GetRecord(index);
    for (uint32_t component = 0; component < 4; ++component) {
        if (mask >> component & 1)
            record.usageIndices[component] = static_cast<uint8_t>(usageIndex);
    }
    this->SetRecord(index, record);
}

template <class Record>
void CShaderRegisterDecl<Record>::SetIndexable(uint32_t index, bool on) {
    Record record = this->GetRecord(index);
    record.isIndexable = on;
    if (!this->SetRecord(index, record))
        return;
    // Switching one register on settles the answer. Switching one off requires a search, since
    // another may still be indexable.
    hasIndexable_ = on;
    for (uint32_t other = 0; !hasIndexable_ && other < this->GetCapacity(); ++other)
        hasIndexable_ = this->GetRecord(other).isIndexable;
}

// The template's member bodies stand in this source file, so a list with another record type needs
// its own line here.
template class CShaderRegisterDecl<SShaderInputDeclType>;
template class CShaderRegisterDecl<SShaderOutputDeclType>;

void CShaderInputDecl::SetInterpolation(uint32_t index, EInterpolationMode mode) {
    SShaderInputDeclType record = GetRecord(index);
    record.interpolation = mode;
    SetRecord(index, record);
}

std::span<const EShaderUsage> CShaderInputDecl::GetSummarisedUsages() const {
    using enum EShaderUsage;
    // The order must match ESummary, because a usage's position is its bit number. The array is
    // static so that the returned span outlives the call.
    static constexpr EShaderUsage kUsages[] = {
        FogCoordinate, FogFactor, VertexId, InstanceId, PrimitiveId};
    return kUsages;
}

std::span<const EShaderUsage> CShaderOutputDecl::GetSummarisedUsages() const {
    using enum EShaderUsage;
    static constexpr EShaderUsage kUsages[] = {FogCoordinate, FogFactor, SecondaryColor, PointSize};
    return kUsages;
}

void CShaderIndexedTemporaryArrayDecl::Undeclare(uint32_t index) {
    if (!IsDeclared(index))
        return;
    // GetRecord doesn't ask whether an index is declared, so an old size would remain readable.
    SetRecord(index, {});
    CShaderRecordDecl::Undeclare(index);
}

CShaderDeclBlocks::~CShaderDeclBlocks() {
    for (uint32_t* block : blocks_)
        CAllocator::FreeStorage(block);
}

// The block stays the property of this object, so callers never free it. One that can't be noted
// down is freed at once, as the destructor wouldn't find it.
uint32_t* CShaderDeclBlocks::Allocate(uint64_t wordCount) {
    auto* block = static_cast<uint32_t*>(CAllocator::AllocateStorage(wordCount * sizeof(uint32_t)));
    if (block && !blocks_.Append(block)) {
        CAllocator::FreeStorage(block);
        block = nullptr;
    }
    return block;
}

bool CShaderInterfaceDecl::SetInterface(uint8_t number, uint8_t arraySize, uint16_t callSiteCount,
    std::span<const uint32_t> tables, uint32_t instanceBase) {
    if (!IsDeclared(number))
        return false;
    const uint64_t entryCount = uint64_t{callSiteCount} * tables.size();
    // One block holds the tables, the call site table and the call site words, in that order. Two
    // tables and three call sites take 2 + 6 + 3 = 11 words, with the later parts starting at
    // words 2 and 8.
    uint32_t* block = blocks_.Allocate(tables.size() + entryCount + callSiteCount);
    if (!block)
        return false;
    SShaderInterfaceDeclType record;
    record.number = number;
    record.arraySize = arraySize;
    record.callSiteCount = callSiteCount;
    record.tableCount = static_cast<uint32_t>(tables.size());
    record.tables = block;
    record.callSiteTable = std::ranges::copy(tables, record.tables).out;
    record.callSites = std::fill_n(record.callSiteTable, entryCount, UINT32_MAX);
    std::fill_n(record.callSites, callSiteCount, 0);
    record.instanceBase = instanceBase;
    if (!SetRecord(number, record))
        return false;
    // Counting in 32 bits keeps the sum from wrapping at 256. The other elements share the first
    // one's pointers and keep its number; a size of 0 or 1 adds none.
    for (uint32_t other = number + 1u; other < uint32_t{number} + arraySize; ++other) {
        Declare(other);
        SetRecord(other, record);
    }
    return true;
}

// The output is overwritten in either case. Its pointers lead into the list's blocks and are valid
// only as long as the list exists.
bool CShaderInterfaceDecl::GetInterface(uint32_t number, SShaderInterfaceDeclType& out) const {
    out = IsDeclared(number) ? GetRecord(number) : SShaderInterfaceDeclType{};
    return IsDeclared(number);
}

bool CShaderFunctionTableDecl::SetFunctionTable(uint32_t number, std::span<const uint32_t> bodies) {
    constexpr uint32_t kWordsPerBody = 4;
    if (!IsDeclared(number))
        return false;
    // The body numbers come first, then four words for each body: three bodies take 15 words, and
    // bodyWords starts at word 3.
    uint32_t* block = blocks_.Allocate(uint64_t{bodies.size()} * (1 + kWordsPerBody));
    if (!block)
        return false;
    SShaderFunctionTableDeclType record;
    record.bodyCount = static_cast<uint32_t>(bodies.size());
    record.bodies = block;
    record.bodyWords = std::ranges::copy(bodies, record.bodies).out;
    std::fill_n(record.bodyWords, uint64_t{record.bodyCount} * kWordsPerBody, 0);
    return SetRecord(number, record);
}

bool CShaderFunctionTableDecl::GetFunctionTable(
    uint32_t number, SShaderFunctionTableDeclType& out) const {
    out = IsDeclared(number) ? GetRecord(number) : SShaderFunctionTableDeclType{};
    return IsDeclared(number);
}

} // namespace Dovr3D
