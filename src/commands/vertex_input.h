// The commands that say where vertices and indices come from.
#pragma once

#include "commands/field.h"

namespace V6HDL {

struct CountVertexFetch : PipelineCommand<0x680B, 1> {
    static constexpr Flag kStatistics{0, 0};
};

// Describes one vertex buffer. The command BindVertexBuffers is a header and one such record for
// each buffer that changes.
struct VertexBuffer : Record<4> {
    static constexpr Field<> kNumber{0, 31, 26};
    static constexpr Flag kPerInstance{0, 20};
    // Says that the record has an address. Exists from generation 7 on.
    static constexpr Flag kAddressGiven{0, 14};
    static constexpr Flag kNull{0, 13};
    static constexpr Flag kRefetch{0, 12};
    static constexpr Field<> kStride{0, 11, 0};
    static constexpr Word<> kStart{1};
    static constexpr Word<> kLastByte{2};
    static constexpr Word<> kStepRate{3};
};

constexpr uint32_t BindVertexBuffersHeader(uint32_t bufferCount) {
    return HeaderWord(0x7808 << 16, 1 + bufferCount * VertexBuffer::kWordCount);
}

// What one component of a vertex element receives.
enum class EComponent : uint32_t {
    Nothing = 0,
    Source = 1,
    Zero = 2,
    One = 3,
    VertexIndex = 5,
    InstanceIndex = 6,
};

// Describes one element of a vertex. The command SetVertexLayout is a header and at least one such
// record.
struct VertexElement : Record<2> {
    static constexpr Field<> kBuffer{0, 31, 26};
    static constexpr Flag kValid{0, 25};
    static constexpr Field<> kFormat{0, 24, 16};
    static constexpr Flag kEdgeFlag{0, 15};
    static constexpr Field<> kOffset{0, 10, 0};
    static constexpr Field<EComponent> Component(uint32_t index) {
        return {1, 30 - 4 * index, 28 - 4 * index};
    }
};

constexpr uint32_t SetVertexLayoutHeader(uint32_t elementCount) {
    return HeaderWord(0x7809 << 16, 1 + elementCount * VertexElement::kWordCount);
}

enum class EIndexSize : uint32_t { Bits8, Bits16, Bits32 };

struct BindIndexBuffer : PipelineCommand<0x780A, 3> {
    static constexpr Flag kCutIndex{0, 10};
    static constexpr Field<EIndexSize> kIndexSize{0, 9, 8};
    static constexpr Word<> kStart{1};
    static constexpr Word<> kLastByte{2};
};

} // namespace V6HDL
