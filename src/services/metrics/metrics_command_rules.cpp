// Which commands there are, and what each one wants.
// No caller reaches this: see metrics_commands.h.
#include "services/counter_math.h"
#include "services/instrumentation_escapes.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_command_record.h"
#include "services/metrics/metrics_commands.h"
#include "services/metrics/metrics_state.h"

namespace {

enum ENeeds : uint8_t {
    Nothing = 0x0,
    Hook = 0x1,
    Reference = 0x2,
    Privilege = 0x4,
    OldCounters = 0x8,  // architectures below 3 know it
    NewCounters = 0x10, // architectures 3 to 5 know it
    AnyCounters = OldCounters | NewCounters,
    Entries = 0x20, // the second word counts entries that follow
};

struct SCommandRule {
    uint16_t inputSize;
    uint16_t outputSize;
    uint8_t needs;
};

// Its sizes of 0 let any record through, but without a counter bit no architecture knows it, so it
// ends as InvalidCommand once the architecture is known.
constexpr SCommandRule kInvalid{0, 0, Nothing};

// The index is the command's number, so the unused numbers 22 to 24 must keep their places. Sizes
// are in bytes and the least that is accepted: command 1 takes two words and a path, 8 + 2048 =
// 2056, and answers one word and two paths, 4 + 2 * 2048 = 4100.
constexpr SCommandRule kCommands[] = {
    {4, 44, AnyCounters},
    {2056, 4100, AnyCounters},
    {8, 4, AnyCounters},
    {8, 2056, AnyCounters | Hook},
    {8, 4, AnyCounters | Hook},
    {8, 128, OldCounters | Entries},
    {8, 4, OldCounters | Entries},
    {12, 4, AnyCounters | Hook},
    {4, 56, AnyCounters},
    {8, 144, OldCounters | Entries},
    {20, 4, AnyCounters | Reference},
    {2056, 4, NewCounters | Reference},
    {4, 4, NewCounters | Reference},
    {1028, 4, NewCounters},
    {4, 16, AnyCounters | Reference},
    {28, 12, NewCounters | Reference | Privilege},
    {24, 8, NewCounters | Privilege},
    {16, 12, NewCounters | Reference},
    {20, 4, NewCounters},
    {132, 4, NewCounters},
    {24, 4, NewCounters},
    {12, 4, NewCounters | Reference},
    kInvalid,
    kInvalid,
    kInvalid,
    {4, 40, NewCounters},
    {8, 28, NewCounters},
};

// Subcommands of the driver's instrumentation. Every architecture knows them.
constexpr SCommandRule kSubcommands[] = {
    kInvalid,
    {12, 6164, AnyCounters},
    {8, 32, AnyCounters},
    {24, 20, AnyCounters | Reference},
    {12, 2192, AnyCounters},
    {2184, 8, AnyCounters},
    {8, 8, AnyCounters},
    {12, 24, AnyCounters},
    {8, 20, AnyCounters},
    {8, 20, AnyCounters},
    {8, 132, AnyCounters},
    {16, 636, AnyCounters},
};

constexpr uint32_t kEntrySize = 12;

// The count comes from the table itself; a number behind its end gets kInvalid instead of reading
// past it.
template <size_t count>
const SCommandRule& FindRule(const SCommandRule (&rules)[count], uint32_t number) {
    return number < count ? rules[number] : kInvalid;
}

bool KnowsCommand(uint32_t architecture, const SCommandRule& rule) {
    if (architecture > kCounterArchitecture5)
        return false;
    return rule.needs & (architecture < kCounterArchitecture3 ? OldCounters : NewCounters);
}

} // namespace

// The order of the checks decides which status a request gets when several fail. It reads
// metricsState without locking, so the caller must hold metricsMutex.
EMetricsStatus ValidateMetricsCommand(const SMetricsRequest& request) {
    using enum EMetricsStatus;
    const CCommandInput input(request.input);
    if (!input.Has(1) || request.output.size() < sizeof(uint32_t))
        return BufferTooSmall;
    const uint32_t command = input.GetWord(0);
    const bool isOfFamily = command == kInstrCommandFamily;
    if (isOfFamily && (!input.Has(2) || request.output.size() < 2 * sizeof(uint32_t)))
        return BufferTooSmall;
    const uint32_t subcommand = isOfFamily ? input.GetWord(1) : 0;
    const SCommandRule& rule =
        isOfFamily ? FindRule(kSubcommands, subcommand) : FindRule(kCommands, command);

    if ((rule.needs & Privilege) && !request.isPrivileged)
        return NotAllowed;
    if (request.input.size() < rule.inputSize || request.output.size() < rule.outputSize)
        return BufferTooSmall;
    // With a count of 3, a rule of 8 bytes asks for 8 + 3 * 12 = 44. The sum is made in 64 bits,
    // because a large count would wrap round in 32 and pass.
    if ((rule.needs & Entries) &&
        request.input.size() < rule.inputSize + uint64_t{input.GetWord(1)} * kEntrySize)
        return BufferTooSmall;

    // This subcommand finds out the architecture. If it had to be known beforehand, the tool could
    // not use the subcommand to learn it.
    const bool asksArchitecture =
        isOfFamily && subcommand == static_cast<uint32_t>(EMetricsSubcommand::LearnArchitecture);
    if (!asksArchitecture) {
        if (metricsState.counterArchitecture == kUnknownArchitecture)
            return NotSupported;
        if (!KnowsCommand(metricsState.counterArchitecture, rule))
            return InvalidCommand;
    }
    // Checked last, so NotReady means a well-formed command that the architecture knows and that
    // may succeed once the state has changed.
    if (((rule.needs & Hook) && !IsHookActive()) ||
        ((rule.needs & Reference) && metricsState.referenceCount == 0))
        return NotReady;
    return Success;
}
