// A video-process device without a hardware context, driven from outside. `Blt` draws `samples` and
// leaves in `passes` what each kernel would have seen.
#pragma once

#include <bit>
#include <string>
#include <vector>

#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "media/os/media_settings.h"
#include "media/vp/passes/object_walk.h"
#include "media/vp/passes/surface_binding.h"
#include "media/vp/sample_format.h"
#include "services/adapter_flag.h"
#include "support/media/pass_kernels.h"

namespace Media {

struct SSeenPass : sim::SMediaDispatch {
    template <class Value>
    Value Constant(size_t offset) const {
        Value value;
        std::memcpy(&value, &constants.at(offset), sizeof value);
        return value;
    }
    uint32_t Enhancement(uint32_t word) const { return state.pass.enhancement.words[word]; }
    SBlockObject Object(size_t number) const {
        SBlockObject object;
        std::memcpy(&object, objects.at(number).data(), sizeof object);
        return object;
    }
    std::vector<uint32_t> Entries() const {
        std::vector<uint32_t> entries;
        for (const auto& surface : surfaces)
            entries.push_back(surface.first);
        return entries;
    }
    uint32_t Address(uint32_t entry) const { return surfaces.at(entry).address; }

    std::string name;
    VpSlotStateBuffer state;
    std::vector<uint32_t> palette;
};

class PassTest : public MediaTest {
protected:
    using Names = std::vector<std::string>;
    static constexpr int64_t kFrameTime = 400000;
    static constexpr RECT kVideo = {0, 0, 64, 48};
    static constexpr RECT kScreen = {0, 0, 128, 96};

    PassTest() {
        PutPassKernels();
        kernel.keepsSubmissions = true;
        SetFlag(EAdapterFlag::KeptMediaBatches);
        Set("NoiseReductionEnabledAlways", 0);
        kernel.onMediaBatch = [this](const sim::SMediaBatch& batch) { Record(batch); };
    }
    ~PassTest() override {
        if (blt.hVideoProcess)
            device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyVideoProcessDevice, blt.hVideoProcess);
        kernel.Finish();
        kernel.onMediaBatch = nullptr;
    }

    static void Set(std::string_view setting, uint32_t value) {
        platform::SetRegistryValue(HKEY_CURRENT_USER, kMediaSettingsPath, setting, value);
    }
    static void SetFloat(std::string_view setting, float value) {
        Set(setting, std::bit_cast<uint32_t>(value));
    }
    static DXVADDI_FIXED32 Fixed(float value) { return {LONG(value * 65536)}; }
    void SetFlags(std::initializer_list<EAdapterFlag> flags) {
        for (const EAdapterFlag flag : flags)
            SetFlag(flag);
    }

    void OpenDevice(uint32_t oldGeneration = 0) {
        oldGeneration ? OpenAs(oldGeneration) : Open();
        // The passes describe their surfaces to later generations as to this one.
        if (!oldGeneration)
            kernel.mediaGeneration = sim::kGeneration6;
        list_ = MediaHw_InitCaps(GetMediaDevice().GetAdapterInfo()).kernelTable;
    }
    HRESULT CreateProcessor(const GUID& guid = kFieldAdaptiveDeviceGuid) {
        D3DDDIARG_CREATEVIDEOPROCESSDEVICE arguments = {&guid, {}, D3DDDIFMT_X8R8G8B8, 15, nullptr};
        const HRESULT result =
            device->Call(&D3DDDI_DEVICEFUNCS::pfnCreateVideoProcessDevice, &arguments);
        blt.hVideoProcess = arguments.hVideoProcess;
        return result;
    }
    // With one progressive sample that fills the target.
    void Start(const char* source = "NV12", D3DDDIFORMAT target = D3DDDIFMT_X8R8G8B8,
        uint32_t oldGeneration = 0) {
        OpenDevice(oldGeneration);
        ASSERT_EQ(CreateProcessor(), S_OK);
        SetTarget(target);
        samples = {MakeSample(Format(source), ESampleFormat::Progressive, 0)};
    }
    void SetTarget(D3DDDIFORMAT format, RECT size = kScreen) {
        const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET arguments = {
            blt.hVideoProcess, MakeSurface(format, size), 0};
        ASSERT_EQ(
            device->Call(&D3DDDI_DEVICEFUNCS::pfnSetVideoProcessRenderTarget, &arguments), S_OK);
        blt.TargetRect = size;
    }

    static D3DDDIFORMAT Format(const char* name) {
        return D3DDDIFORMAT(name[0] | name[1] << 8 | name[2] << 16 | name[3] << 24);
    }
    HANDLE MakeSurface(D3DDDIFORMAT format, RECT size) {
        return device
            ->CreateResource({.format = format,
                .width = UINT(size.right),
                .height = UINT(size.bottom),
                .flags =
                    D3DDDI_RESOURCEFLAGS::VideoProcessRenderTarget | D3DDDI_RESOURCEFLAGS::Video})
            ->handle;
    }
    DXVADDI_VIDEOSAMPLE MakeSample(
        D3DDDIFORMAT format, ESampleFormat kind, int64_t frame, RECT size = kVideo) {
        return {frame * kFrameTime, (frame + 1) * kFrameTime, MakeSampleFormat(kind), 0,
            MakeSurface(format, size), 0, size, blt.TargetRect, {}, Fixed(1)};
    }
    DXVADDI_VIDEOSAMPLE MakeSubStream(RECT destination, const char* format = "AI44") {
        DXVADDI_VIDEOSAMPLE sample =
            MakeSample(Format(format), ESampleFormat::SubStream, 0, {0, 0, 32, 16});
        sample.DstRect = destination;
        sample.Pal[1] = {.Cr = 128, .Cb = 100, .Y = 235, .Alpha = 200};
        return sample;
    }
    // Two interlaced frames, the later of which is this one.
    void ShowFrame(int64_t frame, const char* format = "NV12") {
        const auto make = [&](int64_t number) {
            return MakeSample(Format(format), ESampleFormat::EvenFieldFirst, number);
        };
        samples = {samples.size() == 2 && samples[1].Start == (frame - 1) * kFrameTime
                       ? samples[1]
                       : make(frame - 1),
            make(frame)};
        blt.TargetFrame = frame * kFrameTime;
    }
    void ShowSecondField() { blt.TargetFrame += kFrameTime / 2; }

    HRESULT TryBlt() {
        passes.clear();
        kernel.mediaBatches.clear();
        std::vector<DXVADDI_VIDEOSAMPLE> copies = samples;
        blt.pSrcSurfaces = copies.data();
        blt.NumSrcSurfaces = copies.size();
        return device->Call(&D3DDDI_DEVICEFUNCS::pfnVideoProcessBlt, &blt);
    }
    // The names of the kernels that have run.
    Names Blt() {
        EXPECT_EQ(TryBlt(), S_OK);
        Names names;
        for (const SSeenPass& pass : passes)
            names.push_back(pass.name);
        return names;
    }

    D3DDDIARG_VIDEOPROCESSBLT blt{};
    std::vector<DXVADDI_VIDEOSAMPLE> samples;
    std::vector<SSeenPass> passes;

private:
    void Record(const sim::SMediaBatch& batch) {
        for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
            SSeenPass& pass =
                passes.emplace_back(dispatch, std::string(GetPassKernelName(dispatch, list_)));
            std::ranges::copy_n(
                dispatch.heap.begin(), sizeof pass.state, reinterpret_cast<uint8_t*>(&pass.state));
            pass.palette = batch.Find("LoadPalette0").at(0).words;
            pass.palette.erase(pass.palette.begin());
        }
    }

    EKernelTableIndex list_ = EKernelTableIndex::Vorn6;
};

} // namespace Media
