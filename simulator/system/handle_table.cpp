#include "simulator/system/handle_table.h"

namespace sim {

HANDLE CHandleTable::Add(std::shared_ptr<CHandleObject> object) {
    std::lock_guard lock(mutex_);
    lastValue_ += 4;
    const auto handle = reinterpret_cast<HANDLE>(lastValue_);
    objects_.emplace(handle, std::move(object));
    return handle;
}

// The object is released outside the lock: its destructor may take locks of its own.
bool CHandleTable::Remove(HANDLE handle) {
    std::unique_lock lock(mutex_);
    const auto entry = objects_.extract(handle);
    lock.unlock();
    return !entry.empty();
}

size_t CHandleTable::Count() {
    std::lock_guard lock(mutex_);
    return objects_.size();
}

void CHandleTable::CloseAll() {
    std::unique_lock lock(mutex_);
    const auto objects = std::move(objects_);
    objects_.clear();
    lock.unlock();
}

// Never destroyed: static objects of the driver may still hold handles when they end.
CHandleTable& Handles() {
    static auto& table = *new CHandleTable;
    return table;
}

} // namespace sim
