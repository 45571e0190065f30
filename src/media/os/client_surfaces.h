// How a client of a sub-device names its surfaces.
//
// The runtime translates no handle inside a private request. So the client asks the sub-device for
// the address of its table, and sends that with a blt to the registration device, which does get
// the driver's handles of the blt's surfaces and enters them under the client's keys. From then on
// the client names a surface by its key or by its place in the table.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "media/os/media_device.h"
#include "media/os/os_resource.h"
#include "platform/d3dddi_video.h"

namespace Media {

// The table as the client sees it. The client may clear or rename an entry by changing its key.
// Nothing else that it writes here is read.
struct VpSurfaceTable {
    static constexpr uint32_t kMostEntries = 256;

    struct SEntry {
        uint64_t key; // 0 in a free entry
        HANDLE resource;
        uint32_t subresource;
    };

    uint32_t count;
    SEntry* entries = storage;
    SEntry storage[kMostEntries] = {};
};
static_assert(offsetof(VpSurfaceTable, storage) == 16 && sizeof(VpSurfaceTable::SEntry) == 24);

struct VpRegistration {
    enum class EOperation : uint32_t { None, Add, Remove, AddAndTellIndex };

    struct SRequest {
        EOperation operation;
        uint64_t key;
    };

    const VpSurfaceTable* table;
    SRequest target;
    uint32_t sampleCount;
    SRequest* samples;
};
static_assert(sizeof(VpRegistration) == 40);

// The surfaces of one sub-device's client. It forgets those that are destroyed.
class CClientSurfaces final : CResourceObserver {
public:
    // `capacity` is at most VpSurfaceTable::kMostEntries.
    CClientSurfaces(CMediaDevice& device, uint32_t capacity)
        : CResourceObserver(device), device_(device), capacity_(capacity), table_{capacity} {}

    // The table stays at this address as long as the object lives.
    const VpSurfaceTable* GetTable() const { return &table_; }
    // Find and GetAt answer a surface that is not live when there is no such entry.
    MediaOsSurface Find(uint64_t key) const;
    MediaOsSurface GetAt(uint32_t index) const;

    // Carries out one request for a surface. False when all entries are taken, and for a request
    // that makes no sense.
    bool VpPrivateData_Update(
        VpRegistration::SRequest& request, HANDLE resource, uint32_t subresource);

private:
    CClientSurfaces* FindClientSurfaces(const VpSurfaceTable* table) override {
        return table == &table_ ? this : nullptr;
    }
    void ForgetResource(const D3d::D3DRESOURCE& resource) override;
    // The index of the first entry with this key, or the capacity.
    uint32_t FindEntry(uint64_t key) const;
    void SetEntry(uint32_t index, const VpSurfaceTable::SEntry& entry) {
        surfaces_[index] = {entry.resource, entry.subresource};
        table_.storage[index] = entry;
    }

    struct SSurface {
        HANDLE resource;
        uint32_t subresource;
    };

    CMediaDevice& device_;
    const uint32_t capacity_;
    VpSurfaceTable table_;
    // The surface of each entry as the runtime named it, out of the client's reach.
    std::array<SSurface, VpSurfaceTable::kMostEntries> surfaces_{};
};

// Handles a blt to the registration device. The blt's target time is the address of a
// VpRegistration, whose table must be that of a sub-device which is open.
HRESULT VpPrivateData_RegisterBlt(
    CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLT& blt, const MediaOsResource& target);

} // namespace Media
