#include "media/vp/passes/kernel_loader.h"

#include <algorithm>
#include <cstring>

namespace Media {

namespace {

using V6HDL::Field;
using Layout = V6HDL::Vorn5::MediaDescriptor;

constexpr uint32_t kInstructionSize = 16;
constexpr uint32_t kRecipeKernel = CKernelTable::kPackedKernelCount - 1;
// Where descriptors have the constants' length from generation 6 on.
constexpr Field<> kLaterConstantLength{4, 31, 16};

template <class Value>
Value Read(std::span<const uint8_t> bytes, size_t offset) {
    Value value;
    std::memcpy(&value, &bytes[offset], sizeof value);
    return value;
}

void FillDescriptors(const VpKernelEntry& kernel, VpSlotStateBuffer& slot) {
    const bool isAssembled = kernel.loader == EKernelLoader::Assembled;
    const bool usesAllSets = isAssembled && kernel.group == EKernelGroup::DndiSampler;
    for (uint32_t set = 0; set < (usesAllSets ? slot.kSetCount : 1); ++set) {
        VpSlotStateBuffer::Descriptor& descriptor = slot.descriptors[set] = {};
        descriptor.Set(Layout::kKernel, kSlotKernelOffset);
        descriptor.Set(Layout::kRegisterBlocks, kernel.registerBlocks);
        descriptor.Set(Layout::kConstantLength, kernel.constantRegisters);
        descriptor.Set(Layout::kSamplers, kSlotSamplersOffset + set * sizeof(VpSamplerSet));
        if (isAssembled)
            descriptor.Set(kLaterConstantLength, kernel.constantRegisters);
    }
}

} // namespace

bool CodecHal_ApplyVpKernelPatches(
    std::span<uint8_t> code, std::span<const uint8_t> patches, uint32_t jump, uint32_t unit) {
    for (size_t at = 0; at + sizeof(VpKernelPatch) <= patches.size(); at += sizeof(VpKernelPatch)) {
        const auto patch = Read<VpKernelPatch>(patches, at);
        const uint32_t low = patch.firstBit % 32;
        const size_t offset = patch.firstBit / 32 * sizeof(uint32_t);
        if (patch.width == 0 || patch.width > 32 - low || offset + sizeof(uint32_t) > code.size())
            return false;
        auto word = Read<V6HDL::Record<1>>(code, offset);
        if (jump)
            word.words[0] = -(patch.value + jump) * unit;
        else
            word.Set(Field<>{0, low + patch.width - 1, low}, patch.value);
        std::memcpy(&code[offset], &word, sizeof word);
    }
    return true;
}

bool CPassKernelLoader::Open(
    EKernelTableIndex index, const VpKernelList& kernels, uint32_t jumpScale) {
    jumpScale_ = jumpScale;
    // Generation 7.5 jumps by bytes. Its pieces are older, and count jumps in half instructions.
    jumpUnit_ = index == EKernelTableIndex::Vorn7_5 ? kInstructionSize / 2 : 1;
    return wholeKernels_.Open(index, EKernelTableKind::Plain) &&
           pieces_.Open(index, EKernelTableKind::Packed) &&
           std::ranges::none_of(kernels.rows, [&](const VpKernelEntry& kernel) {
               return kernel.IsValid() && kernel.loader == EKernelLoader::Whole &&
                      wholeKernels_.GetKernel(kernel.fileIndex).empty();
           });
}

uint32_t CPassKernelLoader::LoadVpKernel(
    const VpKernelEntry& kernel, VpSlotStateBuffer& slot, std::span<uint8_t> code) const {
    const uint32_t size = kernel.loader == EKernelLoader::Whole ? LoadWhole(kernel, code)
                                                                : LoadAssembled(kernel, code);
    if (size)
        FillDescriptors(kernel, slot);
    return size;
}

uint32_t CPassKernelLoader::LoadWhole(const VpKernelEntry& kernel, std::span<uint8_t> code) const {
    const std::span source = wholeKernels_.GetKernel(kernel.fileIndex);
    if (source.size() > code.size())
        return 0;
    std::ranges::copy(source, code.begin());
    return source.size();
}

uint32_t CPassKernelLoader::LoadAssembled(
    const VpKernelEntry& kernel, std::span<uint8_t> code) const {
    const std::span recipes = pieces_.GetKernel(kRecipeKernel);
    const size_t nameSize = std::strlen(kernel.name) + 1;
    for (size_t at = 0; at + sizeof(VpKernelRecipe) <= recipes.size();
         at += sizeof(VpKernelRecipe)) {
        if (std::memcmp(&recipes[at], kernel.name, nameSize) == 0)
            return CopyPieces(Read<VpKernelRecipe>(recipes, at), code);
    }
    return 0;
}

// A loop ends with the piece before one without patches, and with the last piece: their patches
// jump back.
uint32_t CPassKernelLoader::CopyPieces(
    const VpKernelRecipe& recipe, std::span<uint8_t> code) const {
    const auto end = std::ranges::find_if(recipe.pieces, [](auto piece) { return piece.code < 0; });
    uint32_t written = 0;
    uint32_t blockStart = 0;
    uint32_t jump = 0;
    for (auto piece = recipe.pieces; piece != end; ++piece) {
        if (piece + 1 == end || piece[1].patches == recipe.kNoPatches)
            jump = (written - blockStart) / kInstructionSize * jumpScale_;
        const std::span source = pieces_.GetKernel(piece->code);
        if (source.size() < kKernelTrailerSize || source.size() > code.size() - written)
            return 0;
        const std::span copy = code.subspan(written, source.size() - kKernelTrailerSize);
        std::ranges::copy(source.first(copy.size()), copy.begin());
        if (piece->patches > recipe.kNoPatches &&
            (piece->patches >= kRecipeKernel ||
                !CodecHal_ApplyVpKernelPatches(
                    copy, pieces_.GetKernel(piece->patches), jump, jumpUnit_)))
            return 0;
        written += copy.size();
        if (piece->patches == recipe.kEndsBlock)
            blockStart = written;
    }
    if (written == 0)
        return 0;
    std::ranges::fill(code.subspan(written, kKernelTrailerSize), 0);
    return written + kKernelTrailerSize;
}

} // namespace Media
