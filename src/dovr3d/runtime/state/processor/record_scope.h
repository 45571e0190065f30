// Makes another state record current for as long as the scope lives. A scope inside another that
// makes the same record current costs nothing.
#pragma once

#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace Dovr3D {

class CRecordScope {
public:
    CRecordScope(CPublicStateProcessor& state, SStateRecord* record)
        : state_(state), previous_(state.GetCurrentRecord()) {
        state_.SetCurrentRecord(record);
    }
    ~CRecordScope() { state_.SetCurrentRecord(previous_); }
    CRecordScope(const CRecordScope&) = delete;
    CRecordScope& operator=(const CRecordScope&) = delete;

private:
    CPublicStateProcessor& state_;
    SStateRecord* const previous_;
};

} // namespace Dovr3D
