/*
 * Brings the process in line with what the kernel-mode driver reports about a collection: the
 * mapped configuration, the permission and the reference.
 */
#include "services/metrics/instrumentation_hook.h"

#include "services/debug_log.h"
#include "services/instrumentation_escapes.h"
#include "services/instrumentation_log.h"
#include "services/metrics/metrics_state.h"
#include "services/process_identity.h"

void DiscoverCollection() {
    std::lock_guard lock(metricsMutex);
    metricsState.InitializeOnce();
    // While any of the three is missing, each call asks the driver again.
    if (IsInstrAllowed() && IsHookActive() && metricsState.referenceCount > 0)
        return;

    SCollectionState reply;
    if (!ReadCollectionState(GetInstrProcessId(), reply))
        return;
    if (reply.isActive && !IsHookActive()) {
        metricsState.SetFolder(FieldText(reply.folder));
        if (!metricsState.MapConfiguration(EFileCreation::OpenExisting))
            InstrPrint(
                kDebugNormal, "no configuration where the performance tool keeps its files\n");
    }
    // Any other answer keeps the permission as it is. The desktop compositor is refused even when
    // the driver allows it.
    if (reply.isAllowed == 1)
        SetInstrAllowed(!IsDesktopCompositor());
    metricsState.CountReference(reply.isReferenced);
}

bool IsReferenced() {
    std::lock_guard lock(metricsMutex);
    return metricsState.referenceCount > 0;
}

bool IsInstrumentationAllowed() {
    return IsInstrAllowed();
}
