// A plug-in's loaded library, the package that it has lent, and the reports that it gets.
#pragma once

#include <span>

#include "media/vp/plugins/plugin_interface.h"
#include "platform/modules.h"
#include "platform/results.h"

namespace Media {

class CMediaDevice;

// What went wrong in one step, for the plug-in to hear.
struct CPluginStatus : DpiStatus {
    explicit CPluginStatus(DpiStage which) : DpiStatus{which, DpiStatusCode::Success, {}} {}

    // Fail and Refuse note the reason and answer E_FAIL. Refuse sets the code InvalidValue.
    [[gnu::format(printf, 3, 4)]] HRESULT Fail(DpiStatusCode why, const char* format, ...);
    [[gnu::format(printf, 2, 3)]] HRESULT Refuse(const char* format, ...);
};

// A plug-in fails with any result but 0.
inline HRESULT FromPluginResult(int32_t result) {
    return result > 0 ? E_FAIL : result;
}

class CPluginLibrary {
public:
    struct SEntries {
        decltype(&dpiSetInterfaceVersion) setInterfaceVersion;
        decltype(&dpiSetStatus) setStatus;
        decltype(&dpiGetCFB) getCfb;
        decltype(&dpiFreeCfb) freeCfb;
        decltype(&dpiGetFilterOrder) getFilterOrder;
        decltype(&dpiGetResourceNeeds) getResourceNeeds;
        decltype(&dpiFreeResourceData) freeResourceData;
        decltype(&dpiGetFilterSetup) getFilterSetup;
        decltype(&dpiFreeFilterSetup) freeFilterSetup;
        decltype(&dpiSetParameters) setParameters; // null before version 3
    };

    CPluginLibrary() = default;
    CPluginLibrary(const CPluginLibrary&) = delete;
    ~CPluginLibrary();

    // To be called once. Agrees on a version and tells the plug-in of the adapter.
    HRESULT Load(const char* name, const CMediaDevice& device, CPluginStatus& status);
    HRESULT GetCfb(
        const char* pluginList, std::span<const uint8_t>& package, CPluginStatus& status);

    const SEntries& Call() const { return entries_; }
    // Report and SetParameters do nothing where the plug-in has no function to listen with.
    void Report(DpiStatus status) const;
    void SetParameters(std::span<DpiArg> parameters) const;

private:
    template <class Entry>
    bool Resolve(Entry& entry, const char* name) const;
    void SendPlatformParameters(const CMediaDevice& device) const;

    HMODULE module_ = nullptr;
    SEntries entries_{};
    void* package_ = nullptr;
    uint32_t packageSize_ = 0;
};

} // namespace Media
