// Programs write into a decoder's surfaces themselves, have later pictures refer to that, and look
// at what was decoded before its frame has ended. Here each picture repeats what another surface
// holds, by chance, while the GPU lags and its contexts go ahead of each other.
#include <random>

#include "media/decode/mpeg2_pictures.h"
#include "support/seeds.h"

namespace {

using enum EAdapterFlag;

class WrittenReferences : public Mpeg2Test {
protected:
    static constexpr uint16_t kSurfaceCount = 4;

    static DXVA_PictureParameters Frame(uint16_t index, uint16_t forward = kNone) {
        DXVA_PictureParameters picture = Picture(index, forward);
        picture.wBitstreamFcodes = 0x11FF;
        picture.wBitstreamPCEelements = 0x3400; // a frame whose vectors are a frame's
        return picture;
    }
    static SBuffers Grey(uint16_t index) {
        std::vector<DXVA_MBctrl_I> macroblocks;
        for (uint16_t address = 0; address < kColumns * kRows; ++address)
            macroblocks.push_back({address, DXVA_MBctrl_P::kIntra, 0, 0, {}});
        return Macroblocks(Frame(index), macroblocks);
    }
    static SBuffers Repeat(uint16_t index, uint16_t repeated) {
        constexpr uint16_t kWholeMotion = 2 << 8;
        std::vector<DXVA_MBctrl_P> macroblocks;
        for (uint16_t address = 0; address < kColumns * kRows; ++address)
            macroblocks.push_back(
                {{address, DXVA_MBctrl_P::kForward | kWholeMotion, 0, 0, {}}, {}});
        return Macroblocks(Frame(index, repeated), macroblocks);
    }

    // The runtime refuses a batch during the call or right behind it. What the call has answered
    // with success is there all the same; a picture that has failed is sent again.
    void DecodeWithLosses(const SBuffers& buffers, std::mt19937& random) {
        const auto refuseOne = [&] {
            kernel.FailCallback(1 + random() % 3, sim::ECallback::Render);
        };
        const auto goOn = [&] { return kernel.StopFailingCallbacks(); };
        if (random() % 4 == 0) {
            device->Flush();
            bool wasRefused = false;
            beforeExecute = refuseOne;
            afterExecute = [&] { wasRefused = goOn(); };
            const HRESULT result = Execute(buffers);
            beforeExecute = afterExecute = nullptr;
            if (result >= 0)
                return;
            ASSERT_TRUE(wasRefused);
        }
        ASSERT_EQ(Execute(buffers), S_OK);
        if (random() % 4 == 0) {
            kernel.FailCallback(1, sim::ECallback::Render);
            device->Call(&D3DDDI_DEVICEFUNCS::pfnFlush);
            goOn();
        }
    }
};
ON_EACH_GENERATION(WrittenReferences);

TEST_P(WrittenReferences, AreWhatTheProgramHasMadeOfThem) {
    kernel.execution = sim::EExecution::Lagging;
    for (const uint32_t seed : GetSeeds(12)) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        std::mt19937 random(seed);
        for (const EAdapterFlag flag : {MediaSemaphores, BlitsWaitForOtherContexts})
            SetFlag(flag, seed % 4);
        kernel.queues.seed = seed;
        kernel.lag = 1 + random() % 20;
        Open();
        Mpeg2Test::OpenDecoder(Media::DXVA2_ModeMPEG2_IDCT);
        // It may end within the last macroblocks.
        const UINT height = random() % 2 ? 64 : 50;
        const auto makePicture = [&] {
            std::vector<uint8_t> pixels(16 * kColumns * height * 3 / 2);
            std::ranges::generate(pixels, [&] { return uint8_t(random()); });
            return pixels;
        };
        struct SSurface {
            sim::SResource* resource;
            std::vector<uint8_t> pixels;
        };
        std::vector<SSurface> shared, copies;
        for (uint16_t index = 0; index < kSurfaceCount; ++index) {
            const SSurface& made =
                shared.emplace_back(NewSurface(16 * kColumns, height), makePicture());
            ASSERT_EQ(Decode(made.resource, Grey(index)), S_OK);
            device->Write(made.resource, made.pixels);
        }
        for (int step = 0; step < 40; ++step) {
            const uint16_t index = random() % kSurfaceCount;
            SSurface& changed = shared[index];
            const uint32_t action = random() % 8;
            if (action == 0) {
                device->Write(changed.resource, changed.pixels = makePicture());
            } else if (action <= 2 && !copies.empty()) {
                const SSurface& copy = copies[random() % copies.size()];
                device->Blt(copy.resource, changed.resource);
                changed.pixels = copy.pixels;
            } else {
                const uint16_t repeated =
                    (index + 1 + random() % (kSurfaceCount - 1)) % kSurfaceCount;
                BeginFrame(changed.resource);
                ASSERT_NO_FATAL_FAILURE(DecodeWithLosses(Repeat(index, repeated), random));
                changed.pixels = shared[repeated].pixels;
                copies.push_back({NewSurface(16 * kColumns, height), changed.pixels});
                device->Blt(changed.resource, copies.back().resource);
                if (random() % 4) {
                    ASSERT_EQ(EndFrame(), S_OK);
                }
            }
        }
        copies.insert(copies.end(), shared.begin(), shared.end());
        for (size_t i = 0; i < copies.size(); ++i)
            ASSERT_TRUE(device->ReadBytes(copies[i].resource) == copies[i].pixels) << "copy " << i;
    }
}

} // namespace
