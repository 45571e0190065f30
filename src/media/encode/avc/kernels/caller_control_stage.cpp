#include "media/encode/avc/kernels/caller_control_stage.h"

#include <algorithm>

#include "media/encode/avc/kernels/kernel_plan.h"
#include "media/encode/avc/level_limits.h"
#include "media/encode/kernels/constant_block.h"

namespace Media {

namespace {

using namespace V6HDL;

// There is a kernel for each type of picture (I, P and B), and a second one for B.
constexpr uint32_t kKernelCount = 4;
constexpr uint32_t kLargestTable = 20;

// Entries of the binding table. Five more follow for each pair of references.
enum EEntry : uint32_t { kCode, kResults, kVectors, kSourceLuma, kSourceChroma, kFirstPair };
enum EPairEntry : uint32_t {
    kSearchedSource = 0,
    kSearchedReferences = 1,
    kReferenceVectors = 3,
    kPairEntryCount = 5,
};
constexpr uint32_t kMostPairs = (kLargestTable - kFirstPair) / uint32_t{kPairEntryCount};

struct ControlConstants : ConstantBlock<16> {
    static constexpr Field<> kSliceRowsMinusOne = ByteAt(0);
    static constexpr Field<> kRowsMinusOne = ByteAt(1);
    static constexpr Field<> kColumns = ByteAt(2);
    static constexpr Flag kIsBottomField{0, 27};
    static constexpr Flag kIsField{0, 28};
    static constexpr Field<> kType{0, 30, 29};
    static constexpr Word<> kLowerQps{1};
    static constexpr Word<> kHigherQps{2};
    static constexpr Flag Option(uint32_t which) { return {3, 24 + which}; }
    static constexpr Field<> kVerticalRange = HalfAt(16);
    static constexpr Field<> kDistScaleFactor = HalfAt(18);
    static constexpr Word<> kStructureCodes{5};
    static constexpr uint32_t kQps = 32;

    explicit ControlConstants(const SAvcKernelPicture& picture) {
        // The option bits of the picture's control word, in the kernel's order.
        constexpr uint32_t kOptionBits[] = {2, 6, 3, 4, 5};
        const SAvcPictureParameters& parameters = picture.parameters;
        const uint32_t qp = parameters.qp;
        Set(kSliceRowsMinusOne, picture.encoded.sliceRows - 1);
        Set(kRowsMinusOne, picture.grid.rows - 1);
        Set(kColumns, picture.grid.columns);
        Set(kIsBottomField, picture.common.IsBottomField());
        Set(kIsField, picture.common.IsField());
        Set(kType, uint32_t(picture.type) - 1);
        Set(kLowerQps, 0x00FFFEFD);
        Set(kHigherQps, 0x04030201);
        for (uint32_t option = 0; option < std::size(kOptionBits); ++option)
            Set(Option(option), parameters.control >> kOptionBits[option] & 1);
        Set(kVerticalRange, picture.GetVerticalRange());
        if (picture.IsB())
            Set(kDistScaleFactor, picture.GetDistScaleFactor());
        Set(kStructureCodes, picture.common.IsField() ? 0x05040100 : 0x04040100);
        SetBytes(kQps, std::array{qp, GetAvcChromaQp(qp, parameters.chromaQpOffset),
                           GetAvcChromaQp(qp, parameters.secondChromaQpOffset)});
    }
};

void RewriteDescriptors(const CHeapAccess& heap, const CKernelBinary& binary) {
    for (uint32_t kernel = 0; kernel < std::max(binary.GetCount(), kKernelCount); ++kernel) {
        EncodeDescriptor descriptor = heap.GetDescriptor(kernel);
        if (kernel < kKernelCount)
            descriptor.Set(descriptor.kKernel, binary.GetOffset(kernel));
        descriptor.Set(descriptor.kSamplers, EncodeHeap::SearchTable(0));
        descriptor.Set(descriptor.kSamplerGroups, 4);
        descriptor.Set(descriptor.kBindingTable, 0);
        descriptor.Set(descriptor.kPrefetchedSurfaces, kLargestTable);
        descriptor.Set(descriptor.kConstantLength, 1);
        heap.PutDescriptor(kernel, descriptor);
    }
}

} // namespace

bool CCallerControlStage::CreateList(SList& list, SBlockGrid grid) const {
    const uint32_t partCount = stage_.GetSetup().partCount;
    const uint32_t size = GetObjectListSize(grid, partCount) + GetBatchPadding(stage_.GetDevice());
    return list.objects.CreateBuffer(stage_.GetDevice(), size) >= 0 &&
           list.parts.Allocate(partCount);
}

HRESULT CCallerControlStage::SwitchOn() {
    if (isOn_)
        return S_OK;
    CKernelTable table;
    if (!table.Open(stage_.GetCaps().kernelTable, EKernelTableKind::Plain))
        return E_FAIL;
    CKernelBinary binary;
    if (const HRESULT result = binary.Load(stage_.GetDevice(),
            table.GetKernel(stage_.GetCaps().IsVorn6() ? 1 : 0), AvcKernel::kCount, kKernelCount);
        result < 0)
        return result;
    const SBlockGrid frame = stage_.GetLargestFrame();
    if (!CreateList(lists_[0], frame) || !CreateList(lists_[1], frame.GetField()) ||
        !stage_.heaps.WriteEach([&](const CHeapAccess& heap) { RewriteDescriptors(heap, binary); }))
        return E_OUTOFMEMORY;
    stage_.binary = std::move(binary);
    isOn_ = true;
    return S_OK;
}

// The caller's input for a field may have the size of a frame's, so only the field's blocks count.
SObjectListShape CCallerControlStage::GetShape(const SAvcKernelPicture& picture) const {
    const SCallerControl& control = picture.common.control;
    const uint32_t columns = picture.grid.columns;
    const uint32_t count = std::min(control.macroblockCount, picture.grid.GetCount());
    return {.grid = {columns, (count + columns - 1) / columns},
        .order = EBlockOrder::Wavefront26,
        .scoreboardMask = ScoreboardMask::kWholeNeighbourhood,
        .usesScoreboard = stage_.GetSetup().settings.usesScoreboard,
        .recordSize = kControlInputSize,
        .firstBlock = stage_.GetSetup().comesInParts ? control.inputOffset / kControlInputSize : 0,
        .blockLimit = count};
}

HRESULT CCallerControlStage::Check(const SAvcKernelPicture& picture) const {
    const SEncoderSetup& setup = stage_.GetSetup();
    const SCallerControl& control = picture.common.control;
    const SObjectListShape shape = GetShape(picture);
    const uint32_t total = picture.grid.GetCount();
    const uint32_t end = shape.firstBlock + shape.blockLimit;
    // Rate control is refused: the other kernels are gone, its own too.
    if (picture.encoded.controlsRate || shape.blockLimit == 0 ||
        control.macroblockCount > picture.frame.GetCount() || end > total ||
        shape.firstBlock % picture.grid.columns != 0 ||
        (setup.comesInParts && control.part >= lists_[0].parts.size()))
        return E_INVALIDARG;
    if (!control.input.GetAllocationHandle() || !control.output.GetAllocationHandle() ||
        control.input.GetSize() < end * kControlInputSize ||
        control.output.GetSize() < (setup.comesInParts ? total : end) * kControlOutputSize)
        return E_INVALIDARG;
    const uint32_t describedSize =
        control.macroblockCount * (kMacroblockCodeSize + kMacroblockVectorsSize);
    if (!setup.comesInParts && control.macroblockCount > total &&
        control.statedDataSize < describedSize)
        return E_OUTOFMEMORY;
    return S_OK;
}

// A part's objects stand behind the room for the objects of all parts before it, and for the batch
// end that each of those has.
std::optional<SGpuPlace> CCallerControlStage::BuildObjects(const SAvcKernelPicture& picture) {
    SList& list = lists_[picture.common.IsField()];
    const uint32_t number = stage_.GetSetup().comesInParts ? picture.common.control.part : 0;
    const SObjectListShape shape = GetShape(picture);
    SPart& part = list.parts[number];
    if (part.end != 0 && part.shape == shape)
        return SGpuPlace{list.objects, part.begin};

    const CResourceLock lock(list.objects, 0);
    const uint32_t begin = shape.firstBlock * BlockObject::kSize + number * EndBatch::kBytes;
    CCommandWriter batch(lock.GetBytes(), begin);
    sorter_.WriteObjects(batch, shape);
    if (!batch.Write(EndBatch()))
        return std::nullopt;
    for (SPart& other : list.parts) {
        if (other.begin < batch.GetOffset() && begin < other.end)
            other.end = 0;
    }
    part = {shape, begin, batch.GetOffset()};
    return SGpuPlace{list.objects, begin};
}

bool CCallerControlStage::PutConstants(const SAvcKernelPicture& picture) const {
    const CHeapAccess heap(stage_.heaps.GetCurrent());
    if (!heap)
        return false;
    const std::span tables = std::as_bytes(picture.common.control.tables);
    heap.Put(EncodeHeap::kMacroblockConstants, ControlConstants(picture));
    heap.PutBytes(EncodeHeap::SearchTable(0),
        tables.first(std::min<size_t>(tables.size(), EncodeHeap::kSearchTableSize)));
    return true;
}

CSurfaceRecords CCallerControlStage::SetupSurfaces(const SAvcKernelPicture& picture) const {
    using enum EKernelAccess;
    const SEncodePicture& common = picture.common;
    const uint32_t pairCount = std::clamp<uint32_t>(picture.sequence.referenceCount, 1, kMostPairs);
    const uint32_t count =
        stage_.GetSetup().comesInParts ? picture.grid.GetCount() : GetShape(picture).blockLimit;
    const uint32_t vectorSize = count * kMacroblockVectorsSize / 4;
    const SPictureView source = GetPictureView(common);

    CSurfaceRecords surfaces = stage_.NewSurfaces({0, 0, kFirstPair + pairCount * kPairEntryCount});
    surfaces.BindWords(kCode, common.macroblockData, picture.encoded.codeOffset,
        count * kMacroblockCodeSize / 4, Write);
    surfaces.BindBytes(kResults, common.control.output, 0, count * kControlOutputSize, Write);
    surfaces.BindWords(kVectors, common.macroblockData,
        picture.encoded.GetVectorOffset(common.IsBottomField()), vectorSize, Write);
    surfaces.BindLuma(kSourceLuma, common.source, source);
    surfaces.BindChroma(kSourceChroma, common.source, source);
    for (uint32_t pair = 0; pair < pairCount; ++pair) {
        const uint32_t first = kFirstPair + pair * kPairEntryCount;
        surfaces.BindForSearch(first + kSearchedSource, common.source, source);
        for (const uint32_t list : {0, 1}) {
            const SSearchedReference reference = picture.GetReference(list, pair);
            if (!reference.picture)
                continue;
            SPictureView view = picture.GetReferenceView(reference);
            view.isCached = false;
            surfaces.BindForSearch(
                first + kSearchedReferences + list, reference.picture->searched, view);
            surfaces.BindWords(first + kReferenceVectors + list, reference.picture->macroblockData,
                picture.encoded.GetVectorOffset(reference.isBottomField), vectorSize, Read);
        }
    }
    return surfaces;
}

HRESULT CCallerControlStage::Run(const SAvcKernelPicture& picture) {
    const std::optional<SGpuPlace> objects = BuildObjects(picture);
    if (!objects || !PutConstants(picture))
        return E_OUTOFMEMORY;
    if (const HRESULT result = stage_.WaitForPacking(picture.common); result < 0)
        return result;
    return stage_.SubmitKernelBatch(EEncodeStage::Macroblocks, picture.type,
        {.kernel = picture.GetKernelOfType(),
            .constants = {EncodeHeap::kMacroblockConstants, kKernelRegisterSize},
            .frontEnd = MakeAvcFrontEnd(stage_),
            .surfaces = SetupSurfaces(picture),
            .threads = *objects,
            .progress = stage_.GetProgress(),
            .indirectData = picture.common.control.input});
}

} // namespace Media
