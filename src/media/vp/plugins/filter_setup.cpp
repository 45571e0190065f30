#include "media/vp/plugins/filter_setup.h"

#include <algorithm>

#include "media/vp/plugins/filter_arguments.h"

namespace Media {

// `take` gets the arguments of a filter that is enabled. The filter stays enabled only when they
// are right. When the plug-in can't be asked, or doesn't answer, all stays as it was.
template <class Take>
HRESULT CFilterSetup::Ask(uint32_t id, CSettingsKey& key, bool& isEnabled, Take take) const {
    if (!key.Renew())
        return E_FAIL;
    CPluginStatus status(DpiStage::Setup);
    DpiFilterSetup setup{};
    setup.id = id;
    DpiFrameInfo frame = frame_;
    DpiUnusedRecord unused{};
    HRESULT result = FromPluginResult(library_.Call().getFilterSetup(&setup, &frame, &unused));
    if (result < 0) {
        status.Refuse("Filter ID: %d, Unable to get Filter Setup", id);
    } else if (!key.Watch(setup)) {
        status.code = DpiStatusCode::InvalidValue;
        result = E_FAIL;
    } else if ((isEnabled = setup.isEnabled)) {
        result =
            take(std::span(setup.arguments, setup.arguments ? setup.argumentCount : 0), status);
        isEnabled = result >= 0;
    }
    library_.Call().freeFilterSetup(&setup);
    library_.Report(status);
    return result;
}

HRESULT CFilterSetup::SetupFilter(VpPluginFilter& filter) const {
    if (filter.slots.empty())
        return S_OK;
    return Ask(filter.id, filter.key, filter.isEnabled, [&](auto arguments, CPluginStatus& status) {
        return VpPlugin_SetFilterArguments(filter, arguments, resources_, status);
    });
}

HRESULT CFilterSetup::SetupFeature(uint32_t id) const {
    SFeatureFilter& feature = description_.GetFeature(id);
    return Ask(id, feature.key, feature.isEnabled, [&](auto arguments, CPluginStatus& status) {
        return id == kDpiScalerFilter
                   ? VpPlugin_SetAvsArguments(description_.scaler, arguments, status)
                   : S_OK;
    });
}

HRESULT CFilterSetup::RefreshFeatures(uint32_t firstId, bool isForced) const {
    HRESULT result = S_OK;
    for (uint32_t id = firstId; result >= 0 && id <= kDpiProcAmpFilter; ++id) {
        const SFeatureFilter& feature = description_.GetFeature(id);
        if (feature.isPresent && (isForced || feature.key.HasChanged()))
            result = SetupFeature(id);
    }
    return result;
}

HRESULT CFilterSetup::SetupFilterOrder(uint32_t chain) const {
    CPluginStatus status(DpiStage::Setup);
    const HRESULT result = OrderFilters(chain, status);
    if (result < 0)
        std::ranges::fill(description_.chains[chain].order, nullptr);
    library_.Report(status);
    return result;
}

HRESULT CFilterSetup::OrderFilters(uint32_t chain, CPluginStatus& status) const {
    const std::span<VpPluginFilter> filters = description_.filters;
    const CHeapArray<VpPluginFilter*>& order = description_.chains[chain].order;
    const uint32_t count = filters.size();
    CHeapArray<uint32_t> ids, positions;
    if (!ids.Allocate(count) || !positions.Allocate(count)) {
        status.code = DpiStatusCode::Resource;
        return E_OUTOFMEMORY;
    }
    std::ranges::fill(order, nullptr);
    std::ranges::transform(filters, ids.begin(), &VpPluginFilter::id);
    DpiFilterOrder request = {chain + 1, count, ids.data(), positions.data()};
    DpiFrameInfo frame = frame_;
    if (const int32_t result = library_.Call().getFilterOrder(&request, &frame))
        return FromPluginResult(result);

    for (uint32_t index = 0; index < count; ++index) {
        const uint32_t position = positions[index];
        if (position == 0)
            continue;
        if (position > count)
            return status.Fail(DpiStatusCode::Package, "Invalid Filter sequence %d. Valid [1 - %d]",
                position, count);
        if (order[position - 1])
            return status.Fail(DpiStatusCode::Package,
                "Invalid Filter sequence %d. Already found in the list", position);
        order[position - 1] = &*std::ranges::find(filters, filters[index].id, &VpPluginFilter::id);
        if (const HRESULT result = SetupFilter(*order[position - 1]); result < 0)
            return result;
    }
    const auto gap = std::ranges::find(order, nullptr);
    if (std::count(gap, order.end(), nullptr) == order.end() - gap)
        return S_OK;
    return status.Fail(DpiStatusCode::Package,
        "Invalid Filter found at index %d. Numbers need to be contiguous",
        int(gap - order.begin()));
}

} // namespace Media
