// How a client of the sub-device names its surfaces.
//
// The runtime translates no handle inside a private request. So the client asks the sub-device for
// the address of its table, and sends that with a blt to the registration device, which does get
// the driver's handles of the blt's surfaces and enters them under the client's.
#pragma once

#include <cstddef>
#include <cstdint>

#include "media/os/media_device.h"
#include "media/os/os_resource.h"
#include "platform/d3dddi_video.h"

namespace Media {

struct VpSurfaceTable {
    static constexpr uint32_t kCapacity = 64;

    struct SEntry {
        uint64_t handle; // 0 in a free one
        HANDLE resource;
        uint32_t subresource;
    };

    uint32_t count = kCapacity;
    SEntry* entries = storage;
    SEntry storage[kCapacity] = {};
};
static_assert(offsetof(VpSurfaceTable, storage) == 16 && sizeof(VpSurfaceTable::SEntry) == 24);

struct VpRegistration {
    enum class EOperation : uint32_t { None, Add, Remove, AddAndTellIndex };

    struct SRequest {
        EOperation operation;
        uint64_t handle;
    };

    VpSurfaceTable* table;
    SRequest target;
    uint32_t sampleCount;
    SRequest* samples;
};
static_assert(sizeof(VpRegistration) == 40);

// The blt's target time is the address of a VpRegistration.
HRESULT VpPrivateData_RegisterBlt(
    const D3DDDIARG_VIDEOPROCESSBLT& blt, const MediaOsResource& target);

// A sub-device's own table. It does not move, and forgets a surface that is destroyed.
class CClientSurfaces final : CResourceObserver {
public:
    explicit CClientSurfaces(CMediaDevice& device) : CResourceObserver(device), device_(device) {}

    VpSurfaceTable* GetAddress() { return &table_; }
    // The first with that handle; not live without one.
    MediaOsSurface Find(uint64_t handle) const;

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) override;

    CMediaDevice& device_;
    VpSurfaceTable table_;
};

} // namespace Media
