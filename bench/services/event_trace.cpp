// What a traced entry pays for its events, with everything off, beside an entry without any.

#include <benchmark/benchmark.h>

#include "services/event_trace.h"

namespace {

int calls;

[[gnu::noinline]] int PlainEntry(int argument) {
    benchmark::DoNotOptimize(++calls);
    return argument;
}

[[gnu::noinline]] int TracedEntry(int argument) {
    CTraceScope trace(ETraceEvent::DrawPrimitive);
    benchmark::DoNotOptimize(++calls);
    return argument;
}

template <int (*entry)(int)>
void Call(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(entry(1));
}
BENCHMARK(Call<PlainEntry>)->Name("PlainEntry");
BENCHMARK(Call<TracedEntry>)->Name("TracedEntry");

void TraceEventAlone(benchmark::State& state) {
    for (auto _ : state) {
        TraceApiEvent(ETraceEvent::DrawPrimitive, ETracePhase::Begin);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(TraceEventAlone);

} // namespace
