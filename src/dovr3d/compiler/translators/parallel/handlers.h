// What the opcodes of the vertex side do. A handler translates one
// instruction; one that serves several opcodes is told by the table in handlers.cpp which low-level
// operation is meant.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVectorTranslation;

// Finds the handler and calls it; result 2 for an opcode that the generation lacks.
void TranslateOperation(CVectorTranslation& t);

namespace VectorHandlers {

using FHandler = void(CVectorTranslation& t, EParallelOpcode operation);

// moves_and_selects.cpp
FHandler TranslateMove, TranslateComponentMove, TranslateSign, TranslateClamp,
    TranslateConditionalSelect, TranslateCompareSelect, TranslateConditionalSwap,
    TranslateComparison;

// arithmetic.cpp
FHandler TranslateDirectly, TranslateNegation, TranslateFraction, TranslateWithRoundingMode,
    TranslateTwoResults, TranslateSignedBitFieldExtract, TranslateMaskedByteDifferenceSum,
    TranslateCrossProduct, TranslateDotProduct2, TranslateHomogeneousDotProduct, TranslateNormalize;

// math_functions.cpp
FHandler TranslateExponential, TranslateLogarithm, TranslatePower, TranslateTangent,
    TranslateSinCosPair, TranslateSinCos, TranslateSinCosVector, TranslateInverseTrigonometric,
    TranslateIntegerDivide;

// flow_control.cpp
FHandler TranslateFlowControl;

// doubles.cpp
FHandler TranslateDoubleConditionalMove, TranslateDoubleToSingle, TranslateDoubleCompare,
    TranslateDoubleDivideOrReciprocal;

// sampling.cpp
FHandler TranslateSample, TranslateGradientSample, TranslateGradientCompareSample;

// resource_queries.cpp
FHandler TranslateResourceInfo, TranslateBufferInfo, TranslateSampleCount, TranslateSamplePosition,
    TranslateBufferLoad;

} // namespace VectorHandlers

} // namespace Dovr3D
