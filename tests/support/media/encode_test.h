// The fixture of the encoders' tests: an adapter that has both, kernel tables with their binaries,
// and an application's side of one encoder.
//
//   OpenEncoder(kAvcEncoderGuid, kFull, 64, 48);
//   EXPECT_EQ(Encode(SearchAndPack, 0, {{Sequence, sequence}, {Picture, picture}, ...}), S_OK);
//   const auto slices = Commands("AvcSlice");
#pragma once

#include "media/encode/interface_records.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"
#include "support/media/media_test.h"

class EncodeTest : public MediaTest {
protected:
    using EEncodeBuffer = Media::EEncodeBuffer;
    using EEncodeFunction = Media::EEncodeFunction;

    // The functions that an encoder is created with.
    static constexpr uint16_t kSearchOnly = 1;
    static constexpr uint16_t kPackOnly = 2;
    static constexpr uint16_t kSearchThenPack = 3;
    static constexpr uint16_t kFull = 4;

    static constexpr UINT kSurfaceCount = 9;

    // From one record, or from a row of them.
    struct SBuffer {
        template <class Content>
        SBuffer(EEncodeBuffer kind, const Content& content) : type(kind) {
            if constexpr (std::ranges::contiguous_range<Content>) {
                const sim::SBytes all(content);
                bytes.assign(all.begin(), all.end());
            } else {
                bytes.resize(sizeof content);
                std::memcpy(bytes.data(), &content, sizeof content);
            }
        }

        EEncodeBuffer type;
        std::vector<uint8_t> bytes;
        UINT offset = 0;
        std::optional<UINT> statedSize; // in place of the true one
    };
    using SBuffers = std::vector<SBuffer>;

    EncodeTest();

    // Opens the device, unless it is open. `parts` is the description's last word.
    HRESULT CreateEncoder(
        const GUID& guid, uint16_t functions, UINT width, UINT height, UINT parts = 0);
    // Also makes the surfaces, and the buffers that the encoder describes.
    void OpenEncoder(const GUID& guid, uint16_t functions, UINT width, UINT height, UINT parts = 0);
    std::vector<Media::SEncodeBufferDescription> DescribeBuffers();
    // Makes and binds those in video memory that the test doesn't have yet.
    void MakeBuffers();
    HRESULT Bind(sim::SResource* resource, EEncodeBuffer role);
    HRESULT SetCallerControl(bool isOn);

    // Forgets the batches so far, sets the source, and sends the buffers as they are. What the
    // driver writes into them is left in `returned`.
    HRESULT Send(EEncodeFunction function, UINT source, SBuffers buffers);
    // The same, with the bitstream buffer and the macroblock data that the function needs.
    HRESULT Encode(EEncodeFunction function, UINT source, SBuffers buffers);
    std::vector<Media::SEncodeStatusReport> QueryStatus(size_t count);

    // Of the last request: what the video engine has run, all or those of one name; and the stage
    // in the header of each batch, from 0 for macroblocks to 4 for packing.
    std::vector<sim::SVideoCommand> Commands(std::string_view name = {}) const;
    std::vector<uint32_t> Stages() const;
    std::span<const sim::SSubmission> Submissions() const {
        return std::span(kernel.Submissions()).subspan(earlierSubmissions_);
    }
    uint32_t AddressOf(const sim::SResource* resource, UINT subresource = 0) const;
    // The engine then finds every pass too large, and runs the next.
    void OverflowEachPass();

    HANDLE encoder = nullptr;
    sim::SResource* sources = nullptr;
    sim::SResource* reconstructed = nullptr;
    std::map<EEncodeBuffer, sim::SResource*> videoBuffers;
    SBuffers returned;
    // What the video engine ran before the last request. It may be late.
    std::vector<sim::SVideoCommand> earlierCommands;

private:
    size_t earlierSubmissions_ = 0;
};
