// A set of states with their values, to be set again later.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "d3d9/shaders/constants/constant_array.h"
#include "platform/d3dddi_state.h"

namespace D3d {

class LH_D3DCONTEXT;

// Recording says which states the block holds; Capture changes only their values. A state that is
// recorded twice is set twice, in order.
class CStateBlock : public Ktl::CObject<CAllocator> {
public:
    explicit CStateBlock(LH_D3DCONTEXT& context) : context_(context) {}

    void RecordRenderState(uint32_t state, uint32_t value);
    void RecordTextureStageState(uint32_t sampler, uint32_t state, uint32_t value);
    void RecordViewport(const D3DDDIARG_VIEWPORTINFO& viewport) { viewport_ = viewport; }
    void RecordZRange(const D3DDDIARG_ZRANGE& range) { zRange_ = range; }
    void RecordWInfo(const D3DDDIARG_WINFO& range) { wRange_ = range; } // No caller reaches this.
    void RecordScissorRect(const RECT& rectangle) { scissor_ = rectangle; }
    void RecordVertexShader(HANDLE shader) { vertexShader_ = shader; }
    void RecordPixelShader(HANDLE shader) { pixelShader_ = shader; }
    void RecordStreamSourceFreq(uint32_t stream, uint32_t frequency);
    // Records constants with their present values. `first` is a number of the array's own, which
    // counts the clip planes in.
    void RecordShaderConstants(CConstantArray& constants, uint32_t first, uint32_t count);

    // False once there was no memory for a state: the block is of no use then.
    bool IsComplete() const { return isComplete_; }

    void Capture();
    void Apply() const;

    void ForgetShader(HANDLE shader);

private:
    struct SStageState {
        uint32_t sampler;
        uint32_t state;
        uint32_t value;
    };
    struct SConstant {
        CConstantArray* array;
        uint32_t reg;
        CConstant value;
    };
    template <class Entry>
    using CList = Ktl::CDynamicArray<Entry, CAllocator>;

    template <class Entry>
    void Record(CList<Entry>& list, const Entry& entry) {
        isComplete_ &= list.Append(entry);
    }
    void CaptureViewport();
    void ApplyViewport() const;

    LH_D3DCONTEXT& context_;
    CList<D3DDDIARG_RENDERSTATE> renderStates_;
    CList<SStageState> stageStates_;
    CList<SConstant> constants_;
    CList<D3DDDIARG_SETSTREAMSOURCEFREQ> frequencies_;
    std::optional<D3DDDIARG_VIEWPORTINFO> viewport_;
    std::optional<D3DDDIARG_ZRANGE> zRange_;
    std::optional<D3DDDIARG_WINFO> wRange_;
    std::optional<RECT> scissor_;
    std::optional<HANDLE> vertexShader_;
    std::optional<HANDLE> pixelShader_;
    bool isComplete_ = true;
};

} // namespace D3d
