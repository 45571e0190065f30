/*
 * Answers the plug-in interface out of one global script and records in it what the caller passes
 * in. Tests fill and read the same object through GetPluginScript. Arrays handed out are fresh
 * copies from Lend that must come back through TakeBack, so `lent` is zero once each has been
 * returned.
 */
#include <algorithm>
#include <cstring>

#include "support/plugin/script.h"

namespace {

SPluginScript script;

// Takes from the front but keeps the last value: {1, 2} gives 1, 2, 2 and so on. The list must not
// be empty, so a test has to supply a package before dpiGetCFB runs.
template <class Value>
Value TakeNext(std::vector<Value>& values) {
    const Value value = values.front();
    if (values.size() > 1)
        values.erase(values.begin());
    return value;
}

// In memory of its own, so that the sanitizers see a use after it was given back.
template <class Value>
Value* Lend(const std::vector<Value>& values) {
    if (values.empty())
        return nullptr;
    // An empty list is lent as null and isn't counted; TakeBack leaves null out as well, which
    // keeps the two in balance.
    ++script.lent;
    // copy_backward returns where the copy begins, which is the start of the new array; std::copy
    // would return its end.
    return std::copy_backward(
        values.begin(), values.end(), new Value[values.size()] + values.size());
}

template <class Value>
int32_t TakeBack(const Value* values) {
    script.lent -= values != nullptr;
    delete[] values;
    return 0;
}

} // namespace

SPluginScript* GetPluginScript() {
    return &script;
}

uint32_t dpiSetInterfaceVersion(uint32_t) {
    return TakeNext(script.versions);
}

int32_t dpiSetStatus(DpiStatus* status) {
    script.statuses.push_back(*status);
    return 0;
}

int32_t dpiGetCFB(DpiCfbRequest* request, DpiUnusedRecord*, uint32_t* size, void** package) {
    script.pluginList.assign(request->pluginList, request->kListSize);
    const std::vector<uint8_t> bytes = TakeNext(script.packages);
    *size = bytes.size();
    *package = Lend(bytes);
    return 0;
}

int32_t dpiFreeCfb(uint32_t, void* package) {
    return TakeBack(static_cast<uint8_t*>(package));
}

int32_t dpiGetFilterOrder(DpiFilterOrder* order, DpiFrameInfo* frame) {
    script.orderedFrames.push_back(*frame);
    // Copies no more than the caller has room for; positions beyond the script's own stay as they
    // were.
    std::copy_n(script.positions.begin(),
        std::min<size_t>(script.positions.size(), order->filterCount), order->positions);
    return 0;
}

int32_t dpiGetResourceNeeds(DpiResourceNeeds* needs) {
    *needs = {script.intermediateCount, uint32_t(script.surfaces.size()), Lend(script.surfaces),
        uint32_t(script.samplers.size()), Lend(script.samplers)};
    return 0;
}

int32_t dpiFreeResourceData(DpiResourceNeeds* needs) {
    // A single | runs both calls whatever the first one returns.
    return TakeBack(needs->surfaces) | TakeBack(needs->samplers);
}

int32_t dpiGetFilterSetup(DpiFilterSetup* setup, DpiFrameInfo*, DpiUnusedRecord*) {
    // Has to come before the [] below, which would add an enabled filter for an unknown id.
    if (!script.filters.contains(setup->id))
        return 1;
    const SPluginScript::SFilter& filter = script.filters[setup->id];
    filter.key.copy(setup->settingsKey, sizeof setup->settingsKey);
    setup->isEnabled = filter.isEnabled;
    setup->argumentCount = filter.arguments.size();
    setup->arguments = Lend(filter.arguments);
    return 0;
}

int32_t dpiFreeFilterSetup(DpiFilterSetup* setup) {
    return TakeBack(setup->arguments);
}

int32_t dpiSetParameters(DpiArg* parameters, uint32_t count) {
    for (const DpiArg* each = parameters; each != parameters + count; ++each) {
        const auto* pair = static_cast<const uint32_t*>(each->buffer);
        // The source format brings two numbers in its buffer. For other names the buffer is never
        // read, only the value.
        script.parameters.push_back(each->name == kDpiSourceFormat
                                        ? std::vector{each->name, pair[0], pair[1]}
                                        : std::vector{each->name, each->value});
    }
    return 0;
}
