/*
 * Drives one decoder through the device's function table as an application would: create it, set
 * its targets, begin a frame, execute buffers, end the frame. CreateDecoder stores the picture
 * size in video_, and NewSurface takes its default size from there, so the decoder comes first.
 * BeginFrame empties kernel.videoCommands, so Commands and CommandNames report what has run since
 * the latest BeginFrame.
 */
#include "support/media/decode_test.h"

#include "d3d9/resources/resource.h"
#include "simulator/media/video_engine.h"

using F = D3DDDI_DEVICEFUNCS;

DecodeTest::DecodeTest() {
    using enum EAdapterFlag;
    kernel.keepsSubmissions = true;
    sim::CVideoEngine::decodePicture = sim::DecodePicture;
    for (const EAdapterFlag flag :
        {VideoEngineContext, MultiFormatEngine, NarrowVideoAddresses, MediaSemaphores, DecodeJpeg})
        SetFlag(flag);
    // Goes by value, both ends included: a decoder flag moved outside this range would no longer
    // be set here.
    for (auto flag = uint32_t(DecodesToNv12); flag <= uint32_t(DecodeMpeg2Vld); ++flag)
        SetFlag(EAdapterFlag{flag});
}

HRESULT DecodeTest::CreateDecoder(const GUID& guid, UINT width, UINT height, UINT bitstreamRaw) {
    if (!device)
        Open();
    video_.SampleWidth = width;
    video_.SampleHeight = height;
    DXVADDI_CONFIGPICTUREDECODE configuration{};
    configuration.ConfigBitstreamRaw = bitstreamRaw;
    return CreateDecodeDevice(guid, decoder, video_, &configuration);
}

// A zero takes the decoder's size, rounded up to whole macroblocks of 16: 60 by 50 gives 64 by 64.
// A size from the caller is used unrounded.
sim::SResource* DecodeTest::NewSurface(UINT width, UINT height, D3DDDIFORMAT format) {
    return device->CreateResource({.format = format,
        .width = width ? width : (video_.SampleWidth + 15) & ~15u,
        .height = height ? height : (video_.SampleHeight + 15) & ~15u,
        .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget});
}

void DecodeTest::BeginFrame(sim::SResource* target, sim::SResource* secondTarget) {
    kernel.videoCommands.clear();
    // The second target is set after the first. A null one makes no call at all.
    for (const sim::SResource* surface : {target, secondTarget}) {
        const D3DDDIARG_SETDECODERENDERTARGET arguments{
            decoder, surface ? surface->handle : nullptr, 0};
        if (surface) {
            EXPECT_EQ(device->Call(&F::pfnSetDecodeRenderTarget, &arguments), S_OK);
        }
    }
    D3DDDIARG_DECODEBEGINFRAME arguments{decoder, nullptr};
    EXPECT_EQ(device->Call(&F::pfnDecodeBeginFrame, &arguments), S_OK);
}

HRESULT DecodeTest::Execute(const SBuffers& buffers, SBuffers* returned) {
    // The bindings name the parts of one SDecodeCall that lives until the return, so the
    // descriptions stay valid during the driver call.
    auto [resources, descriptions] = SDecodeCall(*device, buffers);
    const D3DDDIARG_DECODEEXECUTE arguments{
        decoder, UINT(descriptions.size()), descriptions.data()};
    if (beforeExecute)
        beforeExecute();
    const HRESULT result = device->Call(&F::pfnDecodeExecute, &arguments);
    if (afterExecute)
        afterExecute();
    // Runs after a failed call too, so no buffer is left over. Contents are read before the
    // resource goes, and are appended to `returned` in the order of the buffers.
    for (sim::SResource* resource : resources) {
        if (returned) {
            returned->emplace_back(resource->description.format, resource->systemMemory.empty()
                                                                     ? device->ReadBytes(resource)
                                                                     : resource->systemMemory[0]);
        }
        if (keepsBuffers)
            keptBuffers.push_back(resource);
        else
            device->Destroy(resource);
    }
    return result;
}

HRESULT DecodeTest::EndFrame() {
    HANDLE room[3] = {};
    D3DDDIARG_DECODEENDFRAME arguments{decoder, room};
    return device->Call(&F::pfnDecodeEndFrame, &arguments);
}

HRESULT DecodeTest::Decode(sim::SResource* target, const SBuffers& buffers) {
    BeginFrame(target);
    const HRESULT executed = Execute(buffers);
    const HRESULT ended = EndFrame();
    // The frame is ended even when Execute failed; its failure then wins over the result of
    // EndFrame.
    return executed < 0 ? executed : ended;
}

std::vector<sim::SVideoCommand> DecodeTest::Commands(std::string_view name) const {
    std::vector<sim::SVideoCommand> commands = kernel.videoCommands;
    std::erase_if(
        commands, [&](const auto& command) { return !name.empty() && command.name != name; });
    return commands;
}

std::vector<std::string_view> DecodeTest::CommandNames() const {
    std::vector<std::string_view> names;
    for (const sim::SVideoCommand& command : kernel.videoCommands)
        names.push_back(command.name);
    return names;
}

// Goes from the runtime's handle to the driver's resource, and from its first subresource to the
// kernel's allocation, which must still exist.
uint32_t DecodeTest::AddressOf(const sim::SResource* resource) const {
    const D3d::D3DSUBRESOURCE& first =
        D3d::D3DRESOURCE::FromHandle(resource->handle)->GetFirstSubresource();
    return kernel.FindAllocation(first.GetAllocationHandle())->Address();
}
