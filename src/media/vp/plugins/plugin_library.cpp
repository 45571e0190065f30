#include "media/vp/plugins/plugin_library.h"

#include "media/os/media_device.h"
#include "media/vp/plugins/client_data.h"
#include "media/vp/plugins/filter_description.h"
#include "services/adapter_flag.h"

namespace Media {

HRESULT CPluginStatus::Fail(DpiStatusCode why, const char* format, ...) {
    code = why;
    va_list arguments;
    va_start(arguments, format);
    MediaOs_FormatString(message, format, arguments);
    va_end(arguments);
    return E_FAIL;
}

HRESULT CPluginStatus::Refuse(const char* format, ...) {
    code = DpiStatusCode::InvalidValue;
    va_list arguments;
    va_start(arguments, format);
    MediaOs_FormatString(message, format, arguments);
    va_end(arguments);
    return E_FAIL;
}

CPluginLibrary::~CPluginLibrary() {
    if (package_)
        entries_.freeCfb(packageSize_, package_);
    if (module_)
        FreeLibrary(module_);
}

template <class Entry>
bool CPluginLibrary::Resolve(Entry& entry, const char* name) const {
    entry = reinterpret_cast<Entry>(reinterpret_cast<void*>(GetProcAddress(module_, name)));
    return entry;
}

HRESULT CPluginLibrary::Load(const char* name, const CMediaDevice& device, CPluginStatus& status) {
    module_ = LoadLibraryA(name);
    if (!module_ || !Resolve(entries_.setInterfaceVersion, "dpiSetInterfaceVersion") ||
        !Resolve(entries_.setStatus, "dpiSetStatus"))
        return E_FAIL;
    const uint32_t version = entries_.setInterfaceVersion(kDpiInterfaceVersion);
    if (version == 0 || version > kDpiInterfaceVersion)
        return status.Fail(
            DpiStatusCode::Unsupported, "Driver does not support dpi version %d\n", version);
    if (!Resolve(entries_.getCfb, "dpiGetCFB") || !Resolve(entries_.freeCfb, "dpiFreeCfb") ||
        !Resolve(entries_.getFilterOrder, "dpiGetFilterOrder") ||
        !Resolve(entries_.getResourceNeeds, "dpiGetResourceNeeds") ||
        !Resolve(entries_.freeResourceData, "dpiFreeResourceData") ||
        !Resolve(entries_.getFilterSetup, "dpiGetFilterSetup") ||
        !Resolve(entries_.freeFilterSetup, "dpiFreeFilterSetup") ||
        (version == kDpiInterfaceVersion && !Resolve(entries_.setParameters, "dpiSetParameters")))
        return E_FAIL;
    SendPlatformParameters(device);
    return S_OK;
}

void CPluginLibrary::SendPlatformParameters(const CMediaDevice& device) const {
    constexpr uint32_t kVorn7Product = 12;
    constexpr uint32_t kVorn7_5Product = 13;
    const auto send = [&](uint32_t product, uint32_t configuration) {
        DpiArg parameters[] = {{kDpiProduct, DpiType::Unsigned, sizeof product, 0, {}},
            {kDpiConfiguration, DpiType::Unsigned, sizeof configuration, 0, {}}};
        parameters[0].value = product;
        parameters[1].value = configuration;
        SetParameters(parameters);
    };
    const uint32_t product = device.GetAdapterInfo().GetProductCode();
    if (product == kVorn7Product)
        send(1, device.IsSet(EAdapterFlag::FullConfiguration) ? 2 : 1);
    else if (product == kVorn7_5Product)
        send(2, device.IsSet(EAdapterFlag::TwoSlices)    ? 2
                : device.IsSet(EAdapterFlag::FourSlices) ? 3
                                                         : 1);
}

HRESULT CPluginLibrary::GetCfb(
    const char* pluginList, std::span<const uint8_t>& package, CPluginStatus& status) {
    DpiCfbRequest request = {std::size(kCfbMajorVersions), kCfbMajorVersions, pluginList};
    DpiUnusedRecord unused{};
    void* lent = nullptr;
    if (const int32_t result = entries_.getCfb(&request, &unused, &packageSize_, &lent))
        return FromPluginResult(result);
    package_ = lent;
    if (!package_ || packageSize_ == 0)
        return status.Fail(DpiStatusCode::Package, "Unable to get CFB from plugin\n");
    package = {static_cast<const uint8_t*>(package_), packageSize_};
    return S_OK;
}

void CPluginLibrary::Report(DpiStatus status) const {
    if (entries_.setStatus)
        entries_.setStatus(&status);
}

void CPluginLibrary::SetParameters(std::span<DpiArg> parameters) const {
    if (entries_.setParameters)
        entries_.setParameters(parameters.data(), parameters.size());
}

} // namespace Media
