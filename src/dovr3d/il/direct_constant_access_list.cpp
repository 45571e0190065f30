#include "dovr3d/il/direct_constant_access_list.h"

#include <algorithm>
#include <array>
#include <bit>
#include <compare>
#include <tuple>
#include <utility>

namespace Dovr3D {

namespace {

using SAccess = SShaderDirectConstantBufferAccessData;

constexpr uint32_t kElementsPerBlock = 8;
// The weight of a read that gains nothing from a register. It is above 0, which marks records that
// were merged into others.
constexpr float kLeastWeight = 1e-6f;

float KeepAboveZero(float weight) {
    return weight > 0 ? weight : kLeastWeight;
}

} // namespace

uint32_t CShaderDirectConstantBufferAccessList::AddAccess(const SAccess& access) {
    SAccess merged = access;
    uint32_t position = records_.GetSize();
    for (uint32_t component = 0; component < 4; ++component) {
        uint32_t found;
        if (!(access.componentMask >> component & 1) ||
            !positions_.Get({access.buffer, access.element, component}, found))
            continue;
        SAccess& record = records_.GetElement(found);
        merged.weight += record.weight;
        merged.orderKey = std::max(merged.orderKey, record.orderKey);
        merged.componentMask |= record.componentMask;
        if (merged.operation != record.operation)
            merged.operation = EShaderOpcode::None;
        record.weight = 0;
        position = found;
    }
    if (!records_.SetElement(position, merged))
        return kOutOfMemory;
    // Includes the components that came with the merged records, so that the next read of them
    // finds this one.
    for (uint32_t component = 0; component < 4; ++component) {
        const SShaderDirectConstantBufferAccessType key{access.buffer, access.element, component};
        uint32_t found;
        const bool isKnown = positions_.Get(key, found) && found == position;
        if ((merged.componentMask >> component & 1) && !isKnown && !positions_.Add(key, position))
            return kOutOfMemory;
    }
    return kSuccess;
}

uint32_t CShaderDirectConstantBufferAccessList::Merge(
    const CShaderDirectConstantBufferAccessList& other) {
    for (const SAccess& record : other.records_) {
        if (record.weight <= 0)
            continue;
        const uint32_t result = AddAccess(record);
        if (!Succeeded(result))
            return result;
    }
    blockCount_ += other.blockCount_;
    componentCount_ += other.componentCount_;
    readCount_ += other.readCount_;
    return kSuccess;
}

uint32_t CShaderDirectConstantBufferAccessList::GetCoveredMask(
    uint32_t buffer, uint32_t element) const {
    uint32_t mask = 0;
    for (uint32_t component = 0; component < 4; ++component) {
        uint32_t position;
        if (positions_.Get({buffer, element, component}, position))
            mask |= records_.GetElement(position).componentMask;
    }
    return mask;
}

uint32_t CShaderDirectConstantBufferAccessList::CountComponents() const {
    uint32_t count = 0;
    for (const SAccess& record : records_) {
        if (record.weight > 0)
            count += std::popcount(record.componentMask);
    }
    return count;
}

void CShaderDirectConstantBufferAccessList::NormalizeWeights() {
    // The weight is shared among the record's components. Three of them count as three and a half,
    // as they leave a gap in the register that only a single component can fill.
    constexpr std::array<float, 5> kDivisors = {1, 1, 2, 3.5f, 4};
    for (SAccess& record : records_)
        record.weight /= kDivisors[std::popcount(record.componentMask & 0xF)];
}

void CShaderDirectConstantBufferAccessList::ReduceCovered(CLists others) {
    for (SAccess& record : records_) {
        if (record.weight <= 0)
            continue;
        uint32_t coveredMask = 0;
        for (const CShaderDirectConstantBufferAccessList* other : others)
            coveredMask |= other->GetCoveredMask(record.buffer, record.element);
        const uint32_t count = std::popcount(record.componentMask & ~coveredMask);
        record.weight = count ? record.weight * static_cast<float>(count) : kLeastWeight;
        componentCount_ += count;
        readCount_ += count;
    }
}

struct CShaderDirectConstantBufferAccessList::SBlock {
    uint32_t buffer = 0;
    uint32_t number = 0;

    SBlock() = default;
    explicit SBlock(const SAccess& record)
        : buffer(record.buffer), number(record.element / kElementsPerBlock) {}
    auto operator<=>(const SBlock&) const = default;
};

// Answers one bit for each element of the block that is read.
uint32_t CShaderDirectConstantBufferAccessList::GetUsedElements(const SBlock& block) const {
    uint32_t elements = 0;
    for (const SAccess& record : records_) {
        if (record.weight > 0 && SBlock(record) == block)
            elements |= 1 << record.element % kElementsPerBlock;
    }
    return elements;
}

void CShaderDirectConstantBufferAccessList::ScoreBlocks(CLists others) {
    // The first block that may still have to be scored.
    SBlock first;
    while (true) {
        const SAccess* next = nullptr;
        for (const SAccess& record : records_) {
            if (record.weight > 0 && record.buffer < bufferLimit_ && SBlock(record) >= first &&
                (!next || SBlock(record) < SBlock(*next)))
                next = &record;
        }
        if (!next)
            return;
        const SBlock block(*next);
        ScoreBlock(block, others);
        first = block;
        ++first.number;
    }
}

void CShaderDirectConstantBufferAccessList::ScoreBlock(const SBlock& block, CLists others) {
    uint32_t coveredElements = 0;
    for (const CShaderDirectConstantBufferAccessList* other : others)
        coveredElements |= other->GetUsedElements(block);
    const uint32_t ownElements = GetUsedElements(block) & ~coveredElements;

    // What a record gains by sparing its share of a load: `highGain` for the fifth and sixth
    // element, `gain` for all others. Loads fetch four elements, so those two need a second load.
    float gain = 0;
    float highGain = 0;
    if (ownElements) {
        const uint32_t fetched = ownElements | coveredElements;
        const uint32_t span = fetched >> std::countr_zero(fetched);
        const uint32_t spanLength = std::bit_width(span);
        const auto ownCount = static_cast<uint32_t>(std::popcount(ownElements));
        const auto highCount = static_cast<uint32_t>(std::popcount(span & 0x30));
        const bool needsTwoLoads = highCount != 0 && spanLength <= 6;
        if (needsTwoLoads) {
            // It may be that the first load fetches only elements that other regions load anyway.
            gain = ownCount > highCount ? 1.0f / static_cast<float>(ownCount - highCount) : 0;
            highGain = 1.0f / static_cast<float>(highCount);
        } else {
            gain = highGain = 1.0f / static_cast<float>(ownCount);
        }
        readCount_ += needsTwoLoads ? 2 : 1;
        ++blockCount_;
    }

    std::array<uint32_t, kElementsPerBlock> recordCounts{};
    for (const SAccess& record : records_) {
        if (record.weight > 0 && SBlock(record) == block)
            ++recordCounts[record.element % kElementsPerBlock];
    }
    for (SAccess& record : records_) {
        if (record.weight <= 0 || SBlock(record) != block)
            continue;
        const uint32_t element = record.element % kElementsPerBlock;
        const float share = (element == 4 || element == 5 ? highGain : gain) /
                            static_cast<float>(recordCounts[element]);
        record.weight = KeepAboveZero(share * record.weight);
    }
}

uint32_t CShaderDirectConstantBufferAccessList::SelectByWeight(
    float threshold, uint32_t componentBudget, uint32_t registerBudget) {
    selection_.Delete();
    uint32_t componentCount = 0;
    // The room that the selected records take, in hundredths of a register.
    uint64_t cost = 0;
    uint32_t waitingSingles = 0; // single components that a triple may take along
    uint32_t freeSingles = 0;    // components that triples left free
    const SAccess* last = nullptr;
    while (true) {
        // Finds the heaviest record after the last one; of equally heavy ones the first.
        const SAccess* next = nullptr;
        for (const SAccess& record : records_) {
            const bool isLater = !last || record.weight < last->weight ||
                                 (record.weight == last->weight && &record > last);
            if (record.weight > 0 && isLater && (!next || record.weight > next->weight))
                next = &record;
        }
        if (!next || next->weight < threshold)
            return kSuccess;
        last = next;

        const uint32_t count = std::popcount(next->componentMask);
        componentCount += count;
        if (count == 1 && freeSingles) {
            cost += 5;
            --freeSingles;
        } else if (count == 1) {
            cost += 25;
            ++waitingSingles;
        } else if (count == 3 && waitingSingles) {
            cost += 80;
            --waitingSingles;
        } else if (count == 3) {
            cost += 100;
            ++freeSingles;
        } else {
            cost += 25 * count;
        }
        if (componentCount > componentBudget || cost > uint64_t{registerBudget} * 100)
            return kSuccess;
        if (!selection_.Append(static_cast<uint32_t>(next - records_.begin())))
            return kOutOfMemory;
    }
}

uint32_t CShaderDirectConstantBufferAccessList::OrderByAddress() {
    selection_.Delete();
    for (uint32_t position = 0; position < records_.GetSize(); ++position) {
        if (GetRecord(position).buffer < bufferLimit_ && !selection_.Append(position))
            return kOutOfMemory;
    }
    std::sort(selection_.begin(), selection_.end(), [this](uint32_t a, uint32_t b) {
        const SAccess& first = GetRecord(a);
        const SAccess& second = GetRecord(b);
        return std::tie(first.buffer, first.element, a) <
               std::tie(second.buffer, second.element, b);
    });
    return kSuccess;
}

void CShaderDirectConstantBufferAccessList::SortSelectionByKey() {
    // The sort must make exactly these exchanges: they decide the order of records with the same
    // key.
    for (uint32_t i = 0; i < selection_.GetSize(); ++i) {
        for (uint32_t j = i + 1; j < selection_.GetSize(); ++j) {
            uint32_t& first = selection_.GetElement(i);
            uint32_t& second = selection_.GetElement(j);
            if (GetRecord(first).orderKey < GetRecord(second).orderKey)
                std::swap(first, second);
        }
    }
}

} // namespace Dovr3D
