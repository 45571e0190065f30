#include "media/vp/sub_device/opened_processor.h"

#include <algorithm>

#include "media/hw/common/rectangles.h"
#include "media/vp/sub_device/query.h"
#include "services/float_environment.h"

namespace Media {

namespace {

template <class Record>
bool IsAlignedFor(const void* address) {
    return address && reinterpret_cast<uintptr_t>(address) % alignof(Record) == 0;
}

} // namespace

HRESULT COpenedProcessor::ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) {
    const CDefaultFloatEnvironment floats;
    const std::span<uint8_t> input = GetBytes(arguments.pPrivateInput);
    const std::span<uint8_t> output = GetBytes(arguments.pPrivateOutput);
    switch (EVpFunction{arguments.Function}) {
    case EVpFunction::Query:
        return arguments.pPrivateOutput
                   ? VpSubDevice_Query(state_.device, this, *arguments.pPrivateOutput)
                   : E_INVALIDARG;
    case EVpFunction::Blt:
        return ExecuteBlt(input);
    case EVpFunction::QueryNoiseLevel: {
        VpNoiseQuery query;
        if (!ReadRecord(input, query))
            return E_INVALIDARG;
        const HRESULT result = QueryNoiseLevel(query);
        WriteRecord(input, query);
        return result;
    }
    case EVpFunction::QueryRenderStatus:
        if (output.size() < sizeof(SRenderStatus) || !IsAlignedFor<SRenderStatus>(output.data()))
            return E_INVALIDARG;
        return QueryRenderStatus({reinterpret_cast<SRenderStatus*>(output.data()),
            std::min<size_t>(output.size() / sizeof(SRenderStatus), UINT16_MAX)});
    default:
        return E_INVALIDARG;
    }
}

HRESULT COpenedProcessor::ExecuteBlt(std::span<uint8_t> input) {
    VpExtensionRequest request;
    if (!ReadRecord(input, request) || request.sampleCount < 0 ||
        (request.sampleCount > 0 && !IsAlignedFor<VpSample>(request.samples)) ||
        IsEmpty(request.targetRect))
        return E_INVALIDARG;
    SClientBlt blt = {request, {request.samples, size_t(request.sampleCount)}, surfaces_, caps_};
    blt.ChooseVideo();
    return Blt(blt, input);
}

bool COpenedProcessor::Synchronize(const SClientBlt& blt) {
    const auto wait = [&](auto surface, D3d::EGpuUse use) {
        return state_.device.WaitForResources(D3d::kMainSlot, surfaces_.Find(surface), use);
    };
    const auto isReady = [&](const VpSample& sample) {
        const bool isVideo =
            sample.kind == EStreamKind::Video || sample.kind == EStreamKind::SecondVideo;
        return !isVideo || wait(sample.surface, D3d::EGpuUse::Read);
    };
    return wait(blt.request.target, D3d::EGpuUse::Write) &&
           std::ranges::all_of(blt.samples, isReady);
}

} // namespace Media
