/*
 * Works out the list of buffers that an application has to make for an encoder, from nothing but
 * the setup. Both entry points build the same list anew, one to answer how long it is and the
 * other to copy it out, so the two answers agree as long as the setup stays the same between the
 * calls. The lists' memory belongs to the application and is written only after its stated sizes
 * have proved large enough.
 */
#include "media/encode/buffer_descriptions.h"

#include <algorithm>

#include "media/os/decode_device.h"

namespace Media {

namespace {

using enum EEncodeBuffer;

struct SCodecBuffers {
    uint32_t sequenceSize;
    uint32_t pictureSize;
    uint32_t sliceSize;
    uint32_t displaySize;
    uint32_t macroblockSize;
    uint32_t macroblockBufferCount;
};
constexpr SCodecBuffers kAvcBuffers{1096, 196, 868, 296, 192, 6};
constexpr SCodecBuffers kMpeg2Buffers{24, 48, 10, 8, 64, 4};

class CDescriptions {
public:
    explicit CDescriptions(const SEncoderSetup& setup);

    std::span<const SEncodeBufferDescription> Get() const { return {descriptions_, count_}; }

private:
    void AddParameters(EEncodeBuffer type, uint16_t size) {
        descriptions_[count_++] = {type, D3DDDIFMT_P8, size, 1, 1, true, 0};
    }
    void AddSurfaces(EEncodeBuffer type, uint16_t width, uint16_t height, uint8_t count) {
        descriptions_[count_++] = {type, D3DDDIFMT_P8, width, height, count, false, 0};
    }

    // Nine is the most that the constructor adds: three for every encoder, two for packing, one
    // for display or macroblock data, and three for caller control. Another entry needs a larger
    // array.
    SEncodeBufferDescription descriptions_[9];
    uint32_t count_ = 0;
};

uint32_t CountMacroblockRows(const SEncoderSetup& setup, uint32_t rowSize) {
    constexpr uint32_t kSpareAvcRows = 44;
    constexpr uint32_t kUsualAvcRows = 8192;
    constexpr uint32_t kSpareMpeg2Rows = 2;
    if (!setup.IsAvc())
        return setup.widthInMbs * setup.GetEvenRows() + kSpareMpeg2Rows;
    const uint32_t rows = setup.widthInMbs * setup.heightInMbs + kSpareAvcRows;
    // For AVC at 120 by 68 macroblocks, 8160 + 44 = 8204 is cut to 8192. The cut gives way where
    // the picture's data, rounded up to whole rows, needs more.
    return std::max(
        std::min(rows, kUsualAvcRows), (setup.GetMacroblockDataSize() + rowSize - 1) / rowSize);
}

CDescriptions::CDescriptions(const SEncoderSetup& setup) {
    constexpr uint32_t kWidestBitstreamRow = 960;
    const SCodecBuffers& codec = setup.IsAvc() ? kAvcBuffers : kMpeg2Buffers;
    AddParameters(Sequence, codec.sequenceSize);
    AddParameters(Picture, codec.pictureSize);
    AddParameters(Slices, codec.sliceSize);
    if (setup.Packs()) {
        AddParameters(Matrices, kEncodeMatricesSize);
        AddSurfaces(Bitstream, std::min(setup.width, kWidestBitstreamRow), setup.height * 3 / 2, 3);
    }
    if (setup.mode == EEncodeMode::Full) {
        AddParameters(Display, codec.displaySize);
    } else {
        // Outside the full mode the context makes no macroblock buffers of its own, so the
        // application has to.
        AddSurfaces(MacroblockData, codec.macroblockSize,
            CountMacroblockRows(setup, codec.macroblockSize), codec.macroblockBufferCount);
    }
    if (setup.isCallerControlled) {
        const uint32_t macroblocks = setup.widthInMbs * setup.heightInMbs;
        AddParameters(ControlTables, kMostControlTables * kControlTableSize);
        AddSurfaces(ControlInput, kControlInputSize, macroblocks, 6);
        AddSurfaces(ControlOutput, kControlOutputSize, macroblocks, 6);
    }
}

} // namespace

HRESULT GetEncodeBufferCount(const SEncoderSetup& setup, std::span<uint8_t> output) {
    // The 1 is the single format that GetEncodeBufferDescriptions hands out.
    const SEncodeBufferCounts counts{1, uint8_t(CDescriptions(setup).Get().size())};
    return WriteRecord(output, counts) ? S_OK : E_INVALIDARG;
}

HRESULT GetEncodeBufferDescriptions(const SEncoderSetup& setup, std::span<uint8_t> output) {
    constexpr auto kFormat = uint32_t(Reconstructed);
    const CDescriptions all(setup);
    const auto descriptions = all.Get();
    SEncodeBufferLists lists;
    if (!ReadRecord(output, lists) || !lists.formats || !lists.descriptions ||
        lists.formatsSize < sizeof kFormat || lists.descriptionsSize < descriptions.size_bytes())
        return E_INVALIDARG;
    // The sizes came in as room in bytes and go back as the bytes filled.
    lists.formatsSize = sizeof kFormat;
    lists.descriptionsSize = descriptions.size_bytes();
    std::memcpy(lists.formats, &kFormat, sizeof kFormat);
    std::memcpy(lists.descriptions, descriptions.data(), descriptions.size_bytes());
    WriteRecord(output, lists);
    return S_OK;
}

} // namespace Media
