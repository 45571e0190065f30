// Inside the host: the end of a process. The system ends all threads but one wherever
// they are, and what that one still calls must not wait for any of them.
#pragma once

#include "platform/types.h"

namespace sim {

// Answers the number of the current process. By it a thread learns that its own process has ended,
// and does nothing more.
DWORD ProcessNumber();

// A call of the driver on a thread of the system. It may only be made while this is true; the
// process doesn't end before it is over.
class CThreadCall {
public:
    explicit CThreadCall(DWORD process);
    CThreadCall(const CThreadCall&) = delete;
    ~CThreadCall();

    explicit operator bool() const { return mayRun_; }

private:
    const bool mayRun_;
};

// The function that "ntdll.dll" exports under this name.
BYTE RtlDllShutdownInProgress();

// Ends the test if the process is ending: a real process would hang for ever in such a wait.
void NoteWaitForThread(const char* function);

// Begins another process if this one has ended.
void ResetProcess();

} // namespace sim
