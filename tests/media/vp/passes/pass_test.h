// A video-process device without a hardware context, driven from outside. `Blt` draws `samples` and
// leaves in `passes` what each kernel would have seen.
#pragma once

#include <string>
#include <vector>

#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "media/os/media_settings.h"
#include "media/vp/passes/object_walk.h"
#include "media/vp/passes/surface_binding.h"
#include "services/adapter_flag.h"
#include "support/media/pass_kernels.h"
#include "support/media/video_device_test.h"

namespace Media {

struct SSeenPass : sim::SMediaDispatch {
    // `at` checks the offset itself but not the bytes after it, so offset plus size has to lie
    // within `constants`. The bytes are copied because the offset needn't be aligned for `Value`.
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
    // Throws for an entry that the pass hasn't bound, so a missing surface can't be mistaken for
    // one at address 0.
    uint32_t Address(uint32_t entry) const { return surfaces.at(entry).address; }

    std::string name;
    // Copied from the first bytes of the dispatch's heap.
    VpSlotStateBuffer state;
    // The words of the batch's palette command without the first one.
    std::vector<uint32_t> palette;
};

class PassTest : public VideoDeviceTest {
protected:
    using Names = std::vector<std::string>;
    // Half of `kScreen` in both directions, so a default sample is enlarged twofold.
    static constexpr RECT kVideo = {0, 0, 64, 48};
    static constexpr RECT kScreen = {0, 0, 128, 96};

    PassTest() {
        SetFlag(EAdapterFlag::KeptMediaBatches);
        kernel.onMediaBatch = [this](const sim::SMediaBatch& batch) { Record(batch); };
    }
    ~PassTest() override {
        // The handle is still null if no processor was created. The callback goes last because it
        // captures this fixture, and the two calls before it run while `passes` is still alive.
        if (blt.hVideoProcess)
            device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyVideoProcessDevice, blt.hVideoProcess);
        kernel.Finish();
        kernel.onMediaBatch = nullptr;
    }

    // Zero opens the generation that the test runs for. `list_` is set here because `Record` looks
    // kernel names up in the table of the opened device, so this has to run before the first
    // `Blt`.
    void OpenDevice(uint32_t oldGeneration = 0) {
        oldGeneration ? OpenAs(oldGeneration) : Open();
        list_ = MediaHw_InitCaps(GetMediaDevice().GetAdapterInfo()).kernelTable;
    }
    HRESULT CreateProcessor(const GUID& guid = kFieldAdaptiveDeviceGuid) {
        return CreateVideoProcessDevice(guid, blt.hVideoProcess);
    }
    // With one progressive sample that fills the target.
    void Start(const char* source = "NV12", D3DDDIFORMAT target = D3DDDIFMT_X8R8G8B8,
        uint32_t oldGeneration = 0) {
        // The order matters: the processor needs a device, the target needs a processor, and
        // `MakeSample` copies `blt.TargetRect`, which `SetTarget` fills in.
        OpenDevice(oldGeneration);
        ASSERT_EQ(CreateProcessor(), S_OK);
        SetTarget(target);
        samples = {MakeSample(Format(source), ESampleFormat::Progressive, 0)};
    }
    // Samples made earlier keep the destination they were given then.
    void SetTarget(D3DDDIFORMAT format, RECT size = kScreen) {
        SetRenderTarget(blt.hVideoProcess, MakeSurface(format, size));
        blt.TargetRect = size;
    }

    static D3DDDIFORMAT Format(const char* name) {
        // The first letter lands in the lowest byte: "NV12" gives 0x3231564E. The name needs at
        // least four characters.
        return D3DDDIFORMAT(name[0] | name[1] << 8 | name[2] << 16 | name[3] << 24);
    }
    HANDLE MakeSurface(D3DDDIFORMAT format, RECT size) {
        // The right and bottom edges serve as width and height, so the rectangle should start at
        // 0, 0.
        return Surface(format, size.right, size.bottom)->handle;
    }
    DXVADDI_VIDEOSAMPLE MakeSample(
        D3DDDIFORMAT format, ESampleFormat kind, int64_t frame, RECT size = kVideo) {
        return MakeVideoSample(
            MakeSurface(format, size), MakeSampleFormat(kind), frame, size, blt.TargetRect);
    }
    DXVADDI_VIDEOSAMPLE MakeSubStream(RECT destination, const char* format = "AI44") {
        DXVADDI_VIDEOSAMPLE sample =
            MakeSample(Format(format), ESampleFormat::SubStream, 0, {0, 0, 32, 16});
        sample.DstRect = destination;
        // Entry 1 is the one palette entry set here; the others stay as `MakeSample` left them.
        sample.Pal[1] = {.Cr = 128, .Cb = 100, .Y = 235, .Alpha = 200};
        return sample;
    }
    // Two interlaced frames, the later of which is this one.
    void ShowFrame(int64_t frame, const char* format = "NV12") {
        const auto make = [&](int64_t number) {
            return MakeSample(Format(format), ESampleFormat::EvenFieldFirst, number);
        };
        // Reuses the later sample of the previous call when it is the frame before this one, so
        // its surface stays the same as in a running stream. After frames 0 and 1, frame 2 makes
        // one new surface, while frame 4 makes two. The format isn't compared.
        samples = {samples.size() == 2 && samples[1].Start == (frame - 1) * kFrameTime
                       ? samples[1]
                       : make(frame - 1),
            make(frame)};
        blt.TargetFrame = frame * kFrameTime;
    }
    // Half a frame on from the current time, so a second call reaches the start of the next frame.
    void ShowSecondField() { blt.TargetFrame += kFrameTime / 2; }

    HRESULT TryBlt() {
        passes.clear();
        kernel.mediaBatches.clear();
        // The device gets a copy, so whatever it writes to the array doesn't alter `samples` for
        // the next call. `blt.pSrcSurfaces` is valid only until this function returns.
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
            // The reference holds until the next `emplace_back`, which may move the passes.
            SSeenPass& pass =
                passes.emplace_back(dispatch, std::string(GetPassKernelName(dispatch, list_)));
            std::ranges::copy_n(
                dispatch.heap.begin(), sizeof pass.state, reinterpret_cast<uint8_t*>(&pass.state));
            // Throws if the batch has no such command. Dispatches of one batch share its first
            // palette.
            pass.palette = batch.Find("LoadPalette0").at(0).words;
            pass.palette.erase(pass.palette.begin());
        }
    }

    EKernelTableIndex list_ = EKernelTableIndex::Vorn6;
};

} // namespace Media
