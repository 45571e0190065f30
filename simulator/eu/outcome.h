// How a run ended: well, or with the reason why not. It converts to a test framework's result of an
// assertion, so that a failed ASSERT_TRUE shows the reason.
#pragma once

#include <optional>
#include <string>

namespace eu {

class COutcome {
public:
    COutcome() = default;
    explicit COutcome(std::string failure) : failure_(std::move(failure)) {}

    explicit operator bool() const { return !failure_; }
    const char* message() const { return failure_ ? failure_->c_str() : ""; }

    template <class Result>
    requires requires(Result result) { result.failure_message(); }
    operator Result() const {
        Result result(!failure_);
        return failure_ ? result << *failure_ : result;
    }

private:
    std::optional<std::string> failure_;
};

} // namespace eu
