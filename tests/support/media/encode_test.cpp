/*
 * Plays an application with one encoder: opens it as a sub-device, makes and binds its surfaces
 * and buffers, and sends requests as extension calls. OpenEncoder makes the sources that Send
 * selects from and fills videoBuffers, from which Encode adds entries to a request. Send first
 * closes off the request before it, moving the recorded commands to earlierCommands and noting the
 * number of submissions, so that Commands, Submissions and Stages cover the last request alone.
 */
#include "support/media/encode_test.h"

#include "d3d9/resources/resource.h"
#include "support/media/encoder_kernels.h"

using namespace Media;
using F = D3DDDI_DEVICEFUNCS;

EncodeTest::EncodeTest() {
    using enum EAdapterFlag;
    kernel.keepsSubmissions = true;
    for (const EAdapterFlag flag : {VideoEngineContext, MultiFormatEngine, AvcEncode, Mpeg2Encode,
             PadMediaBatches, StallOnUnpipelinedState})
        SetFlag(flag);

    // Static, so the table is built and signed once for all tests of the process; the files are
    // put again for each fixture.
    static const std::vector<uint8_t> kPlain = MakeEncoderKernelTable();
    static const std::vector<uint8_t> kSigned = Sign(kPlain);
    PutSystemFile("olmtab600.bin", kPlain);
    PutSystemFile("olmtab700.bin", kSigned);
    PutSystemFile("olmtab750.bin", kSigned);
}

HRESULT EncodeTest::CreateEncoder(
    const GUID& guid, uint16_t functions, UINT width, UINT height, UINT parts) {
    if (!device)
        Open();
    // The member is cleared before the old encoder goes, so if the new one can't be made, no
    // handle to a destroyed device stays behind.
    if (encoder)
        DestroyDecodeDevice(std::exchange(encoder, nullptr));
    DXVADDI_VIDEODESC video{};
    video.SampleWidth = width;
    video.SampleHeight = height;
    video.Reserved = parts;
    // The record only points to `video`, which has to live until OpenSubDevice returns.
    SEncodeCreateParameters parameters{&video, functions, {}};
    return OpenSubDevice(guid, BytesOf(parameters), encoder);
}

void EncodeTest::OpenEncoder(
    const GUID& guid, uint16_t functions, UINT width, UINT height, UINT parts) {
    ASSERT_EQ(CreateEncoder(guid, functions, width, height, parts), S_OK);
    // Widths go up to a multiple of 16 and heights to one of 32, so 64 by 48 becomes 64 by 64.
    // Each resource is a chain of kSurfaceCount surfaces, and a request picks its source by index.
    for (sim::SResource** surfaces : {&sources, &reconstructed}) {
        *surfaces = device->CreateResource({.format = FourCc("NV12"),
            .width = (width + 15) & ~15u,
            .height = (height + 31) & ~31u,
            .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
            .chainLength = kSurfaceCount});
    }
    EXPECT_EQ(Bind(reconstructed, EEncodeBuffer::Reconstructed), S_OK);
    // Forgets the buffers of an earlier encoder. MakeBuffers would otherwise take them for present
    // and never bind any to the new one.
    videoBuffers.clear();
    MakeBuffers();
}

// Asks twice: first for the number of descriptions, then for the lists themselves, whose room is
// stated in bytes. There is room for a single format, which must be NV12.
std::vector<SEncodeBufferDescription> EncodeTest::DescribeBuffers() {
    SEncodeBufferCounts counts{};
    EXPECT_EQ(
        CallExtension(encoder, UINT(EEncodeFunction::GetBufferCount), {}, BytesOf(counts)), S_OK);
    std::vector<SEncodeBufferDescription> descriptions(counts.descriptions);
    D3DDDIFORMAT format{};
    SEncodeBufferLists lists{
        sizeof format, UINT(std::span(descriptions).size_bytes()), &format, descriptions.data()};
    EXPECT_EQ(
        CallExtension(encoder, UINT(EEncodeFunction::GetBufferDescriptions), {}, BytesOf(lists)),
        S_OK);
    EXPECT_EQ(format, FourCc("NV12"));
    return descriptions;
}

void EncodeTest::MakeBuffers() {
    for (const SEncodeBufferDescription& description : DescribeBuffers()) {
        // Buffers in system memory travel with each request instead. Types already in the map are
        // left alone, so a further call adds just what is missing.
        if (description.isInSystemMemory || videoBuffers.contains(description.type))
            continue;
        sim::SResource* resource = device->CreateResource({.format = description.format,
            .width = description.width,
            .height = description.height,
            .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
            .chainLength = description.count});
        videoBuffers[description.type] = resource;
        EXPECT_EQ(Bind(resource, description.type), S_OK);
    }
}

// Takes two calls: the first names the surface, the second passes its role through the pointer of
// the begin-frame record. The result is that of the second; a failure of the first is reported as
// a test failure.
HRESULT EncodeTest::Bind(sim::SResource* resource, EEncodeBuffer role) {
    const D3DDDIARG_SETDECODERENDERTARGET target{encoder, resource->handle, 0};
    EXPECT_EQ(device->Call(&F::pfnSetDecodeRenderTarget, &target), S_OK);
    D3DDDIARG_DECODEBEGINFRAME binding{encoder, &role};
    return device->Call(&F::pfnDecodeBeginFrame, &binding);
}

HRESULT EncodeTest::SetCallerControl(bool isOn) {
    SEncodeControl control{{}, isOn ? SEncodeControl::kCallerControl : 0};
    return CallExtension(encoder, UINT(EEncodeFunction::SetControl), BytesOf(control), {});
}

HRESULT EncodeTest::Send(EEncodeFunction function, UINT source, SBuffers buffers) {
    // There are no sources when a test has used CreateEncoder alone; the request then goes out
    // without setting one.
    if (sources) {
        const D3DDDIARG_SETDECODERENDERTARGET target{encoder, sources->handle, source};
        EXPECT_EQ(device->Call(&F::pfnSetDecodeRenderTarget, &target), S_OK);
    }
    // Work still pending belongs to the request before. It has to be flushed before the commands
    // are moved and the submissions counted, or it would show up in the new one.
    device->Call(&F::pfnFlush);
    std::ranges::move(std::exchange(kernel.videoCommands, {}), std::back_inserter(earlierCommands));
    kernel.mediaBatches.clear();
    earlierSubmissions_ = kernel.Submissions().size();

    // The descriptors point into the bytes held by `returned`, so what the driver writes lands
    // there. The vector must not change until the call is over.
    returned = std::move(buffers);
    std::vector<SEncodeBufferDescriptor> descriptors;
    for (SBuffer& buffer : returned) {
        descriptors.push_back({buffer.bytes.data(), buffer.type, buffer.offset,
            buffer.statedSize.value_or(buffer.bytes.size()), {}});
    }
    SEncodeInput input{UINT(descriptors.size()), descriptors.data()};
    return CallExtension(encoder, UINT(function), BytesOf(input), {});
}

HRESULT EncodeTest::Encode(EEncodeFunction function, UINT source, SBuffers buffers) {
    const auto add = [&](EEncodeBuffer type) {
        if (!videoBuffers.contains(type))
            return;
        const sim::SResourceDescription& description = videoBuffers[type]->description;
        // The content is just the index of a surface in the chain, while the stated size is that
        // of the whole surface. With a chain of 4, source 6 sends index 2.
        buffers.emplace_back(type, UINT(source % description.chainLength)).statedSize =
            description.width * description.height;
    };
    // Search gets no bitstream buffer and SearchAndPack no macroblock data; any other function
    // gets both, as far as the encoder has them in video memory.
    if (function != EEncodeFunction::Search)
        add(EEncodeBuffer::Bitstream);
    if (function != EEncodeFunction::SearchAndPack)
        add(EEncodeBuffer::MacroblockData);
    return Send(function, source, std::move(buffers));
}

std::vector<SEncodeStatusReport> EncodeTest::QueryStatus(size_t count) {
    std::vector<SEncodeStatusReport> reports(count);
    EXPECT_EQ(CallExtension(encoder, UINT(EEncodeFunction::QueryStatus), {},
                  std::as_writable_bytes(std::span(reports))),
        S_OK);
    return reports;
}

std::vector<sim::SVideoCommand> EncodeTest::Commands(std::string_view name) const {
    std::vector<sim::SVideoCommand> commands = kernel.videoCommands;
    std::erase_if(
        commands, [&](const auto& command) { return !name.empty() && command.name != name; });
    return commands;
}

std::vector<uint32_t> EncodeTest::Stages() const {
    std::vector<uint32_t> stages;
    // The stage is in bits 2 to 4 of the fourth word: 0x10 gives 4, packing. A batch of fewer than
    // four words throws.
    for (const sim::SSubmission& submission : Submissions())
        stages.push_back(submission.words.at(3) >> 2 & 7);
    return stages;
}

uint32_t EncodeTest::AddressOf(const sim::SResource* resource, UINT subresource) const {
    const D3d::D3DSUBRESOURCE* part =
        D3d::D3DRESOURCE::FromHandle(resource->handle)->GetSubresource(subresource);
    return kernel.FindAllocation(part->GetAllocationHandle())->Address();
}

void EncodeTest::OverflowEachPass() {
    // The register depends on the generation the test runs for: generation 6 has its own, the
    // others share one. Set it before the request that is to overflow.
    kernel.mediaRegisters[GetParam() == sim::kGeneration6 ? 0x12418 : 0x124B4] = 1;
}
