// Fills one resource object: with allocations of its own, or with those of a shared resource.
#pragma once

#include <cstdint>

#include "platform/d3dddi_resources.h"

struct SarqResInfo;

namespace D3d {

class D3DRESOURCE;
class LH_D3DDEVICE;
struct D3DALLOCATION;

// The builder asks neither whether the adapter offers the format nor how the display is turned, and
// makes no stand-ins. On failure `out` is null and nothing is left.
class CResourceBuilder {
public:
    // The allocations belong to the runtime's resource in `arguments`, if that names one. With
    // `isScannedOut` false a primary is laid out as any other render target.
    static HRESULT Create(LH_D3DDEVICE& device, const D3DDDIARG_CREATERESOURCE& arguments,
        uint32_t options, bool isScannedOut, D3DRESOURCE*& out);
    // The private data come from another process: E_INVALIDARG unless they make sense.
    static HRESULT Open(
        LH_D3DDEVICE& device, const D3DDDIARG_OPENRESOURCE& arguments, D3DRESOURCE*& out);

private:
    explicit CResourceBuilder(D3DRESOURCE& resource) : resource_(resource) {}

    template <class Fill>
    static HRESULT Build(LH_D3DDEVICE& device, D3DRESOURCE*& out, Fill fill);
    HRESULT Describe(const D3DDDIARG_CREATERESOURCE& arguments);
    HRESULT MakeParts(uint32_t allocationCount, uint32_t subresourceCount);
    HRESULT Allocate(uint32_t options, bool isScannedOut);
    HRESULT Adopt(const D3DDDIARG_OPENRESOURCE& arguments);
    HRESULT DescribeOpened(const SarqResInfo& layout, const D3DDDIARG_OPENRESOURCE& arguments);
    bool AttachHardware(D3DALLOCATION& allocation, D3DKMT_HANDLE handle) const;
    void PlaceSubresource(uint32_t index);

    D3DRESOURCE& resource_;
};

} // namespace D3d
