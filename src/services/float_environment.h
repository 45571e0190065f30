// The application may have changed the rounding of floats, or asked for traps. What the driver
// computes for the GPU must not depend on that.
#pragma once

#include <xmmintrin.h>

// The default environment for as long as it lives; then the caller's again.
class CDefaultFloatEnvironment {
public:
    CDefaultFloatEnvironment() {
        if (IsCallersOwn()) [[unlikely]]
            _mm_setcsr(kDefault);
    }
    ~CDefaultFloatEnvironment() {
        if (IsCallersOwn()) [[unlikely]]
            _mm_setcsr(callers_);
    }
    CDefaultFloatEnvironment(const CDefaultFloatEnvironment&) = delete;
    CDefaultFloatEnvironment& operator=(const CDefaultFloatEnvironment&) = delete;

private:
    // Round to nearest, keep denormals, trap nothing.
    static constexpr unsigned kDefault = 0x1F80;
    static constexpr unsigned kExceptionFlags = 0x3F;

    bool IsCallersOwn() const { return (callers_ & ~kExceptionFlags) != kDefault; }

    const unsigned callers_ = _mm_getcsr();
};
