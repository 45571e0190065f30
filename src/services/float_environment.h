// The application may have changed the rounding of floats, or asked for traps. What the driver
// computes for the GPU must not depend on that.
#pragma once

#include <xmmintrin.h>

#include "platform/floating_point.h"

// Gives the thread the default float environment for as long as this object lives, then the
// caller's again. The processor has two units for floats. Compiled code uses the newer one, but the
// C runtime of Windows calculates exp2f, powf and others with the older one, the x87.
//
// Such an object stands around every draw, so the usual case, in which both units are as they
// should be already, must cost little.
class CDefaultFloatEnvironment {
public:
    CDefaultFloatEnvironment() {
        asm volatile("fnstcw %0" : "=m"(callersX87_));
        if (IsCallersOwn()) [[unlikely]]
            Load(kDefault, kThreadX87Control);
    }
    ~CDefaultFloatEnvironment() {
        if (IsCallersOwn()) [[unlikely]]
            Load(callers_, callersX87_);
    }
    CDefaultFloatEnvironment(const CDefaultFloatEnvironment&) = delete;
    CDefaultFloatEnvironment& operator=(const CDefaultFloatEnvironment&) = delete;

private:
    // The control word of the newer unit: round to nearest, keep denormals, trap nothing.
    static constexpr unsigned kDefault = 0x1F80;
    static constexpr unsigned kExceptionFlags = 0x3F;
    static constexpr WORD kX87Masks = 0x3F;

    bool IsCallersOwn() const {
        return ((callers_ & ~kExceptionFlags) ^ kDefault) | (callersX87_ ^ kThreadX87Control);
    }

    void Load(unsigned control, WORD x87Control) const {
        _mm_setcsr(control);
        // The x87 traps late: an exception that was noted under a mask is raised by the next
        // instruction after the mask has gone. So nothing may be left when the caller traps any.
        if ((callersX87_ & kX87Masks) != kX87Masks)
            asm volatile("fnclex");
        asm volatile("fldcw %0" : : "m"(x87Control));
    }

    const unsigned callers_ = _mm_getcsr();
    WORD callersX87_;
};
