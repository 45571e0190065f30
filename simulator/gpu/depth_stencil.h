// The depth and stencil tests, and the buffers behind them.
//
// Of the hierarchical depth this class keeps what a driver can get wrong: a bit for each sample
// that a fast clear has covered. Such a sample has the clear value, whatever the depth buffer
// holds, until a resolve writes it there.
#pragma once

#include "simulator/gpu/draw_context.h"
#include "simulator/gpu/surface.h"

namespace sim {

enum class EDepthOperation { Test, FastClear, Resolve, HierarchicalResolve };

class CDepthStencil {
public:
    CDepthStencil(const SDrawContext& context, EDepthOperation operation);

    // Tests one sample and writes its new depth and stencil. Answers whether it passed.
    bool Test(STexel sample, double z, bool isBackFace) const;

private:
    void DescribeBuffers();
    bool TestDepth(const STexel& sample, double z) const;
    uint32_t Quantise(double z) const;
    uint32_t LoadDepth(const STexel& sample) const;
    void StoreDepth(const STexel& sample, uint32_t value) const;
    uint64_t ClearBitOf(STexel sample) const;
    uint32_t ClearValue() const;
    uint64_t StencilOffset(STexel sample) const;

    const SDrawContext& context_;
    const EDepthOperation operation_;
    std::array<uint32_t, 3> state_ = {};
    // The stencil references for front faces and back faces.
    std::array<uint32_t, 2> references_ = {};
    std::array<float, 2> range_ = {0, 1};
    bool testsDepth_ = false, writesDepth_ = false;
    bool testsStencil_ = false, writesStencil_ = false;
    SSurface depth_;
    SSurface stencil_; // has no format where the stencil lies beside the depth
    SRegion clearBits_;
    uint32_t clearBitsInRow_ = 0;
};

} // namespace sim
