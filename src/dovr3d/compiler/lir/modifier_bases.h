// The bases of the instructions whose operands have modifiers: arithmetic, comparisons and branches
// that compare. They keep the modifiers; what these mean is up to the class that emits the code.
#pragma once

#include <cstdint>
#include <utility>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// Adds modifiers to the first `kSources` sources. The others have none: setting them does nothing.
template <class Base, uint32_t kSources>
class CWithSourceModifiers : public Base {
public:
    void SetSourceNegate(uint32_t source, bool negate) override {
        // The bound keeps a source without modifiers from writing past the array.
        if (source < kMostSources)
            isNegated_[source] = negate;
    }
    bool IsSourceNegated(uint32_t source) const override {
        // The bound is tested first, so a source past the limit answers false and the array is not
        // read.
        return source < kMostSources && isNegated_[source];
    }
    void SetSourceAbsolute(uint32_t source, bool absolute) override {
        if (source < kMostSources)
            isAbsolute_[source] = absolute;
    }
    bool IsSourceAbsolute(uint32_t source) const override {
        return source < kMostSources && isAbsolute_[source];
    }

protected:
    static constexpr uint32_t kMostSources = kSources;

    using Base::Base;

    // Exchanges two operands together with their modifiers, so that a negated source is still
    // negated at its new place. The answer is that of ExchangeSources.
    uint32_t ExchangeModifiedSources(uint32_t first, uint32_t second) {
        // The base depends on a template parameter, so its members are found only through this.
        const uint32_t result = this->ExchangeSources(first, second);
        // The flags follow the operands only once these have been exchanged; after a failure they
        // keep their places.
        if (Succeeded(result) && first < kMostSources && second < kMostSources) {
            std::swap(isNegated_[first], isNegated_[second]);
            std::swap(isAbsolute_[first], isAbsolute_[second]);
        }
        return result;
    }

private:
    bool isNegated_[kSources] = {};
    bool isAbsolute_[kSources] = {};
};

// Arithmetic can also be predicated, and its results saturated.
template <uint32_t kSources>
class CArithmeticInstruction : public CWithSourceModifiers<CVorn4LIRInstruction, kSources> {
public:
    const SPlatformDescriptor& GetPlatformDescriptor() const { return descriptor_; }

    bool IsPredicated() const override { return isPredicated_; }
    void SetPredicated(bool isPredicated) override { isPredicated_ = isPredicated; }
    // The inversion is kept apart from the predication: changing one leaves the other as it was.
    void SetPredicateInverse(bool isInverted) override { isPredicateInverted_ = isInverted; }
    bool IsPredicateInverted() const override { return isPredicateInverted_; }
    void SetDestinationSaturate(uint32_t destination, bool saturate) override {
        // Setting a destination past the third does nothing, and asking for it answers false.
        if (destination < kMostDestinations)
            isSaturated_[destination] = saturate;
    }
    bool IsDestinationSaturated(uint32_t destination) const override {
        return destination < kMostDestinations && isSaturated_[destination];
    }

protected:
    static constexpr uint32_t kMostDestinations = 3;

    // Predication is settled here, but can be changed later. Inversion, saturation and the source
    // modifiers start out as false and come only through the setters.
    CArithmeticInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EInstructionKind kind, uint32_t opcode, uint32_t simdWidth, uint32_t registerCount,
        bool isPredicated)
        : CWithSourceModifiers<CVorn4LIRInstruction, kSources>(pool, kind, opcode, simdWidth),
          descriptor_(descriptor), registerCount_(registerCount), isPredicated_(isPredicated) {}

    uint32_t GetRegisterCount() const { return registerCount_; }

    // `key` is the value numbering key of the instruction's class.
    template <class Key>
    void DescribeModifiers(Key& key) const {
        // All flags go into the key, since two instructions with equal operands but different
        // modifiers compute different values and must not be taken for one another.
        key.isPredicated = isPredicated_;
        key.isPredicateInverted = isPredicateInverted_;
        // The bits are only added to what the key holds, so its masks must be zero on entry.
        // Saturated destinations 0 and 2 give 5.
        for (uint32_t i = 0; i < kMostDestinations; ++i)
            key.saturatedDestinations |= uint32_t{isSaturated_[i]} << i;
        for (uint32_t i = 0; i < kSources; ++i) {
            // Bit i stands for source i: if only source 1 is negated, negatedSources becomes 2.
            key.negatedSources |= uint32_t{this->IsSourceNegated(i)} << i;
            key.absoluteSources |= uint32_t{this->IsSourceAbsolute(i)} << i;
        }
    }

private:
    // This is the instruction's own copy, so the reference from GetPlatformDescriptor is valid as
    // long as the instruction is.
    SPlatformDescriptor descriptor_;
    uint32_t registerCount_;
    bool isPredicated_;
    bool isPredicateInverted_ = false;
    bool isSaturated_[kMostDestinations] = {};
};

} // namespace Dovr3D
