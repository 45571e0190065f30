/*
 * Describes each offered query type by one row: the hardware query behind it, its traits, the size
 * of its answer and the function that writes it. CQuery finds its row through FindQueryKind and
 * later calls the row's deliver function. The public types and those of performance tools have
 * separate tables, because only the latter can also be the format of a resource. Tools' counters
 * are rearranged by lists of runs before they are copied out.
 */
#include "d3d9/queries/query_kinds.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "platform/d3dddi_caps.h"
#include "platform/d3dddi_state.h"
#include "services/instrumentation_escapes.h"

namespace D3d {

namespace {

using Dovr3D::UQueryResult;
using enum Dovr3D::EQueryType;

template <class Value>
void Put(void* data, const Value& value) {
    // Copies bytes, because the caller's address need not be aligned for the type.
    std::memcpy(data, &value, sizeof value);
}

// The hardware layer's answer begins with what the application wants.
template <uint32_t kSize>
void DeliverStart(const UQueryResult& result, void* data) {
    std::memcpy(data, &result, kSize);
}

// The answer is constant, so this type needs neither a beginning nor an end.
void DeliverVertexCache(const UQueryResult&, void* data) {
    Put(data, D3DDEVINFO_VCACHE{FourCc("CACH"), 1, 32, 16});
}

void DeliverCompletion(const UQueryResult& result, void* data) {
    // BOOL is named to fix the size at the 4 bytes of the table's row, whatever the type of the
    // field.
    Put<BOOL>(data, result.isComplete);
}

void DeliverDisjoint(const UQueryResult& result, void* data) {
    Put<BOOL>(data, result.rate.isDisjoint != 0);
}

// A run of values that go to another place, as the tools expect the counters in an order of their
// own. What no run names is 0.
struct SRun {
    // Indices of 64-bit counters, not bytes: {1, 2, 27} fills places 1 to 27 from counters 2 to
    // 28.
    uint32_t to;
    uint32_t from;
    uint32_t count;
};

// Ends at place 66, as 64 + 3 = 67 counters. Place 45 is in no run.
constexpr SRun kVorn7Order[] = {{0, 0, 1}, {1, 2, 27}, {28, 34, 5}, {33, 29, 5}, {38, 39, 4},
    {42, 1, 1}, {43, 43, 2}, {46, 48, 16}, {62, 46, 2}, {64, 64, 3}};
// Leaves places 18 to 21 and 26 at 0, and ends at 30 + 18 = 48.
constexpr SRun kVorn6Order[] = {{0, 0, 1}, {1, 2, 12}, {13, 17, 5}, {22, 14, 1}, {23, 22, 3},
    {27, 1, 1}, {28, 15, 2}, {30, 25, 18}};
// Leaves out places 0, 30 and 31, which DeliverLegacyCounters fills in itself.
constexpr SRun kLegacyOrder[] = {{1, 12, 12}, {13, 25, 3}, {16, 2, 4}, {20, 28, 2}, {22, 6, 2},
    {24, 24, 1}, {25, 11, 1}, {26, 30, 1}, {27, 10, 1}, {28, 8, 2}};

// Nothing checks the bounds here: in each run, to + count must not exceed kCount. The size of the
// array times 8 is the dataSize of the rows that use it, as 67 * 8 = 536.
template <size_t kCount>
std::array<uint64_t, kCount> Reorder(const UQueryResult& result, std::span<const SRun> order) {
    std::array<uint64_t, kCount> values{};
    for (const SRun& run : order)
        std::copy_n(&result.counters[run.from], run.count, &values[run.to]);
    return values;
}

void DeliverVorn7Counters(const UQueryResult& result, void* data) {
    Put(data, Reorder<67>(result, kVorn7Order));
}

void DeliverVorn6Counters(const UQueryResult& result, void* data) {
    Put(data, Reorder<48>(result, kVorn6Order));
}

// Hardware before generation 6 answers two times in place of the one between them.
void DeliverLegacyCounters(const UQueryResult& result, void* data) {
    auto values = Reorder<32>(result, kLegacyOrder);
    const uint64_t begin = result.counters[0];
    const uint64_t end = result.counters[1];
    uint32_t rate = 0;
    // Must come before values[30] is put together, which needs the rate.
    FillCounterSetFrequencyFields(begin, end, rate, values[31]);
    values[0] = end - begin;
    // The rate takes the upper half and the counter the lower. The cast drops the counter's higher
    // bits, which would otherwise mix with the rate: rate 2 and counter 0x100000005 give
    // 0x200000005.
    values[30] = uint64_t{rate} << 32 | static_cast<uint32_t>(result.counters[31]);
    Put(data, values);
}

// For these types CQuery::Begin does nothing, and End alone submits work.
constexpr uint32_t kMoment = SQueryKind::kHasEnd;
constexpr uint32_t kInterval = SQueryKind::kHasBegin | SQueryKind::kHasEnd;
constexpr uint32_t kCounting = kInterval | SQueryKind::kCountsDraws;
constexpr uint32_t kMeasuring = kInterval | SQueryKind::kNeedsInstrumentation;

// The twin is 0 here and is not searched. The last two rows read different parts of the same
// hardware answer: whether the clock was disjoint, and the 8 bytes at its start.
constexpr SQueryKind kPublicKinds[] = {
    {D3DDDIQUERYTYPE_VCACHE, 0, Event, 0, sizeof(D3DDEVINFO_VCACHE), DeliverVertexCache},
    {D3DDDIQUERYTYPE_EVENT, 0, Event, kMoment, 4, DeliverCompletion},
    {D3DDDIQUERYTYPE_OCCLUSION, 0, Occlusion, kCounting, 4, DeliverStart<4>},
    {D3DDDIQUERYTYPE_TIMESTAMP, 0, Timestamp, kMoment, 8, DeliverStart<8>},
    {D3DDDIQUERYTYPE_TIMESTAMPDISJOINT, 0, TimestampDisjoint, kInterval, 4, DeliverDisjoint},
    {D3DDDIQUERYTYPE_TIMESTAMPFREQ, 0, TimestampDisjoint, kMoment, 8, DeliverStart<8>},
};

// The first spelling is the one that GetReportedFormat gives back. The rows that add 1 to 3 to a
// counter type share the layout of the base type, but do not ask for instrumentation.
constexpr SQueryKind kToolKinds[] = {
    {FourCc("KVXP"), FourCc("QMXP"), PipelineStatistics, kCounting, 64, DeliverStart<64>},
    {FourCc("KVXI"), FourCc("QMXI"), LegacyCounters, kMeasuring, 256, DeliverLegacyCounters},
    {FourCc("KVXG"), FourCc("QMXG"), Vorn6Counters, kMeasuring, 384, DeliverVorn6Counters},
    {FourCc("KX01"), FourCc("KV01"), Vorn6Counters + 1, kInterval, 384, DeliverVorn6Counters},
    {FourCc("KX02"), FourCc("KV02"), Vorn6Counters + 2, kInterval, 384, DeliverVorn6Counters},
    {FourCc("KX03"), FourCc("KV03"), Vorn6Counters + 3, kInterval, 384, DeliverVorn6Counters},
    {FourCc("KVXV"), FourCc("QMXV"), Vorn7Counters, kMeasuring, 536, DeliverVorn7Counters},
    {FourCc("QW01"), FourCc("HL01"), Vorn7Counters + 1, kInterval, 536, DeliverVorn7Counters},
    {FourCc("QW02"), FourCc("HL02"), Vorn7Counters + 2, kInterval, 536, DeliverVorn7Counters},
    {FourCc("QW03"), FourCc("HL03"), Vorn7Counters + 3, kInterval, 536, DeliverVorn7Counters},
    {FourCc("KXKI"), FourCc("KVKI"), KernelTrace, kInterval, 24, DeliverStart<20>},
    {FourCc("KXOC"), FourCc("KVOC"), Vorn6Overrides, kInterval, 64, DeliverStart<64>},
    {FourCc("QWOC"), FourCc("HLOC"), Vorn7Overrides, kInterval, 64, DeliverStart<64>},
};

const SQueryKind* FindToolKind(uint32_t type) {
    const SQueryKind* found = std::ranges::find_if(
        kToolKinds, [&](const SQueryKind& kind) { return type == kind.type || type == kind.twin; });
    return found != std::end(kToolKinds) ? found : nullptr;
}

} // namespace

// Public types are searched first; only a type not found there is compared with both spellings of
// the tools' queries.
const SQueryKind* FindQueryKind(uint32_t type) {
    const SQueryKind* found = std::ranges::find(kPublicKinds, type, &SQueryKind::type);
    return found != std::end(kPublicKinds) ? found : FindToolKind(type);
}

bool IsQueryFormat(uint32_t format) {
    return FindToolKind(format);
}

// Both QMXP and KVXP give KVXP.
uint32_t GetReportedFormat(uint32_t format) {
    const SQueryKind* kind = FindToolKind(format);
    return kind ? kind->type : format;
}

} // namespace D3d
