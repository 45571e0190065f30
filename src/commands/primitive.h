// The command that draws.
#pragma once

#include "commands/field.h"

namespace V6HDL {

// The command that draws has seven words on every generation. The two layouts below tell where its
// fields lie.
struct S3DPrimitive : Record<7> {};
static_assert(sizeof(S3DPrimitive) == 28);

struct SPrimitiveLayout {
    uint32_t header;
    Field<> topology;
    Flag indexed;
    Flag countFromStreamOutput;
    Word<> vertexCount;
    Word<> startVertex;
    Word<> instanceCount;
    Word<> startInstance;
    Word<> baseVertex;
};

namespace Vorn6 {

// On generation 6 the command has six words, and the seventh is an idle one.
inline constexpr SPrimitiveLayout kPrimitiveLayout{
    .header = HeaderWord(0x7B00 << 16, 6),
    .topology = {0, 14, 10},
    .indexed = {0, 15},
    .countFromStreamOutput = {0, 9},
    .vertexCount = Word<>{1},
    .startVertex = Word<>{2},
    .instanceCount = Word<>{3},
    .startInstance = Word<>{4},
    .baseVertex = Word<>{5},
};

} // namespace Vorn6

namespace Vorn7 {

inline constexpr SPrimitiveLayout kPrimitiveLayout{
    .header = HeaderWord(0x7B00 << 16, 7),
    .topology = {1, 5, 0},
    .indexed = {1, 8},
    .countFromStreamOutput = {1, 9},
    .vertexCount = Word<>{2},
    .startVertex = Word<>{3},
    .instanceCount = Word<>{4},
    .startInstance = Word<>{5},
    .baseVertex = Word<>{6},
};
inline constexpr Flag kPrimitiveFromRegisters{0, 10};
inline constexpr Flag kPrimitivePredicated{0, 8};

} // namespace Vorn7

} // namespace V6HDL
