// Inside the host on Windows: who watches a key of the registry hears of a change on a thread of
// the system, some time later. Tests don't want to wait for that themselves.
#pragma once

#include <vector>

#include "platform/registry.h"

namespace sim {

// Stands around a change of the key's values. When it goes, those who watch the key have been
// called.
class CWatchedChange {
public:
    explicit CWatchedChange(HKEY key);
    ~CWatchedChange();
    CWatchedChange(const CWatchedChange&) = delete;
    CWatchedChange& operator=(const CWatchedChange&) = delete;

private:
    std::vector<HANDLE> events_;
};

// Answers how many callbacks of the driver still wait for an event.
size_t CountWaits();
void EndWaits();

} // namespace sim
