/*
 * Runs made-up kernel binaries through the kernel execution sub-device and looks at the media
 * batches that reach the simulated kernel. SKernel builds a binary, Send puts one or more of them
 * into a task request, and RunBinaries also asks for the status until the task has been seen done.
 * Dispatch and Command then read the first batch, which is that of the last task because Send
 * drops the older ones. Buffers, surfaces and samplers are made first, as kernels name them by
 * index. The handle and the thread space are shared state that a test may replace between runs.
 */
#include "media/devices/sub_devices/kernel_execution.h"

#include <numeric>
#include <random>

#include "d3d9/resources/resource.h"
#include "media/decode/kernel_device/client_records.h"
#include "media/decode/kernel_device/kernel_binary.h"
#include "media/os/command_buffer.h"
#include "media/os/guids.h"
#include "media/os/os_resource.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/media/media_test.h"

namespace Media {
namespace {

using enum EKernelFunction;
using Kind = EKernelArgument;
using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint32_t>;
using testing::ElementsAre;

// The values are 32-bit words, while size is the bytes of one value. {1, 2} with size 4 is a value
// for each of two threads; {0, 1, ~0u} with size 12 is a single value of three words.
struct SArgument {
    Kind kind;
    uint16_t offset;
    Words values;
    uint16_t size = 4;
};

// Its code is its id, again and again.
struct SKernel {
    // The order is header, argument entries, code, values, trailer. With two arguments the code
    // starts at 16 + 2 * 12 = 40 and the values at 40 + 32 = 72.
    Bytes Build() const {
        Bytes bytes;
        const auto append = [&](const auto& record) {
            bytes.resize(bytes.size() + sizeof record);
            std::memcpy(&bytes[bytes.size() - sizeof record], &record, sizeof record);
        };
        // 16 and 12 are the sizes of the header and of an entry. If either record grows, these
        // offsets must follow.
        const uint32_t codeOffset = 16 + 12 * arguments.size();
        append(SKernelBinaryHeader{32, codeOffset, threads, uint32_t(arguments.size())});
        uint32_t valueOffset = codeOffset + 32;
        for (const SArgument& each : arguments) {
            // The entry tells how many values there are, not how many words: 4 * 3 / 12 = 1 for a
            // group of three surfaces.
            append(SKernelArgumentEntry{each.kind, uint16_t(4 * each.values.size() / each.size),
                each.size, each.offset, valueOffset});
            valueOffset += 4 * each.values.size();
        }
        bytes.insert(bytes.end(), 32, id);
        // The values must follow in the order of the entries, since their offsets were added up in
        // that order.
        for (const SArgument& each : arguments)
            std::ranges::for_each(each.values, append);
        append(SKernelBinaryTrailer{flags, id, {fixedBuffer, ~0u, ~0u, ~0u, ~0u, ~0u, ~0u}});
        return bytes;
    }

    uint32_t threads = 2;
    std::vector<SArgument> arguments{};
    // With this flag a value that all threads share goes to the constants. Without it, the value
    // is repeated in the data of each thread.
    uint32_t flags = SKernelBinaryTrailer::kUsesConstants;
    uint8_t id = 0x11;
    uint32_t fixedBuffer = kNoKernelResource;
};

// Takes at most count words. Where there are fewer bytes the rest stays zero.
Words WordsOf(const Bytes& bytes, size_t count) {
    Words words(count);
    std::memcpy(words.data(), bytes.data(), std::min(bytes.size(), 4 * count));
    return words;
}

class KernelExecution : public MediaTest {
protected:
    // The flags come before Open, and submissions are kept so that the tests can read them
    // afterwards.
    void SetUp() override {
        SetFlag(EAdapterFlag::KernelExecution);
        SetFlag(EAdapterFlag::BlitsWaitForOtherContexts);
        kernel.keepsSubmissions = true;
        Open();
        ASSERT_EQ(OpenDevice(), S_OK);
    }

    // The new device replaces the handle, so later calls go to it and start without the indices
    // made before.
    HRESULT OpenDevice(uint32_t scratchBytes = 0) {
        SKernelDeviceParams params{};
        params.scratchBytes = scratchBytes;
        return OpenSubDevice(kKernelExecutionGuid, BytesOf(params), handle);
    }
    // A request passed by name is changed in place, which is how a lock's memory or a surface's
    // pitch gets back to the test. A smaller size cuts the block short, for calls that take less
    // than the whole record.
    template <class Request>
    HRESULT Call(EKernelFunction function, Request&& request, size_t size = sizeof(Request)) {
        return CallExtension(handle, UINT(function), BytesOf(request).first(size), {});
    }
    // Works on a copy, so the caller's request doesn't learn the index. It is only returned.
    template <class Request>
    uint32_t Make(EKernelFunction function, Request request) {
        EXPECT_EQ(Call(function, request), S_OK);
        return request.index;
    }
    template <class Answer>
    Answer Query(EKernelQuery which) {
        SKernelQuery query = {which, {}};
        EXPECT_EQ(CallExtension(handle, UINT(GetCaps), {}, BytesOf(query)), S_OK);
        Answer answer;
        std::memcpy(&answer, query.answer, sizeof answer);
        return answer;
    }
    uint32_t MakeBuffer(uint32_t size = 256) {
        return Make(CreateBuffer, SBufferRequest{size, nullptr, 0, {}});
    }
    // An application's surface, and its index.
    std::pair<sim::SResource*, uint32_t> MakeSurface(D3DDDIFORMAT format) {
        sim::SResource* surface = device->CreateResource({.format = format,
            .width = 64,
            .height = 32,
            .flags = D3DDDI_RESOURCEFLAGS::VideoProcessRenderTarget});
        // The key goes in as the surface and comes back as its index in the table.
        VpRegistration::SRequest request = {
            VpRegistration::EOperation::AddAndTellIndex, uint64_t(surface)};
        EXPECT_EQ(RegisterSurface(Query<VpSurfaceTable*>(EKernelQuery::Surface2DTable), request,
                      surface->handle),
            S_OK);
        return {surface, uint32_t(request.key)};
    }

    template <class Request>
    HRESULT Send(EKernelFunction function, const std::vector<Bytes>& binaries, Request request) {
        std::vector<const void*> pointers;
        Words sizes;
        for (const Bytes& binary : binaries) {
            pointers.push_back(binary.data());
            sizes.push_back(binary.size());
        }
        // A task's id is 0 to 3, so 99 would show that none was written.
        request.kernels = {pointers.data(), sizes.data(), uint32_t(sizes.size()), 99};
        // Without this, Dispatch and Command would read the batch of an earlier task.
        kernel.mediaBatches.clear();
        const HRESULT result = Call(function, request);
        taskId = request.kernels.taskId;
        return result;
    }
    STaskStatusRequest Status(uint32_t id) {
        STaskStatusRequest request = {id, {}, 0};
        EXPECT_EQ(Call(QueryTaskStatus, request), S_OK);
        return request;
    }
    // To its end.
    HRESULT RunBinaries(const std::vector<Bytes>& binaries) {
        const HRESULT result = Send(EnqueueTask, binaries, space);
        // However many kernels a task has, it makes one batch; a refused task makes none.
        EXPECT_EQ(kernel.mediaBatches.size(), result == S_OK);
        if (result == S_OK) {
            // Asking is more than a check: a task keeps its place until it is seen done, and there
            // are four places. Without it the fifth run of a test would fail.
            EXPECT_EQ(Status(taskId).status, STaskStatusRequest::EStatus::Done);
        }
        return result;
    }
    HRESULT Run(const SKernel& binary) { return RunBinaries({binary.Build()}); }
    const sim::SMediaDispatch& Dispatch(size_t index = 0) {
        return kernel.mediaBatches.at(0).dispatches.at(index);
    }
    Words Command(const char* name) { return kernel.mediaBatches.at(0).Find(name).at(0).words; }

    HANDLE handle = nullptr;
    STaskRequest space = {{}, nullptr, EDependencyPattern::None, 2, 1};
    uint32_t taskId = 0;
};
// Generation 7.5 has a fixture of its own at the end, because it runs no tasks.
INSTANTIATE_TEST_SUITE_P(
    , KernelExecution, testing::Values(sim::kGeneration6, sim::kGeneration7), NameOfGeneration);

TEST_P(KernelExecution, AnswersQueriesAndRefusesBadCalls) {
    EXPECT_EQ(Query<uint32_t>(EKernelQuery::InterfaceVersion), 202u);
    EXPECT_EQ(Query<uint32_t>(EKernelQuery::DeviceVersion), 8u);
    EXPECT_EQ(Query<uint32_t>(EKernelQuery::Generation), GetParam());
    EXPECT_THAT((Query<std::array<uint32_t, 14>>(EKernelQuery::Caps)),
        ElementsAre(
            4, 4, 0x40000, 4096, 64, 64, 256, 64, 256, 512, 255, 16, testing::Gt(0u), 40000));
    // A function that doesn't exist, a block that is too short, a task without kernels and the
    // status of a task that never was.
    EXPECT_EQ(Call(EKernelFunction{770}, SSamplerRequest{}), E_INVALIDARG);
    EXPECT_EQ(Call(CreateAvsSampler, SAvsSamplerRequest{}, 576), E_FAIL);
    EXPECT_EQ(Call(EnqueueTask, STaskRequest{}), E_FAIL);
    EXPECT_EQ(Call(QueryTaskStatus, STaskStatusRequest{}), E_FAIL);

    EXPECT_EQ(OpenDevice(4097), E_FAIL);
    ASSERT_EQ(OpenDevice(4096), S_OK);
    ASSERT_EQ(Run({}), S_OK);
    // The bits above the lowest ten are set once the device was opened with scratch memory.
    EXPECT_NE(Command("ConfigureComputeFrontEnd")[1] >> 10, 0u);
}

TEST_P(KernelExecution, KeepsTheClientsData) {
    // Indices are given from 0 upwards, 64 at most. A freed one is given again, as buffer 3 is
    // below.
    for (uint32_t index = 0; index < 64; ++index)
        ASSERT_EQ(MakeBuffer(8), index);
    EXPECT_EQ(Call(CreateBuffer, SBufferRequest{8, nullptr, 0, {}}), E_FAIL);
    EXPECT_EQ(Call(DestroyBuffer, SBufferRequest{0, nullptr, 3, {}}, 20), S_OK);
    EXPECT_EQ(Call(UnlockBuffer, SBufferRequest{0, nullptr, 3, {}}), E_FAIL);
    EXPECT_EQ(MakeBuffer(8), 3u);
    char text[9] = "12345678", copy[9] = {};
    // One byte more than the buffer holds is refused as a whole; nothing may be cut off silently.
    EXPECT_EQ(Call(WriteBuffer, SBufferRequest{9, text, 3, {}}), E_FAIL);
    EXPECT_EQ(Call(WriteBuffer, SBufferRequest{8, text, 3, {}}), S_OK);
    SBufferRequest lock = {0, nullptr, 3, EKernelLockMode::Write};
    ASSERT_EQ(Call(LockBuffer, lock), S_OK); // and never unlocked
    static_cast<char*>(lock.memory)[0] = 'x';
    EXPECT_EQ(Call(ReadBuffer, SBufferRequest{8, copy, 3, {}}), S_OK);
    EXPECT_STREQ(copy, "x2345678");

    Words voxels(5 * 5 * 3), read(voxels.size());
    // The voxels count from 1 to 75, so each value tells its place.
    std::iota(voxels.begin(), voxels.end(), 1);
    SSurface3DRequest volume = {
        5, 5, 3, D3DDDIFMT_A8R8G8B8, voxels.data(), 0, EKernelLockMode::Read, 0};
    ASSERT_EQ(Call(CreateSurface3D, volume), S_OK);
    EXPECT_EQ(Call(WriteSurface3D, volume), S_OK);
    volume.memory = read.data();
    EXPECT_EQ(Call(ReadSurface3D, volume), S_OK);
    EXPECT_EQ(read, voxels);
    ASSERT_EQ(Call(LockSurface3D, volume), S_OK);
    // The pitch is in bytes, hence the division. The second row starts after 5 voxels, with 6. The
    // second slice starts after 25, with 26, and at row 8 since its 5 rows are rounded up.
    EXPECT_EQ(static_cast<uint32_t*>(volume.memory)[volume.pitch / 4], 6u);
    // The GPU looks for a slice at a whole block of four rows.
    EXPECT_EQ(static_cast<uint32_t*>(volume.memory)[volume.pitch / 4 * 8], 26u);
    EXPECT_EQ(Call(UnlockSurface3D, volume), S_OK);
    // The size must be that of the surface, even where less would be read.
    volume.depth = 2;
    EXPECT_EQ(Call(ReadSurface3D, volume), E_FAIL);
    EXPECT_EQ(Call(DestroySurface3D, volume, 28), S_OK);
}

TEST_P(KernelExecution, GivesEachThreadItsArgumentsAndReusesTheBatch) {
    const uint32_t small = MakeBuffer(64), large = MakeBuffer(1000);
    ASSERT_EQ(MakeSurface(FourCc("NV12")).second, 0u);
    const uint32_t sampler = Make(CreateSampler, SSamplerRequest{2, 1, {3, 3, 3}, 0});
    // What is given once is shared and goes to the constants, here the first three arguments. The
    // last two have a value for each of the three threads and become their data.
    SKernel first = {.threads = 3,
        .arguments = {{Kind::Value, 32, {0xC0FFEE}}, {Kind::Surface2D, 36, {0}},
            {Kind::Sampler, 40, {sampler}}, {Kind::Value, 64, {7, 8, 9}},
            {Kind::Buffer, 68, {large, small, large}}},
        .fixedBuffer = large};
    const SKernel second = {
        .arguments = {{Kind::Value, 32, {5}}, {Kind::Buffer, 36, {small}}}, .flags = 0, .id = 0x22};

    uint32_t locks = 0;
    for (const uint32_t constant : {0xC0FFEE, 0xBEEF}) {
        first.arguments[0].values = {constant};
        // Counted before each run, so that the comparison behind the loop is about the second one.
        // That run has the same ids and shape and must only change the constant, without locking
        // memory again.
        locks = kernel.Calls(sim::ECallback::Lock);
        ASSERT_EQ(RunBinaries({first.Build(), second.Build()}), S_OK);
        EXPECT_EQ(Dispatch(0).kernel, Bytes(16, 0x11));
        EXPECT_THAT(WordsOf(Dispatch(0).constants, 4), ElementsAre(constant, 0, 0, 0));
        // The surface takes bindings 0 and 1, so the large buffer is 2 and the small one 3. A
        // buffer named twice is bound once: the threads get 2, 3 and 2.
        EXPECT_THAT(Dispatch(0).objects, ElementsAre(Words{7, 2}, Words{8, 3}, Words{9, 2}));
        // Four bytes count as one element here. Bound raw, the same width would stay 64.
        EXPECT_EQ(Dispatch(0).surfaces.at(0).width, 64u / 4);
        EXPECT_EQ(Dispatch(0).surfaces.at(2).width, 1000u);
        // The fixed buffer has a binding that doesn't depend on the arguments, beside the one it
        // got as an argument.
        EXPECT_EQ(Dispatch(0).surfaces.at(243).address, Dispatch(0).surfaces.at(2).address);
        EXPECT_EQ(Dispatch(0).samplers[0] >> 14 & 0x3F, 1u << 3);
        EXPECT_EQ(Dispatch(1).kernel, Bytes(16, 0x22));
        // This kernel doesn't use constants, so both threads get the 5 and the binding. Its
        // bindings start at 0 again.
        EXPECT_THAT(Dispatch(1).objects, ElementsAre(Words{5, 0}, Words{5, 0}));
        EXPECT_EQ(Dispatch(1).surfaces.at(0).width, 64u);
        EXPECT_EQ(kernel.mediaBatches[0].header[3] >> 12 & 15, 0xAu);
    }
    EXPECT_EQ(kernel.Calls(sim::ECallback::Lock), locks);

    // The same ids with more threads are another batch.
    first.threads = 4;
    // An argument has either one value or one for each thread, so both lists must grow with the
    // thread count.
    first.arguments[3].values.push_back(10);
    first.arguments[4].values.push_back(small);
    ASSERT_EQ(RunBinaries({first.Build(), second.Build()}), S_OK);
    EXPECT_EQ(Dispatch(0).objects.size(), 4u);
}

TEST_P(KernelExecution, BindsEachKindOfSurfaceInItsForm) {
    for (const D3DDDIFORMAT format : {FourCc("NV12"), FourCc("NV12"), D3DDDIFMT_A8R8G8B8})
        MakeSurface(format);
    // The device binds this memory itself and makes no copy, as the check of its address shows. It
    // is static so that it outlives the device.
    alignas(4096) static uint8_t memory[0x10000];
    SUserSurfaceRequest user = {32, 8, D3DDDIFMT_A8R8G8B8, memory, 0, 0, 0};
    // Fills in the pitch, which creation then needs. It is at least 32 * 4 = 128 bytes.
    ASSERT_EQ(Call(GetUserSurface2DInfo, user, 32), S_OK);
    ASSERT_GE(user.pitch, 128u);
    ASSERT_EQ(Call(CreateUserSurface2D, user), S_OK);
    const uint32_t volume =
        Make(CreateSurface3D, SSurface3DRequest{4, 5, 3, D3DDDIFMT_X8R8G8B8, nullptr, 0, {}, 0});

    ASSERT_EQ(Run({.arguments = {{Kind::Surface2D, 32, {2}}, {Kind::Surface2D, 36, {2}},
                       {Kind::Surface2DPair, 40, {2}}, {Kind::Nv12Group, 44, {0, 1, ~0u}, 12},
                       {Kind::Nv12Group, 48, {0, 1}, 8}, {Kind::Sampler8x8Surface, 52, {0}},
                       {Kind::UserSurface2D, 56, {user.index}}, {Kind::Surface3D, 60, {volume}},
                       {Kind::Surface2DRaw, 64, {0}}}}),
        S_OK);
    // Surface 2 takes bindings 0 and 1 and is named three times, so it is 0 each time. The group
    // of two takes 2 and 3; the ~0u in the longer group stands for no surface and needs no
    // binding, so both groups share theirs. The other four follow from 4 to 7.
    EXPECT_THAT(WordsOf(Dispatch().constants, 9), ElementsAre(0, 0, 0, 2, 2, 4, 5, 6, 7));
    const auto& bound = Dispatch().surfaces;
    EXPECT_EQ(bound.at(1).address, bound.at(0).address);
    EXPECT_TRUE(bound.at(2).isMediaForm && bound.at(3).isMediaForm && bound.at(4).isMediaForm);
    EXPECT_EQ(bound.at(5).memory.data(), memory);
    EXPECT_EQ(bound.at(7).width, 64u);

    // Surface 2 isn't NV12, so it can't be part of such a group. Index 3 below was never given.
    EXPECT_EQ(Run({.arguments = {{Kind::Nv12Group, 32, {0, 2}, 8}}}), E_FAIL);
    EXPECT_EQ(Run({.arguments = {{Kind::Surface2D, 32, {3}}}}), E_FAIL);
}

TEST_P(KernelExecution, KnowsTheApplicationsSurfacesUntilTheyAreDestroyed) {
    const auto [first, firstIndex] = MakeSurface(FourCc("NV12"));
    const auto [second, secondIndex] = MakeSurface(D3DDDIFMT_A8R8G8B8);
    // Buffers are counted apart from surfaces: surface 0 exists already.
    EXPECT_EQ(MakeBuffer(), 0u);
    const SKernel usesFirst = {.arguments = {{Kind::Surface2D, 32, {firstIndex}}}};
    const SKernel usesSecond = {.arguments = {{Kind::Surface2DRaw, 32, {secondIndex}}}};
    ASSERT_EQ(Run(usesFirst), S_OK);
    ASSERT_EQ(Run(usesSecond), S_OK);
    EXPECT_EQ(Dispatch().surfaces.at(0).width, 64u);
    // The kernel ran before, so its batch may be kept. It must fail all the same now that its
    // surface is gone, while the other kernel goes on.
    device->Destroy(first);
    EXPECT_EQ(Run(usesFirst), E_FAIL);
    EXPECT_EQ(Run(usesSecond), S_OK);
    // The new surface gets the free index, and the old binary then means the new surface.
    EXPECT_EQ(MakeSurface(FourCc("NV12")).second, firstIndex);
    EXPECT_EQ(Run(usesFirst), S_OK);

    ASSERT_EQ(DestroyDecodeDevice(handle), S_OK);
    device->Write(second, std::vector<BYTE>(64 * 32 * 4, 7)); // the application's still
    device->Destroy(second);
}

TEST_P(KernelExecution, WaitsForTheDecoderOfItsSurfaces) {
    const auto [surface, index] = MakeSurface(FourCc("NV12"));
    CMediaDevice& media = GetMediaDevice();
    ASSERT_EQ(media.CreateGpuContext(kVideoSlot, 0), S_OK);
    const SKernel kernels = {.arguments = {{Kind::Surface2D, 32, {index}}}};
    uint32_t waits = kernel.Calls(sim::ECallback::WaitForSemaphores);
    // Nothing to wait for at first, then one wait for the decoder's write, then none, as that
    // write has been waited for.
    for (const bool isDecoded : {false, true, false}) {
        if (isDecoded) {
            EXPECT_TRUE(media.WaitForResources(kVideoSlot,
                MediaOsResource::FromHandle(media, surface->handle, 0), D3d::EGpuUse::Write));
            CCommandBuffer commands(media, kVideoSlot);
            commands.WriteHeader();
            EXPECT_EQ(commands.Submit(), S_OK);
            // Counted again because the decoder's own submission may wait too. Only the task's
            // wait is to be seen below.
            waits = kernel.Calls(sim::ECallback::WaitForSemaphores);
        }
        ASSERT_EQ(Run(kernels), S_OK);
        EXPECT_EQ(kernel.Calls(sim::ECallback::WaitForSemaphores), waits += isDecoded);
    }
    EXPECT_EQ(media.DestroyGpuContext(kVideoSlot), S_OK);
}

TEST_P(KernelExecution, KeepsSamplersOfAllKinds) {
    EXPECT_EQ(Call(CreateSampler, SSamplerRequest{0, 1, {1, 1, 1}, 0}), E_FAIL);
    const SSamplerRequest plain = {1, 1, {1, 1, 1}, 0};
    ASSERT_EQ(Make(CreateSampler, plain), 0u);
    SAvsSamplerRequest scaler{};
    scaler.verticalLuma[1][3] = 77;
    // Creation answers 1 << 16, but kernels and the destroying call name this sampler 1.
    ASSERT_EQ(Make(CreateAvsSampler, scaler), 1u << 16);
    // The scaler takes four places on generation 6, from 1 to 4, and one on generation 7. The next
    // sampler comes behind it.
    EXPECT_EQ(Make(CreateSampler, plain), GetParam() == sim::kGeneration6 ? 5u : 2u);
    ASSERT_EQ(Run({.arguments = {{Kind::Sampler, 32, {1}}}}), S_OK);
    if (GetParam() == sim::kGeneration6) {
        // The low five bits don't belong to the address of the table. Row 1 lies 32 bytes in, its
        // vertical luma 8 further, and the coefficient at 3 is the 77 from above.
        EXPECT_EQ(Dispatch().heap[(Dispatch().samplers[1] & ~31u) + 32 + 8 + 3], 77);
    }
    // The index in the request is still 0, which is the plain sampler and no scaler.
    EXPECT_EQ(Call(DestroyAvsSampler, scaler), E_FAIL);
    scaler.index = 1;
    EXPECT_EQ(Call(DestroyAvsSampler, scaler), S_OK);
    EXPECT_EQ(Make(CreateAvsSampler, scaler), 1u << 16);

    SKernel search;
    for (uint16_t index = 0; index < 3; ++index) {
        SSampler8x8Request state{};
        state.state[0] = std::byte(0x40 + index);
        search.arguments.push_back({Kind::Sampler8x8State, uint16_t(32 + 4 * index),
            {Make(CreateSampler8x8State, state)}});
    }
    // A kernel can have two of these states, not three.
    EXPECT_EQ(Run(search), E_FAIL);
    search.arguments.pop_back();
    ASSERT_EQ(Run(search), S_OK);
    // The second state starts 32 words in, with the 0x40 + 1 it was given.
    EXPECT_EQ(Dispatch().samplers[32], 0x41u);
}

TEST_P(KernelExecution, WalksThreadsThatHaveNoDataOfTheirOwn) {
    const struct {
        EDependencyPattern pattern;
        uint32_t width, height, mask, deltas;
        // The low half of the first word is the number of outer steps less one. Left and above
        // walk diagonals of an 8x4 space: 8 + 4 - 1 = 11, so 10. With above right each row lags by
        // two: 8 + 2 * 3 = 14, so 13.
        Words loops; // the counts, the size, start, end and the two steps
    } kCases[] = {
        {EDependencyPattern::None, 1000, 1, 0, 0, {0x10001, 0x201FF, 0, 0x1FE, 0x10000, 1}},
        {EDependencyPattern::None, 511, 1, 0, 0, {0x10000, 0x101FF, 0, 0x1FE, 0x10000, 1}},
        {EDependencyPattern::LeftAndAbove, 8, 4, 3, 0xF00F, {0x1000A, 0x40008, 0, 0, 1, 0x1FFFF}},
        {EDependencyPattern::LeftAndAboveRight, 8, 4, 3, 0xF10F,
            {0x1000D, 0x40008, 0, 0, 1, 0x1FFFE}},
        {EDependencyPattern::Left, 8, 4, 1, 0x0F, {0x10007, 0x40008, 0, 0x30000, 1, 0x10000}},
        {EDependencyPattern::Above, 8, 4, 1, 0xF0, {0x10003, 0x40008, 0, 7, 0x10000, 1}},
    };
    for (const auto& [pattern, width, height, mask, deltas, loops] : kCases) {
        space = {{}, nullptr, pattern, width, height};
        // There are no arguments, so no thread has data of its own and the hardware can walk the
        // space by itself.
        ASSERT_EQ(Run({.threads = width * height}), S_OK);
        const Words walker = Command("WalkBlocks");
        EXPECT_EQ(Words(&walker[7], &walker[13]), loops);
        EXPECT_EQ(walker[5], mask);
        if (mask) {
            EXPECT_EQ(Command("ConfigureComputeFrontEnd")[6], deltas);
        }
    }

    // Positions that are listed can't be walked, so each thread gets a command in a second batch.
    const SThreadPosition positions[] = {{5, 6}, {7, 8}};
    const SThreadPosition* list = positions;
    space.positions = &list;
    ASSERT_EQ(Run({}), S_OK);
    const std::span batch = kernel.mediaBatches[0].MemoryAt(Command("JumpToBatch")[1]);
    // The first thread's command is 28 bytes long and is skipped. The second one holds its
    // position 7, 8 as 0x80007.
    EXPECT_THAT(WordsOf({batch.begin() + 28, batch.end()}, 6),
        ElementsAre(0x71000005, 0, 1 << 21, 0, 0x80007, 1));
}

TEST_P(KernelExecution, GivesEachGroupItsConstants) {
    const std::vector<Bytes> binary = {
        SKernel{.threads = 1, .arguments = {{Kind::Value, 32, {42}}}}.Build()};
    // A group of 257 threads is too large. The sides of the next one multiply to 2^32, which is 0
    // in 32 bits and must not pass for a small group.
    EXPECT_EQ(Send(EnqueueGroupTask, binary, SGroupTaskRequest{{}, 257, 1, 4, 2, 0}), E_FAIL);
    EXPECT_EQ(
        Send(EnqueueGroupTask, binary, SGroupTaskRequest{{}, 0x10000, 0x10000, 4, 2, 0}), E_FAIL);
    const HRESULT result = Send(EnqueueGroupTask, binary, SGroupTaskRequest{{}, 3, 2, 4, 2, 0});
    ASSERT_EQ(result, GetParam() == sim::kGeneration7 ? S_OK : E_FAIL);
    if (result == S_OK) {
        EXPECT_EQ(Command("SelectPipeline")[0], 0x69040002u);
        // A group has 3 * 2 = 6 threads with 32 bytes each, so the last one's begin at 5 * 32.
        // They hold the value, the size of a group, the number of groups and the thread's own
        // place, 2, 1.
        const std::span last =
            Dispatch().heap.subspan(Command("LoadComputeConstants")[3] + 5 * 32, 32);
        EXPECT_THAT(WordsOf({last.begin(), last.end()}, 7), ElementsAre(42, 3, 2, 4, 2, 2, 1));
        EXPECT_EQ(Status(taskId).status, STaskStatusRequest::EStatus::Done);
    }
    // The group task has switched the pipeline, so a plain task must switch it back.
    ASSERT_EQ(Run({}), S_OK);
    EXPECT_EQ(Command("SelectPipeline")[0], 0x69040001u);
}

TEST_P(KernelExecution, HoldsFourTasksUntilTheyAreSeenDone) {
    // Nothing is done before Finish is called, so the tasks pile up.
    kernel.execution = sim::EExecution::Lagging;
    const std::vector binaries(4, SKernel{.arguments = {{Kind::Value, 32, {1, 2}}}}.Build());
    for (int round = 0; round < 3; ++round) {
        for (uint32_t slot = 0; slot < 4; ++slot) {
            ASSERT_EQ(Send(EnqueueTask, binaries, space), S_OK);
            EXPECT_EQ(taskId, slot);
        }
        // All four places are taken. Finishing alone doesn't free them; the status calls at the
        // end of each round do, and the next round starts at 0 again.
        EXPECT_EQ(Send(EnqueueTask, binaries, space), E_FAIL);
        EXPECT_EQ(Status(3).status, STaskStatusRequest::EStatus::Queued);
        EXPECT_EQ(Status(3).nanoseconds, -1);
        kernel.Finish();
        for (uint32_t slot = 0; slot < 4; ++slot)
            EXPECT_EQ(Status(slot).nanoseconds, 80);
    }
}

TEST_P(KernelExecution, RunsBesideAnEncoderAndManyOfItsKind) {
    GetMediaDevice().encoderCount = 1;
    for (int number = 0; number < 5; ++number) {
        ASSERT_EQ(OpenDevice(), S_OK);
        EXPECT_EQ(Run({}), S_OK) << number;
    }
}

TEST_P(KernelExecution, RunsWholeTasksHoweverManyHaveFailed) {
    // There is no buffer 9. A failed task must give back what it took, or the four kernels below
    // would find no room.
    for (int round = 0; round < 30; ++round)
        EXPECT_EQ(Run({.arguments = {{Kind::Buffer, 32, {9}}}}), E_FAIL);
    EXPECT_EQ(RunBinaries(std::vector(4, SKernel().Build())), S_OK);
}

TEST_P(KernelExecution, RefusesBrokenBinariesAndGoesOn) {
    const uint32_t buffer = MakeBuffer();
    const SKernel good = {
        .arguments = {{Kind::Value, 32, {1}}, {Kind::Buffer, 64, {buffer, buffer}}}};
    ASSERT_EQ(Run(good), S_OK);
    // Each is wrong in one way, such as no threads, an offset below 32, two values for three
    // threads or a fixed buffer beyond the 64 that can exist.
    const SKernel kBroken[] = {
        {.threads = 0},
        {.threads = 40001},
        {.arguments = {{Kind::Value, 31, {1}}}},
        {.threads = 3, .arguments = {{Kind::Value, 32, {1, 2}}}},
        {.arguments = {{Kind::Unbound, 32, {1}}}},
        {.arguments = {{Kind{12}, 32, {1}}}},
        {.arguments = {{Kind::Buffer, 32, {buffer + 1}}}},
        {.arguments = {{Kind::Buffer, 32, {buffer}, 2}}},
        {.arguments = {{Kind::Value, 32 + 8192, {1}}}},
        {.arguments = {{Kind::Value, 32, Words(129), 516}}, .flags = 0},
        // The second begins inside the first and ends behind it.
        {.arguments = {{Kind::Value, 32, {1, 2}, 8}, {Kind::Value, 36, {1, 2}, 8}}, .flags = 0},
        {.arguments = std::vector(256, SArgument{Kind::Value, 32, {1}})},
        {.fixedBuffer = 64},
    };
    // More failures in a row than there are media states and places for kernels.
    for (int round = 0; round < 8; ++round) {
        for (const SKernel& broken : kBroken)
            EXPECT_EQ(Run(broken), E_FAIL) << &broken - kBroken;
    }
    // Arguments may lie in exactly the same place; only overlapping in part is refused. 255 of
    // them are allowed, and 256 were refused above.
    EXPECT_EQ(Run({.arguments = std::vector(255, SArgument{Kind::Value, 32, {1}})}), S_OK);
    EXPECT_EQ(RunBinaries(std::vector(5, good.Build())), E_FAIL);

    const Bytes whole = good.Build();
    // A binary that ends early is refused wherever it is cut, also inside the trailer.
    for (size_t size = 1; size < whole.size(); ++size)
        EXPECT_EQ(RunBinaries({Bytes(whole.begin(), whole.begin() + size)}), E_FAIL);
    // The fixed seed makes each run damage the same bytes.
    std::mt19937 random(1);
    for (int round = 0; round < 400; ++round) {
        Bytes damaged = whole;
        // The first 40 bytes are the header and the two entries. Half of the new values are below
        // 16, as small ones more often get past the first checks.
        damaged[random() % 40] = random() % 2 ? random() : random() % 16;
        damaged[whole.size() - 36] = round; // another id
        // Some of the damaged binaries may still be valid, so the result isn't asked for.
        // RunBinaries checks that a batch came with success and none with failure.
        RunBinaries({damaged});
    }
    ASSERT_EQ(Run(good), S_OK);
    EXPECT_THAT(Dispatch().objects, ElementsAre(Words{0}, Words{0}));
}

TEST_P(KernelExecution, SurvivesEachFailure) {
    const std::vector<Bytes> binary = {SKernel{.arguments = {{Kind::Value, 32, {1, 2}}}}.Build()};
    const auto work = [&] {
        // Starts afresh each time. The result is ignored because the round before may have failed
        // to open a device.
        DestroyDecodeDevice(handle);
        if (OpenDevice() == S_OK && Send(EnqueueTask, binary, space) == S_OK) {
            EXPECT_EQ(Dispatch().objects.size(), 2u);
        }
    };
    EXPECT_GT(WithEachAllocationFailing(work), 5u);
    for (uint32_t number = 1; number < 3; ++number) {
        kernel.FailCallback(1, number == 1 ? sim::ECallback::Render : sim::ECallback::Lock);
        // A new id makes the device build a new batch. A kept one would need no lock, and the
        // failure would never happen.
        const std::vector<Bytes> other = {
            SKernel{.arguments = {{Kind::Value, 32, {number, 0}}}, .id = uint8_t(number)}.Build()};
        EXPECT_EQ(Send(EnqueueTask, other, space), E_FAIL);
        // The same binary again: the failed attempt must leave no half-made batch to be reused.
        ASSERT_EQ(RunBinaries(other), S_OK);
        EXPECT_EQ(Dispatch().objects.at(0), Words{number});
    }
}

// Derived so that the tests above don't run on this generation, while their helpers can be used.
class KernelExecutionWithoutWriters : public KernelExecution {};
INSTANTIATE_TEST_SUITE_P(
    , KernelExecutionWithoutWriters, testing::Values(sim::kGeneration7_5), NameOfGeneration);

TEST_P(KernelExecutionWithoutWriters, KeepsBuffersButRunsNoTask) {
    EXPECT_EQ(MakeBuffer(), 0u);
    // Tasks are refused with and without data for each thread, though the device opens and keeps
    // buffers.
    EXPECT_EQ(Run({}), E_FAIL);
    EXPECT_EQ(Run({.arguments = {{Kind::Value, 32, {1, 2}}}}), E_FAIL);
}

} // namespace
} // namespace Media
