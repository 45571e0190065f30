// The compiler folds constants with the host's arithmetic, and programs change how that rounds. While
// a scope lives its thread has the default environment; the caller's comes back behind it.
#pragma once

#include <cfenv>

namespace Dovr3D {

class CDefaultFloatingPointScope {
public:
    CDefaultFloatingPointScope() {
        std::fegetenv(&callers_);
        std::fesetenv(FE_DFL_ENV);
    }
    ~CDefaultFloatingPointScope() { std::fesetenv(&callers_); }
    CDefaultFloatingPointScope(const CDefaultFloatingPointScope&) = delete;
    CDefaultFloatingPointScope& operator=(const CDefaultFloatingPointScope&) = delete;

private:
    std::fenv_t callers_;
};

} // namespace Dovr3D
