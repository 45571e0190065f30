// The commands by which a performance tool drives the metrics facility: it starts and stops
// collections, sets overrides, and stores and reads settings. The kernel-mode driver knows the same
// commands.
//
// A command is a record of 32-bit words, the command's number first. The answer's first word is one
// of the results below.
//
// No caller reaches this: no entry of the driver takes such a command.
#pragma once

#include <cstdint>
#include <span>

enum class EMetricsStatus : uint32_t {
    Success = 0,
    InvalidCommand = 1,
    FileNotFound = 2,
    NotReady = 5, // nobody collects, or nobody has taken a reference
    InvalidData = 13,
    NoAnswer = 21, // from the kernel-mode driver
    NotSupported = 50,
    BufferTooSmall = 122,
    NotAllowed = 160,
    InvalidRegister = 487,
};

struct SMetricsRequest {
    std::span<const uint8_t> input;
    std::span<uint8_t> output;
    bool isPrivileged; // may sample the counters
};

// Whether the command can be carried out now, and its buffers have the sizes that it wants. The
// caller must hold the metrics mutex.
EMetricsStatus ValidateMetricsCommand(const SMetricsRequest& request);

// Validates a command and carries it out. Answers -1 for what can't be asked at all, else 1.
int32_t RunMetricsCommand(const SMetricsRequest& request);
