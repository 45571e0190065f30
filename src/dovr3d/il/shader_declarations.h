// What a shader declares beside its instructions: which registers of each file it uses, and for
// some files a record about each register.
//
// Every list is a set of indices. It belongs to the shader object that created it, which deletes
// it: it is filled while the shader is built, finalised once, and read by the compiler. An index
// that a list has no room for is not declared, and its record is ignored.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/il/resource_dimension.h"
#include "dovr3d/il/shader_usage.h"

namespace Dovr3D {

// Knows only the lowest and the highest index; all between them count as declared. Serves the
// temporaries, of which there may be any number.
class CShaderDecl : public Ktl::CObject<CAllocator> {
public:
    virtual uint32_t Initialize() { return kSuccess; }

    virtual void Declare(uint32_t index);
    virtual bool IsDeclared(uint32_t index) const { return lowest_ <= index && index <= highest_; }
    virtual void Undeclare(uint32_t) {}
    virtual uint32_t GetCount() const { return lowest_ <= highest_ ? highest_ - lowest_ + 1 : 0; }
    // Called when the shader is complete; only reading follows.
    virtual uint32_t Finalize() { return kSuccess; }

    // 0 while nothing is declared.
    uint32_t GetHighestIndex() const { return highest_; }
    // A number above every index while nothing is declared.
    uint32_t GetLowestIndex() const { return lowest_; }
    // The first index above the minimum and above all that is declared. No caller reaches this.
    uint32_t GetNextIndex(uint32_t minimum) const;

protected:
    uint32_t highest_ = 0;
    uint32_t lowest_ = UINT32_MAX;
};

// Knows of each index up to its capacity whether it is declared.
class CShaderFiniteDecl : public CShaderDecl {
public:
    enum class EGrowth { Fixed, Growable };

    explicit CShaderFiniteDecl(uint32_t capacity, EGrowth growth = EGrowth::Fixed)
        : capacity_(capacity), growth_(growth) {}
    uint32_t Initialize() override;

    void Declare(uint32_t index) override;
    bool IsDeclared(uint32_t index) const override {
        return index < capacity_ && index < flags_.GetSize() && flags_.GetElement(index);
    }
    void Undeclare(uint32_t index) override;
    uint32_t GetCount() const override { return count_; }
    // Cuts the capacity to what is declared and lists it.
    uint32_t Finalize() override;

    uint32_t GetCapacity() const { return capacity_; }
    // Makes room for the index. False, with nothing changed, when memory ran out or the list has
    // been finalised without any declaration.
    bool Grow(uint32_t index);
    // The first index from `start` on that isn't declared; a growable list makes one when all are.
    bool FindFreeIndex(uint32_t start, uint32_t& out);
    // The declared indices in ascending order. Empty until the list is finalised.
    std::span<const uint32_t> GetDeclaredIndices() const {
        return {declaredIndices_.begin(), declaredIndices_.GetSize()};
    }
    // How many declared indices are lower: the position of the index in GetDeclaredIndices.
    uint32_t CountDeclaredBelow(uint32_t index) const {
        uint32_t count = 0;
        for (const uint32_t declared : GetDeclaredIndices())
            count += declared < index;
        return count;
    }

protected:
    bool HasRoomFor(uint32_t index) const { return flags_.GetSize() && index < capacity_; }

private:
    Ktl::CDynamicArray<uint8_t, CAllocator> flags_;
    Ktl::CDynamicArray<uint32_t, CAllocator> declaredIndices_;
    uint32_t capacity_;
    uint32_t count_ = 0;
    EGrowth growth_;
};

// A list with a record about each index. A record that was never set is all zero.
template <class Record>
class CShaderRecordDecl : public CShaderFiniteDecl {
public:
    using CShaderFiniteDecl::CShaderFiniteDecl;

    uint32_t Initialize() override {
        const uint32_t result = CShaderFiniteDecl::Initialize();
        if (Succeeded(result) && GetCapacity() && !records_.Resize(GetCapacity()))
            return kOutOfMemory;
        return result;
    }
    uint32_t Finalize() override {
        if (GetCount() == 0)
            records_.Delete();
        else // when it fails, the records merely take more room than they need
            (void)records_.ResizeExact(GetHighestIndex() + 1);
        return CShaderFiniteDecl::Finalize();
    }

    const Record& GetRecord(uint32_t index) const {
        static constexpr Record kNone{};
        return index < records_.GetSize() ? records_.GetElement(index) : kNone;
    }

protected:
    // False for an index past the capacity, and when memory ran out.
    bool SetRecord(uint32_t index, const Record& record) {
        return HasRoomFor(index) && records_.SetElement(index, record);
    }

private:
    Ktl::CDynamicArray<Record, CAllocator> records_;
};

struct SShaderResourceDeclType {
    EResourceDimension dimension = EResourceDimension::None;
    EResourceReturnKind returnKind = EResourceReturnKind::Typed;
    // A flag from the declaration of a writable resource, kept for whoever asks.
    bool declarationFlag = false;
    // Marks memory of a thread group that lies where the dispatch says, and not where the shader
    // puts it.
    bool isPlacedAtDispatch = false;
    uint32_t stride = 0; // of a structured buffer, in bytes
    uint32_t size = 0;   // in bytes, but for structured memory in elements
    uint32_t offset = 0; // within the memory of the group or the thread
    uint32_t alignment = 0;
};

class CShaderResourceDecl : public CShaderRecordDecl<SShaderResourceDeclType> {
public:
    using CShaderRecordDecl::CShaderRecordDecl;
    using CShaderRecordDecl::SetRecord;
};

struct SShaderOutputDeclType {
    uint8_t componentMask = 0;
    // The register lies in a range that an index register may address.
    bool isIndexable = false;
    // The usages that the state processor asks for, one bit each; known when the list is finalised.
    uint8_t summary = 0;
    // The usage of each component.
    EShaderUsage usages[4]{};
    uint8_t usageIndices[4]{}; // for a pixel shader's output the number of the render target
};

struct SShaderInputDeclType : SShaderOutputDeclType {
    EInterpolationMode interpolation = EInterpolationMode::None;
};

// The registers that an index register may address. The shader object keeps it.
struct SIndexableRange {
    uint32_t highest = 0;
    uint32_t lowest = UINT32_MAX;
    uint32_t count = 0;
};

// What the lists of inputs and outputs have in common.
template <class Record>
class CShaderRegisterDecl : public CShaderRecordDecl<Record> {
public:
    using CShaderRecordDecl<Record>::CShaderRecordDecl;
    uint32_t Finalize() override;

    void AddComponents(uint32_t index, uint32_t mask);
    // SetUsage and SetUsageIndex set their value for each component of the mask.
    void SetUsage(uint32_t index, uint32_t mask, EShaderUsage usage);
    void SetUsageIndex(uint32_t index, uint32_t mask, uint32_t usageIndex);

    void SetIndexable(uint32_t index, bool on);
    bool HasIndexable() const { return hasIndexable_; }
    SIndexableRange& GetIndexableRange() { return indexableRange_; }
    const SIndexableRange& GetIndexableRange() const { return indexableRange_; }

protected:
    // The usages that have a bit in `summary`, the lowest bit first.
    virtual std::span<const EShaderUsage> GetSummarisedUsages() const = 0;

private:
    bool hasIndexable_ = false;
    SIndexableRange indexableRange_;
};

class CShaderInputDecl : public CShaderRegisterDecl<SShaderInputDeclType> {
public:
    enum ESummary : uint8_t {
        kFogCoordinate = 0x1,
        kFogFactor = 0x2,
        kVertexId = 0x4,
        kInstanceId = 0x8,
        kPrimitiveId = 0x10,
    };

    using CShaderRegisterDecl::CShaderRegisterDecl;

    void SetInterpolation(uint32_t index, EInterpolationMode mode);

protected:
    std::span<const EShaderUsage> GetSummarisedUsages() const override;
};

class CShaderOutputDecl : public CShaderRegisterDecl<SShaderOutputDeclType> {
public:
    enum ESummary : uint8_t {
        kFogCoordinate = 0x1,
        kFogFactor = 0x2,
        kSecondaryColor = 0x4,
        kPointSize = 0x8,
    };

    using CShaderRegisterDecl::CShaderRegisterDecl;

protected:
    std::span<const EShaderUsage> GetSummarisedUsages() const override;
};

// Temporaries that instructions address by an index: arrays of registers.
struct SIndexedTempDeclType {
    uint32_t size = 0; // in registers
    // The compiler keeps the array in registers, not in memory.
    bool isInRegisters = false;
};

class CShaderIndexedTemporaryArrayDecl : public CShaderRecordDecl<SIndexedTempDeclType> {
public:
    using CShaderRecordDecl::CShaderRecordDecl;
    using CShaderRecordDecl::SetRecord;

    void Undeclare(uint32_t index) override;
};

// An interface, whose functions are chosen when the shader is bound. All pointers lead into memory
// of the list.
struct SShaderInterfaceDeclType {
    uint8_t number = 0;    // of the first interface when several form an array
    uint8_t arraySize = 0; // 0 or 1 for a single one
    uint16_t callSiteCount = 0;
    uint32_t tableCount = 0;
    // The numbers of the function tables, tableCount of them.
    uint32_t* tables = nullptr;
    // What each call site calls through each table: callSiteCount rows of tableCount words. All
    // bits are set until the compiler fills them in.
    uint32_t* callSiteTable = nullptr;
    // One word a call site for the compiler's use, 0 at first.
    uint32_t* callSites = nullptr;
    // Where the instances of this interface begin among those of the shader.
    uint32_t instanceBase = 0;
};

// The memory that a list's records point into. It is freed with the list.
class CShaderDeclBlocks {
public:
    CShaderDeclBlocks() = default;
    ~CShaderDeclBlocks();
    CShaderDeclBlocks(const CShaderDeclBlocks&) = delete;
    CShaderDeclBlocks& operator=(const CShaderDeclBlocks&) = delete;

    // Null when memory ran out.
    uint32_t* Allocate(uint64_t wordCount);

private:
    Ktl::CDynamicArray<uint32_t*, CAllocator> blocks_;
};

class CShaderInterfaceDecl : public CShaderRecordDecl<SShaderInterfaceDeclType> {
public:
    // No caller reaches this.
    static uint32_t Create(uint32_t capacity, CShaderInterfaceDecl*& out) {
        return CreateObject(out, capacity);
    }
    using CShaderRecordDecl::CShaderRecordDecl;

    // Describes a declared interface and declares the others of its array with the same record.
    // False when it isn't declared or memory ran out. No caller reaches this.
    bool SetInterface(uint8_t number, uint8_t arraySize, uint16_t callSiteCount,
        std::span<const uint32_t> tables, uint32_t instanceBase);
    // False, with an empty record, for an interface that isn't declared.
    bool GetInterface(uint32_t number, SShaderInterfaceDeclType& out) const;

private:
    CShaderDeclBlocks blocks_;
};

// One row of functions, from which an interface call may choose.
struct SShaderFunctionTableDeclType {
    uint32_t bodyCount = 0;
    uint32_t* bodies = nullptr; // the numbers of the functions' bodies
    // Four words a body for the compiler's use, 0 at first.
    uint32_t* bodyWords = nullptr;
};

class CShaderFunctionTableDecl : public CShaderRecordDecl<SShaderFunctionTableDeclType> {
public:
    // No caller reaches this.
    static uint32_t Create(uint32_t capacity, CShaderFunctionTableDecl*& out) {
        return CreateObject(out, capacity);
    }
    explicit CShaderFunctionTableDecl(uint32_t capacity)
        : CShaderRecordDecl(capacity, EGrowth::Growable) {}

    // SetFunctionTable and GetFunctionTable answer as SetInterface and GetInterface do.
    // No caller reaches this.
    bool SetFunctionTable(uint32_t number, std::span<const uint32_t> bodies);
    bool GetFunctionTable(uint32_t number, SShaderFunctionTableDeclType& out) const;

private:
    CShaderDeclBlocks blocks_;
};

class CShaderFunctionBodyDecl : public CShaderFiniteDecl {
public:
    // No caller reaches this.
    static uint32_t Create(uint32_t capacity, CShaderFunctionBodyDecl*& out) {
        return CreateObject(out, capacity);
    }
    explicit CShaderFunctionBodyDecl(uint32_t capacity)
        : CShaderFiniteDecl(capacity, EGrowth::Growable) {}
};

} // namespace Dovr3D
