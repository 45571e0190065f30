#include "media/vp/plugins/plugin_context.h"

#include <algorithm>

#include "media/hw/interface/kernel_files.h"
#include "media/os/registry_values.h"
#include "media/vp/plugins/filter_execution.h"
#include "media/vp/plugins/filter_setup.h"

namespace Media {

namespace {

using PluginList = std::array<char, DpiCfbRequest::kListSize>;

// Answers nothing when a size is 0.
std::optional<DpiFrameInfo> GetFrameInfo(const VpLayer& source, const VpLayer& target) {
    const auto width = [](const RECT& rect) { return uint32_t(rect.right) - rect.left; };
    const auto height = [](const RECT& rect) { return uint32_t(rect.bottom) - rect.top; };
    const DpiFrameInfo frame = {source.width, source.height, width(source.sourceRect),
        height(source.sourceRect), width(target.destinationRect), height(target.destinationRect)};
    if (!frame.surfaceWidth || !frame.surfaceHeight || !frame.sourceWidth || !frame.sourceHeight ||
        !frame.targetWidth || !frame.targetHeight)
        return std::nullopt;
    return frame;
}

class VpPluginContext final : public IPluginStage {
public:
    explicit VpPluginContext(MediaHwInterface& hw) : hw_(hw), execution_(hw, resources_) {}

    bool Load(const char* name, const PluginList& list) {
        CPluginStatus status(DpiStage::Loading);
        const bool isLoaded =
            library_.Load(name, hw_.GetDevice(), status) >= 0 && InstallCfb(list, status) >= 0;
        if (!isLoaded && status.code == DpiStatusCode::Success)
            status.code = DpiStatusCode::Resource;
        library_.Report(status);
        return isLoaded;
    }

    SFeatureOverrides QueryFeatureOverrides(const VpLayer& layer, const VpLayer& target) override {
        const std::optional<DpiFrameInfo> frame = GetFrameInfo(layer, target);
        if (!GetVideoChain().isPresent || !frame ||
            GetSetup(*frame).RefreshFeatures(kDpiContrastFilter, true) < 0)
            return {};
        const auto isOff = [&](DpiFilterId id) {
            return description_.GetFeature(id).isPresent && !description_.GetFeature(id).isEnabled;
        };
        return {isOff(kDpiContrastFilter), isOff(kDpiSkinToneFilter), isOff(kDpiDenoiseFilter),
            isOff(kDpiProcAmpFilter)};
    }

    HRESULT Execute(
        const VpLayer& source, const VpLayer& target, std::optional<VpLayer>& output) override {
        if (!GetVideoChain().isPresent)
            return S_OK;
        HRESULT result = PrepareFrame(source, target);
        bool hasRun = false;
        for (VpPluginFilter* filter : GetVideoChain().order) {
            if (result < 0 || !filter)
                break;
            const auto variant =
                std::ranges::find(filter->kernels, source.format, &VpPluginKernel::inputFormat);
            if (!filter->isEnabled || variant == filter->kernels.end())
                continue;
            result = resources_.UpdateOutputSurface(hw_.GetDevice(), source);
            if (result >= 0)
                result = execution_.Run(*filter, variant->kernel, source);
            hasRun = true;
        }
        if (result >= 0 && hasRun)
            output.emplace(source).SetMemory(resources_.output);
        return result;
    }

    const SExternalAvsTables* GetAvsState() override {
        return description_.GetFeature(kDpiScalerFilter).isEnabled ? &description_.scaler : nullptr;
    }

private:
    // The first chain is the video's. The other one is set up, but no layer goes through it.
    const VpPluginFilterDesc::SChain& GetVideoChain() const { return description_.chains[0]; }
    CFilterSetup GetSetup(const DpiFrameInfo& frame) {
        return {library_, description_, resources_, frame};
    }

    HRESULT InstallCfb(PluginList list, CPluginStatus& status) {
        std::span<const uint8_t> package;
        if (const HRESULT result = library_.GetCfb(list.data(), package, status); result < 0)
            return result;
        // What is checked must be what runs, and the plug-in could still change its package: so it
        // is copied first.
        if (!description_.package.Allocate(package.size()))
            return E_FAIL;
        std::ranges::copy(package, description_.package.begin());
        const auto payload = UnwrapKernelFileHashed(
            hw_.GetGeneration(), {description_.package.data(), description_.package.size()});
        if (!payload)
            return status.Fail(DpiStatusCode::Package, "Unable to verify CFB");
        if (const HRESULT result =
                description_.Parse(payload->bytes, hw_.GetLimits().payloadBytes, status);
            result < 0)
            return result;

        DpiResourceNeeds needs{};
        HRESULT result = FromPluginResult(library_.Call().getResourceNeeds(&needs));
        if (result >= 0)
            result = resources_.Create(hw_.GetDevice(), needs, hw_.GetLimits().samplers, status);
        if (needs.surfaces || needs.samplers)
            library_.Call().freeResourceData(&needs);
        return result;
    }

    HRESULT PrepareFrame(const VpLayer& source, const VpLayer& target) {
        const std::optional<DpiFrameInfo> frame = GetFrameInfo(source, target);
        if (!frame)
            return E_FAIL;
        const CFilterSetup setup = GetSetup(*frame);
        const bool isNew = frame != frame_ || source.format != format_;
        const HRESULT result =
            isNew ? SetupForNewFrame(setup, source, *frame) : SetupChangedFilters(setup);
        return result < 0 ? result : setup.RefreshFeatures(kDpiScalerFilter, isNew);
    }

    HRESULT SetupForNewFrame(
        const CFilterSetup& setup, const VpLayer& source, const DpiFrameInfo& frame) {
        if (std::exchange(format_, source.format) != source.format)
            SendSourceFormat(source);
        // After a lack of memory the next frame tries again; after a wrong answer it doesn't.
        frame_.reset();
        HRESULT result = resources_.UpdateIntermediateSurfaces(hw_.GetDevice(), source);
        if (result >= 0)
            frame_ = frame;
        for (uint32_t chain = 0; result >= 0 && chain < description_.kChainCount; ++chain) {
            if (description_.chains[chain].isPresent)
                result = setup.SetupFilterOrder(chain);
        }
        if (result == E_OUTOFMEMORY)
            frame_.reset();
        return result;
    }

    HRESULT SetupChangedFilters(const CFilterSetup& setup) {
        for (VpPluginFilter& filter : description_.filters) {
            if (const HRESULT result = filter.key.HasChanged() ? setup.SetupFilter(filter) : S_OK;
                result < 0)
                return result;
        }
        return S_OK;
    }

    void SendSourceFormat(const VpLayer& source) const {
        using enum EMediaFormat;
        constexpr EMediaFormat kFormats[] = {None, NV12, YUY2, A8R8G8B8, X8R8G8B8};
        constexpr uint32_t kUnknownField = 7;
        const uint32_t values[] = {
            uint32_t((std::ranges::find(kFormats, source.format) - kFormats) % std::size(kFormats)),
            std::min(uint32_t(source.frameKind), kUnknownField)};
        DpiArg parameter = {kDpiSourceFormat, DpiType::Float, sizeof(uint32_t), 0, {values}};
        if (description_.isVersion5_0)
            library_.SetParameters({&parameter, 1});
    }

    MediaHwInterface& hw_;
    CPluginLibrary library_;
    VpPluginFilterDesc description_;
    VpPluginResources resources_;
    CFilterExecution execution_;
    // The sizes that the filters are set up for.
    std::optional<DpiFrameInfo> frame_;
    EMediaFormat format_ = EMediaFormat::None;
};

PluginList MakePluginList(const SRegistryValue& names) {
    size_t size = 0;
    names.ForEachText([&](std::string_view name) { size += name.size() + 1; });
    PluginList list{};
    if (size < list.size())
        std::copy_n(names.data.begin(), size, list.begin());
    return list;
}

} // namespace

std::unique_ptr<IPluginStage> VpPlugin_LoadPlugins(MediaHwInterface& hw) {
    SRegistryValue names = {kPluginListName, REG_MULTI_SZ};
    if (RegReadValue({HKEY_LOCAL_MACHINE, kPluginListPath}, names) < 0)
        return nullptr;
    const PluginList list = MakePluginList(names);
    std::unique_ptr<VpPluginContext> plugin;
    names.ForEachText([&](std::string_view name) {
        if (plugin)
            return;
        plugin.reset(new VpPluginContext(hw));
        if (plugin && !plugin->Load(name.data(), list))
            plugin.reset();
    });
    return plugin;
}

} // namespace Media
