#include "simulator/system/process_end.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "simulator/system/host.h"

namespace sim {

namespace {

constinit std::atomic<bool> isEnding = false;
constinit std::atomic<DWORD> processNumber = 0;
constinit std::atomic<uint32_t> threadCalls = 0;

} // namespace

void EndProcess() {
    ++processNumber;
    while (threadCalls)
        std::this_thread::yield();
    isEnding = true;
}

// While the process ends, its one thread may still ask for calls. They are never made, nor are they
// in the next process.
CThreadCall::CThreadCall(DWORD process)
    : mayRun_((++threadCalls, !isEnding && process == processNumber)) {}

CThreadCall::~CThreadCall() {
    --threadCalls;
}

BYTE RtlDllShutdownInProgress() {
    return isEnding;
}

DWORD ProcessNumber() {
    return processNumber;
}

void NoteWaitForThread(const char* function) {
    if (!isEnding)
        return;
    std::fprintf(stderr, "%s waits for a thread that ended with the process\n", function);
    std::abort();
}

void ResetProcess() {
    if (!isEnding)
        return;
    ++processNumber;
    isEnding = false;
}

} // namespace sim
