// Which constant-buffer values a shader reads, and how much it would gain from finding them in
// registers.
//
// The compiler fills one list for each region of the control flow and merges them. It then selects
// the reads that are worth a register and places them in the constant-buffer map.
// No caller reaches this: it serves direct_constant_placement.h alone.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "containers/hash_table.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

// All reads of one element that share a component, directly or through others.
struct SShaderDirectConstantBufferAccessData {
    uint32_t buffer = 0;
    uint32_t element = 0;
    uint32_t componentMask = 0;
    // Where the last of the reads stands; decides the order of placement.
    uint32_t orderKey = 0;
    // 0 once the record was merged into another.
    float weight = 0;
    // The operation that every read applies to the value first; None when the reads differ.
    EShaderOpcode operation = EShaderOpcode::None;
};

class CShaderDirectConstantBufferAccessList : public Ktl::CObject<CAllocator> {
public:
    // Buffers from the limit on are read through the buffer and take no part in ScoreBlocks and
    // OrderByAddress.
    static uint32_t Create(uint32_t bufferLimit, CShaderDirectConstantBufferAccessList*& out) {
        return CreateObject(out, bufferLimit);
    }
    explicit CShaderDirectConstantBufferAccessList(uint32_t bufferLimit)
        : positions_(kBucketCount), bufferLimit_(bufferLimit) {}
    uint32_t Initialize() { return kSuccess; }

    uint32_t AddAccess(const SShaderDirectConstantBufferAccessData& access);
    // Adds the records and the counts of another list.
    uint32_t Merge(const CShaderDirectConstantBufferAccessList& other);
    const SShaderDirectConstantBufferAccessData& GetRecord(uint32_t position) const {
        return records_.GetElement(position);
    }
    // The components of an element that some record holds.
    uint32_t GetCoveredMask(uint32_t buffer, uint32_t element) const;
    uint32_t CountComponents() const;

    // Turns the weight of a record, which counts for all its components, into that of one
    // component.
    void NormalizeWeights();

    // ReduceCovered and ScoreBlocks weigh the reads of a region against those of the regions around
    // it, whose lists they are given. A value that an outer region reads anyway costs nothing here.
    using CLists = std::span<const CShaderDirectConstantBufferAccessList* const>;
    // Weighs the reads of a region that may not run, each component by itself.
    void ReduceCovered(CLists others);
    // Weighs a region that always runs: a load fetches a block of elements, whose reads share its
    // cost.
    void ScoreBlocks(CLists others);
    uint32_t GetBlockCount() const { return blockCount_; }
    uint32_t GetComponentCount() const { return componentCount_; }
    uint32_t GetReadCount() const { return readCount_; }

    // Selects the heaviest records, as many as fit into so many components and registers.
    uint32_t SelectByWeight(float threshold, uint32_t componentBudget, uint32_t registerBudget);
    // Selects all records below the buffer limit, in the order in which they lie in their buffers.
    uint32_t OrderByAddress();
    // Brings the selected records that are read last to the front.
    void SortSelectionByKey();
    // The positions of the selected records.
    std::span<const uint32_t> GetSelection() const {
        return {selection_.begin(), selection_.GetSize()};
    }

private:
    static constexpr uint32_t kBucketCount = 53;

    struct SShaderDirectConstantBufferAccessType {
        uint32_t buffer;
        uint32_t element;
        uint32_t component;
    };
    // The elements that are loaded together.
    struct SBlock;

    uint32_t GetUsedElements(const SBlock& block) const;
    void ScoreBlock(const SBlock& block, CLists others);

    // Finds the record that holds a component.
    Ktl::CHashTable<SShaderDirectConstantBufferAccessType, uint32_t, CAllocator> positions_;
    Ktl::CDynamicArray<SShaderDirectConstantBufferAccessData, CAllocator> records_;
    Ktl::CDynamicArray<uint32_t, CAllocator> selection_;
    uint32_t blockCount_ = 0;
    uint32_t componentCount_ = 0;
    uint32_t readCount_ = 0;
    uint32_t bufferLimit_;
};

} // namespace Dovr3D
