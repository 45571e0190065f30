// What holds for every way of decoding: it allocates nothing once it runs, and neither a failure
// nor a hostile picture leaves a trace in the pictures that follow.
#include <random>

#include "media/decode/avc_pictures.h"
#include "media/decode/jpeg/jpeg_records.h"
#include "media/decode/vc1_pictures.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using enum EAdapterFlag;
using sim::ECallback;

// They lend the pictures of their fixtures.
struct SAvc : AvcTest {
    static std::vector<SBuffers> Group(bool isShort) {
        const std::vector<DXVA_Slice_H264_Short> units{{0, 40, 0}, {40, 40, 0}};
        if (isShort)
            return {Buffers(Picture(0), units), Buffers(Picture(1, {0}), units)};
        return {Buffers(Picture(0)),
            Buffers(Picture(1, {0}, kWeighted), std::vector{Slice(kB), Slice(kP, 3)})};
    }
};

struct SMpeg : Vc1Test {
    static std::vector<SBuffers> Group(bool isVc1, bool isParsed) {
        std::vector<DXVA_MBctrl_I> intra;
        std::vector<DXVA_MBctrl_P> predicted;
        for (uint16_t address = 0; address < kColumns * kRows; ++address) {
            intra.push_back({address, 0x11, 6u * address, 0x0FC0, {1, 1, 1, 1, 1, 1}});
            predicted.push_back({{address, 0x0202, address, 0x0800, {1}}, {{1, 2}}});
        }
        const auto first = isVc1 ? Frame(0) : Picture(0);
        const auto second = isVc1 ? Compensating(Frame(1, 0), 20, 3) : Picture(1, 0);
        if (!isParsed)
            return {Sliced(first), Sliced(second, {0, 7, 0, 1 << 2})};
        std::vector<SBuffers> group{Macroblocks(first, intra), Parsed(second, predicted)};
        group[0][1].macroblockCount = intra.size();
        return group;
    }
};

class EveryCodec : public DecodeTest {
protected:
    struct SCodec {
        const char* name;
        GUID guid;
        // Picture i goes into surface i; the first needs no other.
        std::vector<SBuffers> group;
        std::vector<EAdapterFlag> flags = {};
        UINT bitstreamRaw = 1;
        bool usesCodecLayer = false;
    };
    using SWords = std::vector<std::vector<uint32_t>>;

    static std::vector<SBuffers> JpegGroup() {
        const SJpegParameters picture{64, 64, 3, {1, 2, 3}, {0, 1, 1}, 1, 0, 1};
        const SJpegQuantisationRecord quantisation[] = {{0, 0, {1}}, {1, 0, {2}}};
        const SJpegHuffmanRecord huffman[] = {{0, 0, {3}, {4}}, {1, 0, {5}, {6}}};
        const SJpegScanRecord scan{3, {1, 2, 3}, {}, {}, 0, 16, 0, 0, 1, 3};
        return {{{kJpegPictureBuffer, picture}, {kJpegQuantisationBuffer, quantisation},
            {kJpegHuffmanBuffer, huffman}, {kJpegScanBuffer, scan},
            {D3DDDIFMT_BITSTREAMDATA, std::array<uint8_t, 8>{1, 2, 3, 4}}}};
    }

    std::vector<SCodec> GetCodecs() const {
        std::vector<SCodec> codecs{
            {"MPEG-2 slices", DXVA2_ModeMPEG2_VLD, SMpeg::Group(false, false)},
            {"MPEG-2 in parts", DXVA2_ModeMPEG2_VLD, SMpeg::Group(false, false),
                {PartialMpeg2Pictures}},
            {"MPEG-2 macroblocks", DXVA2_ModeMPEG2_IDCT, SMpeg::Group(false, true)},
            {"VC-1 slices", kSecondPrivateVc1Guid, SMpeg::Group(true, false),
                {Mpeg2PictureAfterVc1}},
            {"VC-1 macroblocks", DXVA2_ModeVC1_C, SMpeg::Group(true, true)},
            {"VC-1 with a second output", kSecondPrivateVc1Guid, SMpeg::Group(true, false)},
            {"AVC", DXVA2_ModeH264_E, SAvc::Group(false), {ExtraAvcPicture}},
            {"AVC in the codec layer", DXVA2_ModeH264_E, SAvc::Group(false), {ExtraAvcPicture}, 1,
                true},
            {"JPEG", kJpegGuid, JpegGroup()},
        };
        for (SBuffers& picture : codecs[1].group)
            picture[1].bytes.resize(3 * sizeof(DXVA_SliceInfo));
        for (SBuffers& picture : codecs[5].group)
            picture[0].bytes[offsetof(DXVA_PictureParameters, bPicOBMC)] = 0x99;
        if (GetParam() != sim::kGeneration6) {
            codecs.push_back({"short VC-1", DXVA2_ModeVC1_D, SMpeg::Group(true, false)});
            codecs.push_back({"short AVC", DXVA2_ModeH264_E, SAvc::Group(true), {}, 2});
            codecs.push_back(
                {"short AVC in the codec layer", DXVA2_ModeH264_E, SAvc::Group(true), {}, 2, true});
        }
        return codecs;
    }

    // Each on a new device with its decoder and surfaces.
    void ForEachCodec(const std::function<void()>& test) {
        PutKernelTables();
        for (const SCodec& each : GetCodecs()) {
            SCOPED_TRACE(each.name);
            codec = each;
            for (const EAdapterFlag flag : codec.flags)
                SetFlag(flag);
            sim::SetRegistryValue(
                HKEY_CURRENT_USER, kUserKeyPath, "CodecHal Disable", !codec.usesCodecLayer);
            Open();
            ASSERT_EQ(Create(), S_OK);
            for (sim::SResource*& surface : surfaces)
                surface = NewSurface(0, 0, GetFormat());
            test();
            beforeExecute = afterExecute = nullptr;
            for (const EAdapterFlag flag : codec.flags)
                SetFlag(flag, false);
        }
    }
    HRESULT Create() { return CreateDecoder(codec.guid, 64, 64, codec.bitstreamRaw); }
    bool IsJpeg() const { return codec.guid == kJpegGuid; }
    bool IsVc1() const {
        return std::ranges::count(
            std::array{DXVA2_ModeVC1_C, DXVA2_ModeVC1_D, kSecondPrivateVc1Guid}, codec.guid);
    }
    D3DDDIFORMAT GetFormat() const { return FourCc(IsJpeg() ? "IMC3" : "NV12"); }

    uint32_t CountReports(size_t room) {
        // Where a DXVA_Status_H264 has it too.
        return std::ranges::count(QueryStatus(room), 0xFF, &DXVA_Status_VC1::bBufType);
    }

    HRESULT DecodeInto(size_t index, const SBuffers& buffers) {
        BeginFrame(surfaces[index], IsVc1() ? surfaces[2] : nullptr);
        const HRESULT executed = Execute(buffers);
        const HRESULT ended = EndFrame();
        return executed < 0 ? executed : ended;
    }

    // The group's commands and their data, without the addresses that go round from call to call.
    SWords DecodeGroup() {
        constexpr std::string_view kMoving[] = {
            "WriteMemory", "SaveRegister", "JumpToBatch", "IndirectBases", "CopyBases"};
        SWords words;
        for (size_t index = 0; index < codec.group.size(); ++index) {
            EXPECT_EQ(DecodeInto(index, codec.group[index]), S_OK);
            for (sim::SVideoCommand& command : Commands()) {
                if (std::ranges::count(kMoving, command.name))
                    command.words.resize(1);
                command.words.insert(command.words.end(), command.data.begin(), command.data.end());
                words.push_back(command.words);
            }
        }
        return words;
    }
    // AVC hands out every frame store and buffer of vectors once before it takes a free one.
    SWords Settle() {
        for (uint32_t round = 0; round < (codec.guid == DXVA2_ModeH264_E ? 20 : 1); ++round)
            DecodeGroup();
        return DecodeGroup();
    }

    // Runs `work` with its first heap allocation failing, then its second and so on; then the same
    // with each kind of callback. It calls `startFailing` and `stopFailing`.
    void WithEachFailure(
        std::initializer_list<ECallback> kinds, const std::function<void()>& work) {
        const auto untilNothingFails = [&](const auto& start, const auto& stop) {
            bool hasFailed = true;
            for (uint32_t number = 1; hasFailed && !HasFailure(); ++number) {
                SCOPED_TRACE(number);
                startFailing = [&] { start(number); };
                stopFailing = [&] { hasFailed = stop(); };
                work();
            }
        };
        untilNothingFails(sim::FailAllocation, sim::StopFailingAllocations);
        for (const ECallback kind : kinds) {
            SCOPED_TRACE(testing::Message() << "callback " << int(kind));
            // A lock is tried twice.
            untilNothingFails(
                [&](uint32_t number) { kernel.FailCallback(number, kind, E_OUTOFMEMORY, 2); },
                [&] { return kernel.StopFailingCallbacks(); });
        }
    }

    SCodec codec;
    sim::SResource* surfaces[3] = {};
    std::function<void()> startFailing, stopFailing;
};
ON_EACH_GENERATION(EveryCodec);

TEST_P(EveryCodec, AllocatesNothingAfterTheFirstPictures) {
    SetFlag(BlitsWaitForOtherContexts);
    ForEachCodec([&] {
        DecodeGroup();
        // Making the buffers allocates too, so each call is watched by itself.
        uint32_t allocations = 0;
        const auto watch = [&] {
            allocations = kernel.Calls(ECallback::Allocate);
            sim::FailAllocation(1);
        };
        const auto check = [&] {
            EXPECT_FALSE(sim::StopFailingAllocations());
            EXPECT_EQ(kernel.Calls(ECallback::Allocate), allocations);
        };
        beforeExecute = watch;
        afterExecute = check;
        for (uint32_t round = 0; round < 8; ++round)
            DecodeGroup();
        watch();
        BeginFrame(surfaces[0]);
        check();
        EXPECT_EQ(Execute(codec.group[0]), S_OK);
        watch();
        EXPECT_EQ(EndFrame(), S_OK);
        check();
    });
}

TEST_P(EveryCodec, IsMadeWholeOrNotAtAll) {
    ForEachCodec([&] {
        const size_t commandCount = DecodeGroup().size();
        DestroyDecodeDevice(decoder);
        const auto countObjects = [&] {
            EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnFlush), S_OK);
            return kernel.CountOpenObjects();
        };
        const size_t objects = countObjects();
        uint32_t refusals = 0;
        WithEachFailure({ECallback::Allocate, ECallback::Lock, ECallback::CreateSemaphore}, [&] {
            startFailing();
            const HRESULT result = Create();
            stopFailing();
            refusals += result != S_OK;
            if (result == S_OK) {
                // The codec layer may have given way to the other decoder.
                EXPECT_TRUE(DecodeGroup().size() == commandCount || codec.usesCodecLayer);
                DestroyDecodeDevice(decoder);
            }
            EXPECT_LE(countObjects(), objects);
        });
        EXPECT_GT(refusals, 1u);
    });
}

TEST_P(EveryCodec, GoesOnAfterAPictureThatHasFailed) {
    ForEachCodec([&] {
        const SWords before = Settle();
        const size_t last = codec.group.size() - 1;
        WithEachFailure({ECallback::Lock, ECallback::Render, ECallback::SignalSemaphores}, [&] {
            beforeExecute = startFailing;
            afterExecute = stopFailing;
            const HRESULT result = DecodeInto(last, codec.group[last]);
            beforeExecute = afterExecute = nullptr;
            if (result == S_OK) {
                EXPECT_FALSE(Commands("PipeMode").empty()) << "success without a picture";
            }
            EXPECT_EQ(DecodeGroup(), before);
        });
    });
}

TEST_P(EveryCodec, DecodesACallThatIsRepeatedAfterAFailure) {
    ForEachCodec([&] {
        const SWords before = Settle();
        const size_t last = codec.group.size() - 1;
        WithEachFailure({ECallback::Lock, ECallback::Render}, [&] {
            BeginFrame(surfaces[last], IsVc1() ? surfaces[2] : nullptr);
            beforeExecute = startFailing;
            afterExecute = stopFailing;
            const HRESULT first = Execute(codec.group[last]);
            beforeExecute = afterExecute = nullptr;
            if (first < 0) {
                EXPECT_EQ(Execute(codec.group[last]), S_OK);
            }
            EXPECT_EQ(EndFrame(), S_OK);
            EXPECT_FALSE(Commands("PipeMode").empty()) << "success without a picture";
            EXPECT_EQ(DecodeGroup(), before);
        });
    });
}

TEST_P(EveryCodec, BeginsAnewAfterAFrameThatWasNotEnded) {
    ForEachCodec([&] {
        SBuffers refused = codec.group[0];
        refused.back().statedSize = 1 << 20;
        for (const SBuffers& buffers : {codec.group[0], refused}) {
            BeginFrame(surfaces[0]);
            Execute(buffers);
            BeginFrame(surfaces[1]);
            ASSERT_EQ(Execute(codec.group[0]), S_OK);
            ASSERT_EQ(EndFrame(), S_OK);
            const sim::SVideoCommand addresses = Commands("PipeBuffers").at(0);
            EXPECT_EQ(addresses[1] ? addresses[1] : addresses[2], AddressOf(surfaces[1]));
        }
    });
}

TEST_P(EveryCodec, ForgetsOnlyTheOldestPictureWhenNobodyAsks) {
    kernel.keepsSubmissions = false;
    ForEachCodec([&] {
        for (uint32_t number = 0; number < 513; ++number)
            ASSERT_EQ(DecodeInto(0, codec.group[0]), S_OK);
        EXPECT_EQ(CountReports(100), IsJpeg() ? 0 : 100u);
        EXPECT_EQ(CountReports(600), IsJpeg() ? 0 : 411u) << "each is told once";
        EXPECT_EQ(CountReports(1), 0u);
    });
}

TEST_P(EveryCodec, TakesOnlySurfacesThatHoldItsPictures) {
    ForEachCodec([&] {
        // The engine finds JPEG's planes by the size of the picture.
        if (IsJpeg())
            return;
        sim::SResource* const good = surfaces[0];
        // They may end within a macroblock, or lack the last row of an interlaced picture's.
        for (const auto& [width, height, isLargeEnough] : {std::tuple(64, 32, false),
                 {64, 48, !IsVc1()}, {64, 50, true}, {56, 64, true}, {64, 72, true}}) {
            SCOPED_TRACE(testing::Message() << width << " x " << height);
            surfaces[0] = NewSurface(width, height);
            EXPECT_EQ(DecodeInto(0, codec.group[0]), isLargeEnough ? S_OK : E_INVALIDARG);
            EXPECT_EQ(Commands().empty(), !isLargeEnough);
        }
        surfaces[0] = good;
        ASSERT_EQ(DecodeInto(0, codec.group[0]), S_OK);
        sim::SResource* const likeTheReference = std::exchange(surfaces[1], NewSurface(480, 64));
        EXPECT_EQ(DecodeInto(1, codec.group[1]), E_INVALIDARG);
        EXPECT_TRUE(Commands().empty());
        surfaces[1] = likeTheReference;
        EXPECT_EQ(DecodeInto(1, codec.group[1]), S_OK);
        // Large enough, but not laid out like the target.
        for (const auto& [width, height] : {std::pair(480, 64), {64, 96}}) {
            surfaces[0] = NewSurface(width, height);
            ASSERT_EQ(DecodeInto(0, codec.group[0]), S_OK);
            EXPECT_EQ(DecodeInto(1, codec.group[1]), E_INVALIDARG) << width << " x " << height;
            EXPECT_TRUE(Commands().empty());
        }
    });
}

TEST_P(EveryCodec, WritesTheSameCommandsAfterAHostilePicture) {
    ForEachCodec([&] {
        const SWords before = Settle();
        const std::array good{surfaces[0], surfaces[1], surfaces[2]};
        for (const uint32_t seed : GetSeeds(30)) {
            SCOPED_TRACE(testing::Message() << "seed " << seed);
            std::mt19937 random(seed);
            SBuffers damaged = codec.group[random() % codec.group.size()];
            for (uint32_t changes = 1 + random() % 6; changes > 0; --changes) {
                std::vector<uint8_t>& bytes = damaged[random() % damaged.size()].bytes;
                // What matters most stands at the start of the long records.
                const size_t reach = std::min<size_t>(bytes.size(), random() % 2 ? 44 : 1000);
                bytes[random() % reach] = random() % 2 ? random() : random() % 5;
            }
            if (random() % 4 == 0)
                damaged[random() % damaged.size()].statedSize = random() % 100;
            // It may bring surfaces of its own, and be what the next one refers to.
            const auto chooseSize = [&] { return 8 + random() % 4 * 8 + random() % 3 * 32; };
            for (sim::SResource*& surface : surfaces) {
                if (random() % 3 == 0) {
                    const UINT height = chooseSize();
                    surface = NewSurface(chooseSize(), height, GetFormat());
                }
            }
            DecodeInto(random() % 2, damaged);
            const auto& next = codec.group[random() % codec.group.size()];
            DecodeInto(random() % 2, next);
            for (size_t index = 0; index < good.size(); ++index) {
                if (sim::SResource* own = std::exchange(surfaces[index], good[index]);
                    own != good[index])
                    device->Destroy(own);
            }
            ASSERT_EQ(DecodeGroup(), before);
        }
    });
}

} // namespace
