// Hands out numbers of hardware registers for the payloads of messages. Nobody gives any back: one
// cursor goes round a range, so that a register rests as long as possible before it is written
// again, and another one only grows.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "services/result.h"

namespace Dovr3D {

class CVorn4EURegisterAllocator final : public Ktl::CObject<CAllocator> {
public:
    // Answers an allocator with one reference.
    static uint32_t Create(uint32_t upperBound, CVorn4EURegisterAllocator*& allocator) {
        return CreateObject(allocator, upperBound);
    }
    explicit CVorn4EURegisterAllocator(uint32_t upperBound) : upperBound_(upperBound) {}
    uint32_t Initialize() { return kSuccess; }

    // ---- The cursor that goes round, from the lower bound up to the register before the upper one

    void SetLowerBound(uint32_t bound) { lowerBound_ = bound; }
    void SetUpperBound(uint32_t bound) { upperBound_ = bound; }
    // A register outside the range sets the cursor to the lower bound.
    void SetWrappingCursor(uint32_t reg) {
        wrappingCursor_ = reg >= lowerBound_ && reg < upperBound_ ? reg : lowerBound_;
    }
    uint32_t GetWrappingCursor() const { return wrappingCursor_; }

    // Takes registers in a row. Whoever asks for more than the range holds gets numbers beyond it.
    uint32_t AllocateWrapping(uint32_t count = 1) {
        if (uint64_t{wrappingCursor_} + count > upperBound_)
            wrappingCursor_ = lowerBound_;
        const uint32_t first = wrappingCursor_;
        wrappingCursor_ += count;
        return first;
    }

    // ---- The cursor that only grows. No caller reaches this.

    uint32_t GetLinearCursor() const { return linearCursor_; }
    // `alignment` must be a power of two.
    uint32_t AllocateLinear(uint32_t count = 1, uint32_t alignment = 1) {
        const uint32_t first = (linearCursor_ + alignment - 1) & ~(alignment - 1);
        linearCursor_ = first + count;
        return first;
    }

private:
    uint32_t upperBound_;
    uint32_t lowerBound_ = 1;
    uint32_t wrappingCursor_ = 1;
    uint32_t linearCursor_ = 0;
};

} // namespace Dovr3D
