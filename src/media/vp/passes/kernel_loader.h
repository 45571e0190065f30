// Puts the code of a render pass's kernel into its slot: as it stands in the plain table, or linked
// from the pieces of the packed one. Nothing in either file is trusted to fit.
#pragma once

#include <cstdint>
#include <span>

#include "media/os/kernel_table.h"
#include "media/vp/passes/kernel_rows.h"
#include "media/vp/process/slot_state.h"

namespace Media {

// Tells how a kernel is linked from pieces. The last kernel of the packed table is a row of these
// records.
struct VpKernelRecipe {
    // Values of SPiece::patches that stand in place of a list of patches.
    static constexpr uint32_t kEndsBlock = 0; // the next piece begins a loop
    static constexpr uint32_t kNoPatches = 1;

    struct SPiece {
        int32_t code = -1; // negative behind the last piece
        uint32_t patches = kEndsBlock;
    };

    char name[64] = {};
    SPiece pieces[16];
};
static_assert(sizeof(VpKernelRecipe) == 192);

struct VpKernelPatch {
    uint32_t firstBit; // from the start of the piece
    uint32_t width;
    uint32_t value;
};
static_assert(sizeof(VpKernelPatch) == 12);

// Each piece ends with so many bytes that are no code, and so does a linked kernel.
inline constexpr uint32_t kKernelTrailerSize = 128;

// Applies patches to a kernel's code. Without a jump, a patch sets some bits. With a jump, it gets
// a whole word: the distance back, -(value + jump), times `unit`, which the GPU counts in. False
// for a field outside the code or across two words.
bool CodecHal_ApplyVpKernelPatches(
    std::span<uint8_t> code, std::span<const uint8_t> patches, uint32_t jump, uint32_t unit = 1);

class CPassKernelLoader {
public:
    // False when a table is missing or refused, or lacks a whole kernel of the list.
    bool Open(EKernelTableIndex index, const VpKernelList& kernels, uint32_t jumpScale);

    // Answers how many bytes it has written, or 0. Fills the slot's descriptors.
    uint32_t LoadVpKernel(
        const VpKernelEntry& kernel, VpSlotStateBuffer& slot, std::span<uint8_t> code) const;

private:
    uint32_t LoadWhole(const VpKernelEntry& kernel, std::span<uint8_t> code) const;
    uint32_t LoadAssembled(const VpKernelEntry& kernel, std::span<uint8_t> code) const;
    uint32_t CopyPieces(const VpKernelRecipe& recipe, std::span<uint8_t> code) const;

    CKernelTable wholeKernels_;
    CKernelTable pieces_;
    uint32_t jumpScale_ = 1;
    uint32_t jumpUnit_ = 1;
};

} // namespace Media
