// Notices when a value of one registry key is set.
//
// A thread of the system raises the flag; the owner asks for it on its own thread, arms the watch
// again and then reads, so that no change falls between the two. A watch doesn't move in memory.
#pragma once

#include <atomic>

#include "media/os/registry_values.h"
#include "services/registry_key.h"

namespace Media {

class CRegistryWatch {
public:
    CRegistryWatch() = default;
    CRegistryWatch(const CRegistryWatch&) = delete;
    ~CRegistryWatch() { Stop(); }

    // Lowers the flag and waits for the next change. False when there is no such key or no wait.
    bool Arm(const SRegistryPath& path);
    void Stop();

    bool IsSignalled() const { return isSignalled_.load(std::memory_order_acquire); }
    void Signal() { isSignalled_.store(true, std::memory_order_release); }
    // The watched key, open once Arm has found it.
    const CRegistryKey& GetKey() const { return key_; }

private:
    CRegistryKey key_;
    HANDLE event_ = nullptr;
    HANDLE wait_ = nullptr;
    std::atomic<bool> isSignalled_ = false;
};

} // namespace Media
