#include "media/hw/interface/hw_interface.h"

#include <gmock/gmock.h>

#include "media/hw/interface/kernel_files.h"
#include "media/os/planar_offsets.h"
#include "support/media/media_test.h"

namespace {

using namespace Media;
using enum EMediaFormat;
using testing::Each;
using testing::ElementsAre;

class HwInterface : public MediaTest {
protected:
    void SetUp() override {
        MediaTest::SetUp();
        kernel.keepsSubmissions = true;
        OpenAs(GetParam());
        ASSERT_EQ(os.emplace(GetMediaDevice()).Initialize(), S_OK);
        ASSERT_EQ(hw.emplace(*os).Initialize(), S_OK);
        ASSERT_EQ(source.Create(GetMediaDevice(), NV12, 64, 48), S_OK);
        ASSERT_EQ(target.Create(GetMediaDevice(), YUY2, 70, 32), S_OK);
        ASSERT_EQ(batch.Allocate(GetMediaDevice(), 4096), S_OK);
    }

    // Of a pass without surfaces.
    int32_t BeginPass() {
        if (!hw->AssignMediaState() || hw->AllocBindingTable() != 0)
            return -1;
        CStateHeap& heap = hw->GetStateHeap();
        heap.AllocateStateHeapSpace(1);
        return hw->AddInterfaceDescriptor(heap.LoadKernel({}, code), 0,
            heap.AddCurbeData(BytesOfRecord(std::array<uint8_t, 3>{1, 2, 3})), 32);
    }

    static void ExpectSurface(
        const sim::SBoundSurface& surface, std::array<uint32_t, 3> formatAndSize) {
        EXPECT_EQ((std::array{surface.format, surface.width, surface.height}), formatAndSize);
    }

    std::vector<uint8_t> bytes = std::vector<uint8_t>(100, 0x4B);
    SMediaKernel code = {bytes, 7};
    std::optional<MediaOsInterface> os;
    std::optional<MediaHwInterface> hw;
    COwnedSurface source;
    COwnedSurface target;
    CBatchBuffer batch;
};
ON_EACH_GENERATION(HwInterface);

// A quarter of 540 rows is odd, and one state for all planes tells of even rows only.
TEST_P(HwInterface, LooksForChromaWhereTheSurfaceHasIt) {
    for (const EMediaFormat format : {NV12, IMC1, IMC2, IMC3, IMC4, I420, YV12}) {
        for (const uint32_t height : {64, 540}) {
            ASSERT_EQ(source.Create(GetMediaDevice(), format, 64, height), S_OK);
            const uint32_t chromaPitch = MediaOs_GetChromaPitch(format, source.pitch);
            for (const bool isOwnPitch : {false, true}) {
                SCOPED_TRACE(testing::Message() << int(format) << " " << height << isOwnPitch);
                const auto offsets = MediaOs_GetPlanarSurfaceOffsets(source, isOwnPitch);
                const bool isHalfPitch = chromaPitch != source.pitch;
                ASSERT_EQ(offsets.has_value(), height == 64 || !isHalfPitch || isOwnPitch);
                if (!offsets)
                    continue;
                const uint32_t rowBytes = isOwnPitch ? chromaPitch : source.pitch;
                const auto [uRow, uByte] = source.GetDistance(source.uPlane);
                const auto [vRow, vByte] = source.GetDistance(source.vPlane);
                EXPECT_EQ(offsets->uRow * rowBytes + offsets->uByte, uRow * source.pitch + uByte);
                EXPECT_EQ(offsets->vRow * rowBytes + offsets->vByte, vRow * source.pitch + vByte);
                EXPECT_EQ(std::min(uRow, vRow), height);
            }
        }
    }
}

TEST_P(HwInterface, GivesAKernelItsSurfacesConstantsSamplersAndTables) {
    const int32_t descriptor = BeginPass();
    ASSERT_EQ(descriptor, 0);
    ASSERT_EQ(hw->BindSurface(source, {.isField = true, .keepsChromaPlane = true}, 0, 0), S_OK);
    ASSERT_EQ(hw->BindSurface(source, {.isMediaForm = true}, 0, 3), S_OK);
    ASSERT_EQ(hw->BindSurface(target, {.isWritten = true, .isInWords = true}, 0, 24), S_OK);
    ASSERT_EQ(hw->BindBufferSurface(batch.GetResource(), 4000, false, 0, 39), S_OK);
    const SamplerParameters samplers[] = {{}, SPlainSampler{}, {}, {}, SScalerSampler{}};
    AvsState table;
    table.phases[0].horizontalLuma[0] = 64;
    ASSERT_EQ(hw->SetupSamplerStates(descriptor, samplers), S_OK);
    ASSERT_EQ(hw->SetSamplerIndirectState(descriptor, 1, table), S_OK);
    const uint32_t palette[] = {0x00EB8080, 0x00108080};
    CSamplerTables& tables = hw->GetSamplerTables();
    EXPECT_EQ(tables.LoadPalette({palette}, {}, tables.kReservePalette), 0);
    EXPECT_EQ(tables.LoadPalette({palette}, EColourConversion::Bt601ToRgb, tables.kNewPalette), 1);
    EXPECT_EQ(tables.LoadPalette({palette}, {}, tables.kNewPalette), -1);
    tables.AddChromaKey(5, 6);
    hw->SetVfeParameters(0, 20, 64, 40);

    ASSERT_EQ(batch.Lock(), S_OK);
    for (const uint32_t position : {0, 16}) {
        hw->WriteMediaObject(batch, descriptor, 28);
        batch.Write(position);
    }
    batch.Write(V6HDL::EndBatch());
    ASSERT_EQ(batch.Unlock(), S_OK);
    ASSERT_EQ(hw->SubmitMediaCommands(&batch), S_OK);

    ASSERT_EQ(kernel.mediaBatches.size(), 1u);
    const sim::SMediaBatch& run = kernel.mediaBatches[0];
    ASSERT_EQ(run.dispatches.size(), 1u);
    const sim::SMediaDispatch& dispatch = run.dispatches[0];
    EXPECT_THAT(dispatch.kernel, Each(0x4B));
    EXPECT_THAT(std::span(dispatch.constants).first(4), ElementsAre(1, 2, 3, 0));
    EXPECT_THAT(dispatch.objects, ElementsAre(ElementsAre(0), ElementsAre(16)));
    ASSERT_EQ(dispatch.surfaces.size(), 5u);
    ExpectSurface(dispatch.surfaces.at(0), {320, 64, 24});
    ExpectSurface(dispatch.surfaces.at(1), {262, 32, 12});
    ExpectSurface(dispatch.surfaces.at(3), {4, 64, 48});
    ExpectSurface(dispatch.surfaces.at(24), {386, 35, 32});
    ExpectSurface(dispatch.surfaces.at(39), {326, 4000, 1});
    EXPECT_EQ(
        dispatch.surfaces.at(1).address - dispatch.surfaces.at(0).address, source.uPlane.offset);
    EXPECT_EQ(dispatch.surfaces.at(3).words[3], 48u);
    EXPECT_TRUE(dispatch.surfaces.at(24).isWritten && !dispatch.surfaces.at(0).isWritten);
    EXPECT_TRUE(dispatch.samplers[0] >> 31 && !(dispatch.samplers[4] >> 31));
    EXPECT_EQ(dispatch.heap[dispatch.samplers[17] & ~31u], 64);

    EXPECT_TRUE(run.Find("LoadPalette0").empty());
    EXPECT_THAT(
        run.Find("LoadPalette1").at(0).words, ElementsAre(0x790C0001, 0xFFFFFFFF, 0xFF000000));
    EXPECT_THAT(run.Find("SetChromaKey").at(0).words, ElementsAre(0x79040002, 0, 5, 6));
    const std::vector<uint32_t> frontEnd = run.Find("ConfigureComputeFrontEnd").at(0).words;
    EXPECT_THAT(std::span(frontEnd).subspan(2, 3), ElementsAre(0x00132000, 0, 0x00020002));
    EXPECT_EQ(kernel.Submissions().back().patches.empty(), GetParam() != sim::kGeneration7_5);
}

TEST_P(HwInterface, LoadsConstantsOnlyWhereThereAreSome) {
    for (const uint32_t count : {0, 1}) {
        ASSERT_TRUE(hw->AssignMediaState() && hw->AllocBindingTable() == 0);
        CStateHeap& heap = hw->GetStateHeap();
        const int32_t constants = count ? heap.AllocateStateHeapSpace(32) : 0;
        const int32_t descriptor =
            hw->AddInterfaceDescriptor(heap.LoadKernel({}, code), 0, constants, count * 32);
        ASSERT_EQ(descriptor, 0);
        ASSERT_EQ(batch.Lock(), S_OK);
        hw->WriteMediaObject(batch, descriptor, 28);
        batch.Write(0);
        batch.Write(V6HDL::EndBatch());
        ASSERT_EQ(batch.Unlock(), S_OK);
        ASSERT_EQ(hw->SubmitMediaCommands(&batch), S_OK);
        EXPECT_EQ(kernel.mediaBatches.back().Find("LoadComputeConstants").size(), count);
    }
}

TEST_P(HwInterface, GoesRoundItsRingUntilTheGpuStops) {
    for (uint32_t pass = 0; pass < 40; ++pass) {
        ASSERT_EQ(BeginPass(), 0) << pass;
        ASSERT_EQ(hw->SubmitMediaCommands(nullptr), S_OK);
    }
    EXPECT_EQ(hw->GetStateHeap().CountBusyStates(), 1u);

    kernel.execution = sim::EExecution::Discarding;
    uint32_t passes = 0;
    while (passes < 40 && BeginPass() == 0 && hw->SubmitMediaCommands(nullptr) == S_OK)
        ++passes;
    EXPECT_EQ(passes, 15u);
    EXPECT_EQ(hw->SubmitMediaCommands(nullptr), E_FAIL);
}

TEST_P(HwInterface, TakesEachReportOfTheKernelModeDriverOnce) {
    MediaStatusEntry entry{}, report{};
    entry.isComplete = 1;
    entry.statistics[0] = 7;
    GetMediaDevice().statusSlots.addresses.at(os->GetMediaSlot()) = uint64_t(&entry);
    EXPECT_EQ(hw->GetStatusReport(report), S_OK);
    EXPECT_EQ(report.statistics[0], 7u);
    EXPECT_EQ(hw->GetStatusReport(report), E_FAIL);
}

TEST_P(HwInterface, RefusesWhatHasNoRoomOrNoForm) {
    ASSERT_EQ(BeginPass(), 0);
    EXPECT_EQ(hw->AllocBindingTable(), -1);
    EXPECT_EQ(hw->AddInterfaceDescriptor(0, 0, 32, 64), -1);
    EXPECT_EQ(hw->AddInterfaceDescriptor(5, 0, 0, 0), -1);
    EXPECT_EQ(hw->BindSurface(target, {}, 0, 40), E_FAIL);
    EXPECT_EQ(hw->BindBufferSurface(batch.GetResource(), 1 << 20, false, 0, 0), E_FAIL);
    SMediaSurface odd = target;
    for (const EMediaFormat format : {A8L8, P8}) {
        odd.format = format;
        EXPECT_EQ(hw->BindSurface(odd, {.isMediaForm = true}, 0, 0), E_FAIL);
    }
    std::array<SamplerParameters, 16> samplers;
    const SSearchSampler search;
    samplers.back() = &search;
    EXPECT_EQ(hw->SetupSamplerStates(0, samplers), E_FAIL);
    EXPECT_EQ(hw->SetSamplerIndirectState(0, 2, {}), E_FAIL);

    ASSERT_EQ(hw->SubmitMediaCommands(nullptr), S_OK);
    kernel.FailCallback(1, sim::ECallback::Render);
    EXPECT_EQ(hw->SubmitMediaCommands(nullptr), E_FAIL);
    EXPECT_EQ(hw->GetStateHeap().GetCurrentTag(), 1u);
}

TEST_P(HwInterface, CutsPlanesByFormatAndExtent) {
    SMediaSurface surface = source;
    const auto cut = [&](EMediaFormat format, SSurfaceRequest request) {
        surface.format = format;
        std::vector<std::array<uint32_t, 3>> planes;
        for (const SSurfacePlane& plane :
            MediaHw_SetupSurfacePlanes(GetMediaDevice(), surface, request))
            planes.push_back({plane.description.width, plane.description.height,
                surface.pitch / plane.description.pitch});
        return planes;
    };
    using Plane = std::array<uint32_t, 3>;
    surface.sourceRect = {0, 0, 51, 31};
    EXPECT_THAT(cut(YV12, {}), ElementsAre(Plane{52, 32, 1}, Plane{26, 16, 2}, Plane{26, 16, 2}));
    EXPECT_THAT(cut(YV12, {.isMediaForm = true}), ElementsAre(Plane{52, 32, 1}));
    EXPECT_THAT(cut(YVU9, {}), ElementsAre(Plane{52, 32, 1}, Plane{13, 8, 4}, Plane{13, 8, 4}));
    EXPECT_THAT(cut(YVU9, {.isMediaForm = true}),
        ElementsAre(Plane{52, 32, 1}, Plane{12, 8, 4}, Plane{12, 8, 4}));
    EXPECT_THAT(cut(Planar411, {.isMediaForm = true}),
        ElementsAre(Plane{50, 30, 1}, Plane{12, 30, 1}, Plane{12, 30, 1}));
    EXPECT_THAT(cut(AYUV, {.isMediaForm = true, .extent = ESurfaceExtent::Padded}),
        ElementsAre(Plane{51, 48, 1}));
    EXPECT_EQ(cut(NV12, {}).size(), GetParam() == sim::kGeneration7_5 ? 1u : 2u);
}

TEST_P(HwInterface, StoresRegistersTimesAndValues) {
    COwnedSurface results;
    ASSERT_EQ(results.CreateBuffer(GetMediaDevice(), 64), S_OK);
    ASSERT_EQ(BeginPass(), 0);
    const bool hasBatchStores = GetParam() != sim::kGeneration7_5;
    hw->EnableCacheConfig(true);
    CCommandBuffer commands = os->GetCommandBuffer();
    hw->EmitMediaStateCommands(commands);
    hw->AddLoadRegisterImm(commands, 0x5000, 77);
    hw->AddStoreRegisterMem(commands, results, 0x5000, 4);
    hw->AddPipeControl(commands, results, 8, V6HDL::EPostSync::Timestamp, EFlushMode::WriteCaches);
    if (hasBatchStores) {
        hw->AddStoreDataImm(commands, results, 55);
        hw->EmitMediaObjectWalker(commands, 0, {1, 2, 3, 4, 5, 6, 0x70007, 8, 9, 10});
        ASSERT_EQ(batch.Lock(), S_OK);
        hw->WriteStoreDataSequence(commands, batch);
        batch.Write(V6HDL::EndBatch());
        ASSERT_EQ(batch.Unlock(), S_OK);
        hw->AddBatchBufferStart(commands, batch);
    }
    ASSERT_EQ(hw->Submit(commands, &batch), S_OK);

    const CResourceLock lock(results, D3d::kLockReadOnly);
    EXPECT_EQ(lock.GetBytes()[4], 77);
    EXPECT_EQ(lock.GetBytes()[8], 1);
    EXPECT_EQ(kernel.mediaRegisters.contains(0xB010), GetParam() != sim::kGeneration6);
    EXPECT_TRUE(batch.IsBusy(hw->GetStateHeap()));
    if (hasBatchStores) {
        EXPECT_EQ(lock.GetBytes()[0], 55);
        EXPECT_EQ(hw->GetStateHeap().GetBytes()[16 + 4 * 7], 8);
        EXPECT_EQ(kernel.mediaBatches.at(0).dispatches.size(), 1u);
    }
}

// The render engine may write its tags through the global table.
class GlobalTable : public HwInterface {
protected:
    GlobalTable() { kernel.adapterBlock.SetBit(46, 13); }
};
INSTANTIATE_TEST_SUITE_P(, GlobalTable, testing::Values(sim::kGeneration7_5), NameOfGeneration);

TEST_P(GlobalTable, IsNamedByTheFlushAndByItsPatchEntry) {
    ASSERT_EQ(BeginPass(), 0);
    CCommandBuffer commands = os->GetCommandBuffer();
    hw->EmitMediaStateCommands(commands);
    hw->AddPipeControl(commands, source, 0, V6HDL::EPostSync::Data, EFlushMode::WriteCaches);
    ASSERT_EQ(hw->Submit(commands), S_OK);
    EXPECT_TRUE(kernel.mediaBatches.at(0).Find("FlushAndWrite").at(0).words[1] >> 24 & 1);
    std::vector<UINT> kinds;
    for (const sim::SSubmission& batch : kernel.Submissions()) {
        for (const D3DDDI_PATCHLOCATIONLIST& patch : batch.patches)
            kinds.push_back(patch.DriverId);
    }
    EXPECT_THAT(kinds, testing::Contains(0xBFFF));
}

TEST_P(HwInterface, OnlyGeneration7FlushesTheMediaState) {
    ASSERT_EQ(BeginPass(), 0);
    CCommandBuffer commands = os->GetCommandBuffer();
    hw->EmitMediaStateCommands(commands);
    hw->EmitMediaStateFlush(commands, true, true, 5);
    const bool isKnown = GetParam() == sim::kGeneration7;
    ASSERT_EQ(hw->Submit(commands), isKnown ? S_OK : E_FAIL);
    if (isKnown) {
        EXPECT_EQ(kernel.mediaBatches.at(0).Find("FlushMediaState").at(0).words[1], 0x145u);
    }
}

TEST_P(HwInterface, RunsTheEnhancementEngineOnItsOwnCopyOfTheTables) {
    CVeboxStateBuffers* vebox = hw->GetVebox();
    ASSERT_EQ(vebox != nullptr, GetParam() == sim::kGeneration7_5);
    if (!vebox)
        return;
    const SDndiParameters dndi = {.denoises = true};
    const EnhancementState enhancement;
    const SToneCurve curve = {.points = {400}};
    for (uint32_t frame = 0; frame < 18; ++frame)
        vebox->NextVeboxStateBuffer();
    EXPECT_EQ(vebox->GetInstanceOffset(), vebox->kInstanceBytes);
    EXPECT_EQ(vebox->SetVeboxState({}), E_FAIL);
    ASSERT_EQ(vebox->SetVeboxState({&dndi, &enhancement}), S_OK);
    ASSERT_EQ(vebox->CopyToEngine(), S_OK);
    ASSERT_EQ(vebox->SetVeboxTables(nullptr, &curve), S_OK);

    CCommandBuffer commands(GetMediaDevice(), kVeboxSlot);
    hw->AddStateHeapHeader(commands);
    vebox->AddSurfaceAddressCommand(commands, V6HDL::BindVeboxTables::kDenoise);
    EmitVeboxSurfaceStates(commands, source, target, true);
    AddMultiSurfaceCommand(commands, {&source, nullptr, &target}, 0, 63);
    ASSERT_EQ(commands.Submit(), S_OK);

    const sim::SMediaBatch& run = kernel.mediaBatches.at(0);
    const std::vector<uint32_t> tables = run.Find("BindVeboxTables").at(0).words;
    EXPECT_EQ(run.MemoryAt(tables[2])[4], dndi.luma.absoluteDifference);
    EXPECT_EQ(run.MemoryAt(tables[3])[0], 0xF1);
    EXPECT_EQ(run.MemoryAt(tables[3])[120], 100);
    const std::vector<uint32_t> input = run.Find("DescribeVeboxSurface").at(0).words;
    EXPECT_THAT(
        (std::array{input[2], input[3] >> 27, input[4]}), ElementsAre(47 << 18 | 63 << 4, 9, 48));
    const std::vector<uint32_t> surfaces = run.Find("RunVebox").at(0).words;
    EXPECT_TRUE(surfaces[2] && !surfaces[3] && surfaces[4]);
}

TEST_P(HwInterface, TakesOnlyKernelFilesThatAreSignedAsTheyMustBe) {
    std::vector<uint8_t> file = Sign(bytes);
    PutSystemFile("signed.bin", file);
    file.back() ^= 1;
    PutSystemFile("forged.bin", file);
    const bool isSigned = GetParam() != sim::kGeneration6;
    EXPECT_EQ(
        LoadKernelFile(GetParam(), "signed.bin").size(), isSigned ? bytes.size() : file.size());
    EXPECT_EQ(LoadKernelFile(GetParam(), "forged.bin").empty(), isSigned);
    EXPECT_TRUE(LoadKernelFile(GetParam(), "missing.bin").empty());
    EXPECT_EQ(UnwrapKernelFileHashed(GetParam(), Sign(bytes)).has_value(),
        GetParam() == sim::kGeneration7);
}

TEST_P(HwInterface, ServesGeneration5_75AndRefusesGeneration5) {
    hw.reset();
    os.reset();
    batch.Release();
    source.Destroy();
    target.Destroy();
    for (const uint32_t generation : {Dovr3D::kGeneration5, Dovr3D::kGeneration5_75}) {
        hw.reset();
        os.reset();
        OpenAs(generation);
        ASSERT_EQ(os.emplace(GetMediaDevice()).Initialize(), S_OK);
        ASSERT_EQ(hw.emplace(*os).Initialize(), generation == Dovr3D::kGeneration5 ? E_FAIL : S_OK);
    }
    ASSERT_EQ(target.Create(GetMediaDevice(), YUY2, 70, 32), S_OK);
    EXPECT_EQ(hw->GetMediaObjectSize(false), 16 + 64u);
    EXPECT_EQ(hw->GetMediaObjectSize(true), 16 + 96u);
    hw->SetUrbParameters(3, 8);
    for (uint32_t pass = 0; pass < 20; ++pass) {
        ASSERT_EQ(BeginPass(), 0);
        ASSERT_EQ(hw->BindSurface(target, {}, 0, 7), S_OK);
        CCommandBuffer commands = os->GetCommandBuffer();
        hw->EmitMediaStateCommands(commands);
        hw->WriteMediaObject(commands, 0, 16);
        ASSERT_EQ(hw->Submit(commands), S_OK);
    }
    const sim::SMediaDispatch& dispatch = kernel.mediaBatches.back().dispatches.at(0);
    EXPECT_EQ(dispatch.constants[2], 3);
    ExpectSurface(dispatch.surfaces.at(7), {386, 70, 32});
    EXPECT_EQ(kernel.mediaBatches.back().Find("ReserveConstantUrb").at(0).words[1], 0x73u);
}

} // namespace
