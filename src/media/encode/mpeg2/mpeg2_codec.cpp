// The MPEG-2 encoder's codec. It codes frame pictures of 4:2:0, and leaves the rate to the caller.
#include <algorithm>
#include <optional>
#include <utility>

#include "media/encode/encode_codec.h"
#include "media/encode/mpeg2/mpeg2_kernels.h"
#include "media/encode/mpeg2/picture_state.h"
#include "media/os/decode_device.h"
#include "media/os/dxva_registry.h"

namespace Media {

namespace {

using enum EPictureType;

// How many of the context's buffers of macroblock data are taken in turn.
constexpr uint32_t kDataBufferCount = 6;

template <class Record>
std::optional<Record> Copy(std::span<const uint8_t> bytes) {
    Record record;
    return ReadRecord(bytes, record) ? std::optional(record) : std::nullopt;
}

bool IsSupported(const SMpeg2SequenceParameters& sequence, const SEncoderSetup& setup) {
    constexpr uint8_t kChroma420 = 1;
    constexpr uint8_t kProfiles[] = {0x10, 0x40, 0x50}; // high, main, simple
    constexpr uint8_t kLevels[] = {4, 6, 8, 10};        // from high to low
    return sequence.chromaFormat == kChroma420 && std::ranges::count(kProfiles, sequence.profile) &&
           std::ranges::count(kLevels, sequence.level) && sequence.width != 0 &&
           sequence.height != 0 && CountMacroblocks(sequence.width) <= setup.widthInMbs &&
           CountMacroblocks(sequence.height) <= setup.heightInMbs;
}

SEncodeGeometry GetGeometry(const SMpeg2SequenceParameters& sequence) {
    const uint32_t rows = CountMacroblocks(sequence.height);
    return {sequence.width, sequence.height, CountMacroblocks(sequence.width),
        sequence.isProgressive ? rows : (rows + 1) & ~1u};
}

// Whether the ranges of vectors are those of the kernels, which go by the width.
bool HasKernelsRanges(const SMpeg2PictureParameters& picture, uint32_t width) {
    const uint32_t horizontal = width < 200 ? 3 : width < 500 ? 4 : width < 1400 ? 5 : 6;
    for (uint32_t direction = 0; direction < picture.GetReferenceCount(); ++direction) {
        if (picture.GetFCode(2 * direction) != horizontal ||
            picture.GetFCode(2 * direction + 1) != std::min(horizontal, 5u))
            return false;
    }
    return true;
}

class CMpeg2Codec final : public IEncodeCodec {
public:
    explicit CMpeg2Codec(CEncodeContext& context)
        : context_(context), setup_(context.setup), kernels_(context) {
        reconstructionOf_.fill(SMpeg2PictureEntry::kNone);
    }

    HRESULT Initialize(const CKernelTable& kernels) override {
        if (!slices_.Create(setup_.widthInMbs * setup_.GetEvenRows()))
            return E_OUTOFMEMORY;
        return setup_.Searches() ? kernels_.Initialize(kernels) : S_OK;
    }

    HRESULT SetSequenceParams(SCallerBytes bytes) override {
        const auto sequence = Copy<SMpeg2SequenceParameters>(bytes);
        if (!sequence || !IsSupported(*sequence, setup_))
            return E_INVALIDARG;
        sequence_ = sequence;
        matrices_ = {};
        isSequenceUnwritten_ = hasSequenceJustCome_ = true;
        return S_OK;
    }

    HRESULT SetPictureParams(SCallerBytes bytes) override {
        const auto picture = Copy<SMpeg2PictureParameters>(bytes);
        if (!picture || picture->type < I || picture->type > B || picture->isField ||
            picture->unsupportedCoding)
            return E_INVALIDARG;
        picture_ = picture;
        if (setup_.Packs() || picture->type != I)
            return S_OK;
        kernels_.CommitUnsearched();
        return S_FALSE;
    }

    // An encoder that only searches reads nothing but the first slice's quantiser.
    HRESULT SetSliceParams(SCallerBytes bytes) override {
        return slices_.Take(bytes, setup_.Packs() ? ~0u : 1) ? S_OK : E_INVALIDARG;
    }

    HRESULT SetQuantMatrices(SCallerBytes bytes) override {
        const auto parameters = Copy<SMpeg2MatrixParameters>(bytes);
        if (!parameters)
            return E_INVALIDARG;
        SMpeg2Matrices& matrices = newMatrices_.emplace();
        for (const uint32_t kind : {0, 1}) {
            if (parameters->isLoaded[kind]) {
                std::ranges::transform(parameters->values[kind], matrices[kind].emplace().begin(),
                    [](const auto& value) { return value[0]; });
            }
        }
        return S_OK;
    }

    HRESULT SetVuiParams(SCallerBytes bytes) override {
        const auto display = Copy<SMpeg2DisplayParameters>(bytes);
        if (!display)
            return E_INVALIDARG;
        unwrittenDisplay_ = display;
        return S_OK;
    }

    // Both kinds of record lie in each macroblock's 64 bytes, and end with them where
    // CodecHal_Mpeg2WriteSliceGroups puts the heads of the commands before what the caller wrote.
    SMacroblockLayout QueryBufferInfo() const override {
        const bool endWithMacroblock =
            setup_.caps.IsVorn6() || setup_.mode == EEncodeMode::PackOnly;
        const uint32_t code = endWithMacroblock ? 32 : 16;
        const uint32_t vectors = code + 16;
        return {{16, code, code, kMacroblockCodeSize}, {4, vectors, vectors, kMacroblockCodeSize}};
    }

    void WriteReport() const override {
        MediaOs_WriteReportValue("MPEG2 Encode Mode", uint32_t(setup_.mode));
    }

    HRESULT PreparePicture(SEncodePicture& picture) override;

    HRESULT RunKernels(const SEncodePicture& picture) override {
        return kernels_.Run(DescribeSearch(picture));
    }

    void WritePictureState(
        CPackingCommands& commands, const SEncodePicture& picture, SPackingPass pass) override {
        WriteMpeg2PictureState(commands, picture.size, *picture_, matrices_, pass.index != 0);
    }

    void WriteSlices(
        CPackingCommands& commands, const SEncodePicture& picture, SPackingPass) override {
        slices_.WriteCommands(commands, picture,
            {headers_, picture_->endsSequence != 0, setup_.mode == EEncodeMode::PackOnly});
        if (picture_->endsSequence)
            WriteMpeg2SequenceEnd(commands, setup_.mode == EEncodeMode::Full);
    }

    void CommitPicture(const SEncodePicture& picture) override;

private:
    void Describe(SEncodePicture& picture) const;
    bool FindReferences(SEncodePicture& picture);
    HRESULT PreparePacking(SEncodePicture& picture);
    bool CodecHal_Mpeg2PackPictureHeaders();
    SMpeg2SearchedPicture DescribeSearch(const SEncodePicture& picture) const;

    CEncodeContext& context_;
    const SEncoderSetup& setup_;
    CMpeg2Kernels kernels_;

    std::optional<SMpeg2SequenceParameters> sequence_;
    bool isSequenceUnwritten_ = false;
    std::optional<SMpeg2DisplayParameters> unwrittenDisplay_;
    // Only a sequence header carries matrices, so only those count that come in one request with
    // it.
    SMpeg2Matrices matrices_;
    std::optional<SMpeg2Matrices> newMatrices_;
    bool hasSequenceJustCome_ = false;

    // What the request at hand has brought.
    std::optional<SMpeg2PictureParameters> picture_;
    CSliceGroups slices_;
    std::array<MediaOsSurface, 2> searchedReferences_;
    SBitRun headers_;

    SEncodeGeometry lastSize_;
    // The reconstructed picture's index, by the index of the source picture.
    std::array<uint8_t, 128> reconstructionOf_;
    // Indices of the context's buffers of macroblock data: this picture's and the last anchor's.
    uint32_t dataBuffer_ = 0;
    uint32_t previousDataBuffer_ = 0;
    // Where the last anchor's data lies when the caller has it.
    uint32_t previousDataSubresource_ = 0;
};

void CMpeg2Codec::Describe(SEncodePicture& picture) const {
    picture.type = picture_->type;
    picture.size = GetGeometry(*sequence_);
    picture.isFirst = picture.size != lastSize_;
    picture.feedbackNumber = picture_->feedbackNumber;
    picture.reportedIndex = picture_->reconstructed.index;
    picture.reconstructed = MediaOsSurface::FromHandle(
        context_.device, picture.reconstructedPictures, picture_->reconstructed.index);
    if (picture.function == EEncodeFunction::SearchAndPack)
        picture.macroblockData = context_.GetMacroblockBuffer(dataBuffer_);
    picture.waitsForPacking = picture.type != I && !picture_->lastPictureInGop;
}

bool CMpeg2Codec::FindReferences(SEncodePicture& picture) {
    const bool namesSources = picture_->lastPictureInGop != 0;
    if (!picture.reconstructedPictures && (!namesSources || setup_.Packs()))
        return false;
    searchedReferences_ = {};
    for (uint32_t direction = 0; direction < picture_->GetReferenceCount(); ++direction) {
        const uint32_t index = picture_->references[direction].index;
        if (index == SMpeg2PictureEntry::kNone)
            continue;
        const uint32_t reconstructedIndex = namesSources ? reconstructionOf_[index] : index;
        const MediaOsSurface reconstructed =
            reconstructedIndex == SMpeg2PictureEntry::kNone
                ? MediaOsSurface()
                : MediaOsSurface::FromHandle(
                      context_.device, picture.reconstructedPictures, reconstructedIndex);
        MediaOsSurface& searched = searchedReferences_[direction];
        searched = namesSources
                       ? MediaOsSurface::FromHandle(context_.device, picture.source.resource, index)
                       : reconstructed;
        // Nobody could decode a picture that refers to what it has itself written anew.
        const bool isOverwritten = reconstructed == picture.reconstructed;
        if ((picture.IsSearched() && !HoldsFrame(searched, picture.size)) ||
            (picture.IsPacked() && (isOverwritten || !HoldsFrame(reconstructed, picture.size))))
            return false;
        if (namesSources)
            picture.searchedSources[direction] = searched;
        // The engine has an entry for each field of a reference.
        picture.packing.references[direction] = reconstructed;
        picture.packing.references[2 + direction] = reconstructed;
    }
    return true;
}

bool CMpeg2Codec::CodecHal_Mpeg2PackPictureHeaders() {
    CBitWriter bits(context_.GetHeaderBuffer());
    if (isSequenceUnwritten_) {
        CodecHal_Mpeg2WriteSequenceHeader(bits, *sequence_, matrices_);
        if (unwrittenDisplay_)
            CodecHal_Mpeg2WriteSequenceDisplayExtension(bits, *unwrittenDisplay_);
    }
    if (picture_->beginsGop)
        CodecHal_Mpeg2WriteGopHeader(bits, *picture_);
    CodecHal_Mpeg2WritePictureHeader(bits, *picture_);
    bits.Align();
    // Where a request of its own packs the picture, the first group of slices has a zero byte in
    // front, like the other groups.
    if (setup_.mode == EEncodeMode::SearchThenPack)
        bits.PutBits(0, 8);
    headers_ = bits.EndRun(0);
    return bits.Fits();
}

HRESULT CMpeg2Codec::PreparePacking(SEncodePicture& picture) {
    if (!CodecHal_Mpeg2PackPictureHeaders())
        return E_OUTOFMEMORY;
    picture.packing.commandBytes =
        kMpeg2PictureCommandSize + slices_.GetCommandSize(headers_.bitCount / 8);
    picture.packing.patchCount = slices_.GetGroupCount();
    if (setup_.mode != EEncodeMode::PackOnly)
        return S_OK;
    return slices_.CodecHal_Mpeg2WriteSliceGroups(picture.macroblockData);
}

HRESULT CMpeg2Codec::PreparePicture(SEncodePicture& picture) {
    if (std::exchange(hasSequenceJustCome_, false) && newMatrices_)
        matrices_ = *newMatrices_;
    newMatrices_.reset();
    if (!sequence_ || !picture_ || slices_.GetSlices().empty())
        return E_INVALIDARG;
    // In a progressive sequence top_field_first says whether a repeated frame is shown a third
    // time. It must be 0 in all others.
    if (sequence_->isProgressive && !picture_->repeatsFirstField)
        picture_->isBottomFieldFirst = true;
    Describe(picture);
    if (!HasKernelsRanges(*picture_, picture.size.GetWidth()) || !FindReferences(picture) ||
        (setup_.Packs() && !slices_.CodecHal_Mpeg2BuildSliceTable(picture.size)))
        return E_INVALIDARG;
    return picture.IsPacked() ? PreparePacking(picture) : S_OK;
}

SMpeg2SearchedPicture CMpeg2Codec::DescribeSearch(const SEncodePicture& picture) const {
    const MediaOsResource previousData =
        picture.function == EEncodeFunction::SearchAndPack
            ? context_.GetMacroblockBuffer(previousDataBuffer_)
            : MediaOsResource::FromHandle(
                  context_.device, picture.macroblockData.resource, previousDataSubresource_);
    return {picture, *picture_, slices_.GetSlices(), searchedReferences_, previousData};
}

void CMpeg2Codec::CommitPicture(const SEncodePicture& picture) {
    lastSize_ = picture.size;
    reconstructionOf_[picture_->source.index] = picture_->reconstructed.index;
    if (picture.IsPacked() && std::exchange(isSequenceUnwritten_, false))
        unwrittenDisplay_.reset();
    if (!picture.IsSearched())
        return;
    kernels_.Commit(DescribeSearch(picture));
    // Later pictures begin their search from the vectors of the last P or I picture, but on
    // generation 6 not from those of an I picture.
    const bool isReadLater = picture.type == P || (picture.type == I && !setup_.caps.IsVorn6());
    if (picture.function != EEncodeFunction::SearchAndPack) {
        if (isReadLater)
            previousDataSubresource_ = picture.macroblockData.subresource;
        return;
    }
    if (isReadLater)
        previousDataBuffer_ = dataBuffer_;
    // However many B pictures follow, they leave the macroblock data of their anchor alone.
    do {
        dataBuffer_ = (dataBuffer_ + 1) % kDataBufferCount;
    } while (dataBuffer_ == previousDataBuffer_);
}

} // namespace

std::unique_ptr<IEncodeCodec> NewMpeg2Codec(CEncodeContext& context) {
    return std::unique_ptr<IEncodeCodec>(new CMpeg2Codec(context));
}

} // namespace Media
