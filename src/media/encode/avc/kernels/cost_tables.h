// The fixed tables of the AVC kernels: where they search, and what a skipped macroblock may cost.
#pragma once

#include <array>
#include <cstdint>

#include "media/encode/encode_picture.h"

namespace Media {

class CHeapAccess;

// Loads three tables for each kernel mode: those of I, P and B pictures.
void LoadCostTables(const CHeapAccess& heap);

// What a skipped macroblock may cost, by half the QP.
using SSkipCosts = std::array<uint8_t, 26>;
// The last two are for kernels that choose each macroblock's QP.
enum class ESkipCosts { OfPicture, OfMacroblocks, OfMacroblocksVariant };
// The costs of P or B pictures.
const SSkipCosts& GetSkipCosts(bool isVorn6, EPictureType type, ESkipCosts kind);

// Generation 7.5 has the weight of a bit and the search path among its constants. The weight, for P
// or B pictures, rises with the QP as what a skipped macroblock may cost.
uint32_t GetLambda(EPictureType type, uint32_t qp);
const std::array<uint32_t, 16>& GetSearchPath(bool isExhaustive);

} // namespace Media
