// The fixture of the decoders' tests: an adapter with a video engine and every decoder, and an
// application's side of one decoder.
//
//   OpenDecoder(DXVA2_ModeMPEG2_VLD, 64, 48);
//   EXPECT_EQ(Decode(NewSurface(), {{D3DDDIFMT_PICTUREPARAMSDATA, parameters}, ...}), S_OK);
//   const auto slices = Commands("Mpeg2SliceData");
#pragma once

#include "media/os/guids.h"
#include "platform/dxva_decode.h"
#include "services/adapter_flag.h"
#include "simulator/media/video_reader.h"
#include "support/media/decode_buffers.h"
#include "support/media/media_test.h"

class DecodeTest : public MediaTest {
protected:
    using SBuffer = SDecodeBuffer;
    using SBuffers = std::vector<SBuffer>;

    DecodeTest();

    // Opens the device, unless it is open.
    HRESULT CreateDecoder(const GUID& guid, UINT width, UINT height, UINT bitstreamRaw = 1);
    void OpenDecoder(const GUID& guid, UINT width, UINT height, UINT bitstreamRaw = 1) {
        ASSERT_EQ(CreateDecoder(guid, width, height, bitstreamRaw), S_OK);
    }
    // As large as the decoder, unless told otherwise.
    sim::SResource* NewSurface(
        UINT width = 0, UINT height = 0, D3DDDIFORMAT format = FourCc("NV12"));

    // BeginFrame also forgets the commands so far.
    void BeginFrame(sim::SResource* target, sim::SResource* secondTarget = nullptr);
    // The buffers are gone afterwards, unless they are kept; `returned` gets what the driver has
    // left in them.
    HRESULT Execute(const SBuffers& buffers, SBuffers* returned = nullptr);
    HRESULT EndFrame();
    // All three; the first failure.
    HRESULT Decode(sim::SResource* target, const SBuffers& buffers);

    template <class Status = DXVA_Status_VC1>
    std::vector<Status> QueryStatus(size_t count) {
        std::vector<Status> entries(count);
        EXPECT_EQ(CallExtension(decoder, 7, {}, std::as_writable_bytes(std::span(entries))), S_OK);
        return entries;
    }

    // What the video engine has run: all, or those of one name.
    std::vector<sim::SVideoCommand> Commands(std::string_view name = {}) const;
    std::vector<std::string_view> CommandNames() const;
    uint32_t AddressOf(const sim::SResource* resource) const;

    HANDLE decoder = nullptr;
    // Called when the buffers of a call have been made, and before they are destroyed.
    std::function<void()> beforeExecute;
    std::function<void()> afterExecute;
    bool keepsBuffers = false;
    std::vector<sim::SResource*> keptBuffers;

private:
    DXVADDI_VIDEODESC video_{};
};
