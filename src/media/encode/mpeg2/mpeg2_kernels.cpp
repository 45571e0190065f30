#include "media/encode/mpeg2/mpeg2_kernels.h"

#include "media/encode/kernels/scaling.h"
#include "media/encode/kernels/untuned_tables.h"
#include "media/encode/mpeg2/search_constants.h"
#include "media/encode/mpeg2/search_surfaces.h"

namespace Media {

namespace {

using enum EPictureType;

// Which of the two search tables each kernel has.
constexpr uint8_t kSearchTables[Mpeg2Kernel::kScaling] = {
    0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 1, 0, 1, 0, 1};

SHeapRange GetConstants(const MediaHwCaps& caps) {
    return {EncodeHeap::kMacroblockConstants, caps.IsVorn7_5() ? 192u : 64u};
}

EncodeDescriptor DescribeKernel(const CKernelStage& stage, uint32_t kernel) {
    const bool scales = kernel >= Mpeg2Kernel::kScaling;
    EncodeDescriptor descriptor;
    descriptor.Set(descriptor.kKernel, stage.binary.GetOffset(kernel));
    descriptor.Set(descriptor.kSamplers,
        scales ? EncodeHeap::kSamplers : EncodeHeap::SearchTable(kSearchTables[kernel]));
    if (kernel < stage.binary.GetCount()) {
        descriptor.Set(descriptor.kSamplerGroups, 4);
        descriptor.Set(descriptor.kPrefetchedSurfaces, 28);
        descriptor.Set(
            descriptor.kConstantLength, GetConstants(stage.GetCaps()).size / kKernelRegisterSize);
    }
    if (scales)
        descriptor.Set(descriptor.kConstantLength, CScaler::kConstantRegisters);
    return descriptor;
}

} // namespace

bool CodecHal_Mpeg2EncInitKernelStates(const CKernelStage& stage) {
    return stage.heaps.WriteEach([&](const CHeapAccess& heap) {
        for (uint32_t kernel = 0; kernel < Mpeg2Kernel::kCount; ++kernel)
            heap.PutDescriptor(kernel, DescribeKernel(stage, kernel));
        for (const uint32_t table : {0, 1}) {
            heap.Put(EncodeHeap::SearchTable(table),
                MakeInterSearchTable(GetMpeg2SearchPath(table == 0)));
        }
        heap.PutSamplers(stage.GetCaps().IsVorn6());
    });
}

HRESULT CMpeg2Kernels::Initialize(const CKernelTable& table) {
    if (const HRESULT result = stage_.Initialize(table, Mpeg2Kernel::kCount); result < 0)
        return result;
    return CodecHal_Mpeg2EncInitKernelStates(stage_) && dispatch_.Create() ? S_OK : E_OUTOFMEMORY;
}

// A P field behind its own frame's I field has no vectors to begin from, so it takes another
// kernel.
uint32_t CMpeg2Kernels::ChooseKernel(const SMpeg2SearchedPicture& picture) const {
    const EPictureType type = picture.common.type;
    if (!stage_.GetCaps().IsVorn6() || !picture.common.IsField())
        return uint32_t(type) - 1;
    const bool followsOwnIntra = type == P && picture.GetParity() == 1 && followsIntra_[0];
    return Mpeg2Kernel::kFirstOfFields + (followsOwnIntra ? 0 : uint32_t(type) - 1);
}

uint32_t CMpeg2Kernels::GetNextBPosition() const {
    const uint64_t distance = previousBCount_ + uint64_t{1};
    return (2 * 64 * (bCount_ + uint64_t{1}) + distance) / (2 * distance);
}

HRESULT CMpeg2Kernels::Run(const SMpeg2SearchedPicture& picture) {
    const MediaHwCaps& caps = stage_.GetCaps();
    const EPictureType type = picture.common.type;
    const SMpeg2SearchHistory history{
        type == B ? GetNextBPosition() : 0, followsIntra_[picture.GetParity()]};
    const SHeapRange constants = GetConstants(caps);
    const auto objects = dispatch_.CodecHal_Mpeg2EncBuildDispatchBatch(picture);
    if (!objects || !stage_.heaps.Put(constants, CodecHal_Mpeg2EncSetCurbe(caps, picture, history)))
        return E_OUTOFMEMORY;
    if (const HRESULT result = stage_.WaitForPacking(picture.common); result < 0)
        return result;

    const bool readsPreviousData = !caps.IsVorn6() || (type != I && !history.followsIntra);
    const HRESULT result = stage_.SubmitKernelBatch(EEncodeStage::Macroblocks, type,
        {.kernel = ChooseKernel(picture),
            .constants = constants,
            .frontEnd = stage_.MakeFrontEnd({.entryCount = 4,
                .entrySize = 8,
                .constantSpace = constants.size / kKernelRegisterSize}),
            .surfaces = SetupMpeg2SearchSurfaces(stage_, picture, readsPreviousData),
            .threads = *objects,
            .progress = stage_.GetProgress()});
    if (result >= 0)
        stage_.heaps.Advance();
    return result;
}

void CMpeg2Kernels::EndRunOfBPictures() {
    if (bCount_ != 0)
        previousBCount_ = std::exchange(bCount_, 0);
}

void CMpeg2Kernels::CommitUnsearched() {
    EndRunOfBPictures();
    followsIntra_ = {true, true};
}

void CMpeg2Kernels::Commit(const SMpeg2SearchedPicture& picture) {
    if (picture.common.type == B) {
        ++bCount_;
    } else if (picture.common.type == I) {
        CommitUnsearched();
    } else {
        EndRunOfBPictures();
        followsIntra_[picture.GetParity()] = false;
    }
}

} // namespace Media
