// LOAD_L_SIMD8: reads up to four elements of one buffer for each of two vertices with one message,
// as if they were eight pixels.
//
// Source 0 has the address in the component that its swizzle picks first, source 1 is the header.
// Destination 0 is four registers, one for each component of the elements: component j of each
// belongs to the element at offset j. From generation 7 on the message is built in destination 1.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

struct SBufferElements {
    static constexpr uint32_t kCount = 4;

    uint32_t resource = 0;
    // What is added to the address to reach each of the elements.
    std::array<uint32_t, kCount> offsets{};
};

class CVorn4CPBufferElementsLoadInstruction final : public CVorn4LIRInstruction {
public:
    static constexpr uint32_t kWidth = 8;

    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        const SBufferElements& elements, CVorn4CPBufferElementsLoadInstruction*& out);
    CVorn4CPBufferElementsLoadInstruction(
        CMultiPoolAllocator& pool, const SBufferElements& elements, bool hasMessageRegisters);

    bool HasMessageHeader() const override { return true; }
    uint32_t GetPayloadDestination() const override {
        return hasMessageRegisters_ ? kNoDestination : 1;
    }
    bool HasSourceDestinationConflict() const override { return true; }
    bool IsValueNumberingCandidate() const override { return false; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination);
    }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    const SBufferElements elements_;
    const bool hasMessageRegisters_;
};

} // namespace Dovr3D
