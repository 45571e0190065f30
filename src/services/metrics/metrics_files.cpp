/*
 * Gives freshly made, zeroed metrics files their first contents, and tells a performance tool in
 * words what it can collect and override. Two constant tables hold the texts; the WriteNewFile
 * overload for the data file copies them into its records, while the overloads for the
 * configuration and the statistics write just magic numbers, offsets, counts and an end mark.
 * Fields left alone keep their zeros, and those zeros carry meaning, such as an idle collection or
 * an empty event ring. IsOverridePerProcess answers from the same override table that the data
 * file is filled from.
 */
#include "services/metrics/metrics_files.h"

#include <algorithm>
#include <string_view>

namespace {

// One metric in words. The slot ties the text to the enable word in the configuration and to the
// value in the statistics, which share that index.
struct SMetricDescription {
    std::u16string_view name;
    std::u16string_view shortName;
    std::u16string_view description;
    uint32_t type;
    uint32_t slot;
};

constexpr uint32_t kCounter = 0x100;
constexpr uint32_t kRate = 0x410500;
constexpr uint32_t kCompileTime = 0x30420500;
constexpr uint32_t kDuration = 0x30000100;

// A row is tied to its metric by its slot, not by its position: KP_HS is row 3, but its slot is 2
// + 2 * 1 = 4. Slot 5, which counts the stops of that timer, has no row; neither have the other
// count slots, so 14 rows go with 26 slots.
constexpr SMetricDescription kMetrics[kMetricsDescriptionCount] = {
    {u"drv.general.dev.frame_count", u"frame_count", u"The counter of all frames.", kCounter,
        kFrameCountSlot},
    {u"drv.general.dev.frame_rate", u"frame_rate", u"The current framerate.", kRate,
        kFrameRateSlot},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_VS", u"KP_VS",
        u"Time spent in Dovr3D compiler processing vertex shader kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileVertexShader)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_HS", u"KP_HS",
        u"Time spent in Dovr3D compiler processing hull shader kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileHullShader)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_DS", u"KP_DS",
        u"Time spent in Dovr3D compiler processing domain shader kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileDomainShader)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_GS", u"KP_GS",
        u"Time spent in Dovr3D compiler processing geometry shader kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileGeometryShader)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_CP", u"KP_CP",
        u"Time spent in Dovr3D compiler processing geometry clipper kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileClipper)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_SU", u"KP_SU",
        u"Time spent in Dovr3D compiler processing strips/fans kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileStripsAndFans)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_PS", u"KP_PS",
        u"Time spent in Dovr3D compiler processing pixel shader kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompilePixelShader)},
    {u"drv.dovr3d.stateProcKernelPrograms.KP_CS", u"KP_CS",
        u"Time spent in Dovr3D compiler processing compute shader kernel programs.", kCompileTime,
        TimeSlot(EMetricsTimer::CompileComputeShader)},
    {u"drv.d3d.api.frame_duration_time", u"frame_duration_time", u"Frame duration.", kDuration,
        TimeSlot(EMetricsTimer::Frame)},
    {u"drv.sarq.general.sarq_video_mem_used_value", u"sarq_video_mem_used_value",
        u"SARQ - Video Memory Used.", kCounter, ValueSlot(EMetricsValue::VideoMemoryUsed)},
    {u"drv.sarq.general.sarq_texture_mem_used_value", u"sarq_texture_mem_used_value",
        u"SARQ - Texture Memory Used.", kCounter, ValueSlot(EMetricsValue::TextureMemoryUsed)},
    {u"drv.general.dev.swvp_state", u"swvp_state",
        u"1 - CPU vertex processing, 0 - GPU vertex processing", 0,
        ValueSlot(EMetricsValue::SoftwareVertexProcessing)},
};

struct SOverrideDescription {
    std::u16string_view name;
    std::u16string_view shortName;
    std::u16string_view description;
    bool isPerProcess;
};

// The rows must stand in the order of EMetricsOverride, because IsOverridePerProcess uses the
// enumerator as the index and the data file gives the row's position as the override's index.
constexpr SOverrideDescription kOverrides[kMetricsOverrideCount] = {
    {u"drv.ov.null_hw", u"Null Hardware", u"Do not send primitives to the hardware rasterizer.",
        true},
    {u"drv.ov.swvp", u"SW Vertex Processing",
        u"Turn SW vertex processing on. Valid only if HWVP override is off.", false},
    {u"drv.ov.hwvp", u"GPU Vertex Processing", u"Force GPU vertex processing.", false},
    {u"drv.ov.null_query", u"Null Query", u"Force query GetData routine to return OK.", true},
    {u"drv.ov.cull_at_vf", u"Cull at VF", u"Drop all incoming vertices in VF", true},
    {u"drv.ov.cull_at_sf", u"Cull at SF", u"Drop all incoming primitives in SF", true},
    {u"drv.ov.cull_at_wiz", u"Cull at WIZ", u"Drop polygons before IZ in the WIZ pipeline", true},
    {u"drv.ov.limit_active_eu_threads", u"Limit active EU threads", u"Limit active EU threads.",
        true},
    {u"drv.ov.limit_active_eu_cores", u"Mask active EU cores", u"Limit active EU cores.", true},
};

constexpr uint32_t kEventsCode = 33;

// The fields are far longer than any of the texts.
template <size_t size>
void CopyText(char16_t (&field)[size], std::u16string_view text) {
    // Copies no terminator. It leaves at least the last character of the field untouched, so a
    // field of 256 takes at most 255, and the zeroed file supplies the terminating zero.
    std::ranges::copy(text.substr(0, size - 1), field);
}

} // namespace

// There is no range check: the value must be one of the enumerators, 0 to 8, or the read goes past
// the table.
bool IsOverridePerProcess(EMetricsOverride override) {
    return kOverrides[static_cast<uint32_t>(override)].isPerProcess;
}

// What isn't written stays zero: no slot is enabled, the state is Idle, no process is the target
// and no override is requested.
void WriteNewFile(SMetricsConfigurationFile& file) {
    file.magic = kMetricsMagic;
    file.enabledOffset = offsetof(SMetricsConfigurationFile, enabled);
    // The number of descriptions, 14, and not the length of enabled, which has a word for each of
    // the 26 slots.
    file.metricCount = kMetricsDescriptionCount;
    file.eventsMagic = kMetricsMagic;
    file.eventsOffset = offsetof(SMetricsConfigurationFile, reserved1212);
    file.eventCount = 1;
}

// The offsets come from the struct, so they follow any change of its layout: 14 records of 4624
// bytes from 1024 on put the overrides at 65760, and 9 of 4616 bytes put endOfFrame at 107304.
void WriteNewFile(SMetricsDataFile& file) {
    file.magic = kMetricsMagic;
    file.metricsOffset = offsetof(SMetricsDataFile, metrics);
    file.metricCount = kMetricsDescriptionCount;
    file.overridesOffset = offsetof(SMetricsDataFile, overrides);
    file.overrideCount = kMetricsOverrideCount;
    file.eventsMagic = kMetricsMagic;
    file.eventsCode = kEventsCode;
    file.eventsOffset = offsetof(SMetricsDataFile, endOfFrame);
    file.eventCount = 1;

    for (uint32_t i = 0; i < kMetricsDescriptionCount; ++i) {
        SMetricRecord& record = file.metrics[i];
        CopyText(record.name, kMetrics[i].name);
        CopyText(record.shortName, kMetrics[i].shortName);
        CopyText(record.description, kMetrics[i].description);
        record.type = kMetrics[i].type;
        record.slot = kMetrics[i].slot;
    }
    for (uint32_t i = 0; i < kMetricsOverrideCount; ++i) {
        SOverrideRecord& record = file.overrides[i];
        CopyText(record.name, kOverrides[i].name);
        CopyText(record.shortName, kOverrides[i].shortName);
        CopyText(record.description, kOverrides[i].description);
        // Equals the enumerator, and so also the position of the override's word in
        // overrideRequests and targetOverrides.
        record.index = i;
        record.isPerProcess = kOverrides[i].isPerProcess;
    }
    // The event number of this record isn't written, since EndOfFrame is 0 and the file is zeroed.
    CopyText(file.endOfFrame.name, u"drv.general.dev.END_OF_FRAME_SW");
    CopyText(file.endOfFrame.shortName, u"END_OF_FRAME_SW");
    CopyText(file.endOfFrame.description, u"End of frame");
    CopyText(file.endOfFrame.interpretation, u"some_interpretation");
}

void WriteNewFile(SMetricsStatisticsFile& file) {
    file.magic = kMetricsMagic;
    file.valuesOffset = offsetof(SMetricsStatisticsFile, values);
    // Points at the ring's indices at 1232, not at the first entry at 1248. Both indices stay 0,
    // and equal indices mean that no event waits.
    file.eventsOffset = offsetof(SMetricsStatisticsFile, readIndex);
    file.endMark = 0xFF;
}
