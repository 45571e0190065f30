// Copies of the kernels that the next draw runs, for a tool that reads a trace.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace Dovr3D {

class CContext;

struct SCapturedKernel {
    uint8_t* code = nullptr; // null for a kernel that isn't there
    uint32_t startAddress = 0;
    uint32_t size = 0;
};
static_assert(sizeof(SCapturedKernel) == 16);

// It owns the copies.
class CKernelCapture {
public:
    CKernelCapture() = default;
    CKernelCapture(const CKernelCapture&) = delete;
    ~CKernelCapture() { Clear(); }

    // Of the programs of the last validation. Answers a result word.
    uint32_t Capture(CContext& context);
    // Vertex, geometry and the three of the pixel stage; from generation 7 on also hull, domain and
    // compute.
    std::span<const SCapturedKernel> GetKernels() const { return {kernels_.data(), count_}; }

private:
    void Clear();
    bool Add(const uint8_t* code, uint32_t startAddress, uint32_t size);

    std::array<SCapturedKernel, 8> kernels_{};
    uint32_t count_ = 0;
};

} // namespace Dovr3D
