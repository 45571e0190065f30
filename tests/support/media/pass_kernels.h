// Kernel tables for the render passes of a video-process device. Each kernel is linked from two
// pieces, which together spell its row.
#pragma once

#include <cstring>
#include <string_view>
#include <vector>

#include "media/vp/passes/kernel_loader.h"
#include "simulator/media/media_engine.h"
#include "support/media/media_test.h"

// Without the trailer that each piece has in the table.
inline constexpr uint32_t kPassPieceBytes = 8;
// Two piece numbers spell a row, so rows up to 128 * 128 - 1 = 16383 can be told apart, and each
// number fits in a byte.
inline constexpr uint32_t kPassPieceCount = 128;

// The recipes take the last place.
inline std::vector<uint8_t> MakePackedTable(
    std::vector<std::vector<uint8_t>> pieces, std::span<const Media::VpKernelRecipe> recipes) {
    const auto* recipeBytes = reinterpret_cast<const uint8_t*>(recipes.data());
    // Numbers without a piece become empty ones. The last place is then overwritten, so a piece
    // passed there would be lost.
    pieces.resize(Media::CKernelTable::kPackedKernelCount);
    pieces.back().assign(recipeBytes, recipeBytes + recipes.size_bytes());
    const size_t start = (pieces.size() + 1) * sizeof(uint32_t);
    std::vector<uint8_t> table(start);
    for (size_t number = 0; number < pieces.size(); ++number) {
        table.insert(table.end(), pieces[number].begin(), pieces[number].end());
        // The end of this piece is the start of the next; an empty piece repeats the offset before
        // it.
        const uint32_t end = table.size() - start;
        std::memcpy(&table[(number + 1) * sizeof end], &end, sizeof end);
    }
    return table;
}

inline std::vector<uint8_t> MakePassKernels(Media::EKernelTableIndex index) {
    std::vector<std::vector<uint8_t>> pieces;
    for (uint32_t number = 0; number < kPassPieceCount; ++number)
        pieces.emplace_back(kPassPieceBytes + Media::kKernelTrailerSize, number);
    std::vector<Media::VpKernelRecipe> recipes;
    for (const Media::VpKernelEntry& kernel : Media::MediaOs_GetKernelList(index).rows) {
        // Skipped rows leave no gap, so a recipe's position is not its row; the row is found in
        // its pieces.
        if (!kernel.IsValid())
            continue;
        Media::VpKernelRecipe& recipe = recipes.emplace_back();
        std::strcpy(recipe.name, kernel.name);
        // Row 300 becomes pieces 2 and 44, and GetPassKernelName gets it back as 2 * 128 + 44.
        recipe.pieces[0].code = kernel.id / kPassPieceCount;
        recipe.pieces[1].code = kernel.id % kPassPieceCount;
    }
    return MakePackedTable(pieces, recipes);
}

// For every generation, in place of what PutKernelTables puts.
inline void PutPassKernels() {
    struct CDisk : MediaTest {
        using MediaTest::PutKernelTables;
        using MediaTest::PutSystemFile;
    };
    // Has to come first, since it writes packed tables too and would replace the ones below. The
    // plain tables stay as it made them.
    CDisk::PutKernelTables();
    for (uint32_t number = 0; number <= uint32_t(Media::EKernelTableIndex::Vorn6); ++number) {
        const Media::EKernelTableIndex index{number};
        CDisk::PutSystemFile(
            Media::CKernelTable::GetFileName(index, Media::EKernelTableKind::Packed),
            MakePassKernels(index));
    }
}

inline std::string_view GetPassKernelName(const sim::SMediaDispatch& dispatch,
    Media::EKernelTableIndex index = Media::EKernelTableIndex::Vorn6) {
    // Linking drops the trailer of the first piece, so the second begins right at kPassPieceBytes.
    // One byte of each is enough, as a piece repeats its number. The index must be that of the
    // table the kernel came from, or the row leads to another name.
    const uint32_t row = dispatch.kernel[0] * kPassPieceCount + dispatch.kernel[kPassPieceBytes];
    const Media::VpKernelEntry* kernel = Media::MediaOs_GetKernelList(index).Find(row);
    return kernel ? kernel->name : "no kernel";
}
