// The object behind the runtime's adapter handle.
#pragma once

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/caps/adapter_features.h"
#include "d3d9/device/caps/caps_templates.h"
#include "d3d9/device/caps/format_tables.h"
#include "platform/d3dddi.h"

namespace D3d {

class AIL9Adapter;

// Owns the kernel-mode driver's description of the adapter and all that is derived from it:
// features, caps and formats. Devices only read it, and are destroyed before it.
class LH_D3DADAPTER {
public:
    // Opens the adapter. Answers null when memory ran out or the kernel-mode driver is not ours.
    static LH_D3DADAPTER* Open(const D3DDDIARG_OPENADAPTER& arguments);

    static void* operator new(size_t size) noexcept;
    static void operator delete(void* adapter) noexcept;

    HANDLE GetRuntimeHandle() const { return runtimeHandle_; }
    uint32_t GetRuntimeVersion() const { return runtimeVersion_; }
    uint32_t GetInterface() const { return interface_; } // 9 for Direct3D 9

    const SAdapterInfo& GetInfo() const { return info_; }
    const SAdapterFeatures& GetFeatures() const { return features_; }
    const SCapsSwitches& GetSwitches() const { return switches_; }
    const SCapsTemplates& GetCapsTemplates() const { return templates_; }
    const SFormatTables& GetFormats() const { return formats_; }

    // Narrows features, caps and formats to what the registry allows the calling process.
    void RefreshCapsForProcess();

    // The layer of an application that has one. It outlives the adapter and deletes itself.
    AIL9Adapter* GetLayer() const { return layer_; }
    void SetLayer(AIL9Adapter* layer) { layer_ = layer; }

private:
    explicit LH_D3DADAPTER(const D3DDDIARG_OPENADAPTER& arguments);

    bool QueryInfo(const D3DDDI_ADAPTERCALLBACKS& callbacks);
    bool SetUpSurfaceLayout() const;
    void ReadVertexProcessingOverride();
    void ApplyCapsSwitches(uint32_t processFlags);

    const HANDLE runtimeHandle_;
    const uint32_t runtimeVersion_;
    const uint32_t interface_;
    alignas(uint64_t) SAdapterInfo info_{};
    SCapsSwitches switches_;
    SAdapterFeatures features_{};
    SCapsTemplates templates_{};
    SFormatTables formats_{};
    AIL9Adapter* layer_ = nullptr;
};

} // namespace D3d
