// Copies of the kernels that the next draw runs, for a tool that reads a trace.
// No caller reaches this.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace Dovr3D {

class CContext;

struct SCapturedKernel {
    uint8_t* code = nullptr; // null for a kernel that isn't there
    uint32_t startAddress = 0;
    uint32_t size = 0;
};
static_assert(sizeof(SCapturedKernel) == 16);

// The captured kernels in the form that the tool reads, on every generation.
struct SCapturedKernels {
    SCapturedKernel vertex;
    SCapturedKernel hull;
    SCapturedKernel domain;
    SCapturedKernel geometry;
    std::array<SCapturedKernel, 3> pixel; // by rising width
    SCapturedKernel compute;
    SCapturedKernel reserved[2];
};
static_assert(sizeof(SCapturedKernels) == 160 && offsetof(SCapturedKernels, geometry) == 48);

// Copies the kernels and owns the copies.
class CKernelCapture {
public:
    CKernelCapture() = default;
    CKernelCapture(const CKernelCapture&) = delete;
    ~CKernelCapture() { Clear(); }

    // Copies the kernels that the last validation chose. Answers a result word.
    uint32_t Capture(CContext& context);
    const SCapturedKernels& GetKernels() const { return kernels_; }

private:
    void Clear();

    SCapturedKernels kernels_;
};

} // namespace Dovr3D
