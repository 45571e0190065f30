// The values of a stage's constant registers, with the sets of those that were ever written and of
// those that have changed since the last upload.
//
// The application's constants of each stage are one array; each shader has another for the
// constants that it defines itself. All registers of a stage share one numbering: floats, booleans,
// integers and, for vertex shaders, clip planes.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "dovr3d/shaders/shader.h"

namespace D3d {

// The bits of four floats or integers; a boolean stands in all four.
using CConstant = std::array<uint32_t, 4>;

constexpr CConstant MakeConstant(float x, float y, float z, float w) {
    return std::bit_cast<CConstant>(std::array{x, y, z, w});
}

inline constexpr uint32_t kPixelFloatCount = 224;
inline constexpr uint32_t kVertexFloatCount = 256;
inline constexpr uint32_t kBooleanCount = 16;
inline constexpr uint32_t kIntegerCount = 16;
inline constexpr uint32_t kClipPlaneCount = 6;
inline constexpr uint32_t kFirstClipPlane = kVertexFloatCount + kBooleanCount + kIntegerCount;
inline constexpr uint32_t kConstantCount = kFirstClipPlane + kClipPlaneCount;

// A set of constant registers.
class CConstantSet {
public:
    void Add(uint32_t reg) { words_[reg / 64] |= uint64_t{1} << reg % 64; }
    // Answers true when one of the registers is new to the set.
    bool AddRange(uint32_t first, uint32_t count) {
        bool hasNew = false;
        for (const uint32_t end = first + count; first < end; first = (first / 64 + 1) * 64) {
            uint64_t added = ~uint64_t{0} << first % 64;
            if (end / 64 == first / 64)
                added &= ~(~uint64_t{0} << end % 64);
            hasNew |= (added & ~words_[first / 64]) != 0;
            words_[first / 64] |= added;
        }
        return hasNew;
    }
    bool Contains(uint32_t reg) const { return words_[reg / 64] >> reg % 64 & 1; }
    void Clear() { words_ = {}; }
    void Add(const CConstantSet& other) {
        for (uint32_t i = 0; i < words_.size(); ++i)
            words_[i] |= other.words_[i];
    }
    void Keep(const CConstantSet& other) {
        for (uint32_t i = 0; i < words_.size(); ++i)
            words_[i] &= other.words_[i];
    }
    template <class Visit>
    void ForEach(Visit visit) const {
        for (uint32_t i = 0; i < words_.size(); ++i) {
            for (uint64_t word = words_[i]; word; word &= word - 1)
                visit(i * 64 + std::countr_zero(word));
        }
    }

private:
    std::array<uint64_t, (kConstantCount + 63) / 64> words_{};
};

class CConstantArray {
public:
    explicit CConstantArray(Dovr3D::EShaderStage stage)
        : floatCount_(stage == Dovr3D::EShaderStage::Pixel ? kPixelFloatCount : kVertexFloatCount) {
        values_.fill(MakeConstant(0, 0, 0, 1));
    }

    uint32_t GetFloatCount() const { return floatCount_; }
    uint32_t GetBooleanBase() const { return floatCount_; }
    uint32_t GetIntegerBase() const { return floatCount_ + kBooleanCount; }

    // `first` counts within the kind: 0 is c0, i0 or b0. Registers past the last are dropped. The
    // values may lie at any address: four for each float or integer register, one for a boolean.
    void SetFloatConstants(uint32_t first, uint32_t count, const void* values);
    void SetIntegerConstants(uint32_t first, uint32_t count, const void* values);
    void SetBooleanConstants(uint32_t first, uint32_t count, const void* values);
    void SetClipPlane(uint32_t plane, const float* coefficients);

    // `reg` counts by the common numbering of all kinds.
    void Set(uint32_t reg, const CConstant& value) { Store(reg, 1, &value); }
    const CConstant& Get(uint32_t reg) const { return values_[reg]; }
    const CConstantSet& GetWritten() const { return written_; }

    // Which constants have changed since the last upload. The reader is the constant map that made
    // this upload.
    bool IsChanged() const { return isChanged_; }
    const CConstantSet& GetChanged() const { return changed_; }
    const void* GetReader() const { return reader_; }
    void MarkSeenBy(const void* reader) {
        changed_.Clear();
        isChanged_ = false;
        reader_ = reader;
    }

private:
    void Store(uint32_t first, uint32_t count, const void* values);

    std::array<CConstant, kConstantCount> values_;
    CConstantSet written_;
    CConstantSet changed_;
    const void* reader_ = nullptr;
    uint32_t floatCount_;
    bool isChanged_ = false;
};

} // namespace D3d
