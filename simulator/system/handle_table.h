// Inside the host: what stands behind the handles that the driver holds.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>

#include "platform/types.h"

namespace sim {

class CHandleObject {
public:
    virtual ~CHandleObject() = default;
};

// An object that CloseHandle closes; registry keys and device contexts have functions of their own.
class CKernelObject : public CHandleObject {};

// Owns every object that was handed out as a handle, until the handle is closed. A value is never
// given out twice: a handle used after it was closed is refused and can't reach another object.
class CHandleTable {
public:
    HANDLE Add(std::shared_ptr<CHandleObject> object);

    // Answers the object behind a handle, or null when the handle isn't open or belongs to another
    // kind of object.
    template <class T>
    std::shared_ptr<T> Find(HANDLE handle) {
        std::lock_guard lock(mutex_);
        const auto entry = objects_.find(handle);
        return entry == objects_.end() ? nullptr : std::dynamic_pointer_cast<T>(entry->second);
    }

    template <class T>
    bool Close(HANDLE handle) {
        return Find<T>(handle) && Remove(handle);
    }

    size_t Count();
    void CloseAll();

private:
    bool Remove(HANDLE handle);

    std::mutex mutex_;
    std::map<HANDLE, std::shared_ptr<CHandleObject>> objects_;
    uintptr_t lastValue_ = 0;
};

CHandleTable& Handles();

} // namespace sim
