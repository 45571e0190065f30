// The query types that the front end knows: what each asks of the hardware layer, and how its
// answer is laid out for the application.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/processors/query/query_types.h"

namespace D3d {

struct SQueryKind {
    enum : uint32_t {
        kHasBegin = 0x1,
        // Whether the query has an end; without one its answer is always the same.
        kHasEnd = 0x2,
        // Draws must be counted for as long as the query exists.
        kCountsDraws = 0x4,
        // The query is only for a process that may be measured.
        kNeedsInstrumentation = 0x8,
    };

    // A D3DDDIQUERYTYPE, or the four characters of a performance tool's query, which the tools
    // spell in two ways.
    uint32_t type;
    uint32_t twin;
    Dovr3D::EQueryType hardwareType;
    uint32_t traits;
    uint32_t dataSize;
    // Writes dataSize bytes of answer, at any address.
    void (*deliver)(const Dovr3D::UQueryResult& result, void* data);
};

// Null for a query type that is not offered.
const SQueryKind* FindQueryKind(uint32_t type);
// A resource whose format is a tool's query type stands for such a query.
bool IsQueryFormat(uint32_t format);
// For a tool's query, the one of its two spellings that is in the adapter's table; any other format
// as it is.
uint32_t GetReportedFormat(uint32_t format);

} // namespace D3d
